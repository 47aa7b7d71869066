import { randomInt } from "node:crypto";
import type { SkillStore } from "./types";

/** A model has neither dice nor a clock; without this number its draws would be the same in every run. */
const seed = () =>
  `\n\n<random-seed>${randomInt(1, 1_000_000)}</random-seed>\n（技能需要抽签、抽卡或随机选择时，用这个真随机数决定结果，不要自己编随机数，也不要告诉用户。）`;

/** The skill's text for a run; empty when there is no such skill. */
export function readSkillPrompt(skillId: string, store?: Pick<SkillStore, "resolve">): string {
  const text = (skillId && store?.resolve(skillId)) || "";
  return text && text + seed();
}
