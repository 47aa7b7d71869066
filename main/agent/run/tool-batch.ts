import type { ToolCallRecord } from "../../../common/records/agent";
import { asText, at, isRecord, listOf, reasonOf, trimmedText } from "../../../common/values";
import { isTransientModelError } from "../../base/model-retry";
import { isOutside, type ToolArgs, type ToolResult } from "../../base/tools/record";
import { admit, type PreparedCall, refuseAhead, refuseTooEarly, signatureOf } from "./admission";
import { confirmCalls, noteUnclear } from "./agreement";
import { planCredits } from "./allowance";
import { placeAttached } from "./attached";
import { consentDuring } from "./consent";
import { rewords } from "./hosting";
import { isUnpaid } from "./model-errors";
import type { BatchEntry, ExecuteToolBatch, Run } from "./state";

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === "string" && value !== "") ?? "";

/** They are shown with the run's answer. */
function collectMedia(run: Run, { tool, name, args }: PreparedCall, result: ToolResult) {
  const { data } = result;
  if (!tool?.leaves || !data) return;
  const several = [at(data, "files"), at(data, "frames")].map(listOf).find((list) => list.length > 0);
  for (const item of several ?? [data]) {
    if (!isRecord(item)) continue;
    const path = firstText(item.path);
    const url = firstText(item.url, item.mediaUrl, item.media_url, item.src);
    if (!path && !url) continue;
    run.state.generatedMedia.push({
      tool: name,
      nodeId: firstText(item.node_id, result.node_id),
      title: firstText(item.title, result.title, args.title, tool.title),
      path,
      url,
    });
  }
}

/** After such a failure the work may have been done, or part of it, and charged all the same. */
const isUnclear = ({ code, status, error, noRetrySameRequest, credits }: ToolResult) =>
  noRetrySameRequest || Number(credits) > 0 || isTransientModelError({ code, status, message: error });

/** A gateway that was only busy has charged nothing. */
const mayBeDone = ({ ok, noRetrySameRequest, credits }: ToolResult) =>
  ok === false && !!noRetrySameRequest && credits !== 0;

/** One tool reaches all panels, or all programs that are connected, and does many things there. */
const deedOf = ({ tool, args }: PreparedCall) => ({
  program: tool!.group ?? `${tool!.name} ${asText(args.id)}`,
  deed: `${tool!.name} ${asText(args.method) || asText(args.tool)}`,
});

/** After a change the same words may read another text, and a panel's next picture has the light that was set. */
function forgetDone({ justDone }: Run, calls: readonly PreparedCall[]) {
  if (calls.some(({ tool }) => tool!.sideEffect === "canvas")) justDone.clear();
  const settings = calls.filter(
    ({ approved, tool }) => approved && tool!.sideEffect === "external" && tool!.mayRepeat === true,
  );
  for (const { program, deed } of settings.map(deedOf))
    for (const [signature, done] of justDone)
      if (done.program === program && done.deed !== deed) justDone.delete(signature);
}

/** What the user approved and what then clearly failed may be tried again without asking. */
function rememberOutcome(run: Run, call: PreparedCall, result: ToolResult, broke: boolean) {
  const signature = signatureOf(call.name, call.args);
  const { name, sideEffect } = call.tool!;
  // A call may only name its node: with another prompt there, it is not what the user agreed to.
  if (result.ok !== false && sideEffect === "canvas") run.retryableFailures.clear();
  if (result.ok !== false || (sideEffect === "external" && mayBeDone(result)))
    run.justDone.set(signature, deedOf(call));
  if (mayBeDone(result) && sideEffect === "cost") noteUnclear(run, name, call.args);
  // Another program may have done half of it.
  const retryable = result.ok === false && !broke && !isUnclear(result) && !isOutside(call.tool!);
  if (!retryable) run.retryableFailures.delete(signature);
  else if (call.approved) run.retryableFailures.set(signature, call.estimate);
}

async function perform(run: Run, call: PreparedCall): Promise<ToolResult> {
  const tool = call.tool!;
  let result: ToolResult;
  let broke = true;
  try {
    const { context } = run;
    const ask = consentDuring(run, call.callId);
    result = await tool.run(call.args, {
      ...context,
      callId: call.callId,
      askUser: (title, details) => ask("ask_user", title, details),
      plannedCredits: call.estimate,
      // Another call of the step may switch the project.
      get workspace() {
        return context.workspace;
      },
    });
    broke = !isRecord(result);
    if (broke) result = { ok: false, error: "工具没有返回结果" };
  } catch (error) {
    result = { ok: false, error: reasonOf(error) };
  }
  // Whoever closes the tool's own dialog has said no, too.
  if (result.code === "user_rejected") run.declined.set("ask_user", 1);
  rememberOutcome(run, call, result, broke);
  return result;
}

/** What only serves as a reference is not worked on; nor is a picture of which there shall be another side. */
const givenNodes = (args: ToolArgs): string[] =>
  Object.entries(/^(?:multi-angle|six-view)$/.test(asText(args.tool)) ? {} : args).flatMap(([name, given]) =>
    /^(?:(?:video|source|audio)_)?node_ids?$/.test(name) ? [given].flat().map(String) : [],
  );

