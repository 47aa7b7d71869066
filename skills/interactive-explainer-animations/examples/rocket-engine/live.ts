/*
 * Turns pointer, touch, keys and an unattended tour into shared state: whether the engine is
 * apart, which part is selected, and a burn. Handlers go through `show` and `ignite`, which set
 * targets and ask the loop for frames. Each `tick` then moves the springs, steps the burn, draws
 * the exhaust, places the pieces and writes the texts. Igniting closes the engine first, and the
 * burn stays armed until the springs report every piece home.
 */
import { find, onKeys, setAttribute, setText } from "../shared/dom";
import { figureLoop, isCalm } from "../shared/loop";
import { clamp } from "../shared/numbers";
import type { Data } from "./build";
import { Burn } from "./page/burn";
import { exhaustOn } from "./page/exhaust";
import { itemNodes, pieceSprings } from "./page/pieces";
import { TEXTS } from "./page/texts";

declare const __DATA__: Data;
const DATA = __DATA__;
const { order } = DATA;

const LEAVE_DELAY = 260;
/**
 * Seconds on the tour's clock. With 11 parts the last one ends at 1.3 + 11 × 1.5 = 17.8, and
 * ignition follows at 19.2.
 */
const TOUR = { apart: 0.4, parts: 1.3, step: 1.5, pause: 1.4 };

const root = find(".rp");
const stage = find(".rp-stage", root);
const fire = find("[data-fire]", root);
const [readout, live, fireLabel] = ["[data-readout]", "[data-live]", "[data-fire-label]"].map((one) =>
  find(one, root),
);
const buttons = [...root.querySelectorAll<HTMLElement>(".rp-part")];

const springs = pieceSprings(DATA);
const items = itemNodes(find<SVGElement>(".rp-engine", root), DATA);
const burn = new Burn(DATA);
const exhaust = exhaustOn(stage, DATA);

let clock = 0;
let tourClock = -1;
let apart = false;
let selected: string | null = null;
let inside = false;
let leaveTimer: number | undefined;

/**
 * The readout goes to the burn first, then to the selected part, then to a movement under way, and
 * last to the resting text.
 */
function writeTexts() {
  const say = selected && DATA.pieces[selected].say;
  const moving = springs.travelling() && (apart ? TEXTS.opening : TEXTS.closing);
  setText(readout, burn.on ? burn.texts()[0] : say || moving || (apart ? TEXTS.apart : TEXTS.cold));
  if (burn.on) setText(live, burn.texts()[1]);
}

function writeState() {
  const say = selected && DATA.pieces[selected].say;
  setAttribute(
    stage,
    "aria-valuetext",
    say || (burn.on ? TEXTS.firing : apart ? TEXTS.apart : TEXTS.assembled),
  );
  setText(fireLabel, burn.on ? TEXTS.shutDown : TEXTS.ignite);
  if (burn.on) setAttribute(fire, "data-state", burn.armed ? "armed" : "on");
  else fire.removeAttribute("data-state");
}

/** Takes the engine apart or puts it together. The stand is no part of it, and cannot be selected. */
function show(open: boolean, piece?: string) {
  // The tour calls this on every frame and the pointer on every move, so the springs are aimed
  // afresh just when the direction changes.
  if (open !== apart) springs.aim(open, clock);
  apart = open;
  const next = piece && order.includes(piece) ? piece : null;
  if (next !== selected) {
    selected = next;
    items.mark(selected);
    for (const button of buttons) button.toggleAttribute("data-on", button.dataset.part === selected);
    stage.toggleAttribute("data-focus", selected !== null);
    // With nothing selected `indexOf` gives -1, so the slider reads 0, its lowest value.
    setAttribute(stage, "aria-valuenow", order.indexOf(selected ?? "") + 1);
  }
  writeState();
  loop.run();
}

function ignite(byTour: boolean) {
  burn.ignite(byTour);
  show(false);
}

/**
 * At 4.5 s the index is floor(3.2 / 1.5) = 2, the third part. Between 0.4 and 1.3 s it is -1, so
 * the engine stands open with nothing selected.
 */
function tourAt(time: number) {
  const partsEnd = TOUR.parts + order.length * TOUR.step;
  if (time >= partsEnd + TOUR.pause) ignite(true);
  else show(time >= TOUR.apart && time < partsEnd, order[Math.floor((time - TOUR.parts) / TOUR.step)]);
}

