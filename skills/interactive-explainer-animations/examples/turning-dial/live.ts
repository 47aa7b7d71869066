/*
 * Runs the dial on the page: input and the tour move a target angle, and each tick eases the shown
 * angle towards it, advances the lights and the pod's flight, and redraws only if something moved.
 * Drawing goes through the figure, which calls back into `onFrame` to refresh the readout and
 * paint the lights. The same callback also serves renders the page did not start, and the `own`
 * flag tells the two apart. The loop must exist before the figure, and the figure before the
 * lights, as each is handed to the next.
 */
import { TURN } from "../../kit/turn";
import type { TurnController } from "../../kit/turning/controller";
import { find, onKeys, pointerShare, setAttribute, setText } from "../shared/dom";
import { figureLoop, isCalm } from "../shared/loop";
import { approach } from "../shared/numbers";
import type { Data } from "./build";
import { breakAt, follow, tapAt } from "./coupling";
import { lightsOn } from "./lights";
import { NUMBER, readingOf, readoutOf } from "./reading";

declare const __DATA__: Data;
const { turn, index, breakEnd, gl } = __DATA__;

/**
 * Turns the index from radians into degrees and adds a quarter turn; the Home key brings the dial
 * to this angle or a whole number of turns from it.
 */
const ZERO = (index * 180) / Math.PI + 90;
/** Degrees a second. */
const SPEED = 18;
const POINTER_Z = 17.2;
/** The degrees by which a press must turn before it is a drag. */
const SLACK = 1.5;

const stage = find(".td-stage");
const readout = find("[data-readout]");

/**
 * In degrees, `angle` is the eased position, `target` where it is heading and `drawn` what the
 * last render showed. `clock` counts only the seconds of the tour.
 */
let [angle, target, drawn, lift, clock] = [0, 0, 0, 0, 0];
let broken = false;
/**
 * `time` counts up in both directions; a reversed run plays the pose at breakEnd - time.
 */
let breaking: { reverse: boolean; time: number } | null = null;
/** The pod's pose in a render that was not the page's own, such as a checking tool's. */
let podHook: unknown;
/**
 * True only while `draw` is inside figure.set.
 */
let own = false;
let drag: { from: number; base: number; id: number; captured: boolean } | null = null;
let lights: ReturnType<typeof lightsOn> = null;

/**
 * Speaks of the target, not the eased angle, so the value is final as soon as a key is pressed.
 */
function describe() {
  const reading = readingOf(target, ZERO);
  setAttribute(stage, "aria-valuenow", reading);
  setAttribute(stage, "aria-valuetext", `dial at ${reading}${broken ? ", the pod has broken off" : ""}`);
}

function onFrame({ values }: TurnController) {
  const dial = Number(values.dial);
  // Somebody else set the values, so the page adopts them; otherwise its next tick would pull the
  // dial back to the old angle.
  if (!own) {
    angle = target = drawn = dial;
    lift = Number(values.lift ?? lift);
    podHook = values.pod;
    describe();
  }
  setText(readout, readoutOf(dial, ZERO, broken));
  lights?.paint();
}

/**
 * A running flight comes first, then a pose set from outside, then the resting state: the end of
 * the flight if broken, or null in the socket.
 */
function podPose() {
  if (breaking) return breakAt(breaking.reverse ? breakEnd - breaking.time : breaking.time);
  if (podHook !== undefined) return podHook;
  return broken ? breakAt(breakEnd) : null;
}

function draw() {
  own = true;
  try {
    figure.set({ dial: angle, lift, pod: podPose() });
  } finally {
    // Cleared even if the render throws, or later outside renders would be taken for the page's
    // own.
    own = false;
  }
  drawn = angle;
}

/** Answers whether the pod has moved. */
function stepBreak(dt: number, calm: boolean) {
  if (!breaking) return false;
  // Sparks belong to a fresh break alone: a flight turned back and then forward again resumes at a
  // time above 0.
  if (!breaking.reverse && breaking.time === 0 && !calm) lights?.ignite();
  // With calm on, one step covers the whole flight.
  breaking.time += calm ? breakEnd : dt;
  if (breaking.time >= breakEnd) {
    broken = !breaking.reverse;
    breaking = null;
    // A resize on the way has left a pose of the flight here.
    podHook = undefined;
  }
  return true;
}

