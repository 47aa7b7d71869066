import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { connectedNodes } from "../../../common/models/inputs";
import { dropReference, namedBy } from "../../../common/models/prompt-text";
import {
  goesWith,
  isOwnPhoto,
  orderBySlot,
  photosCalled,
  shownNow,
  videoRefKey,
} from "../../../common/models/references";
import type { MediaKind } from "../../../common/models/types";
import { whyAwaited } from "../../../common/models/unused-inputs";
import {
  promptMarker,
  promptMarkers,
  renameMarkers,
  replaceMarkers,
} from "../../../common/prompts/prompt-tokens";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode, Reference } from "../core/types";
import { copyId } from "../planners/long/frames";
import { indexOf, isLongShot, type LongNode, longfilmFrameNode } from "../planners/long/group";
import { isUsersPrompt, reword } from "../planners/long/run/own-words";
import { photosNamed } from "../planners/long/run/recast";

const MAX_REFERENCES = 12;
const ORDERS = ["videoRefOrder", "videoAudioOrder", "videoVideoOrder"] as const;

/** What feeds a node: a card, or with its name a photo that only lies on cards. */
type Source = Pick<CanvasNode, "id" | "type" | "members"> & { photo?: string };

/** Those that a node has itself. Behind a film's copy of a photo stands its card, as long as there is one. */
function ownSources({ nodeById, referenceImagesFor }: Canvas, node: CanvasNode): Source[] {
  if (node.plevikShot) return [];
  const isSent = (id: string) => referenceImagesFor(node).some((picture) => picture.id === id);
  return (node.references ?? []).flatMap((one): Source[] => {
    const { id, of = "", subjectId = of, kind = "image", name, viaPrompt } = one;
    const source = nodeById(id);
    if (source?.type === kind) return [source];
    const card = nodeById(subjectId);
    if (card) return node.type === "image" ? [card] : [];
    return isOwnPhoto(one) && !viaPrompt && isSent(id)
      ? [{ id, type: "image", photo: name || "参考图" }]
      : [];
  });
}

/** A picture as the card itself names it: by its copy, where it has one. */
const onCard = (node: CanvasNode, picture: { id: string }): { id: string } =>
  node.references?.find(({ of }) => of === picture.id) ?? picture;

/**
 * All that feeds a node: what is connected to it, and what was added or named on its card or came along with a copy. In the
 * order that its user has given to it, by which prompts count the pictures.
 */
export function feedingOf(canvas: Canvas, node: CanvasNode): Source[] {
  const { state, nodeById } = canvas;
  const connected = state.edges.flatMap(({ from, to }) => (String(to) === node.id && nodeById(from)) || []);
  const feeding = new Map([...connected, ...ownSources(canvas, node)].map((one) => [String(one.id), one]));
  const sources = [...feeding.values()].map((source) => {
    const { id, type, members } = source;
    // A subject stands where its first picture does.
    const [first = { id }] = (type === "subject" && members) || [];
    return {
      source,
      id: onCard(node, first).id,
      kind: type === "subject" ? "image" : (type as MediaKind),
    };
  });
  const order = ORDERS.flatMap((name) => node[name] ?? []);
  return orderBySlot(order, sources).map(({ source }) => source);
}

/** The cards among these, by their ids. */
export const sourcesOf = (canvas: Canvas, node: CanvasNode): string[] =>
  feedingOf(canvas, node).flatMap(({ id, photo }) => (photo === undefined ? id : []));

/** Those that a prompt counts; a subject takes as many numbers as it has pictures. `given`: by whoever writes it. */
function countedPictures(canvas: Canvas, node: CanvasNode, given: unknown[]): { id: string }[] {
  if (node.plevikShot) return [];
  const fed = [...connectedNodes(canvas.scene, node), ...ownSources(canvas, node)].map(({ id }) => id);
  const pictures = feedingOf(canvas, node)
    .filter(({ id, type }) => fed.includes(id) && (type === "subject" || type === "image"))
    .map((source) => namedBy(source).map((picture) => onCard(node, picture)));
  const known = pictures.flat().map(({ id }) => id);
  const others = canvas
    .referenceImagesFor(node)
    .filter(({ id }) => node.type === "image" || given.includes(id));
  // What a picture's card has from elsewhere comes behind them, but before those that were connected after it was read.
  const blocks = [...pictures, ...others.filter(({ id }) => !known.includes(id)).map((one) => [one])]
    .filter((block) => block.length > 0)
    .map((block) => ({ id: block[0].id, block }));
  return orderBySlot(node.videoRefOrder, blocks).flatMap(({ block }) => block);
}

/**
 * Whom a prompt numbers, by their ids. Those who are gone from a picture's card come last: an order with their number is
 * refused, and what is written back still names them.
 */
function numbered(canvas: Canvas, node: CanvasNode, written = "", given: unknown[] = []): string[] {
  const gone = node.type === "image" ? promptMarkers(written).map(({ refId }) => refId) : [];
  return [...new Set([...countedPictures(canvas, node, given).map(({ id }) => id), ...gone])];
}

