/*
 * Checks that wrap refuses a leftover import, a template line that starts with "export " and would
 * lose that word when pasted, and a module without exports.
 */
import { expect, test } from "vitest";
// @ts-expect-error the build is plain JavaScript
import { wrap } from "./wrapped.mjs";

test.each([
  ['import { a } from "./a.mjs";\nexport {\n  a\n};\n', "import { a }"],
  ["var help = `\nexport it`;\nexport {\n  help\n};\n", "export it"],
  ["var a = 1;\n", "it exports nothing"],
])("a module that would break when it is inlined fails the build, case %#", (text, why) => {
  expect(() => wrap(text, "a.ts")).toThrow(`a.ts cannot be inlined: ${why}`);
});
