"use client";
// The stage: a slider for the pull. A frame renders the few paths that move; the groups are the same elements each time.
import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { Dots, IsoFigure, Line, Solid } from "../../kit/components/draw";
import { useInView, useLoop, useReadout } from "../../kit/components/live";
import { pointerShare } from "../shared/dom";
import { handOf, type Moment } from "./hand";
import { PULL_MOST } from "./rig";
import { alongGlass, at, DIAL, DIAL_TOP, FINGER_MOST, HEIGHT, WIDTH } from "./view";

const TOUR_BACK_MS = 3600;
/**
 * Change in pull for one key press, in px; pullTo stops the sum at 110 either way, which is eleven
 * presses from rest.
 */
const KEY_PULLS: Record<string, number> = { ArrowLeft: -10, ArrowDown: -10, ArrowRight: 10, ArrowUp: 10 };
const HUB = [at([...DIAL, DIAL_TOP])];

/**
 * Ready-made drawing for the parts whose shape stays fixed. Scene places these nodes as they come,
 * so a new moment changes only the transforms and paths around them.
 */
export type Groups = Record<
  | "base"
  | "rail"
  | "rider"
  | "block"
  | "frameBack"
  | "rods"
  | "carriage"
  | "nearBushes"
  | "plunger"
  | "rest"
  | "frameFront"
  | "dial"
  | "finger"
  | "arm",
  ReactNode
>;

/**
 * The order of the elements is the painting order: what comes later covers what came before. That
 * is why the carriage's transform appears on three separate groups, with glass and coils painted
 * between them. Moving a line here changes what hides what.
 */
function Scene({ groups, moment: { frame, held } }: { groups: Groups; moment: Moment }) {
  const { glass } = frame;
  return (
    <>
      {groups.base}
      {groups.rail}
      <g data-part="rider" transform={frame.rider}>
        {groups.rider}
      </g>
      <g transform={frame.probe}>{groups.block}</g>
      {groups.frameBack}
      <Line d={frame.coilsBack} className="ms-coil" />
      {groups.rods}
      <Line d={frame.coilsLeft} tone="mid" className="ms-coil" />
      <g data-part="carriage" transform={frame.carriage}>
        {groups.carriage}
      </g>
      <Line d={frame.coilsRightBack} tone="mid" className="ms-coil" />
      <g transform={frame.carriage}>{groups.plunger}</g>
      <Solid paths={glass} crease="lo" lit={held} className="ms-glass">
        <Line d={glass.rim} tone="faint" />
        <Line d={glass.shine} tone={held ? "hi" : "mid"} free />
      </Solid>
      <g transform={frame.carriage}>{groups.nearBushes}</g>
      <Line d={frame.coilsRightFront} tone="mid" className="ms-coil" />
      {groups.rest}
      {groups.frameFront}
      {groups.dial}
      <Line d={frame.needle} tone="hi" className="ms-needle" free />
      <Dots points={HUB} size={0.9} tone="hi" />
      <Line d={frame.pull} tone="hi" className="ms-pull" free />
      {frame.pull && <Dots points={[frame.grab]} size={1.1} tone="hi" />}
      <g data-part="finger" transform={frame.tip}>
        {groups.finger}
      </g>
      <g transform={frame.probe}>{groups.arm}</g>
    </>
  );
}

/**
 * Gives the x along the glass under the pointer, or null for a secondary pointer or when no share
 * is found. An x of 0 is the glass's centre and valid, so callers must compare with null rather
 * than test for truth.
 */
function placeOf(event: PointerEvent) {
  const svg = event.currentTarget.querySelector("svg");
  const share = event.isPrimary && svg && pointerShare(event.nativeEvent, svg);
  return share ? alongGlass(share[0] * WIDTH) : null;
}

