import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { connectedNodes } from "../../../common/models/inputs";
import { namedBy } from "../../../common/models/prompt-text";
import {
  ADDED,
  goesAlong,
  isOwnPhoto,
  orderBySlot,
  ownSources,
  photosCalled,
  shownNow,
  videoRefKey,
} from "../../../common/models/references";
import type { MediaKind } from "../../../common/models/types";
import { whyAwaited } from "../../../common/models/unused-inputs";
import { findNames } from "../../../common/names-in-text";
import {
  promptMarker,
  promptMarkers,
  renameMarkers,
  replaceMarkers,
  stripPromptMarker,
} from "../../../common/prompts/prompt-tokens";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode, Reference } from "../core/types";
import { copyId } from "../planners/long/frames";
import { isLongGroup, isLongShot, isUsersPrompt, type LongNode } from "../planners/long/group";
import { followPhotos } from "../planners/long/run/first-frame";
import { nameOf, ownText } from "../planners/long/run/recast";
import { idleVoices } from "../planners/long/run/voice-wiring";
import { isShotReady } from "../planners/shot-runs";

const MAX_REFERENCES = 12;
const ORDERS = ["videoRefOrder", "videoAudioOrder", "videoVideoOrder"] as const;

/** What feeds a node: a card, or with its name a photo that only lies on the node's own. */
interface Source {
  id: string;
  type: string;
  photo?: string;
  /** What the node's words call its pictures: a subject has several. */
  pictures: string[];
}

const kindOf = ({ type }: Source) => (type === "subject" ? "image" : (type as MediaKind));
const isPicture = (source: Source) => kindOf(source) === "image";
const isCalled = (id: string) => (source: Source) => source.id === id || source.pictures.includes(id);

/** A copy of a picture stands for its card, as long as there is one; a film copies of a subject only who is seen. */
const cardBehind = ({ nodeById, state }: Canvas, { id, subjectId, of = subjectId }: Partial<Reference>) =>
  nodeById(id) ?? nodeById(of) ?? state.nodes.find((one) => copyId(one) === id);

function sourceOf(
  { id, type, members, photo }: Pick<CanvasNode, "id" | "type" | "members"> & { photo?: string },
  held: Reference[] = [],
): Source {
  const copyOf = (picture: { id: string }) =>
    held.find((one) => one.of === picture.id || one.id === copyId(picture)) ?? picture;
  return { id, type, photo, pictures: namedBy({ id, type, members }).map((picture) => copyOf(picture).id) };
}

/** In the order that its user has given to them; a subject stands where its first picture does. */
function inSlots(node: CanvasNode, sources: Source[]): Source[] {
  const order = ORDERS.flatMap((name) => node[name] ?? []);
  const slots = sources.map((source) => ({
    source,
    id: source.pictures[0] ?? source.id,
    kind: kindOf(source),
  }));
  return orderBySlot(order, slots).map(({ source }) => source);
}

/**
 * All that feeds a node, in the order in which its model gets it: what is connected to it, and what lies on its card. Agents
 * read this list, count its pictures, and give it back as it is to be.
 */
export function feedingOf(canvas: Canvas, node: CanvasNode): Source[] {
  const { state, nodeById } = canvas;
  const held = node.plevikShot ? [] : (node.references ?? []).filter(goesAlong);
  const wired = state.edges.flatMap(({ from, to }) => (String(to) === node.id && nodeById(from)) || []);
  const lying = held.flatMap((one) => {
    const photo = { id: one.id, type: "image" as const, photo: one.name || "参考图" };
    return cardBehind(canvas, one) ?? (isOwnPhoto(one) && !one.viaPrompt && one.src ? photo : []);
  });
  const sources = new Map([...wired, ...lying].map((one) => [one.id, sourceOf(one, held)]));
  return inSlots(node, [...sources.values()]);
}

/** For whoever has just connected something to a film: what is there and all the same not sent, as its card tells. */
export function unsentOn(canvas: Canvas, node: CanvasNode) {
  const unused = node.type === "video" ? canvas.unusedUpstream(node) : [];
  const film = canvas.nodeById(node.parentId);
  // The order of a film's clip takes off the voices with which nobody speaks there: then as many others have room.
  const idle = isLongShot(node) && isLongGroup(film) ? idleVoices(canvas, film, node) : [];
  const ready = unused.filter(({ id }) => isShotReady(canvas.nodeById(id)!) && !idle.includes(id));
  const waiting = ready.filter(({ id }) => canvas.nodeById(id)?.type === "audio");
  const placed = waiting.slice(0, idle.filter((id) => !unused.some((one) => one.id === id)).length);
  const unsent = ready.filter((one) => !placed.includes(one));
  return unsent.length > 0 && { not_sent: unsent.map(({ id, title, reason }) => ({ id, title, reason })) };
}

