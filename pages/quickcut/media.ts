// What is known of each source. It is asked for once, two at a time, and serves every asset and clip of that source.
import type { Clip } from "../../common/quickcut/clips";
import type { Sprite, ToEditor } from "../../common/quickcut/messages";
import { clipLength } from "../../common/quickcut/timeline";
import { steadyNow } from "../../common/steady-time";
import { clamp, tenths } from "../../common/values";
import { mediaEvent, readableOrigin, releaseMedia } from "../media-elements";
import { absSrc, allClips, post, state } from "./state";

/**
 * One object per source, filled in place as facts arrive. Zeros, an empty list and an empty string
 * mean that nothing is known yet.
 */
export interface Meta {
  src: string;
  kind: string;
  duration: number;
  width: number;
  height: number;
  sprite?: Sprite & { image: HTMLImageElement };
  /** Of a still. */
  image?: HTMLImageElement;
  peaks: number[];
  thumbUrl: string;
}

const IN_FLIGHT = 2;
/**
 * The whole time for a probe: the seek gets what loading the metadata has left over.
 */
const PROBE_MS = 4000;
const THUMB = { width: 112, height: 72 };

/**
 * An entry is made before its source is read, so its presence means "already asked for", not
 * "known".
 */
const mediaMeta = new Map<string, Meta>();
const queue: Meta[] = [];
/**
 * Ids of the requests under way; its size is what holds the queue back.
 */
const pending = new Set<string>();
const listeners: ((meta: Meta) => void)[] = [];
let requests = 0;

export const metaOf = (src: string) => mediaMeta.get(src);
export const onMeta = (listener: (meta: Meta) => void) => void listeners.push(listener);

/** How far a clip can be drawn out. */
export const sourceLength = (clip: Clip) =>
  Math.max(clip.duration, metaOf(clip.src)?.duration ?? 0, clip.out);

/** Where in the strip the frame of this time lies. */
export function spriteFrame(clip: Clip, sprite: Sprite, time: number): [number, number, number, number] {
  // The lower bound keeps the division sound when no length is known. With 20 frames over 10 s, a
  // time of 3.2 gives floor(6.4), frame 6; a time at the very end would give 20 and is held to 19.
  const length = Math.max(0.1, sprite.duration || clip.duration || clipLength(clip));
  const frame = clamp(Math.floor((time / length) * sprite.cols), 0, sprite.cols - 1);
  return [frame * sprite.frameW, 0, sprite.frameW, sprite.frameH];
}

/**
 * An asset's length is filled in only where it has none, and a clip's is raised to that of its
 * source but not lowered. Listeners come last, so they already find the new lengths.
 */
function applyMetaToAssetsAndClips(meta: Meta) {
  const length = tenths(meta.duration);
  for (const asset of state.assets) if (asset.src === meta.src) asset.duration ||= length;
  for (const clip of allClips())
    if (clip.src === meta.src && clip.duration < meta.duration) clip.duration = length;
  for (const listener of listeners) listener(meta);
}

/** An upright film is cut as `.thumb` cuts a picture. */
function thumbnail(picture: CanvasImageSource, width: number, height: number): string {
  const surface = Object.assign(document.createElement("canvas"), THUMB);
  // The larger scale fills the whole frame and lets the rest overhang. A film of 1080 by 1920
  // becomes 112 by about 199; it is centred across, and a fifth of the surplus height is cut from
  // the top.
  const scale = Math.max(THUMB.width / width, THUMB.height / height);
  const [w, h] = [width * scale, height * scale];
  try {
    surface
      .getContext("2d")!
      .drawImage(picture, 0, 0, width, height, (THUMB.width - w) / 2, 0.2 * (THUMB.height - h), w, h);
    // This throws when the picture comes from an origin the canvas may not read; the empty result
    // then leaves the icon in place.
    return surface.toDataURL("image/jpeg", 0.78);
  } catch {
    return "";
  }
}

/**
 * A failed picture resolves to undefined, so callers need no catch.
 */
