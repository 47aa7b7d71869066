import { asText, fieldsOf, textsOf } from "../../../common/values";
import { addNote } from "../../agent/run/hosting";
import type { BatchEntry, Run, RunEnd } from "../../agent/run/state";
import { replay } from "../../agent/run/tool-step";
import { madeAnything } from "../../agent/run/truth";
import { issueLines } from "../guard/edit-notice";
import { classifyXijuImageCall } from "../pictures";
import { isStoryboardTable } from "../storyboard/table";
import { liesBeside } from "./beside";
import {
  confirm,
  HOST_LAYS_CLIPS,
  hostAsks,
  picturesCard,
  picturesPreview,
  storyboardCard,
  takeBackYes,
} from "./confirmations";
import { isDeclined, isInFilm, missingFrames, noteDeclined, unfitNote } from "./film";
import { noteOnTable, takeWritten } from "./filmed";
import { takeGiven } from "./given";
import { takeLength } from "./length";
import { forgetLostPictures } from "./lost";
import { preloadDuanjuDocs, preloadUnread, requirePapers } from "./papers";
import { handoffMessage, pendingStagePauseTarget, stagePauseAt } from "./pauses";
import { frameNotice, isFirst, type Production } from "./production";
import { outdatedNote, takeRedrawn, takeRedrawnByHand } from "./redrawn";
import { renumber } from "./renumber";
import { noteSources } from "./sources";
import { runHostStage6Parallel } from "./stage6";

/** What the host does when a step's tools have run. */

const THINK_BRIEFLY =
  "不要在隐藏思考里起草英文六字段全文（耗时翻倍，还会撞上思考长度上限）；最多用 15 行思考核对每段的参考图 id、时长（4–15s）和尾镜字数。尾镜台词超过 14 字时，在提示词里删去 2–4 个虚词压到 13 字以内，或在 15s 之内把尾镜拉长到 5.2s 以上；不要回到 Stage 3，不要重跑 audit_dialogue 或改表。请一次调用 audit_video_prompt 审查全部分段";
const STAGE_6_HANDOFF = `一键直出自动换段：全部关键帧已就绪，你现在处于独立精简的 Stage 6 上下文。严禁重读 Stage 1–5 或调用 canvas_get_node。${THINK_BRIEFLY}，也可以在同一条回复里带上 generate_video({ audited: true, segment_group })。`;
const STAGE_4_HANDOFF =
  "一键直出自动换段：分镜已定稿，完整分镜表和 Stage 4–5 规范都已附上，不要重读，也不要调用 canvas_get_node。图片分两批并发：先出核心角色白底图和主场景空镜「场景_2A」（用户的干净产品照直接复用其 node_id，否则加一张「产品_1」白底图），再一次出齐全片关键帧。";

/** The user may edit the storyboard at any time; the model is told before it acts. Answers whether the edit has issues. */
export async function syncStoryboard(production: Production): Promise<boolean> {
  const { run, guard } = production;
  const before = guard.state.storyboardTableSnapshot;
  const edit = guard.state.wroteStoryboard ? await guard.syncCanvasStoryboard(run.context.canvas) : undefined;
  if (edit) {
    run.conversation.push({ role: "user", content: edit.notice });
    takeLength(production, before);
    // It would be written over the edit.
    run.auditedTable = null;
  }
  await renumber(production, before);
  production.tableBefore = guard.state.storyboardTableSnapshot;
  return edit?.audit?.passed === false;
}

/** The canvas folds white space, and the model may have changed the table in place: neither is an edit of the user. */
async function takeOwnWrite(production: Production, entries: readonly BatchEntry[]): Promise<boolean> {
  const { run, guard } = production;
  const audit = (await guard.syncCanvasStoryboard(run.context.canvas))?.audit;
  await renumber(production, null, entries);
  if (!audit || audit.passed) return true;
  addNote(run, ["你改写后的分镜表没有通过质检，请先修正：", ...issueLines(audit)].join("\n"));
  return false;
}

