import { createHash } from "node:crypto";

export const UNNAMED = "未分组";

/** What no file's name may hold, and line ends. Other signs have stood in names wherever they may. */
const UNSEEN = process.platform === "win32" ? /[\0-\x1f]/g : /[\0\r\n\t]/g;

/** The part of the file's name that people can read. */
function safeName(projectName: string): string {
  const text = (projectName || UNNAMED)
    .replace(/[\\/:*?"<>|]/g, "_")
    .replace(UNSEEN, " ")
    .trim()
    .slice(0, 40);
  return text || UNNAMED;
}

/** Two names that read alike, or share their beginning, still get files of their own. */
export const fileFor = (projectName: string) =>
  `${safeName(projectName)}-${createHash("sha1").update(projectName, "utf8").digest("hex").slice(0, 8)}.json`;
