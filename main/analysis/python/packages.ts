/*
 * Prepares a Python environment for the engine and fills it with pinned packages. ownInterpreter
 * makes the environment, and the interpreter it returns is the one to hand to ensureDeps, which
 * installs into whatever Python it is given. Both work on the same marker file: ensureDeps writes
 * it once the imports succeed, and a newly made environment removes it.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf } from "../../../common/values";
import { readJson, writeFileAtomic } from "../../base/json-files";
import { runProgram } from "../../base/run-program";
import { need } from "../../video/bench";
import { byLines, lastLines } from "../output";
import type { Tell } from "../progress";

export interface PackageOptions {
  /** The program's folder in the user's home. */
  own: string;
  /** Holds the pinned list. */
  engineHome: string;
  mirror: string;
  env: NodeJS.ProcessEnv;
  tell: Tell;
}

/**
 * Part of the marker's key. Changing it makes stored markers stale, so the imports are tried
 * again, and pip runs only if they fail.
 */
const DEP_KEY = "2026-11-18.1";
/**
 * These are import names, which can differ from package names: cv2 comes from OpenCV and PIL from
 * Pillow.
 */
const CORE_MODULES = ["numpy", "cv2", "yaml", "PIL", "rapidocr"];
const ASK_MS = 90_000;
const INSTALL_MS = 15 * 60_000;
const WORTH_TELLING = /Collecting|Downloading|Installing|Successfully|ERROR|error:/;
/**
 * Only failures like these earn a second attempt without the mirror; a wrong digest is not one of
 * them.
 */
const INDEX_FAILED =
  /Could not find a version|No matching distribution|Connection|timed out|retries exceeded/i;
const PIP = ["-m", "pip", "--disable-pip-version-check"];
const HINT = "检查网络后重试";

/** Packages are installed and removed here; a Python that the user works with must not be touched by that. */
export async function ownInterpreter(python: string, { own, env }: PackageOptions): Promise<string> {
  const folder = join(own, "diz-ozodo-venv");
  const inner = join(folder, process.platform === "win32" ? "Scripts/python.exe" : "bin/python");
  // Written only after venv has succeeded, so an environment cut off halfway is made anew, and
  // --clear empties what was left of it.
  const whole = join(folder, "complete");
  if (existsSync(inner) && existsSync(whole)) return inner;
  const made = await runProgram(python, ["-m", "venv", "--clear", folder], {
    env,
    timeout: INSTALL_MS,
    tree: true,
  });
  const reason = lastLines(made.stderr || made.stdout, 3) || "建不了 Python 虚拟环境";
  need(made.code === 0, `依赖安装失败：${reason}`, "PIP_FAILED", "确认这个 Python 带有 venv 模块");
  await writeFile(whole, "");
  // What was noted as installed lay in the one before.
  await rm(join(own, "diz-ozodo-deps.json"), { force: true });
  return inner;
}

/** Installs what the engine imports, once for each interpreter and pinned list, and only files of known digests. */
export async function ensureDeps(python: string, { own, engineHome, mirror, env, tell }: PackageOptions) {
  const list = join(engineHome, "requirements.txt");
  // A missing list reads as empty, which matters only if the imports fail.
  const pinned = await readFile(list, "utf8").catch(() => "");
  const key = `${DEP_KEY}-${createHash("sha256").update(pinned).digest("hex").slice(0, 16)}`;
  const markerFile = join(own, "diz-ozodo-deps.json");
  const marker = fieldsOf(readJson(markerFile));
  if (marker.key === key && marker.python === python && marker.ok === true) return;

  const ask = (args: string[], timeout = ASK_MS) =>
    runProgram(python, args, { env, timeout, tree: true, keep: 12_000 });
  const imports = async () =>
    (await ask(["-c", CORE_MODULES.map((name) => `import ${name}`).join("; ")])).code === 0;

  async function install(requirements: string, ...how: string[]) {
    const onOutput = byLines((line) => WORTH_TELLING.test(line) && tell({ stage: "pip", line }));
    const attempt = (...index: string[]) =>
      runProgram(python, [...PIP, "install", "--require-hashes", ...how, "-r", requirements, ...index], {
        env,
        onOutput,
        timeout: INSTALL_MS,
        tree: true,
        keep: 12_000,
      });
    // Without "-i" the second attempt uses the index that pip itself is set up with.
    const first = await attempt("-i", mirror);
    const { code, stderr } = first.code !== 0 && INDEX_FAILED.test(first.stderr) ? await attempt() : first;
    need(code === 0, `依赖安装失败：${lastLines(stderr, 3) || `pip 退出码 ${code}`}`, "PIP_FAILED", HINT);
  }

  /** The desktop build of OpenCV, which another package can bring along, hides the one without windows. */
  async function preferHeadless() {
    // The two equals signs keep the headless package from matching here.
    if (!/^opencv-python==/m.test((await ask([...PIP, "list", "--format=freeze"])).stdout)) return;
    // An entry spreads its digests over continued lines, so these are joined first and the match
    // takes the digests along.
    const entry = /^opencv-python-headless==.*/m.exec(pinned.replace(/\\\r?\n/g, " "))?.[0];
    if (!entry) return;
    await ask([...PIP, "uninstall", "-y", "opencv-python"]);
    const alone = join(own, "diz-ozodo-headless.txt");
    writeFileAtomic(alone, `${entry}\n`);
    // Both builds put their files into the same cv2 folder, so the uninstall damages the headless
    // one and it must be forced back. Its dependencies have no digests in this one-line list,
    // hence --no-deps.
    await install(alone, "--force-reinstall", "--no-deps").finally(() => rm(alone, { force: true }));
  }

  if (!(await imports())) {
    need(pinned.trim(), "依赖安装失败：拆解引擎没有带固定版本的 requirements.txt", "PIP_FAILED", "重装应用");
    tell({ stage: "pip", line: "首次使用：安装拆解依赖（约 2 分钟，只装一次）" });
    await install(list);
    await preferHeadless();
    const hint = "删掉 ~/.kelvo-design/diz-ozodo-deps.json 后重试";
    // Pip can succeed and a module still fail to load, so the marker is written only after this
    // second look.
    need(await imports(), "拆解依赖装完了但导不进来", "DEPS_BROKEN", hint);
  }
  try {
    writeFileAtomic(
      markerFile,
      JSON.stringify({ key, python, ok: true, at: new Date().toISOString() }, null, 2),
    );
  } catch {
    // The next job only looks again.
  }
}