/** A table that has passed may be written without being sent again. */
function keepAuditedTable(run: Run, entries: readonly BatchEntry[]) {
  const [audit, other] = entries.filter(({ toolName }) => toolName === "audit_dialogue");
  const { passed, scope } = fieldsOf(audit?.result.data);
  const switches = entries.some(({ toolName }) => toolName === "canvas_switch_project");
  if (passed && scope === "storyboard" && !other && Array.isArray(audit.args.columns) && !switches)
    run.auditedTable = { columns: audit.args.columns, rows: audit.args.rows as string[][] };
  if (entries.some(({ toolName, result }) => toolName === "canvas_write_table" && result.ok))
    run.auditedTable = null;
}

/** Whether the model has written the storyboard or changed it in place, and it passes its audit as it now stands. */
export async function tookStoryboard(production: Production, entries: readonly BatchEntry[]) {
  keepAuditedTable(production.run, entries);
  noteDeclined(production, entries);
  const { storyboardTableSnapshot: table } = production.guard.state;
  const hasWritten = entries.some(
    ({ toolName, args, result }) =>
      result.ok &&
      (toolName === "canvas_write_table"
        ? isStoryboardTable(args) && !liesBeside(production, { tool: toolName, args })
        : toolName === "canvas_update_node" && args.rows && args.id === table?.node_id),
  );
  return hasWritten && (await takeOwnWrite(production, entries));
}

async function enterStage6(production: Production, read: BatchEntry | undefined, isDrawn: boolean) {
  const { run, guard } = production;
  const { oneShotMode, wroteStoryboard } = guard.state;
  if (oneShotMode && wroteStoryboard && (read || isDrawn) && isFirst(production, "stage6Handoff")) {
    production.done.add("stage6Cue");
    run.conversation = [handoffMessage(production, 6)];
    await (read ? replay(run, [read]) : preloadDuanjuDocs(production, [["stage6-h3-video"]]));
    addNote(run, STAGE_6_HANDOFF);
  } else if (read && isFirst(production, "stage6Cue")) addNote(run, `已进入 Stage 6：${THINK_BRIEFLY}。`);
}

export async function afterStoryboard(production: Production): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const table = guard.state.storyboardTableSnapshot;
  const readRules = async () => void (await preloadUnread(production, ["stage4-5-visual"]));
  if (guard.state.oneShotMode && !guard.hasReadStage("stage-04") && isFirst(production, "stage4Handoff")) {
    run.conversation = [handoffMessage(production, 4)];
    await readRules();
    addNote(run, STAGE_4_HANDOFF);
  }
  return table && hostAsks(production) && !guard.hasStageQuestion(3)
    ? confirm(production, storyboardCard(table, frameNotice(production)), readRules)
    : undefined;
}

/**
 * Clips are made from the storyboard and the pictures as they are now, not from a table that fails its audit or from
 * what is gone.
 */
export async function compileClips(production: Production): Promise<RunEnd | undefined> {
  await forgetLostPictures(production);
  await takeRedrawnByHand(production);
  if (await syncStoryboard(production)) return undefined;
  if (production.guard.isStage5CompleteForOneShot()) return runHostStage6Parallel(production);
  // Its user may have typed a part into it.
  const missing = missingFrames(production);
  if (missing) addNote(production.run, missing);
  return undefined;
}

/** Its pictures need no further yes. */
const isConfirmed = ({ guard }: Production) => guard.state.oneShotMode || guard.hasStageQuestion(4);

async function afterPictures(production: Production, words = ""): Promise<RunEnd | undefined> {
  const { generatedImages } = production.guard.state;
  if (isConfirmed(production)) return compileClips(production);
  const images = generatedImages.filter(isInFilm(production));
  if (hostAsks(production))
    return confirm(production, picturesCard(images, words), () => compileClips(production));
  return stagePauseAt(production, 6, picturesPreview(images));
}

/** All pictures are there, and no clips yet. */
export const isDrawn = ({ guard, done, lacksPictures }: Production) =>
  guard.isDaihuoShipin && guard.isStage5CompleteForOneShot() && !lacksPictures && !done.has("hostStage6");

