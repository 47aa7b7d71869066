import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { basename, delimiter, dirname, join, resolve } from "node:path";
import { steadyNow } from "../../../common/steady-time";
import { inheritedEnv } from "../../base/child-env";
import { killLeftovers, killTree } from "../../base/process-tree";
import type { PythonInfo, Runtimes } from "../../shell/runtimes";
import { createCapture } from "./command-output";
import { refusedFolder, refusedPaths, WINDOWS_SWITCH } from "./command-paths";
import { argumentsOf, classifyCommand, programName, refusalOf } from "./command-rules";

const DEFAULT_TIMEOUT_MS = 120_000;
const DEFAULT_MAX_OUTPUT_BYTES = 60_000;
/** How long what a command has left running may still hold its output open. */
const LEFTOVER_MS = 500;

export interface CommandOrder {
  command?: string;
  args?: string[];
  cwd?: string;
  /** The authorised folder, by its real path. */
  root?: string;
  timeoutMs?: number;
  maxOutputBytes?: number;
  signal?: AbortSignal;
  env?: Record<string, string | null | undefined>;
}

export interface CommandResult {
  ok: boolean;
  command: string;
  argv: string[];
  cwd: string;
  /** Null when it did not end by itself. */
  exitCode: number | null;
  signal: string | null;
  durationMs: number;
  stdout: string;
  stderr: string;
  truncated: boolean;
  /** Refused before anything was started. */
  denied: boolean;
  reason: string;
}

export type CommandRunner = ReturnType<typeof createCommandRunner>;

const positive = (value: unknown, fallback: number) => (Number(value) > 0 ? Number(value) : fallback);

/**
 * Each argument in quotes, in which `dir` would take a switch for a file; a backslash at the end would take the closing
 * one with it.
 */
export const windowsLine = (name: string, args: string[]) =>
  [name, ...args.map((arg) => (WINDOWS_SWITCH.test(arg) ? arg : `"${arg.replace(/\\+$/, "$&$&")}"`))].join(
    " ",
  );

/** What bears these names on Windows may only open its shop. */
const isOn = (path: string, name: string) =>
  process.platform !== "win32" &&
  path.split(delimiter).some((folder) => folder && existsSync(join(folder, name)));

function start(name: string, args: string[], cwd: string, env: Record<string, string>): ChildProcess {
  if (process.platform !== "win32") {
    return spawn(name, args, { cwd, env, detached: true, stdio: ["ignore", "pipe", "pipe"] });
  }
  // Through its interpreter Windows finds launcher scripts by name and knows `dir` and `type`.
  // Else it prints Chinese names in a code of its own.
  const line = `chcp 65001 >nul&${windowsLine(name, args)}`;
  return spawn(env.comspec || env.ComSpec || "cmd.exe", ["/d", "/s", "/c", line], {
    cwd,
    env,
    windowsVerbatimArguments: true,
    windowsHide: true,
  });
}

/**
 * The only way by which the agent starts programs: known ones, without a shell, in the user's folder, for a limited
 * time. Every outcome is an answer; nothing is thrown.
 */
