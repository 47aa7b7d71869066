import type { AgentHistoryEntry, RunNode } from "../../../common/records/agent";
import { asText, fieldsOf, recordsOf } from "../../../common/values";
import { operationOf } from "../../base/tools/canvas-operations";
import type { CanvasAnswer, RunCanvas, ToolArgs } from "../../base/tools/record";
import { nodeIdOf } from "./attached";
import type { Run } from "./state";

/**
 * Texts, tables and prompts are written as a whole, by whoever has read them. The canvas is told in which state that was, and
 * keeps what its user has changed since. `seen`: by their nodes the marks of these states.
 */
export async function withSeenWords(
  seen: Record<string, string>,
  tool: string,
  args: ToolArgs = {},
  call: (args: ToolArgs) => Promise<CanvasAnswer>,
): ReturnType<RunCanvas["call"]> {
  const words = operationOf(tool)?.words;
  if (!(typeof words === "function" ? words(args) : words)) return call(args);
  const id = String(args.id ?? "").trim();
  const answer = await call({ ...args, seen: Object.hasOwn(seen, id) ? seen[id] : "" });
  const { state, ...data } = answer.data ?? {};
  if (typeof state !== "string" || !answer.node_id) return answer;
  seen[answer.node_id] = state;
  return { ...answer, data };
}

/** What earlier runs have left on cards: their model still has it in its own replies. */
export const seenBefore = (history: readonly AgentHistoryEntry[] = []): Record<string, string> =>
  Object.fromEntries(
    history
      .flatMap(({ nodes }) => recordsOf(nodes) as unknown as RunNode[])
      .flatMap(({ id, seen }) => (seen ? [[id, seen]] : [])),
  );

/** A cited card comes with its words, as they were when it was cited; of a long one only the beginning travels. */
export async function noteCitedWords({ context, state }: Run) {
  const cards = context.attachments.filter(({ kind }) => kind === "text" || kind === "table");
  for (const attachment of cards) {
    const id = nodeIdOf(attachment);
    if (!id) continue;
    const card = await context.canvas.call("canvas_get_node", { id, told: true }).catch(() => undefined);
    const { type, text } = fieldsOf(card?.data);
    const [words, cited] = [asText(text), asText(attachment.text).trim()];
    if (type !== "text" || words.trim() === cited) continue;
    if (words.trimStart().startsWith(cited)) attachment.text = words;
    else state.seen[id] = "outdated";
  }
}
