import { spawn } from "node:child_process";

export interface ProgramResult {
  /** Null when the program was killed. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

export interface ProgramOptions {
  timeout?: number;
  /** Hears the output as it comes. */
  onOutput?(text: string): void;
  /** How much of the end of each stream is kept. */
  keep?: number;
  /** The program is a whole command line for the system's shell; only ever a fixed one. */
  shell?: boolean;
}

/** Runs an outside program hidden and without input; fails only when it cannot be started. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}) {
  const { timeout = 0, onOutput, keep = 1_000_000, shell = false } = options;
  return new Promise<ProgramResult>((resolve, reject) => {
    const child = spawn(program, args, { shell, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] });
    const kept = { stdout: "", stderr: "" };
    let timedOut = false;
    const timer = timeout
      ? setTimeout(() => {
          timedOut = true;
          child.kill("SIGKILL");
        }, timeout)
      : undefined;
    for (const name of ["stdout", "stderr"] as const) {
      child[name].setEncoding("utf8").on("data", (text: string) => {
        kept[name] = (kept[name] + text).slice(-keep);
        onOutput?.(text);
      });
    }
    child.on("error", (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.on("close", (code) => {
      clearTimeout(timer);
      resolve({ code, ...kept, timedOut });
    });
  });
}
