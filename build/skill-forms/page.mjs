// A plain script for a page, which keeps its names to itself. With `into` it takes the place of `/*__SCRIPT__*/` there.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { bundle, outputOf, writeOutput } from "./bundle.mjs";

const PLACE = "/*__SCRIPT__*/";

export default async function page(step, skill) {
  const text = await bundle(step, skill, { target: "es2022", format: "iife" });
  if (!step.into) return writeOutput(skill.target, outputOf(step, ".js"), text);
  const host = readFileSync(join(skill.source, step.into), "utf8");
  if (!host.includes(PLACE)) throw new Error(`${step.into} has no ${PLACE}`);
  writeOutput(
    skill.target,
    step.into,
    host.replace(PLACE, () => text.trimEnd()),
  );
}
