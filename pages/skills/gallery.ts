/*
 * Picks the skills that belong in one category and match a keyword, puts them in order, and writes
 * the chips and rows as HTML strings. No state is kept here: category, keyword and the id of the
 * open skill come in as arguments. The heading and the empty text depend on category and keyword,
 * so galleryMarkup needs the same two values that gallerySkills was given.
 */
import { DRAMA_GENRE_SKILL_IDS } from "../../common/drama-genres";
import { SKILL_ROLES } from "../../common/skill-groups";
import type { SkillEntry } from "../conversation/skills/catalogue";
import { escapeHtml, icon } from "../markup";
import { coverMarkup, mediumOf } from "./media";
import { CATEGORY_LABEL, CATEGORY_ORDER, DESCRIPTIONS } from "./tables";

/** What leads its category, in this order. */
const LEADING: Record<string, string[]> = {
  爆款涨粉: Object.keys(SKILL_ROLES),
  短剧带货: [...DRAMA_GENRE_SKILL_IDS],
};

export const isInGallery = ({ showInGallery, cover }: SkillEntry) => showInGallery || !!mediumOf(cover);

export const summaryOf = ({ id, summary }: SkillEntry): string => DESCRIPTIONS[id]?.summary ?? summary;

const categoriesOf = ({ categories, isFeatured }: SkillEntry): string[] =>
  isFeatured ? [...categories, "featured"] : categories;

/** The chips: only categories that some skill has. */
export const offeredCategories = (skills: readonly SkillEntry[]): string[] =>
  CATEGORY_ORDER.filter((key) => key === "all" || skills.some((skill) => categoriesOf(skill).includes(key)));

export function gallerySkills(
  skills: readonly SkillEntry[],
  category: string,
  keyword: string,
): SkillEntry[] {
  const wanted = keyword.trim().toLowerCase();
  // A blank keyword becomes "" after trimming, and every text includes "", so then the category
  // alone decides.
  const found = skills.filter((skill) => {
    const categories = categoriesOf(skill);
    if (category !== "all" && !categories.includes(category)) return false;
    const text = [skill.name, skill.id, skill.summary, summaryOf(skill), ...categories].join(" ");
    return text.toLowerCase().includes(wanted);
  });
  const leading = LEADING[category] ?? [];
  // Ids outside the leading list all get its length as rank. With two leading ids the ranks are 0,
  // 1 and then 2 for the rest, which keep the library's order because the sort is stable.
  const rank = ({ id }: SkillEntry) => (leading.includes(id) ? leading.indexOf(id) : leading.length);
  // Sorting in place is harmless here, since filter has already made a new array.
  return found.sort((one, other) => rank(one) - rank(other));
}

export const chipsMarkup = (offered: string[], category: string): string =>
  offered
    .map((key) => {
      const isOn = key === category;
      // The number is the place in CATEGORY_ORDER, not among the offered chips, so a chip keeps
      // its id when others drop out: 短剧带货 is 2 either way.
      const id = `skills-category-${CATEGORY_ORDER.indexOf(key as (typeof CATEGORY_ORDER)[number])}`;
      return `<button type="button" role="tab" id="${id}" aria-controls="skillsSkillsPanel" aria-selected="${isOn}" tabindex="${isOn ? 0 : -1}" data-category="${key}">${CATEGORY_LABEL[key] ?? key}</button>`;
    })
    .join("");

function rowMarkup(skill: SkillEntry, isOpen: boolean): string {
  const summary = summaryOf(skill);
  return (
    `<button type="button" class="skill-row card" data-skill="${escapeHtml(skill.id)}" aria-label="${escapeHtml(`查看${skill.name}`)}" aria-expanded="${isOpen}">` +
    `${coverMarkup(mediumOf(skill.cover))}<span class="skill-about"><strong>${escapeHtml(skill.name)}</strong>` +
    `${summary ? `<small>${escapeHtml(summary)}</small>` : ""}</span>${icon("chevron-right")}</button>`
  );
}

export function galleryMarkup(skills: SkillEntry[], category: string, keyword: string, open: string): string {
  const label = CATEGORY_LABEL[category];
  const none = keyword.trim() ? "没有找到技能，可换个关键词再搜。" : "这个分类暂时没有技能。";
  return (
    `<h2>${label ? `${label}技能` : category}<span role="status">${skills.length} 项</span></h2>` +
    (skills.length > 0
      ? `<div class="skill-rows">${skills.map((skill) => rowMarkup(skill, skill.id === open)).join("")}</div>`
      : `<p class="empty">${none}</p>`)
  );
}
