import { type NodeView, nodesIn } from "../../../common/records/node-view";
import type { OwnWord } from "../types";
import { CHAT_LIMIT_NAME } from "../unattended";
import { type Judgement, whatIsLeft } from "./reading";
import { isStaged } from "./stage-gate";
import type { Run } from "./state";
import { deedsOf, failed, laidCards, made, madeAnything, wasForbidden } from "./truth";
import {
  asksForWork,
  asksToWait,
  CLAIMED_DONE,
  FAKE_EXHAUSTION,
  LEAKED_META,
  mayWantWork,
  PROMPT_REQUEST,
  REFUSES_MEDIA,
  WANTS_IMAGE,
  WANTS_VIDEO,
} from "./vocabulary";

/** A model that does not act after this will not act at all. */
const MOST_NUDGES = 2;

const GO_ON =
  '请立刻输出下一个 {"tool":...} 或 {"kind":"question",...} 单个 JSON 对象继续执行当前阶段任务，禁止纯文本结束。';
const MISSING = {
  picture:
    '画布上还没有生成目标图片（generate_image 一次都没成功执行）。请立刻只输出一个 JSON 对象调用 generate_image（多张图可用 {"tools":[{"tool":"generate_image","args":{...}},...]}），prompt 里指代素材写 @图1/@图2…，reference_node_ids 给对应节点 id。禁止输出 <｜DSML｜...> 或自我介绍。',
  film: '用户要的是视频，但画布上还没有视频节点（generate_video 一次都没成功执行）。现在就输出 {"tool":"generate_video",...} 把提示词落到画布：整片一条，按目标秒数给 seconds（4–120），参考素材写 @图1/@图2…，reference_node_ids 给对应节点 id。不要再只回文字。',
  prompt:
    "用户要的提示词应该放在画布上才能直接使用。请输出一个 JSON 对象，用 canvas_write_node 把完整提示词写成文本节点（已有对应节点时用 canvas_update_node），然后再收尾。",
};
/** Also for a reply that was right after all. */
const NOTHING_FOLLOWS =
  "写出 reply 这次运行就结束了，不会在后台接着做。用户要的还有没做完的，例如要放到画布上的文字还没有写上去，现在就调用工具做；已经做好的不要再做一次。做不到，或者本来就是这样，就如实说明。";
const NOTHING_MADE = "这次运行还没有做出、改动或设置任何东西。";
const STAY_ON_TASK = "不要谈论模型自身。请只输出一个 JSON 对象，继续完成用户的任务。";
const IS_KEPT = "\n上面回答里的文字会留给用户看，最后的 reply 里不用再写。";
const IS_UNSEEN = "\n用户没有看到上面的回答：里面有他要的文字，就在最后的 reply 里完整写出来。";

/** Of several objects in one answer only the first counts. */
export const leftOut = (calls: number) =>
  `上一条回复里还有 ${calls} 个调用没有执行，需要的话用 tools 一次写出来，已经执行过的不要再写。`;

/** Also a call that the user declined: asking for it again would press them to pay. */
const isOpen = ({ state, services }: Run, tool: string) =>
  services.registry.get(tool) !== null &&
  ![...state.repeats.keys()].some((signature) => signature.startsWith(`${tool}:`));

/** What the words of the message, or its production, ask for and the run has not made. */
function missingMedia(run: Run): ("picture" | "film")[] {
  const { input, flow, state } = run;
  const stage = flow?.stage?.();
  const { message, skillId = "" } = input;
  if (REFUSES_MEDIA.test(message)) return [];
  const isFilm = !flow?.isChange && (WANTS_VIDEO.test(message) || /daihuo/i.test(skillId));
  // Any tool may have laid a film's card, or cut it from what is there.
  const hasFilm = made(run, /video|editor/) || state.toolCalls.some(({ ok, laid }) => ok && laid === "video");
  const lacksPicture = isOpen(run, "generate_image") && !made(run, /image|frame|panorama/);
  const lacksFilm = isOpen(run, "generate_video") && !hasFilm;
  const wants = { picture: stage?.images ?? WANTS_IMAGE.test(message), film: stage?.videos ?? isFilm };
  const lacks = { picture: lacksPicture, film: lacksFilm };
  return (["picture", "film"] as const).filter((kind) => wants[kind] && lacks[kind]);
}

function recovery({ state, limit, flow }: Run): string {
  const left = Math.max(1, limit.maxSteps - state.steps);
  const head = `当前仅执行了第 ${state.steps}/${limit.maxSteps} 步，剩余 ${left} 步可用，所有工具均已完整挂载，系统并未停止执行！严禁谎称「步数/额度已用尽」「系统自动停止」或要求用户回复「继续」！`;
  return `${head}\n${flow?.stage?.()?.nextStep || GO_ON}`;
}

/** What a production, or the form of the answer, tells without a question. */
function knownPush(run: Run, reply: string, others: number): string {
  const { flow, input } = run;
  if (flow?.stage?.()?.nextStep) return recovery(run);
  // Who was told and says it again means it.
  if (run.isTold) return "";
  if (others > 0) return leftOut(others) + IS_UNSEEN;
  // Whoever asks about models gets a text about them.
  const isMeta = LEAKED_META.test(reply) && !/模型|AI/i.test(input.message);
  return isMeta && asksForWork(input.message) ? STAY_ON_TASK : "";
}

const UNDER_WAY = ["queued", "generating", "parsing"];
const comingOf = (nodes: NodeView[]) =>
  nodes.flatMap(({ status, title }) => (UNDER_WAY.includes(status) ? `「${title}」` : []));

/** What is made, with nobody there to agree to it. */
const mightBuyAgain = (run: Run) => run.context.unattended === true && madeAnything(run, run.passedOn);

