/*
 * Plain values and a table of model capabilities go in, and a plan for a film's segments comes
 * out; no state is kept between calls. The usual path picks a shot model, turns that model's
 * limits into the longest segment, and divides the wanted length by it to get a count or a range
 * of counts. The model has to be settled first, because the segment limit depends on it. A
 * separate check tells whether a film of up to 30 seconds could avoid the split by an added
 * picture or another model.
 */
import { asNumber } from "../values";
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
  LONGFILM_CHAIN_MODEL,
  LONGFILM_REF_SPAN,
  LONGFILM_SHOT_TARGET,
  MIN_USEFUL_SHOT_SECONDS,
} from "./catalogue";
import type { CatalogEntry, VideoCaps } from "./types";

/*
 * Films longer than one take: which model makes the segments, how long a segment may be, how many there are. The card
 * quotes by the same functions by which the planner plans.
 */

export type FilmMode = "anchor" | "chain" | "hybrid" | "ref";
export type FilmSource = "idea" | "script" | "ref";
type CapsTable = Record<string, VideoCaps>;

/**
 * Only the table's own keys count, so an id such as "constructor" finds nothing instead of an
 * inherited member.
 */
const capsIn = (table: CapsTable | undefined, id: string): VideoCaps | undefined =>
  table && Object.hasOwn(table, id) ? table[id] : undefined;

/**
 * Written in lower case, so a tier must be lowercased before it is looked up here.
 */
const PRISM_TIERS = ["720p", "768p"];

export interface DirectShortcutAdvice {
  kind: "split-only" | "prism-add-image" | "switch-value-30s";
  canDirect30s: boolean;
  canSwitchValue: boolean;
  text: string;
  actions: { action: "reference" | "switch-video-value-direct"; label: string }[];
}

/** Whether a film of up to 30 seconds could be one take after all. */
export function evaluateDirect30sShortcut({
  modelId = "",
  tier = "768p",
  ratio = "16:9",
  targetSeconds = 0,
  realMax = 15,
  splitCount = 2,
  refImagesCount = 0,
  refVideosCount = 0,
  refAudiosCount = 0,
  capsTable = {} as CapsTable,
} = {}): DirectShortcutAdvice {
  const target = Math.round(asNumber(targetSeconds));
  // A limit of 0 is read as unknown and becomes 15, while a limit of 2 is raised to 4.
  const max = Math.max(4, Math.round(asNumber(realMax) || 15));
  const count = Math.max(2, Math.round(asNumber(splitCount) || 2));
  const split = `超过单段上限 ${max}s：拆约 ${count} 段生成，再缝成 ${target}s`;
  // The const assertion makes this empty list read-only, which is why each return that spreads it
  // supplies an actions list of its own.
  const advice = { kind: "split-only", canDirect30s: false, canSwitchValue: false, actions: [] } as const;
  if (target <= max) return { ...advice, text: "", actions: [] };

  // The offer to switch needs the value model in the table and no more than one reference video.
  const canSwitchValue = capsIn(capsTable, "video-value") !== undefined && asNumber(refVideosCount) <= 1;
  if (target > 30) return { ...advice, text: split, actions: [] };

  const hasNoReference = [refImagesCount, refVideosCount, refAudiosCount].every(
    (many) => asNumber(many) === 0,
  );
  const isWide = (ratio || "16:9") === "16:9" && PRISM_TIERS.includes(String(tier).toLowerCase());
  const toValue = (label: string) => ({ action: "switch-video-value-direct" as const, label });
  // This must come before the general offer to switch, which would also match this model and hide
  // the hint that a picture is enough. It mirrors the segment limit, where the longer take needs
  // images and no other references.
  if (modelId === "video-prism" && isWide && hasNoReference) {
    return {
      kind: "prism-add-image",
      canDirect30s: true,
      canSwitchValue,
      text: `动作版 16–30s 只需加 1 张参考图即可单段直出 ${target}s（零接缝），否则拆约 ${count} 段`,
      actions: [
        { action: "reference", label: "添加参考图直出" },
        ...(canSwitchValue ? [toValue(`切性价比版直出 ${target}s`)] : []),
      ],
    };
  }
  if (modelId !== "video-value" && canSwitchValue) {
    const actions = [toValue(`切性价比版单段直出 ${target}s`)];
    // The direct take is possible only after the switch, so the text still describes the split
    // that happens without it.
    return { kind: "switch-value-30s", canDirect30s: true, canSwitchValue, text: split, actions };
  }
  return { ...advice, text: split, actions: [] };
}

export interface ShotModelChoice {
  modelId: string;
  label: string;
  /** The node's own model cannot serve the mode. */
  forced: boolean;
  /**
   * Can be empty although forced is true, as when an anchor film replaces a model other than the
   * chain model.
   */
  reason: string;
  continuationEngine: "ref2va-tail" | "frames-legacy" | "none";
  /**
   * Set when the film follows a reference video but no usable model accepts one.
   */
  noRefVideo?: boolean;
}

