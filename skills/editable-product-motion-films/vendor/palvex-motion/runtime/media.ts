// Audio and video elements, placed in the film by `data-start`, `data-duration`, `data-offset` and `data-volume`.
import type { Track } from "./contract";

/** Playing media is only corrected when it is further off than this: each correction is heard. */
const DRIFT = 0.25;

export interface Clip extends Track {
  element: HTMLMediaElement;
  /** The author muted it. */
  silent: boolean;
}

const next = (element: HTMLMediaElement, event: string) =>
  new Promise<void>((resolve, reject) => {
    const fail = () => reject(new Error(`cannot play ${element.currentSrc.slice(0, 200)}`));
    if (element.error) return fail();
    element.addEventListener(event, () => resolve(), { once: true });
    // Capturing also hears a <source>.
    element.addEventListener(
      "error",
      () =>
        element.querySelector("source")
          ? setTimeout(() => element.networkState === element.NETWORK_NO_SOURCE && fail())
          : fail(),
      true,
    );
  });

function numberOf(element: HTMLElement, name: string, fallback: number): number {
  const text = element.dataset[name];
  if (text === undefined) return fallback;
  const value = Number(text.trim() || Number.NaN);
  if (!(value >= 0 && Number.isFinite(value)))
    throw new Error(`data-${name}="${text}" is no number of 0 or more`);
  return value;
}

/** Null for a file that does not play, when that is allowed. */
export async function loadClip(element: HTMLMediaElement, lenient: boolean): Promise<Clip | null> {
  if (!element.getAttribute("src") && !element.querySelector("source")) return null;
  const silent = element.muted;
  Object.assign(element, { autoplay: false, muted: true, preload: "auto" });
  element.load();
  try {
    await next(element, "loadeddata");
  } catch (error) {
    if (lenient) return null;
    throw error;
  }
  const offset = numberOf(element, "offset", 0);
  const volume = Math.min(1, numberOf(element, "volume", 1));
  const length = Math.min(numberOf(element, "duration", Number.POSITIVE_INFINITY), element.duration - offset);
  element.volume = volume;
  return {
    element,
    silent,
    offset,
    volume,
    length,
    src: element.currentSrc,
    start: numberOf(element, "start", 0),
  };
}

/** Shows or hides the clip; answers the place in its file, or null outside its stretch. */
function place({ element, start, length, offset }: Clip, t: number): number | null {
  const isOn = t >= start && t < start + length;
  element.style.visibility = isOn ? "" : "hidden";
  return isOn ? offset + t - start : null;
}

export function followLive(clip: Clip, t: number, playing: boolean): void {
  const { element } = clip;
  const at = place(clip, t);
  if (at === null || !playing) element.pause();
  if (at === null) return;
  const slack = element.paused ? 0.001 : DRIFT;
  if (Math.abs(element.currentTime - at) > slack) element.currentTime = at;
  // A refused start is tried again with the next frame.
  if (playing && element.paused) element.play().catch(() => {});
}

export async function showExactly(clip: Clip, t: number): Promise<void> {
  const at = place(clip, t);
  if (at === null || !(clip.element instanceof HTMLVideoElement)) return;
  const sought = next(clip.element, "seeked");
  // A hair later, so that rounding never gives the frame before.
  clip.element.currentTime = at + 0.001;
  await sought;
}
