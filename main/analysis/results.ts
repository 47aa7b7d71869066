import { existsSync } from "node:fs";
import { copyFile, mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { type Fields, fieldsOf } from "../../common/values";
import type { MediaFolder } from "../gateway/types";
import { need } from "../video/bench";

const KEEP_JOBS = 12;

export const stamp = () => Date.now().toString(36) + Math.random().toString(36).slice(2, 6);

const isWithin = (folder: string, path: string) => path.startsWith(folder + sep);

/** What one job of an engine has written. */
export interface ResultFolder {
  path: string;
  read(name: string): Promise<Fields>;
  /** The address of a copy that pages and models can see; empty when there is no such picture. */
  show(picture: unknown, prefix: string): Promise<string>;
  remove(): Promise<void>;
}

export type Results = ReturnType<typeof createResults>;

/** The folders of the engine's results, beside the media folder; the newest twelve are kept. */
export function createResults(media: Pick<MediaFolder, "mediaDir" | "addFile">) {
  const root = resolve(dirname(media.mediaDir()), "reverse");
  const inUse = new Set<string>();
  const remove = (path: string) => rm(path, { recursive: true, force: true });

  async function prune() {
    const entries = await readdir(root, { withFileTypes: true });
    const paths = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(root, name));
    const ages = await Promise.all(
      paths.map((path) =>
        stat(path).then(
          ({ mtimeMs }) => mtimeMs,
          () => 0,
        ),
      ),
    );
    const newestFirst = [...paths.keys()].sort((a, b) => ages[b] - ages[a]).map((at) => paths[at]);
    for (const path of newestFirst.slice(KEEP_JOBS)) if (!inUse.has(path)) await remove(path).catch(() => {});
  }

  const folderAt = (path: string): ResultFolder => ({
    path,
    read: async (name) => fieldsOf(JSON.parse(await readFile(join(path, name), "utf8"))),
    async show(picture, prefix) {
      const file = typeof picture === "string" ? resolve(path, picture) : "";
      if (!isWithin(path, file) || !existsSync(file)) return "";
      const name = basename(`${prefix}-${basename(file)}`);
      // The review has shown some of them already.
      await rm(join(media.mediaDir(), name), { force: true });
      return (await media.addFile(name, (copy) => copyFile(file, copy))).mediaUrl;
    },
    remove: () => remove(path),
  });

  return {
    /** An empty folder, which is spared until the work has ended. */
    async inFolder<Result>(name: string, work: (folder: ResultFolder) => Promise<Result>): Promise<Result> {
      const path = join(root, name);
      need(/^[\w-]{1,100}$/.test(name) && !inUse.has(path), "任务编号不合法", "BAD_JOB_ID");
      inUse.add(path);
      try {
        await remove(path);
        await mkdir(path, { recursive: true });
        await prune().catch(() => {});
        return await work(folderAt(path));
      } finally {
        inUse.delete(path);
      }
    },

    /** Only a report of our own is ever opened. */
    reportIn(outDir: string): string {
      const folder = outDir && resolve(outDir);
      need(folder === root || isWithin(root, folder), "报告路径不合法", "BAD_PATH");
      const report = join(folder, "report.html");
      need(existsSync(report), "报告还没生成", "NO_REPORT");
      return report;
    },
  };
}
