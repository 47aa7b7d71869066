import { nodesIn } from "../../../common/records/node-view";
import { fieldsOf } from "../../../common/values";
import type { OwnWord } from "../types";
import { namesChatLimit } from "../unattended";
import { leftOffCards, wordsOf } from "./on-cards";
import { claimsChange, isSettled, wantsWork } from "./reading";
import { isStaged } from "./stage-gate";
import type { Run } from "./state";
import { CUT_OFF } from "./texts";
import { FILM_BEHIND, made, madeAnything, madeSince, NOTHING_DONE, recordOf } from "./truth";
import {
  asksBack,
  asksForWork,
  asksToWait,
  FAKE_EXHAUSTION,
  HAS_LINK,
  isMerePhrase,
  isPhrase,
  LEAKED_META,
  MAY_BE_TRUE,
  ordersFilm,
  ordersMedia,
  ordersOnCanvas,
  PROMPT_REQUEST,
  REFUSES_MEDIA,
  scheduleOrdersMedia,
  speaksOfWork,
  WANTS_IMAGE,
  WANTS_VIDEO,
} from "./vocabulary";

/** A model that does not act after this will not act at all. */
const MOST_NUDGES = 2;

const GO_ON =
  '请立刻输出下一个 {"tool":...} 或 {"kind":"question",...} 单个 JSON 对象继续执行当前阶段任务，禁止纯文本结束。';
const IMAGE_MISSING =
  '画布上还没有生成目标图片（generate_image 一次都没成功执行）。请立刻只输出一个 JSON 对象调用 generate_image（多张图可用 {"tools":[{"tool":"generate_image","args":{...}},...]}），prompt 里指代素材写 @图1/@图2…，reference_node_ids 给对应节点 id。禁止输出 <｜DSML｜...> 或自我介绍。';
const VIDEO_MISSING =
  '用户要的是视频，但画布上还没有视频节点（generate_video 一次都没成功执行）。现在就输出 {"tool":"generate_video",...} 把提示词落到画布：整片一条，按目标秒数给 seconds（4–120），参考素材写 @图1/@图2…，reference_node_ids 给对应节点 id。不要再只回文字。';
/** A fact: the reply may have been all that was wanted. */
const NOTHING_CALLED =
  "这次运行还没有调用过任何工具；写出 reply 就结束了。要动手做，现在就调用工具，以前已经做好的不要再做一次；做不到就如实说明原因。";
const NOTHING_FOLLOWS =
  "写出 reply 这次运行就结束了，不会在后台接着做。还有没做完的，现在就调用工具做；已经做好的不要再做一次。做不到就如实说明原因。";
/** Nothing of it is kept: a claim must not come back as the answer. */
const NOT_CHANGED =
  "这次运行还没有改动、保存或设置任何东西，一切还是原来的样子。现在就调用工具去做；本来就是这样，或者做不到，就如实说明。用户没有看到上面的回答：他要的只是其中的文字，就把它完整地再写一次。";
const NOT_DONE_YET =
  "这次运行里你还没有照用户的消息改动片子。还有没做的，现在就调用工具去改；没有了，就把上面的回答原样再写一次，用户还没有看到它。";
export const OR_AS_IT_WAS =
  "\n用户没有看到上面的回答：里面有用户要的文字，就在最后的 reply 里完整写出来；它本来就是用户要的，把它原样再写一次。";
const PROMPT_ON_CANVAS =
  "用户要的提示词应该放在画布上才能直接使用。请输出一个 JSON 对象，用 canvas_write_node 把完整提示词写成文本节点（已有对应节点时用 canvas_update_node），然后再收尾。";
const TEXT_ON_CANVAS =
  "用户要的内容应该在画布上，这次运行还没有写上去。现在就用 canvas_write_node 或 canvas_write_table 写；做不到就如实说明原因。";
const STAY_ON_TASK = "不要谈论模型自身。请只输出一个 JSON 对象，继续完成用户的任务。";

/** Of several objects in one answer only the first counts. */
export const leftOut = (calls: number) =>
  `上一条回复里还有 ${calls} 个调用没有执行，需要的话用 tools 一次写出来，已经执行过的不要再写。`;

/** Also a call that the user declined: asking for it again would press them to pay. */
const tried = ({ state }: Run, tool: string) =>
  [...state.repeats.keys()].some((signature) => signature.startsWith(`${tool}:`));

