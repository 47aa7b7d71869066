import { videoCapsOf } from "./catalogue-rules";
import { connectedNodes } from "./inputs";
import type { GenerationRecord, MediaKind, ReferenceRecord, Scene } from "./types";

/*
 * Which media a node hands to its model, and in which order. Models read reference images as numbered subjects, so
 * these lists are the one source of numbering for chips, prompt labels, the order panel and the requests.
 */

export const videoRefKey = (reference: Pick<ReferenceRecord, "id" | "kind">) =>
  `${reference.kind || "image"}:${reference.id}`;

export const videoRefLimit = (node: GenerationRecord): number => videoCapsOf(node.modelId)?.maxRefImages ?? 9;
export const videoAudioLimit = (node: GenerationRecord): number =>
  videoCapsOf(node.modelId)?.maxRefAudios ?? 0;
export const videoVideoLimit = (node: GenerationRecord): number =>
  videoCapsOf(node.modelId)?.maxRefVideos ?? 0;

/** The subject's name and what it puts in front of its members' names. */
function subjectName(node: GenerationRecord) {
  const name = String(node.title ?? "").trim();
  return { name: name || "主体", prefix: !name || name === "主体" ? "" : `${name} · ` };
}

/** A picture that failed to be drawn anew is still there. */
export const showsPicture = ({ src, status }: GenerationRecord) =>
  Boolean(src) && (status === "ready" || status === "error");

/** What stands behind a reference as it is now; nothing when it is there no more. */
export function shownNow(
  scene: Scene,
  reference: Partial<ReferenceRecord>,
): Partial<ReferenceRecord> | undefined {
  const { id = "", of = id, subjectId, kind = "image" } = reference;
  const members = (subjectId && (scene.nodeById(subjectId)?.members as ReferenceRecord[] | undefined)) || [];
  // Whoever has lost that picture shows themselves by another.
  const member = members.find((one) => one.id === of) ?? members[0];
  if (member) return member;
  const node = scene.nodeById(of);
  return node?.src && node.type === kind ? node : undefined;
}

/**
 * The node's own references. One to a node of the canvas stands for what that node shows now; the address beside it is
 * for what is there no more. A shot of the re-creation workbench is sent what it was reviewed with.
 */
export function ownReferences(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const references = node.references ?? [];
  if (node.plevikShot) return references;
  return references.map((reference) => {
    const { src, poster, durationSec } = shownNow(scene, reference) ?? {};
    if (!src) return reference;
    const known = src === reference.src ? reference : undefined;
    return {
      ...reference,
      src,
      poster: poster || known?.poster,
      durationSec: durationSec || known?.durationSec,
    };
  });
}

/** Begins the id of a picture that was added on a card from a file: no node stands for it. */
export const ADDED = "reference-";
export const isAddedPicture = ({ id, kind = "image" }: Partial<Pick<ReferenceRecord, "id" | "kind">>) =>
  // Those of old projects may have no id.
  kind === "image" && id !== undefined && id.startsWith(ADDED);

/** One that was added there, or that its film has copied. Whatever else a card holds may be gone from the canvas. */
export const isOwnPhoto = (one: Pick<ReferenceRecord, "id" | "kind" | "of">) =>
  isAddedPicture(one) || (one.of !== undefined && (one.kind ?? "image") === "image");

/** On all cards that have it. */
export const photosCalled = <Own extends ReferenceRecord>(
  nodes: readonly { references?: Own[] }[],
  id: unknown,
): Own[] =>
  nodes.flatMap(({ references = [] }) => references.filter((one) => one.id === id && isOwnPhoto(one)));

/** The nodes of the canvas among the node's own references: they feed it like those that are connected. */
export const ownSources = (scene: Scene, node: GenerationRecord): GenerationRecord[] =>
  (node.plevikShot ? [] : (node.references ?? [])).flatMap(({ id, kind }) => {
    const source = scene.nodeById(id);
    return source?.type === (kind || "image") ? source : [];
  });

/** Wired pictures; a subject hands over all its members. */
export function connectedImageReferences(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const taken = new Set<string>();
  const references: ReferenceRecord[] = [];
  const take = (reference: ReferenceRecord) => {
    if (!reference.src || taken.has(reference.src)) return;
    taken.add(reference.src);
    references.push({ ...reference, kind: "image", origin: "edge" });
  };
  for (const source of connectedNodes(scene, node)) {
    if (source.type === "subject") {
      const subject = scene.ensureSubjectNode(source);
      const { name, prefix } = subjectName(subject);
      for (const member of (subject.members ?? []) as ReferenceRecord[]) {
        const { id, src } = member;
        take({
          id,
          name: `${prefix}${member.name ?? ""}`,
          src,
          subjectId: String(subject.id),
          subjectName: name,
        });
      }
    } else if (source.type === "image" && showsPicture(source)) {
      take({ id: String(source.id), name: source.title ?? "", src: source.src ?? "" });
    }
  }
  return references;
}

