/*
 * Runs the computer in the page: the typed line, the power, and the travel of the keys. A scripted
 * tour and the visitor's input both go through type(), erase(), enter() and setPower(), which
 * change the state and the text at once but leave motion to the loop. On each tick the loop steps
 * the tour if it is running, advances the power clock, draws the picture tube and moves the keys,
 * then answers whether anything is still in motion. Visitor input calls takeOver() first, so that
 * the tour's text is cleared before the visitor's own arrives.
 */
import { translateAlong } from "../../kit/iso-kit";
import { find, onKeys, partOf, setAttribute, setText, show } from "../shared/dom";
import { figureLoop, isCalm } from "../shared/loop";
import { approach } from "../shared/numbers";
import type { Data } from "./build";
import { crtAt, SETTLED } from "./crt";

declare const __DATA__: Data;
const { P, KEYS, PHRASES, MAX_CHARS, CRT_MID, TEXT_X, SHIFTED } = __DATA__;

const DOWN = 2.2;
/**
 * Longer than the 0.09 seconds of an ordinary press, so Shift is let go after the key it modifies.
 */
const SHIFT_HOLD = 0.14;
/**
 * Any clock reading past SETTLED gives a picture at rest. The page starts with this one, so the
 * screen does not play its opening on load.
 */
const LONG_AGO = 9;

const stage = find(".iso-stage");
const readout = find("[data-readout]");
const status = find("[data-status]");
const prompt = find<SVGTextElement>('[data-part="text"]');
const glass = find(".pc-glass");
const [crt, cursor, beam, dot, led] = ["crt", "cursor", "beam", "dot", "led"].map((name) => partOf(name));
const rockers = { on: find('[data-rocker="on"]'), off: find('[data-rocker="off"]') };
/**
 * `at` is how far down the cap is, and `held` the seconds before it is let go. The caps are looked
 * up by position in KEYS, the same index that the drawing wrote into data-key.
 */
const keys = new Map(KEYS.map((name, i) => [name, { cap: find(`[data-key="${i}"]`), at: 0, held: 0 }]));
/**
 * Holds the same objects as `keys`, but just those in motion, so a tick need not visit all 58.
 */
const active = new Set<{ cap: Element; at: number; held: number }>();

let line = "";
let lastKey = "";
let power = true;
let powerClock = LONG_AGO;

function write() {
  setText(prompt, `> ${line}`);
  // The text has to be set before it is measured, since the cursor goes 0.4 past its end.
  setAttribute(cursor, "x", (TEXT_X + prompt.getComputedTextLength() + 0.4).toFixed(2));
  setText(readout, power ? `on · ${line.length} chars${lastKey && ` · key ${lastKey}`}` : "off");
}

/**
 * Does not ask about the power, so Shift or Tab still goes down while the computer is off.
 * Pressing a held key starts its hold again, and a name without a key is ignored.
 */
function press(name: string, hold = 0.09) {
  const key = keys.get(name);
  if (!key) return;
  key.held = hold;
  active.add(key);
}

function strike(key: string, named: string, next: string) {
  if (!power) return;
  press(key);
  [lastKey, line] = [named, next];
  write();
}

/**
 * Finds the key behind a character: "?" gives "/" through SHIFTED, and "A" gives "a". Where the
 * two differ, Shift goes down as well. On a full line the key still moves, but the cut to
 * MAX_CHARS drops the new character.
 */
function type(character: string) {
  const key = SHIFTED[character] ?? character.toLowerCase();
  if (!power || !keys.has(key)) return;
  if (key !== character) press("Shift", SHIFT_HOLD);
  strike(key, character === " " ? "space" : character, (line + character).slice(0, MAX_CHARS));
}

const erase = () => strike("Backspace", "backspace", line.slice(0, -1));
const enter = () => strike("Enter", "return", "");

/**
 * Setting the power it already has does nothing, so the picture's opening or collapse is not
 * restarted. With reduced motion the clock jumps straight to the settled state. The line is kept,
 * so text typed before switching off is there again afterwards.
 */
function setPower(next: boolean) {
  if (next === power) return;
  power = next;
  powerClock = isCalm() ? LONG_AGO : 0;
  show(rockers.on, power);
  show(rockers.off, !power);
  led.style.opacity = power ? "" : "0.15";
  setText(status, power ? "Computer on." : "Computer off.");
  write();
}

