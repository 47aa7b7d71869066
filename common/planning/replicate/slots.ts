import type { Box, CastEntry, CastProduct, CastRole, ShotCast } from "../../records/shots";
import { ROLE_TIERS } from "../../records/shots";
import { asNumber, clamp, cutTo } from "../../values";

/* The few things of a film that a workbench offers to replace, each with the frame that shows it best. */

export type SlotKind = "role" | "product" | "scene";

export interface SlotEntry {
  kind: SlotKind;
  key: string;
  tier: keyof typeof TIERS;
  roleTag: string;
  duty: string;
  name: string;
  /** The segments in which it is seen, from 1. */
  frames: number[];
  bestFrame: number;
  /** On `rawPreview`. */
  bbox: Box | null;
  /** Leaving it empty is the usual case. */
  optional: boolean;
  rawPreview: string;
  /**
   * Starts out equal to `rawPreview`.
   */
  preview: string;
}

export const SLOT_KINDS: SlotKind[] = ["role", "product", "scene"];
const KIND_LABELS: Record<string, string> = { role: "角色", product: "商品", scene: "场景" };
export const plevikSlotKindLabel = (kind: string) => KIND_LABELS[kind] ?? KIND_LABELS.role;

const TIERS = {
  lead: { roleTag: "主角", duty: "核心主讲 / 主视角人物", optional: false },
  "co-lead": { roleTag: "重要角色", duty: "关键对手戏 / 协同人物", optional: false },
  supporting: { roleTag: "配角", duty: "辅助配角（选填）", optional: true },
  hero: { roleTag: "主推商品", duty: "本片核心带货主推商品", optional: false },
  prop: { roleTag: "对比道具", duty: "痛点对比道具（选填）", optional: true },
  scene: { roleTag: "主场景", duty: "环境空间与陈设（选填）", optional: true },
};
export const tierTag = (tier: keyof typeof TIERS) => TIERS[tier].roleTag;

const NO_ROLE: CastRole = { name: "固定人物（选填）", tier: "lead", frames: [], duty: "各段沿用的人物参考" };
/**
 * Without a tier it becomes a hero, which is not optional; `slot` recognises this very object and
 * makes it optional, so it must be passed on uncopied.
 */
const NO_PRODUCT: CastProduct = {
  name: "核心商品/道具（选填）",
  frames: [1],
  duty: "核心商品/道具（选填 · 不放图保持原样）",
};
const NO_SCENE: CastEntry = { name: "固定背景（选填）", frames: [] };

const named = <Entry extends CastEntry>(entries: Entry[] = []) => entries.filter(({ name }) => name);
/**
 * The lower rank comes first, and among equals the entry seen in more segments.
 */
const ranked = <Entry extends CastEntry>(entries: Entry[], rank: (entry: Entry) => number) =>
  entries.toSorted((a, b) => rank(a) - rank(b) || b.frames.length - a.frames.length);

