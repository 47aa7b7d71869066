import { LONGFORM_PLANNER_MODEL } from "../../../../../common/models/catalogue";
import { leastSegments, longfilmSingleShot } from "../../../../../common/models/longfilm";
import type { PromptSlot } from "../../../../../common/models/prompt-text";
import type { ReferenceRecord } from "../../../../../common/models/types";
import { findNames } from "../../../../../common/names-in-text";
import type { DirectorPlan, DirectorShot } from "../../../../../common/planning/long/director-plan";
import { PHOTOS, REF_PHOTOS } from "../../../../../common/planning/long/film-prompts";
import {
  type Ask,
  requestLongfilmPeople,
  requestLongfilmRefShots,
  requestLongfilmScriptShots,
  requestLongfilmShots,
} from "../../../../../common/planning/long/film-requests";
import { type IdeaBeat, ideaRows } from "../../../../../common/planning/long/idea-rows";
import { listedPeople } from "../../../../../common/planning/long/people";
import type { LongfilmBeat, LongfilmPlanShot, StoryBible } from "../../../../../common/planning/long/records";
import { longfilmRefFlatShots, referenceRows } from "../../../../../common/planning/long/reference-rows";
import { repeatedRows, scriptRows } from "../../../../../common/planning/long/script-rows";
import { picturesInOrder, shownOn, unnamedIn } from "../../../../../common/planning/long/segment-pictures";
import { splitStructuredPromptLocally } from "../../../../../common/planning/long/structured-split";
import { promptPartsOf } from "../../../../../common/prompts/prompt-parts";
import { replaceMarkers, splitAssetName } from "../../../../../common/prompts/prompt-tokens";
import {
  composePromptWithReferenceText,
  fitReferenceText,
} from "../../../../../common/prompts/reference-text";
import { isLaidOut } from "../../../../../common/prompts/structured-prompt";
import { listedTurns, listOfTurns } from "../../../../../common/prompts/turns";
import { failureOf } from "../../../../../common/values";
import { friendlyMessage } from "../../../../friendly-message";
import { closeDialog } from "../../../../shell/dialog-parts";
import type { Canvas } from "../../../core/canvas";
import { type GroupWork, holdSource } from "../../group-work";
import { NO_DURATION, readSource, replicateListen } from "../../plan/source";
import { studyClip } from "../analysis/analyze";
import { offerPlan, type Wait, wishOf } from "../planning";
import { planOnEvents } from "../reshoot/planner";
import { type LongfilmDraft, materialsOf, type PlannedFilm, referenceFilm } from "./draft";
import { bibleToKeep, toldClips } from "./kept-clips";
import { openLongfilmPlanPanel } from "./panel";
import { ensureLongfilmScriptAudio, scriptRefusal } from "./script-audio";

/* From a draft to its shot table. A model that fails never stops a road: the plan is then made here. */

interface Planning extends Pick<GroupWork, "project" | "tell"> {
  canvas: Canvas;
  /** The longest segment. */
  modelMax: number;
  closeSetup(): void;
}
type Road = (planning: Planning, draft: LongfilmDraft) => Promise<PlannedFilm | undefined>;

/** The photos of people whose names they do not bear: whoever plans the film gets to see them. */
function photosOf(canvas: Canvas, draft: LongfilmDraft): PromptSlot[] {
  const { node, prompt, context = [] } = draft;
  const slots = canvas.promptRefSlots(node);
  // Its mention tells who is there, unless a phone has numbered the photo.
  const told = replaceMarkers(prompt, (id) => {
    const { name = "" } = slots.find(({ refId }) => refId === id) ?? {};
    return /\d/.test(name) ? "" : name;
  });
  const unnamed = unnamedIn([told, ...context].join("\n"), picturesInOrder(draft)).map(({ id }) => id);
  return slots.filter(({ refId }) => unnamed.includes(refId));
}

/** How a gateway refuses what its model cannot take. */
const REFUSALS = [400, 404, 413, 415, 422];

