import { type NodeView, nodesIn } from "../../../common/records/node-view";
import { fieldsOf, recordsOf } from "../../../common/values";
import { addNote } from "../../agent/run/hosting";
import type { Run } from "../../agent/run/state";
import { photoRecord } from "../clips/specs";
import { voidVideoAudits } from "../guard/state";
import { type DramaImageRecord, ofCategory } from "../pictures";
import { distinct } from "../text";
import { isInFilm } from "./film";
import type { Production } from "./production";
import { noteReplaced } from "./redrawn";

const PHOTO = "产品照片";

/** Undefined when the canvas does not answer, which has lost nothing. */
export async function picturesOn({ context }: Run): Promise<NodeView[] | undefined> {
  const listed = await context.canvas.call("canvas_list_nodes", {});
  // The photo of a product may be a subject.
  const isPicture = ({ type }: NodeView) => type === "image" || type === "subject";
  return listed.ok ? nodesIn(listed).filter(isPicture) : undefined;
}

/** Films of one canvas have pictures of the same names. */
const ofAllFilms = ({ services }: Run) =>
  (services.runStore?.list() ?? []).flatMap(({ xijuGuard }) =>
    recordsOf(fieldsOf(xijuGuard).generatedImages).map(({ node_id }) => node_id),
  );

/** Pictures that the user has deleted from the canvas: nothing can refer to them any more. */
export async function forgetLostPictures(production: Production): Promise<void> {
  const { run, guard } = production;
  const { generatedImages: images, attachmentImageIds: photos } = guard.state;
  const known = [...images.map(({ node_id }) => node_id), ...photos];
  const lacks = (nodes: NodeView[]) => known.some((id) => !nodes.some((node) => node.id === id));
  let nodes = known.length > 0 ? await picturesOn(run) : undefined;
  if (!nodes || !lacks(nodes)) return;
  // After a power cut they may only be on their way.
  await run.services.generation?.arrived(run.context.workspace, run.input.signal);
  nodes = await picturesOn(run);
  if (!nodes || !lacks(nodes)) return;

  const lost: DramaImageRecord[] = [];
  const titles: string[] = [];
  const forget = (picture: DramaImageRecord, title = picture.title) => {
    lost.push(picture);
    titles.push(title);
  };
  const isUsed = isInFilm(production);
  const isHere = (id: string) => nodes.some((node) => node.id === id);
  // One that was on its way came after the others.
  const begin = nodes.findIndex(({ id }) => known.includes(id));
  const taken = [...known, ...ofAllFilms(run)];
  const free = nodes.slice(begin + 1).filter(({ id, hasSrc }) => hasSrc && !taken.includes(id));
  guard.state.generatedImages = images.flatMap((image) => {
    const { node_id, title } = image;
    if (isHere(node_id)) return image;
    const other = free.findLast((node) => node.title === title);
    if (other) return { ...image, node_id: other.id };
    // No clip misses what stood beside the film, or belonged to a clip that is gone.
    if (image.category !== "other" && isUsed(image)) forget(image);
    return [];
  });
  for (const id of photos) if (!isHere(id) && photos.delete(id)) forget(photoRecord(id), PHOTO);
  voidVideoAudits(guard.state);
  if (lost.length === 0) return;
  production.lostPictures.push(...titles);
  guard.state.lostProduct ||= ofCategory(lost, "base_product").length > 0;
  // The clips of a finished film still speak of them. Its keyframes are no older until something takes their place.
  if (production.isChange) production.knownPictures = distinct([...production.knownPictures, ...lost]);
  else {
    noteReplaced(
      production,
      lost.map((old) => ({ old })),
    );
    // What takes their place was asked for by nobody, and makes no other picture outdated.
    production.knownPictures = production.knownPictures.filter(({ title }) => !titles.includes(title));
  }
  addNote(
    run,
    `画布上已经没有「${titles.join("」「")}」（${lost.map(({ node_id }) => node_id).join(", ")}），不要再引用。本阶段缺少它时，用原标题重新 generate_image。`,
  );
}
