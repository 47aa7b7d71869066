/*
 * Times one build of the rocket engine beside one of the dial indicator, each as a whole Node
 * process in a shared temporary folder. The scripts come from the built skill, so `dist` has to
 * exist.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { type Row, timed } from "./rows";

export async function measureExplainerExamples(): Promise<Row[]> {
  const copyKit = resolve("dist/skills/interactive-explainer-animations/scripts/copy-kit.mjs");
  const cwd = mkdtempSync(join(tmpdir(), "kelvo-bench-"));
  const node = (...args: string[]) => execFileSync(process.execPath, args, { cwd, stdio: "ignore" });
  function build(figure: string) {
    // Copying stays outside the timing, but has to come first: it puts the build script under
    // `examples` in that folder.
    node(copyKit, "--example", figure);
    return timed(() => node(`examples/${figure}/build.mjs`));
  }
  const [value, beside] = [await build("rocket-engine"), await build("dial-indicator")];
  rmSync(cwd, { recursive: true, force: true });
  return [{ name: "explainer: build the engine, beside the dial indicator", value, beside, unit: "ms" }];
}
