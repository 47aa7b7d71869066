// What the editor's preview and the exported film must agree on.
import { asNumber, asText, clamp, type Fields, fieldsOf } from "../values";
import {
  byStart,
  type ClipLook,
  editorClipId,
  MIN_LEN,
  type QuickCutAsset,
  type QuickCutClip,
  type Ratio,
  rawClips,
  TRACKS,
} from "./timeline";

export type Clip = QuickCutClip & ClipLook;

export interface Track {
  id: string;
  kind: string;
  clips: Clip[];
}

export const FPS = 30;
/** The short side of a chosen ratio, and the height at which a caption has its `fontSize`. */
const SHORT_SIDE = 1080;
const DEFAULT_SIZE: Ratio = { w: 1920, h: 1080 };

/** As shares of the height: a top caption's upper edge, a bottom one's lower edge. Of the font size: gap and box. */
export const CAPTION = { top: 0.12, bottom: 0.86, lineSpacing: 0.18, border: 0.35, boxOpacity: 0.38 };
export const captionSize = (fontSize: number, height: number) => (fontSize * height) / SHORT_SIDE;

export const trackFor = (kind: string) => (kind === "audio" ? "a1" : "v1");
export const assetKind = (kind: unknown): QuickCutAsset["kind"] =>
  kind === "audio" || kind === "image" ? kind : "video";
export const even = (pixels: number) => 2 * Math.round(pixels / 2);

const finite = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);

export function ratioOf(value: unknown): Ratio | null {
  const [w, h] = [finite(fieldsOf(value).w), finite(fieldsOf(value).h)];
  return w > 0 && h > 0 ? { w, h } : null;
}

/** Without a ratio the film is as large as its first picture. */
export function outputSizeOf(ratio: Ratio | null, source?: Ratio | null): Ratio {
  if (!ratio)
    return source && source.w > 1 && source.h > 1 ? { w: even(source.w), h: even(source.h) } : DEFAULT_SIZE;
  const scale = SHORT_SIDE / Math.min(ratio.w, ratio.h);
  return { w: even(ratio.w * scale), h: even(ratio.h * scale) };
}

export function normalizeClip(raw: Fields): Clip {
  const kind = raw.kind === "text" ? "text" : assetKind(raw.kind);
  const from = Math.max(0, finite(raw.in));
  const out = finite(raw.out) > from ? finite(raw.out) : from + Math.max(MIN_LEN, finite(raw.duration) || 5);
  return {
    id: asText(raw.id) || editorClipId(),
    ...(raw.nodeId ? { nodeId: asText(raw.nodeId) } : {}),
    src: asText(raw.src),
    name: (asText(raw.name) || (kind === "text" ? "文字" : "素材")).slice(0, 80),
    kind,
    start: Math.max(0, finite(raw.start)),
    in: from,
    out,
    duration: Math.max(MIN_LEN, finite(raw.duration) || out - from),
    volume: clamp(asNumber(raw.volume ?? 1), 0, 2),
    muted: !!raw.muted,
    text: asText(raw.text),
    fontSize: clamp(asNumber(raw.fontSize) || 44, 12, 160),
    color: /^#[0-9a-f]{6}$/i.test(asText(raw.color)) ? asText(raw.color) : "#ffffff",
    align: raw.align === "top" || raw.align === "center" ? raw.align : "bottom",
    bg: !!raw.bg,
  };
}

export const normalizeTracks = (tracks: unknown): Track[] =>
  TRACKS.map((track) => {
    const clips = rawClips(tracks, track.id).map(normalizeClip);
    return { ...track, clips: clips.filter((clip) => clip.kind === "text" || clip.src).sort(byStart) };
  });

export const normalizeAsset = (raw: Fields): QuickCutAsset => ({
  id: asText(raw.id) || editorClipId(),
  name: (asText(raw.name) || "素材").slice(0, 80),
  kind: assetKind(raw.kind),
  src: asText(raw.src),
  duration: Math.max(0, finite(raw.duration)),
});
