/*
 * Records late pictures as successful tool calls of the run and replays them, so that its later
 * steps find them like pictures it had ordered and received itself.
 */
import { landedPictures, missesNone, missesPictures, orderedPictures } from "../agent/run/landed";
import type { BatchEntry, Run } from "../agent/run/state";
import { replay } from "../agent/run/tool-step";

/** Takes the pictures into the film that have arrived when no run waited for them any more. */
export async function takeLandedPictures(run: Run): Promise<BatchEntry[]> {
  if (!missesPictures(run)) return [];
  await run.services.generation?.arrived(run.context.workspace, run.input.signal);
  const { toolCalls } = run.state;
  const known = toolCalls.filter(({ tool, ok }) => ok && tool === "generate_image");
  const ids = known.flatMap(({ node_id, node_ids }) => node_ids ?? node_id ?? []);
  const ordered = orderedPictures(run);
  const entries = await landedPictures(run, ordered, (id) => ids.includes(id));
  if (entries.length === 0) return [];
  for (const { toolName: tool, result } of entries) {
    const { title, sideEffect } = run.services.registry.get(tool)!;
    const node_id = result.node_id ?? null;
    toolCalls.push({ id: `landed-${node_id}`, tool, title, ok: true, node_id, credits: 0, sideEffect });
  }
  await replay(run, entries);
  // The list of known calls was filtered before the new records were pushed, so nothing counts
  // twice: with three ordered, two known and one landed make the set complete.
  if (known.length + entries.length >= ordered.length) missesNone(run);
  return entries;
}
