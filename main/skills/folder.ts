import { existsSync } from "node:fs";
import { join } from "node:path";
import { trimmedText } from "../../common/values";

/** What comes with the program, then the user's own, which no update touches. */
export const skillLibraries = (appRoot: string, userData: string) => [
  join(appRoot, "skills"),
  join(userData, "skills"),
];

const ID = /^[a-z0-9][a-z0-9-]*$/i;

export const isSkillId = (id: string) => ID.test(id);

/**
 * The folder of a skill, whose name is its id, in the first library that has it; null when the id could name anything
 * else.
 */
export function skillFolder(libraries: readonly string[], id: unknown): string | null {
  const name = trimmedText(id);
  if (!isSkillId(name)) return null;
  const folders = libraries.map((library) => join(library, name));
  return folders.find((folder) => existsSync(folder)) ?? folders[0];
}
