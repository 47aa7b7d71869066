/*
 * Compares the skill's capture script with a bare headless screenshot of the same page. Both are
 * timed as whole processes, so program and browser start count on both sides. It runs the built
 * skill under `dist`, resolved from the working directory, so a build has to come first.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { startFlags } from "../../skills/_shared/programs";
import { chromePath } from "../../skills/interactive-explainer-animations/scripts/browser/places";
import { type Row, timed, usual } from "./rows";

export async function measureExplainerCapture(): Promise<Row[]> {
  const skill = resolve("dist/skills/interactive-explainer-animations");
  const cwd = mkdtempSync(join(tmpdir(), "kelvo-bench-"));
  const run = (program: string, ...args: string[]) =>
    timed(() => execFileSync(program, args, { cwd, stdio: "ignore" }));
  // Not part of the result: this run has to leave `pump.html` in the temporary folder, where both
  // programs then look for it.
  await run(process.execPath, join(skill, "references/figure.mjs"));
  const [captures, bare]: number[][] = [[], []];
  for (let round = 0; round < 5; round++) {
    captures.push(
      await run(process.execPath, join(skill, "scripts/capture.mjs"), "pump.html", "--wait", "0"),
    );
    // A new profile each round makes every bare start a first start, with nothing kept from the
    // round before.
    const profile = `--user-data-dir=${join(cwd, `profile-${round}`)}`;
    bare.push(
      await run(chromePath()!, "--headless=new", ...startFlags(), profile, "--screenshot", "pump.html"),
    );
  }
  rmSync(cwd, { recursive: true, force: true });
  return [
    {
      name: "explainer: capture a page, beside the browser's own screenshot",
      value: usual(captures),
      beside: usual(bare),
      unit: "ms",
    },
  ];
}