/** Not every model can see: with photos one that can is asked. Where it takes none, the film is planned without. */
const asking =
  ({ bridge, ui }: Canvas, way: "chat" | "planChat", photos: PromptSlot[] = []): Ask =>
  async (request) => {
    if (!bridge) throw new Error("当前环境没有对话能力");
    const blind = () => bridge.mirabo[way](request);
    const seeing = () =>
      bridge.mirabo.planChat({
        ...request,
        model: LONGFORM_PLANNER_MODEL,
        pictures: photos.map(({ label, src }) => ({ label, src })),
        message: `${PHOTOS}\n\n${request.message}`,
      });
    const answer =
      photos.length === 0
        ? blind()
        : seeing().catch((error) => {
            if (REFUSALS.includes(Number(failureOf(error).status))) return blind();
            throw error;
          });
    return answer.finally(() => void ui.refreshAccountSession());
  };

/** What a model has not written stands in the table as the bare idea. */
function tellGaps(canvas: Canvas, written: number, shots: number) {
  if (written > 0 && written < shots)
    canvas.toast(`${shots} 个镜头里模型只写了 ${written} 个，其余先用你的创意兜底：请先改写它们`, "alert");
}

/** With the texts that are wired in beside it. */
const withContext = (text: string, { context = [] }: LongfilmDraft) =>
  composePromptWithReferenceText(fitReferenceText(context, text), text);

const toldOf = ({ label, name }: PromptSlot) => `@${label} 是「${name}」。`;

/**
 * What is known of the film before it is planned. Its slots say nothing to the director, who would also name and dress the
 * people of finished clips anew.
 */
function knownOf(slots: PromptSlot[], before: StoryBible | undefined): string[] {
  const people = (before?.characters ?? []).map(({ name, appearance }) =>
    appearance ? `${name}（${appearance}）` : name,
  );
  const kept = people.length > 0 ? [`片里已有的人物照旧，名字和长相都不变：${people.join("、")}。`] : [];
  return [...slots.map(toldOf), ...kept];
}

/** The next thing that is wired in moves the slots: what a model says of them is kept by their ids. */
function bibleOf({ shots, isShortened, ...bible }: DirectorPlan, slots: PromptSlot[]): StoryBible {
  const { materials = {} } = bible;
  const told = slots.map(({ refId, label, name }) => [refId, materials[label] || materials[name]]);
  return { ...bible, materials: Object.fromEntries(told.filter(([, is]) => is)) };
}

/** So is the place in which a segment plays; of what is no picture nothing is known. */
const inPlaces = <Beat extends Pick<LongfilmPlanShot, "places">>(
  beats: Beat[],
  slots: PromptSlot[],
): Beat[] =>
  beats.map((beat) => {
    const { places = [] } = beat;
    const ids = slots
      .filter(({ label, name }) => places.includes(label) || places.includes(name))
      .map(({ refId }) => refId);
    return { ...beat, places: ids.length > 0 ? ids : places.length > 0 ? undefined : beat.places };
  });

/** A product must never be missing: only what the idea keeps back waits, until a segment shows or names it. */
function keptBack(beats: DirectorShot[], slots: PromptSlot[], { materials = {} }: StoryBible) {
  const shows = ({ notYet = [], ...beat }: DirectorShot, { label, name }: PromptSlot) => {
    const { stem } = splitAssetName(name);
    // 茉莉香水.png is 香水 in a text.
    const ends = Array.from(stem, (_, at) => stem.slice(at)).filter((end, at) => at === 0 || end.length > 1);
    return !notYet.includes(label) || findNames(Object.values(beat).join("\n"), [label, ...ends]).length > 0;
  };
  const things = slots.filter(({ refId }) => materials[refId] === "thing");
  return beats.map((beat, at) => {
    const later = things.filter((thing) => beats.findIndex((one) => shows(one, thing)) > at);
    return { ...beat, notYet: later.map(({ refId }) => refId) };
  });
}

const NO_PLAN = {
  structure: "",
  styleBible: "",
  sharedSoundscape: "",
  characters: [],
  scenes: [],
  shots: [],
};

type Row = Partial<Pick<LongfilmPlanShot, "prompt" | "characters" | "places" | "said">>;

