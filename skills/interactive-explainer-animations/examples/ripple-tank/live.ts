/*
 * Runs the figure in the page. Input or an idle tour sets target; tick moves frequency and spacing
 * toward it, derives state from them, records that in the history and then draws. draw poses the
 * SVG parts and paints either the WebGL layers or, where drawGl is null, the nodal lines and
 * crests as SVG paths. With calm motion the values jump to their targets and frames are drawn only
 * on a change.
 */
import { settle } from "../../kit/gl";
import { iso } from "../../kit/iso-kit";
import { find, onKeys, partOf, pointerShare, setAttribute, setText } from "../shared/dom";
import { figureLoop, isCalm, onCalmChange } from "../shared/loop";
import { clamp, mix, smooth } from "../shared/numbers";
import type { Data } from "./data";
import { waveHistory } from "./history";
import { layersOn } from "./layers";
import { patternOf, readoutOf, stateOf, wordsOf } from "./model";
import { poseOf } from "./moving";

declare const __DATA__: Data;
const DATA = __DATA__;
const { range, start, optics } = DATA;

const TAU = 2 * Math.PI;
/** Milliseconds without input before the new state is spoken. */
const SPEECH_DELAY = 700;

const stage = find(".rt-stage");
const said = find(".rt-said", stage);
const readout = find(".rt [data-readout]");

/**
 * x is the value shown now and v its speed; settle changes both in place.
 */
const frequency = { x: start.frequency, v: 0 };
const spacing = { x: start.spacing, v: 0 };
let target = start;
/**
 * The clock starts below zero, so the first tour waits 1.4 seconds before it moves the target.
 */
let tour = { clock: -1.4, from: start };
let state = stateOf(start.frequency, start.spacing, optics);
let phase = DATA.phase;
const lamp = { level: 0, clock: 0 };
let dirty = true;
let patternKey = "";
let speech: number | undefined;

const history = waveHistory(state, DATA.histDt);
let drawGl = layersOn(stage, DATA, history);

const shown = () => ({ frequency: frequency.x, spacing: spacing.x });
/** What input goes on from: the tour's own targets run far ahead of what the reader sees. */
const current = () => (loop.touring ? shown() : target);

function drawPattern() {
  // Changes too small for these decimals do not rebuild the paths. The phase is not in the key
  // because the pattern is drawn at the fixed DATA.phase.
  const key = `${state.frequency.toFixed(2)}|${state.spacing.toFixed(1)}`;
  if (key === patternKey) return;
  patternKey = key;
  const paths = patternOf(state, DATA.pattern, (point) => iso(point, DATA.P), DATA.phase);
  for (const [part, d] of Object.entries(paths)) setAttribute(partOf(part, stage), "d", d);
}

function draw(step: number) {
  for (const [attribute, parts] of Object.entries(poseOf(DATA, state, phase))) {
    for (const [part, value] of Object.entries(parts)) setAttribute(partOf(part, stage), attribute, value);
  }
  const level = lamp.level.toFixed(3);
  if (stage.style.getPropertyValue("--rt-lamp") !== level) stage.style.setProperty("--rt-lamp", level);
  if (drawGl) drawGl(state, phase, lamp.level, step);
  else drawPattern();
  setText(readout, readoutOf(state));
}

/**
 * At t = 0 the weight is 0 and the tour stands where it started, so nothing jumps; by 2.4 seconds
 * it follows the sines fully. They swing over 17 ± 8.5 = 8.5 to 25.5 hertz and 50 ± 25 = 25 to 75
 * millimetres, inside both ranges.
 */
function tourAt(t: number) {
  const weight = smooth(0, 2.4, t);
  return {
    frequency: mix(tour.from.frequency, 17 + 8.5 * Math.sin((TAU * t) / 28 - 0.3), weight),
    spacing: mix(tour.from.spacing, 50 + 25 * Math.sin((TAU * t) / 16 + 0.2), weight),
  };
}

