// Moving and trimming a clip, and dragging the playhead.
import type { Clip } from "../../../common/quickcut/clips";
import { clipEnd } from "../../../common/quickcut/timeline";
import { clamp } from "../../../common/values";
import { dragged, putOnTop, snapper } from "../edits";
import { renderInspector } from "../inspector";
import { pause } from "../stage/playback";
import { syncStage } from "../stage/stage";
import { allClips, element, perFrame, state, trackOf } from "../state";
import { afterModelChange, captureUndoSnapshot, pushUndo } from "../views";
import { lengthText, markSelected, outLimit, placeClip } from "./clips";
import {
  content,
  fmt,
  scroller,
  TRACK_LABEL_W,
  timeFromClientX,
  timelinePixelWidth,
  updatePlayhead,
  xOf,
} from "./geometry";

/** Follows the pointer from a press until it is let go. */
function follow(press: PointerEvent, move: (event: PointerEvent) => void, end: () => void) {
  press.preventDefault();
  press.stopPropagation();
  // A press that is consumed would leave the keys with a field, or with the window around this page.
  scroller.focus({ preventScroll: true });
  // Sends the pointer's events to the content even when it leaves the page's window; from there
  // they bubble up to the listeners below.
  content.setPointerCapture(press.pointerId);
  const listening = new AbortController();
  const { signal } = listening;
  const finish = () => {
    // Takes off all three listeners at once, before `end` runs, so a gesture ends no more than
    // once.
    listening.abort();
    end();
  };
  addEventListener("pointermove", move, { signal });
  for (const type of ["pointerup", "pointercancel"]) addEventListener(type, finish, { signal });
}

function showAt(id: string, x: number | undefined) {
  element(id).hidden = x === undefined;
  element(id).style.translate = `${x ?? 0}px`;
}

export function beginClipDrag(press: PointerEvent, clip: Clip, view: HTMLElement): void {
  if (press.button !== 0) return;
  const { classList } = press.target as Element;
  const mode = classList.contains("left") ? "left" : classList.contains("right") ? "right" : "move";
  // The times as they were at the press. Each move is reckoned from them and not from the last
  // move, so steps do not add up: 128 pixels at 64 a second are 2 seconds.
  const pressed = { ...clip };
  const limit = outLimit(clip);
  const applySnap = snapper(state, clip);
  let width = timelinePixelWidth(state.duration);
  let snapshot: ReturnType<typeof captureUndoSnapshot> | undefined;

  // Below 2 pixels the press is still a click: nothing changes and no undo step arises.
  function move({ clientX }: PointerEvent) {
    // A key or the agent may have replaced the cut meanwhile.
    if ((!snapshot && Math.abs(clientX - press.clientX) < 2) || !view.isConnected) return;
    // Taken once, before the clip is first changed in place below.
    snapshot ??= captureUndoSnapshot();
    const { guide, ...times } = dragged(
      pressed,
      mode,
      (clientX - press.clientX) / state.px,
      limit,
      applySnap,
    );
    Object.assign(clip, times);
    view.classList.add("is-dragging");
    // The element's `left` still tells the start at the press, so a move only shifts it. A trim
    // changes the width and places it anew.
    if (mode === "move") view.style.translate = `${(clip.start - pressed.start) * state.px}px`;
    else placeClip(clip);
    // The content grows with a clip pulled past its end, and does not shrink again during the
    // drag.
    if (xOf(clipEnd(clip)) > width) {
      width = timelinePixelWidth(clipEnd(clip));
      content.style.width = `${width}px`;
    }
    const told = { move: fmt(clip.start), left: `入 ${fmt(clip.in)}`, right: `出 ${fmt(clip.out)}` }[mode];
    element("dragBadge").textContent = `${told} · ${lengthText(clip)}`;
    const x = xOf(mode === "right" ? clipEnd(clip) : clip.start) - 20;
    showAt("dragBadge", Math.max(TRACK_LABEL_W, Math.min(x, width - 96)));
    showAt("snapGuide", guide === undefined ? undefined : xOf(guide));
  }

  follow(press, move, () => {
    for (const id of ["dragBadge", "snapGuide"]) showAt(id, undefined);
    // Without a snapshot nothing was moved, and a clip no longer in the cut must not be written
    // back as an edit.
    if (!snapshot || !allClips().includes(clip)) return;
    pushUndo(snapshot);
    if (clip.start !== pressed.start) putOnTop(trackOf(clip), clip);
    afterModelChange();
  });
  state.selectedId = clip.id;
  markSelected();
  renderInspector();
}

export function beginScrub(press: PointerEvent): void {
  if (press.button !== 0) return;
  // Otherwise the playing loop and the pointer would both move the playhead.
  pause();
  let { clientX } = press;
  let last = { time: clamp(timeFromClientX(clientX), 0, state.duration), at: performance.now() };

  function apply() {
    const now = { time: clamp(timeFromClientX(clientX), 0, state.duration), at: performance.now() };
    // The floor of 8 ms keeps two steps in quick succession from giving a huge speed.
    const speed = Math.abs(now.time - last.time) / Math.max(0.008, (now.at - last.at) / 1000);
    last = now;
    // Smoothed, so one jerk does not count fully: from rest, two steps at speed 10 give 6 and then
    // 8.4.
    state.scrubVelocity = 0.4 * state.scrubVelocity + 0.6 * speed;
    state.playhead = now.time;
    updatePlayhead();
    syncStage("scrub");
  }

  const stepping = perFrame(() => {
    const { left, right } = scroller.getBoundingClientRect();
    // How far the pointer is past the margins, negative on the left; 20 pixels beyond scrolls by 7
    // a frame, and 18 is the most.
    const beyond = clientX - clamp(clientX, left + TRACK_LABEL_W + 30, right - 34);
    const before = scroller.scrollLeft;
    if (beyond) scroller.scrollLeft += clamp(beyond * 0.35, -18, 18);
    apply();
    // Goes on while the pointer rests at the edge, and stops once the scroller can move no
    // further.
    if (scroller.scrollLeft !== before) stepping.ask();
  });

  function setScrubbing(isOn: boolean) {
    Object.assign(state, { scrubbing: isOn, scrubVelocity: 0 });
    content.classList.toggle("is-scrubbing", isOn);
  }

  function move(event: PointerEvent) {
    clientX = event.clientX;
    stepping.ask();
  }

  follow(press, move, () => {
    // The waiting step is dropped and its work done now, so the playhead ends at the last pointer
    // position. Scrubbing is switched off before the exact sync, which also cancels the settling
    // that `apply` has just started.
    stepping.cancel();
    apply();
    setScrubbing(false);
    syncStage("exact");
  });
  setScrubbing(true);
  apply();
}