/**
 * Whoever is in several segments that are written already: each would else be filmed with another person. Whoever is on a
 * photo lends their face to no other segment.
 */
async function withRecurringPeople<One extends Row>(
  canvas: Canvas,
  draft: LongfilmDraft,
  rows: One[],
  shots: LongfilmPlanShot[],
) {
  // Its clips may stay though the text has got one more shot, or another word.
  const before = bibleToKeep(canvas, { ...draft, shots });
  const slots = canvas.promptRefSlots(draft.node);
  const labelOf = (refId: string) => slots.find((slot) => slot.refId === refId)?.label;
  const written = rows.map(({ prompt = "" }) =>
    replaceMarkers(prompt, (refId, token) => (labelOf(refId) ? `@${labelOf(refId)}` : token)),
  );
  const ask = asking(canvas, "planChat", photosOf(canvas, draft));
  const plan = await requestLongfilmPeople(ask, written, knownOf(slots, before)).catch((error) =>
    canvas.toast(`没认出片里有谁，没有参考图的人在各段里可能不是同一个：${friendlyMessage(error)}`, "alert"),
  );
  if (!plan) return { rows, storyBible: before ?? draft.storyBible };
  const storyBible = bibleOf(plan, slots);
  const casts = plan.shots.map(({ characters }) => characters);
  const isTold = casts.some((cast) => cast.length > 0);
  // Whom a picture shows of which nothing is known is not known either.
  const isUnclear = slots.some(({ kind, refId }) => kind === "image" && !storyBible.materials?.[refId]);
  const { characters: described, materials = {} } = storyBible;
  const pictures = picturesInOrder(draft);
  const cast = described.map(({ name }) => name);
  // No more than three are described, and a photo may show a fourth.
  const fourth = pictures.flatMap((picture) => {
    const { people: known, role } = shownOn(picture, cast, materials);
    const { [picture.id]: told = "person" } = materials;
    const isNamed =
      told !== "person" && findNames([...written, ...casts.flat()].join("\n"), [told]).length > 0;
    return cast.length > 2 && known.length === 0 && !role && isNamed ? told : [];
  });
  const people = [...described, ...[...new Set(fourth)].map((name) => ({ name, appearance: "" }))];
  const all = people.map(({ name }) => name);
  const pictured = pictures.flatMap((one) => shownOn(one, all, materials).people);
  const seen = (name: string) => casts.filter((one) => listedPeople(one, [name]).length > 0).length;
  const characters = people
    .filter(({ name }) => !isTold || pictured.includes(name) || seen(name) > 1)
    .filter(() => !isUnclear);
  const names = characters.map(({ name }) => name);
  const [placed, isSpoken] = [inPlaces(plan.shots, slots), plan.shots.some(({ line }) => line)];
  return {
    // Their voices are cut from the first segment in which they speak.
    storyBible: {
      ...storyBible,
      characters: characters.map((one) => ({ ...one, voiceDesc: "", sampleLine: "" })),
    },
    rows: rows.map((row, at) => ({
      ...row,
      places: placed[at].places,
      said: isSpoken ? listOfTurns(listedTurns(plan.shots[at].line, [], casts[at][0])) : undefined,
      characters: casts[at].flatMap((entry) => {
        const known = listedPeople([entry], names);
        return known.length > 0 ? known : entry;
      }),
    })),
  };
}

