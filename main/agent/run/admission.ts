import { canvasVideoModelId, videoCapsOf } from "../../../common/models/catalogue-rules";
import type { ConfirmAnswer } from "../../../common/records/agent";
import type { NodeQuestion } from "../../../common/records/node-view";
import { asText, hundredths, isGiven, isRecord, listOf, sum } from "../../../common/values";
import { isNodeGone } from "../../base/tools/answers";
import { isOutside, type ToolArgs } from "../../base/tools/record";
import { readReferenceNodes } from "../generation/references";
import { readFilm } from "../generation/video-request";
import type { AgentContext, AgentTool, RequestedCall } from "../types";
import { CHAT_LIMIT } from "../unattended";
import { estimateCredits } from "./digests";
import { pausedFor } from "./pause";
import { generalSkillStageGuard } from "./stage-gate";
import type { Run } from "./state";
import { laidCards } from "./truth";

const SUBMITS = "submit_video_node";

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
const workOf = (tool: string, args: ToolArgs) => `${tool}:${args.node_id || JSON.stringify(args)}`;

/** Notes that a call which spends may have been carried out. */
export function noteUnclear({ state, services }: Run, tool: string, args: ToolArgs) {
  state.unclear[tool] = services.registry.get(tool)!.title;
  state.unclearWork.add(workOf(tool, args));
}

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
  // Else something would be bought that nobody asked for.
  if (call.tool.sideEffect === "cost" && call.unknown.length > 0) {
    const names = Object.keys(call.tool.args).join("、");
    return `没有执行，也没有计费：没有名为 ${call.unknown.join("、")} 的参数。可用参数：${names}`;
  }
  return "";
}

const makesCopies = ({ sideEffect, mayRepeat = [] }: AgentTool, { action }: ToolArgs) =>
  sideEffect !== "none" && mayRepeat !== true && !mayRepeat.includes(asText(action));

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
  if (times > maxRepeatCalls) {
    if (Object.hasOwn(run.state.unclear, call.name)) return SENT_BEFORE;
    return `同一工具同一参数已调用 ${maxRepeatCalls} 次，已停止重复执行。如果只是觉得"没读到内容"，先确认它是否已被「较早阶段文档已自动摘要省略」压缩——那说明内容已经用过，请直接继续任务，不要换 offset/limit 重读；只有确实需要另一份文件时才换 path。`;
  }
  return (
    run.flow?.refuse?.({ tool: call.name, args: call.args }, accepted) ||
    changesItsNode(run, call, accepted) ||
    generalSkillStageGuard(run, call.name)
  );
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

/** A film that goes on from another one of the same step would be sent without it. */
async function refuseTooEarly({ context }: Run, calls: readonly PreparedCall[]) {
  const submits = calls.filter(({ error, name }) => !error && name === SUBMITS);
  if (submits.length < 2) return;
  const ids = submits.map(({ args }) => args.node_id);
  const films = await readReferenceNodes(ids, context.canvas);
  for (const call of submits) {
    const { upstream = [], modelId } = films.find(({ id }) => id === call.args.node_id) ?? {};
    const takesFilms = videoCapsOf(canvasVideoModelId(asText(call.args.model)) ?? modelId)?.maxRefVideos;
    const first = films.find(({ id, src }) => !src && upstream.some((one) => one.id === id));
    if (first && takesFilms)
      call.error = `没有提交，也没有扣费：它接着「${first.title}」拍，等那一段完成再提交`;
  }
}

/** What a list names and the canvas does not have would be skipped, and be missing in what is paid for. */
async function whyMissing({ tool, args }: PreparedCall, { canvas }: AgentContext): Promise<string> {
  if (isOutside(tool!)) return "";
  const lists = Object.entries(args).flatMap(([name, given]) =>
    name.endsWith("node_ids") ? listOf(given) : [],
  );
  const ids = [...new Set(lists.filter(isGiven))];
  const answers = await Promise.all(ids.map((id) => canvas.call("canvas_get_node", { id })));
  const lost = answers.filter(isNodeGone).map(({ error }) => error);
  return lost.length > 0 ? `没有执行：${lost.join("；")}` : "";
}

/** A clip may wait for one thing after the other: whoever has done what the last refusal said is not stuck. */
function noteRefusal({ repeats, refusals }: Run["state"], { name, args, error }: PreparedCall) {
  const signature = signatureOf(name, args);
  const reasons = refusals.get(signature) ?? new Set();
  if (reasons.size > 0 && !reasons.has(error)) repeats.set(signature, repeats.get(signature)! - 1);
  refusals.set(signature, reasons.add(error));
}

/** What its tool would refuse is refused before its price is asked. */
export async function refuseAhead(run: Run, calls: readonly PreparedCall[]) {
  const checks = calls.map(async (call) => {
    if (call.error) return;
    const { tool, args } = call;
    // A check that fails leaves the word to the tool itself.
    const missing = await whyMissing(call, run.context).catch(() => "");
    call.error = missing || (await tool!.whyRefused?.(args, run.context).catch(() => "")) || "";
    if (call.error) noteRefusal(run.state, call);
  });
  await Promise.all(checks);
  await refuseTooEarly(run, calls);
}

