// The two turning examples under the kit's audits and tools.
import { describe, expect, test } from "vitest";
import { examples } from "./examples.fixture";

const { folder, build } = examples();
const HOME = "examples/turning-dial";
/**
 * Fifteen minutes, in milliseconds.
 */
const timeout = 900_000;

async function check(...args: string[]) {
  const { code, stdout, stderr } = await folder.node(["scripts/turn-check.mjs", ...args]);
  // Both output streams become the failure message, so a failed run shows its own report.
  expect(code, stdout + stderr).toBe(0);
  return stdout;
}

// Both scripts lie in the turning-dial folder, so the page's name and the script's name are given
// apart.
describe.each([
  ["turning-dial", "build"],
  ["turning-stress", "stress"],
])("%s", (name, script) => {
  const audit = (...flags: string[]) => build(`turning-dial/${script}`, "--audit", "--quick", ...flags);

  test("is drawn as the static kit draws it, and writes nothing when a tool loads it", {
    timeout,
  }, async () => {
    // The tool imports the script to get at its scene, and that import must neither report nor
    // leave a written page.
    expect(await check(`${HOME}/${script}.mjs`, "--fidelity")).not.toContain("wrote");
    expect(folder.has(`${HOME}/${name}.html`)).toBe(false);
  });

  test("passes both audits, and keeps its order and its lines at every angle", { timeout }, async () => {
    const { code, stdout } = await audit("--verify", "--light");
    expect(stdout).toContain("\naudit passed\n");
    expect(stdout).toContain("\nturn audit quick: no problems in what ran");
    expect(code).toBe(0);
    // Needs the verify page in the light theme that the audit run above has just written.
    await check(`${HOME}/${name}-verify-light.html`, "--order", "--lines", "--step", "30", "--no-webgl");
  });
});
