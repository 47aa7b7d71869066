// Builds, checks types and style, and runs every test; ends with one line that counts them.
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const report = join(tmpdir(), `kelvo-tests-${process.pid}.json`);

function run(file, ...args) {
  const result = spawnSync(process.execPath, [join(root, file), ...args], { cwd: root, stdio: "inherit" });
  return result.status ?? 1;
}

const steps = [
  ["build/build.mjs"],
  ["node_modules/typescript/bin/tsc", "--noEmit"],
  ["node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings", "."],
];
for (const step of steps) {
  const status = run(...step);
  if (status !== 0) process.exit(status);
}

// With every test at once the machine is busy.
process.env.KELVO_TEST_PATIENCE ||= "300";
const status = run(
  "node_modules/vitest/vitest.mjs",
  "run",
  "--reporter=default",
  "--reporter=json",
  `--outputFile.json=${report}`,
  // In a program that hangs every test would wait for its limit.
  "--bail=10",
  ...process.argv.slice(2),
);
try {
  const { numPassedTests, numFailedTests, numPendingTests } = JSON.parse(readFileSync(report, "utf8"));
  console.log(`${numPassedTests} passed, ${numFailedTests} failed, ${numPendingTests} skipped`);
  rmSync(report);
} catch {
  console.log("The test runner left no report.");
}
process.exit(status);