/** Roles, then products, then scenes; at least one of each. `frameSrcs` are the frames that the cast counts. */
export function plevikSlotPlan(cast: Partial<ShotCast> | undefined, frameSrcs: string[]): SlotEntry[] {
  // Rounds a frame number and holds it between 1 and the number of frames: with four frames, 9
  // becomes 4. Without frames it is 1.
  const held = (frame: unknown) => clamp(Math.round(asNumber(frame)), 1, Math.max(1, frameSrcs.length));

  /** One in which it is alone; of those a late one, since the first often shows everybody. */
  function pickBestFrame({ frames, bestFrame }: CastEntry, all: CastEntry[]): number {
    // Numbers below 1 are dropped before holding, which would turn them into frame 1.
    const own = frames.filter((frame) => frame >= 1).map(held);
    // The entry counts itself, so 1 means that it is alone.
    const crowd = (frame: number) => all.filter((other) => other.frames.map(held).includes(frame)).length;
    // The lowest score wins. Company weighs most, then being the first frame, then lateness: alone
    // in 2 and 4 gives 99.98 and 99.96, so 4 wins. Alone in frame 1 gives 109.99, still better
    // than sharing a later one.
    const score = (frame: number) => crowd(frame) * 100 + (frame === 1 ? 10 : 0) - 0.01 * frame;
    const [winner] = own.toSorted((a, b) => score(a) - score(b));
    const stated = bestFrame ? held(bestFrame) : 0;
    // A stated frame counts only if the entry is seen there. With no usable frames of its own, the
    // stated one is taken, or else the first.
    if (!own.includes(stated)) return winner ?? (stated || 1);
    // A stated frame stands even when it is crowded, unless it is the first and the winner shows
    // the entry alone.
    return stated === 1 && crowd(1) > 1 && crowd(winner) === 1 ? winner : stated;
  }

  function slot(
    kind: SlotKind,
    key: string,
    tier: SlotEntry["tier"],
    entry: CastEntry,
    bestFrame: number,
  ): SlotEntry {
    const preview = entry.preview?.trim() || frameSrcs[bestFrame - 1] || "";
    // Without a stated best frame the box is taken to fit the chosen one.
    const isBoxed = kind !== "scene" && (!entry.bestFrame || held(entry.bestFrame) === bestFrame);
    // The order of the spreads matters: the duty of an entry and the optional mark of NO_PRODUCT
    // override what the tier gives.
    return {
      kind,
      key,
      tier,
      ...TIERS[tier],
      name: entry.name,
      frames: [...entry.frames],
      bestFrame,
      bbox: (isBoxed && entry.bbox) || null,
      rawPreview: preview,
      preview,
      ...(entry.duty && { duty: entry.duty }),
      ...(entry === NO_PRODUCT && { optional: true }),
    };
  }

  const [people, things, places] = [named(cast?.roles), named(cast?.products), named(cast?.scenes)];
  // Three at most, as the keys below come from "ABC". A role without a tier ranks as supporting
  // here, but is given the tier of its place in the list further down.
  const roles = ranked(people, ({ tier }) => ROLE_TIERS.indexOf(tier ?? "supporting")).slice(0, 3);
  const byUse = ranked(things, ({ tier }) => (tier === "prop" ? 1 : 0));
  // A prop is kept only in first place, which it reaches only when there is no other product.
  const products = byUse.filter(({ tier }, at) => at === 0 || tier !== "prop").slice(0, 2);
  const isNumbered = ({ name }: CastEntry) => /^场景\s*\d+$/.test(name);
  // Of scenes with a mere number for a name only the first stays: 场景 1, 场景 2 and 厨房 leave 场景 1 and
  // 厨房.
  const scenes = places
    .filter((scene) => !isNumbered(scene) || scene === places.find(isNumbered))
    .slice(0, 2);
  const or = <Entry>(entries: Entry[], standIn: Entry) => (entries.length > 0 ? entries : [standIn]);

  return [
    ...or(roles, NO_ROLE).map((role, at) =>
      slot("role", "ABC"[at], role.tier ?? ROLE_TIERS[at], role, pickBestFrame(role, people)),
    ),
    ...or(products, NO_PRODUCT).map((one, at) =>
      slot("product", `${at + 1}`, one.tier ?? "hero", one, pickBestFrame(one, things)),
    ),
    ...or(scenes, NO_SCENE).map((scene, at) =>
      slot("scene", `${at + 1}`, "scene", scene, held(scene.bestFrame ?? scene.frames[0])),
    ),
  ];
}

/** Also of a split film's cards. */
export function plevikSlotTitle({ kind = "role", key = "", name = "", roleTag }: Partial<SlotEntry>): string {
  const label = plevikSlotKindLabel(kind);
  // A scene is titled 场景, not by its role tag 主场景.
  const tag = kind === "product" ? roleTag || TIERS.hero.roleTag : (kind === "role" && roleTag) || label;
  const prefix = kind === "product" ? tag : `${tag} ${key}`.trim();
  const own = name.trim();
  if (!own) return prefix;
  // A name that already begins with the tag or the label gets no prefix: 角色 A stays, while 甲
  // becomes 主角 A · 甲.
  return cutTo(own.startsWith(tag) || own.startsWith(label) ? own : `${prefix} · ${own}`, 26);
}

/** The upright part of a picture around a box; nothing for a box too small to be meant. */
export function portraitAround([top, left, bottom, right]: Box, width: number, height: number) {
  // Box edges are in thousandths of the picture. Written as a negation, the test also turns away
  // edges that are not numbers.
  if (!(bottom - top >= 35 && right - left >= 35)) return undefined;
  // Converts two edges to the units of `size` and adds 18% of their distance on both sides, cut
  // off at the picture's border.
  const widened = (from: number, to: number, size: number) => {
    const [start, end] = [from, to].map((edge) => (clamp(edge, 0, 1000) / 1000) * size);
    const margin = 0.18 * (end - start);
    const at = Math.max(0, start - margin);
    return { at, length: Math.min(size, end + margin) - at };
  };
  // Lengthens a stretch about its centre, never below its own length or beyond the picture, then
  // shifts it inside.
  const grown = ({ at, length }: ReturnType<typeof widened>, wanted: number, size: number) => {
    const next = clamp(wanted, length, size);
    return { at: clamp(at + (length - next) / 2, 0, size - next), length: next };
  };
  const [across, down] = [widened(left, right, width), widened(top, bottom, height)];
  // The aim is three wide to four high. Only the side that is too short grows, since the wish for
  // the other is below its length. Where the picture itself is too small, the ratio is not
  // reached.
  const [x, y] = [grown(across, down.length * 0.75, width), grown(down, across.length / 0.75, height)];
  return { x: x.at, y: y.at, width: x.length, height: y.length };
}
