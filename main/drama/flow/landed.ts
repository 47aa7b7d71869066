import { trimmedText } from "../../../common/values";
import { landedPictures, missesNone, missesPictures, orderedPictures } from "../../agent/run/landed";
import { replay } from "../../agent/run/tool-step";
import type { Production } from "./production";

/** Takes what has arrived by itself into the film. Answers whether there was any. */
export async function takeLandedPictures(production: Production): Promise<boolean> {
  const { run, guard } = production;
  if (!guard.active || !missesPictures(run)) return false;
  const known = guard.state.generatedImages;
  const awaited = orderedPictures(run).filter(
    ({ title }) => !known.some((image) => image.title === trimmedText(title)),
  );
  const entries = await landedPictures(run, awaited, (id) => known.some(({ node_id }) => node_id === id));
  if (entries.length === 0) return false;
  for (const { toolName, args, result } of entries) guard.recordToolSuccess(toolName, args, result);
  await replay(run, entries);
  if (entries.length === awaited.length) {
    missesNone(run);
    production.lacksPictures = false;
  }
  return true;
}
