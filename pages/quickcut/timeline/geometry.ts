/*
 * Converts between seconds and pixels of the scrolled content, where time 0 lies just right of the
 * track labels, and writes the playhead's place and the clock from the shared state.
 */
import { element, state } from "../state";

export const TRACK_LABEL_W = 64;
/** Room behind the last clip. */
const SPARE_SECONDS = 4;

export const scroller = element("timeline");
export const content = element("timelineContent");

/** Inside the scrolled content. */
export const xOf = (time: number) => TRACK_LABEL_W + time * state.px;

export const timeFromClientX = (clientX: number) =>
  Math.max(
    0,
    (scroller.scrollLeft + clientX - scroller.getBoundingClientRect().left - TRACK_LABEL_W) / state.px,
  );

export const timelinePixelWidth = (duration: number) =>
  Math.max(scroller.clientWidth, xOf(duration + SPARE_SECONDS));

export const minutes = (time: number) =>
  `${Math.floor(time / 60)}:${String(Math.floor(time % 60)).padStart(2, "0")}`;

/**
 * Rounds to tenths before splitting, so 59.96 becomes 1:00.0 and not 0:60.0.
 */
export function fmt(time: number): string {
  const tenths = Math.round(time * 10);
  return `${minutes(tenths / 10)}.${tenths % 10}`;
}

export function updatePlayhead(): void {
  element("playhead").style.translate = `${xOf(state.playhead)}px`;
  element("time").textContent = `${fmt(state.playhead)} / ${fmt(state.duration)}`;
}
