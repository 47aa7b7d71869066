/*
 * Turns the skills into a row of tabs, and a tab with a search query into the skills to show. A
 * category tab has the category itself as its id, so the filter can look that id up in a skill's
 * categories without a table between them.
 */
import { matchesSkill, type SkillEntry } from "./catalogue";

const SKILL_CATEGORY_ORDER = ["爆款涨粉", "短剧带货", "商业营销", "影视短片", "动画视觉", "知识音画"];
/** Before the user's own skills. */
const PINNED_TOP_SKILL_TABS = new Set(["爆款涨粉", "短剧带货"]);

export interface SkillTab {
  id: string;
  label: string;
}

/** Only categories that some skill has; what the order does not know comes last. */
export function skillTabList(skills: readonly SkillEntry[]): SkillTab[] {
  const found = new Set(skills.flatMap(({ categories }) => categories));
  // A set keeps the place of the first insertion, so known categories stay in their order and new
  // ones follow as they were found.
  const ordered = [...new Set([...SKILL_CATEGORY_ORDER, ...found])].filter((category) => found.has(category));
  const tab = (category: string) => ({ id: category, label: category });
  return [
    { id: "all", label: "全部" },
    ...ordered.filter((category) => PINNED_TOP_SKILL_TABS.has(category)).map(tab),
    { id: "mine", label: "我的" },
    { id: "featured", label: "精选" },
    ...ordered.filter((category) => !PINNED_TOP_SKILL_TABS.has(category)).map(tab),
  ];
}

function isInTab({ id, categories, isFeatured }: SkillEntry, tab: string): boolean {
  if (tab === "all") return true;
  if (tab === "mine") return id.startsWith("custom-");
  return tab === "featured" ? isFeatured : categories.includes(tab);
}

export const filteredSkills = (skills: readonly SkillEntry[], tab: string, query: string): SkillEntry[] =>
  skills.filter((skill) => isInTab(skill, tab) && matchesSkill(skill, query));
