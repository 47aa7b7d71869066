/*
 * Runs `startBrowser` against a small Node script in the browser's place, which writes its process
 * id and arguments to a file at each start. From that file the tests read how often and with which
 * switches it was started, and which process to end. Clocks are faked where a test needs long
 * waits.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { startBrowser } from "./start";

/** Windows runs no script as a program. */
const withScript = test.skipIf(process.platform === "win32");
afterEach(() => void vi.useRealTimers());

/** A browser that answers only when it was not made to start itself anew, or never; it notes each start. */
function standIn(answers: boolean) {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  const [program, notes] = ["browser", "notes"].map((name) => join(folder, name));
  // Without both switches it exits before it notes anything, so such a start is not counted.
  // Commands arrive on descriptor 3 and answers leave on 4; the answer has the fixed id 1, which
  // `connectDevtools` gives to its first command.
  const script = `#!${process.execPath}
const fs = require("node:fs");
const stays = ["--edge-skip-compat-layer-relaunch", "--do-not-de-elevate"].every((one) => process.argv.includes(one));
if (!stays) process.exit(0);
process.on("SIGTERM", () => process.exit(0));
fs.appendFileSync(${JSON.stringify(notes)}, process.pid + " " + process.argv.slice(2).join(" ") + "\\n");
const input = new (require("node:net").Socket)({ fd: 3 });
input.on("end", () => process.exit(0));
input.on("data", (asked) => {
  if (String(asked).includes("Browser.close")) process.exit(0);
  if (${answers}) fs.writeSync(4, '{"id":1,"result":{}}\\0');
});
`;
  writeFileSync(program, script, { mode: 0o755 });
  const starts = () => (existsSync(notes) ? readFileSync(notes, "utf8").trim().split("\n") : []);
  return { program, profile: folder, starts };
}

withScript(
  "no start of the browser, nor one that hands it an address, leaves our pipe for a process of its own",
  async () => {
    const { starts, ...browser } = standIn(true);
    const started = await startBrowser(browser);
    started.again(["--app=http://second/"]);
    await expect.poll(starts).toHaveLength(2);
    expect(starts()[1]).toMatch(/--edge-skip-compat-layer-relaunch --do-not-de-elevate .*second/);
    await started.close();
  },
);

// Each row has the milliseconds that pass after the first start, and what then happens to the
// process or the program.
withScript.each([
  ["never answers", 30_000, () => undefined],
  ["has not answered when the program quits", 0, (_: number, quit: AbortController) => quit.abort()],
  ["is closed while its window is white", 4000, (pid: number) => process.kill(pid)],
])("a browser that %s is given up, and not started again", async (_, time, end) => {
  const { starts, ...browser } = standIn(false);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  const quit = new AbortController();
  const starting = startBrowser({ ...browser, isShown: () => true, signal: quit.signal });
  // Attached before the time moves on, so that the rejection has a handler when it comes.
  const failed = expect(starting).rejects.toThrow("does not start");
  await expect.poll(starts).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(time);
  // Each note begins with the process id, and `parseInt` stops at the blank behind it.
  end(Number.parseInt(starts()[0], 10), quit);
  await failed;
  expect(starts()).toHaveLength(1);
});

withScript("a browser that first puts its update in place, slowly, is started again", async () => {
  const { starts, ...browser } = standIn(false);
  // Only the measured time is faked here; timeouts run in real time.
  vi.useFakeTimers({ toFake: ["performance"] });
  const quit = new AbortController();
  const starting = startBrowser({ ...browser, isShown: () => false, signal: quit.signal });
  const failed = expect(starting).rejects.toThrow("does not start");
  await expect.poll(starts).toHaveLength(1);
  // The same 4000 ms and the same end as in the last row above, but here `isShown` is false, and a
  // second start follows.
  vi.advanceTimersByTime(4000);
  process.kill(Number.parseInt(starts()[0], 10));
  await expect.poll(starts).toHaveLength(2);
  // The second start is never answered either; quitting ends the wait for it.
  quit.abort();
  await failed;
});
