// The page's own copy of the cut. It reports each edit to the canvas, which stores it.
import { servedAddress } from "../../common/addresses";
import { type Clip, normalizeTracks, outputSizeOf } from "../../common/quickcut/clips";
import type { FromEditor, Peer, Timeline } from "../../common/quickcut/messages";
import { clipsOf, type QuickCutAsset, type Ratio, TITLE } from "../../common/quickcut/timeline";

export const state = {
  title: TITLE,
  ratio: null as Ratio | null,
  canAnalyze: false,
  /** Of the first picture; it shapes the stage while no ratio is chosen. */
  sourceSize: null as Ratio | null,
  tracks: normalizeTracks([]),
  assets: [] as QuickCutAsset[],
  selectedId: "",
  playhead: 0,
  duration: 0,
  /** Until the canvas has sent the cut, there is nothing to edit and nothing to report. */
  ready: false,
  /** Pixels a second. */
  px: 64,
  snapEnabled: true,
  rippleEnabled: false,
  exporting: false,
  playing: false,
  scrubbing: false,
  /** Seconds of the timeline a second. */
  scrubVelocity: 0,
};

export const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;

export const allClips = () => clipsOf(state);
export const clipsOn = (trackId: string) => state.tracks.find(({ id }) => id === trackId)!.clips;
export const trackOf = (clip: Clip) => state.tracks.find(({ clips }) => clips.includes(clip))!;
export const selected = (): Clip | undefined => allClips().find(({ id }) => id === state.selectedId);
export const outputSize = () => outputSizeOf(state.ratio, state.sourceSize);
export const serialize = (): Timeline => ({
  tracks: state.tracks,
  duration: state.duration,
  ratio: state.ratio,
});

/** The browser keeps six connections to an origin and a large file holds one, so each `player` has an origin of its own. */
export const absSrc = (src: string, player?: string) =>
  servedAddress(player ? src.replace(/^(kelvo-media:\/\/)[^/]*/, `$1${player}`) : src, location.port);

export const HOST: Peer = {
  window: window.parent,
  origin: `http://main.kelvo.localhost${location.port && `:${location.port}`}`,
  tag: "kelvo",
};

/** False when no window holds this page. */
export function post<Type extends keyof FromEditor>(type: Type, payload: FromEditor[Type]): boolean {
  if (window.parent === window) return false;
  window.parent.postMessage({ source: "quickcut", type, payload }, HOST.origin);
  return true;
}

export const emitChange = () => state.ready && post("change", serialize());

const TOAST_MS = 2800;
let toastTimer: number | undefined;

export function toast(text: string): void {
  const region = element("toast");
  region.replaceChildren(
    Object.assign(document.createElement("div"), { className: "toast", textContent: text }),
  );
  clearTimeout(toastTimer);
  toastTimer = window.setTimeout(() => region.replaceChildren(), TOAST_MS);
}

export const KIND_WORDS = { video: "视频", audio: "音频", image: "图片", text: "文字" };

/** An element whose content is only ever text. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  fields: Partial<HTMLElementTagNameMap[Tag]>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  Object.assign(made, fields);
  made.append(...content);
  return made;
}

/** Does the work once in the next frame, however often it is asked until then. */
export function perFrame(work: () => void) {
  let handle = 0;
  const cancel = () => {
    cancelAnimationFrame(handle);
    handle = 0;
  };
  const ask = () => {
    handle ||= requestAnimationFrame(() => {
      handle = 0;
      work();
    });
  };
  return { ask, cancel };
}
