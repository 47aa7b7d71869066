// The media that the editor is offered, and how they first come onto the timeline.
import {
  isJoinedFilm,
  partsOfFilm,
  shotsOfFilm,
  sourcesOfGroup,
} from "../../../common/planning/joined-films";
import { inReadingOrder } from "../../../common/planning/reading-order";
import { assetKind, normalizeAsset, trackFor } from "../../../common/quickcut/clips";
import {
  clipEnd,
  clipsOf,
  editorAddClips,
  MIN_LEN,
  type QuickCutAsset,
  type QuickCutState,
  retakeClip,
} from "../../../common/quickcut/timeline";
import { isVoice } from "../../../common/records/node-view";
import { cutTo, failureOf, recordsOf } from "../../../common/values";
import { dataOf } from "../../answer";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

const eachOnce = <Item extends { src?: string }>(items: Item[]) => {
  const seen = new Set<string | undefined>();
  return items.filter(({ src }) => src && !seen.has(src) && seen.add(src));
};

export function assetOfNode(canvas: Canvas, node: CanvasNode): QuickCutAsset {
  // An image node may hold a film.
  const kind = node.type === "image" && canvas.isVideoSource(node) ? "video" : assetKind(node.type);
  const duration = kind === "image" ? 0 : Number(node.durationSec) || 0;
  return { id: node.id, name: node.title || "素材", kind, src: node.src ?? "", duration };
}

export const lacksLength = ({ kind, duration }: QuickCutAsset) => kind !== "image" && !duration;

export async function learnLengths(canvas: Canvas, assets: QuickCutAsset[]): Promise<void> {
  for (const asset of assets.filter(lacksLength)) {
    asset.duration = await canvas.probeMediaDuration(asset.src);
  }
}

/** The anchor first, then in reading order. */
function canvasMediaForEditor(canvas: Canvas, anchorId?: string): QuickCutAsset[] {
  const isMedium = ({ id, type, status }: CanvasNode) =>
    status === "ready" &&
    (["image", "video", "audio"].includes(type) || (type === "link" && id === anchorId));
  const nodes = inReadingOrder(canvas.state.nodes.filter(isMedium)).sort(
    (a, b) => +(b.id === anchorId) - +(a.id === anchorId),
  );
  return eachOnce(nodes).map((node) => assetOfNode(canvas, node));
}

export function quickCutAssets(canvas: Canvas, cut: QuickCutState, anchorId?: string): QuickCutAsset[] {
  const clips = clipsOf(cut).filter(({ kind }) => kind !== "text");
  const items = recordsOf([...clips, ...cut.quickcutAssets, ...canvasMediaForEditor(canvas, anchorId)]);
  return eachOnce(items.map(normalizeAsset)).map((asset) => ({ ...asset, name: cutTo(asset.name, 60) }));
}

const isOnTimeline = (cut: QuickCutState, { src }: QuickCutAsset) =>
  clipsOf(cut).some((clip) => clip.src === src);

/** Notes for each clip which node it shows, while that can be told. */
export function nameNodes({ state }: Canvas, cut: QuickCutState) {
  for (const clip of clipsOf(cut)) {
    const nodeId = clip.nodeId ?? (clip.src && state.nodes.find(({ src }) => src === clip.src)?.id);
    if (nodeId) clip.nodeId = nodeId;
  }
}

/** A film that was made anew since it was cut. */
const clipsWithOldTake = (cut: QuickCutState, { id, src }: QuickCutAsset) =>
  clipsOf(cut).filter((clip) => clip.nodeId === id && clip.src !== src);

const isShot = ({ replicate, split, longform, plevikShot }: CanvasNode) =>
  Boolean(replicate ?? split ?? longform ?? plevikShot);

/** How somebody sounds, for those who speak in a film; nothing that it says. */
const isVoiceSample = (node: CanvasNode) => Boolean(node.longfilmVoiceAnchor ?? node.plevikVoice);

