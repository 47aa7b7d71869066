import { canvasVideoModelId, videoCapsOf } from "../../../common/models/catalogue-rules";
import { isNodeGone, type NodeView, nodeIn } from "../../../common/records/node-view";
import { asText, isGiven, listOf, trimmedText } from "../../../common/values";
import { isOutside, type ToolArgs } from "../../base/tools/record";
import { readReferenceNodes } from "../generation/references";
import type { AgentContext, AgentTool, RequestedCall } from "../types";
import { changeAsSeen } from "./hosting";
import { pointsToOld } from "./reading";
import { generalSkillStageGuard } from "./stage-gate";
import type { Run } from "./state";

/* Whether a call may run. */

export const SUBMITS = "submit_video_node";

/** A call on its way to being run; one with an error never is. */
export interface PreparedCall {
  callId: string;
  name: string;
  tool: AgentTool | null;
  args: ToolArgs;
  /** What the model wrote and the tool does not know. */
  unknown: string[];
  /** Null for what costs nothing or has no known price. */
  estimate: number | null;
  error: string;
  /** It came out of turn, or the user did not agree: with its refusal nothing has gone wrong. */
  isExcused: boolean;
  /** Why it is not allowed with nobody at the window. */
  reason?: string;
  /** The user has approved exactly this call. */
  approved: boolean;
  /** What the user has changed in it. */
  edited?: string[];
}

/** By which equal calls are known. */
export const signatureOf = (tool: string, args: ToolArgs) => `${tool}:${JSON.stringify(args)}`;
/** What a call is for: the same node may be ordered in other words. */
export const workOf = (tool: string, args: ToolArgs) => `${tool}:${args.node_id || JSON.stringify(args)}`;

const SENT_BEFORE =
  "同样的请求已经发出过，结果未知，可能已经完成并计费，不能再发一次。先查看画布上有没有结果；确实要重做的话，请用户回复「继续」。";

/** The calls of a step run at once: the user would agree to the node as it was, and pay for what it is then. */
function changesItsNode({ services }: Run, { tool, args }: PreparedCall, accepted: readonly RequestedCall[]) {
  const { node_id } = args;
  const isChanged =
    tool!.sideEffect === "cost" &&
    !!node_id &&
    accepted.some(
      (one) => one.args.id === node_id && services.registry.get(one.tool)?.sideEffect === "canvas",
    );
  return isChanged ? `这一步里正在修改节点 ${node_id}，没有提交。等修改完成，下一步再调用` : "";
}

/**
 * Whether something would be sent or set as nobody asked for: a default stands in for what has another name here. A page
 * is only shown or worked anew.
 */
const takesDefault = ({ sideEffect, needsConfirm, mayRepeat, args: known }: AgentTool, args: ToolArgs) =>
  sideEffect === "external" &&
  (!!needsConfirm || !mayRepeat) &&
  Object.keys(known).some((name) => !Object.hasOwn(args, name));

/** What is wrong with the call itself. */
function flawOf(run: Run, call: PreparedCall): string {
  const { registry } = run.services;
  if (!call.tool) {
    const names = registry.list().map(({ name }) => name);
    return `没有名为 ${call.name} 的工具。可用工具：${names.join(" / ")}`;
  }
  const checked = registry.validateArgs(call.tool, call.args, run.auditedTable);
  if (!checked.ok) return `参数不合法：${checked.errors.join("；")}`;
  Object.assign(call, { args: checked.args, unknown: checked.unknown });
  if (call.unknown.length > 0 && (call.tool.sideEffect === "cost" || takesDefault(call.tool, call.args))) {
    const names = Object.keys(call.tool.args).join("、");
    return `没有执行，也没有计费：没有名为 ${call.unknown.join("、")} 的参数。可用参数：${names}`;
  }
  return "";
}

const makesCopies = ({ sideEffect, mayRepeat = [] }: AgentTool, { action }: ToolArgs) =>
  sideEffect !== "none" && mayRepeat !== true && !mayRepeat.includes(asText(action));

/** What was deleted may lie behind later steps. Without an end, the search for what is not there would take back a day. */
const MOST_STEPS = 12;
const STEPS_OVER: Record<string, string> = {
  undo: `这次已经撤销 ${MOST_STEPS} 步，没有再撤销。要找的不在其中，就用 redo 把它们都恢复（可以在 tools 里一次写完）；找的是删掉的节点，再用 undo 在 node_id 里写它的标题，是别的就如实告诉用户。用户要的就是撤销更多，请他自己在画布上继续`,
  redo: `这次已经重做 ${MOST_STEPS} 步，没有再重做。还要继续，请用户自己在画布上重做`,
};

