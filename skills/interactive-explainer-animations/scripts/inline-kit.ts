// The kit's modules as text for a page's script, so that the page loads nothing.
import { readFileSync } from "node:fs";

const inlined = (module: string) =>
  readFileSync(new URL(`../kit/${module}.mjs`, import.meta.url), "utf8").replace(/^export /gm, "");

export const kitScript = (): string => inlined("iso-kit");
export const glScript = (): string => inlined("gl");
export const glSharedScript = (): string => inlined("gl-shared");
export const turnScript = (): string => inlined("turn");
export const fixedScript = (): string => `${inlined("turn-fixed")}\n${inlined("canvas-painter")}`;
