import { optimizeChainOf } from "../../../../common/models/prompt-labels";
import { promptHardLimitOf } from "../../../../common/models/submit-rules";
import { rewordsLine } from "../../../../common/planning/replicate/dialogue";
import { shortHash } from "../../../../common/planning/replicate/hashes";
import {
  checkedOptimization,
  forLaterPrompts,
  optimizationOrder,
  ownWords,
  withoutLines,
  withPresentNames,
} from "../../../../common/planning/replicate/optimization";
import { holdsSpeech } from "../../../../common/prompts/speech";
import { hasField } from "../../../../common/prompts/structured-prompt";
import { type Canvas, innerPart } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { hasModelAccess } from "../../generation/access";
import { lastOptimizeModel } from "../../generation/optimiser/models";
import { syncPlevikShotDraft } from "./compile";
import { isSegment, languageOf, workbenchOf } from "./records";

/* Each segment's draft is rewritten by a model before it is generated. That is paid for, once for each state of its inputs. */

/** It was optimised for its inputs as they are; an edit of the text since then does not matter. */
export const plevikReviewReady = ({ plevikShot }: CanvasNode) =>
  Boolean(plevikShot?.optimizedFor) && plevikShot?.optimizedFor === plevikShot?.currentHash;

/** Why a segment is not to be sent as it is; empty when its prompt says what its workbench says. */
export function outdatedPromptOf(canvas: Canvas, segment: CanvasNode): string {
  const group = workbenchOf(canvas, segment);
  if (!group || !isSegment(segment)) return "";
  const draft = syncPlevikShotDraft(canvas, group, segment);
  const { optimizedFor, compiled } = segment.plevikShot;
  return (optimizedFor ? plevikReviewReady(segment) : !compiled || draft === compiled)
    ? ""
    : `这一段的台词、素材或设置换过了，提示词还是照旧的写的。请用户在它的卡片上点「${segment.src ? "重跑本段" : "单独出片"}」：那里会更新提示词，复核后再出片`;
}

/** Why an agent's prompt is not taken: the next one would say what stands on the line's card. */
export function changedLineOf(canvas: Canvas, segment: CanvasNode, prompt: string): string {
  const group = workbenchOf(canvas, segment);
  if (!group || !isSegment(segment)) return "";
  const draft = syncPlevikShotDraft(canvas, group, segment);
  const isReworded = (text: string) => rewordsLine(text, draft, languageOf(group), group.plevik.heard);
  const card = canvas.nodeById(segment.plevikShot.dialogueNodeId);
  // To a plain text the line is added when it is sent.
  const isWhole = holdsSpeech(prompt) || hasField(prompt, "subject_definitions");
  return card && isWhole && isReworded(prompt) && !isReworded(canvas.generationPromptFor(segment))
    ? `这一段的台词写在「${card.title}」上，提示词里照原样留着它。要改台词，用 canvas_update_node 改 ${card.id} 的正文`
    : "";
}

/** Of what the user has seen in a review. */
export const plevikReviewKey = ({ plevikShot, prompt }: CanvasNode) =>
  shortHash([plevikShot?.currentHash, prompt]);

const part = innerPart<{ running?: Map<string, Promise<void>> }>();

/** The segment as it is now, freshly compiled. */
function compiledNow(canvas: Canvas, shotId: string) {
  const segment = canvas.nodeById(shotId);
  const group = workbenchOf(canvas, segment);
  if (!group || !isSegment(segment)) throw new Error("当前复刻工作台已更改");
  return { group, segment, draft: syncPlevikShotDraft(canvas, group, segment) };
}

/** Nothing for a segment that is ready. */
function taskOf(canvas: Canvas, shotId: string) {
  const { group, segment, draft } = compiledNow(canvas, shotId);
  const { plevikShot: mark, prompt = "" } = segment;
  if (mark.referenceIssue) throw new Error(mark.referenceIssue);
  if (plevikReviewReady(segment)) return undefined;
  const compiled = mark.compiled ?? (mark.optimizedFor ? prompt : "");
  const [before, now] = [compiled, prompt].map((text) =>
    forLaterPrompts(canvas.promptTextForModel({ ...segment, prompt: text }), compiled),
  );
  const own = withPresentNames(ownWords(before, now, mark.own), compiled, draft);
  const formerLine = mark.compiledLine ?? mark.dialogue ?? "";
  return {
    draft,
    key: plevikReviewKey(segment),
    modelId: segment.modelId,
    maxChars: promptHardLimitOf(segment),
    seconds: segment.videoSeconds,
    ratio: segment.videoRatio,
    own: mark.dialogue === formerLine ? own : withoutLines(own, formerLine),
    language: languageOf(group),
    voice: group.plevik.voiceDescription?.trim() ?? "",
    hasLine: Boolean(mark.dialogue),
    references: canvas.promptRefSlots(segment).map(({ label, kind, src }) => ({ label, kind, src })),
    chain: optimizeChainOf(segment, lastOptimizeModel()),
  };
}

async function optimize(canvas: Canvas, project: string, shotId: string) {
  const read = () => canvas.workIn(project, () => taskOf(canvas, shotId));
  if (!(await read())) return;
  const mirabo = canvas.bridge?.mirabo;
  if (!mirabo || !(await hasModelAccess(canvas))) throw new Error("请登录后优化本段提示词");
  const task = await read();
  if (!task) return;

  const { modelId, seconds, ratio, references, chain } = task;
  const answer = await mirabo
    .optimize({
      id: `plevik-opt-${crypto.randomUUID()}`,
      kind: "video",
      workflow: "video-replica",
      videoModelId: modelId,
      prompt: optimizationOrder(task),
      spokenLanguage: task.language,
      voiceDescription: task.voice,
      seconds,
      ratio,
      references,
      chain,
    })
    .finally(() => void canvas.ui.refreshAccountSession());
  await canvas.landIn(project, "optimize", () => {
    const { segment } = compiledNow(canvas, shotId);
    if (plevikReviewKey(segment) !== task.key) throw new Error("素材或分镜在优化中已修改，请核对当前内容");
    const prompt = checkedOptimization(answer.prompt, task);
    canvas.pushHistory();
    segment.prompt = prompt;
    const { compiled, currentHash: optimizedFor, dialogue: compiledLine } = segment.plevikShot;
    // Nobody knows what of an older project's prompt is its user's: all of it went along, this once.
    const own = compiled === undefined ? undefined : task.own;
    Object.assign(segment.plevikShot, { optimizedFor, compiled: prompt, compiledLine, own });
  });
}

/** Whoever asks while it runs waits for the same answer. A failure is thrown, and the prompt stays as it was. */
export function optimizePlevikShot(canvas: Canvas, project: string, shotId: string): Promise<void> {
  const running = (part(canvas).running ??= new Map());
  const key = `${project} ${shotId}`;
  const result = running.get(key) ?? optimize(canvas, project, shotId).finally(() => running.delete(key));
  running.set(key, result);
  return result;
}