const ideaRoad: Road = async ({ canvas, modelMax, closeSetup }, draft) => {
  closeSetup();
  const { prompt, told, target, mode } = draft;
  const isStructured = isLaidOut(prompt);
  const film = { idea: isStructured ? prompt : told, target, modelMax, mode, isStructured };
  const local: IdeaBeat[] =
    (isStructured && splitStructuredPromptLocally({ prompt, target, modelMax })) || [];
  const least = promptPartsOf(prompt).length || leastSegments(film);
  let [beats, storyBible] = [local, draft.storyBible];

  if (local.length < least) {
    canvas.toast("正在拆分镜…", "clock");
    const slots = canvas.promptRefSlots(draft.node);
    const text = canvas.promptTextForModel({ ...draft.node, prompt }) || prompt;
    const known = knownOf(slots, bibleToKeep(canvas, draft));
    // Beside them a long text that is wired in would lose its end.
    const clips = toldClips(canvas, draft, modelMax);
    const idea = [withContext([text, ...known].join("\n"), draft), ...clips].join("\n");
    const ask = asking(canvas, "planChat", photosOf(canvas, draft));
    const directed = await requestLongfilmShots(ask, { ...film, idea }).catch((error) =>
      canvas.toast(failureOf(error).message || "规划模型暂不可用，切换本地规则拆段", "alert"),
    );
    if (directed) {
      storyBible = bibleOf(directed, slots);
      const shots = inPlaces(keptBack(directed.shots, slots, storyBible), slots);
      if (shots.length >= least || local.length === 0) beats = shots;
      // Whoever has brought a long text was told before.
      if (beats === shots && directed.isShortened && !draft.isText)
        canvas.toast(`写好的话 ${target} 秒说不完，删短了一些：要说全就加长总时长`, "alert");
    }
  }
  const isLocal = beats === local && local.length > 0;
  if (isLocal && local.length > 1) {
    const { shots } = ideaRows(film, local);
    ({ rows: beats, storyBible } = await withRecurringPeople(canvas, draft, local, shots));
  }
  const { plan, shots } = ideaRows(film, beats);
  if (plan.total < target)
    canvas.toast(
      `这些镜头只够拍 ${plan.total} 秒：成片按 ${plan.total} 秒规划，要更长就多写几个镜头`,
      "alert",
    );
  else if (isLocal) canvas.toast(`已按分镜时间轴本地拆成 ${shots.length} 段`);
  else tellGaps(canvas, beats.filter((beat) => beat.prompt).length, shots.length);
  return { ...draft, plan, shots, storyBible };
};

/** The setup stays until the reading is there, so that whoever could not get it can press again. */
const scriptRoad: Road = async (planning, draft) => {
  const { canvas, modelMax } = planning;
  const { node, told, corrected: script = told, context } = draft;
  const refusal = scriptRefusal(canvas, node, script);
  if (refusal) throw new Error(refusal);
  const master = draft.audioOverride ?? (await ensureLongfilmScriptAudio(canvas, planning, draft, script));
  if (!master) return undefined;
  planning.closeSetup();
  planning.tell("正在拆分镜…");

  const total = Math.max(4, Math.round(master.duration));
  const slots = canvas.promptRefSlots(node);
  const beside = { context: context?.join("\n\n"), materials: slots.map(toldOf).join("\n") };
  const answered = await requestLongfilmScriptShots(
    asking(canvas, "chat", photosOf(canvas, draft)),
    script,
    total,
    modelMax,
    beside,
  ).catch(() => {
    canvas.toast("分镜没拆出来，先按句子均分；画面描述可以自己补", "alert");
    return null;
  });
  const listen = async (lines: string[]) => {
    const heard = await canvas.bridge?.videoTools
      .lineTimes({ url: master.node.src ?? "", lines })
      .catch(() => undefined);
    return heard?.ok ? heard.data.starts : [];
  };
  const { plan, shots } = await scriptRows(script, total, modelMax, answered, listen);
  const repeated = answered ? repeatedRows(shots) : [];
  if (repeated.length > 0)
    canvas.toast(`第 ${repeated.join("、")} 段还是上一段的画面：请先改写，不然会拍两遍`, "alert");
  // Without pictures that somebody has thought of there is nobody to find in them.
  const cast = answered
    ? await withRecurringPeople(canvas, draft, shots, shots)
    : { rows: shots, storyBible: draft.storyBible };
  return {
    ...draft,
    plan,
    shots: cast.rows,
    storyBible: cast.storyBible,
    target: total,
    audioNodeId: master.node.id,
  };
};

