import { DEFAULT_AUDIO_MODEL } from "../../../../../common/models/catalogue";
import { placesOf } from "../../../../../common/planning/long/changed-text";
import {
  LONGFILM_SCRIPT_MAX_CHARS,
  longfilmScriptSeconds,
} from "../../../../../common/planning/long/script-rows";
import { soundOf, spokenLength } from "../../../../../common/prompts/structured-prompt";
import type { Canvas } from "../../../core/canvas";
import { freePlace } from "../../../core/room";
import { setFields } from "../../../core/set-fields";
import type { CanvasNode } from "../../../core/types";
import { mayPay } from "../../../generation/access";
import { missingInput } from "../../../generation/checks";
import type { GroupWork } from "../../group-work";
import { layNode } from "../../laying";
import { isShotPending, isShotReady } from "../../shot-runs";
import { scriptAudioTitle } from "../frames";
import { isLongGroup, type LongNode, longfilmNarrationNode } from "../group";
import { finishNode } from "../run/making";
import { wordsRead } from "../run/narration";
import { ideaOf, type LongfilmDraft } from "./draft";

/* A script is read out first: the reading's length is the film's. */

const NO_KEY = "还没有配置 mirabo API Key：文案得先念成旁白母带，才能按念白长度分段";

/** Why it cannot be read; nothing when it can. */
export function scriptRefusal(canvas: Canvas, node: CanvasNode, script: string): string | undefined {
  const chars = spokenLength(script);
  if (!script) return "文案是空的";
  if (chars > LONGFILM_SCRIPT_MAX_CHARS)
    return `文案 ${chars} 字太长（约 ${longfilmScriptSeconds(chars)} 秒），先删到 ${LONGFILM_SCRIPT_MAX_CHARS} 字以内`;
  // The speech model counts the punctuation too.
  const reader = {
    ...node,
    id: "",
    type: "audio",
    modelId: DEFAULT_AUDIO_MODEL,
    prompt: script,
    references: [],
  };
  return missingInput(canvas, reader)?.message;
}

/** The corrected words of a text, with the pauses that were typed into the text itself since: its own words are the same. */
function withPauses(corrected: string, was: string, now: string): string {
  const [before, after, pauses] = [was, now, corrected].map((text) => text.split(/[^\s\p{P}\p{S}]/u));
  const [signs, words] = [was, corrected].map((text) => [...soundOf(text)]);
  // Where a sentence is gone, its pauses are not wanted.
  for (const [at, place] of placesOf(signs, words, (one, other) => Number(one === other)).entries())
    if (place !== undefined && pauses[place] === before[at]) pauses[place] = after[at];
  return pauses.map((pause, at) => pause + (words[at] ?? "")).join("");
}

/**
 * What is read out in place of the text of a film's node: its words as they were corrected on the reading's card. Nothing
 * when nobody has, or once the node has other words.
 */
export function correctedScript(
  canvas: Canvas,
  group: LongNode,
  source: Pick<LongfilmDraft, "prompt" | "told" | "context">,
): string | undefined {
  const reading = longfilmNarrationNode(canvas, group);
  const heard = reading?.longfilmScriptAudio && wordsRead(reading);
  if (!heard) return undefined;
  const { told } = source;
  const { idea, script: noted } = group.longform;
  // Older films have noted only a hash of their words: whether a pause was typed since is not known.
  const isCorrected = idea === ideaOf(source) && soundOf(heard) !== soundOf(told);
  const script = noted ?? (isCorrected ? told : heard);
  if (heard === script || soundOf(script) !== soundOf(told)) return undefined;
  return withPauses(heard, script, told);
}

type Planned = Pick<LongfilmDraft, "node" | "replacesGroupId">;

/** Another film of the same node, which is a copy, keeps its own. */
const mastersOf = (canvas: Canvas, { node, replacesGroupId }: Planned) =>
  canvas.state.nodes.filter(
    ({ longfilmScriptAudio, parentId }) =>
      longfilmScriptAudio?.sourceId === node.id &&
      (parentId === replacesGroupId || !isLongGroup(canvas.nodeById(parentId))),
  );

/** The reading that planning will have made first; none when it is there. */
export const readingToBuy = (canvas: Canvas, planned: Planned, script: string) =>
  mastersOf(canvas, planned).some((node) => wordsRead(node) === script && !isShotPending(canvas, node))
    ? []
    : [{ id: "", type: "audio", modelId: DEFAULT_AUDIO_MODEL, prompt: script }];

/** The reading of another text is left alone: it is paid for, and an earlier film may lie under it. */
function layMaster(canvas: Canvas, planned: Planned, script: string): CanvasNode {
  const { node: source } = planned;
  const told = { title: scriptAudioTitle(script), prompt: script };
  canvas.pushHistory();
  const unread = mastersOf(canvas, planned).find((node) => !node.src && isShotPending(canvas, node));
  if (unread) return setFields(unread, told);
  const { width, height } = canvas.kinds.get("audio");
  const below = { x: Math.round(source.x), y: Math.round(source.y + source.height + 90), width, height };
  return layNode(canvas, "audio", {
    ...freePlace(below, canvas.visibleNodes(), true),
    ...told,
    modelId: DEFAULT_AUDIO_MODEL,
    longfilmScriptAudio: { sourceId: source.id },
  });
}

/** Nothing when the user cannot pay for it, and has been told. */
export async function ensureLongfilmScriptAudio(
  canvas: Canvas,
  { project, tell }: Pick<GroupWork, "project" | "tell">,
  planned: Planned,
  script: string,
) {
  const read = <T>(reader: () => T) => canvas.workIn(project, reader);
  let master = await read(() => mastersOf(canvas, planned).find((node) => wordsRead(node) === script));
  if (!master || !isShotReady(master)) {
    if (!(await mayPay(canvas, "audio", project, NO_KEY))) return undefined;
    canvas.toast("先生成旁白母带，拿到真实时长…");
    tell("生成旁白母带…");
    const { id = "" } =
      master ?? (await canvas.landIn(project, "planner", () => layMaster(canvas, planned, script))) ?? {};
    await finishNode(canvas, { read }, id);
    master = await read(() => canvas.nodeById(id));
  }
  if (!master?.src || !isShotReady(master))
    throw new Error(master?.error || "旁白母带没生成出来：先在模型中心确认 Key 和额度");
  const probed = await canvas.bridge?.videoTools.probe({ url: master.src });
  if (!probed?.ok || !(probed.data.durationSec > 0)) throw new Error("读不出旁白时长");
  return { node: master, duration: probed.data.durationSec };
}