/** What the user orders; with nobody at the window nothing is pushed that leads to a price. */
const orderOf = ({ context, input }: Run) => (context.unattended ? "" : ordersMedia(input.message));
const ordersFilmHere = ({ context, input }: Run) => !context.unattended && ordersFilm(input.message);
const wantsImageDeliverable = (run: Run) => run.flow?.stage?.()?.images ?? WANTS_IMAGE.test(orderOf(run));
function wantsVideoDeliverable(run: Run): boolean {
  if (run.flow?.isChange) return false;
  const order = orderOf(run);
  const isMeant =
    WANTS_VIDEO.test(order) ||
    (order !== "" && /daihuo/i.test(run.input.skillId ?? "")) ||
    ordersFilmHere(run);
  return run.flow?.stage?.()?.videos ?? isMeant;
}

function missing(run: Run, tool: string, kind: RegExp) {
  return run.services.registry.get(tool) !== null && !tried(run, tool) && !made(run, kind);
}
/** Any tool may have laid its card, or cut it from what is there. */
const lacksFilm = (run: Run) =>
  missing(run, "generate_video", /video|editor/) &&
  !run.state.toolCalls.some(({ ok, laid }) => ok && laid === "video");

/** What the user asked for and has not got. */
function deliverableGap(run: Run): string {
  if (REFUSES_MEDIA.test(run.input.message)) return "";
  // A skill's scripts make it, perhaps at a price; a push to our own tools would have it made twice.
  if (run.state.subtasks.length > 0) return "";
  // So may a panel or a connector, or a schedule in its time.
  if (run.state.toolCalls.some(({ sideEffect }) => sideEffect === "external")) return "";
  if (wantsImageDeliverable(run) && missing(run, "generate_image", /image|frame|panorama/))
    return IMAGE_MISSING;
  if (wantsVideoDeliverable(run) && lacksFilm(run)) return VIDEO_MISSING;
  return "";
}

function buildDeliverableNudge(run: Run, fallback: string): string {
  const blocked = run.flow?.stage?.()?.blocked;
  return blocked
    ? `${blocked} 请只输出一个 JSON 对象推进当前阶段。`
    : deliverableGap(run) || run.settings.nudgeHint || fallback;
}

function buildWorkflowRecoveryNudge(run: Run): string {
  const { steps } = run.state;
  const { maxSteps } = run.limit;
  const left = Math.max(1, maxSteps - steps);
  const head = `当前仅执行了第 ${steps}/${maxSteps} 步，剩余 ${left} 步可用，所有工具均已完整挂载，系统并未停止执行！严禁谎称「步数/额度已用尽」「系统自动停止」或要求用户回复「继续」！`;
  return `${head}\n${run.flow?.stage?.()?.nextStep || GO_ON}`;
}

function asksForAction(run: Run): boolean {
  const { input, flow } = run;
  return (
    flow?.stage?.() !== undefined ||
    asksForWork(input.message) ||
    ordersOnCanvas(input.message) ||
    scheduleOrdersMedia(input.message) !== "" ||
    ordersFilmHere(run)
  );
}

const toolNames = ({ services }: Run) => services.registry.list().map(({ name }) => name);

/** Whether a reply is too short to be the work itself. */
export const isMere = (run: Run, reply: string) => isMerePhrase(run.input.message, reply, toolNames(run));

/** Whether the message names a work. A name or a key is asked for in the same words, and its answer is short. */
const ordersWork = ({ input: { message } }: Run) =>
  ordersMedia(message) !== "" ||
  ordersFilm(message) ||
  ordersOnCanvas(message) ||
  scheduleOrdersMedia(message) !== "" ||
  HAS_LINK.test(message);

/** Whether nothing was done for a message that wants work, and the reply is too short to be the work itself. */
function onlyTalks(run: Run, reply: string, isPromise: boolean): boolean {
  const { state, hasCalled, context, input } = run;
  if (hasCalled || state.toolCalls.length > 0 || state.subtasks.length > 0) return false;
  const isTask = context.unattended && !(isPromise && input.channelContext);
  if (isTask && !scheduleOrdersMedia(input.message)) return false;
  // The model knows best whether it has begun; an answer that was whole after all is kept.
  if (isPromise) return !asksBack(reply);
  return isMere(run, reply) && (ordersWork(run) || speaksOfWork(reply, toolNames(run)));
}

const UNDER_WAY = ["queued", "generating", "parsing"];

/**
 * Whether a run ends on a promise. After a no, a failure, an answer of the user's or work outside the canvas there may be a
 * reason to stop, or to wait; so there is while a card waits for its user. With nobody there what is made might be bought
 * again, also for whoever only asks from a phone how far it is.
 */
