/*
 * Runs the wrapped text of a page script in a fresh context, behind declarations that stand for
 * the page's own, and checks which imports stop the build.
 */
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
// @ts-expect-error the build is plain JavaScript
import { importsAsArguments } from "./examples.mjs";

test("a page script gets its imports under their local names, and keeps its own names to itself", () => {
  const module = [
    'import { iso } from "../iso-kit.mjs";',
    'import {\n  iso as iso2\n} from "../iso-kit.mjs";',
    'import { disc } from "../lathe.mjs";',
    'import * as G2 from "../lathe.mjs";',
    "const ring = iso + iso2;",
    "globalThis.seen = [ring, disc, G2.disc];\n",
  ].join("\n");
  // The script's ring is iso + iso2 = 2, and both lathe imports reach G.disc = 7; the page's own
  // ring stays 5.
  const kit = "const iso = 1, ring = 5, G = { disc: 7 };";
  const page = `${kit}${importsAsArguments(module, "live.ts", { lathe: "G" })}[...seen, ring].join()`;
  expect(runInNewContext(page)).toBe("2,7,7,5");
});

test.each([
  ['import * as K from "../iso-kit.mjs";\n', "by name"],
  ["export const a = 1;\n", "cannot export"],
])("what a page could not run fails the build, case %#", (text, why) => {
  expect(() => importsAsArguments(text, "live.ts")).toThrow(why);
});