/** What another account's canvas cannot keep is not bought for it. */
async function refusePurchases({ services, context }: Run, calls: readonly PreparedCall[]) {
  const purchases = calls.filter(({ error, tool }) => !error && tool!.sideEffect === "cost");
  if (purchases.length === 0 || !context.workspace) return;
  if ((await services.mayChange?.(context.workspace)) !== false) return;
  for (const call of purchases) call.error = "当前账号没有该画布的访问权限，没有提交，也没有扣费";
}

/**
 * What listening to their films' first clips will cost, which these cards wait for: then the same people speak on in the
 * same voices. Nothing for a film that has `begun`: it costs less than is said beforehand, and the rest must still fit.
 */
export async function listeningFor(
  { services, context }: Run,
  cards: unknown[],
  begun: unknown[] = [],
): Promise<number> {
  const tool = services.registry.get("video_extract_voices");
  if (!tool) return 0;
  const read = async (node_id: unknown, more?: Pick<NodeQuestion, "voices_follow">) =>
    (await readFilm({ node_id, ...more }, context)).node;
  const films = await Promise.all(
    cards.map(async (id) => {
      const card = await read(id);
      const isWaiting = card?.outdated && !(await read(id, { voices_follow: true }))?.outdated;
      return isWaiting ? [card.segment_group] : [];
    }),
  );
  const spoken = new Set(films.flat());
  if (spoken.size === 0) return 0;
  for (const node of await readReferenceNodes(begun, context.canvas)) spoken.delete(node.segment_group);
  return spoken.size * ((await estimateCredits(tool, {}, context)) ?? 0);
}

/** On the phone nobody sees where the limit is set. What fits it can also be had by the next message. */
const chatLimit = ({ limit }: Run, { estimate }: PreparedCall) =>
  estimate !== null && estimate <= limit.maxCredits
    ? `${CHAT_LIMIT}，或者再发一条消息接着做：每条消息的积分分开算`
    : CHAT_LIMIT;

/** With nobody there to pay for the rest, a film of several shots is bought whole or not at all. */
async function refuseHalfFilms(run: Run, calls: readonly PreparedCall[]) {
  const submits = calls.filter(({ error, name }) => !error && name === SUBMITS);
  if (!run.context.unattended || submits.length === 0) return;
  const paid = run.state.toolCalls.filter(({ tool, credits }) => tool === SUBMITS && credits > 0);
  const begun = paid.flatMap(({ from = [] }) => from);
  const sent = new Set([...submits.map(({ args }) => args.node_id), ...begun]);
  const later = [...laidCards(run)].filter(([id, kind]) => kind === "video" && !sent.has(id));
  const ordered = { voices_follow: true } satisfies NodeQuestion;
  const prices = await Promise.all(
    later.map(([node_id]) => estimateCredits(submits[0]!.tool!, { node_id, ...ordered }, run.context)),
  );
  const listening = await listeningFor(
    run,
    later.map(([id]) => id),
    begun,
  );
  const total = sum(
    [...submits.map(({ estimate }) => estimate), ...prices, listening].map((price) => price ?? 0),
  );
  const left = Math.max(0, run.limit.maxCredits - run.state.toolCredits);
  if (submits.length + later.length < 2 || total <= left) return;
  for (const call of submits) {
    const setting = run.input.channelContext ? chatLimit(run, call) : "这个定时任务的「每次执行的积分上限」";
    call.error = `${submits.length + later.length} 段视频共需约 ${hundredths(total)} 积分，只剩 ${hundredths(left)}，不够付全部，一段都没有提交。用不到的视频节点先删掉；都要的话，请用户调高${setting}`;
  }
}

/** All calls of a step spend at once, so together they must fit what is left. */
export async function planCredits(run: Run, calls: readonly PreparedCall[]) {
  await refusePurchases(run, calls);
  await Promise.all(
    calls
      .filter(({ error }) => !error)
      .map(async (call) => {
        call.estimate = await estimateCredits(call.tool!, call.args, run.context);
      }),
  );
  await refuseHalfFilms(run, calls);
  let planned = run.state.toolCredits;
  for (const call of calls) {
    if (call.error || call.estimate === null) continue;
    const left = hundredths(Math.max(0, run.limit.maxCredits - planned));
    if (call.estimate <= left) {
      planned += call.estimate;
      continue;
    }
    const where = run.input.channelContext ? `。还要做的话，请用户调高${chatLimit(run, call)}` : "";
    call.error = `本次会话的计费工具已达到执行上限：需要约 ${hundredths(call.estimate)} 积分，只剩 ${left}${where}`;
  }
}

function needsConfirm({ tool, args }: Pick<PreparedCall, "tool" | "args">): boolean {
  const rule = tool!.needsConfirm ?? tool!.sideEffect === "cost";
  try {
    return typeof rule === "function" ? Boolean(rule(args)) : rule === true;
  } catch {
    return true;
  }
}

/**
 * What had begun when a run broke off may be wanted by whoever goes on with it, as long as the price is asked again: its
 * question says that it may be paid for already. Answers whether there is such a call.
 */
