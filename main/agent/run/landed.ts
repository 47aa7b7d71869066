import { withoutNumbers } from "../../../common/prompts/prompt-tokens";
import { nodesIn } from "../../../common/records/node-view";
import { type Fields, trimmedText } from "../../../common/values";
import type { BatchEntry, Run } from "./state";

const TOOL = "generate_image";
/** A list tells no more of a prompt. */
const PROMPT_CHARS = 400;

const wishOf = ({ title, prompt }: Fields, read = (words: string) => words) =>
  `${trimmedText(title)}\n${read(trimmedText(prompt).slice(0, PROMPT_CHARS)).trim()}`;

/** Whether the run may have paid for pictures of which it has heard nothing. */
export const missesPictures = ({ state }: Run) => Object.hasOwn(state.unclear, TOOL);

/** What its `generate_image` calls have asked for. */
export const orderedPictures = ({ state }: Run): Fields[] =>
  [...state.repeats.keys()]
    .filter((signature) => signature.startsWith(`${TOOL}:`))
    .map((signature) => JSON.parse(signature.slice(TOOL.length + 1)));

/**
 * Pictures that were bought and arrived when no call waited for them any more: after a stop, a kill, or while the
 * canvas did not answer. Without them they would be bought again. Answers their calls as if they had just succeeded.
 */
export async function landedPictures(
  run: Run,
  awaited: Fields[],
  isKnown: (nodeId: string) => boolean,
): Promise<BatchEntry[]> {
  if (awaited.length === 0) return [];
  const listed = await run.context.canvas.call("canvas_list_nodes", { type: "image", detail: true });
  const nodes = nodesIn(listed).filter(({ id, hasSrc }) => hasSrc && !isKnown(id));
  const ordered = awaited.map((args) => wishOf(args));
  // Somebody may have got another number since; what was ordered with just these numbers is no other's.
  const renumbered = nodes.filter((one) => !ordered.includes(wishOf({ ...one })));
  return awaited.flatMap((args, at): BatchEntry | [] => {
    const node =
      nodes.findLast((one) => wishOf({ ...one }) === ordered[at]) ??
      renumbered.findLast((one) => wishOf({ ...one }, withoutNumbers) === wishOf(args, withoutNumbers));
    if (!node) return [];
    const result = { ok: true, node_id: node.id, data: { title: node.title, node_ids: [node.id] } };
    return { toolName: TOOL, tool: run.services.registry.get(TOOL), args, result };
  });
}

/** All that was paid for is there. */
export function missesNone({ state }: Run) {
  delete state.unclear[TOOL];
  for (const work of state.unclearWork) if (work.startsWith(`${TOOL}:`)) state.unclearWork.delete(work);
  for (const call of state.toolCalls)
    if (call.tool === TOOL && call.isUnclear) Object.assign(call, { ok: true, isUnclear: false });
}
