import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { failureOf } from "../../../common/values";

export interface ApplyOptions {
  /** The folder of `app.asar` and `app.asar.new`. */
  resources: string;
  newVersion: string;
  oldVersion: string;
  /** In bytes; 0 compares nothing. */
  expected: number;
  /** The folder of the log and the failure note. */
  support: string;
  /** The process that must end first; 0 is none. */
  parent: number;
  startApplication(): void;
  wait(ms: number): Promise<void>;
  rename?: typeof renameSync;
  isAlive?(pid: number): boolean;
}

function processExists(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return failureOf(error).code === "EPERM";
  }
}

/**
 * Replaces the application's archive while the application is gone, and starts it again whatever came of it.
 * Answers the exit code. Uses Node.js alone: it runs outside the archive.
 */
export async function applyUpdate(options: ApplyOptions): Promise<0 | 1> {
  const { resources, newVersion, oldVersion, expected, support, parent, wait } = options;
  const { rename = renameSync, isAlive = processExists } = options;
  const current = join(resources, "app.asar");
  const staged = join(resources, "app.asar.new");
  const note = join(support, "update-error.txt");
  const now = () => new Date().toISOString();
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

  function log(line: string) {
    try {
      mkdirSync(support, { recursive: true });
      appendFileSync(join(support, "update-apply.log"), `[${now()}] ${line}\n`);
    } catch {
      // The exchange matters more than its log.
    }
  }

  async function startAgain() {
    for (let attempt = 1; attempt <= 3; attempt += 1) {
      try {
        options.startApplication();
        return log("已重新拉起应用");
      } catch (error) {
        log(`拉起应用失败（第 ${attempt} 次）：${failureOf(error).message}`);
        if (attempt < 3) await wait(800);
      }
    }
  }

  async function waitForParent() {
    for (let waited = 0; parent > 0 && isAlive(parent); waited += 250) {
      if (waited >= 120_000) return log("主进程 120s 未退出，不再等，直接尝试换名");
      await wait(250);
    }
    log("主进程已退出");
  }

  /** The copy of the old archive, empty when there is none to copy. */
  async function backUp(): Promise<string> {
    if (!existsSync(current)) {
      log("警告：app.asar 不存在，跳过备份");
      return "";
    }
    const stamp = now().replace(/[:T]/g, "-").replace(/\..*/, "");
    const name = `app.asar.bak-${oldVersion}-${stamp}`;
    for (let attempt = 1; ; attempt += 1) {
      try {
        copyFileSync(current, join(resources, name));
        log(`已备份 → ${name}`);
        return join(resources, name);
      } catch (error) {
        if (attempt === 20) throw new Error(`备份失败：${failureOf(error).message}`);
        await wait(500);
      }
    }
  }

  async function swap() {
    for (let attempt = 1; attempt <= 300; attempt += 1) {
      try {
        return rename(staged, current);
      } catch (error) {
        const { code, message } = failureOf(error);
        if (attempt === 1 || attempt % 20 === 0) {
          log(`换名暂不可用（${code || message}），继续等待 —— 第 ${attempt} 次`);
        }
        await wait(500);
      }
    }
    try {
      rmSync(staged, { force: true });
    } catch {
      // The next update replaces it.
    }
    throw new Error("app.asar 一直被占用，换名失败（150s 后放弃，旧包未动）");
  }

  function rollBack(backup: string) {
    const sizes = `${sizeOf(current)}/${expected || "不校验"}`;
    try {
      rmSync(current, { force: true });
      if (backup) copyFileSync(backup, current);
    } catch (error) {
      throw new Error(`换完大小不符（${sizes}），且回滚失败：${failureOf(error).message}`);
    }
    throw new Error(`换完大小不符（${sizes}），已回滚到 ${oldVersion}`);
  }

  try {
    log("=== 开始替换 app.asar ===");
    log(`版本 ${oldVersion} → ${newVersion}，期望 ${expected || "不校验"} 字节`);
    if (!existsSync(staged)) throw new Error("找不到 app.asar.new（新包没有落到 resources 目录）");
    const size = sizeOf(staged);
    if (expected && size !== expected) throw new Error(`新包大小不符：期望 ${expected}，实际 ${size}`);
    log(`新包就位：${size} 字节`);
    await waitForParent();
    // The lock and the open files go a little later than the process.
    await wait(600);
    const backup = await backUp();
    await swap();
    const result = sizeOf(current);
    // Nothing there: a virus scanner has taken the new archive away.
    if (result === 0 || (expected && result !== expected)) rollBack(backup);
    log(`✓ 替换完成：${result} 字节，版本 ${newVersion}`);
    try {
      rmSync(note, { force: true });
    } catch {
      // An old note only tells of an old failure.
    }
    await wait(900);
    await startAgain();
    return 0;
  } catch (error) {
    const { message } = failureOf(error);
    try {
      writeFileSync(note, `${now()} ${message}\n`);
    } catch {
      // The log has it too.
    }
    log(`✗ ${message}`);
    await startAgain();
    return 1;
  }
}
