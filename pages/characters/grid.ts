/*
 * Filters people by section and title and turns them into markup for tabs and picture buttons. The
 * functions keep no state: callers pass in the list, the current section and whether adult
 * pictures may be seen, and read the choice back from data-section and data-person.
 */
import { type ListedPortrait, PORTRAIT_SECTIONS } from "../../common/records/gallery";
import { escapeHtml, icon, sourceOf } from "../shell/markup";

/**
 * An empty section or a blank search sets no limit.
 */
export function matching(people: ListedPortrait[], section: string, search: string): ListedPortrait[] {
  const word = search.trim().toLowerCase();
  return people.filter(
    ({ 标题, 分区 }) => (!section || 分区 === section) && 标题.toLowerCase().includes(word),
  );
}

/**
 * Counts with an empty search, so the numbers on the tabs stay put while the user types.
 */
export function sectionTabs(people: ListedPortrait[], current: string): string {
  const tab = (value: string, name: string) =>
    `<button type="button" data-section="${value}" aria-pressed="${value === current}">` +
    `<span>${name} (${matching(people, value, "").length})</span></button>`;
  return tab("", "全部") + PORTRAIT_SECTIONS.map((section) => tab(section, section)).join("");
}

export const gridMarkup = (people: ListedPortrait[], unlocked: boolean): string =>
  people
    .map(({ id, 标题, 分区, 缩略图, adult }) => {
      // Covering affects the picture alone; the name and section stay readable.
      const covered = adult && !unlocked;
      return (
        `<button class="person" type="button" data-person="${escapeHtml(id)}" title="${escapeHtml(标题)}">` +
        `<span class="person-picture${covered ? " is-covered" : ""}"><img src="${sourceOf(缩略图)}" alt="" loading="lazy" decoding="async" />${covered ? icon("eye-off") : ""}</span>` +
        `<strong>${escapeHtml(标题)}</strong><small>${escapeHtml(分区)}</small></button>`
      );
    })
    .join("");
