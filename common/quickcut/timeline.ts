/** The cut of a project: three tracks of clips. The canvas, the editor's page and the exporter follow these rules. */
import { asNumber, recordsOf } from "../values";

export interface QuickCutClip extends Partial<ClipLook> {
  id: string;
  /** The node whose film it shows; that may have another take by now. */
  nodeId?: string;
  /** Empty only for captions. */
  src: string;
  name: string;
  kind: "video" | "image" | "audio" | "text";
  /** Where the clip stands on the timeline; all times are seconds. */
  start: number;
  /** The part of the source that is shown. */
  in: number;
  out: number;
  /** The length of the whole source. */
  duration: number;
}

/** What only the editor's page sets; the canvas keeps it as it comes. */
export interface ClipLook {
  volume: number;
  muted: boolean;
  text: string;
  /** At an output height of 1080 pixels. */
  fontSize: number;
  color: string;
  align: "top" | "center" | "bottom";
  bg: boolean;
}

export interface QuickCutAsset {
  id: string;
  name: string;
  kind: "video" | "image" | "audio";
  src: string;
  /** 0 until it is known. */
  duration: number;
}

export interface Ratio {
  w: number;
  h: number;
}

export interface QuickCutTrack {
  id: string;
  kind: string;
  clips: QuickCutClip[];
}

export interface QuickCutState {
  title: string;
  tracks: QuickCutTrack[];
  exportRatio: Ratio | null;
  /** Media that were imported into the cut and stand on no node. */
  quickcutAssets: QuickCutAsset[];
  mediaSeeded: boolean;
  outputNodeId: string;
  selectedClipId: string;
  playhead: number;
  quickcutDuration?: number;
}

export interface ClipSource {
  nodeId?: string;
  src?: string;
  name?: string;
  duration?: number;
  kind?: QuickCutClip["kind"];
}

export const TRACKS = [
  { id: "v1", kind: "video" },
  { id: "a1", kind: "audio" },
  { id: "t1", kind: "text" },
];
export const TITLE = "视频剪辑";
export const MIN_LEN = 0.2;
const MIN_NEW_LENGTH = 0.4;
/** How far inside a clip it can be split. */
const SPLIT_MARGIN = 0.15;
/** Less than a frame. */
const MARGIN = 0.02;

export const clipLength = (clip: QuickCutClip) => clip.out - clip.in;
export const clipEnd = (clip: QuickCutClip) => clip.start + clipLength(clip);
export const clipsOf = <Clip>({ tracks }: { tracks: { clips: Clip[] }[] }) =>
  tracks.flatMap((track) => track.clips);
export const byStart = (a: QuickCutClip, b: QuickCutClip) => a.start - b.start;
export const editorClipId = () => `clip-${crypto.randomUUID().slice(0, 13)}`;

const defaultQuickCutState = (): QuickCutState => ({
  title: TITLE,
  tracks: TRACKS.map((track) => ({ ...track, clips: [] })),
  exportRatio: null,
  quickcutAssets: [],
  mediaSeeded: false,
  outputNodeId: "",
  selectedClipId: "",
  playhead: 0,
});

function normalClip(clip: QuickCutClip, usualLength?: number): QuickCutClip {
  const from = Math.max(0, asNumber(clip.in));
  const length = usualLength ?? Math.max(MIN_LEN, asNumber(clip.duration) || 5);
  const to = Math.max(from + MIN_LEN, asNumber(clip.out) || from + length);
  return {
    ...clip,
    in: from,
    out: to,
    start: Math.max(0, asNumber(clip.start)),
    duration: Math.max(MIN_LEN, asNumber(clip.duration) || to - from),
  };
}

/** The clips of the first track with this id, whatever the tracks may be. */
export const rawClips = (tracks: unknown, id: string) =>
  recordsOf(recordsOf(tracks).find((track) => track.id === id)?.clips);

const threeTracks = (tracks: unknown, usualLength?: number): QuickCutTrack[] =>
  TRACKS.map((track) => {
    const whole = rawClips(tracks, track.id).filter((clip) => clip.id && (clip.kind === "text" || clip.src));
    return {
      ...track,
      clips: whole.map((clip) => normalClip(clip as unknown as QuickCutClip, usualLength)).sort(byStart),
    };
  });

/** Tracks as the editor's page reports them. */
export const normalizeQuickCutTracks = (tracks: unknown) => threeTracks(tracks, 5);