export function createCommandRunner({
  runtimes,
}: {
  runtimes: Pick<Runtimes, "ensureForCommand" | "pathPrefixEntries" | "ffmpegDirEntries">;
}) {
  function environment(extra: CommandOrder["env"] = {}): Record<string, string> {
    const inherited = inheritedEnv();
    const searched = Object.keys(inherited).find((name) => name.toUpperCase() === "PATH") ?? "PATH";
    const { [searched]: path = "", ...rest } = inherited;
    const [ffmpegDir] = runtimes.ffmpegDirEntries();
    const given = Object.entries(extra).filter(([, value]) => value !== undefined && value !== null);
    return {
      ...rest,
      // Our own runtime comes last: it is the `node` of a computer that has none.
      PATH: [...runtimes.pathPrefixEntries(), path, dirname(process.execPath)]
        .filter(Boolean)
        .join(delimiter),
      PYTHONUTF8: "1",
      PYTHONIOENCODING: "utf-8",
      LANG: "C.UTF-8",
      // Else Windows would run a "git.bat" of the folder in place of git.
      NoDefaultCurrentDirectoryInExePath: "1",
      ...(ffmpegDir && { KELVO_FFMPEG_DIR: ffmpegDir }),
      ...Object.fromEntries(given.map(([name, value]) => [name, String(value)])),
    };
  }

  /** A missing Python is installed first; the command runs all the same when that fails. */
  async function provision(name: string): Promise<{ notice: string; python?: PythonInfo }> {
    try {
      const python = await runtimes.ensureForCommand(name);
      if (!python) return { notice: "" };
      return { notice: `[runtime] python ${python.version}（${python.source}）\n`, python };
    } catch (error) {
      const reason = (error as Error).message;
      return { notice: `[runtime] Python 自动安装失败：${reason}（将尝试系统 PATH）\n` };
    }
  }

  /** Many systems have a `python3` alone, and no `pip` of its own. */
  function asFound(name: string, args: string[], path: string, python?: PythonInfo): [string, string[]] {
    if (!python || isOn(path, name)) return [name, args];
    return [basename(python.pythonPath, ".exe"), name === "pip" ? ["-m", "pip", ...args] : args];
  }

  async function runCommand(order: CommandOrder = {}): Promise<CommandResult> {
    const { command = "", signal } = order;
    const args = argumentsOf(order.args);
    const name = programName(command);
    const cwd = resolve(order.cwd ?? ".");
    const root = resolve(order.root ?? ".");
    const result: CommandResult = {
      ok: false,
      command,
      argv: args,
      cwd: order.cwd ?? cwd,
      exitCode: null,
      signal: null,
      durationMs: 0,
      stdout: "",
      stderr: "",
      truncated: false,
      denied: false,
      reason: "",
    };
    const refused =
      refusalOf(command, args, "危险参数组合已拦截：") ||
      refusedFolder(root, cwd) ||
      refusedPaths(root, cwd, name, args);
    if (refused) return { ...result, denied: true, reason: refused };
    result.cwd = cwd;

    const cancelled = { ...result, signal: "SIGABRT", reason: "已取消" };
    // A run has one signal for all its commands.
    const provided = new AbortController();
    const stopped = new Promise<void>((stop) => {
      if (signal?.aborted) stop();
      signal?.addEventListener("abort", () => stop(), { once: true, signal: provided.signal });
    });
    const runtime = await Promise.race([provision(name), stopped]).finally(() => provided.abort());
    if (signal?.aborted) return cancelled;
    const ended = await follow(order, name, args, cwd, runtime?.python);
    return { ...result, ...ended, stdout: (runtime?.notice ?? "") + ended.stdout };
  }

  function follow(order: CommandOrder, name: string, args: string[], cwd: string, python?: PythonInfo) {
    const { signal } = order;
    const timeoutMs = positive(order.timeoutMs, DEFAULT_TIMEOUT_MS);
    const capture = createCapture(positive(order.maxOutputBytes, DEFAULT_MAX_OUTPUT_BYTES));
    const startedAt = steadyNow();

    return new Promise<Omit<CommandResult, "command" | "argv" | "cwd" | "denied">>((answer) => {
      let child: ChildProcess | undefined;
      let timer: NodeJS.Timeout | undefined;
      let settled = false;

      function settle(end: Partial<Pick<CommandResult, "exitCode" | "signal" | "reason">>) {
        if (settled) return;
        settled = true;
        clearTimeout(timer);
        signal?.removeEventListener("abort", cancel);
        const { exitCode = null } = end;
        const ok = exitCode === 0 && !end.reason;
        const reason = end.reason || (ok ? "" : `命令退出码 ${exitCode ?? "未知"}`);
        const durationMs = child ? Math.round(steadyNow() - startedAt) : 0;
        answer({ ...capture.end(), ok, exitCode, signal: end.signal ?? null, durationMs, reason });
      }
      const cancel = () => {
        killTree(child?.pid);
        settle({ signal: "SIGABRT", reason: "已取消" });
      };

      try {
        const env = environment(order.env);
        child = start(...asFound(name, args, env.PATH, python), cwd, env);
      } catch (error) {
        return settle({ reason: `启动失败：${(error as Error).message}` });
      }
      timer = setTimeout(() => {
        killTree(child?.pid);
        settle({ signal: "SIGKILL", reason: `执行超时（${timeoutMs}ms）` });
      }, timeoutMs);
      signal?.addEventListener("abort", cancel, { once: true });
      child.stdout?.on("data", (chunk: Buffer) => capture.take("stdout", chunk));
      child.stderr?.on("data", (chunk: Buffer) => capture.take("stderr", chunk));
      child.on("error", (error) => settle({ reason: `启动失败：${error.message}` }));
      // What a command started in the background ends with it, also when it would hold the output open.
      let leftovers: NodeJS.Timeout | undefined;
      child.on("exit", (exitCode, signal) => {
        leftovers = setTimeout(() => {
          killLeftovers(child?.pid);
          // Windows does not know what was left, so nobody waits for it once the last words are read.
          if (process.platform === "win32") setImmediate(settle, { exitCode, signal });
        }, LEFTOVER_MS);
      });
      child.on("close", (exitCode, signal) => {
        clearTimeout(leftovers);
        killLeftovers(child?.pid);
        settle({ exitCode, signal });
      });
    });
  }

  return { runCommand, classifyCommand };
}
