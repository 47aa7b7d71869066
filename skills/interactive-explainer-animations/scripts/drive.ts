/*
 * Runs a list of actions, given as JSON, against a page in a browser. The whole list is checked
 * against the ACTIONS table before the browser starts, so a mistake in the last action is refused
 * before the first one runs. Then the actions run strictly one after another in the same tab, each
 * on the state the earlier ones left. The exit status is 1 if an action reports failure or the
 * page has thrown.
 */
import { readFileSync } from "node:fs";
import { CommandError, messageOf, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { earlyCall } from "./browser/page-code";
import { withPage } from "./browser/tab";
import { refuseUnknown, textOf, usageStatus, viewportOf } from "./command-line";
import { ACTIONS } from "./driving/actions";

/**
 * The help is built from the same table that runs the actions, so a new entry shows up by itself.
 * The key action reads ["key", key, sel?, code?].
 */
const actionLines = Object.entries(ACTIONS).map(([name, { takes, effect }]) => {
  const names = takes.map((argument) => argument.name + (argument.optional ? "?" : ""));
  return `  [${[`"${name}"`, ...names].join(", ")}]\n      ${effect}`;
});

const USAGE = `node scripts/drive.mjs <page> <actions as JSON> [options]
node scripts/drive.mjs <page> --actions <file.json> [options]

  --width <px>          viewport width (1440)
  --height <px>         viewport height (1100)
  --scale <n>           device pixel ratio (1)
  --reduced             emulate prefers-reduced-motion
  --theme <dark|light>  emulate prefers-color-scheme; a kit page has its theme built in
  --no-webgl            no canvas gets WebGL, so the page's SVG fallback runs
  --preload <file.js>   a script that runs before the page's own

The actions are one JSON list; those with expressions belong in a file. An argument with "?" may be null or, at the
end, left out. Without a selector (sel) the first .iso-plate is meant. fx and fy are fractions of the element's width
and height. A region is [x, y, w, h] in CSS px from its top-left corner; scale multiplies the pixel ratio.

${actionLines.join("\n")}`;

const TOOL = { profile: "iso-drive-", consoleLimit: 600, exceptionLimit: 600 };
const SWITCHES = ["reduced", "no-webgl", "help"];

function readActions(json: string | undefined): { name: string; args: unknown[] }[] {
  let list: unknown;
  try {
    // With no JSON at all this parses to null, which the array test below refuses with a hint on
    // what to give.
    list = JSON.parse(json ?? "null");
  } catch (error) {
    throw new CommandError(`the actions are not JSON: ${messageOf(error).replace(/\s+/g, " ")}`);
  }
  if (!Array.isArray(list))
    throw new CommandError("give a JSON list of actions, or --actions with a file that holds one");
  return list.map((entry: unknown, index) => {
    const refuse = (why: string) => new CommandError(`action ${index + 1} ${JSON.stringify(entry)}: ${why}`);
    // An entry that is not a list leaves the name undefined and so ends as an unknown action.
    const [name, ...given]: unknown[] = Array.isArray(entry) ? entry : [];
    // The own-property test keeps inherited names such as toString from passing as actions.
    if (typeof name !== "string" || !Object.hasOwn(ACTIONS, name)) throw refuse("unknown action");
    const { takes } = ACTIONS[name];
    if (given.length > takes.length) throw refuse("too many arguments");
    const args = takes.map((argument, i) => {
      // A null becomes undefined, so an argument skipped in the middle reads like one left out at
      // the end, and the action's own default applies.
      const value = given[i] ?? undefined;
      if (value === undefined ? argument.optional : argument.fits(value)) return value;
      throw refuse(`${argument.name} must be ${argument.wanted}`);
    });
    return { name, args };
  });
}

async function drive(args: string[]) {
  const options = readOptions(args, SWITCHES);
  const [page, inline] = options.words;
  const status = usageStatus(args, USAGE, !page);
  if (status !== undefined) return status;
  // The switches are known names too, so they are listed again along with the options that take a
  // value.
  refuseUnknown(options, [...SWITCHES, "width", "height", "scale", "theme", "preload", "actions"]);

  const [listed, preload] = ["actions", "preload"]
    .map((name) => textOf(options, name))
    .map((file) => file && readFileSync(file, "utf8"));
  // A file given with --actions wins over the list on the command line.
  const actions = readActions(listed ?? inline);
  // These scripts have to be in place before the page's own code runs. The clock is held only if
  // the list has a slow action. Options that are not given leave false or undefined, which the
  // filter drops.
  const early = [
    options.has("no-webgl") && earlyCall("refuseWebGL"),
    actions.some(({ name }) => name === "slow") && earlyCall("holdClock"),
    preload,
  ].filter((script) => typeof script === "string");
  const visit = {
    page,
    early,
    ...viewportOf(options, 1100, 1),
    theme: textOf(options, "theme"),
    reduced: options.has("reduced"),
  };

  return withPage(TOOL, visit, async (tab) => {
    let failed = false;
    try {
      // An action that answers "failed" lets the rest go on, while one that throws ends the list.
      for (const { name, args: values } of actions)
        if ((await ACTIONS[name].run(tab, values)) === "failed") failed = true;
    } finally {
      // What the page logged is often why an action failed.
      tab.printProblems();
    }
    return failed || tab.hasThrown ? 1 : 0;
  });
}

await runAsProgram(import.meta.url, drive);
