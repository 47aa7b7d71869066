import { existsSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { runProgram } from "../base/run-program";
import { installPython, type PythonInstaller, type RuntimeProgress } from "./python-installer";

const PYTHON_VERSION = "3.12.7";
const FIRST_USE_PACKAGES = ["numpy", "Pillow"];
const VERSION_CHECK_MS = 3000;
const PIP_MS = 15 * 60_000;
/** How long a failed install is left alone. */
const PAUSE_MS = 5 * 60_000;

export interface PythonInfo {
  /** The interpreter's path, or its bare name when it is on the search path. */
  pythonPath: string;
  source: "hub" | "kelvodesign" | "path";
  version: string;
}

export type { RuntimeProgress };
export type OnProgress = (progress: RuntimeProgress) => void;

export interface RuntimesOptions {
  appRoot: string;
  /** The package's resources, when the program runs from one. */
  resourcesDir?: string;
  installer: Pick<PythonInstaller, "urls" | "sha256" | "fetch">;
  pipIndexUrl: string;
  home?: string;
  temporary?: string;
  platform?: NodeJS.Platform;
}

export type Runtimes = ReturnType<typeof createRuntimes>;

const versionIn = (output: string) => /Python\s+(\d+\.\d+\.\d+)/.exec(output)?.[1];

/** What an interpreter answers to "-V"; undefined when it cannot be started. */
const askVersion = (program: string) =>
  runProgram(program, ["-V"], { timeout: VERSION_CHECK_MS }).catch(() => undefined);

/** The launcher of Windows may be a script, which only the shell finds. */
const askLauncher = () =>
  runProgram("py -3 -V", [], { timeout: VERSION_CHECK_MS, shell: true }).catch(() => undefined);

/** A file counts when it tells its version, whatever its exit code. */
async function verifyPython(file: string) {
  return versionIn((await askVersion(file))?.stdout ?? "");
}

/** Where the outside programs are, and a Python for those who need one. */
export function createRuntimes(options: RuntimesOptions) {
  const { appRoot, resourcesDir, home = homedir(), platform = process.platform } = options;
  const windows = platform === "win32";
  const executable = (name: string) => (windows ? `${name}.exe` : name);
  const hubPython = join(home, ".hub/runtimes/python/python.exe");
  const installDir = join(home, "AppData/Local/KelvoDesign/runtimes/python");
  const ownPython = join(installDir, "python.exe");

  let ffmpeg: { path: string; shipped: boolean } | undefined;
  let python: PythonInfo | undefined;
  let provisioning: Promise<PythonInfo> | undefined;
  let refusal: Error | undefined;
  let firstUse: Promise<void> | undefined;
  const pipLocks = new Map<string, Promise<void>>();

  function findFfmpeg() {
    const name = executable("ffmpeg");
    const shipped = [
      ...(resourcesDir ? [join(resourcesDir, "ffmpeg", name)] : []),
      join(appRoot, "vendor/ffmpeg", name),
    ].find(existsSync);
    if (shipped) return { path: shipped, shipped: true };
    const folders = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
    return { path: folders.map((folder) => join(folder, name)).find(existsSync) ?? "", shipped: false };
  }

  function ffmpegPath(): string {
    ffmpeg ??= findFfmpeg();
    return ffmpeg.path;
  }

  function ffprobePath(): string {
    const path = ffmpegPath();
    return path && join(dirname(path), executable("ffprobe"));
  }

  /** Only a copy of our own goes in front of a child's search path: the system's is on it already. */
  const ffmpegDirEntries = () => (ffmpegPath() && ffmpeg?.shipped ? [dirname(ffmpegPath())] : []);

  async function lookForPython(): Promise<PythonInfo | undefined> {
    const file = [hubPython, ownPython].find(existsSync);
    const version = file && (await verifyPython(file));
    if (version) return { pythonPath: file, source: file === hubPython ? "hub" : "kelvodesign", version };
    for (const name of windows ? ["python", "py"] : ["python3", "python"]) {
      const answer = await (name === "py" ? askLauncher() : askVersion(name));
      const found = answer?.code === 0 && versionIn(answer.stdout);
      if (found) return { pythonPath: name, source: "path", version: found };
    }
    return undefined;
  }

  /** Never installs; a miss is not remembered, so that a Python installed meanwhile is found. */
  async function detectPython(): Promise<PythonInfo | null> {
    python ??= await lookForPython();
    return python ?? null;
  }

  async function provision(onProgress?: OnProgress): Promise<PythonInfo> {
    const found = await detectPython();
    if (found) return found;
    if (!windows) throw new Error("没有找到 Python，请先安装 Python 3");
    const version = await installPython({
      ...options.installer,
      installDir,
      download: join(options.temporary ?? tmpdir(), `KelvoDesign-python-${PYTHON_VERSION}-amd64.exe`),
      python: ownPython,
      verify: verifyPython,
      onProgress,
    });
    python = { pythonPath: ownPython, source: "kelvodesign", version };
    return python;
  }

  /** One run at a time; whoever comes meanwhile shares it. */
  function ensurePython(onProgress?: OnProgress): Promise<PythonInfo> {
    provisioning ??= provision(onProgress).finally(() => {
      provisioning = undefined;
    });
    return provisioning;
  }

  async function runPip(interpreter: string, packages: string[], onProgress?: OnProgress) {
    const args = ["-m", "pip", "install", "--disable-pip-version-check", "-i", options.pipIndexUrl];
    const { code, stderr, timedOut } = await runProgram(interpreter, [...args, ...packages], {
      timeout: PIP_MS,
      keep: 4000,
      onOutput: (text) => onProgress?.({ stage: "pip", text }),
    });
    if (timedOut) throw new Error("pip 安装超时");
    if (code !== 0) throw new Error(`pip 退出码 ${code}：${stderr.trim().slice(-500)}`);
  }

  function pipInstall(interpreter: string, packages: string[], onProgress?: OnProgress): Promise<void> {
    const key = packages.join(",");
    const running = pipLocks.get(key);
    if (running) return running;
    const run = runPip(interpreter, packages, onProgress).finally(() => pipLocks.delete(key));
    pipLocks.set(key, run);
    return run;
  }

  /** Called before a command runs, so that one that names Python finds it. */
  async function ensureForCommand(command: string, onProgress?: OnProgress): Promise<PythonInfo | null> {
    if (!["python", "python3", "pip"].includes(command)) return null;
    // Without a network each command would wait for the downloads to give up, and for pip. What it misses it names.
    if (refusal && !(await detectPython())) throw refusal;
    const found = await ensurePython(onProgress).catch((error) => {
      refusal = error;
      setTimeout(() => (refusal = undefined), PAUSE_MS).unref();
      throw error;
    });
    firstUse ??= pipInstall(found.pythonPath, FIRST_USE_PACKAGES, onProgress).catch(() => {
      setTimeout(() => (firstUse = undefined), PAUSE_MS).unref();
    });
    await firstUse;
    return found;
  }

  /** Synchronous and without side effects, for building a child's environment. */
  function pathPrefixEntries(): string[] {
    // One that does not answer must not stand before the one that does.
    const file = python?.source !== "path" && [hubPython, ownPython].find(existsSync);
    return [...ffmpegDirEntries(), ...(file ? [dirname(file)] : [])];
  }

  return {
    ffmpegPath,
    ffprobePath,
    ffmpegDirEntries,
    detectPython,
    ensurePython,
    ensureForCommand,
    pipInstall,
    pathPrefixEntries,
    pythonInstallDir: () => installDir,
    resetCaches() {
      ffmpeg = undefined;
      python = undefined;
      refusal = undefined;
      firstUse = undefined;
    },
    PYTHON_VERSION,
  };
}
