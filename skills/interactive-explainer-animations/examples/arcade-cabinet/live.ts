/*
 * Runs the cabinet on the page: clicks, keys and a timed tour drop coins and work the stick, and
 * one loop advances the figure. In a tick the clock moves first, then the tour, the coins and the
 * cable pulses, then the picture, whose mode decides whether the game steps. A coin that trips its
 * switch comes back through coinSwitch, which turns the power on and adds the credit from timers.
 * The tick answers whether something still moves, so those timers call loop.run after they change
 * the state.
 */
import { find, onKeys, partOf, setText, show } from "../shared/dom";
import { figureLoop, isCalm } from "../shared/loop";
import { FLY, INSERT, MECH } from "./page/coin-path";
import { coinStep, coins, insertCoin, refill } from "./page/coins";
import { controls, fireStep, stickStep } from "./page/controls";
import { all, D, stage, svg } from "./page/figure";
import { gameStep, isPlayed, newGame } from "./page/game";
import { FOLD, HEATER, type Mode, picture, TEST } from "./page/picture";
import { drawPulses, pulse } from "./page/pulses";
import { SCREEN } from "./screen";

const HKHZ = 15.734;
/** Where the tour goes on with a cabinet that is already running. */
const PLAY_AT = 9;

const readout = find("[data-readout]");
const status = find("[data-status]");
const [meter, credit, insert, start] = ["meter", "credit", "insert", "start"].map((name) => partOf(name));
const p1 = svg.querySelector('[data-button="p1"]');
const lamps = all(".ac-lamp, .ac-led");

/**
 * The early changedAt makes the last power change look 99 s old at load, well past FOLD, so the
 * first picture is plain off and not a fold.
 */
const state = { power: false, changedAt: -99, credits: 0, meter: D.meter, clock: 0, game: newGame() };
const sinceChange = () => state.clock - state.changedAt;
const meterText = () => String(state.meter).padStart(6, "0");

function setPower(on: boolean) {
  if (on === state.power) return;
  Object.assign(state, { power: on, changedAt: state.clock }, on ? { game: newGame() } : { credits: 0 });
  for (const lamp of lamps) lamp.toggleAttribute("data-on", on);
  setText(status, on ? "Coin accepted. The cabinet wakes and the CRT warms up." : "Switched off.");
  loop.run();
}

/**
 * Called from coinStep when a coin passes the wire. The meter counts at once, the power follows
 * after 420 ms and the credit after 450 ms.
 */
function coinSwitch() {
  state.meter++;
  setText(meter, meterText());
  pulse("wire.coin", 0, 0.45);
  pulse("wire.meter", 0, 0.25);
  const after = (ms: number, act: () => void) =>
    window.setTimeout(
      () => {
        act();
        loop.run();
      },
      isCalm() ? 0 : ms,
    );
  // Two coins close together can both find the power off; the second setPower(true) then returns
  // early and leaves the running game alone.
  if (!state.power) {
    after(420, () => {
      setPower(true);
      pulse("cable.power");
      pulse("cable.video", 0.5);
    });
  }
  after(450, () => state.credits++);
}

let shownCredits = 0;

function showPrompts(playing: boolean) {
  const blink = Math.floor(state.clock / 0.5) % 2 === 0;
  p1?.toggleAttribute("data-blink", playing && blink && state.credits > 0);
  if (playing) {
    show(insert, blink && state.credits === 0);
    show(start, blink && state.credits > 0);
  }
  if (state.credits === shownCredits) return;
  shownCredits = state.credits;
  credit.setAttribute("d", SCREEN.text(`CREDIT ${Math.min(9, state.credits)}`, 120, 274));
}

function readoutOf(mode: Mode) {
  const [coin] = coins.flying;
  if (coin) {
    // The limits add up to 0.9, 1.24 and 1.66 s, so a coin aged 1.3 s is in the mech.
    if (coin.t < FLY) return "coin · 24.26 mm quarter";
    if (coin.t < FLY + INSERT) return "coin · into the slot";
    if (coin.t < FLY + INSERT + MECH) return "mech · checking the coin";
    return coin.switched ? `coin switch · meter ${meterText()}` : "coin · rolling down the chute";
  }
  const t = sinceChange();
  if (!state.power) {
    if (t < FOLD) return "off · picture folds to a line";
    return coins.pile ? "off · insert another coin" : "off · insert coin";
  }
  if (mode === "test") return `self-test${t < TEST[1] ? "" : " · RAM OK"}${t < TEST[2] ? "" : " · ROM OK"}`;
  if (mode === "none") return `warming · heater ${Math.min(HEATER, t).toFixed(1)} s`;
  const firing = controls.fireHeld > 0 ? " · fire" : "";
  const held = controls.target ? ` · stick ${controls.target < 0 ? "←" : "→"}` : firing;
  return `credit ${state.credits} · ${HKHZ} kHz${held}`;
}

