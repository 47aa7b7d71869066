/*
 * Runs checks on a turning figure and returns status 1 if one failed. The target's extension
 * decides the path: a .js or .mjs build goes to fidelity, and anything else is opened as a page in
 * the browser, where the chosen modes run one after another on the same tab. Settings are read
 * before the page is opened. Failures on the page are counted, not thrown, so that one run can
 * report several.
 */
import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { CommandError, messageOf, runAsProgram } from "../../_shared/front";
import { type Options, readOptions } from "../../_shared/options";
import { times } from "../kit/geometry/numbers";
import { earlyCall } from "./browser/page-code";
import { withPage } from "./browser/tab";
import { fidelity } from "./checks/fidelity";
import { lines } from "./checks/lines";
import type { Settings } from "./checks/mode";
import { order } from "./checks/order";
import { perf } from "./checks/perf";
import { pops } from "./checks/pops";
import { USAGE } from "./checks/usage";
import { numbersOf, positive, refuseUnknown, textOf, usageStatus, viewportOf } from "./command-line";
import type { State } from "./page/stage";

const SETTLED_MS = 1500;

/** In the order in which they run. */
const MODES = { order, pops, lines, perf };
/**
 * The mode names are switches too, so a mode added to MODES is accepted on the command line
 * without a change here.
 */
const PAGE_SWITCHES = [...Object.keys(MODES), "no-webgl"];
const PAGE_VALUES = ["step", "fine", "states", "part", "width", "height", "scale", "throttle", "out"];

const TOOL = {
  profile: "turn-check-",
  consoleLimit: 400,
  exceptionLimit: 400,
  tellThrown: (details: object) => JSON.stringify(details).slice(0, 800),
};

function degreesOf(options: Options, name: string, fallback: number, most: number): number {
  const value = options.has(name) ? Number(options.text(name)) : fallback;
  // NaN fails the first comparison and Infinity the second, so text that is no number ends in the
  // error.
  if (value > 0 && value <= most) return value;
  throw new CommandError(`--${name} must be a finite number greater than 0 and at most ${most} degrees`);
}

function statesIn(file: string): State[] {
  const states: unknown = JSON.parse(readFileSync(file, "utf8"));
  // null is an object to typeof, hence the extra test.
  const isState = (state: unknown) =>
    typeof state === "number" || (!!state && typeof state === "object" && !Array.isArray(state));
  if (Array.isArray(states) && states.length && states.every(isState)) return states;
  throw new CommandError("--states must contain a nonempty JSON list of poses");
}

function settingsOf(options: Options): Settings {
  const step = degreesOf(options, "step", 1, 360);
  const fine = options.has("pops") ? degreesOf(options, "fine", 0.1, 180) : 0.1;
  const [states, part, out] = ["states", "part", "out"].map((name) => textOf(options, name));
  // A step of 1 gives 360 states from 0 to 359. Where the step doesn't divide the circle, the
  // count is rounded: 7 gives 51 states, the last at 350.
  const sweep = states ? statesIn(states) : times(Math.round(360 / step), (i) => i * step);
  return { sweep, listed: !!states, fine, part, out, throttle: positive(options, "throttle", 1) };
}

async function checkPage(page: string, options: Options): Promise<number> {
  const settings = settingsOf(options);
  // The pixel scale depends on the width only for perf: 390 gives 3, and 1440 gives 2.
  const scale = !options.has("perf") ? 1 : options.number("width", 1440) < 600 ? 3 : 2;
  const early = options.has("no-webgl") ? [earlyCall("refuseWebGL")] : [];
  return withPage(
    TOOL,
    { page, early, throttle: settings.throttle, ...viewportOf(options, 1100, scale) },
    async (tab) => {
      let failures = 0;
      try {
        // What fades in or reports late belongs to the page as well.
        await delay(SETTLED_MS);
        const { W, H, layers, theme } = await tab.inPage("figure").describe();
        console.log(`page ${W}×${H} · live layers ${layers.filter(Boolean).join(", ")} · theme ${theme}`);
        // Also stops the tour, so that the first mode finds the figure at rest at 0.
        await tab.inPage("probe").turn(0);
        for (const [name, mode] of Object.entries(MODES))
          if (options.has(name)) await mode(tab, settings, () => failures++);
        tab.printProblems();
        // Problems of the page add one failure, however many there are.
        return failures + (tab.problems.length ? 1 : 0);
      } catch (error) {
        // An error ends the remaining modes and counts as one more failure, so those found before
        // it are still reported.
        console.error(messageOf(error));
        return failures + 1;
      }
    },
  );
}

async function turnCheck(args: string[]) {
  const options = readOptions(args, [...PAGE_SWITCHES, "fidelity", "help"]);
  const [target, stray] = options.words;
  const status = usageStatus(args, USAGE, !target);
  if (status !== undefined) return status;
  if (stray) throw new CommandError(`unknown option ${stray}`);
  // A switch of the other form would be passed over, and the run would pass without its check.
  const isBuild = /\.m?js$/.test(target);
  refuseUnknown(options, isBuild ? ["fidelity", "angles"] : [...PAGE_SWITCHES, ...PAGE_VALUES]);
  const failures = await (isBuild
    ? fidelity(target, numbersOf(options, "angles"))
    : checkPage(target, options));
  const name = isBuild ? "fidelity" : "turn check";
  console.log(failures ? `${name} failed: ${failures}` : `${name} passed`);
  return failures ? 1 : 0;
}

await runAsProgram(import.meta.url, turnCheck);
