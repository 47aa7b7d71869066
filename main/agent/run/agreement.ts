import type { ConfirmAnswer, ConfirmRequest } from "../../../common/records/agent";
import { isRecord } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import { type PreparedCall, signatureOf, workOf } from "./admission";
import { pausedFor } from "./pause";
import type { Run } from "./state";
import { madeSince } from "./truth";

/* Whether the user agrees to a call. */

/** Notes that a call which spends may have been carried out. */
export function noteUnclear({ state, services }: Run, tool: string, args: ToolArgs) {
  state.unclear[tool] = services.registry.get(tool)!.title;
  state.unclearWork.add(workOf(tool, args));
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

/** A model may overlook what its call has answered. `own`: what the tool itself warns of; the first order was told that, too. */
function warningOf({ justDone, context }: Run, call: PreparedCall, own: string): string {
  const { name, args, tool, estimate } = call;
  // With nobody there it would be refused, and two equal pictures may be wanted.
  if (context.unattended || !justDone.has(signatureOf(name, args))) return own;
  const costs = tool!.sideEffect === "cost" && estimate !== 0 ? "，并再次计费" : "";
  return `刚刚已经执行过一次同样的操作。${own || `确认后会再执行一次${costs}。`}`;
}

/** Takes over what the user changed, as far as the tool lets them. */
function applyEdits(run: Run, call: PreparedCall, edits: ToolArgs) {
  const tool = call.tool!;
  const changed = (tool.confirmEditableFields ?? []).filter((field) => Object.hasOwn(edits, field));
  if (changed.length === 0) return;
  const args = { ...call.args, ...Object.fromEntries(changed.map((field) => [field, edits[field]])) };
  const checked = run.services.registry.validateArgs(tool, args);
  const isOther = (field: string) => JSON.stringify(call.args[field]) !== JSON.stringify(edits[field]);
  if (!checked.ok) call.error = `确认后的参数不合法：${checked.errors.join("；")}`;
  else Object.assign(call, { args: checked.args, unknown: checked.unknown, edited: changed.filter(isOther) });
}

/** Who has said no so often has answered; another wording of the same call is no new question. */
const MOST_REFUSALS = 2;

/** Who has only walked away still wants what they have asked for. */
const UNANSWERED =
  "user_rejected：没有等到用户确认，他可能走开了，并没有拒绝。没有执行，也没有扣费。不用换别的做法：在 reply 里告诉他，回来说一声就可以照原样做";

async function questionOf(run: Run, call: PreparedCall, own: boolean | string): Promise<ConfirmRequest> {
  const { context, state } = run;
  const { callId: id, name, args, estimate: credits } = call;
  const tool = call.tool!;
  const warning = warningOf(run, call, own === true ? "" : own || "");
  // Until it has gone on, it might make again what is there. With nobody there it is sent on only before it makes anything.
  const isSentOn = run.sentAt > 0 && !context.unattended && !madeSince(run, run.sentAt);
  const details = tool.confirmDetails?.(args, context);
  return {
    id,
    runId: run.id,
    tool: name,
    title: tool.title,
    // What is meant for the user leads, and no argument can take its place.
    args: { ...details, ...args, ...details },
    details,
    editableFields: [...(tool.confirmEditableFields ?? [])],
    sideEffect: tool.sideEffect,
    credits,
    film: await tool.orderedFilm?.(args, context),
    each: own === true || warning !== "" || isSentOn || undefined,
    warning: warning || undefined,
    mayBePaid: Object.hasOwn(state.unclear, name) || state.unclearWork.has(workOf(name, args)) || undefined,
    whyAsked: context.unattended ? await tool.whyAsked?.(args, context) : undefined,
  };
}

/** Only a clear yes lets a call run. */
function takeAnswer(run: Run, call: PreparedCall, answer: ConfirmAnswer) {
  const { state, declined } = run;
  const { name, args } = call;
  const said = isRecord(answer) ? answer : { approve: answer === true };
  if ("reason" in said) {
    call.error = `没有执行，也没有扣费：${[said.reason, said.advice].filter(Boolean).join("。")}`;
    call.reason = said.reason;
    // Told to ask again, the model is not stuck.
    if (said.advice) state.repeats.set(signatureOf(name, args), 0);
    return;
  }
  call.approved = Boolean(said.approve);
  declined.set(name, call.approved ? 0 : (declined.get(name) ?? 0) + 1);
  if (call.approved) {
    // Whoever has said yes to this knows of it.
    delete state.unclear[name];
    state.unclearWork.delete(workOf(name, args));
    if ("args" in said && isRecord(said.args)) applyEdits(run, call, said.args);
  } else Object.assign(call, { error: answer === null ? UNANSWERED : "user_rejected", isExcused: true });
}

/** Asks the user, one call after another. */
export async function confirmCalls(run: Run, calls: readonly PreparedCall[]) {
  const confirm = run.input.confirm ?? run.services.confirm;
  if (!confirm) return;
  // Each call of a step is asked for: the model could not know of the first refusal when it wrote the second.
  const before = new Map(run.refusedSteps);
  for (const call of calls) {
    if (run.state.cancelled) return;
    if (call.error || !needsConfirm(call)) continue;
    const wasApproved = run.retryableFailures.get(signatureOf(call.name, call.args)) === call.estimate;
    const own = await confirmsEach(run, call);
    if (wasApproved && !own) continue;
    const refusals = before.get(call.name) ?? 0;
    if (refusals >= MOST_REFUSALS) {
      const error = `user_rejected：用户已经连续 ${refusals} 次没有同意「${call.tool!.title}」，这次没有再问，也没有执行。不要再调用它：现在就用 reply 收尾，如实说明还没有做，并问用户想怎么改`;
      Object.assign(call, { error, isExcused: true });
      continue;
    }
    const question = await questionOf(run, call, own);
    run.emit({ type: "agent:confirm", ...question, step: run.state.steps });
    takeAnswer(run, call, await pausedFor<ConfirmAnswer>(run, () => confirm(question), false));
    const isAgreed = calls.some((one) => one.approved && one.name === call.name);
    if (!call.reason) run.refusedSteps.set(call.name, isAgreed ? 0 : refusals + 1);
  }
}