/** The pictures that an agent has numbered go on being meant when others come or change places. `before`: what it has read. */
export function namePictures(
  canvas: Canvas,
  node: CanvasNode,
  prompt: string,
  before?: string,
  given?: unknown[],
): string {
  const ids = numbered(canvas, node, before, given);
  // "@图4_Clip01_KF1" is a picture's title.
  const named = prompt.replace(/@图\s*(\d+)(?![\d_])/g, (label, number) => {
    const id = ids[number - 1];
    return id ? promptMarker(id) : label;
  });
  // Who only knows a subject's card means its first picture.
  return replaceMarkers(named, (id, marker) => {
    const subject = canvas.nodeById(id)?.members ?? [];
    return subject[0] ? promptMarker(subject[0].id) : marker;
  });
}

/** A picture's prompt as agents write it: they order another one from it, and compare it with what they ordered. */
export function numberPictures(canvas: Canvas, node: CanvasNode): string | undefined {
  if (node.type !== "image" || !node.prompt) return node.prompt;
  const ids = numbered(canvas, node, node.prompt);
  return replaceMarkers(node.prompt, (id) => `@图${ids.indexOf(id) + 1}`);
}

/** Why a film cannot be ordered yet with these words, or with its own. */
export const whyNotYet = (canvas: Canvas, film: CanvasNode, words?: unknown): string =>
  whyAwaited(canvas.scene, {
    ...film,
    prompt: words ? namePictures(canvas, film, String(words)) : film.prompt,
  });

/**
 * A photo that lies on cards, as it is now: agents know it by the id that it has there. A copied film calls its own by the same
 * ids, so one that shows different pictures is nobody's.
 */
function photoCalled({ state, scene }: Canvas, id: unknown): Reference | undefined {
  const shown = photosCalled(state.nodes, id).map((one) => ({
    ...one,
    src: shownNow(scene, one)?.src ?? one.src,
  }));
  const { viaPrompt: _, notWith: _text, ...photo } = shown[0] ?? {};
  return photo.src && shown.every(({ src }) => src === photo.src) ? photo : undefined;
}

/** What an agent means by an id: a card, also by a film's copy of its picture, or a photo that has none. */
export function sourceCalled(canvas: Canvas, id: unknown) {
  const photo = photoCalled(canvas, id);
  const card = canvas.nodeById(String(id)) ?? canvas.nodeById(photo?.of);
  return card ?? photo ?? canvas.state.nodes.find((one) => copyId(one) === id);
}

/** By these a node sorts the pictures that an agent has named. */
const keysOf = (canvas: Canvas, node: CanvasNode, ids: unknown[]): string[] =>
  ids
    .flatMap((id) => namedBy(sourceCalled(canvas, id)))
    .map((picture) => videoRefKey({ id: onCard(node, picture).id }));

/** Connects nodes into another, as far as they exist; answers those that are newly connected. */
export function attachReferenceEdges(
  canvas: Canvas,
  target: CanvasNode,
  ids: unknown,
  replace = false,
): string[] {
  const { state } = canvas;
  const given = (Array.isArray(ids) ? ids.slice(0, MAX_REFERENCES) : []).map((id) => String(id ?? "").trim());
  const hasPhotos = given.some((id) => !canvas.nodeById(id) && photoCalled(canvas, id));
  if (replace) {
    state.edges = state.edges.filter((edge) => String(edge.to) !== target.id);
    // The new ones count in the order in which they are given.
    for (const order of ORDERS) if (target[order]?.length) target[order] = [];
  }
  // What the card has itself would come behind what is connected.
  const isCounted = hasPhotos || (target.references?.length > 0 && !target.videoRefOrder?.length);
  const before = isCounted && !replace ? canvas.referenceImagesFor(target).map(videoRefKey) : [];
  const linked: string[] = [];
  for (const id of given) {
    const isHeld =
      !canvas.nodeById(id) && target.references?.some((one) => one.id === id && goesWith(target, one));
    const source = isHeld ? undefined : sourceCalled(canvas, id);
    const from = String(source?.id ?? "");
    const isThere = state.edges.some((edge) => String(edge.from) === from && String(edge.to) === target.id);
    if (!source || from === target.id || isThere) continue;
    linked.push(from);
    if (!("type" in source)) {
      target.references = [...(target.references ?? []), source];
      continue;
    }
    const chance = Math.random().toString(36).slice(2, 5);
    state.edges.push({ id: `edge-${timeMark()}-${linked.length}-${chance}`, from, to: target.id });
  }
  if (before.length > 0 && linked.length > 0) target.videoRefOrder = before;
  if (hasPhotos) target.videoRefOrder = [...new Set([...before, ...keysOf(canvas, target, given)])];
  if (replace || linked.length > 0) canvas.hooks.edgesChanged.run();
  return linked;
}

/** A model that takes its pictures for the first and the last frame: when they change places, so they do in the words. */
function changePlaces({ nodeById }: Canvas, film: CanvasNode, before: string[], ids: unknown[]) {
  if (!film.prompt || !videoCapsOf(film.modelId)?.imageRoleHint) return;
  const pictures = (all: unknown[]) => all.map(String).filter((id) => nodeById(id)?.type === "image");
  const [had, gets] = [pictures(before), pictures(ids)];
  if (had.length === gets.length && had.every((id) => gets.includes(id)))
    film.prompt = renameMarkers(film.prompt, (id) => gets[had.indexOf(id)] ?? id);
}

