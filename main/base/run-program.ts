import { spawn } from "node:child_process";
import { constants, setPriority } from "node:os";
import { startLimit } from "./limit";
import { killTree, whenEnded } from "./process-tree";

export interface ProgramResult {
  /** Null when the program was killed, also by its signal. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** It was killed for its silence. */
  idled?: boolean;
}

export interface ProgramOptions {
  timeout?: number;
  /** How long it may say nothing. */
  idle?: number;
  signal?: AbortSignal;
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  input?: string;
  /** It starts programs of its own, which end with it. */
  tree?: boolean;
  /** Leaves the processor to whatever the user is doing. */
  background?: boolean;
  /** Hears the output as it comes. */
  onOutput?(text: string, stream: "stdout" | "stderr"): void;
  /** Takes an output that is no text; nothing of it is kept. */
  onBytes?(bytes: Uint8Array): void;
  /** How much of the end of each stream is kept. */
  keep?: number;
  /** The program is a whole command line for the system's shell; only ever a fixed one. */
  shell?: boolean;
}

/** A third of what others get. At a tenth, a film that somebody waits for takes for ever on a busy computer. */
const BEHIND_OTHERS = process.platform === "win32" ? constants.priority.PRIORITY_BELOW_NORMAL : 5;

function stepBack(pid: number | undefined) {
  try {
    if (pid) setPriority(pid, BEHIND_OTHERS);
  } catch {
    // It has ended already, or the system does not allow it.
  }
}

/** What leads a group of its own hears no Ctrl+C of the program's terminal. */
const trees = new Set<() => void>();
process.on("exit", () => {
  for (const kill of trees) kill();
});

/** Runs an outside program hidden; fails only when it cannot be started. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}) {
  const { timeout = 0, idle = 0, signal, cwd, env, input, tree, background, onOutput } = options;
  const { keep = 1_000_000, shell = false } = options;
  return new Promise<ProgramResult>((resolve, reject) => {
    const child = spawn(program, args, {
      shell,
      cwd,
      env,
      windowsHide: true,
      detached: tree && process.platform !== "win32",
      stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
    });
    if (background) stepBack(child.pid);
    // A program that ends without reading says so by its exit code.
    child.stdin?.on("error", () => {}).end(input);
    const kept = { stdout: "", stderr: "" };
    const ran = { timedOut: false, idled: false };
    const kill = () => (tree ? killTree(child.pid) : child.kill("SIGKILL"));
    if (tree) trees.add(kill);
    if (signal?.aborted) kill();
    signal?.addEventListener("abort", kill);
    const limit = (ms: number, reason: keyof typeof ran) =>
      ms
        ? startLimit(ms, () => {
            ran[reason] = true;
            kill();
          })
        : undefined;
    const [whole, silence] = [limit(timeout, "timedOut"), limit(idle, "idled")];
    const settle = () => {
      trees.delete(kill);
      for (const one of [whole, silence]) one?.stop();
      signal?.removeEventListener("abort", kill);
    };
    const finish = (code: number | null) => {
      settle();
      resolve({ code, ...kept, ...ran });
    };
    if (options.onBytes) child.stdout?.on("data", options.onBytes);
    for (const name of options.onBytes ? (["stderr"] as const) : (["stdout", "stderr"] as const)) {
      child[name]?.setEncoding("utf8").on("data", (text: string) => {
        kept[name] = (kept[name] + text).slice(-keep);
        silence?.renew();
        onOutput?.(text, name);
      });
    }
    child.on("error", (error) => {
      settle();
      reject(error);
    });
    if (tree) whenEnded(child, finish);
    else child.on("close", finish);
  });
}