/** The pictures that a prompt counts, by what it calls them. `written`: what its reader has seen. */
function picturesOn(canvas: Canvas, node: CanvasNode, written = ""): string[] {
  const feeding = feedingOf(canvas, node).filter(isPicture);
  if (node.type !== "image") return feeding.flatMap(({ pictures }) => pictures);
  // Of somebody out of the library only a picture's prompt tells. Those who are gone come last: an order with their number is
  // refused, and what is written back still names them.
  const others = canvas
    .referenceImagesFor(node)
    .filter(({ id }) => !feeding.some(isCalled(id)))
    .map(({ id }) => sourceOf({ id, type: "image" }));
  const counted = inSlots(node, [...feeding, ...others]).flatMap(({ pictures }) => pictures);
  return [...new Set([...counted, ...promptMarkers(written).map(({ refId }) => refId)])];
}

/** The pictures that an agent has numbered go on being meant when others come or change places. `before`: what it has read. */
export function namePictures(canvas: Canvas, node: CanvasNode, prompt: string, before?: string): string {
  const ids = picturesOn(canvas, node, before);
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
  const ids = picturesOn(canvas, node, node.prompt);
  return replaceMarkers(node.prompt, (id) => `@图${ids.indexOf(id) + 1}`);
}

/** Why a film cannot be ordered yet with these words, or with its own. */
export const whyNotYet = (canvas: Canvas, film: CanvasNode, words?: unknown): string =>
  whyAwaited(canvas.scene, {
    ...film,
    prompt: words ? namePictures(canvas, film, String(words)) : film.prompt,
  });

/**
 * A photo that lies on cards, as it is now: agents know it by the id that it has there. In older projects a copied film calls its
 * own by the same ids: one that shows different pictures is nobody's.
 */
function photoCalled({ state, scene }: Canvas, id: unknown): Reference | undefined {
  const shown = photosCalled(state.nodes, id).map((one) => ({
    ...one,
    src: shownNow(scene, one)?.src ?? one.src,
  }));
  const { viaPrompt: _, notWith: _isKept, ...photo } = shown[0] ?? {};
  return photo.src && shown.every(({ src }) => src === photo.src) ? photo : undefined;
}

/** What an agent means by an id: a card, also by a film's copy of its picture, or a photo that has none. */
export function sourceCalled(canvas: Canvas, id: unknown) {
  const photo = photoCalled(canvas, id);
  return cardBehind(canvas, { id: String(id), of: photo?.of }) ?? photo;
}

/** What a list names, in its order: what feeds the node already, and what does not yet. */
function listed(canvas: Canvas, node: CanvasNode, ids: unknown): Source[] {
  const feeding = feedingOf(canvas, node);
  // Beside what is there: whoever gives a long list back loses nothing.
  const most = feeding.length + MAX_REFERENCES;
  const given = (Array.isArray(ids) ? ids.slice(0, most) : []).map((id) => String(id ?? "").trim());
  const sources = given.flatMap((id): Source | [] => {
    const known = feeding.find(isCalled(id));
    const called = known ? undefined : sourceCalled(canvas, id);
    if (!called || called.id === node.id) return known ?? [];
    return feeding.find(isCalled(called.id)) ?? sourceOf({ type: "image", ...called });
  });
  return [...new Map(sources.map((one) => [one.id, one])).values()];
}

/** What a card was drawn from comes before all else that feeds it, also when it is made again. */
export function countFirst(canvas: Canvas, node: CanvasNode, ids: unknown[]) {
  const pictures = listed(canvas, node, ids).flatMap((one) => one.pictures);
  node.videoRefOrder = pictures.map((id) => videoRefKey({ id }));
}