function decoded(address: string): Promise<HTMLImageElement | undefined> {
  const image = Object.assign(new Image(), { src: address });
  return image.decode().then(
    () => image,
    () => undefined,
  );
}

/** What a player of this page can tell, when the main process could not. */
async function runFallbackProbe(meta: Meta) {
  const player = document.createElement("video");
  const end = steadyNow() + PROBE_MS;
  const src = absSrc(meta.src, `probe-${++requests}`);
  Object.assign(player, { muted: true, preload: "auto", crossOrigin: readableOrigin(meta.src), src });
  if (await mediaEvent(player, "loadedmetadata", PROBE_MS)) {
    // A stream may report an endless duration, which is not taken over.
    if (Number.isFinite(player.duration)) meta.duration = player.duration;
    if (meta.kind === "video" && player.videoWidth > 0) {
      [meta.width, meta.height] = [player.videoWidth, player.videoHeight];
      // A little way in rather than at the very start: 0.15 s for a film of 10 s, 0.05 s for one
      // of half a second.
      player.currentTime = Math.min(0.15, (meta.duration || 1) * 0.1);
      if (await mediaEvent(player, "seeked", end - steadyNow()))
        meta.thumbUrl = thumbnail(player, meta.width, meta.height);
    }
  }
  // Reached on failure and timeout too, so the player is released and the listeners hear of the
  // source in each case.
  releaseMedia(player);
  applyMetaToAssetsAndClips(meta);
}

/**
 * Frees the slot of a finished request and starts waiting ones while there is room. An id that is
 * not pending frees nothing, which is how `enqueueAnalysis` uses it merely to get the queue going.
 */
function settle(reqId: string) {
  pending.delete(reqId);
  while (pending.size < IN_FLIGHT && queue.length > 0) {
    const meta = queue.shift()!;
    const id = `an-${++requests}`;
    pending.add(id);
    // The host's answer carries this id back to `handleAnalyzedMessage`, which settles it; the
    // local probe settles it itself.
    if (state.canAnalyze) post("analyze", { reqId: id, src: meta.src, kind: meta.kind });
    else void runFallbackProbe(meta).then(() => settle(id));
  }
}

async function loadImageAsset(meta: Meta) {
  const image = await decoded(absSrc(meta.src));
  // Forgetting the entry lets a later request for the same picture try again.
  if (!image) return void mediaMeta.delete(meta.src);
  applyMetaToAssetsAndClips(
    Object.assign(meta, { image, width: image.naturalWidth, height: image.naturalHeight }),
  );
}

export function enqueueAnalysis({ src, kind }: { src: string; kind: string }, priority = false) {
  if (!src || kind === "text") return;
  const known = metaOf(src);
  if (known) {
    // Only a source still waiting can move forward; one already under way or finished stays as it
    // is.
    if (priority && queue.includes(known)) queue.unshift(...queue.splice(queue.indexOf(known), 1));
    return;
  }
  const meta: Meta = { src, kind, duration: 0, width: 0, height: 0, peaks: [], thumbUrl: "" };
  // Entered before any waiting begins, so a second clip of the same source does not ask again.
  mediaMeta.set(src, meta);
  if (kind === "image") return void loadImageAsset(meta);
  queue.splice(priority ? 0 : queue.length, 0, meta);
  settle("");
}

export async function handleAnalyzedMessage({
  reqId = "",
  src = "",
  data,
}: Partial<ToEditor["quickcut:analyzed"]>) {
  // The slot is freed first, so the next source can start while this one's strip is being decoded.
  settle(reqId);
  const meta = metaOf(src);
  if (!meta) return;
  if (!data) return runFallbackProbe(meta);
  const { duration, width, height, peaks, sprite } = data;
  Object.assign(meta, { duration, width, height, peaks });
  // If the strip cannot be decoded, length, size and peaks still count and only the pictures are
  // missing.
  const image = sprite && (await decoded(sprite.dataUrl));
  if (sprite && image) {
    meta.sprite = { ...sprite, image };
    meta.thumbUrl = thumbnail(image, sprite.frameW, sprite.frameH);
  }
  applyMetaToAssetsAndClips(meta);
}
