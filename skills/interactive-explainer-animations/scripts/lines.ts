/*
 * Checks a page for texture lines that end in mid-air by running drive.mjs on it with two actions,
 * a wait and then the lines check. The command splits its own options from the rest, turns them
 * into those actions, and hands the page and the remaining options to the driver. The driver's
 * exit status becomes its own.
 */
import { fileURLToPath } from "node:url";
import { CommandError, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { runProcess } from "../../_shared/process";
import { pageCode } from "./browser/page-code";
import { textOf, usageStatus } from "./command-line";

/** The check as the text of a function, for any page. */
export const LINE_ENDS = `${pageCode("line-ends")}.lineEnds`;

const USAGE = `node scripts/lines.mjs <page> [--out <png>] [--tolerance 1] [--select <css>] [--wait 1500] [options of drive.mjs]

A texture line (a seam, rib, rule line, tick or needle) must not stop in mid-air: each open end rests on another
stroke, a dot or an outline, or goes under a fill that is painted later. A short straight mark needs one such end.
The kit's outlines, creases, bevels and tube edges are not examined, and faded lines ramp out and pass. Mark an end
that is meant to stop with the line option free: true, "start" or "end".

--out saves the card with each floating end ringed. The exit status is 1 when any end floats, or the page's script throws.`;

/**
 * The group is empty for "--out" and "=" for "--out=a.png". Only the first form takes the next
 * argument as its value, unless that one starts with "--".
 */
const OWN = /^--(?:out|tolerance|select|wait)(=|$)/;

async function lines(args: string[]) {
  const status = usageStatus(args, USAGE);
  if (status !== undefined) return status;
  const isOwn = (i: number) =>
    OWN.test(args[i]) || (args[i - 1]?.match(OWN)?.[1] === "" && !args[i].startsWith("--"));
  const options = readOptions(args.filter((_, i) => isOwn(i)));
  const [page, ...others] = args.filter((_, i) => !isOwn(i));
  if (!page || page.startsWith("--")) throw new CommandError("name the page before the options of drive.mjs");
  const actions = [
    ["wait", options.number("wait", 1500)],
    [
      "lines",
      textOf(options, "out"),
      textOf(options, "select"),
      { tolerance: options.number("tolerance", 1) },
    ],
  ];
  // The driver writes straight to this command's output. If it ends without an exit code, the
  // status is 1.
  const driver = fileURLToPath(new URL("./drive.mjs", import.meta.url));
  return (
    (
      await runProcess(process.execPath, [driver, page, JSON.stringify(actions), ...others], {
        inherit: true,
      })
    ).code ?? 1
  );
}

await runAsProgram(import.meta.url, lines);
