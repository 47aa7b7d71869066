// The two turning examples under the kit's audits and tools. The walk through every angle takes minutes, so it runs
// only with KELVO_LONG_TESTS=1: do that after a change to the kit's compiler, runtime or orbit audit.
import { describe, expect, test } from "vitest";
import { examples } from "./examples.fixture";

const { folder, build } = examples();
const HOME = "examples/turning-dial";
const timeout = 900_000;

async function check(...args: string[]) {
  const { code, stdout, stderr } = await folder.node(["scripts/turn-check.mjs", ...args]);
  expect(code, stdout + stderr).toBe(0);
  return stdout;
}

describe.each([
  ["turning-dial", "build"],
  ["turning-stress", "stress"],
])("%s", (name, script) => {
  const audit = (...flags: string[]) => build(`turning-dial/${script}`, "--audit", "--quick", ...flags);

  test("is drawn as the static kit draws it, and writes nothing when a tool loads it", {
    timeout,
  }, async () => {
    expect(await check(`${HOME}/${script}.mjs`, "--fidelity")).not.toContain("wrote");
    expect(folder.has(`${HOME}/${name}.html`)).toBe(false);
  });

  test("passes the figure's audit, and nothing collides in motion", { timeout }, async () => {
    const { code, stdout } = await audit("--only=swept,posed", "--verbose");
    expect(stdout).toMatch(
      /\naudit passed\n {2}… shapes sweep.*\nturn audit partial: no problems in what ran/s,
    );
    expect(code).toBe(0);
  });

  test.runIf(process.env.KELVO_LONG_TESTS)(
    "keeps its order and its lines at every angle",
    { timeout },
    async () => {
      const { code, stdout } = await audit("--verify", "--light");
      expect(stdout).toContain("\nturn audit quick: no problems in what ran");
      expect(code).toBe(0);
      await check(`${HOME}/${name}-verify-light.html`, "--order", "--lines", "--step", "30", "--no-webgl");
    },
  );
});