/** Its film writes the words around a segment's photos, and writes them anew when it is ordered. */
const isPlanned = (node: CanvasNode): node is LongNode =>
  isLongShot(node) && node.longform.rawPrompt !== undefined;

/**
 * Others feed a node from now on. Where one takes the place of another, the prompt means the new one where it named the
 * old; what it names besides stays.
 */
export function leaveSources(
  canvas: Canvas,
  target: CanvasNode,
  ids: unknown[],
  { isReworded = false, seen = [] as string[] } = {},
) {
  const feeding = feedingOf(canvas, target);
  const before = sourcesOf(canvas, target);
  const meant = ids.map((id) => String(sourceCalled(canvas, id)?.id ?? id));
  if (!isReworded) changePlaces(canvas, target, before, meant);
  // New words mean the photos that they name, and what a film writes of its own is written anew.
  const photos = isReworded || isPlanned(target) ? [] : seen;
  const left = feeding.filter(({ id }) => !meant.includes(id) && [...before, ...photos].includes(id));
  const there = [...feeding, ...target.references].map(({ id }) => id);
  const fresh = meant.filter((id, at) => !there.includes(id) && !there.includes(String(ids[at])));
  const gone = left.length <= fresh.length ? left : left.filter(({ id }) => before.includes(id));
  if (target.prompt && gone.length <= fresh.length) {
    target.prompt = replaceMarkers(target.prompt, (id, token) => {
      const place = gone.findIndex((source) => namedBy(source).some((one) => one.id === id));
      const [heir] = namedBy(sourceCalled(canvas, fresh[place]));
      return heir ? promptMarker(heir.id) : token;
    });
  }
  const named = promptMarkers(target.prompt).map(({ refId }) => refId);
  target.references = target.references.filter(({ id }) => named.includes(id) || !before.includes(id));
}

/** What a card was drawn from comes before all else that feeds it, also when it is made again. */
export function countFirst(canvas: Canvas, node: CanvasNode, ids: unknown[]) {
  node.videoRefOrder = keysOf(canvas, node, ids);
}

/** What a film was made with stays on its card, though the words that it was ordered with do not name it. */
export function keepUnnamed(node: CanvasNode) {
  const named = promptMarkers(node.prompt).map(({ refId }) => refId);
  node.references = node.references.map(({ viaPrompt, ...one }) =>
    viaPrompt && named.includes(one.id) ? { ...one, viaPrompt } : one,
  );
}

/** Photos that an agent has seen on a card leave it when they are not among those that it gives, nor in the words. */
export function leavePhotos(node: CanvasNode, seen: string[], ids: unknown[]) {
  const named =
    isPlanned(node) && !isUsersPrompt(node)
      ? photosNamed(node.longform)
      : promptMarkers(node.prompt).map(({ refId }) => refId);
  const isGone = ({ id }: Reference) => seen.includes(id) && !ids.includes(id) && !named.includes(id);
  node.references = node.references.filter((one) => !isGone(one));
}

/** The photos on a card that are meant by an id: their own, or that of the card which they were copied from. */
const photosOn = (node: CanvasNode, id: unknown): Reference[] =>
  (node.references ?? []).filter(
    (one) => isOwnPhoto(one) && [one.id, one.of, one.subjectId].includes(`${id}`),
  );

/** Whoever has given a card all its references hears which photos are sent besides. */
export function photosLeft(canvas: Canvas, node: CanvasNode, ids: unknown[]): string {
  const given = ids.flatMap((id) => photosOn(node, id)).map(({ id }) => id);
  const left = canvas.referenceImagesFor(node).filter((one) => isOwnPhoto(one) && !given.includes(one.id));
  const names = left.map(({ id, name }) => `「${name || "参考图"}」（${id}）`);
  return names.length > 0
    ? `卡片上还有照片${names.join("、")}，生成时会用上。用户不要的，用 canvas_graph_op 的 disconnect 断开`
    : "";
}

/** Takes off the photos that feed a node without a wire; those of a film's segment leave its first frame, too. */
export function disconnectPhotos(canvas: Canvas, from: string, to: string): boolean {
  const node = canvas.nodeById(to);
  const film = isLongShot(node) && canvas.nodeById(node.parentId);
  const frame = film ? longfilmFrameNode(canvas, film, indexOf(node)) : undefined;
  const held = [node, frame].flatMap((card) =>
    card ? photosOn(card, from).map(({ id }) => ({ card, id })) : [],
  );
  if (held.length === 0) return false;
  canvas.pushHistory();
  for (const { card, id } of held) {
    const { prompt } = card;
    dropReference(card, id);
    const { prompt: left = "" } = card;
    card.prompt = prompt;
    // What is missing there would pass for its user's change.
    if (!isPlanned(card)) reword(card, left);
  }
  return true;
}
