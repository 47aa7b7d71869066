// A command or a module for Node.js: one `.mjs` that needs no package.
import { bundle, outputOf, writeOutput } from "./bundle.mjs";

export default async function script(step, skill) {
  const text = await bundle(step, skill, { platform: "node", target: "node20", format: "esm" });
  writeOutput(skill.target, outputOf(step), text);
}