const referenceRoad: Road = async (planning, draft) => {
  const { canvas, modelMax, project, tell } = planning;
  const { node, prompt, told, multiShot } = draft;
  const refNode = referenceFilm(canvas, canvas.nodeById(node.id), draft.refNode?.id);
  if (!canvas.bridge) throw new Error("参考视频长片要在桌面版里用：切点检测和切片靠本机 ffmpeg");
  if (!refNode?.src) throw new Error("找不到参考视频：确认它已经出片或上传完成");
  planning.closeSetup();
  tell("读参考视频…");
  const { modelId } = canvas.longfilmShotModel(node, "ref");
  const { sourceUrl: url, info } = await readSource(canvas, refNode, project).catch((error) => {
    throw failureOf(error).message === NO_DURATION ? new Error("读不出参考视频时长：先确认它能播放") : error;
  });

  const { duration } = info;
  // No cut needs to be placed in what one generation holds.
  const heard = longfilmSingleShot(duration, modelMax)
    ? { transcript: null, note: "" }
    : await replicateListen(canvas, url, { tell, seconds: Math.ceil(duration) });
  const study = await studyClip(canvas, url, duration, heard, planning);
  const plan = planOnEvents(study.events, { duration, modelId, modelMax, multiShot });
  if (plan.shots.length === 0) throw new Error("这段参考视频切不出分段");

  tell("正在拆分镜…");
  const slots = canvas.promptRefSlots(node).filter(({ kind }) => kind !== "video");
  const photos = photosOf(canvas, draft);
  const described = await requestLongfilmRefShots(
    asking(canvas, "chat", photos),
    withContext(told, draft),
    plan,
    [...slots.map(toldOf), ...(photos.length > 0 ? [REF_PHOTOS] : [])].join("\n"),
  ).catch(() => {
    canvas.toast("分镜描述没生成出来，先用你的创意兜底", "alert");
    return { beats: [], materials: {} };
  });
  const { beats, materials }: { beats: LongfilmBeat[]; materials: Record<string, string> } = described;
  tellGaps(canvas, beats.filter((beat) => beat.prompt).length, longfilmRefFlatShots(plan).length);
  /** A photo on which a model has seen somebody goes along as if it were called after them. */
  const seenOn = ({ id }: ReferenceRecord) => {
    const { label = "" } = photos.find(({ refId }) => refId === id) ?? {};
    const { [label]: told = "" } = materials;
    return ["", "person", "thing", "place"].includes(told) ? {} : { title: told };
  };
  return {
    ...draft,
    characterImages: draft.characterImages.map((picture) => ({ ...picture, ...seenOn(picture) })),
    plan,
    shots: referenceRows(plan, prompt, beats),
    storyBible: bibleOf({ ...NO_PLAN, materials }, slots),
    target: plan.total,
    reference: { ...study, url, info },
  };
};

const ROADS = { idea: ideaRoad, script: scriptRoad, ref: referenceRoad };

/**
 * Holds the node from start to end: a second press would pay again. `setup` is the dialog that started it. When other
 * pictures or sounds are wired in by the end, no model has heard of them, and it is planned with those.
 */
export function startLongfilmPlan(canvas: Canvas, draft: LongfilmDraft, setup?: HTMLElement) {
  const { mode, forceSplit, source, prompt, told, context } = draft;
  const modelMax = canvas.longfilmPlanMax(draft.node, mode, forceSplit, source);
  const closeSetup = () => setup && closeDialog(canvas.ui, setup);
  const { words } = wishOf(canvas, draft.node);
  return holdSource(canvas, draft.node, "正在拆分镜…", async (work) => {
    const present = () => canvas.nodeById(draft.node.id);
    for (let node = present() ?? draft.node; ; ) {
      const { wired } = wishOf(canvas, node);
      // A changed text would buy another reading unasked.
      const asked = { ...draft, ...materialsOf(canvas, node, source), prompt, told, context };
      const film = await ROADS[source]({ ...work, canvas, modelMax, closeSetup }, asked);
      if (!film) return;
      const now = work.project === canvas.projectMark() ? present() : undefined;
      if (!now || wishOf(canvas, now).wired === wired) {
        const open = (wait: Wait) => openLongfilmPlanPanel(canvas, work.project, film, wait);
        return offerPlan(canvas, work.project, draft, { words, wired }, open);
      }
      node = now;
    }
  });
}