const wired = (scene: Scene, node: GenerationRecord, kind: MediaKind) =>
  connectedNodes(scene, node).filter((source) => source.type === kind && source.src);

export const connectedAudioReferences = (scene: Scene, node: GenerationRecord): ReferenceRecord[] =>
  wired(scene, node, "audio").map((source) => ({
    id: String(source.id),
    name: source.title ?? "",
    src: source.src ?? "",
    kind: "audio",
    origin: "edge",
  }));

const connectedVideoReferences = (scene: Scene, node: GenerationRecord): ReferenceRecord[] =>
  wired(scene, node, "video").map((source) => ({
    id: String(source.id),
    name: source.title ?? "",
    src: scene.normalizeKelvoMediaUrl(source.src ?? ""),
    poster: source.poster ? scene.normalizeKelvoMediaUrl(source.poster) : "",
    kind: "video",
    durationSec: Number(source.durationSec) || 0,
    origin: "edge",
  }));

/** Whether it is sent. */
export const goesAlong = ({ notWith }: ReferenceRecord) => !notWith;

export const manualReferences = (scene: Scene, node: GenerationRecord, kind: MediaKind): ReferenceRecord[] =>
  ownReferences(scene, node).filter(
    (reference) => (reference.kind || "image") === kind && reference.src && goesAlong(reference),
  );

/** Two references with one address are one; the first stays, so that a wired copy beats one added by hand. */
function onceBySource(references: ReferenceRecord[]): ReferenceRecord[] {
  const taken = new Set<string>();
  return references.filter(({ src }) => !taken.has(src) && taken.add(src));
}

/** What is wired in is not sent again as it was when it was added by hand; it may have been drawn anew since. */
const withManual = (wired: ReferenceRecord[], manual: ReferenceRecord[]) =>
  onceBySource([...wired, ...manual.filter(({ id }) => !wired.some((one) => one.id === id))]);

/** Puts items into slot order; those that the order does not name follow as they stood. */
export function orderBySlot<Item extends Pick<ReferenceRecord, "id" | "kind">>(
  order: readonly string[] | undefined,
  items: Item[],
): Item[] {
  if (!order?.length) return items;
  const ranks = new Map(order.map((key, rank) => [key, rank]));
  const rankOf = (item: Item) => ranks.get(videoRefKey(item)) ?? order.length;
  return [...items].sort((a, b) => rankOf(a) - rankOf(b));
}

/** The image slots, of image nodes too. A shot of the re-creation workbench uses only what it stores itself. */
export function videoImageReferences(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const manual = manualReferences(scene, node, "image");
  if (node.plevikShot) return manual;
  return orderBySlot(node.videoRefOrder, withManual(connectedImageReferences(scene, node), manual));
}

export function videoAudioReferences(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const manual = manualReferences(scene, node, "audio");
  if (node.plevikShot) return manual;
  return orderBySlot(node.videoAudioOrder, withManual(connectedAudioReferences(scene, node), manual));
}

/** All reference videos, whether the model takes them or not. */
export function offeredVideos(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const manual = manualReferences(scene, node, "video").map((reference) => ({
    ...reference,
    durationSec: Number(reference.durationSec) || 0,
  }));
  if (node.plevikShot) return manual;
  const videos = withManual(connectedVideoReferences(scene, node), manual);
  return orderBySlot(node.videoVideoOrder, videos);
}

/** Cut to what the model takes: a slot for a video that is never sent would be a lie. */
export function videoVideoReferences(scene: Scene, node: GenerationRecord): ReferenceRecord[] {
  const videos = offeredVideos(scene, node);
  return node.plevikShot ? videos : videos.slice(0, videoVideoLimit(node));
}

/** The images sent with a generation. */
export const referenceImagesFor = videoImageReferences;

/** The audios sent with a video, or the recordings that a speech node works with. */
export const referenceAudiosFor = (scene: Scene, node: GenerationRecord): ReferenceRecord[] =>
  node.type === "audio"
    ? withManual(connectedAudioReferences(scene, node), manualReferences(scene, node, "audio"))
    : videoAudioReferences(scene, node);

const SLOTS = {
  image: { list: videoImageReferences, order: "videoRefOrder" },
  audio: { list: videoAudioReferences, order: "videoAudioOrder" },
  video: { list: offeredVideos, order: "videoVideoOrder" },
} as const;

/** Moves a reference within its kind; false when there is no such place. */
export function moveVideoSlot(
  scene: Scene,
  node: GenerationRecord,
  kind: string,
  key: string,
  delta: number,
): boolean {
  const { list, order } = SLOTS[kind === "audio" || kind === "video" ? kind : "image"];
  const keys = list(scene, node).map(videoRefKey);
  const from = keys.indexOf(key);
  const to = from + delta;
  if (from < 0 || to < 0 || to >= keys.length) return false;
  keys.splice(to, 0, ...keys.splice(from, 1));
  node[order] = keys;
  return true;
}