/**
 * `show` uses `loop` although it is declared above it, so nothing may call `show` before this line
 * has run.
 */
const loop = figureLoop({
  stage,
  idle: 3600,
  busy: () => inside || burn.on,
  onResume() {
    // One second passes from here before the tour reaches 0.4 and opens the engine.
    tourClock = -0.6;
  },
  tick(dt) {
    clock += dt;
    if (loop.touring && !burn.on) tourAt((tourClock += dt));
    // The springs move before the burn does, so that an armed burn learns in the same frame that
    // the last piece is home.
    const moving = springs.step(dt, clock);
    const wasOn = burn.on;
    burn.step(dt, clock, isCalm(), springs.home());
    // `writeTexts` leaves the live region alone once the burn is off, so its last word is written
    // here. A burn lit by the tour also starts the tour over.
    if (wasOn && !burn.on) {
      setText(live, "cold");
      if (burn.byTour) tourClock = 0;
    }
    const look = burn.look(clock, isCalm());
    exhaust.show(look, clock);
    items.place(springs.shareOf);
    writeState();
    writeTexts();
    return moving || burn.on || look.active;
  },
});

function toggleBurn() {
  loop.takeOver();
  if (burn.on) burn.shutdown();
  else ignite(false);
}

function pick(piece?: string) {
  loop.takeOver();
  clearTimeout(leaveTimer);
  if (!burn.on) show(true, piece);
}

/**
 * `held` is asked when the timer fires, not when it is set, so a pointer has 260 ms to cross from
 * the stage to a button.
 */
function closeSoon(held: () => boolean) {
  clearTimeout(leaveTimer);
  leaveTimer = window.setTimeout(() => held() || show(false), LEAVE_DELAY);
}

const pieceUnder = ({ clientX, clientY }: PointerEvent) =>
  document.elementFromPoint(clientX, clientY)?.closest<SVGElement>(".it")?.dataset.piece;

stage.addEventListener("pointermove", (event) => {
  if (event.pointerType === "touch" || !stage.clientWidth) return;
  inside = true;
  pick(pieceUnder(event));
});
stage.addEventListener("pointerleave", (event) => {
  // A finger leaves with every tap, which would close what the tap has opened.
  if (event.pointerType === "touch") return;
  inside = false;
  closeSoon(() => inside);
});
stage.addEventListener("pointerdown", (event) => {
  if (event.pointerType !== "touch" || burn.on) return;
  const piece = pieceUnder(event) ?? "";
  loop.takeOver();
  clearTimeout(leaveTimer);
  // A tap on a part opens the engine at that part; a tap elsewhere opens a closed engine and
  // closes an open one.
  show(order.includes(piece) || !apart, piece);
});

for (const button of buttons) {
  for (const type of ["pointerenter", "focus", "click"]) {
    button.addEventListener(type, () => burn.on || pick(button.dataset.part));
  }
  for (const type of ["pointerleave", "blur"]) {
    button.addEventListener(type, () =>
      closeSoon(() => inside || buttons.some((one) => one.matches(":hover, :focus-visible"))),
    );
  }
}
fire.addEventListener("click", toggleBurn);

/**
 * Infinite steps are clamped to the first or last part. From no selection, index -1, ArrowRight
 * lands on 0 and so does ArrowLeft, clamped from -2.
 */
const STEPS = new Map(
  Object.entries({ ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1, Home: -Infinity, End: Infinity }),
);

onKeys(stage, (key, { repeat }) => {
  const step = STEPS.get(key);
  if (step && !burn.on) pick(order[clamp(order.indexOf(selected ?? "") + step, 0, order.length - 1)]);
  else if (["i", "I", "Enter"].includes(key)) {
    // Held down, the key would shut down what it has just ignited.
    if (!repeat) toggleBurn();
  } else if (key === "Escape") {
    loop.takeOver();
    burn.shutdown();
    show(false);
  } else if (key === " ") {
    loop.takeOver();
    if (!burn.on && !repeat) show(!apart);
  } else return false;
  return true;
});

addEventListener("resize", () => {
  exhaust.forgetStill();
  loop.run();
});

const noHover = matchMedia("(hover: none), (max-width: 480px)");
const writeHint = () => setText(find(".rp-hint", root), noHover.matches ? TEXTS.tap : TEXTS.hover);
noHover.addEventListener("change", writeHint);

writeHint();
items.place(springs.shareOf);
writeTexts();
