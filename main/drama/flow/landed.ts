import { nodesIn } from "../../../common/records/node-view";
import { type Fields, trimmedText } from "../../../common/values";
import type { BatchEntry } from "../../agent/run/state";
import { replay } from "./papers";
import type { Production } from "./production";

const TOOL = "generate_image";
/** A list tells no more of a prompt. */
const PROMPT_CHARS = 400;

const wishOf = ({ title, prompt }: Fields) =>
  `${trimmedText(title)}\n${trimmedText(prompt).slice(0, PROMPT_CHARS).trim()}`;

/**
 * Pictures that were bought and arrived when no call waited for them any more: after a stop, a kill, or while the
 * canvas did not answer. Without them they would be bought again. Answers whether there were any.
 */
export async function takeLandedPictures(production: Production): Promise<boolean> {
  const { run, guard } = production;
  const { unclear, repeats } = run.state;
  if (!guard.active || !Object.hasOwn(unclear, TOOL)) return false;
  const known = guard.state.generatedImages;
  const awaited = [...repeats.keys()]
    .filter((signature) => signature.startsWith(`${TOOL}:`))
    .map((signature): Fields => JSON.parse(signature.slice(TOOL.length + 1)))
    .filter(({ title }) => !known.some((image) => image.title === trimmedText(title)));
  if (awaited.length === 0) return false;
  const listed = await run.context.canvas.call("canvas_list_nodes", { type: "image", detail: true });
  const nodes = nodesIn(listed).filter(
    ({ id, hasSrc }) => hasSrc && !known.some(({ node_id }) => node_id === id),
  );
  const entries = awaited.flatMap((args): BatchEntry | [] => {
    const node = nodes.findLast((one) => wishOf({ ...one }) === wishOf(args));
    if (!node) return [];
    const result = { ok: true, node_id: node.id, data: { title: node.title, node_ids: [node.id] } };
    guard.recordToolSuccess(TOOL, args, result);
    return { toolName: TOOL, tool: run.services.registry.get(TOOL), args, result };
  });
  if (entries.length === 0) return false;
  await replay(production, entries);
  if (entries.length === awaited.length) {
    delete unclear[TOOL];
    production.lacksPictures = false;
  }
  return true;
}
