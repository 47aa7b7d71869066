import { type ChildProcess, spawn } from "node:child_process";
import { findProgram } from "./system/run";
import type { CallWindows } from "./win32/call";

export interface Power {
  /** Hears when the computer has slept. */
  onResume(listener: () => void): void;
  /** Keeps the system from sleeping until the answered function is called; false where it offers no way. */
  keepAwake(reason: string): (() => void) | false;
}

const TICK = 10_000;
const SLEPT = 30_000;

/** A program that holds the block as long as its input is open, which ends with this process too. */
function holder(reason: string): [string, string[]] | undefined {
  if (process.platform === "darwin") return ["/usr/bin/caffeinate", ["-i", "/bin/cat"]];
  const program = findProgram("systemd-inhibit");
  return program ? [program, ["--what=sleep:idle", "--mode=block", `--why=${reason}`, "cat"]] : undefined;
}

export function createPower(callWindows?: CallWindows, now: () => number = Date.now): Power {
  const listeners: (() => void)[] = [];
  let last = now();

  // No timer runs while the computer sleeps: the clock has jumped when it wakes.
  const timer = setInterval(() => {
    const slept = now() - last > TICK + SLEPT;
    last = now();
    if (slept) for (const listener of listeners) listener();
  }, TICK);
  timer.unref();

  return {
    onResume: (listener) => void listeners.push(listener),
    keepAwake(reason) {
      if (callWindows) return callWindows("keepAwake", undefined).end;
      const found = holder(reason);
      if (!found) return false;
      const child: ChildProcess = spawn(found[0], found[1], {
        stdio: ["pipe", "ignore", "ignore"],
        windowsHide: true,
      });
      child.on("error", () => undefined);
      child.stdin?.on("error", () => undefined);
      child.unref();
      return () => void child.stdin?.end();
    },
  };
}