/** Connects nodes into another, as far as they exist; answers those that are newly connected. */
export function attachReferenceEdges(
  canvas: Canvas,
  target: CanvasNode,
  ids: unknown,
  replace = false,
): string[] {
  const { state } = canvas;
  const sources = listed(canvas, target, ids);
  const before = replace ? [] : picturesOn(canvas, target);
  if (replace) {
    state.edges = state.edges.filter((edge) => String(edge.to) !== target.id);
    // The new ones count in the order in which they are given.
    for (const order of ORDERS) if (target[order]?.length) target[order] = [];
  }
  const isThere = ({ id, pictures }: Source) =>
    state.edges.some(({ from, to }) => String(from) === id && String(to) === target.id) ||
    target.references?.some((one) => pictures.includes(one.id) && !canvas.nodeById(one.id));
  const fresh = sources.filter((source) => !isThere(source));
  for (const [at, { id }] of fresh.entries()) {
    const photo = canvas.nodeById(id) ? undefined : photoCalled(canvas, id);
    const chance = Math.random().toString(36).slice(2, 5);
    if (photo) target.references = [...(target.references ?? []), photo];
    else state.edges.push({ id: `edge-${timeMark()}-${at + 1}-${chance}`, from: id, to: target.id });
  }
  // What the card has itself would come behind what is connected.
  if (target.references?.some(({ kind = "image" }) => kind === "image") && (replace || fresh.length > 0)) {
    const pictures = [...before, ...sources.filter(isPicture).flatMap((one) => one.pictures)];
    target.videoRefOrder = [...new Set(pictures)].map((id) => videoRefKey({ id }));
  }
  if (replace || fresh.length > 0) canvas.hooks.edgesChanged.run();
  return fresh.map(({ id }) => id);
}

const isPlanned = (node: CanvasNode): node is LongNode =>
  isLongShot(node) && node.longform.rawPrompt !== undefined;

/** Its film writes the words around a segment's photos, and writes them anew when it is ordered. */
const wordsOn = (node: CanvasNode) =>
  isPlanned(node) && !isUsersPrompt(node) ? ownText(node.longform) : (node.prompt ?? "");
const namedIn = (words: string) => promptMarkers(words).map(({ refId }) => refId);

/** What a list changes. A photo or a copy on the card that its writer has not `seen` there is not left out. */
function compared(canvas: Canvas, node: CanvasNode, ids: unknown[], seen: string[]) {
  const [had, has] = [feedingOf(canvas, node), listed(canvas, node, ids)];
  const isIn = (all: Source[]) => (source: Source) => all.some(({ id }) => id === source.id);
  const connected = [...connectedNodes(canvas.scene, node), ...ownSources(canvas.scene, node)];
  const isSeen = ({ id }: Source) => seen.includes(id) || connected.some((one) => one.id === id);
  const gone = had.filter((one) => !isIn(has)(one) && isSeen(one));
  return { had, has, gone, fresh: has.filter((one) => !isIn(had)(one)) };
}

/** Whom a film shows in a segment has a name there, which stands in its words, too. */
function shownAs(canvas: Canvas, node: CanvasNode, { id, pictures }: Source): Partial<Reference> {
  const card = canvas.nodeById(id);
  const copy = node.references.find((one) => one.of && pictures.includes(one.id));
  return isPlanned(node) ? (copy ?? { name: card?.longfilmAnchor && nameOf(card) }) : {};
}

/**
 * Why a list cannot be meant: the words still name pictures that it leaves out, or people of a film by their names, and nobody
 * comes in their place. New words keep the photos that they name, and old ones no card.
 */
export function whyIncomplete(
  canvas: Canvas,
  node: CanvasNode,
  ids: unknown[],
  seen: string[],
  prompt: unknown,
): string {
  const change = compared(canvas, node, ids, seen);
  const [gone, fresh] = [change.gone, change.fresh].map((all) => all.filter(isPicture));
  const isReworded = prompt !== undefined;
  const words = isReworded ? String(prompt) : wordsOn(node);
  const named = namedIn(words);
  const isTold = ({ name = "" }: Partial<Reference>) => findNames(words, name.split("、")).length > 0;
  const lost = gone.filter(
    (one) =>
      isTold(shownAs(canvas, node, one)) ||
      ((one.photo === undefined) === isReworded && one.pictures.some((id) => named.includes(id))),
  );
  if (lost.length === 0 || fresh.length >= gone.length) return "";
  const titles = lost.map(({ id, photo }) => `「${photo ?? canvas.nodeById(id)?.title}」（${id}）`);
  return `没有修改：提示词里还有${titles.join("、")}，reference_node_ids 里却没有。这个列表会换掉全部参考：要留的也写上；不要的从提示词里去掉，或用 canvas_graph_op 的 disconnect 断开`;
}

/** Whoever takes the place of somebody whom a film shows has their name, too. */
function underName(canvas: Canvas, node: CanvasNode, old: Source, heir: Source): Reference | undefined {
  const { name, role } = shownAs(canvas, node, old);
  const { id, src } = sourceCalled(canvas, heir.id) ?? {};
  if (!name || !id || !src) return undefined;
  return { id: ADDED + id, kind: "image", name, src, of: id, ...(role && { role }) };
}

