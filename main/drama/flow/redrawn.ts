import { showsAnother } from "../../../common/planning/own-photos";
import { nodeIn } from "../../../common/records/node-view";
import { addNote } from "../../agent/run/hosting";
import type { Run } from "../../agent/run/state";
import { photoRecord } from "../clips/specs";
import { lookOf } from "../guard/records";
import { voidVideoAudits } from "../guard/state";
import {
  type DramaImageRecord,
  findMatchingImageSlotIndex,
  ofCategory,
  purposeOf,
  titleAndId,
} from "../pictures";
import { distinct } from "../text";
import { isInFilm, staleNote } from "./film";
import { clipsOf, readFilmed } from "./filmed";
import type { Production } from "./production";
import { framesBehind } from "./sources";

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
  const versions = newPictures(production).filter(
    ({ title, category }) => category !== "other" && purposeOf(title) === purpose,
  );
  return versions.length === 1 ? versions[0] : undefined;
}

/**
 * Keyframes remember what they were drawn from and the film has since replaced or lost. One that was given the new
 * picture, too, shows it. Whatever is replaced may come back.
 */
export function noteReplaced(
  { guard: { state } }: Production,
  replaced: readonly { old: DramaImageRecord; fresh?: DramaImageRecord }[],
) {
  const { generatedImages: images, attachmentImageIds: photos } = state;
  const isThere = (id: string) => photos.has(id) || images.some(({ node_id }) => node_id === id);
  const newest = new Map(replaced.map(({ old, fresh }) => [old.node_id, fresh?.node_id]));
  // The newest cover is the user's, whatever a clip shows.
  const gone = replaced.flatMap(({ old }) => (old.category === "other" ? [] : { old, by: old.node_id }));
  state.replacedImages = [...state.replacedImages, ...gone].flatMap(({ old, by }) => {
    const now = newest.has(by) ? newest.get(by) : by;
    return now && !isThere(old.node_id) ? { old, by: now } : [];
  });
  const shown = replaced.filter(({ old }) => old.category.startsWith("base"));
  for (const frame of ofCategory([...images, ...state.replacedImages.map(({ old }) => old)], "keyframe")) {
    const { refIds = [], behind = {} } = frame;
    for (const { old, fresh } of shown) {
      const { node_id: id, drawn } = old;
      if (!refIds.includes(id)) continue;
      if (fresh?.node_id === id) behind[id] ??= drawn?.src ?? "";
      else if (!fresh || !refIds.includes(fresh.node_id)) behind[id] = id;
    }
    const left = Object.entries(behind).filter(([id, before]) => id !== before || !isThere(id));
    frame.behind = Object.fromEntries(left);
  }
}

/** The pictures that another version has replaced since the last call. */
export function takeRedrawn(production: Production): Redrawn[] {
  const { guard, knownPictures } = production;
  const images = guard.state.generatedImages;
  const gone = deletedPictures(production);
  const redrawn = knownPictures.flatMap((old) => {
    // Numbered pictures are drawn anew on their own cards.
    const again = images.find((image) => image !== old && image.node_id === old.node_id);
    const same = again || (gone.includes(old) && images[findMatchingImageSlotIndex(images, old.title)]);
    const fresh = same || retitled(production, old);
    return fresh ? { old, fresh } : [];
  });
  const isOld = (image: DramaImageRecord) => redrawn.some(({ old }) => old === image);
  guard.state.generatedImages = images.filter((image) => !isOld(image));
  noteReplaced(production, redrawn);
  dropUnused(production);
  const lost = production.isChange ? gone.filter((old) => !isOld(old)) : [];
  production.knownPictures = [...guard.state.generatedImages, ...lost];
  return redrawn;
}

