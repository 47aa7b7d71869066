// What the canvas and the editor's page say to each other, and what the main process answers.
import { fieldsOf } from "../values";
import type { QuickCutAsset, QuickCutTrack, Ratio } from "./timeline";

export interface Timeline {
  tracks: QuickCutTrack[];
  duration: number;
  ratio: Ratio | null;
}

/** `cols` frames side by side, spread over `duration` seconds. */
export interface Sprite {
  cols: number;
  frameW: number;
  frameH: number;
  duration: number;
}

export interface Analysis {
  duration: number;
  width: number;
  height: number;
  hasAudio: boolean;
  sprite: (Sprite & { dataUrl: string }) | null;
  /** 0 to 100, evenly over the whole source. */
  peaks: number[];
  cached: boolean;
}

type Nothing = Record<string, never>;

export interface ToEditor {
  "quickcut:init": Omit<Timeline, "duration"> & {
    title: string;
    assets: QuickCutAsset[];
    canAnalyze: boolean;
  };
  "quickcut:assets": { assets: QuickCutAsset[]; silent?: boolean };
  "quickcut:analyzed": { reqId: string; src: string; ok: boolean; data: Analysis | null };
  "quickcut:export-progress": { percent: number; note: string };
  "quickcut:export-done": { ok: boolean; note: string };
}

export interface FromEditor {
  ready: Nothing;
  change: Timeline;
  close: Nothing;
  import: Nothing;
  "refresh-assets": { silent: boolean };
  analyze: { reqId: string; src: string; kind: string };
  export: { timeline: Timeline };
}

export type Handlers<Messages> = { [Type in keyof Messages]: (payload: Partial<Messages[Type]>) => unknown };

/** The other side: its window, its exact origin and its tag. */
export interface Peer {
  window: unknown;
  origin: string;
  tag: "kelvo" | "quickcut";
}

export function hear<Messages>(
  event: { source: unknown; origin: string; data: unknown },
  peer: Peer,
  handlers: Handlers<Messages>,
) {
  const { source, type, payload } = fieldsOf(event.data);
  if (event.source !== peer.window || event.origin !== peer.origin || source !== peer.tag) return;
  if (Object.hasOwn(handlers, String(type))) handlers[type as keyof Messages](fieldsOf(payload) as never);
}
