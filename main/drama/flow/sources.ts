import { photosOn, renewedPhotos, showsReplaced } from "../../../common/planning/own-photos";
import { type NodeView, nodeIn } from "../../../common/records/node-view";
import { addNote } from "../../agent/run/hosting";
import { videosOn } from "../../agent/run/redrawn";
import type { DramaImageRecord } from "../pictures";
import { distinct } from "../text";
import { isInFilm } from "./film";
import type { Production } from "./production";

/** The film's pictures are drawn from photos of the user's own, who may put others on the same cards. */

const readerOf =
  ({ run }: Production) =>
  async (id: string) =>
    nodeIn(await run.context.canvas.call("canvas_get_node", { id, with_made_from: true }));

/** Notes of each new picture what it was drawn from, before its user can change that. */
export async function noteSources(production: Production) {
  const read = readerOf(production);
  const images = production.guard.state.generatedImages;
  const isOwn = ({ id, type }: { id: string; type: string }) =>
    (type === "image" || type === "subject") && images.every(({ node_id }) => node_id !== id);
  for (const image of images.filter(({ drawnFrom }) => !drawnFrom)) {
    const { src, upstream = [], imported } = (await read(image.node_id)) ?? {};
    if (!src) continue;
    const cards = imported ? [] : await Promise.all(upstream.filter(isOwn).map(({ id }) => read(id)));
    const photos = cards.flatMap((card) => (card ? [[card.id, photosOn(card)]] : []));
    image.drawnFrom = { src, photos: Object.fromEntries(photos) };
  }
}

async function cardsOf(production: Production, ids: string[]) {
  const read = readerOf(production);
  const cards = new Map<string, NodeView | undefined>();
  for (const id of new Set(ids)) cards.set(id, await read(id));
  return (id: string) => cards.get(id);
}

/** The keyframes that still show what the film has replaced. */
export async function framesBehind(production: Production): Promise<DramaImageRecord[]> {
  const replacedIn = ({ behind = {} }: DramaImageRecord) => Object.keys(behind);
  const frames = production.guard.state.generatedImages
    .filter(isInFilm(production))
    .filter((image) => replacedIn(image).length > 0);
  const ids = frames.flatMap((frame) => [frame.node_id, ...replacedIn(frame)]);
  const cardOf = await cardsOf(production, ids);
  return frames.filter((frame) => {
    const card = cardOf(frame.node_id) ?? ({} as Partial<NodeView>);
    const isOld = showsReplaced(frame.behind, frame.drawnFrom, card, cardOf);
    // Its user has drawn it from something else, which may be replaced, too.
    if (!isOld && card.madeFrom) Object.assign(frame, { refIds: card.madeFrom, behind: {} });
    return isOld;
  });
}

/**
 * Tells the model which pictures still show somebody or something as they were before. `old`: the keyframes that have
 * done so since an earlier message.
 */
export async function tellRenewed(production: Production, old: readonly DramaImageRecord[]) {
  const { run, guard } = production;
  const shown = (await videosOn(run)).flatMap(({ upstream = [] }) => upstream.map(({ id }) => id));
  // The canvas asks for all that its clips show; a cover stays as it is, and so does a keyframe too many for its clip.
  const images = guard.state.generatedImages
    .filter(isInFilm(production))
    .filter(({ category, node_id }) => category.startsWith("base") || shown.includes(node_id));
  const ids = images.flatMap(({ node_id, drawnFrom }) =>
    drawnFrom ? [node_id, ...Object.keys(drawnFrom.photos)] : [],
  );
  const cardOf = await cardsOf(production, ids);
  const renewedOf = ({ node_id, drawnFrom }: DramaImageRecord) =>
    drawnFrom ? renewedPhotos(drawnFrom, cardOf(node_id), cardOf) : [];

  const photos = distinct(images.flatMap(renewedOf));
  const isFrame = ({ category }: DramaImageRecord) => category === "keyframe";
  const bases = images.filter((image) => !isFrame(image) && renewedOf(image).length > 0);
  const isBehind = (frame: DramaImageRecord) =>
    old.includes(frame) ||
    renewedOf(frame).length > 0 ||
    bases.some(({ node_id }) => frame.refIds?.includes(node_id));
  const frames = images.filter((image) => isFrame(image) && isBehind(image));
  const orderOf = (picture: DramaImageRecord) => {
    const from = renewedOf(picture).join("、");
    return `「${picture.title}」${from && `（引用 ${from}）`}`;
  };
  // Keyframes that are drawn beside a new lead would still show the old one, and be paid for twice.
  const steps = [bases, frames].map((pictures) => pictures.map(orderOf).join("")).filter(Boolean);
  if (steps.length === 0) return;
  const names = photos.map((id) => `「${cardOf(id)?.title}」(${id})`).join("");
  const reason = names ? `用户自己的图${names}换过了，` : "";
  addNote(
    run,
    `${reason}片子里有的图还是照原来的画的。用户要求照它更新时，现在就用原标题重画${steps.join("，画好以后再重画")}；没有要求时不要重画。`,
  );
}
