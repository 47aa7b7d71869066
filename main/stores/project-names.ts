import { createHash } from "node:crypto";

export const UNNAMED = "未分组";

/** The part of the file's name that people can read. */
function safeName(projectName: string): string {
  const text = (projectName || UNNAMED)
    .replace(/[\\/:*?"<>|]/g, "_")
    .replace(/[\r\n\t]/g, " ")
    .trim()
    .slice(0, 40);
  return text || UNNAMED;
}

/** Two names that read alike, or share their beginning, still get files of their own. */
export const fileFor = (projectName: string) =>
  `${safeName(projectName)}-${createHash("sha1").update(projectName, "utf8").digest("hex").slice(0, 8)}.json`;
