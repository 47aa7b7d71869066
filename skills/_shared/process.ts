import { spawn } from "node:child_process";
import { once } from "node:events";

export interface RunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  input?: string | Uint8Array;
  timeoutMs?: number;
  /** A program that is to be ended is asked first, and killed only so much later. */
  graceMs?: number;
  /** Of both outputs together; a program that prints more is ended. */
  maxBytes?: number;
  /** The program writes to our own outputs, and nothing is collected. */
  inherit?: boolean;
}

export interface RunResult {
  /** Null when it did not start, or did not end by itself. */
  code: number | null;
  signal: NodeJS.Signals | null;
  timedOut: boolean;
  overflowed: boolean;
  /** Why it did not start. */
  error?: NodeJS.ErrnoException;
  stdout: string;
  stderr: string;
  /** Standard output as it came. */
  bytes: Buffer;
}

/** Runs a program without a shell. It never rejects: the result tells how the program ended. */
export function runProcess(command: string, args: string[], options: RunOptions = {}): Promise<RunResult> {
  const { cwd, env, input, timeoutMs, graceMs, maxBytes = 256 * 1024 * 1024, inherit } = options;
  return new Promise((resolve) => {
    const out: Buffer[] = [];
    const err: Buffer[] = [];
    const ending = { timedOut: false, overflowed: false };
    let timer: NodeJS.Timeout | undefined;
    let room = maxBytes;

    function settle(code: number | null, signal: NodeJS.Signals | null, error?: NodeJS.ErrnoException) {
      clearTimeout(timer);
      const bytes = Buffer.concat(out);
      const stderr = Buffer.concat(err).toString();
      resolve({ code, signal, ...ending, ...(error && { error }), bytes, stdout: bytes.toString(), stderr });
    }

    const output = inherit ? "inherit" : "pipe";
    let child: ReturnType<typeof spawn>;
    try {
      const stdin = input === undefined ? "ignore" : "pipe";
      child = spawn(command, args, { cwd, env, stdio: [stdin, output, output], windowsHide: true });
    } catch (error) {
      return settle(null, null, error as NodeJS.ErrnoException);
    }

    // A child of the program may keep the pipes open long after the program itself is gone.
    function kill() {
      child.kill("SIGKILL");
      child.stdout?.destroy();
      child.stderr?.destroy();
    }
    function end(reason: keyof typeof ending) {
      if (ending.timedOut || ending.overflowed) return;
      ending[reason] = true;
      clearTimeout(timer);
      if (!graceMs) return kill();
      child.kill();
      timer = setTimeout(kill, graceMs);
    }
    const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
      chunks.push(chunk.subarray(0, Math.max(0, room)));
      room -= chunk.length;
      if (room < 0) end("overflowed");
    };
    child.stdout?.on("data", collect(out));
    child.stderr?.on("data", collect(err));
    // A program that does not read its input says so by its exit code.
    child.stdin?.on("error", () => {}).end(input);
    child.once("error", (error) => settle(null, null, error));
    child.once("close", (code, signal) => settle(code, signal));
    if (timeoutMs) timer = setTimeout(() => end("timedOut"), timeoutMs);
  });
}

export type Runner = typeof runProcess;

export const succeeded = ({ code, timedOut, overflowed }: RunResult) =>
  code === 0 && !timedOut && !overflowed;

/** What a program printed; fails with its own words. */
export async function outputOf(
  command: string,
  args: string[],
  options?: RunOptions,
  run = runProcess,
): Promise<string> {
  const result = await run(command, args, options);
  if (succeeded(result)) return result.stdout;
  const { code, error, stderr, timedOut, overflowed } = result;
  const reason = timedOut ? "timed out" : overflowed ? "too much output" : (error?.message ?? stderr.trim());
  throw new Error(`${command}: ${reason || `exit code ${code}`}`);
}

/** Starts an application that goes on without us; settles once its process is there. */
export async function startApplication(command: string, args: string[], detached = true): Promise<void> {
  const child = spawn(command, args, { detached, stdio: "ignore" });
  await once(child, "spawn");
  child.unref();
}