/** Whether a sound is heard in a joined film: it or its group knows it, or one of its parts was made with it. */
function isHeardIn({ nodes, edges }: Canvas["state"], film: CanvasNode, sound: CanvasNode): boolean {
  const { groupId } = film.longformMaster ?? film.plevikMaster ?? {};
  const { audioUrl, bgmUrl } = nodes.find(({ id }) => id === groupId)?.longform ?? {};
  const isOfGroup = Boolean(groupId) && sound.parentId === groupId;
  const parts = partsOfFilm(nodes, film);
  const feedsPart = edges.some(({ from, to }) => from === sound.id && parts.includes(to));
  return parts.includes(sound.id) || isOfGroup || [audioUrl, bgmUrl].includes(sound.src) || feedsPart;
}

/**
 * A film or sound, and the films of which tools have made it. What a model or a panel has made is a take of its own, and
 * so is a joined film, though it names its first part as its source.
 */
function takeOf(canvas: Canvas, node: CanvasNode | undefined, later: string[] = []): string[] {
  if (!node || later.includes(node.id) || (later.length > 0 && !canvas.isVideoSource(node))) return later;
  const isOwn = node.madeFrom || node.derivedKind || isJoinedFilm(node);
  const source = isOwn ? undefined : canvas.nodeById(node.derivedFrom);
  return takeOf(canvas, source, [...later, node.id]);
}

/**
 * The films and sounds that make up a first cut, each take once: as the last tool left it, or as it is where the editor is
 * opened. A joined film has its shots, voices and music in it already, and of several with the same shots the last one
 * counts; only who comes from one of its parts cuts those anew, without the film after which they were made.
 */
function seedsOf(canvas: Canvas, anchorId: string | undefined, outputNodeId: string): Set<string> {
  const { nodes } = canvas.state;
  const media = nodes.filter(({ id, src, status }) => id !== outputNodeId && src && status === "ready");
  const takes = new Map(media.map((node) => [node, takeOf(canvas, node)]));
  const isOf = (node: CanvasNode, ids: string[]) => takes.get(node)!.some((id) => ids.includes(id));
  const joined = media.filter(isJoinedFilm);
  const parts = joined.flatMap((film) => partsOfFilm(nodes, film));
  const anchor = media.find(({ id }) => id === anchorId);
  const group = anchor && isShot(anchor) && nodes.find(({ id }) => id === anchor.parentId);
  const isCutAnew = anchor && isOf(anchor, parts);
  const elsewhere = [
    ...(group ? sourcesOfGroup(group) : []),
    ...(isCutAnew ? joined.map(({ id }) => id) : parts),
    ...(anchor ? [anchor.id] : []),
  ];
  const all = media.filter(canvas.isVideoSource);
  const isChanged = ({ id }: CanvasNode) => all.some((film) => film.id !== id && isOf(film, [id]));
  const whole = all.filter((film) => film === anchor || !(isOf(film, elsewhere) || isChanged(film)));
  // A copy of a film is no later one.
  const versions = eachOnce(joined);
  const isJoinedAnew = ({ id, src }: CanvasNode) => {
    const shots = shotsOfFilm(nodes, id);
    const later = versions.slice(versions.findIndex((film) => film.src === src) + 1);
    const isIn = (shown: CanvasNode[]) => shots.every((shot) => shown.includes(shot));
    return shots.length > 0 && later.some((film) => isIn(shotsOfFilm(nodes, film.id)));
  };
  const films = whole.filter((film) => !isJoinedAnew(film));
  const shown = whole.flatMap((film) => takes.get(film)!);
  const heard = [...shown, ...shown.flatMap((id) => shotsOfFilm(nodes, id).map((shot) => shot.id))];
  const isHeard = (sound: CanvasNode) =>
    isOf(sound, heard) || (!isCutAnew && joined.some((film) => isHeardIn(canvas.state, film, sound)));
  const sounds = media.filter((node) => node.type === "audio" && !isVoiceSample(node) && !isHeard(node));
  return new Set([...films, ...sounds].map(({ id }) => id));
}

