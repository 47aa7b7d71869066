// The clips' elements.
import type { Clip } from "../../../common/quickcut/clips";
import { clipLength } from "../../../common/quickcut/timeline";
import { LONGEST } from "../edits";
import { sourceLength } from "../media";
import { make, perFrame, state } from "../state";
import { scroller } from "./geometry";
import { clipWidth, paintClipVisual } from "./visuals";

/**
 * Keyed by the clip object itself, so a replaced cut needs new elements. A text clip has no
 * surface.
 */
const shown = new Map<Clip, { element: HTMLElement; badge: HTMLElement; surface?: HTMLCanvasElement }>();
/**
 * Clips that wait for the next painting; a set, so asking twice paints once.
 */
const stale = new Set<Clip>();

/**
 * Where a trim at the right must stop: pictures and captions have no source that could run out.
 */
export const outLimit = (clip: Clip) =>
  clip.kind === "image" || clip.kind === "text" ? LONGEST : sourceLength(clip);
export const lengthText = (clip: Clip) => `${clipLength(clip).toFixed(1)}s`;

const painting = perFrame(() => {
  // The view and one more width on either side are painted: scrolled to 1000 in a view of 800,
  // that is 200 to 2600. A clip forgotten meanwhile has no surface and is passed over.
  const { scrollLeft, clientWidth } = scroller;
  // All heights are read before any surface changes, so the page is laid out once.
  const jobs = [...stale].map((clip) => ({
    clip,
    ...shown.get(clip),
    height: shown.get(clip)?.element.clientHeight ?? 0,
  }));
  stale.clear();
  for (const { clip, surface, height } of jobs) {
    if (surface)
      paintClipVisual(surface, clip, [scrollLeft - clientWidth, scrollLeft + 2 * clientWidth], height);
  }
});

/** Of one source, or all. */
export function paintClipVisuals(src?: string): void {
  for (const clip of shown.keys()) if (src === undefined || clip.src === src) stale.add(clip);
  painting.ask();
}

/** Brings a clip's element up to date. */
export function placeClip(clip: Clip): void {
  // Relies on the entry made by `clipElement`; for a clip without one this throws.
  const { element, badge } = shown.get(clip)!;
  Object.assign(element.style, { left: `${clip.start * state.px}px`, width: `${clipWidth(clip)}px` });
  element.title = `${clip.name} · ${lengthText(clip)}`;
  badge.textContent = clip.kind === "text" ? clip.text.slice(0, 40) || "文字" : element.title;
  stale.add(clip);
  painting.ask();
}

export function markSelected(): void {
  for (const [clip, { element }] of shown)
    element.classList.toggle("is-selected", clip.id === state.selectedId);
}

export const forgetClipElements = () => shown.clear();

export function clipElement(clip: Clip): HTMLElement {
  // Stays without width until `paintClipVisual` knows how much of it lies near the view.
  const surface = clip.kind === "text" ? undefined : make("canvas", { width: 0 });
  const badge = make("span", { className: "clip-badge" });
  const handles = ["left", "right"].map((side) => make("i", { className: `handle ${side}` }));
  const element = make("div", { className: `clip is-${clip.kind}` }, surface ?? "", badge, ...handles);
  element.dataset.clipId = clip.id;
  // The entry must exist before `placeClip` looks it up. The height is read a frame later, when
  // the caller has put the element on the page.
  shown.set(clip, { element, badge, surface });
  placeClip(clip);
  return element;
}