function tick(dt: number) {
  const calm = isCalm();
  if (loop.touring && !calm) {
    tour.clock += dt;
    if (tour.clock >= 0) target = tourAt(tour.clock);
  }
  settle(frequency, target.frequency, dt, 0.625, calm);
  settle(spacing, target.spacing, dt, 0.4, calm);
  if (drawGl) {
    lamp.clock += dt;
    lamp.level = calm ? 1 : smooth(0.15, 1.05, lamp.clock);
  }
  // The parts move at the strobe's beat and not at the dippers' frequency: at 0.75 hertz a cycle
  // takes about 1.33 seconds. The remainder keeps the phase below one turn.
  if (!calm) phase = (phase + dt * TAU * DATA.beat) % TAU;
  // The state keeps the exact values it was made from, so the search for the wavenumber is
  // repeated only when one of them moves or something has set dirty.
  const changed = dirty || frequency.x !== state.frequency || spacing.x !== state.spacing;
  if (changed) state = stateOf(frequency.x, spacing.x, optics);
  // This comes after the new state and before draw, because drawing packs the history and slot 0
  // has to be the state on show.
  history.remember(state, dt, calm);
  if (changed || !calm) draw(calm ? 0 : dt);
  dirty = false;
  // With motion the strobe never rests; without it everything has just jumped to its end.
  return !calm;
}

const loop = figureLoop({
  stage,
  tick,
  idle: 3600,
  onTakeOver() {
    // The speed gained on the tour is dropped, so it does not carry into the reader's own setting.
    frequency.v = spacing.v = 0;
  },
  onResume() {
    // The next tick brings the clock to zero or above, so the tour sets off at once from the
    // values on show.
    tour = { clock: -0.001, from: shown() };
  },
});

function steer(hertz: number, millimetres: number) {
  target = {
    frequency: clamp(hertz, range.frequency[0], range.frequency[1]),
    spacing: clamp(millimetres, range.spacing[0], range.spacing[1]),
  };
  dirty = true;
  loop.takeOver();
  window.clearTimeout(speech);
  // Each new input cancels the waiting message, so a held key or a drag is spoken once, at its
  // end. It speaks the target, which the moving values may not have reached yet.
  speech = window.setTimeout(
    () => setText(said, wordsOf(stateOf(target.frequency, target.spacing, optics))),
    SPEECH_DELAY,
  );
}

function point(event: PointerEvent) {
  const share = pointerShare(event, stage);
  // Up and down, a finger scrolls the page.
  const swiping = event.pointerType === "touch" && event.type === "pointermove";
  // A mouse steers by hovering, with no button held; a finger's moves count only while it is down.
  if (!share || (swiping && !event.buttons)) return;
  // The margins put the ends of the ranges inside the stage: a share of 0.12 gives 8 hertz, 0.5
  // gives 18 and 0.88 gives 28. Down the stage, 0.16 gives 80 millimetres and 0.82 gives 20.
  // Beyond that, steer clamps.
  const across = mix(range.frequency[0], range.frequency[1], (share[0] - 0.12) / 0.76);
  const down = mix(range.spacing[1], range.spacing[0], (share[1] - 0.16) / 0.66);
  steer(across, swiping ? current().spacing : down);
}
stage.addEventListener("pointerdown", point);
stage.addEventListener("pointermove", point);

/** Steps of frequency and of spacing. */
const STEPS = new Map([
  ["ArrowRight", [1, 0]],
  ["ArrowLeft", [-1, 0]],
  ["ArrowUp", [0, 1]],
  ["ArrowDown", [0, -1]],
  ["Home", [-Infinity, 0]],
  ["End", [Infinity, 0]],
]);

onKeys(stage, (key, { shiftKey }) => {
  const steps = STEPS.get(key);
  if (!steps) return false;
  const from = current();
  // From 16 hertz the right arrow gives 16.5, or 18 with shift. Home and End add an infinite step,
  // which the clamp in steer turns into the end of the range; their spacing step stays 0.
  steer(from.frequency + steps[0] * (shiftKey ? 2 : 0.5), from.spacing + steps[1] * (shiftKey ? 10 : 2));
  return true;
});

function refresh() {
  dirty = true;
  loop.run();
}
addEventListener("resize", refresh);
// Without its layers the figure goes on as where there never were any. The event does not bubble.
stage.addEventListener(
  "webglcontextlost",
  () => {
    // With drawGl null, draw turns to the SVG pattern and tick stops raising the lamp, so the
    // level set to 0 here stays.
    drawGl = null;
    lamp.level = 0;
    stage.removeAttribute("data-gl");
    refresh();
  },
  true,
);
onCalmChange(() => {
  // Calm ends the tour, and leaving calm starts it again from wherever its clock stood.
  loop.touring = !isCalm();
  refresh();
});
stage.addEventListener("focus", () => setText(said, wordsOf(state)));

if (matchMedia("(hover: none)").matches)
  setText(find('.rt [data-corner="hint"]'), "Tap to set f and spacing · drag across for f");
// A first frame with no blur and the lamp still at 0, so the page shows its state before any tick.
draw(0);
