import { showsAnother } from "../../../common/planning/own-photos";
import { withoutNumbers } from "../../../common/prompts/prompt-tokens";
import { nodeIn } from "../../../common/records/node-view";
import { lookOf } from "../guard/records";
import { voidVideoAudits } from "../guard/state";
import { type DramaImageRecord, findMatchingImageSlotIndex, purposeOf } from "../pictures";
import { isInFilm, keyframesOf, staleNote } from "./film";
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
  const gone = deletedPictures(production);
  const redrawn = knownPictures.flatMap((old) => {
    const same = gone.includes(old) && images[findMatchingImageSlotIndex(images, old.title)];
    const fresh = same || retitled(production, old);
    return fresh ? { old, fresh } : [];
  });
  const isOld = ({ node_id }: DramaImageRecord) => redrawn.some(({ old }) => old.node_id === node_id);
  const isUsed = isInFilm(production);
  guard.state.generatedImages = images.filter(
    (image) => !isOld(image) && (isUsed(image) || isUpToDate(guard, image)),
  );
  const lost = production.isChange ? gone.filter((old) => !isOld(old)) : [];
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
    const node = nodeIn(await run.context.canvas.call("canvas_get_node", { id, with_made_from: true }));
    if (!node?.src || node.src === drawn?.src) continue;
    const { src, imported: isPhoto } = node;
    // Under a photo of the user's own stand the words of what was there before.
    const prompt = isPhoto ? "" : (node.prompt ?? "").trim();
    // Words that were not drawn yet show nowhere, and another picture from the same words needs no others.
    const isRetold = isPhoto || !drawn || withoutNumbers(prompt) !== withoutNumbers(drawn.prompt);
    if (!isRetold && !showsAnother(old.drawnFrom, node)) continue;
    const look = lookOf(category, { prompt, src });
    // Of films from before this was noted only the gist is known.
    if (!drawn && look.visualAnchor === visualAnchor) continue;
    redrawn.push({ old, fresh: { ...old, ...look, drawnFrom: undefined } });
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

export const sourcesOf = ({ sceneRefIds = [], charRefIds = [], productRefIds = [] }: DramaImageRecord) => [
  ...sceneRefIds,
  ...charRefIds,
  ...productRefIds,
];

/** Whether all that it was drawn from still belongs to the film. */
const isUpToDate = ({ state }: Production["guard"], frame: DramaImageRecord) =>
  sourcesOf(frame).every(
    (id) => state.attachmentImageIds.has(id) || state.generatedImages.some(({ node_id }) => node_id === id),
  );

/** Keyframes go along with pictures that no longer show the same. `changed`: those that the user has drawn anew or replaced. */
export function framesBehind(production: Production, changed: readonly string[] = []): string {
  const frames = keyframesOf(production)
    .filter(isInFilm(production))
    .filter((one) => !isUpToDate(production.guard, one) || sourcesOf(one).some((id) => changed.includes(id)));
  return staleNote(frames, "还是照旧图画的，会和新图");
}

/** The same for the model, which has drawn the new pictures. */
export function outdatedNote(production: Production, redrawn: readonly Redrawn[]): string {
  const frames = redrawn.some(({ fresh }) => fresh.category !== "keyframe") && framesBehind(production);
  return frames ? `${frames}除非用户只要改这一张图，现在就用原标题、照新图重画它们。` : "";
}
