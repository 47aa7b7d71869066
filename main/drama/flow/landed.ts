import { trimmedText } from "../../../common/values";
import { landedPictures, missesNone, missesPictures, orderedPictures } from "../../agent/run/landed";
import { replay } from "../../agent/run/tool-step";
import type { Production } from "./production";

/** Takes what has arrived by itself into the film. Answers whether there was any. */
export async function takeLandedPictures(production: Production): Promise<boolean> {
  const { run, guard } = production;
  if (!guard.active || !missesPictures(run)) return false;
  const known = guard.state.generatedImages;
  const titles = known.map(({ title }) => title);
  // Of each picture the newest version: an older one must not take its place again.
  const newest = new Map(orderedPictures(run).map((order) => [trimmedText(order.title), order]));
  const entries = await landedPictures(run, [...newest.values()], (id) =>
    known.some(({ node_id }) => node_id === id),
  );
  if (entries.length === 0) return false;
  for (const { toolName, args, result } of entries) guard.recordToolSuccess(toolName, args, result);
  await replay(run, entries);
  const found = entries.map(({ args }) => trimmedText(args.title));
  if ([...newest.keys()].every((title) => titles.includes(title) || found.includes(title))) {
    missesNone(run);
    production.lacksPictures = false;
  }
  return true;
}