/** Music is longer than the films, and would go on over black. Who speaks is heard to the end. */
function endWithPicture({ nodeById }: Canvas, { tracks: [pictures, sounds] }: QuickCutState) {
  const end = Math.max(0, ...pictures.clips.map(clipEnd));
  if (end === 0) return;
  let start = 0;
  sounds.clips = sounds.clips.flatMap((clip) => {
    const room = isVoice(nodeById(clip.nodeId) ?? {}) ? Number.POSITIVE_INFINITY : end - start;
    if (room < MIN_LEN) return [];
    const heard = { ...clip, start, out: Math.min(clip.out, clip.in + room) };
    start = clipEnd(heard);
    return [heard];
  });
}

/**
 * Once, an empty timeline gets the canvas's films and sounds; opened from a joined film, it gets that alone. Later an
 * anchor's new take replaces its old one, and an anchor that is on no track is appended, but never the cut's own film.
 */
export async function seedEditorFromCanvas(
  canvas: Canvas,
  project: string,
  anchorId?: string,
): Promise<void> {
  const wanted = await canvas.workIn(project, () => {
    const cut = canvas.ensureQuickCutState();
    nameNodes(canvas, cut);
    if (clipsOf(cut).length > 0) cut.mediaSeeded = true;
    if (clipsOf(cut).length > 0 && anchorId === cut.outputNodeId) return [];
    const anchor = canvas.nodeById(anchorId);
    const isAlone = cut.mediaSeeded || (anchor && isJoinedFilm(anchor));
    const seeds = isAlone ? new Set<string>() : seedsOf(canvas, anchorId, cut.outputNodeId);
    // Shots keep their order, from whichever of them the editor is opened.
    const first = anchor && isShot(anchor) ? undefined : anchorId;
    return canvasMediaForEditor(canvas, first).filter(
      (one) =>
        (one.id === anchorId || (one.kind !== "image" && seeds.has(one.id))) && !isOnTimeline(cut, one),
    );
  });
  if (!wanted?.length) return;
  await learnLengths(canvas, wanted);
  await canvas.landIn(project, "edit", () => {
    const cut = canvas.ensureQuickCutState();
    const isFirst = clipsOf(cut).length === 0;
    cut.mediaSeeded = true;
    for (const asset of wanted.filter((one) => !isOnTimeline(cut, one))) {
      const old = clipsWithOldTake(cut, asset);
      for (const clip of old) retakeClip(cut, clip, asset);
      if (old.length === 0) editorAddClips(cut, trackFor(asset.kind), [{ ...asset, nodeId: asset.id }]);
    }
    if (isFirst) endWithPicture(canvas, cut);
  });
}

/** Into the pool alone; no node is made. Answers what came. */
export async function importLocalIntoQuickCut(canvas: Canvas, project: string): Promise<QuickCutAsset[]> {
  try {
    const media = canvas.bridge?.media;
    if (!media) throw new Error("导入本地素材需要在桌面版里使用");
    const wish = media.pickFiles({ title: "选择要导入快剪台的素材", kinds: ["video", "image", "audio"] });
    const paths = (await dataOf(wish, "打开文件选择框失败")).files.map(({ path }) => path);
    if (paths.length === 0) return [];
    const { files } = await dataOf(media.importPaths({ paths }), "导入失败");
    const assets = files
      .filter((file) => file.ok)
      .map(({ name, kind, mediaUrl: src }, index) =>
        normalizeAsset({ id: `local-${Date.now().toString(36)}-${index}`, name, kind, src }),
      );
    if (assets.length === 0) throw new Error("没有导入成功的素材");
    // The editor lays them as long as they are called here.
    await learnLengths(canvas, assets);
    await canvas.landIn(project, "edit", () => canvas.ensureQuickCutState().quickcutAssets.push(...assets));
    canvas.toast(`已导入 ${assets.length} 个素材`);
    return assets;
  } catch (error) {
    canvas.toast(failureOf(error).message || "导入失败", "alert");
    return [];
  }
}