/** Brings a cut into shape, in place; without one it answers a new one. */
export function ensureQuickCutTracks(given: unknown): QuickCutState {
  if (typeof given !== "object" || given === null || Array.isArray(given)) return defaultQuickCutState();
  const state = given as QuickCutState;
  state.title ||= TITLE;
  state.tracks = threeTracks(state.tracks);
  if (!Array.isArray(state.quickcutAssets)) state.quickcutAssets = [];
  if (!clipsOf(state).some((clip) => clip.id === state.selectedClipId)) state.selectedClipId = "";
  if (!(Number.isFinite(state.playhead) && state.playhead >= 0)) state.playhead = 0;
  return state;
}

/** How long the cut lasts. */
export const editorDuration = (state: QuickCutState): number =>
  Math.max(1, Math.round(Math.max(0, ...clipsOf(state).map(clipEnd)) * 10) / 10);

function makeEditorClip({ nodeId, src = "", name, duration, kind = "video" }: ClipSource) {
  if (!src && kind !== "text") return undefined;
  const usual = kind === "image" || kind === "text" ? 3 : 5;
  const length = Math.max(MIN_NEW_LENGTH, asNumber(duration) || usual);
  const clip: QuickCutClip = {
    id: editorClipId(),
    ...(nodeId && { nodeId }),
    src,
    name: (name || "素材").slice(0, 60),
    kind,
    start: 0,
    in: 0,
    out: length,
    duration: length,
  };
  return clip;
}

/** Appends clips behind all that is on a track; answers how many. */
export function editorAddClips(state: QuickCutState, trackId: string, items: ClipSource[]): number {
  const track = ensureQuickCutTracks(state).tracks.find((one) => one.id === trackId);
  if (!track) return 0;
  const clips = items.flatMap((item) => makeEditorClip(item) ?? []);
  let cursor = Math.max(0, ...track.clips.map(clipEnd));
  for (const clip of clips) {
    clip.start = cursor;
    cursor = clipEnd(clip);
  }
  track.clips = [...track.clips, ...clips].sort(byStart);
  return clips.length;
}

/**
 * Shows a node's new take in its clip. A trim stays as far as the new length allows, and a clip that ran to the end does so
 * again; what follows on its track still follows.
 */
export function retakeClip({ tracks }: QuickCutState, clip: QuickCutClip, take: ClipSource) {
  const { clips } = tracks.find((track) => track.clips.includes(clip)) ?? { clips: [] };
  const [end, ranToEnd] = [clipEnd(clip), clip.out >= clip.duration - MARGIN];
  const duration = asNumber(take.duration) || clip.duration;
  const out = ranToEnd ? duration : Math.min(clip.out, duration);
  const from = Math.min(clip.in, Math.max(0, out - MIN_LEN));
  Object.assign(clip, { src: take.src, name: take.name, kind: take.kind, duration, in: from, out });
  const shift = clipEnd(clip) - end;
  for (const later of clips) if (later !== clip && later.start >= end - MARGIN) later.start += shift;
}

const selected = (state: QuickCutState) => {
  const track = ensureQuickCutTracks(state).tracks.find((one) =>
    one.clips.some((clip) => clip.id === state.selectedClipId),
  );
  const clip = track?.clips.find((one) => one.id === state.selectedClipId);
  return track && clip ? { track, clip } : undefined;
};

/** Cuts the selected clip at the playhead; nothing without one, false where it stands too near to an end. */
export function splitSelectedClip(state: QuickCutState): boolean | undefined {
  const found = selected(state);
  if (!found) return undefined;
  const { track, clip } = found;
  const offset = state.playhead - clip.start;
  if (offset <= SPLIT_MARGIN || offset >= clipLength(clip) - SPLIT_MARGIN) return false;
  const rest = { ...clip, id: editorClipId(), in: clip.in + offset, start: state.playhead };
  clip.out = clip.in + offset;
  track.clips = [...track.clips, rest].sort(byStart);
  state.selectedClipId = rest.id;
  return true;
}

/** Takes the selected clip out; what follows it stays where it is. */
export function removeSelectedClip(state: QuickCutState): QuickCutClip | undefined {
  const found = selected(state);
  if (!found) return undefined;
  found.track.clips = found.track.clips.filter((clip) => clip !== found.clip);
  state.selectedClipId = "";
  return found.clip;
}
