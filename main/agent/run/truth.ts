import {
  admitsRefusal,
  breaksOff,
  callsNamedIn,
  claimsFilm,
  claimsWork,
  picturesIn,
  promisesWork,
} from "./claims";
import { messageText } from "./messages";
import type { Run } from "./state";
import { ACTION_REQUEST, ASKS_PROGRESS } from "./vocabulary";

/** What a reply says, held against what the run has done. */

/** They change something, but nothing that would have to be confirmed or undone. */
const QUIET_WORK = new Set(["kb_upsert", "kb_delete", "disconnect_connector"]);

export const made = ({ state }: Run, kind: RegExp) =>
  state.toolCalls.some(
    ({ ok, sideEffect, tool }) => ok && (sideEffect !== "none" || QUIET_WORK.has(tool)) && kind.test(tool),
  );
export const madeAnything = (run: Run) => made(run, /./) || run.state.subtasks.some(({ ok }) => ok);

/** Titles of the tools that the user has not agreed to, and that have made nothing. */
export const declined = (run: Run): string[] =>
  [...run.declined].flatMap(([tool, times]) => {
    const isMissing = times > 0 && !run.state.toolCalls.some((call) => call.ok && call.tool === tool);
    return isMissing ? (run.services.registry.get(tool)?.title ?? []) : [];
  });

/** A production's first message may name only its product. */
export const asksForAction = ({ input, flow }: Run) =>
  flow?.stage?.() !== undefined || (ACTION_REQUEST.test(input.message) && !ASKS_PROGRESS.test(input.message));

const nodesOf = ({ state }: Run, name: string) =>
  state.toolCalls
    .filter(({ ok, tool }) => ok && tool === name)
    .flatMap(({ node_id, node_ids }) => node_ids ?? node_id ?? []);

/** A film that was only laid out is none yet. */
function filmWaits(run: Run): boolean {
  const submitted = nodesOf(run, "submit_video_node");
  return nodesOf(run, "generate_video").some((id) => !submitted.includes(id));
}

/** A picture of which nobody has told the model: no tool, no user and no earlier run. */
function inventsPicture({ conversation, input }: Run, reply: string): boolean {
  const told = conversation.filter(({ role }) => role === "user").map(messageText);
  const earlier = (input.history ?? []).map(({ content }) => JSON.stringify(content));
  return picturesIn(reply).some((address) => ![...told, ...earlier].some((text) => text?.includes(address)));
}

/** Before anything else was said, the reply cannot speak of an earlier run. */
const mayMeanEarlier = ({ input }: Run) =>
  input.resume ||
  (input.history ?? []).length > 0 ||
  ASKS_PROGRESS.test(input.message) ||
  /[?？]\s*$/.test(input.message);

/** Calls are objects; written as words they do nothing, and the user would read them. */
const writesCall = ({ services }: Run, reply: string) =>
  callsNamedIn(reply).some((name) => services.registry.get(name) !== null);

/**
 * What is not so: work that nothing did, the film of a node that still waits, calls that were left out, or work that the
 * reply only announces, although the run ends with it.
 */
export function untrue(run: Run, reply: string): "" | "done" | "film" | "announced" | "rest" {
  if (!asksForAction(run) && mayMeanEarlier(run)) return "";
  if (madeAnything(run)) {
    if (run.leftOut > 0 && claimsWork(reply)) return "rest";
    return filmWaits(run) && claimsFilm(reply) ? "film" : "";
  }
  if (claimsWork(reply) || inventsPicture(run, reply)) return "done";
  const isAnnounced = promisesWork(reply) || breaksOff(reply) || writesCall(run, reply);
  return isAnnounced && declined(run).length === 0 ? "announced" : "";
}

/** Tools that spend and whose last call has surely made nothing, by their titles. */
function madeInVain({ state }: Run): string[] {
  const last = new Map(state.toolCalls.map((call) => [call.tool, call]));
  return [...last.values()]
    .filter(({ ok, sideEffect, credits }) => !ok && sideEffect === "cost" && credits === 0)
    .map(({ title }) => title);
}

/** A model that insists on work it never did must not have the last word. */
export function honest(run: Run, reply: string): string {
  const claim = untrue(run, reply);
  const failed = [...madeInVain(run), ...(admitsRefusal(reply) ? [] : declined(run))].join("」「");
  let hint = "";
  if (claim === "done" || claim === "announced") hint = "这次没有工具成功执行，画布上没有新增或修改的内容。";
  else if (failed && asksForAction(run) && claimsWork(reply))
    hint = `最后一次「${failed}」没有成功，请以画布为准。`;
  else if (claim === "rest") hint = `还有 ${run.leftOut} 个步骤没有执行，请以画布为准。`;
  else if (claim === "film") hint = "视频还没有生成，画布上的视频节点还在等待提交。";
  return hint ? `${reply}\n\n（提示：${hint}）` : reply;
}
