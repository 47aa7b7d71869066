/*
 * Connects four skills channels to one store. The card list gets its ok wrapper here, while
 * listFiles and readFile already answer with a Reply, which is passed on as it is.
 */
import { join } from "node:path";
import { channels as table } from "../../common/channels";
import type { MainChannels } from "../channels";
import type { SkillStore } from "./store";

export { createSkillStore, type SkillStore } from "./store";

/** Answers the skills page. */
export function answerSkills({ handle }: Pick<MainChannels, "handle">, store: SkillStore) {
  handle(table.skills.list, () => ({ ok: true as const, data: store.cards() }));
  handle(table.skills.place, ({ id }) => join(store.ownFolder, id, "SKILL.md"));
  handle(table.skills.files, ({ id }) => store.listFiles(id));
  handle(table.skills.read, ({ id, path, limit }) => store.readFile(id, path, { limit }));
}
