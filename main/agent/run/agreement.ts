import type { ConfirmAnswer } from "../../../common/records/agent";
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

/** Who has only walked away still wants what they have asked for. */
const UNANSWERED =
  "user_rejected：没有等到用户确认，他可能走开了，并没有拒绝。没有执行，也没有扣费。不用换别的做法：在 reply 里告诉他，回来说一声就可以照原样做";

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
    const own = await confirmsEach(run, call);
    if (wasApproved && !own) continue;
    const warning = warningOf(run, call, own === true ? "" : own || "");
    // Until it has gone on, it might make again what is there. With nobody there it is sent on only before it makes anything.
    const isSentOn = run.isSentOn && !run.context.unattended && !madeSince(run, run.keptAfter);
    const each = own === true || warning !== "" || isSentOn;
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
      ...(details && { details }),
      editableFields: [...confirmEditableFields],
      sideEffect,
      credits,
      ...(film && { film }),
      ...(each && { each: true }),
      ...(warning && { warning }),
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
    if (!call.approved)
      Object.assign(call, { error: answer === null ? UNANSWERED : "user_rejected", isExcused: true });
    else if (edited && isRecord(answer.args)) call.error = applyEdits(run, call, answer.args);
  }
}
