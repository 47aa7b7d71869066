import { spawn } from "node:child_process";
import { constants, setPriority } from "node:os";

export interface ProgramResult {
  /** Null when the program was killed, also by its signal. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

export interface ProgramOptions {
  timeout?: number;
  signal?: AbortSignal;
  cwd?: string;
  /** Leaves the processor to whatever the user is doing. */
  background?: boolean;
  /** Hears the output as it comes. */
  onOutput?(text: string): void;
  /** How much of the end of each stream is kept. */
  keep?: number;
  /** The program is a whole command line for the system's shell; only ever a fixed one. */
  shell?: boolean;
}

function stepBack(pid: number | undefined) {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already, or the system does not allow it.
  }
}

/** Runs an outside program hidden and without input; fails only when it cannot be started. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}) {
  const { timeout = 0, signal, cwd, background, onOutput, keep = 1_000_000, shell = false } = options;
  return new Promise<ProgramResult>((resolve, reject) => {
    const child = spawn(program, args, { shell, cwd, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] });
    if (background) stepBack(child.pid);
    const kept = { stdout: "", stderr: "" };
    let timedOut = false;
    const kill = () => child.kill("SIGKILL");
    if (signal?.aborted) kill();
    signal?.addEventListener("abort", kill);
    const timer = timeout
      ? setTimeout(() => {
          timedOut = true;
          kill();
        }, timeout)
      : undefined;
    const settle = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", kill);
    };
    for (const name of ["stdout", "stderr"] as const) {
      child[name].setEncoding("utf8").on("data", (text: string) => {
        kept[name] = (kept[name] + text).slice(-keep);
        onOutput?.(text);
      });
    }
    child.on("error", (error) => {
      settle();
      reject(error);
    });
    child.on("close", (code) => {
      settle();
      resolve({ code, ...kept, timedOut });
    });
  });
}
