import { type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFile, mkdir, open } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LatestUpdate } from "../../../common/channels/shell";
import { failureOf } from "../../../common/values";

/** Starts a program that outlives this one. */
async function startDetached(program: string, args: string[], options: SpawnOptions = {}) {
  const child = spawn(program, args, { detached: true, stdio: "ignore", windowsHide: true, ...options });
  await once(child, "spawn");
  child.unref();
}

export async function runInstaller(file: string) {
  try {
    await startDetached(file, ["/S", "--updated"], { windowsHide: false });
  } catch (error) {
    throw new Error(failureOf(error).message || "无法启动安装程序");
  }
}

export interface ArchiveSwap {
  /** The downloaded archive. */
  file: string;
  latest: LatestUpdate;
  currentVersion: string;
  /** The archive that the program runs from; empty in development. */
  archive: string;
  /** The built applier among the program's own files. */
  helper: string;
  updatesDir: string;
  log(line: string): void;
}

/** Puts the new archive beside the old one and starts the program that exchanges them once this one has ended. */
export async function stageArchive(swap: ArchiveSwap) {
  const { file, latest, currentVersion, archive, updatesDir, log } = swap;
  if (!/\.asar$/i.test(archive)) throw new Error("当前是开发模式运行，没有可替换的 app.asar");
  const resources = dirname(archive);
  const staged = join(resources, "app.asar.new");
  const because = (error: unknown) => failureOf(error).message || "无权限";
  try {
    await copyFile(file, staged);
    // On the disk itself before it may replace a working program.
    const handle = await open(staged, "r+");
    await handle.sync().finally(() => handle.close());
  } catch (error) {
    throw new Error(`替换包写入失败（${because(error)}）。应用装在 Program Files 时请改用安装包更新。`);
  }
  // Outside the archive that it replaces.
  const helper = join(updatesDir, "update-apply-helper.cjs");
  try {
    await mkdir(updatesDir, { recursive: true });
    await copyFile(swap.helper, helper);
  } catch (error) {
    throw new Error(`更新助手写入失败：${because(error)}`);
  }
  const args = [helper, resources, latest.version, currentVersion, latest.size, updatesDir, process.pid];
  try {
    await startDetached(process.execPath, args.map(String), { cwd: updatesDir });
  } catch (error) {
    throw new Error(failureOf(error).message || "无法启动更新进程");
  }
  log(`[kelvo] asar update staged: ${staged} helper: ${helper}`);
}
