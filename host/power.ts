import { type ChildProcess, spawn } from "node:child_process";
import { findProgram } from "./system/run";

export interface Power {
  /** Hears when the computer has slept. */
  onResume(listener: () => void): void;
  /** Keeps the system from sleeping until the answered function is called; false where it offers no way. */
  keepAwake(reason: string): (() => void) | false;
}

const TICK = 10_000;
const SLEPT = 30_000;

const WINDOWS = `Add-Type -Namespace Host -Name Power -MemberDefinition '[DllImport("kernel32.dll")]
public static extern uint SetThreadExecutionState(uint flags);'
[void][Host.Power]::SetThreadExecutionState([uint32]2147483649)
[void][Console]::In.ReadLine()`;

/** A program that holds the block as long as its input is open, which ends with this process too. */
function holder(reason: string): [string, string[]] | undefined {
  if (process.platform === "win32") {
    const script = Buffer.from(WINDOWS, "utf16le").toString("base64");
    return ["powershell.exe", ["-NoProfile", "-NonInteractive", "-EncodedCommand", script]];
  }
  if (process.platform === "darwin") return ["/usr/bin/caffeinate", ["-i", "/bin/cat"]];
  const program = findProgram("systemd-inhibit");
  return program ? [program, ["--what=sleep:idle", "--mode=block", `--why=${reason}`, "cat"]] : undefined;
}

export function createPower(now: () => number = Date.now): Power {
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