async function breaksOff(run: Run, reply: string, isPromise: boolean): Promise<boolean> {
  const { state, context, flow, input } = run;
  const { toolCalls, questions, subtasks } = state;
  if (!(isPromise || asksToWait(reply)) || asksBack(reply) || /[?？]/.test(reply)) return false;
  // A production goes on by itself. In a film that is done nobody but its model makes a change.
  const goesOnItself = flow?.leads() && !(flow.isChange && flow.wantsChange);
  if (goesOnItself || questions.length + subtasks.length > 0) return false;
  if (toolCalls.some(({ sideEffect }) => sideEffect === "external")) return false;
  const record = recordOf(run);
  const isLeft = [NOTHING_DONE, FILM_BEHIND, ""].includes(record);
  if (!isLeft || (context.unattended && record !== NOTHING_DONE)) return false;
  const listed = await context.canvas.call("canvas_list_nodes", {}).catch(() => undefined);
  if (!listed?.ok || nodesIn(listed).some(({ status }) => UNDER_WAY.includes(status))) return false;
  return !input.channelContext || wantsWork(run);
}

/**
 * Whether the reply may call done what is as it was. After a no its user knows. Where the message was read, it is known
 * whether it wants a change. Else its model's own word tells, so thanks cost no second request; without one only a film that
 * the canvas has planned, whose frame says how it is changed, is worth the question.
 */
async function mayClaim(run: Run, isClaim?: boolean): Promise<boolean> {
  const { state, declined, flow, context } = run;
  const isUnclear = state.toolCalls.some((call) => call.isUnclear);
  if (isUnclear || madeAnything(run, run.passedOn) || [...declined.values()].some(Boolean)) return false;
  if (flow?.wantsChange !== undefined) return flow.wantsChange;
  if (isClaim !== undefined) return isClaim;
  const listed = await context.canvas.call("canvas_list_nodes", {}).catch(() => undefined);
  return nodesIn(listed).some((node) => fieldsOf(node).note);
}

/** Whether the reply calls done what nobody has done. */
async function claimsFalsely(run: Run, reply: string, isClaim?: boolean): Promise<boolean> {
  if (!(await mayClaim(run, isClaim)) || !(await claimsChange(run, reply))) return false;
  // Whoever only asks after a picture has it already: from a phone it might be bought again.
  return run.flow?.wantsChange || !run.input.channelContext || wantsWork(run);
}

/** What went back may have been the answer, to which the model then only points. */
export function withSentBack(run: Run, reply: string): string {
  const { keptReply, keptAfter, keepsPromise, isSentOn, input } = run;
  if (!keptReply || madeSince(run, keptAfter)) return reply;
  const kept = keptReply.replace(CUT_OFF, "");
  const [before, now] = [wordsOf(kept), wordsOf(reply)];
  // 好的 and 明白了 tell nothing; 画了一张 does.
  if (isSentOn && /^.{1,3}$/.test(now)) return keptReply;
  // Of two reports on what was made the later one holds.
  if (isSentOn && madeAnything(run)) return reply;
  // An order is answered by a refusal or a whole text, not by a promise or a claim.
  const isOrder = keepsPromise || ordersMedia(input.message) !== "" || ordersFilm(input.message);
  const isAnswer = !isOrder || /[不没无]/.test(kept) || !isMere(run, kept);
  const isRewritten = !isPhrase(kept) && reply.length >= kept.length;
  if (!isAnswer || isRewritten || now.includes(before)) return reply;
  return before.includes(now) ? keptReply : `${keptReply}\n\n${reply}`;
}

/**
 * A short text that asked to wait may be a promise, and a text that went back before the rest was made may be forgotten in the
 * last reply. Without an answer nothing is lost.
 */
export async function withForgotten(run: Run, reply: string): Promise<string> {
  const { keptReply, sentBack, claim } = run;
  const hasWorked = madeAnything(run, run.passedOn);
  // What was claimed beside a text is done by now; the text is as lost as any other.
  const kept = keptReply || (hasWorked ? claim : "");
  const isPointer = claim.length > reply.length && !hasWorked;
  if (isPointer && !(await isSettled(run, claim, reply))) return `${claim}\n\n${reply}`;
  const words = withSentBack(run, reply);
  const mayPromise =
    words === `${kept}\n\n${reply}` && isMere(run, kept) && (sentBack === 0 || asksToWait(kept));
  const mayLack = words === reply && sentBack === 0 && kept !== "" && !wordsOf(reply).includes(wordsOf(kept));
  const left = mayLack ? await leftOffCards(run, kept, reply) : undefined;
  // A new card may tell it in other words. What stood beside it is mostly an offer, unless more was ordered: 再想三条标题.
  const mayBeOrdered = /[：:\n]/.test(left ?? "") && /[，。；！,;!\s]./.test(run.input.message);
  const isThere = left === "" || (made(run, /^canvas_write_node$/) && !mayBeOrdered);
  if (!mayPromise && !(mayLack && !isThere)) return words;
  const older = left ?? kept;
  return (await isSettled(run, older, reply)) ? reply : `${older}\n\n${reply}`;
}