export function StretchLive({ label, ...groups }: Groups & { label: string }) {
  const { anchor, say } = useReadout();
  const inView = useInView(anchor);
  // React calls handOf once per mounted component. The hand then changes in place without causing
  // a render; only setMoment in the loop brings its state to the screen.
  const [hand] = useState(handOf);
  const [moment, setMoment] = useState(hand.moment);
  /** Seconds into the tour; null while there is none. */
  const tour = useRef<number | null>(0);
  const idle = useRef<number>(undefined);

  // A hold by the pointer or the keys survives this; only the tour's own hold is dropped.
  function endTour() {
    tour.current = null;
    if (hand.holder === "tour") hand.letGo();
  }

  const kick = useLoop((dt, calm) => {
    // Runs before the tour is read, so in calm mode the tour never gets to press the glass, even
    // when the idle timer has just restarted it.
    if (calm) endTour();
    if (tour.current !== null) {
      tour.current += dt;
      hand.tour(tour.current);
    }
    // The tour must set its pull first, because advance steps the springs towards whatever pull is
    // current and then judges whether they have settled.
    const moving = hand.advance(dt, calm);
    const now = hand.moment();
    setMoment(now);
    say(now.readout);
    // An idle tour phase may have nothing moving, so a running tour keeps the loop alive by
    // itself.
    return inView && (moving || tour.current !== null);
  }, inView);

  // Without this, a timer left over from the last input would still fire after unmounting and kick
  // the loop.
  useEffect(() => () => window.clearTimeout(idle.current), []);

  /** Every input begins with it. */
  function takeOver() {
    // The tour ends first, so a handler that calls this sees a holder only if the pointer or the
    // keys have hold. Each call also replaces the pending timer, so the tour returns 3.6 seconds
    // after the last input, not the first.
    endTour();
    window.clearTimeout(idle.current);
    idle.current = window.setTimeout(() => {
      // Letting go is an input too, and starts the wait anew.
      if (hand.holder) return;
      tour.current = 0;
      kick();
    }, TOUR_BACK_MS);
    kick();
  }

  function letGo() {
    takeOver();
    hand.letGo();
  }

  function onPointerDown(event: PointerEvent) {
    const x = placeOf(event);
    if (x === null || event.button !== 0) return;
    // Ends a hold by the keys before the pointer takes over. A press further out than 62 then only
    // moves the probe, and one between 52 and 62 takes hold with some pull already in it.
    letGo();
    if (Math.abs(x) > FINGER_MOST) return hand.hover(x);
    // Capture keeps the move and up events coming here when the drag leaves the element; otherwise
    // the glass could stay held.
    event.currentTarget.setPointerCapture(event.pointerId);
    hand.take("pointer", x);
  }

  function onPointerMove(event: PointerEvent) {
    const x = placeOf(event);
    // While the keys hold the glass, a passing pointer neither moves the probe nor resets the idle
    // timer.
    if (x === null || hand.holder === "keys") return;
    takeOver();
    if (hand.holder) hand.pullTo(x - hand.grab);
    else hand.hover(x);
  }

  function onPointerEnd(event: PointerEvent) {
    if (event.isPrimary && hand.holder === "pointer") letGo();
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key } = event;
    const toggles = key === " " || key === "Enter";
    if (!toggles && key !== "Escape" && !(key in KEY_PULLS)) return;
    event.preventDefault();
    // A held-down Space would otherwise press and let go in turn. The check comes after
    // preventDefault so that repeats do not scroll the page either.
    if (toggles && event.repeat) return;
    takeOver();
    if (key === "Escape" || (toggles && hand.holder)) return hand.letGo();
    // An arrow key on a free glass takes hold at the centre first, so the first ArrowRight gives a
    // pull of 10. If the pointer already has hold, the arrow adds to its pull.
    if (!hand.holder) hand.take("keys", 0);
    if (!toggles) hand.pullTo(hand.pull + KEY_PULLS[key]);
  }

  return (
    <div
      ref={anchor}
      className="ms"
      data-held={moment.held ? "" : undefined}
      role="slider"
      tabIndex={0}
      aria-label="Pull, in pixels. Space presses the glass and lets go; the arrow keys pull."
      aria-valuemin={-PULL_MOST}
      aria-valuemax={PULL_MOST}
      aria-valuenow={Math.round(moment.pull)}
      aria-valuetext={moment.readout}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onKeyDown={onKeyDown}
      onBlur={() => hand.holder !== "tour" && letGo()}
    >
      <IsoFigure width={WIDTH} height={HEIGHT} label={label}>
        <Scene groups={groups} moment={moment} />
      </IsoFigure>
    </div>
  );
}