/**
 * Whether it asks for 「继续」, and nobody has to say it. On a phone its user may want to see the first one, and at the window they
 * may have to log in to the site where it stopped, or to look at the post there. A task's cards are made into films when its
 * run is over.
 */
function stopsForNothing(run: Run, reply: string): boolean {
  const { context, input, state } = run;
  const last = state.toolCalls.findLast(({ sideEffect }) => sideEffect !== "none");
  const isOthers = context.unattended ? laidCards(run).size > 0 : last?.sideEffect === "external";
  return FAKE_EXHAUSTION.test(reply) && !input.channelContext && !isOthers && !wasForbidden(run);
}

/** Whether the reply may leave something undone. After a no, and while a call's work may still come, there is a reason to stop. */
function isInQuestion(run: Run, reply: string, { isPromise, isClaim }: OwnWord): boolean {
  const { state, flow, declined, input } = run;
  const { toolCalls, subtasks } = state;
  if (toolCalls.some(({ isUnclear }) => isUnclear) || subtasks.length > 0 || run.isTooDear) return false;
  if ([...declined.values()].some(Boolean)) return false;
  // A reminder or a post that has failed may be called done.
  const hasFailed = failed(run).some(({ sideEffect }) => sideEffect === "external");
  if ((hasFailed && (isPromise || isClaim !== false)) || stopsForNothing(run, reply)) return true;
  if (toolCalls.some(({ sideEffect }) => sideEffect === "external")) return false;
  if (mightBuyAgain(run)) return false;
  const breaksOff = isPromise || asksToWait(reply) || FAKE_EXHAUSTION.test(reply);
  if (madeAnything(run, run.passedOn)) return breaksOff || missingMedia(run).length > 0;
  const isWanted = flow?.wantsChange || flow?.stage?.() !== undefined || mayWantWork(input.message);
  return breaksOff || isClaim || isWanted || run.left !== "none" || CLAIMED_DONE.test(reply);
}

function pushFor(
  run: Run,
  reply: string,
  left: Judgement["left"] | "prompt",
  nodes: readonly NodeView[],
): string {
  const { flow, settings, context, state } = run;
  const blocked = flow?.stage?.()?.blocked;
  if (blocked) return `${blocked} 请只输出一个 JSON 对象推进当前阶段。`;
  const hasBegun = state.toolCalls.length > 0 || state.questions.length > 0;
  const skipsStages = !hasBegun && !flow?.isChange && isStaged(run);
  if (skipsStages || FAKE_EXHAUSTION.test(reply)) return recovery(run);
  if (left === "prompt") return MISSING.prompt;
  // With nobody there no tool is named that leads to a price, nor one of which the message does not speak.
  const [first, ...more] = context.unattended ? [] : missingMedia(run);
  // 拼成一条 and 给我成片 may mean the film that is there; a stage wants a new one.
  const isNew = flow?.stage?.()?.videos || !nodes.some(({ type }) => type === "video");
  const mayBeThere = first === "film" && !isNew;
  if (first && !mayBeThere && [first, ...more].some((one) => one === left)) return MISSING[first];
  return settings.nudgeHint || (madeAnything(run) ? "" : NOTHING_MADE) + NOTHING_FOLLOWS;
}

/** What goes back to the model in place of its reply; empty when that stands. */
export async function correction(run: Run, reply: string, others: number, own: OwnWord): Promise<string> {
  const { state, limit, context, input } = run;
  // What is too dear for a message is the user's to decide.
  if (input.channelContext && !own.isPromise && reply.includes(CHAT_LIMIT_NAME)) return "";
  // A push needs a step in which it can be followed.
  const mayPush = state.nudges < MOST_NUDGES && state.steps < limit.maxSteps;
  const known = mayPush && knownPush(run, reply, others);
  if (known) return known;
  const mayGoBack = mayPush && !run.isTold;
  // What a task has come to is told by its last reply.
  if ((!mayGoBack && !context.unattended) || !isInQuestion(run, reply, own)) return "";
  const nodes = nodesIn(await context.canvas.call("canvas_list_nodes", {}).catch(() => undefined));
  const judged = await whatIsLeft(run, reply, deedsOf(run, comingOf(nodes)));
  // Unread, only the model's own word counts.
  const { left, text } = judged ?? { left: own.isPromise ? "work" : "none", text: true };
  run.left = left;
  const isPrompt = judged?.text && PROMPT_REQUEST.test(input.message) && !madeAnything(run);
  const lacks = left === "none" && isPrompt && isOpen(run, "canvas_write_node") ? "prompt" : left;
  if (lacks === "none" || lacks === "told" || !mayGoBack || state.cancelled) return "";
  if (lacks !== "work" && mightBuyAgain(run) && !stopsForNothing(run, reply)) return "";
  run.sentAt = state.toolCalls.length;
  if (text) run.kept = withKept(run, withoutPromise(reply));
  return pushFor(run, reply, lacks, nodes) + (text ? IS_KEPT : IS_UNSEEN);
}

/** Of a text that asks to wait for the rest, the text. */
const withoutPromise = (reply: string) =>
  (asksToWait(reply) ? reply.trimEnd().replace(/\n.*$/, "") : reply).trimEnd();

/** A list may be written again as a line, and a slogan in quotes. */
const wordsOf = (text: string) => text.replace(/^\s*\d+[.、)）]|[^\p{L}\p{N}]/gmu, "");

/** A text that went back was wanted: it stands above the last reply, unless one of them says it all. */
export function withKept({ kept }: Run, reply: string): string {
  const [before, now] = [wordsOf(kept), wordsOf(reply)];
  if (now.includes(before)) return reply;
  return before.includes(now) ? kept : `${kept}\n\n${reply}`;
}
