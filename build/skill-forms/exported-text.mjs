// A file whose content is the text that a module exports as `name`.
import { bundle, writeOutput } from "./bundle.mjs";

export default async function exportedText(step, skill) {
  const code = await bundle(step, skill, { platform: "node", target: "node20", format: "esm" });
  const text = (await import(`data:text/javascript,${encodeURIComponent(code)}`))[step.name];
  if (typeof text !== "string") throw new Error(`${step.from} exports no text named ${step.name}`);
  writeOutput(skill.target, step.to, text);
}
