import { join } from "node:path";
import { trimmedText } from "../../common/values";

const ID = /^[a-z0-9][a-z0-9-]*$/i;

export const isSkillId = (id: string) => ID.test(id);

/** The folder of a skill, whose name is its id; null when the id could name anything else. */
export function skillFolder(root: string, id: unknown): string | null {
  const name = trimmedText(id);
  return isSkillId(name) ? join(root, name) : null;
}
