/*
 * Runs passClicks against a make-believe console whose mode and attached programs lie in one
 * shared object. It is hoisted because the mock of the library, which reads it, is moved above the
 * imports.
 */
import { expect, test, vi } from "vitest";

const STARTER = 7;
/** A console as Windows has it. */
const shown = vi.hoisted(() => ({ mode: 0, attached: [0] }));
vi.mock("./library", () => {
  const calls: Record<string, (...values: any[]) => unknown> = {
    AttachConsole: (program) => Number(shown.attached.includes(program)),
    GetConsoleProcessList: (list: Uint32Array) => list.set(shown.attached),
    GetConsoleMode: (_, mode: Uint32Array) => (mode[0] = shown.mode),
    SetConsoleMode: (_, mode) => (shown.mode = mode),
  };
  return { library: () => (name: string) => calls[name] ?? (() => 1) };
});

test.each([
  ["never in its own window", [process.ppid], 0x1b7],
  ["as before in the terminal of somebody who started it", [process.ppid, STARTER], 0x1f7],
  ["as before where it has none", [], 0x1f7],
])("a click selects text, which stops the program, %s", async (_, attached, mode) => {
  const { passClicks } = await import("./console");
  // 0x1f7 without the 0x40 bit is 0x1b7; the 0x80 bit that passClicks adds is already set.
  Object.assign(shown, { attached, mode: 0x1f7 });
  passClicks(STARTER);
  expect(shown.mode).toBe(mode);
});