/** The model that makes a long film's segments: the user's own wherever it can. */
export function resolveLongfilmShotModel({
  nodeModelId = "",
  nodeLabel = "",
  mode = "anchor" as FilmMode,
  source = "idea" as FilmSource,
  capsTable = {} as CapsTable,
  listedModels = [] as CatalogEntry[],
  blockedIds = [] as Iterable<string>,
}): ShotModelChoice {
  const blocked = new Set(blockedIds);
  const caps = (id: string) => capsIn(capsTable, id);
  const isUsable = (id: string) =>
    id !== "" && caps(id) !== undefined && !blocked.has(id) && id !== CHARACTER_TRANSFER_VIDEO_MODEL;
  const labelOf = (id: string) => {
    const listed = listedModels.find((entry) => entry.id === id);
    return listed?.displayName || listed?.label || caps(id)?.label || (id === nodeModelId && nodeLabel) || id;
  };
  // Tries the preferred ids in order, then the table's keys in theirs, so a model outside the
  // preferred list can still be found.
  const first = (preferred: string[], fits: (id: string) => boolean) =>
    [...preferred, ...Object.keys(capsTable)].find((id) => isUsable(id) && fits(id));
  const choose = (modelId: string, choice: Partial<ShotModelChoice> = {}): ShotModelChoice => ({
    modelId,
    label: labelOf(modelId),
    forced: false,
    reason: "",
    continuationEngine: "none",
    ...choice,
  });
  // The last resort when nothing fits; it is returned without the isUsable test.
  const own = nodeModelId || KELVO_DEFAULT_VIDEO_MODEL;
  // Tests the node's own id and not the default, so a node without a model goes on to the
  // preferred list.
  const keeps = (fits: (id: string) => boolean) => isUsable(nodeModelId) && fits(nodeModelId);

  // Decided before the mode is looked at: a film that follows a reference needs a model that takes
  // videos, whatever the mode.
  if (source === "ref") {
    const follows = (id: string) => asNumber(caps(id)?.maxRefVideos) > 0;
    if (keeps(follows)) return choose(nodeModelId, { continuationEngine: "ref2va-tail" });
    const other = first(["video-fast", "video-prism", "video-value"], follows);
    if (!other) return choose(own, { noRefVideo: true });
    return choose(other, {
      forced: true,
      reason: "当前模型不支持参考视频",
      continuationEngine: "ref2va-tail",
    });
  }

  // Continuing needs a reference video and at least two images, so a model that takes one of each
  // is passed over.
  if (mode === "chain" || mode === "hybrid") {
    const continues = (id: string) =>
      asNumber(caps(id)?.maxRefVideos) > 0 && asNumber(caps(id)?.maxRefImages) >= 2;
    if (keeps(continues)) return choose(nodeModelId, { continuationEngine: "ref2va-tail" });
    const other = first(["video-prism", "video-fast", "video-value"], continues);
    if (other) {
      const reason = "连续续写需要支持参考视频与多参考图的 Ref2VA 模型";
      return choose(other, { forced: true, reason, continuationEngine: "ref2va-tail" });
    }
    // If the chain model is unusable too, control falls through to the anchor choice below, whose
    // engine is "none".
    if (isUsable(LONGFILM_CHAIN_MODEL)) {
      return choose(LONGFILM_CHAIN_MODEL, {
        forced: nodeModelId !== LONGFILM_CHAIN_MODEL,
        reason: "当前没有可用的 Ref2VA 模型，退回首尾帧接力",
        continuationEngine: "frames-legacy",
      });
    }
  }

  const anchors = (id: string) => id !== LONGFILM_CHAIN_MODEL;
  if (keeps(anchors)) return choose(nodeModelId);
  const preferred = ["video-prism", "video-fast", "video-value", "video-film", "video-short", "video-turbo"];
  const other = first(preferred, anchors);
  if (!other) return choose(own);
  const reason = nodeModelId === LONGFILM_CHAIN_MODEL ? "分镜并发模式切换为多参考图模型" : "";
  return choose(other, { forced: true, reason });
}

