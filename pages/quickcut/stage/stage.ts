// The picture at the playhead. While a player is on its way there, a frame of the strip stands in for it.
import type { Clip } from "../../../common/quickcut/clips";
import { clipEnd } from "../../../common/quickcut/timeline";
import { activeAt } from "../edits";
import { metaOf, spriteFrame } from "../media";
import { absSrc, allClips, clipsOn, element, outputSize, state } from "../state";
import { createPool, requestVideoSeek, type Slot } from "./pool";
import { renderTexts } from "./texts";

/** Seconds of the timeline a second. */
const FAST_SCRUB_VEL = 6;
/**
 * A scrub that brings no new step for this long, in milliseconds, ends in an exact seek.
 */
const SETTLE_MS = 95;
/**
 * The `readyState` from which a video holds a picture for its current position.
 */
const HAS_FRAME = 2;
/** A step that leaves a clip behind. */
export const PAST = 0.001;

const stage = element("stage");
const still = element<HTMLImageElement>("still");
const standIn = element<HTMLCanvasElement>("standIn");
/**
 * The clip's id and not its source, since two clips cut from one file share a player. Empty while
 * no film is shown.
 */
let shownClipId = "";
let settleTimer: number | undefined;
let painted = "";

export const pictureClip = () => activeAt(clipsOn("v1"), state.playhead);
/**
 * A media element throws on a volume above 1, so a clip at 1.5 plays at 1.
 */
export const loudness = ({ muted, volume }: Clip) => (muted ? 0 : Math.min(1, volume));
export const isAtHand = ({ video }: Slot) => video.readyState >= HAS_FRAME && !video.seeking;

const pool = createPool({
  // Neighbours that are only being warmed up report here too. Their size may be of use, but the
  // stage follows the active player alone.
  onReady(slot) {
    learnSourceSize(slot.src, slot.video.videoWidth, slot.video.videoHeight);
    if (slot === pool.active()) present(slot);
  },
  // A file can end before the clip's `out` is reached. The playhead then steps past the clip, so
  // that the next tick finds what follows.
  onEnded(slot) {
    const clip = pictureClip();
    if (state.playing && slot === pool.active() && clip?.src === slot.src)
      state.playhead = clipEnd(clip) + PAST;
  },
});
export const activeSlot = pool.active;

/** The player that shows this very clip. */
export const playerOf = (clip?: Clip) => (clip?.id === shownClipId ? pool.active() : undefined);

/**
 * Fits the output into the parent less its margins: 1920 by 1080 in a parent of 996 by 672 has
 * scales 0.5 and 0.56, and the smaller gives 960 by 540.
 */
export function fitStage(): void {
  const { clientWidth, clientHeight } = stage.parentElement!;
  const { w, h } = outputSize();
  const scale = Math.min(Math.max(120, clientWidth - 36) / w, Math.max(80, clientHeight - 72) / h);
  const [width, height] = [Math.round(w * scale), Math.round(h * scale)];
  Object.assign(stage.style, { width: `${width}px`, height: `${height}px` });
  Object.assign(standIn, { width, height });
  // Giving a canvas a size wipes it, so the next frame must be drawn even if it is the same one.
  painted = "";
  renderTexts();
}

/** From whoever knows the first picture's size first. */
export function learnSourceSize(src: string, w: number, h: number): void {
  if (
    clipsOn("v1")[0]?.src !== src ||
    w <= 1 ||
    h <= 1 ||
    (state.sourceSize?.w === w && state.sourceSize.h === h)
  )
    return;
  state.sourceSize = { w, h };
  fitStage();
}

function paintScrubSprite(clip: Clip, time: number) {
  const sprite = metaOf(clip.src)?.sprite;
  const frame = sprite && spriteFrame(clip, sprite, time);
  if (!frame || painted === `${frame} ${clip.src}`) return;
  painted = `${frame} ${clip.src}`;
  const { width, height } = standIn;
  // The whole frame stays visible, with bars where the shapes differ: 160 by 90 on a canvas of 960
  // by 600 is drawn 960 by 540, with 30 above and below.
  const scale = Math.min(width / sprite.frameW, height / sprite.frameH);
  const [w, h] = [sprite.frameW * scale, sprite.frameH * scale];
  const context = standIn.getContext("2d")!;
  context.fillStyle = "#0b0b0d";
  context.fillRect(0, 0, width, height);
  context.drawImage(sprite.image, ...frame, (width - w) / 2, (height - h) / 2, w, h);
}

function present(slot: Slot) {
  const { video } = slot;
  const isBehind = (state.scrubbing && state.scrubVelocity > FAST_SCRUB_VEL) || !isAtHand(slot);
  standIn.hidden = !(isBehind && metaOf(slot.src)?.sprite);
  // `play()` on a video that has ended would start it again from its beginning.
  if (state.playing && video.paused && !video.ended && video.readyState >= HAS_FRAME)
    video.play().catch(() => undefined);
}

/** So that the cut to either shows its first frame at once. */
function prewarmNeighbors(clip: Clip) {
  const clips = clipsOn("v1");
  const [next, before] = [1, -1].map((step) => clips[clips.indexOf(clip) + step]);
  for (const neighbour of [next, before]) {
    // One player cannot wait at two places; the next clip has it.
    if (neighbour?.kind !== "video" || (neighbour === before && before.src === next?.src)) continue;
    const slot = pool.acquireVideoSlot(neighbour.src);
    const isParked = Math.abs(slot.video.currentTime - neighbour.in) <= 0.15;
    // The active player is left out: a neighbour cut from the same file shares it, and a seek
    // would move the picture being shown.
    if (slot !== pool.active() && slot.video.readyState > 0 && !slot.video.seeking && !isParked)
      requestVideoSeek(slot, neighbour.in);
  }
}

export type SyncMode = "normal" | "scrub" | "exact";

function showFilm(clip: Clip, mode: SyncMode) {
  const slot = pool.acquireVideoSlot(clip.src);
  // Must be compared before the next line overwrites the id. Two clips of one source keep the same
  // player, so only the id tells that a seek is due.
  const isSwitching = clip.id !== shownClipId;
  shownClipId = clip.id;
  pool.activate(slot);
  slot.video.volume = loudness(clip);
  // Start 10, in 2 and playhead 13 give 5 in the source, and never more than `clip.out`.
  const target = Math.min(clip.out, clip.in + state.playhead - clip.start);
  paintScrubSprite(clip, target);
  // A little drift is left alone, or the film would stutter.
  const hasDrifted = Math.abs(slot.video.currentTime - target) > (state.playing ? 0.35 : 0.06);
  if (mode !== "normal" || isSwitching || hasDrifted) requestVideoSeek(slot, target);
  present(slot);
  prewarmNeighbors(clip);
}

export function syncStage(mode: SyncMode = "normal"): void {
  const clip = pictureClip();
  // Each scrub step puts off the settling, and an exact sync makes it needless.
  if (mode !== "normal") clearTimeout(settleTimer);
  if (mode === "scrub") {
    settleTimer = window.setTimeout(() => {
      state.scrubVelocity = 0;
      syncStage("exact");
    }, SETTLE_MS);
  }
  element("emptyStage").hidden = allClips().length > 0;
  still.hidden = clip?.kind !== "image";
  if (clip?.kind === "image" && still.getAttribute("src") !== absSrc(clip.src)) still.src = absSrc(clip.src);
  if (clip?.kind === "video") showFilm(clip, mode);
  else {
    // Forgetting the id makes a return to the same clip count as a switch, which seeks again.
    shownClipId = "";
    pool.activate();
    standIn.hidden = true;
  }
  renderTexts();
}