const ABOUT_CHARS = 200;
/** A scheduled task is the same one when its instruction is worded anew. Without one, a wrong id may have been put right. */
const aboutOf = (tool: string, { platform, title, prompt, id, name }: ToolArgs) =>
  tool.startsWith("schedule_")
    ? trimmedText(name) || (prompt ? trimmedText(id) : "")
    : `${trimmedText(platform)} ${trimmedText(title) || trimmedText(prompt)}`.trim().slice(0, ABOUT_CHARS);

async function runCall(run: Run, call: PreparedCall, thought: string): Promise<ToolResult> {
  const { state } = run;
  const { callId: id, name, args, estimate } = call;
  const { title, sideEffect, countsAs = "nothing" } = call.tool!;
  const step = state.steps;
  run.emit({ type: "agent:tool_call", id, tool: name, title, args, thought, step });
  const result = await perform(run, call);

  const ok = result.ok !== false;
  // Outside tools answer what they like; the run's account takes only sums.
  const told = typeof result.credits === "number" && result.credits >= 0 ? result.credits : null;
  // What may have been charged counts as spent: the limit must hold in any case.
  const credits = told ?? (ok || result.noRetrySameRequest ? estimate : null) ?? 0;
  state.toolCredits += credits;
  if (ok) run.flow?.called?.({ tool: name, args }, result);
  const node_id = result.node_id ?? null;
  const several = Array.isArray(result.node_ids) && { node_ids: result.node_ids.map(String) };
  const { data, error = "" } = result;
  const gone = listOf(at(data, "deletedIds")).map(String);
  const about = aboutOf(name, args);
  const laid = name === "canvas_write_node" && /^(?:image|video|audio)$/.exec(asText(args.kind))?.[0];
  // A group is named in place of its films.
  const clips = listOf(at(data, "clip_node_ids")).map(String);
  const from = clips.length > 0 ? clips : givenNodes(args);
  const file = trimmedText(args.rel);
  const nodes = {
    node_id,
    ...several,
    ...(gone.length > 0 && { deletedIds: gone }),
    ...(from.length > 0 && { from }),
    ...(file && { file }),
  };
  const outcome = {
    ok,
    credits,
    sideEffect,
    ...(mayBeDone(result) && { isUnclear: true }),
    ...(!ok && isUnpaid(result) && { isUnpaid: true }),
    ...(about && { about }),
    ...(laid && { laid }),
    ...(ok && at(data, "clickedPublish") === false && at(data, "savedDraft") === false && { unposted: true }),
    ...(rewords(name, args) && { rewords: true }),
  };
  state.toolCalls.push({ id, tool: name, title, ...nodes, ...outcome });
  const card = { id, tool: name, title, countsAs };
  run.emit({ type: "agent:tool_result", ...card, ok, error, data, node_id, credits, step });
  const changed = call.edited?.join("、");
  return {
    ...(changed && { changed_by_user: `用户确认时改了 ${changed}，这次调用已按改过的执行，以后也以它为准` }),
    ...result,
    // A success without them is not the success that the model had in mind.
    ...(call.unknown.length > 0 && { ignored_args: call.unknown }),
  };
}

function reportRefusal(run: Run, call: PreparedCall, isForbidden: boolean): ToolResult {
  const { callId: id, name, tool, args, error, isExcused, reason } = call;
  const title = tool?.title || name || "工具";
  if (tool && tool.sideEffect !== "none") {
    const { sideEffect } = tool;
    const after = run.state.toolCalls.length;
    run.refused.push({ id, tool: name, title, sideEffect, after, isExcused, isForbidden, reason });
  }
  const step = run.state.steps;
  run.emit({ type: "agent:tool_result", id, tool: name || "unknown", title, ok: false, error, args, step });
  return { ok: false, error };
}

/** A refusal is a result like any other: the model reads it and does better. */
export const executeToolBatch: ExecuteToolBatch = async (run, requested, options) => {
  const { thought, firstIndex = 0, onStart } = options;
  const calls = admit(run, await placeAttached(run, requested), firstIndex);
  await refuseAhead(run, calls);
  const sound = new Set(calls.filter(({ error }) => !error));
  await planCredits(run, calls);
  // Nor does one go on from another for which not enough is left.
  await refuseTooEarly(run, calls);
  await confirmCalls(run, calls);
  if (run.state.cancelled || run.input.signal?.aborted) return [];

  const starting = calls.filter(({ error }) => !error);
  const asked = calls.map(({ name, args, edited }, at) =>
    edited?.length ? { tool: name, args } : requested[at]!,
  );
  forgetDone(run, starting);
  const before = run.state.toolCalls.length;
  const begun = starting.map(({ name, args }) => ({ tool: name, args }));
  if (begun.length > 0) onStart?.(begun, asked);
  const entries = await Promise.all(
    calls.map(async (call): Promise<BatchEntry> => {
      const { name, tool, args } = call;
      const result = call.error
        ? reportRefusal(run, call, sound.has(call))
        : await runCall(run, call, thought);
      return { toolName: name, tool, args, result };
    }),
  );
  // In the order in which they were asked for: so they are told, sent and published.
  const placeOf = ({ id }: ToolCallRecord) => calls.findIndex(({ callId }) => callId === id);
  const made = run.state.toolCalls.splice(before);
  run.state.toolCalls.push(...made.sort((one, other) => placeOf(one) - placeOf(other)));
  for (const [index, { result }] of entries.entries())
    if (result.ok !== false) collectMedia(run, calls[index]!, result);
  return entries;
};