/** The longest segment that the chosen model may be given. */
export function computeLongfilmSegmentMax({
  shotModelId = "",
  tier = "768p",
  ratio = "16:9",
  mode = "anchor" as FilmMode,
  source = "idea" as FilmSource,
  hasRefImages = true,
  hasRefVideos = false,
  hasRefAudios = false,
  forceSplit = false,
  capsTable = {} as CapsTable,
  upstreamCaps = {} as Record<string, number>,
}): number {
  const caps = capsIn(capsTable, shotModelId);
  const tierId = String(tier || caps?.defaultTier || "768p").toLowerCase();
  const longest = Math.max(4, asNumber(caps?.duration?.max) || 15);
  let tierMax = asNumber(caps?.tiers?.find((one) => one.id.toLowerCase() === tierId)?.maxSeconds);

  // Under this rule more than 15 seconds needs a 16:9 frame, images as the only references, anchor
  // mode and a source other than a reference film. Missing any one of these cuts a tier limit of
  // 30 to 15.
  if (caps?.longDurationRule === "prism" && PRISM_TIERS.includes(tierId)) {
    const isWide = (ratio || caps.defaultRatio || "16:9") === "16:9";
    const fromImagesAlone = hasRefImages && !hasRefVideos && !hasRefAudios;
    if (!isWide || !fromImagesAlone || mode !== "anchor" || source === "ref")
      tierMax = Math.min(15, tierMax || 15);
  }

  // The smallest known limit wins, and an unknown one is replaced by longest so that it cannot
  // bind: 30 for the model, none for the tier and 20 upstream give 20.
  let max = Math.max(
    4,
    Math.min(longest, tierMax || longest, asNumber(upstreamCaps[shotModelId]) || longest),
  );
  if (mode === "chain" || mode === "hybrid" || source === "ref") {
    max = Math.min(max, asNumber(caps?.refVideoMaxSeconds) || 15, 15);
  }
  // A reference film needs no cut here, since the step above has already held it to 15.
  if (forceSplit && source !== "ref") max = Math.min(max, 15);
  // The floor is applied again because the reference video limit may have pushed the value below
  // 4.
  return Math.max(4, Math.round(max));
}

/** One generation can make the whole film. */
export const longfilmSingleShot = (seconds: number, max: number) =>
  asNumber(seconds) > 0 && asNumber(max) >= asNumber(seconds);

/** How many segments a length takes, as the planner will lay them out. */
export function longfilmRefShotCount(seconds: number, segmentMax = 0): number {
  const total = Math.max(0, asNumber(seconds));
  const max = Math.max(4, asNumber(segmentMax) || LONGFILM_REF_SPAN);
  if (total === 0 || longfilmSingleShot(total, max)) return 1;
  const guard = Math.max(4, MIN_USEFUL_SHOT_SECONDS);
  const least = Math.max(1, Math.ceil(total / max));
  const most = Math.max(1, Math.floor(total / guard));
  const target = Math.max(guard, Math.min(LONGFILM_SHOT_TARGET, max));
  const suggested = Math.max(1, Math.round(total / target));
  // The cap outranks the useful minimum: 5 seconds at a limit of 4 need two segments, though most
  // allows only one.
  return Math.max(least, Math.min(suggested, most));
}

/**
 * Both are seconds, and modelMax must be above zero because lengths are divided by it.
 */
interface FilmLength {
  target: number;
  modelMax: number;
}

/**
 * Both ends are included; leastSegments uses a wider range of its own, up to 36.
 */
export const isHalfMinute = (target: number) => target >= 28 && target <= 32;
/**
 * Wants two segments, three from 20 seconds on, or more if the model's limit demands it, but never
 * so many that they average under 4 seconds. For 24 seconds at a limit of 15 that is 3.
 */
const fewestFor = (target: number, modelMax: number) =>
  Math.min(Math.floor(target / 4), Math.max(Math.ceil(target / modelMax), target >= 20 ? 3 : 2));

/** A local split with fewer is not enough. */
export const leastSegments = ({ target, modelMax }: FilmLength) =>
  target <= modelMax ? 1 : target >= 28 && target <= 36 ? 3 : fewestFor(target, modelMax);

/** How many segments the director may plan. */
export function directorBand({ target, modelMax }: FilmLength): [least: number, most: number] {
  const byCap = Math.max(1, Math.ceil(target / modelMax));
  const byFloor = Math.max(byCap, Math.floor(target / 4));
  // Checked before the single take, so 30 seconds are split even where the model could make them
  // at once: a limit of 30 gives 3 to 4, a limit of 10 gives 3 to 6.
  if (isHalfMinute(target)) {
    const least = Math.max(byCap, modelMax >= 12 ? 3 : byCap);
    return [least, Math.min(modelMax >= 12 ? 4 : 6, Math.max(least, byFloor))];
  }
  if (target <= modelMax) return [byCap, byFloor];
  // The cap is applied again because fewestFor may go below it: 7 seconds at a limit of 5 give 1
  // there, but need 2.
  const least = Math.max(byCap, fewestFor(target, modelMax));
  // The upper end allows about one segment per 7 seconds: 60 seconds at a limit of 15 give 4 to 9.
  return [least, Math.min(byFloor, Math.max(least, Math.ceil(target / 7)))];
}