export function askUnclearAgain(run: Run): boolean {
  const { state, input, services, context } = run;
  if (context.unattended || !(input.confirm ?? services.confirm)) return false;
  const askable = [...state.repeats.keys()].filter((signature) => {
    const [name = ""] = signature.split(":", 1);
    const tool = Object.hasOwn(state.unclear, name) ? services.registry.get(name) : null;
    return tool && needsConfirm({ tool, args: JSON.parse(signature.slice(name.length + 1)) });
  });
  for (const signature of askable) state.repeats.set(signature, 1);
  return askable.length > 0;
}

async function confirmsEach({ context }: Run, { tool, args }: PreparedCall): Promise<boolean | string> {
  const rule = tool!.confirmEach;
  return typeof rule === "function" ? rule(args, context).catch(() => true) : rule === true;
}

/** Takes over what the user changed, as far as the tool lets them; answers what is wrong with it. */
function applyEdits(run: Run, call: PreparedCall, edits: ToolArgs): string {
  const tool = call.tool!;
  const changed = (tool.confirmEditableFields ?? []).filter((field) => Object.hasOwn(edits, field));
  if (changed.length === 0) return "";
  const args = { ...call.args, ...Object.fromEntries(changed.map((field) => [field, edits[field]])) };
  const checked = run.services.registry.validateArgs(tool, args);
  if (!checked.ok) return `确认后的参数不合法：${checked.errors.join("；")}`;
  const isOther = (field: string) => JSON.stringify(call.args[field]) !== JSON.stringify(edits[field]);
  const edited = changed.filter(isOther);
  Object.assign(call, { args: checked.args, unknown: checked.unknown, edited });
  return "";
}

/** Who has said no so often has answered; another wording of the same call is no new question. */
const MOST_REFUSALS = 2;

/** Asks the user, one call after another; only a clear yes lets a call run. */
export async function confirmCalls(run: Run, calls: readonly PreparedCall[]) {
  const confirm = run.input.confirm ?? run.services.confirm;
  if (!confirm) return;
  // Each call of a step is asked for: the model could not know of the first refusal when it wrote the second.
  const before = new Map(run.refusedSteps);
  const agreed = new Set<string>();
  for (const call of calls) {
    if (run.state.cancelled) return;
    if (call.error || !needsConfirm(call)) continue;
    const wasApproved = run.retryableFailures.get(signatureOf(call.name, call.args)) === call.estimate;
    const each = await confirmsEach(run, call);
    if (wasApproved && !each) continue;
    const refusals = before.get(call.name) ?? 0;
    if (refusals >= MOST_REFUSALS) {
      call.isExcused = true;
      call.error = `user_rejected：用户已经连续 ${refusals} 次没有同意「${call.tool!.title}」，这次没有再问，也没有执行。不要再调用它：现在就用 reply 收尾，如实说明还没有做，并问用户想怎么改`;
      continue;
    }
    const { callId: id, name: tool, args, estimate: credits } = call;
    const { title, sideEffect, confirmEditableFields = [] } = call.tool!;
    const { unclear, unclearWork } = run.state;
    const work = workOf(tool, args);
    const mayBePaid = Object.hasOwn(unclear, tool) || unclearWork.has(work);
    const details = call.tool!.confirmDetails?.(args, run.context);
    const whyAsked = run.context.unattended ? await call.tool!.whyAsked?.(args, run.context) : undefined;
    const film = await call.tool!.orderedFilm?.(args, run.context);
    const request = {
      id,
      runId: run.id,
      tool,
      title,
      // What is meant for the user leads, and no argument can take its place.
      args: { ...details, ...args, ...details },
      editableFields: [...confirmEditableFields],
      sideEffect,
      credits,
      ...(film && { film }),
      ...(each && { each: true }),
      ...(typeof each === "string" && each && { warning: each }),
      ...(mayBePaid && { mayBePaid }),
      ...(whyAsked !== undefined && { whyAsked }),
    };
    run.emit({ type: "agent:confirm", ...request, step: run.state.steps });
    const answer = await pausedFor<ConfirmAnswer>(run, () => confirm(request), false);
    const edited = isRecord(answer);
    if (edited && "reason" in answer) {
      call.error = `没有执行，也没有扣费：${[answer.reason, answer.advice].filter(Boolean).join("。")}`;
      call.reason = answer.reason;
      // Told to ask again, the model is not stuck.
      if (answer.advice) run.state.repeats.set(signatureOf(tool, args), 0);
      continue;
    }
    call.approved = edited ? Boolean(answer.approve) : answer === true;
    // Whoever has said yes to this knows of it.
    if (call.approved) {
      delete unclear[tool];
      unclearWork.delete(work);
    }
    run.declined.set(tool, call.approved ? 0 : (run.declined.get(tool) ?? 0) + 1);
    if (call.approved) agreed.add(tool);
    run.refusedSteps.set(tool, agreed.has(tool) ? 0 : refusals + 1);
    if (!call.approved) Object.assign(call, { error: "user_rejected", isExcused: true });
    else if (edited && isRecord(answer.args)) call.error = applyEdits(run, call, answer.args);
  }
}
