/*
 * Builds a small kit in a temporary folder, then runs or searches the text that comes out. The
 * cases cover the plain, block, global and module outputs, and the entries that must be refused.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { testFolder } from "../../skills/_shared/folder.fixture";
// @ts-expect-error the build is plain JavaScript
import readable from "./readable.mjs";

/**
 * The entry pulls in half.ts, which lies in its folder and is joined; "../two" lies outside, so a
 * plain script expects TWO from the page.
 */
const KIT = {
  "kit/index.ts":
    '// The kit.\nimport { half } from "./half";\n\nexport const quarter = (x: number) => half(half(x));\n',
  "kit/half.ts": [
    'import { TWO } from "../two";',
    "/** Only a type. */\nexport interface Pair {\n  a: number;\n}",
    "/** Why halves. */\nexport function half(x: number): number {\n  return x / TWO;\n}\n",
  ].join("\n\n"),
};

async function built(step: object, files: Record<string, string> = {}) {
  const { root, at, write } = testFolder();
  for (const [name, text] of Object.entries({ ...KIT, ...files })) write(name, text);
  // The root is the real project, since the formatter is run from its node_modules; sources and
  // output stay in the temporary folder.
  const skill = { root: join(import.meta.dirname, "../.."), source: root, target: at("out") };
  await readable({ from: "kit/index.ts", ...step }, skill);
  return readFileSync(at("out/kit.js"), "utf8");
}

// With TWO = 2, quarter(8) halves 8 to 4 and then to 2. The block and the global hide half, so
// typeof gives "undefined".
test.each([
  [{}, "quarter(8)", 2],
  [{ block: true }, "typeof half", "undefined"],
  [{ global: "Kit" }, "[typeof half, Kit.quarter(8)].join()", "undefined,2"],
])("modules become one plain script that keeps its comments: %o", async (step, probe, answer) => {
  const text = await built(step);
  expect(runInNewContext(`${text};${probe}`, { TWO: 2 })).toBe(answer);
  expect(text).toMatch(/^\/\/ The kit\.\n[\s\S]*Why halves/);
  expect(text).not.toContain("Only a type");
});

// The joined file leaves the kit folder for the one above, so "../two" becomes "./two.js".
test("a module keeps its exports and imports its neighbour's built file", async () => {
  expect(await built({ module: true })).toMatch(
    /import \{ TWO \} from "\.\/two\.js";[\s\S]*export const quarter/,
  );
});

test.each([
  ['import "./half";\nfunction half() {}\nhalf();', "half is declared in"],
  ['import { half as part } from "./half";\npart(1);', "cannot be joined"],
])("what would mean something else once joined fails the build, case %#", async (index, why) => {
  await expect(built({}, { "kit/index.ts": index })).rejects.toThrow(why);
});