function crtFrame() {
  const now = crtAt(power, powerClock);
  // Moves the tube's middle to the origin, scales, and moves it back, so the picture shrinks
  // towards its centre and not towards the top of the drawing.
  const scaled = (sx: number, sy: number) =>
    `translate(0 ${-CRT_MID}) scale(${sx.toFixed(3)} ${sy.toFixed(3)}) translate(0 ${CRT_MID})`;
  setAttribute(crt, "transform", scaled(now.sx, now.sy));
  setAttribute(beam, "transform", scaled(Math.max(now.sx, 0.001), 1));
  setAttribute(beam, "opacity", now.beam.toFixed(2));
  setAttribute(dot, "opacity", now.dot.toFixed(2));
  glass.toggleAttribute("data-on", now.glows);
}

function moveKeys(dt: number) {
  for (const key of active) {
    key.held = Math.max(0, key.held - dt);
    const target = key.held > 0 ? DOWN : 0;
    // The smaller number for going down makes a press quicker than its release.
    key.at = isCalm() ? target : approach(key.at, target, dt, target ? 0.025 : 0.07, 0.01);
    setAttribute(key.cap, "transform", translateAlong(P, [0, 0, -key.at]));
    key.cap.toggleAttribute("data-down", key.at > 0.6);
    // A key leaves the set when it is both let go and fully up. The exact zero relies on
    // approach() landing on its target instead of just nearing it.
    if (key.held === 0 && key.at === 0) active.delete(key);
  }
}

/** Each step yields the seconds until the next. */
function* script(): Generator<number, never> {
  for (;;) {
    for (const [i, phrase] of PHRASES.entries()) {
      for (const character of phrase) {
        type(character);
        yield 0.09 + 0.11 * Math.random() + (character === " " ? 0.08 : 0);
      }
      yield 2.4;
      // erase() does nothing while the power is off, so this needs the computer on. onResume
      // switches it on before a new tour starts, and the blackout below comes after the line is
      // empty.
      while (line) {
        erase();
        yield 0.055;
      }
      yield i < PHRASES.length - 1 ? 0.7 : 0.9;
    }
    setPower(false);
    yield 1.6;
    setPower(true);
    yield 1.4;
  }
}

const newTour = () => ({ steps: script(), wait: 1.4 });
let tour = newTour();

function clear(switchOn: boolean) {
  line = "";
  // setPower() writes only when the power changes, hence the write() that follows in either case.
  if (switchOn) setPower(true);
  write();
}

const loop = figureLoop({
  stage,
  idle: 9000,
  // A new generator starts again from the first phrase instead of from where the visitor broke in.
  onResume() {
    tour = newTour();
    clear(true);
  },
  tick(dt) {
    if (loop.touring) {
      tour.wait -= dt;
      if (tour.wait <= 0) tour.wait = tour.steps.next().value;
    }
    powerClock += dt;
    crtFrame();
    moveKeys(dt);
    // The dot has faded by 0.26 + 0.5 = 0.76 seconds, before SETTLED at 0.8, so the last frame
    // drawn before the loop rests is already the final one.
    return active.size > 0 || powerClock <= SETTLED;
  },
});

/** Input that is about to switch the power leaves it as the tour had it. */
function takeOver(switching = false) {
  // If a letter arrives while the tour has the computer off, it is switched on so that the letter
  // lands. Before Escape or a click on the case it stays off, so the toggle that follows turns it
  // on.
  if (loop.touring) clear(!switching);
  loop.takeOver();
}

/** Answers whether the key writes on the screen. */
function edit(key: string) {
  if (key === "Backspace") erase();
  else if (key === "Enter" || key === "NumpadEnter") enter();
  else if ([...key].length === 1) type(key);
  else return false;
  return true;
}

onKeys(stage, (key, { metaKey, ctrlKey, altKey, code, repeat }) => {
  // Shortcuts stay with the browser, and Tab must still move the focus out of the figure.
  if (metaKey || ctrlKey || altKey || key === "Tab") return false;
  takeOver(key === "Escape");
  // Holding Escape sends repeats, which would otherwise flip the power again and again.
  if (key === "Escape" && !repeat) setPower(!power);
  // Both Shift keys report the same `key`; only `code` tells them apart, and the layout names the
  // right one ShiftRight.
  if (key === "Shift") press(code === "ShiftRight" ? code : key, SHIFT_HOLD);
  return key === "Escape" || edit(key);
});

find("svg", stage).addEventListener("click", ({ target }) => {
  const part = (target as Element).closest<SVGElement>('[data-key], [data-part="computer"]');
  if (!part) return;
  // The case has no data-key, so the index is NaN and the key undefined, which means a click on
  // the power. Caps such as Tab write nothing and are just pressed.
  const key = KEYS[Number(part.dataset.key)];
  takeOver(!key);
  if (!key) setPower(!power);
  else if (!edit(key)) press(key);
  stage.focus({ preventScroll: true });
});

write();
crtFrame();
