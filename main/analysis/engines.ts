/*
 * Hands a job a function that runs one sub-command, after choosing which engine stands behind it.
 * If holdsEngine accepts one of the Python sources, the engine's folder, an interpreter and the
 * packages are made ready in that order; otherwise our own script is run by the current
 * executable. Jobs that arrive during a preparation join the pending promise, and progress goes to
 * a shared set of listeners that each job enters and leaves by itself.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { inheritedEnv } from "../base/child-env";
import { type ProgramOptions, type ProgramResult, runProgram } from "../base/run-program";
import { noFfmpeg } from "../media/errors";
import type { Runtimes } from "../shell/runtimes";
import { need } from "../video/bench";
import type { Tell } from "./progress";
import { ensureEngine, holdsEngine } from "./python/copy";
import { ensureDeps, ownInterpreter, type PackageOptions } from "./python/packages";

/** Runs one sub-command; fails only when it cannot be started. Nobody who calls it knows which engine it is. */
export type Engine = (
  args: string[],
  options: Pick<ProgramOptions, "timeout" | "idle" | "signal" | "onOutput">,
) => Promise<ProgramResult>;

export interface EngineOptions {
  /** Our own engine. */
  script: string;
  /** Where a Python engine may have been put; it is preferred to ours. */
  pythonSources: string[];
  runtimes: Pick<Runtimes, "ensurePython" | "ffmpegPath" | "ffprobePath" | "ffmpegDirEntries">;
  /** An interpreter that an operator has named. */
  enginePython: string;
  pipIndexUrl: string;
  home?: string;
}

export function createEngines(options: EngineOptions) {
  const { script, runtimes, home = homedir() } = options;
  const own = join(home, ".kelvo-design");
  const hearers = new Set<Tell>();
  let preparing: Promise<Engine> | undefined;

  // The lead arguments come before the caller's, so the caller names only the sub-command. Place
  // is bound here, and the Engine type leaves callers no option for another folder or environment.
  const engineOf =
    (program: string, lead: string[], place: Pick<ProgramOptions, "cwd" | "env">): Engine =>
    (args, more) =>
      runProgram(program, [...lead, ...args], {
        ...place,
        ...more,
        tree: true,
        background: true,
        keep: 12_000,
      });

  async function interpreter(packages: PackageOptions): Promise<string> {
    // A blank setting counts as none, and a path that does not exist falls through to ensurePython
    // without an error.
    const named = options.enginePython.trim();
    if (named && existsSync(named)) return named;
    packages.tell({ stage: "python", line: "检查 Python 运行时" });
    const { pythonPath, source } = await runtimes.ensurePython((progress) => {
      const { received = 0, total = 0 } = progress as { received?: number; total?: number };
      const downloading = `下载 Python ${total ? Math.round((received / total) * 100) : 0}%`;
      packages.tell({
        stage: "python",
        line: progress.stage === "download" ? downloading : "准备 Python 运行时",
      });
    });
    return source === "path" ? ownInterpreter(pythonPath, packages) : pythonPath;
  }

  async function preparePython(source: string): Promise<Engine> {
    const tell: Tell = (progress) => {
      for (const hear of hearers) hear(progress);
    };
    const engineHome = await ensureEngine(source, own, tell);
    const env = { ...inheritedEnv(), PYTHONIOENCODING: "utf-8", PYTHONUNBUFFERED: "1" };
    const packages = { own, engineHome, mirror: options.pipIndexUrl, env, tell };
    const python = await interpreter(packages);
    await ensureDeps(python, packages);
    // Leaves out undefined and empty entries, since an empty entry in a search path can stand for
    // the current folder.
    const listed = (...entries: (string | undefined)[]) => entries.filter(Boolean).join(delimiter);
    const paths = {
      PYTHONPATH: listed(engineHome, process.env.PYTHONPATH),
      PATH: listed(...runtimes.ffmpegDirEntries(), process.env.PATH),
    };
    return engineOf(python, ["-m", "ozodo_video"], { cwd: engineHome, env: { ...env, ...paths } });
  }

  /** Jobs that begin together share one preparation; one that failed is tried again by the next. */
  return async function readyEngine(tell: Tell): Promise<Engine> {
    // Asked anew for each job; the first source that is accepted wins, so the order of
    // pythonSources is the order of preference.
    const source = options.pythonSources.find(holdsEngine);
    if (!source) {
      need(existsSync(script), "安装包里没有拆解引擎", "NO_ENGINE", "重装应用");
      if (!runtimes.ffmpegPath()) throw noFfmpeg();
      const programs = {
        KELVO_ENGINE_FFMPEG: runtimes.ffmpegPath(),
        KELVO_ENGINE_FFPROBE: runtimes.ffprobePath(),
      };
      return engineOf(process.execPath, [script], { env: { ...inheritedEnv(), ...programs } });
    }
    hearers.add(tell);
    // Cleared after success as well, so a later job goes through the preparation again instead of
    // reusing an old result.
    preparing ??= preparePython(source).finally(() => {
      preparing = undefined;
    });
    // Waits on the shared promise but takes out only this job's listener, whether the preparation
    // succeeded or failed.
    return preparing.finally(() => hearers.delete(tell));
  };
}
