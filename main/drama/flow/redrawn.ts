import { nodeIn } from "../../../common/records/node-view";
import { lookOf } from "../guard/records";
import { voidVideoAudits } from "../guard/state";
import { type DramaImageRecord, findMatchingImageSlotIndex, ofCategory, purposeOf } from "../pictures";
import { isInFilm } from "./film";
import type { Production } from "./production";

export interface Redrawn {
  old: DramaImageRecord;
  fresh: DramaImageRecord;
}

export const newPictures = ({ guard, knownPictures }: Production): DramaImageRecord[] =>
  guard.state.generatedImages.filter(({ node_id }) => knownPictures.every((old) => old.node_id !== node_id));

/** The clips of a finished film still speak of them, and take what is drawn in their place. */
export const deletedPictures = ({ guard, knownPictures }: Production): DramaImageRecord[] =>
  knownPictures.filter(({ node_id }) => guard.state.generatedImages.every((one) => one.node_id !== node_id));

const ANOTHER = /[换改变]|重新?[画绘做拍]/;
const ONE_MORE = /(?<!重新?)[画绘拍出来加][一两几]?张/;

/** A longer title may be that of one more picture, and takes no other's place unless the user wants another. */
function retitled(production: Production, old: DramaImageRecord): DramaImageRecord | undefined {
  const { message } = production.run.input;
  const mayReplace = production.isChange && ANOTHER.test(message) && !ONE_MORE.test(message);
  const purpose = mayReplace && purposeOf(old.title);
  if (!purpose) return undefined;
  const versions = newPictures(production).filter(({ title }) => purposeOf(title) === purpose);
  return versions.length === 1 ? versions[0] : undefined;
}

/** The pictures that another version has replaced since the last call. */
export function takeRedrawn(production: Production): Redrawn[] {
  const { guard, knownPictures } = production;
  const images = guard.state.generatedImages;
  const replaced: DramaImageRecord[] = [];
  const lost: DramaImageRecord[] = [];
  const redrawn = knownPictures.flatMap((old) => {
    const same = images[findMatchingImageSlotIndex(images, old.title)];
    if (same && same.node_id !== old.node_id) return { old, fresh: same };
    const fresh = retitled(production, old);
    if (fresh) replaced.push(old);
    else if (!same && production.isChange) lost.push(old);
    return fresh ? { old, fresh } : [];
  });
  const isUsed = isInFilm(production);
  guard.state.generatedImages = images.filter(
    (image) =>
      !replaced.some((old) => old.node_id === image.node_id) && (isUsed(image) || isUpToDate(guard, image)),
  );
  production.knownPictures = [...guard.state.generatedImages, ...lost];
  return redrawn;
}

/** Those that the user has drawn anew on their own cards: they keep their nodes, and show something else. */
export async function takeRedrawnByHand(production: Production): Promise<Redrawn[]> {
  const { run, guard } = production;
  const redrawn: Redrawn[] = [];
  for (const old of guard.state.generatedImages) {
    const { node_id: id, category, drawn, visualAnchor } = old;
    if (!drawn && !visualAnchor) continue;
    const node = nodeIn(await run.context.canvas.call("canvas_get_node", { id }));
    if (!node?.src || node.src === drawn?.src) continue;
    const { src, imported: isPhoto } = node;
    // Under a photo of the user's own stand the words of what was there before.
    const prompt = isPhoto ? "" : (node.prompt ?? "").trim();
    // Words that were not drawn yet show nowhere, and another picture from the same words needs no others.
    if (!isPhoto && prompt === drawn?.prompt) continue;
    const look = lookOf(category, { prompt, src });
    // Of films from before this was noted only the gist is known.
    if (!drawn && look.visualAnchor === visualAnchor) continue;
    redrawn.push({ old, fresh: { ...old, ...look } });
  }
  if (redrawn.length === 0) return redrawn;
  const isUsed = isInFilm(production);
  const isTrue = (image: DramaImageRecord) =>
    isUsed(image) || redrawn.every(({ old }) => !sourcesOf(image).includes(old.node_id));
  const newest = (image: DramaImageRecord) => redrawn.find(({ old }) => old === image)?.fresh ?? image;
  guard.state.generatedImages = guard.state.generatedImages.filter(isTrue).map(newest);
  production.knownPictures = production.knownPictures.filter(isTrue).map(newest);
  voidVideoAudits(guard.state);
  return redrawn;
}

const sourcesOf = ({ sceneRefIds = [], charRefIds = [], productRefIds = [] }: DramaImageRecord) => [
  ...sceneRefIds,
  ...charRefIds,
  ...productRefIds,
];

/** Whether all that it was drawn from still belongs to the film. */
export const isUpToDate = ({ state }: Production["guard"], frame: DramaImageRecord) =>
  sourcesOf(frame).every(
    (id) => state.attachmentImageIds.has(id) || state.generatedImages.some(({ node_id }) => node_id === id),
  );

/** Keyframes go along with the base pictures they were drawn from, and would show what these no longer do. */
export function outdatedNote(production: Production, redrawn: readonly Redrawn[]): string {
  const { guard } = production;
  const { generatedImages: images } = guard.state;
  const outdated = ofCategory(images, "keyframe")
    .filter(isInFilm(production))
    .filter((image) => !isUpToDate(guard, image));
  if (outdated.length === 0 || redrawn.every(({ fresh }) => fresh.category === "keyframe")) return "";
  return `关键帧「${outdated.map(({ title }) => title).join("」「")}」还是照旧图画的，会和新图一起送去出片。除非用户只要改这一张图，现在就用原标题、照新图重画它们。`;
}

/** The same for the user. `changed`: pictures that they have drawn anew or replaced, which the film still knows. */
export function framesBehind(production: Production, changed: readonly string[]): string {
  const { guard } = production;
  const frames = ofCategory(guard.state.generatedImages, "keyframe")
    .filter(isInFilm(production))
    .filter((image) => !isUpToDate(guard, image) || sourcesOf(image).some((id) => changed.includes(id)));
  return frames.length > 0
    ? `关键帧「${frames.map(({ title }) => title).join("」「")}」还是照旧图画的，会和新图一起送去出片。`
    : "";
}
