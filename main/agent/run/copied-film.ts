import { nodesIn } from "../../../common/records/node-view";
import { renamer } from "../../../common/renamed-ids";
import { nodesOfFilm } from "./earlier-films";
import type { Checkpoint, Run } from "./state";

/** Once a film's storyboard and clips are gone and there is a copy of it, the film goes on in the copies of its nodes. */
export async function inItsCopy({ context }: Run, film: Checkpoint): Promise<Checkpoint> {
  const listed = await context.canvas.call("canvas_list_nodes", { with_originals: true });
  const nodes = listed.ok ? nodesIn(listed) : [];
  const present = new Set(nodes.map(({ id }) => id));
  const copies = nodes.flatMap(({ id, type, copyOf = [] }) =>
    copyOf.flatMap((original) => (present.has(original) ? [] : { id, type, original })),
  );
  const own = nodesOfFilm(film);
  const isCopied = copies.some(({ type, original }) => type === "table" && own.includes(original));
  const hasClips = nodes.some(({ id, type }) => type === "video" && own.includes(id));
  return isCopied && !hasClips
    ? renamer(new Map(copies.map(({ id, original }) => [original, id])))(film)
    : film;
}
