"use client";
// The slider that holds the figure: pointer, keys, and the tour while nobody uses them.
import {
  type FocusEvent,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { IsoFigure } from "../../kit/components/draw";
import { asksForStillness, useReadout } from "../../kit/components/live";
import { pointerShare } from "../shared/dom";
import { apply, Blades } from "./blades";
import { keyOf, rowsOf } from "./drops";
import { fanOf } from "./fan";
import { GLIDE, motionOf } from "./motion";
import {
  HEIGHT,
  MERGE,
  MERGE_LEAST,
  MERGE_MOST,
  MERGE_STEP,
  mergeAtX,
  readoutOf,
  roundMerge,
  spokenOf,
  WIDTH,
} from "./rig";
import { Row } from "./row";

/** Milliseconds. */
const TOUR_FIRST = 1800;
/**
 * Counted from the end of the last use. TOUR_FIRST is then waited out as well, so the first glide
 * comes 4200 + 1800 = 6000 ms after the reader lets go.
 */
const TOUR_BACK = 4200;
const TOUR_TRAVEL = 1400;
const TOUR = [
  { merge: MERGE_MOST, hold: 2400 },
  { merge: MERGE_LEAST, hold: 2200 },
  { merge: MERGE, hold: 3800 },
];

interface Props {
  label: string;
  back: ReactNode;
  deck: ReactNode;
  front: ReactNode;
}

/**
 * Gives the change in px for a key, or undefined for a key that the slider leaves to the browser.
 * Shift makes an arrow step four times as large and leaves the page keys alone. Home and End yield
 * infinities, which roundMerge clamps to 0 and 48.
 */
function stepOf({ key, shiftKey }: KeyboardEvent): number | undefined {
  const step = MERGE_STEP * (shiftKey ? 4 : 1);
  const steps: Record<string, number> = {
    ArrowLeft: -step,
    ArrowDown: -step,
    ArrowRight: step,
    ArrowUp: step,
    PageDown: -8,
    PageUp: 8,
    Home: -Infinity,
    End: Infinity,
  };
  return steps[key];
}

const isMouse = (event: PointerEvent) => event.pointerType === "mouse";

export function LiquidLive({ label, back, deck, front }: Props) {
  const { anchor, say } = useReadout();
  const fan = useRef<SVGGElement>(null);
  const [merge, setMerge] = useState(MERGE);
  const [hovering, setHovering] = useState(false);
  const [focused, setFocused] = useState(false);
  const [visible, setVisible] = useState(false);
  const [idle, setIdle] = useState(true);
  const [poke, setPoke] = useState(0);
  // Made once, in the state's initializer, so one motion lasts as long as the component. On each
  // frame the blades are written straight to the DOM, past React. React drops a setMerge that
  // repeats the current value, so the rows are rebuilt only when keyOf(shown) / 4 changes.
  const [motion] = useState(() =>
    motionOf((shown) => {
      if (fan.current) apply(fan.current, fanOf(shown));
      setMerge(keyOf(shown) / 4);
    }),
  );
  const rows = useMemo(() => rowsOf(merge), [merge]);
  const value = roundMerge(merge);
  const engaged = hovering || focused;
  // The tour needs all three: the figure on screen, the wait run out, and neither hover nor focus.
  // Idle starts true, so the first tour waits only for TOUR_FIRST.
  const touring = visible && idle && !engaged;

  useEffect(() => say(readoutOf(value)), [say, value]);

  // One callback may carry several crossings, and the last entry is the current state. The cleanup
  // also cancels the pending frame, so nothing is drawn after unmounting.
  useEffect(() => {
    const observer = new IntersectionObserver((entries) =>
      setVisible(entries[entries.length - 1].isIntersecting),
    );
    if (anchor.current) observer.observe(anchor.current);
    return () => {
      observer.disconnect();
      motion.stop();
    };
  }, [anchor, motion]);

  useEffect(() => {
    if (!visible) motion.stop();
  }, [visible, motion]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every poke starts the wait anew
  useEffect(() => {
    // While engaged no timer is set, so the wait starts only once hover and focus are both gone.
    if (engaged) return setIdle(false);
    const timer = setTimeout(() => setIdle(true), TOUR_BACK);
    return () => clearTimeout(timer);
  }, [engaged, poke]);

  useEffect(() => {
    if (!touring || asksForStillness()) return;
    // Aims at one stop, then books the next after travel and hold: 1400 + 2400 = 3800 ms for the
    // first. The shared timer variable lets the cleanup clear whichever wait is pending. A glide
    // already under way runs on until something else aims.
    function visit(stop: number) {
      // Asked for in the middle of a tour, stillness would turn its glides into jumps.
      if (asksForStillness()) return;
      motion.aim(TOUR[stop].merge, GLIDE);
      timer = setTimeout(() => visit((stop + 1) % TOUR.length), TOUR_TRAVEL + TOUR[stop].hold);
    }
    let timer = setTimeout(() => visit(0), TOUR_FIRST);
    return () => clearTimeout(timer);
  }, [touring, motion]);

  // A touch changes neither hovering nor focused, so without the count the effect above would not
  // run again and idle would stay false.
  function hold() {
    setIdle(false);
    setPoke((count) => count + 1);
  }

  function steer(event: PointerEvent) {
    hold();
    const svg = event.currentTarget.querySelector("svg");
    const share = svg && pointerShare(event.nativeEvent, svg);
    // Halfway across, the share 0.5 becomes x 300, which mergeAtX maps to 24 px. Without a share
    // the goal stays as it was.
    if (share) motion.aim(mergeAtX(share[0] * WIDTH));
  }

  function onPointerDown(event: PointerEvent) {
    // The browser ends the capture when the finger lifts.
    if (isMouse(event)) setFocused(true);
    else event.currentTarget.setPointerCapture(event.pointerId);
    steer(event);
  }

  function onPointerMove(event: PointerEvent) {
    // A mouse steers without being pressed; a finger or pen steers only while its capture lasts.
    if (isMouse(event) || event.currentTarget.hasPointerCapture(event.pointerId)) steer(event);
  }

  // Only a mouse lets go by leaving. After a touch the merge stays where it was put until the tour
  // returns.
  function onPointerLeave(event: PointerEvent) {
    if (!isMouse(event)) return;
    setHovering(false);
    motion.aim(MERGE, GLIDE);
  }

  function onFocus(event: FocusEvent) {
    // A press focuses too, after it has aimed. That must not take the aim back, nor may a tap keep the tour away.
    if (!event.currentTarget.matches(":focus-visible")) return;
    setFocused(true);
    // Stops a glide at the nearest whole px to what is on screen, so that the keys count on from
    // what the reader sees.
    motion.aim(roundMerge(motion.shown));
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = stepOf(event);
    if (step === undefined) return;
    event.preventDefault();
    setFocused(true);
    hold();
    // Steps from the goal, not from the lagging shown value, so quick presses add up: three right
    // arrows from 20 aim at 23.
    motion.aim(roundMerge(motion.goal + step));
  }

  return (
    <div
      ref={anchor}
      className="ml"
      role="slider"
      tabIndex={0}
      aria-label="Merge, in pixels"
      aria-valuemin={MERGE_LEAST}
      aria-valuemax={MERGE_MOST}
      aria-valuenow={value}
      aria-valuetext={spokenOf(value)}
      onPointerEnter={(event) => isMouse(event) && setHovering(true)}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerLeave={onPointerLeave}
      onFocus={onFocus}
      onBlur={() => setFocused(false)}
      onKeyDown={onKeyDown}
    >
      <IsoFigure width={WIDTH} height={HEIGHT} label={label}>
        {back}
        {rows.map((shape) => (
          <Row key={shape.row} shape={shape} />
        ))}
        {deck}
        <Blades ref={fan} />
        {front}
      </IsoFigure>
    </div>
  );
}