/** Why the call must not run now, or not again. */
function whyNotNow(run: Run, call: PreparedCall, accepted: readonly RequestedCall[]): string {
  // It may put the arguments right, as it did with those that were accepted.
  const screened = run.flow?.screen?.({ tool: call.name, args: call.args });
  if (screened) return screened;

  const isTwin = ({ tool, args }: RequestedCall) =>
    signatureOf(tool, args) === signatureOf(call.name, call.args);
  if (makesCopies(call.tool!, call.args) && accepted.some(isTwin))
    return "这一步里有两个完全相同的调用，只执行第一个。要多做几份，用数量参数，或写出不同之处";

  const { repeats } = run.state;
  const { maxRepeatCalls } = run.settings;
  const signature = signatureOf(call.name, call.args);
  // Refused calls count too: a model that keeps asking is stuck.
  const times = (repeats.get(signature) ?? 0) + 1;
  repeats.set(signature, times);
  const stepsOver = call.name === "canvas_graph_op" && STEPS_OVER[asText(call.args.action)];
  if (times > (stepsOver ? MOST_STEPS : maxRepeatCalls)) {
    if (stepsOver) return stepsOver;
    if (Object.hasOwn(run.state.unclear, call.name)) return SENT_BEFORE;
    return `同一工具同一参数已调用 ${maxRepeatCalls} 次，已停止重复执行。如果只是觉得"没读到内容"，先确认它是否已被「较早阶段文档已自动摘要省略」压缩——那说明内容已经用过，请直接继续任务，不要换 offset/limit 重读；只有确实需要另一份文件时才换 path。`;
  }
  const error =
    run.flow?.refuse?.({ tool: call.name, args: call.args }, accepted) ||
    changesItsNode(run, call, accepted) ||
    generalSkillStageGuard(run, call.name);
  if (error) noteRefusal(run.state, { ...call, error });
  return error;
}

/** Sorts out what cannot run, call by call: later ones are judged by what was accepted before them. */
export function admit(run: Run, calls: readonly RequestedCall[], firstIndex: number): PreparedCall[] {
  const accepted: RequestedCall[] = [];
  return calls.map(({ tool: name, args }, index) => {
    const tool = run.services.registry.get(name);
    const call: PreparedCall = {
      callId: `call-${run.state.steps}-${firstIndex + index + 1}`,
      name: tool?.name ?? name,
      tool,
      args,
      unknown: [],
      estimate: null,
      error: "",
      isExcused: false,
      approved: false,
    };
    call.error = flawOf(run, call);
    if (!call.error) {
      call.error = whyNotNow(run, call, accepted);
      call.isExcused = call.error !== "";
    }
    if (!call.error) accepted.push({ tool: call.name, args: call.args });
    return call;
  });
}

/**
 * A film that goes on from another one of the same step would be sent without it, and one whose voice is spoken anew there with
 * the old one. A segment that begins with the end of one which is made anew waits for that by itself, but not for one that is
 * refused here.
 */
export async function refuseTooEarly({ context: { canvas } }: Run, calls: readonly PreparedCall[]) {
  const submits = calls.filter(({ name }) => name === SUBMITS);
  const spoken = calls.flatMap(({ name, args, error }) =>
    name === "generate_audio" && !error ? trimmedText(args.title) || [] : [],
  );
  if (submits.length === 0 || submits.length + spoken.length < 2) return;
  const ids = submits.map(({ args }) => args.node_id);
  const films = await readReferenceNodes(ids, canvas, { with_previous: true });
  const isSent = (film: string) => submits.some(({ args, error }) => args.node_id === film && !error);
  for (const call of submits.filter(({ error }) => !error)) {
    const { upstream = [], modelId, previous } = films.find(({ id }) => id === call.args.node_id) ?? {};
    const takesFilms = videoCapsOf(canvasVideoModelId(asText(call.args.model)) ?? modelId)?.maxRefVideos;
    const isAwaited = ({ id, src }: NodeView) => takesFilms && !src && upstream.some((one) => one.id === id);
    const refused = previous && !isSent(previous) ? previous : "";
    const first = films.find((film) => film.id === refused || isAwaited(film));
    if (first) call.error = `没有提交，也没有扣费：它接着「${first.title}」拍，等那一段完成再提交`;
    const sounds = upstream.flatMap(({ id, type }) => (type === "audio" && spoken.length > 0 ? id : []));
    const voice = (await readReferenceNodes(sounds, canvas)).find(({ title = "" }) => spoken.includes(title));
    if (voice) call.error = `没有提交，也没有扣费：它要用的「${voice.title}」这一步才重录，下一步再提交`;
  }
}

/** What a list names and the canvas does not have would be skipped, and be missing in what is paid for. */
async function whyMissing({ tool, name, args }: PreparedCall, { canvas }: AgentContext): Promise<string> {
  const isToComeBack = name === "canvas_graph_op" && args.action === "undo";
  if (isOutside(tool!) || isToComeBack) return "";
  const lists = Object.entries(args).filter(([list]) => list.endsWith("node_ids"));
  const reads = lists.flatMap(([list, given]) => {
    const ids = [...new Set(listOf(given).filter(isGiven))];
    const with_photos = list.endsWith("reference_node_ids");
    return ids.map((id) => canvas.call("canvas_get_node", { id, with_photos }));
  });
  const answers = await Promise.all(reads);
  const lost = answers.filter(isNodeGone).map(({ error }) => error);
  return lost.length > 0 ? `没有执行：${[...new Set(lost)].join("；")}` : "";
}

