import { existsSync } from "node:fs";
import { cp, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { need } from "../../video/bench";
import type { Tell } from "../progress";

const ENGINE_VERSION = "1-kelvo2";

export const holdsEngine = (folder: string) => existsSync(join(folder, "ozodo_video/__init__.py"));

/** The Python engine runs from a copy in the user's own folder, where it may write. */
export async function ensureEngine(source: string, own: string, tell: Tell): Promise<string> {
  const home = join(own, "diz-ozodo-engine", ENGINE_VERSION);
  if (holdsEngine(home)) return home;
  tell({ stage: "准备引擎", percent: 0.02, line: "解压拆解引擎" });
  // Beside its place first: a copy that is cut off must not count as one.
  const unfinished = `${home}.part`;
  const remove = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {});
  await Promise.all([remove(home), remove(unfinished)]);
  await cp(source, unfinished, { recursive: true, filter: (path) => basename(path) !== "__pycache__" })
    .then(() => rename(unfinished, home))
    .catch(() => remove(unfinished));
  need(
    holdsEngine(home),
    "拆解引擎解压失败",
    "ENGINE_COPY_FAILED",
    "删掉 ~/.kelvo-design/diz-ozodo-engine 后重试",
  );
  return home;
}