/** Who takes whose place: the first who comes that of the first who goes. Where fewer come than go, nobody does. */
function heirsOf(canvas: Canvas, node: CanvasNode, gone: Source[], fresh: Source[]) {
  const heirs = new Map<string, string | undefined>();
  for (const old of gone) {
    const [going, coming] = [gone, fresh].map((all) => all.filter((one) => kindOf(one) === kindOf(old)));
    const heir = going.length <= coming.length ? coming[going.indexOf(old)] : undefined;
    const named = heir && underName(canvas, node, old, heir);
    if (named) node.references = [...node.references, named];
    for (const picture of old.pictures) heirs.set(picture, named?.id ?? heir?.pictures[0]);
  }
  return heirs;
}

/** Its words, and what its film knows of them, mean whoever has come. What it was made from stays. */
function nameHeirs(node: CanvasNode, heirs: ReadonlyMap<string, string | undefined>) {
  const renamed = (id: string) => heirs.get(id) ?? id;
  const retold = (text: string) => renameMarkers(renamed(text), renamed);
  node.prompt = retold(node.prompt ?? "");
  if (!isLongShot(node)) return;
  const { speaking, ...words } = node.longform;
  const told = (_: string, value: unknown) => (typeof value === "string" ? retold(value) : value);
  node.longform = { ...JSON.parse(JSON.stringify(words), told), ...(speaking && { speaking }) };
}

/** What is left on a card without these, and with what its words keep there. */
const without = (canvas: Canvas, node: CanvasNode, gone: Source[], isKept: (one: Reference) => unknown) =>
  node.references.filter(
    (one) => isKept(one) || !gone.some(({ id }) => id === (cardBehind(canvas, one) ?? one).id),
  );

/**
 * A node is fed by these from now on: what is left out is taken off, and what is new takes its place in the words. `before`: the
 * old prompt, where there is a new one. `staying`: of these the list says nothing.
 */
export function replaceSources(
  canvas: Canvas,
  node: CanvasNode,
  ids: unknown[],
  { seen, staying, before }: { seen: string[]; staying: string[]; before?: string },
): string[] {
  const { had, has, gone, fresh } = compared(canvas, node, [...ids, ...staying], seen);
  const cards = gone.filter(({ photo }) => photo === undefined);
  const isReworded = before !== undefined;
  // Models that take their pictures for the first and the last frame: when these change places, so they do in the words.
  const isTurned = ![...gone, ...fresh].some(isPicture) && videoCapsOf(node.modelId)?.imageRoleHint;
  const heirs =
    isTurned && !isReworded && !isPlanned(node)
      ? heirsOf(canvas, node, had, has)
      : // New words mean the photos that they name.
        heirsOf(canvas, node, isReworded ? cards : gone, fresh);
  nameHeirs(node, heirs);
  // Else its film would give it the lead's picture again, or never.
  const lead = [...cards, ...fresh].find(({ id }) => canvas.nodeById(id)?.longfilmAnchor);
  if (isLongShot(node) && lead) node.longform.usesAnchor = fresh.includes(lead);
  const isNamed = ({ id }: Reference) => namedIn(wordsOn(node)).includes(id);
  node.references = without(canvas, node, cards, (one) => one.viaPrompt && isNamed(one));
  const linked = attachReferenceEdges(canvas, node, ids, true);
  if (isReworded) node.prompt = namePictures(canvas, node, node.prompt ?? "", before);
  node.references = without(canvas, node, gone, isNamed);
  const left = feedingOf(canvas, node).flatMap(({ pictures }) => pictures);
  followPhotos(canvas, node, new Map([...heirs].filter(([id]) => !left.includes(id))));
  return linked;
}

/** Takes off what only lies on a card; whom its words name with an @ stays with them. */
export function takeOff(canvas: Canvas, node: CanvasNode, id: string): boolean {
  const gone = feedingOf(canvas, node).filter(isCalled(id));
  const left = without(canvas, node, gone, ({ viaPrompt }) => viaPrompt);
  if (left.length === node.references.length) return false;
  canvas.pushHistory();
  node.references = left;
  const pictures = gone.flatMap((one) => one.pictures);
  // What is missing there would pass for its user's change.
  if (!isPlanned(node)) node.prompt = pictures.reduce(stripPromptMarker, node.prompt ?? "");
  followPhotos(canvas, node, new Map(pictures.map((picture) => [picture, undefined])));
  return true;
}

/** What a film was made with stays on its card, though the words that it was ordered with do not name it. */
export function keepUnnamed(node: CanvasNode) {
  const named = promptMarkers(node.prompt).map(({ refId }) => refId);
  node.references = node.references.map(({ viaPrompt, ...one }) =>
    viaPrompt && named.includes(one.id) ? { ...one, viaPrompt } : one,
  );
}