const STANDS = { push: "", isKept: false, isBroken: false, claim: "" };
/** What goes back to the model in place of a reply, if anything. `isKept`: the reply may have been all that was wanted. */
export async function correction(
  run: Run,
  reply: string,
  others: number,
  { isPromise = false, isClaim, wordsOnly: isWhole = false }: OwnWord = {},
) {
  const { input, state, limit, services, context } = run;
  // A push needs a step in which it can be followed.
  if (state.nudges >= MOST_NUDGES || state.steps >= limit.maxSteps) return STANDS;
  // What is too dear for a message is the user's to decide.
  if (input.channelContext && others === 0 && !isPromise && namesChatLimit(reply)) return STANDS;
  const asks = asksForAction(run);
  const hasNextStep = asks && !!run.flow?.stage?.()?.nextStep;
  // Who was told and says it again means it.
  if (run.sentBack > 0) return { ...STANDS, push: hasNextStep ? buildWorkflowRecoveryNudge(run) : "" };
  if (others > 0) return { ...STANDS, push: leftOut(others) };
  const talks = onlyTalks(run, reply, isPromise);
  const isBroken = !talks && !isWhole && (await breaksOff(run, reply, isPromise));
  const back = (push: string, isKept = false, claim = "") => ({ push, isKept, isBroken, claim });
  if (isBroken && (run.hasCalled || state.toolCalls.length > 0))
    return back(buildDeliverableNudge(run, NOTHING_FOLLOWS), true);
  // What an order lacks is told below without a question. A task's reminder is done when it is said.
  const isTask = context.unattended && !input.channelContext;
  const ownWord = isClaim && (isTask || (asks && (talks || deliverableGap(run)))) ? undefined : isClaim;
  const isText = !isPhrase(reply);
  const claim = isText && !run.flow?.wantsChange ? reply : "";
  // 改成 orders nothing by itself. What is only promised is not called done.
  if (!isWhole && !isPromise && (await claimsFalsely(run, reply, ownWord)))
    return back(madeAnything(run) ? NOT_DONE_YET : NOT_CHANGED, false, claim);
  // Small talk is answered as it comes.
  if (!asks) return (isPromise && talks) || isBroken ? back(NOTHING_CALLED, true) : STANDS;
  const begun = state.toolCalls.length > 0 || state.questions.length > 0;
  const skipsStages = !begun && !run.flow?.isChange && isStaged(run);
  if (hasNextStep || skipsStages) return back(buildWorkflowRecoveryNudge(run));
  // Many a finished text ends with an offer to go on; a run that has not begun cannot have stopped either.
  if (FAKE_EXHAUSTION.test(reply) && (begun || run.hasCalled || !isText))
    return back(buildWorkflowRecoveryNudge(run), isText || MAY_BE_TRUE.test(reply));
  // Whoever asks about models gets a text about them.
  if (LEAKED_META.test(reply) && !/模型|AI/i.test(input.message))
    return back(buildDeliverableNudge(run, STAY_ON_TASK));
  if (talks || isBroken) return back(buildDeliverableNudge(run, NOTHING_CALLED), true);
  // A reply that asks back is no refusal to work.
  if (asksBack(reply)) return STANDS;
  if (deliverableGap(run)) return back(buildDeliverableNudge(run, ""), true);
  if (services.registry.get("canvas_write_node") === null || madeAnything(run)) return STANDS;
  if (PROMPT_REQUEST.test(input.message)) return back(PROMPT_ON_CANVAS, true);
  // A card with words stands in for no picture, nor for what the user has declined or what has failed.
  const isForCanvas = ordersOnCanvas(input.message) && !scheduleOrdersMedia(input.message);
  return isForCanvas && recordOf(run) === NOTHING_DONE ? back(TEXT_ON_CANVAS, true) : STANDS;
}
