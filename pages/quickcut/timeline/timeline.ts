/*
 * Builds the ruler and the track rows from the shared state and wires the pointer, wheel, zoom and
 * drop events that act on them. `renderTimeline` replaces all rows and clip elements, so whatever
 * is attached to a clip's element is attached again on each run. Presses are handed to the
 * gestures, and a dropped asset to `addAsset`. A zoom changes the scale, renders everything anew
 * and then corrects the scroll position, whereas plain scrolling just has the clips' surfaces
 * painted again.
 */
import type { Track } from "../../../common/quickcut/clips";
import { clamp } from "../../../common/values";
import { ASSET_DRAG } from "../assets";
import { addAsset } from "../commands";
import { snapper } from "../edits";
import { element, make, state } from "../state";
import { clipElement, forgetClipElements, markSelected, paintClipVisuals } from "./clips";
import {
  content,
  minutes,
  scroller,
  TRACK_LABEL_W,
  timeFromClientX,
  timelinePixelWidth,
  updatePlayhead,
  xOf,
} from "./geometry";
import { beginClipDrag, beginScrub } from "./gestures";

const LABELS: Record<string, string> = { v1: "画面", a1: "音频", t1: "文字" };
/** From which zoom on; seconds between ticks, between major ticks, and between labels. */
const RULER = [
  { px: 100, step: 0.5, major: 2, label: 2 },
  { px: 64, step: 1, major: 5, label: 5 },
  { px: 32, step: 2, major: 10, label: 2 },
  { px: 0, step: 5, major: 25, label: 5 },
];

function ticks(laneWidth: number): HTMLElement[] {
  // The first row that fits wins, so the rows must fall in `px`; the last, at 0, takes every
  // smaller zoom.
  const { step, major, label } = RULER.find(({ px }) => state.px >= px)!;
  // One more than the steps, for the tick at 0: 1000 pixels at 100 a second are 10 seconds in
  // halves, so 21 ticks.
  return Array.from({ length: Math.floor(Math.ceil(laneWidth / state.px) / step) + 1 }, (_, index) => {
    const time = index * step;
    const tick = make(
      "i",
      { className: time % major ? "tick" : "tick is-major" },
      time % label ? "" : minutes(time),
    );
    tick.style.left = `${time * state.px}px`;
    return tick;
  });
}

function trackRow({ id, clips }: Track): HTMLElement {
  const lane = make("div", { className: "lane", onpointerdown: beginScrub });
  for (const clip of clips) {
    const view = lane.appendChild(clipElement(clip));
    // The gesture stops the press from bubbling, or the lane beneath would start a scrub as well.
    view.onpointerdown = (press) => beginClipDrag(press, clip, view);
  }
  lane.ondragover = (event) => {
    // During the drag the browser reveals the types but not the data, so the asset is looked up at
    // the drop. Without `preventDefault` no drop would come.
    if (!event.dataTransfer?.types.includes(ASSET_DRAG)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    lane.classList.add("is-target");
  };
  lane.ondragleave = () => lane.classList.remove("is-target");
  lane.ondrop = ({ dataTransfer, clientX }) => {
    lane.classList.remove("is-target");
    const asset = state.assets.find((one) => one.id === dataTransfer?.getData(ASSET_DRAG));
    const time = timeFromClientX(clientX);
    if (asset) addAsset(asset, id, snapper(state)(time) ?? time);
  };
  const label = make("div", { className: "track-label" }, make("b", {}, id.toUpperCase()), LABELS[id]);
  return make("div", { className: `track ${id}` }, label, lane);
}

export function renderTimeline(): void {
  const width = timelinePixelWidth(state.duration);
  content.style.width = `${width}px`;
  // The old entries go before the rows make new ones; `markSelected` walks these and so must
  // follow.
  forgetClipElements();
  element("ruler").replaceChildren(...ticks(width - TRACK_LABEL_W));
  element("tracks").replaceChildren(...state.tracks.map(trackRow));
  markSelected();
  updatePlayhead();
}

/** The time under `clientX` stays where it is. */
function zoomTo(px: number, clientX: number) {
  // Read before the scale changes. Time 10 lies at 704 with 64 pixels a second and at 1344 with
  // 128; the scroll makes up the difference.
  const time = timeFromClientX(clientX);
  state.px = clamp(Math.round(px), 16, 220);
  element<HTMLInputElement>("zoom").valueAsNumber = state.px;
  renderTimeline();
  // Set after the rendering, as the browser would cut it off at the old content width.
  scroller.scrollLeft = xOf(time) - (clientX - scroller.getBoundingClientRect().left);
}

export function wireTimeline(): void {
  content.style.setProperty("--label", `${TRACK_LABEL_W}px`);
  for (const id of ["ruler", "playhead"]) element(id).onpointerdown = beginScrub;
  const zoom = element<HTMLInputElement>("zoom");
  // The slider has no pointer position over the lanes, so the time at their visible left edge is
  // held.
  zoom.oninput = () => zoomTo(zoom.valueAsNumber, scroller.getBoundingClientRect().left + TRACK_LABEL_W);

  let paintedAt = 0;
  scroller.onscroll = () => {
    // A view's width is painted to either side.
    if (Math.abs(scroller.scrollLeft - paintedAt) < scroller.clientWidth / 4) return;
    // The next painting is due a quarter of a view from here, well before the painted margin runs
    // out.
    paintedAt = scroller.scrollLeft;
    paintClipVisuals();
  };
  const onWheel = (event: WheelEvent) => {
    const { ctrlKey, metaKey, deltaX, deltaY, clientX } = event;
    event.preventDefault();
    if (ctrlKey || metaKey) zoomTo(deltaY < 0 ? state.px * 1.15 : state.px / 1.15, clientX);
    else scroller.scrollLeft += Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY;
  };
  // A passive listener could not prevent the default, and the page would scroll or zoom along.
  scroller.addEventListener("wheel", onWheel, { passive: false });
}
