import { spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

export interface Ran {
  /** The exit code; -1 when the program could not be started or was stopped. */
  code: number;
  stdout: Buffer;
  stderr: string;
}

export interface RunOptions {
  input?: string | Uint8Array;
  /** Milliseconds after which the program is stopped. */
  limit?: number;
  env?: Record<string, string>;
  /** A terminal's Ctrl+C is not for it. */
  detached?: boolean;
  /** Interrupts the program, which may still tidy up. */
  signal?: AbortSignal;
}

export type Run = (program: string, args: string[], options?: RunOptions) => Promise<Ran>;

/** Runs a program of the system without a shell; never fails, the code tells. */
export const run: Run = (program, args, { input, limit = 0, env, detached, signal } = {}) =>
  new Promise((resolve) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...env },
      stdio: ["pipe", "pipe", "pipe"],
      windowsHide: true,
      detached,
    });
    const out: Buffer[] = [];
    const errors: Buffer[] = [];
    const timer = limit > 0 ? setTimeout(() => child.kill("SIGKILL"), limit) : undefined;
    signal?.addEventListener("abort", () => child.kill("SIGINT"), { once: true });
    const end = (code: number) => {
      clearTimeout(timer);
      resolve({ code, stdout: Buffer.concat(out), stderr: Buffer.concat(errors).toString().trim() });
    };
    child.stdout.on("data", (chunk) => out.push(chunk));
    child.stderr.on("data", (chunk) => errors.push(chunk));
    child.stdin.on("error", () => undefined);
    child.on("error", () => end(-1));
    child.on("close", (code) => end(code ?? -1));
    child.stdin.end(input);
  });

/** The full path of the first of these programs that is on `PATH`. */
export function findProgram(...names: string[]): string | undefined {
  const endings = process.platform === "win32" ? [".exe", ".cmd", ""] : [""];
  const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  for (const name of names) {
    for (const folder of folders) {
      for (const ending of endings) {
        const file = join(folder, name + ending);
        try {
          accessSync(file, constants.X_OK);
          return file;
        } catch {
          // Not here.
        }
      }
    }
  }
  return undefined;
}
