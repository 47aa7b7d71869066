/*
 * Defines the actions a list can name, each with the arguments it takes, a line of help and the
 * code that runs it. The arguments are checked by the caller, so the code here relies on their
 * types. Most actions find their element through the page's probe, then use the mouse, the
 * keyboard or a picture. Contact sheets share one helper that alternates a step with a picture and
 * tiles the results in a separate page.
 */
import { setTimeout as pause } from "node:timers/promises";
import { CommandError } from "../../../_shared/front";
import { rounded, times } from "../../kit/geometry/numbers";
import { glide, hover, mouse, picture, pointIn, press, type Region, wholeInView } from "../browser/hands";
import { type Tab, writeFile } from "../browser/tab";
import { tellEnd } from "../command-line";
import {
  type Argument,
  amount,
  count,
  lineOptions,
  number,
  optional,
  positive,
  region,
  stride,
  text,
} from "./arguments";

export interface Action {
  /**
   * In the order in which a list gives them, after the action's name.
   */
  takes: readonly Argument<unknown>[];
  effect: string;
  /** "failed" makes the run end with status 1, but lets it go on. */
  run(tab: Tab, args: unknown[]): Promise<unknown>;
}

/**
 * Ties the argument checks to the parameters of run. NoInfer makes the types follow from takes
 * alone, so a run that expects something else does not compile. The cast holds only if the values
 * have passed the checks in takes, in the same order.
 */
function action<Values extends unknown[]>(
  takes: { [Index in keyof Values]: Argument<Values[Index]> },
  effect: string,
  run: (tab: Tab, ...args: NoInfer<Values>) => Promise<unknown>,
): Action {
  return { takes, effect, run: (tab, args) => run(tab, ...(args as Values)) };
}

const sel = optional(text("sel"));
const zoom = optional(positive("scale"));
const crop = optional(region("region"));
const columns = optional(count("columns"));

type Framing = [select?: string, scale?: number, region?: Region];

/**
 * Measuring also brings the element into view, which is why the scroll action is nothing but this
 * call. A missing element throws and so ends the list of actions.
 */
async function boxOf(tab: Tab, select?: string) {
  const box = await tab.inPage("probe").boxOf(select);
  if (!box) throw new CommandError(`Target not found: ${select}`);
  return box;
}

const shoot = async (tab: Tab, ...[select, scale, part]: Framing) =>
  picture(tab, await boxOf(tab, select), 4, scale, part);

async function save(tab: Tab, out: string, png: string, select?: string) {
  console.log(
    `saved ${writeFile(out, png, "base64")} · readout "${await tab.inPage("probe").readout(select)}"`,
  );
}

/** Takes a picture after each of the steps, which answer its label. */
async function contactSheet(
  tab: Tab,
  out: string,
  steps: (() => Promise<string>)[],
  frame: Framing,
  across?: number,
) {
  const tiles: [png: string, label: string][] = [];
  // One step at a time: each changes the page, and its picture must be taken before the next one
  // does.
  for (const step of steps) {
    const label = await step();
    tiles.push([await shoot(tab, ...frame), label]);
  }
  // The sheet is put together in a page of its own, so the page under test is left as the last
  // step made it.
  const png = await tab.aside(async (blank) => {
    const sheet = blank.inPage("sheet");
    for (const tile of tiles) await sheet.add(...tile);
    return sheet.tiled(across);
  });
  await save(tab, out, png, frame[0]);
}