let lastPhase: Mode = "none";

function say(mode: Mode) {
  setText(readout, readoutOf(mode));
  // A folding picture still reports its last mode, so the power is asked too. Passing through none
  // lets the next start announce its phases again.
  const phase = state.power ? mode : "none";
  if (phase === lastPhase) return;
  lastPhase = phase;
  if (phase === "test") setText(status, "Self-test.");
  if (phase === "attract")
    setText(status, `Attract mode, ${state.credits} credit${state.credits === 1 ? "" : "s"}.`);
}

let release: number | undefined;

/** Without `seconds` the stick stays there until it is let go. */
function press(target: number, seconds?: number) {
  controls.target = target;
  state.game.userAt = state.clock;
  // Drops the pending release of an earlier press, which would otherwise centre this one too soon.
  window.clearTimeout(release);
  if (seconds) release = window.setTimeout(centre, seconds * 1000);
}

function centre() {
  controls.target = 0;
  loop.run();
}

function fireButton(seconds = 0.16) {
  controls.fireHeld = seconds;
  state.game.userAt = state.clock;
}

const tour = { clock: 0, next: 0 };
/**
 * Sorted by time, because tourFrom picks the first entry that is not yet past and tourStep walks
 * on from there. The last entry restarts the tour, so next stays inside the list.
 */
const TOUR: [at: number, act: () => void][] = [
  [1.4, insertCoin],
  [9.5, () => press(1, 0.5)],
  [10.4, () => press(-1, 0.6)],
  [11.4, fireButton],
  [12.6, () => press(1, 0.35)],
  [13.3, fireButton],
  [15.2, insertCoin],
  [24, () => setPower(false)],
  [
    27.5,
    () => {
      tourFrom(0);
      refill();
    },
  ],
];

function tourFrom(clock: number) {
  Object.assign(tour, { clock, next: TOUR.findIndex(([at]) => at >= clock) });
}

function tourStep(dt: number) {
  tour.clock += dt;
  // The index moves on before the action runs, so the reset made by the last entry is kept. A long
  // frame can run several actions.
  while (TOUR[tour.next][0] <= tour.clock) TOUR[tour.next++][1]();
}

const loop = figureLoop({
  stage,
  idle: 12_000,
  // Resuming at 9 makes the entry at 9.5 the next one, which skips the first coin.
  onResume: () => tourFrom(state.power ? PLAY_AT : 0),
  tick(dt): boolean {
    state.clock += dt;
    if (loop.touring) tourStep(dt);
    // An array runs both steps; joined with || a moving coin would leave the pulses undrawn.
    const running = [coinStep(dt, coinSwitch), drawPulses(dt)];
    const { mode, busy } = picture(state.power, sinceChange());
    // The stick and the button move later in the tick, so the game reads their positions from the
    // tick before.
    if (mode === "attract") gameStep(state.game, dt, state.clock, controls);
    showPrompts(state.power && mode === "attract");
    const moving = [stickStep(dt), fireStep(dt)];
    say(mode);
    // In calm mode a powered cabinet counts as moving for just 3 s after the last touch.
    const playing = state.power && (!isCalm() || isPlayed(state.game, state.clock));
    return [...running, ...moving, busy, playing].includes(true);
  },
});

const ARROWS = ["ArrowLeft", "ArrowRight"];
const FIRE = [" ", "Enter"];

onKeys(stage, (key, { metaKey, ctrlKey, altKey, repeat }) => {
  if (metaKey || ctrlKey || altKey) return false;
  if (["c", "C", "5"].includes(key)) {
    if (!repeat) insertCoin();
  } else if (ARROWS.includes(key)) press(key === "ArrowLeft" ? -1 : 1);
  else if (FIRE.includes(key)) fireButton(0.5);
  else if (key === "Escape") setPower(false);
  else return false;
  loop.takeOver();
  return true;
});

stage.addEventListener("keyup", ({ key }) => {
  if (ARROWS.includes(key)) centre();
  // Letting go leaves at most 0.06 s of the hold, so the button comes up soon even after the 0.5 s
  // press.
  if (FIRE.includes(key)) controls.fireHeld = Math.min(controls.fireHeld, 0.06);
});
// An arrow that is let go elsewhere would hold the stick for ever.
stage.addEventListener("blur", centre);

svg.addEventListener("click", ({ target }) => {
  if (!(target as Element).closest('[data-part="tray"], [data-name^="door"]')) return;
  loop.takeOver();
  insertCoin();
  stage.focus({ preventScroll: true });
});

say(picture(false, sinceChange()).mode);