/**
 * Answers whether another frame is needed.
 */
function tick(dt: number) {
  const calm = isCalm();
  if (calm) loop.hold();
  const liftBefore = lift;
  if (loop.touring) {
    // At 18 degrees a second the tour takes 20 seconds for a full turn.
    target += SPEED * dt;
    clock += dt;
    lift = approach(lift, tapAt(clock), dt, 0.15, 0);
  } else if (calm) lift = 0;
  angle = calm ? target : approach(angle, target, dt, 0.12, 1e-3);
  const glowing = lights?.step(dt, calm) ?? false;
  const flying = stepBreak(dt, calm);
  // The angle is compared with the last drawn one, not the last tick's, so tiny steps add up until
  // they show.
  if (glowing || flying || Math.abs(lift - liftBefore) > 1e-5 || Math.abs(angle - drawn) > 1e-4) draw();
  // A slider that changed with every frame of the tour would never stop being read out.
  if (flying && !breaking) describe();
  return angle !== target || breaking !== null || glowing;
}

const loop = figureLoop({ stage, tick, idle: 3600 });
const figure = TURN.mount(stage, turn, { follow, onFrame, onHold: loop.hold });
// Frames rendered during the mount find null here and skip the painting.
lights = lightsOn(stage, figure, gl);
// The drawn LED takes over. The event does not bubble.
stage.addEventListener(
  "webglcontextlost",
  () => {
    lights = null;
    stage.removeAttribute("data-gl");
    stage.style.removeProperty("--td-fallback");
  },
  true,
);

function steer(to: number) {
  loop.takeOver();
  target = to;
  describe();
}

function toggleBreak() {
  podHook = undefined;
  // Turning back in mid-flight mirrors the time, so the pod does not jump. With breakEnd 2 and
  // time 0.5, the reversed run starts at 1.5 and shows the pose at 2 - 1.5 = 0.5.
  breaking = breaking
    ? { reverse: !breaking.reverse, time: breakEnd - breaking.time }
    : { reverse: broken, time: 0 };
  loop.run();
}

const STEPS = new Map([
  ["ArrowRight", -1],
  ["ArrowUp", -1],
  ["ArrowLeft", 1],
  ["ArrowDown", 1],
]);

onKeys(stage, (key, { shiftKey, repeat }) => {
  const step = STEPS.get(key);
  // Rounds to a whole number on the dial first, so a step from between two marks lands on a mark.
  // Shift makes it ten.
  if (step) steer((Math.round(target / NUMBER) + step * (shiftKey ? 10 : 1)) * NUMBER);
  else if (key === "Home") steer(ZERO - 360 * Math.round((ZERO - target) / 360));
  else if (key === "b" || key === "B") {
    // A held key repeats, which would flip the flight back and forth; the repeats are swallowed.
    if (!repeat) toggleBreak();
  } else return false;
  return true;
});

const pointed = ({ clientX, clientY }: PointerEvent) => figure.angleAt(clientX, clientY, POINTER_Z, "dial");

function letGo({ pointerId }: PointerEvent) {
  if (drag?.id !== pointerId) return;
  // Cleared first, so nothing that follows the release can still steer.
  drag = null;
  stage.removeAttribute("data-drag");
  if (stage.hasPointerCapture(pointerId)) stage.releasePointerCapture(pointerId);
}

stage.addEventListener("pointerdown", (event) => {
  if (!pointerShare(event, stage)) return;
  loop.takeOver();
  drag = { from: pointed(event), base: target, id: event.pointerId, captured: false };
});
stage.addEventListener("pointermove", (event) => {
  if (drag?.id !== event.pointerId) return;
  // Before the capture, a release outside the stage goes unheard.
  if (!event.buttons) return letGo(event);
  loop.takeOver();
  const turned = pointed(event) - drag.from;
  // Below the slack a press leaves the dial alone. Once past it the drag stays captured, even if
  // the pointer returns to where it began.
  if (!drag.captured && Math.abs(turned) > SLACK) {
    drag.captured = true;
    stage.setPointerCapture(drag.id);
    stage.setAttribute("data-drag", "");
  }
  // Measured from the target at the press, so rounding does not build up over many moves.
  if (drag.captured) steer(drag.base + turned);
});
stage.addEventListener("pointerup", letGo);
stage.addEventListener("pointercancel", letGo);

draw();