export const ACTIONS: Record<string, Action> = {
  scroll: action([sel], "scroll the element into the middle of the viewport", boxOf),

  wait: action([amount("ms")], "wait that long", (_, ms) => pause(ms)),

  move: action(
    [sel, number("fx"), number("fy")],
    "glide the mouse to that point",
    async (tab, select, fx, fy) => hover(tab, await boxOf(tab, select), fx, fy),
  ),

  click: action(
    [sel, optional(number("fx")), optional(number("fy"))],
    "click that point, or the centre",
    async (tab, select, fx, fy) => {
      // Only a fraction that was left out falls back to the centre; a 0 is kept and means the left
      // or top edge.
      const point = pointIn(await boxOf(tab, select), fx ?? 0.5, fy ?? 0.5);
      // The move comes first, so that the page sees the pointer arrive before it is pressed.
      for (const type of ["mouseMoved", "mousePressed", "mouseReleased"] as const)
        await mouse(tab, type, point);
    },
  ),

  drag: action(
    [sel, number("fx0"), number("fy0"), number("fx1"), number("fy1"), optional(count("steps"))],
    "press, glide in 20 steps a frame apart, release",
    async (tab, select, fx0, fy0, fx1, fy1, steps) => {
      // Measured once, before the press: both ends of the path refer to where the element was
      // then, even if the drag moves it.
      const box = await boxOf(tab, select);
      const [from, to] = [pointIn(box, fx0, fy0), pointIn(box, fx1, fy1)];
      await mouse(tab, "mouseMoved", from);
      await mouse(tab, "mousePressed", from);
      // Waiting for a frame between steps lets the page draw while the pointer is on its way.
      await glide(tab, from, to, steps ?? 20, () => tab.inPage("probe").frames(1), true);
      await mouse(tab, "mouseReleased", to);
    },
  ),

  key: action(
    [text("key"), sel, optional(text("code"))],
    'focus the element (or the first with tabindex="0") and press the key',
    async (tab, key, select, code) => {
      // Called for its effects alone: it refuses a missing element and brings the other into view
      // before the focus.
      await boxOf(tab, select);
      await tab.inPage("probe").focus(select);
      await press(tab, key, code);
    },
  ),

  slow: action(
    [amount("factor")],
    "run the page's frame clock at this share of real time; 1 restores it",
    (tab, factor) => tab.evaluate(`__isoSlow(${factor})`),
  ),

  until: action(
    [text("expression"), optional(amount("timeout"))],
    "wait, 10000 ms at most, until it is true",
    async (tab, expression, timeout) => {
      // The indirect eval runs the expression in the global scope, and Promise.resolve lets it be
      // a promise as well as a plain value.
      const limit = timeout ?? 10_000;
      // Its value may be an element, which cannot leave the page.
      const asked = `Promise.resolve((0, eval)(${JSON.stringify(expression)})).then(Boolean)`;
      // The expression is asked before the time is looked at, so even a timeout of 0 tries it
      // once. After that it is asked again about every 50 ms.
      for (const end = Date.now() + limit; !(await tab.evaluate(asked)); await pause(50)) {
        if (Date.now() > end) throw new CommandError(`until timed out after ${limit} ms: ${expression}`);
      }
    },
  ),

  eval: action([text("expression")], "print its value", async (tab, expression) => {
    console.log(`eval: ${JSON.stringify(await tab.evaluate(expression))}`);
  }),

  shot: action(
    [text("out"), sel, zoom, crop],
    "save a picture and print the readout",
    async (tab, out, select, scale, part) => save(tab, out, await shoot(tab, select, scale, part), select),
  ),

  lines: action(
    [optional(text("out")), sel, optional(lineOptions("options"))],
    "print the line ends that float; with out, save a picture that rings them",
    (tab, out, select, options) =>
      wholeInView(tab, select, async () => {
        const check = tab.inPage("line-ends");
        // The action's own select and show come after the spread, so the options cannot override
        // them. Rings are drawn only if a picture is wanted.
        const { lines, ends, problems } = await check.lineEnds({ ...options, select, show: !!out });
        console.log(`lines: ${lines} lines · ${ends} ends · ${problems.length} floating`);
        for (const problem of problems) console.log(`  ${tellEnd(problem)}   d="${problem.d}"`);
        if (out) await save(tab, out, await shoot(tab, select), select);
        // The rings must go once the picture is taken, or they would show in the pictures of later
        // actions.
        await check.removeRings();
        return problems.length ? "failed" : undefined;
      }),
  ),

  turn: action(
    [number("value"), optional(text("group"))],
    "set a group of a turning figure, or its first turn group",
    (tab, value, group) => tab.inPage("probe").turn(value, group),
  ),

  orbit: action(
    [text("out"), number("from"), number("to"), stride("step"), sel, zoom, crop, columns],
    "save a contact sheet over these angles, both ends included",
    (tab, out, from, to, step, select, scale, part, across) => {
      // From 0 to 90 in steps of 30 there are 3 intervals and so 4 pictures. The tolerance is for
      // quotients that round just below a whole number, as 0.3 / 0.1 does.
      const steps = times(Math.floor(Math.abs((to - from) / step) + 1e-9) + 1, (i) => async () => {
        // The direction comes from the two ends and the sign of the step is ignored: 90 to 0 with
        // a step of 30 gives 90, 60, 30, 0. Equal ends give a single picture.
        const angle = from + i * Math.abs(step) * Math.sign(to - from);
        await tab.inPage("probe").turn(angle);
        return `${rounded(angle, 3)}°`;
      });
      return contactSheet(tab, out, steps, [select, scale, part], across);
    },
  ),

  sheet: action(
    [text("out"), amount("every"), count("count"), sel, zoom, crop, columns],
    "save a contact sheet of pictures every so many ms; one takes 60 to 200 ms, so use slow for what is quicker",
    (tab, out, every, total, select, scale, part, across) => {
      // The pictures are due at multiples of the interval from this moment, so their own duration
      // does not add up. One that is late is taken at once.
      const began = Date.now();
      const steps = times(total, (i) => async () => {
        await pause(Math.max(0, began + i * every - Date.now()));
        // The label has the time that really passed, which may be more than the planned one.
        return `+${Date.now() - began} ms`;
      });
      return contactSheet(tab, out, steps, [select, scale, part], across);
    },
  ),
};
