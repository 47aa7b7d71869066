// A module that can be imported, and also pasted into a page's script by dropping "export " at the start of lines.
// Only its exports are seen outside, so the helpers of several such modules never meet.
import { bundle, outputOf, writeOutput } from "./bundle.mjs";

const EXPORTS = /^export \{([^}]*)\};\n?$(?![\s\S])/m;

export function wrap(text, name) {
  const list = text.match(EXPORTS);
  const body = text.slice(0, list?.index);
  const stray = body.match(/^(?:export|import) .*/m);
  if (!list || stray) throw new Error(`${name} cannot be inlined: ${stray?.[0] ?? "it exports nothing"}`);
  const pairs = list[1].split(",").map((entry) => entry.trim().split(" as "));
  const names = pairs.map((pair) => pair.at(-1)).join(", ");
  const fields = pairs.map((pair) => [...pair].reverse().join(": ")).join(", ");
  return `export const { ${names} } = (() => {\n${body}return { ${fields} };\n})();\n`;
}

export default async function wrapped(step, skill) {
  const text = await bundle(step, skill, { platform: "browser", target: "es2022", format: "esm" });
  writeOutput(skill.target, outputOf(step), wrap(text, step.from));
}