/** A clip or a stage may wait for one thing after the other: whoever has done what the last refusal said is not stuck. */
function noteRefusal({ repeats, refusals }: Run["state"], { name, args, error }: PreparedCall) {
  const signature = signatureOf(name, args);
  const reasons = refusals.get(signature) ?? new Set();
  if (reasons.size > 0 && !reasons.has(error)) repeats.set(signature, repeats.get(signature)! - 1);
  refusals.set(signature, reasons.add(error));
}

const ABRIDGED =
  "没有修改：prompt 会替换整条提示词，「前文不变」这样的话留不住原来的镜头、台词和参考图。在原文上只改要改的地方，把全文写回来；这就是全文时，原样再提交一次";
const ONLY_CHANGED_ROWS =
  "没有修改：rows 会替换整张表格，没有写上的行会丢失。把没有改动的行也写上，再提交；用户要的就是这几行时，原样再提交一次";
const filledRows = (rows: unknown) =>
  listOf(rows).flatMap((row) => Object.values(Object(row)).join("\n").trim() || []);

/** Rows that are only taken out leave the others as they were. */
function leavesRowsOut(node: NodeView, { rows }: ToolArgs): boolean {
  const [before, given] = [node.rows, rows].map(filledRows);
  return given.length <= before.length / 2 && given.some((row) => !before.includes(row));
}

/** What a new prompt only points to, or a table's new rows leave out, would be lost. Who was told and writes it again means it. */
async function whyAbridged(run: Run, { name, args }: PreparedCall): Promise<string> {
  const prompt = asText(args.prompt);
  const told = run.state.refusals.get(signatureOf(name, args));
  const isTold = told?.has(ABRIDGED) || told?.has(ONLY_CHANGED_ROWS);
  if (name !== "canvas_update_node" || !(prompt || args.rows) || isTold) return "";
  const node = nodeIn(await run.context.canvas.call("canvas_get_node", { id: args.id }));
  if (node?.type === "table") return leavesRowsOut(node, args) ? ONLY_CHANGED_ROWS : "";
  const isShorter = node?.type === "video" && prompt.length < asText(node.prompt).length * 0.9;
  return isShorter && (await pointsToOld(run, prompt)) ? ABRIDGED : "";
}

/** With nobody there it is left to its user, and everything stays as it is. */
const isLeftToUser = async ({ context }: Run, { tool, args }: PreparedCall) =>
  context.unattended === true && Boolean(await tool!.whyAsked?.(args, context));

/** What a clip was ordered with when its card was changed for that. */
const orderedWith = new WeakMap<object, unknown>();

/** A planned film's clip is ordered as its card tells it: so its film and its first frame learn of new words. */
async function whyNotOnCard(run: Run, call: PreparedCall): Promise<string> {
  const { node_id, prompt, ...more } = call.args;
  if (call.name !== SUBMITS || !prompt || (await isLeftToUser(run, call))) return "";
  const id = asText(node_id);
  const lastChange = () =>
    run.state.toolCalls.findLast((one) => one.ok && one.rewords && one.node_id === id) ?? {};
  // The film has put them into its own form since.
  if (orderedWith.get(lastChange()) !== prompt) {
    const card = nodeIn(await run.context.canvas.call("canvas_get_node", { id, prompt }));
    if (!card?.forCard) return "";
    if (card.forCard !== card.prompt) {
      const refused = await changeAsSeen(run, { id, prompt: card.forCard });
      if (refused) return refused;
      orderedWith.set(lastChange(), prompt);
    }
  }
  call.args = { node_id, ...more };
  return "";
}

/** What a film's clip would begin with, where that is old. Who was told and orders it again means it. */
async function whyBeginsOld(run: Run, call: PreparedCall, calls: readonly PreparedCall[]): Promise<string> {
  if (call.name !== SUBMITS) return "";
  const question = { id: call.args.node_id, with_previous: true };
  const { beginning, previous } = nodeIn(await run.context.canvas.call("canvas_get_node", question)) ?? {};
  // It waits for the new end of that.
  const isInTurn = calls.some(({ name, args }) => name === SUBMITS && args.node_id === previous);
  if (!beginning || isInTurn || (await isLeftToUser(run, call))) return "";
  const told = `没有提交，也没有扣费：${beginning}就要这样开头，原样再提交一次`;
  return [...run.state.refusals.values()].some((reasons) => reasons.has(told)) ? "" : told;
}

/** What its tool would refuse is refused before its price is asked. */
export async function refuseAhead(run: Run, calls: readonly PreparedCall[]) {
  const checks = calls.map(async (call) => {
    if (call.error) return;
    const { args } = call;
    const questions = [
      () => whyMissing(call, run.context),
      () => whyNotOnCard(run, call),
      () => call.tool!.whyRefused?.(call.args, run.context),
      () => whyAbridged(run, call),
      () => whyBeginsOld(run, call, calls),
    ];
    // A check that fails leaves the word to the tool itself.
    for (const ask of questions) call.error ||= (await Promise.resolve(ask()).catch(() => "")) || "";
    if (call.error) noteRefusal(run.state, { ...call, args });
  });
  await Promise.all(checks);
  await refuseTooEarly(run, calls);
}
