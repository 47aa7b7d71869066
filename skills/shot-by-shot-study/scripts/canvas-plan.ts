/*
 * Turns a study and its analysis state into a plan, written as one JSON and one Markdown file. The
 * arguments are checked first, then the plan is built, and only then is the output folder touched,
 * so a failure in planning leaves nothing behind.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { resolve } from "node:path";
import { readJson } from "../../_shared/files";
import { printJson, runAsProgram } from "../../_shared/front";
import { buildPlan } from "../plan/plan";
import { optionPairs } from "../study/arguments";
import { readStudy } from "../study/files";

export { buildPlan };

await runAsProgram(import.meta.url, (args) => {
  if (args.includes("--help")) {
    console.log("node canvas-plan.mjs shots.json --state analysis-state.json --out NEW_OUTPUT_DIR");
    return console.log("Creates local JSON/Markdown only; refuses to overwrite existing files.");
  }
  const [input, ...rest] = args;
  const pairs = optionPairs(rest, ["--state", "--out"]);
  // A Map keeps one entry per key, so giving --out twice makes it smaller than the list and is
  // refused.
  if (!pairs || new Map(pairs).size < pairs.length) throw new Error("Expected --state FILE --out DIR");
  const { "--state": state, "--out": out } = Object.fromEntries(pairs);
  if (!input || !state || !out) throw new Error("Expected shots.json --state analysis-state.json --out DIR");

  const { plan, table } = buildPlan(readStudy(input), readJson(state));
  const files = [resolve(out, "canvas-plan.json"), resolve(out, "canvas-table.md")];
  // Both names are checked before either is written, so one old file is enough to stop the run.
  if (files.some((file) => existsSync(file)))
    throw new Error("Output files already exist; choose a new revision directory");
  mkdirSync(out, { recursive: true });
  // The wx flag makes the write fail if the file has appeared since the check.
  writeFileSync(files[0], `${JSON.stringify(plan, null, 2)}\n`, { flag: "wx" });
  writeFileSync(files[1], table, { flag: "wx" });
  printJson({ status: "local-plan-created", files, designNodesCreated: 0 });
});
