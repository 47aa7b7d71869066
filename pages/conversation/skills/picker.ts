/*
 * Fills the shared picker popover with the skill panel: a search field, category tabs, the list of
 * matches and two actions. The tab, the query and the cursor live in the shell's state, and the
 * markup is built from them each time. The general picker drives the panel through the hooks in
 * pickerPanels.skill, while the listeners here handle typing, keys and hovering. Hovering and
 * moving the cursor both lead to the same preview.
 */
import { escapeHtml, icon } from "../../shell/markup";
import type { Shell } from "../../shell/shell";
import type { SkillEntry } from "./catalogue";
import { openCreateSkillModal } from "./create";
import { createSkillPreview } from "./preview";
import { filteredSkills, type SkillTab, skillTabList } from "./tabs";

declare module "../../shell/shell" {
  interface Shell {
    hideSkillPreview(): void;
    handleSkillAction(action: string): void;
  }
}

const TABS_SHOWN = 6;
/** A key press is a clear wish; the delay spares the skills that are only passed. */
const KEYBOARD_PREVIEW_MS = 140;

/** The panel in which a skill is looked for and chosen. */
export function installSkillPicker(shell: Shell): void {
  const { state } = shell;
  const popover = document.getElementById("composerPicker")!;
  const preview = createSkillPreview(shell);
  // Taken once, so it must remain the very array that loadSkills refills in place.
  const { skills } = shell;
  const found = () => filteredSkills(skills, state.skillTab, state.skillQuery);

  function rowMarkup({ id, name, summary }: SkillEntry, at: number, cursor: number): string {
    // The two marks are independent: "active" is the chosen skill, "cursor" the row that the
    // keyboard has reached.
    const marks = [id === state.skillId && "active", at === cursor && "cursor"].filter(Boolean);
    return (
      `<button type="button" class="picker-row ${marks.join(" ")}" data-skill-id="${escapeHtml(id)}">` +
      `<span class="picker-text"><span><strong>${escapeHtml(name)}</strong><code>/${escapeHtml(id)}</code></span>` +
      `<small>${escapeHtml(summary || " ")}</small></span>${id === state.skillId ? icon("check") : ""}</button>`
    );
  }

  function listMarkup(): string {
    const list = found();
    // The list may have become shorter than the stored cursor: 5 in a list of three rows becomes
    // 2. An empty list gives 0.
    const cursor = Math.max(0, Math.min(state.skillCursor, list.length - 1));
    const rows = list.map((skill, at) => rowMarkup(skill, at, cursor));
    const empty = state.skillQuery.trim() ? "没有找到技能，可换个关键词再搜。" : "这个分类暂时没有技能。";
    return rows.join("") || `<p class="picker-empty">${empty}</p>`;
  }

  function tabsMarkup(): string {
    const tabs = skillTabList(skills);
    // Makes the same button for both places. The role and the matching aria attribute differ
    // between a tab and a menu item.
    const button = (role: string, mark: string, itemClass: string) => (tab: SkillTab) => {
      const current = tab.id === state.skillTab;
      return `<button type="button" role="${role}" ${mark}="${current}" class="${itemClass}${current ? " active" : ""}" data-skill-tab="${escapeHtml(tab.id)}">${escapeHtml(tab.label)}</button>`;
    };
    // Of nine tabs, six stand in the row and three go into the menu.
    const shown = tabs.slice(0, TABS_SHOWN).map(button("tab", "aria-selected", "skill-tab"));
    const more = tabs.slice(TABS_SHOWN);
    // The menu's button is marked as active when the current tab is hidden inside it.
    const isMore = more.some(({ id }) => id === state.skillTab);
    const menu =
      more.length === 0
        ? ""
        : `<div class="skill-more"><button type="button" class="skill-tab${isMore ? " active" : ""}" data-skill-more aria-haspopup="menu" aria-expanded="false">更多${icon("chevron-down")}</button>` +
          `<div class="menu" id="skillMoreMenu" role="menu" hidden>${more.map(button("menuitemradio", "aria-checked", "menu-item")).join("")}</div></div>`;
    return `<div class="skill-tabs"><div role="tablist" aria-label="技能分类">${shown.join("")}</div>${menu}</div>`;
  }

  const panelMarkup = () =>
    `<div class="picker-head"><h2>Skill<span class="skill-help" title="Skill 是一套现成的做法，选中后 Agent 按它的步骤完成任务">${icon("help")}</span></h2><div class="search-field">${icon("search")}` +
    `<input class="input" type="search" id="skillPanelSearch" placeholder="搜索 Skill" aria-label="搜索 Skill" autocomplete="off" spellcheck="false" value="${escapeHtml(state.skillQuery)}" /></div></div>` +
    `${tabsMarkup()}<div class="picker-list" id="skillPanelList">${listMarkup()}</div>` +
    `<div class="picker-foot"><button type="button" class="button small" data-skill-action="explore">${icon("search")}探索更多</button>` +
    `<button type="button" class="button small primary" data-skill-action="create">${icon("plus")}创建</button></div>`;

  function focusSearch(): void {
    const search = popover.querySelector<HTMLInputElement>("#skillPanelSearch");
    search?.focus();
    // The caret goes to the end, so that typing continues the query after the field was built
    // anew.
    search?.setSelectionRange(search.value.length, search.value.length);
  }

  // Bound to the popover, which stays while its content is replaced.
  popover.addEventListener("input", (event) => {
    const search = event.target as HTMLInputElement;
    if (search.id !== "skillPanelSearch") return;
    Object.assign(state, { skillQuery: search.value, skillCursor: 0 });
    // Just the list is replaced. Drawing the whole panel would swap the search field under the
    // user's typing and lose its focus.
    popover.querySelector("#skillPanelList")!.innerHTML = listMarkup();
    preview.hide();
  });
  popover.addEventListener("keydown", (event) => {
    // While an input method is composing, Enter and the arrows belong to its candidates.
    if ((event.target as Element).id !== "skillPanelSearch" || event.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const taken = step ? shell.movePickerCursor(step) : event.key === "Enter" && shell.choosePickerCursor();
    // Other keys, and moves that the picker did not take, keep their usual effect in the field.
    if (taken) event.preventDefault();
  });

  let hovered = "";
  const rowOf = (id = "") => skills.find((skill) => skill.id === id);
  popover.addEventListener("pointerover", (event) => {
    // Other pickers use the same popover, and their rows have no skill preview.
    if (state.composerPicker !== "skill") return;
    const id = (event.target as Element).closest<HTMLElement>("[data-skill-id]")?.dataset.skillId ?? "";
    // The event also fires between the parts of one row, which must not start the preview again.
    // Leaving the rows gives an empty id and hides it.
    if (id === hovered) return;
    hovered = id;
    const skill = rowOf(id);
    if (skill) preview.schedule(skill);
    else preview.hide();
  });

  shell.pickerPanels.skill = {
    // The query and the cursor start afresh, while the tab chosen last is kept.
    opening: (query) => Object.assign(state, { skillQuery: query, skillCursor: 0 }),
    markup: panelMarkup,
    opened(_, typed) {
      // When the panel was opened by typing in a composer, the focus stays there so that the
      // typing can go on.
      if (!typed) requestAnimationFrame(focusSearch);
    },
    moved(row, at) {
      state.skillCursor = at;
      const skill = rowOf(row.dataset.skillId);
      if (skill) preview.schedule(skill, KEYBOARD_PREVIEW_MS);
    },
    refreshed() {
      // The content was rebuilt, so the preview's row is gone and the new search field needs the
      // focus.
      preview.hide();
      focusSearch();
    },
  };
  Object.assign(shell, {
    hideSkillPreview() {
      // Forgotten as well, so that pointing at the same row again brings the preview back.
      hovered = "";
      preview.hide();
    },
    handleSkillAction(action) {
      if (action === "create") openCreateSkillModal(shell);
      else if (action === "explore") {
        shell.closeComposerPicker();
        shell.navigate("skills");
      }
    },
  } satisfies Partial<Shell>);
}