/** How a picture looks since its user has drawn it anew on its own card; undefined where they have not. */
export async function lookByHand({ context }: Run, picture: DramaImageRecord) {
  const { node_id: id, category, drawn, drawnFrom, visualAnchor } = picture;
  if (!drawn && !visualAnchor) return undefined;
  const node = nodeIn(await context.canvas.call("canvas_get_node", { id, with_made_from: true }));
  if (!node?.src || !showsAnother(drawn, drawnFrom, node)) return undefined;
  const { src, imported: isPhoto } = node;
  // Under a photo of the user's own stand the words of what was there before.
  const prompt = isPhoto ? "" : (node.prompt ?? "").trim();
  const look = lookOf(category, { prompt, src });
  // Of films from before this was noted only the gist is known.
  return drawn || look.visualAnchor !== visualAnchor ? look : undefined;
}

/** These keep their nodes, and show something else. */
export async function takeRedrawnByHand(production: Production): Promise<Redrawn[]> {
  const redrawn: Redrawn[] = [];
  for (const old of production.guard.state.generatedImages) {
    const look = await lookByHand(production.run, old);
    if (look) redrawn.push({ old, fresh: { ...old, ...look, drawnFrom: undefined } });
  }
  putInPlace(production, redrawn);
  return redrawn;
}

function putInPlace(production: Production, redrawn: readonly Redrawn[]) {
  if (redrawn.length === 0) return;
  const { state } = production.guard;
  const newest = (image: DramaImageRecord) => redrawn.findLast(({ old }) => old === image)?.fresh ?? image;
  const isDrawn = ({ node_id }: DramaImageRecord) => !state.attachmentImageIds.has(node_id);
  state.generatedImages = state.generatedImages.map(newest).filter(isDrawn);
  noteReplaced(production, redrawn);
  const dropped = dropUnused(production);
  production.knownPictures = production.knownPictures
    .map(newest)
    .filter((image) => isDrawn(image) && !dropped.includes(image));
  voidVideoAudits(state);
}

/** Whoever has gone back to what the film had replaced has it in the clips. It is the film's from then on. */
export async function takeBack(production: Production) {
  const { run, guard } = production;
  const { generatedImages: images, attachmentImageIds: photos, replacedImages } = guard.state;
  const clips = await clipsOf(production, (await readFilmed(production))?.film);
  const shown = clips.flatMap(({ upstream = [] }) => upstream.map(({ id }) => id));
  const back = replacedImages.flatMap(({ old: fresh, by }) => {
    if (!shown.includes(fresh.node_id) || shown.includes(by)) return [];
    // All photos of the product have come at once.
    const gone = photos.has(by)
      ? [...photos].map(photoRecord)
      : images.filter(({ node_id }) => node_id === by);
    return gone.map((old) => ({ old, fresh }));
  });
  if (back.length === 0) return;
  for (const { old, fresh } of back) {
    const wasPhoto = photos.delete(old.node_id);
    if (fresh.isPhoto) photos.add(fresh.node_id);
    else if (wasPhoto && !images.includes(fresh)) images.push(fresh);
  }
  production.knownPictures = distinct([...production.knownPictures, ...images]);
  putInPlace(production, back);
  const names = distinct(back.map(({ fresh }) => titleAndId(fresh)));
  const left = distinct(back.map(({ old }) => old.node_id));
  addNote(run, `各段又用回了原来的图片：${names.join("、")}，不再用 ${left.join(", ")}。`);
}

/** Nobody sees the keyframes of clips that are gone. Should these come back, new ones are drawn from what is there then. */
function dropUnused(production: Production): DramaImageRecord[] {
  const { state } = production.guard;
  const isUsed = isInFilm(production);
  const dropped = state.generatedImages.filter(
    (image) => !isUsed(image) && Object.keys(image.behind ?? {}).length > 0,
  );
  state.generatedImages = state.generatedImages.filter((image) => !dropped.includes(image));
  return dropped;
}

export const behindNote = (frames: DramaImageRecord[]) => staleNote(frames, "还是照旧图画的，会和新图");

/** The same for the model, which has drawn the new pictures. */
export async function outdatedNote(production: Production, redrawn: readonly Redrawn[]): Promise<string> {
  const hasNew = redrawn.some(({ fresh }) => fresh.category !== "keyframe");
  const frames = hasNew && behindNote(await framesBehind(production));
  return frames ? `${frames}除非用户只要改这一张图，现在就用原标题、照新图重画它们。` : "";
}
