/*
 * Runs the report builder from the command line: the first argument is the shots file, the rest
 * are option pairs, and the result is printed as JSON.
 */
import { printJson, runAsProgram } from "../../_shared/front";
import { buildReport } from "../report/build";
import { optionPairs } from "../study/arguments";

export { buildReport };

const USAGE =
  "node build-report.mjs shots.json --state analysis-state.json --video source.mp4 --frames frames [--track track.json] --out NEW_REPORT_DIR";

await runAsProgram(import.meta.url, (args) => {
  if (args.includes("--help")) return console.log(USAGE);
  const [input, ...rest] = args;
  const pairs = optionPairs(rest, ["--state", "--video", "--frames", "--track", "--out"]);
  if (!pairs) throw new Error("Invalid arguments; use --help");
  const given = Object.fromEntries(pairs);
  // The keys double as the names in the error message, as in "Missing stateFile". The track is
  // optional and therefore stays out of this check.
  const required = {
    input,
    stateFile: given["--state"],
    video: given["--video"],
    frames: given["--frames"],
    out: given["--out"],
  };
  for (const [name, value] of Object.entries(required))
    if (!value) throw new Error(`Missing ${name}; use --help`);
  printJson(buildReport({ ...required, trackFile: given["--track"] }));
});