/** The host goes on by itself as soon as the last picture is there; a change may want more than that. */
export const afterDrawing = async (production: Production) =>
  isDrawn(production) && !production.isRevised ? afterPictures(production) : undefined;

/** What follows a change comes behind the model's last words. Without pauses that is the card, or the clips. */
export async function afterChange(production: Production, words: string) {
  const { run, guard, isRevised, triesAgain, confirmedStage } = production;
  const isLaid = run.state.toolCalls.some(
    ({ tool, ok, isEarlier }) => tool === "generate_video" && ok && !isEarlier,
  );
  const hasMade = madeAnything(run, run.passedOn);
  const isOpen = confirmedStage === 4 && !hasMade;
  // Only quick dramas are led on by the host. The model of any other may have carried out the wish, and no more.
  if (isOpen || (confirmedStage > 0 && !guard.isDaihuoShipin && !isLaid)) {
    takeBackYes(production);
    const pause = stagePauseAt(production, pendingStagePauseTarget(production), words);
    if (pause) return { end: { ...pause, waitsForWord: !hasMade } };
    if (!isOpen) guard.markStageConfirmed(confirmedStage);
  }
  const isDue = isConfirmed(production) || hostAsks(production);
  // The model may have gone on by itself.
  if (!(isRevised || triesAgain) || !isDue || isLaid || !isDrawn(production)) return undefined;
  const end = await afterPictures(production, words);
  return { end: end && withWords(end, words) };
}

export const withWords = (end: RunEnd, words: string): RunEnd =>
  end.stopReason === "reply" ? { ...end, reply: `${words}\n\n${end.reply}` } : end;

export async function afterBatch(production: Production, entries: BatchEntry[]): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  requirePapers(production, entries);
  if (production.confirmedStage > 0) guard.markStageConfirmed(production.confirmedStage);
  // Until its clips are there, the table of a film that waits is known by this.
  await (guard.active ? noteOnTable : noteSources)(production);
  const of = (tool: string) => entries.filter(({ toolName }) => toolName === tool);
  const succeeded = (tool: string) => of(tool).filter(({ result }) => result.ok);

  const pictures = of("generate_image");
  const hasFailed = (entry: BatchEntry) => !entry.result.ok && !isDeclined(entry);
  const failed = pictures.filter(hasFailed);
  if (pictures.length > 0) production.lacksPictures = !production.triesAgain && failed.length > 0;
  guard.state.lostProduct ||= failed.some(({ args }) => classifyXijuImageCall(args) === "base_product");
  if (run.state.cancelled) return undefined;

  await takeGiven(production, entries);
  const hasStoryboard = await tookStoryboard(production, entries);
  const unfit = hasStoryboard && unfitNote(production);
  if (unfit) addNote(run, `${unfit}现在就用原标题、照新分镜重画它们。`);
  const clips = of("generate_video");
  if (clips.length > 0)
    production.lacksClips = clips.some(
      ({ result }) => !result.ok || textsOf(fieldsOf(result.data).warnings).length > 0,
    );
  const [laid] = succeeded("generate_video");
  if (laid) {
    const film = fieldsOf(laid.result.data).segment_group || laid.args.segment_group;
    await takeWritten(production, entries, asText(film));
  }
  const outdated = await outdatedNote(production, takeRedrawn(production));
  if (outdated) addNote(run, outdated);
  const isDrawn =
    pictures.length > 0 &&
    pictures.every(({ result }) => result.ok) &&
    !outdated &&
    guard.isStage5CompleteForOneShot();

  if (guard.isDuanju && !guard.isDaihuoShipin) {
    await enterStage6(
      production,
      succeeded("read_skill_file").find(({ args }) => asText(args.path).includes("stage6-h3-video")),
      isDrawn,
    );
  }
  if (!guard.isDaihuoShipin) return undefined;
  if (!hasStoryboard) return isDrawn ? afterDrawing(production) : undefined;
  if (isDrawn && !unfit && !production.isRevised) {
    // For the corrected storyboard the model may still draw some anew: the film goes on behind its last words.
    production.isRevised = true;
    addNote(run, HOST_LAYS_CLIPS);
  }
  return afterStoryboard(production);
}
