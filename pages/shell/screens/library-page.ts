/*
 * Draws the project library from shell.state and ties its controls back to that state. A control
 * changes the filter, keyword, sort mode or batch selection and then asks for a redraw;
 * renderLibrary derives the shown projects anew and hands the same list to the batch bar, the grid
 * and the empty state, so they agree. The order inside it matters: the folder filter is repaired
 * before projects are chosen, and the selection is trimmed before it is counted. Long grids are
 * drawn in part and grow through the observer in createLongLists, which calls renderLibrary again.
 */
import type { IconName } from "../../markup";
import { escapeHtml, icon, repaint } from "../markup";
import type { FolderMeta, ProjectMeta } from "../records";
import type { Shell } from "../shell";
import type { SortMode } from "../state";
import { projectCardMarkup } from "./cards";
import { createLongLists } from "./long-list";
import { element, selectAll, syncSelectAll, trimSelection } from "./selection";

const sortLabels: Record<SortMode, string> = {
  updated: "最近更新",
  created: "最近创建",
  name: "字母顺序",
};

/**
 * Keyword and name both go through this, so full-width ＡＢＣ becomes abc and finds abc 海报.
 */
const searchable = (text: string) => text.normalize("NFKC").toLocaleLowerCase("zh-CN");
/**
 * An unreadable date counts as 0, which puts the project last in the descending orders; NaN would
 * make the comparison meaningless.
 */
const instant = (time: string) => Date.parse(time) || 0;
const orders: Record<SortMode, (a: ProjectMeta, b: ProjectMeta) => number> = {
  updated: (a, b) => instant(b.updatedAt) - instant(a.updatedAt),
  created: (a, b) => instant(b.createdAt) - instant(a.createdAt),
  // With numeric, 第2集 stands before 第10集; comparing digit by digit would put 10 first.
  name: (a, b) => a.name.localeCompare(b.name, "zh-CN", { numeric: true }),
};

/** The projects of the grid, in the order in which they are shown. */
function visibleProjects(shell: Shell): ProjectMeta[] {
  const { projects, activeKind, activeFolderFilter: tab, keyword, sortMode } = shell.state;
  const wanted = searchable(keyword.trim());
  // filter returns a new array, so the in-place sort leaves the order of state.projects alone.
  return projects
    .filter(
      (project) =>
        project.kind === activeKind &&
        (tab === "all" || (tab === "ungrouped" ? isUngrouped(shell, project) : project.folderId === tab)) &&
        (!wanted || searchable(project.name).includes(wanted)),
    )
    .sort(orders[sortMode]);
}

/** A folder that the page does not know (yet) cannot show its projects. */
export const isUngrouped = (shell: Shell, project: ProjectMeta) => !shell.folderById(project.folderId);

export const folderIcon = (folder: FolderMeta) => icon(folder.exists ? "folder" : "alert");

export function installLibraryPage(shell: Shell): void {
  const { state } = shell;
  const grid = element("projectGrid");
  // Remembers how far the grid has grown; with 100 projects it draws 40, then 80, then the rest.
  const cards = createLongLists(renderLibrary);

  function renderTabs(): void {
    // Counts over the whole library, regardless of activeKind and keyword, so a tab's number can
    // exceed the cards shown under it.
    const count = (belongs: (project: ProjectMeta) => boolean) => state.projects.filter(belongs).length;
    const tab = (id: string, label: string, number: number, mark = "") =>
      `<button type="button" aria-pressed="${state.activeFolderFilter === id}" data-folder-tab="${escapeHtml(id)}">` +
      `${mark}<span>${escapeHtml(label)} (${number})</span></button>`;
    repaint(
      element("folderTabs"),
      tab("all", "全部", state.projects.length) +
        state.folders
          .map((folder) => {
            const number = count((project) => project.folderId === folder.id);
            return tab(folder.id, folder.name, number, folderIcon(folder));
          })
          .join("") +
        tab(
          "ungrouped",
          "未分组",
          count((project) => isUngrouped(shell, project)),
        ),
    );
  }

  function bannerMarkup(folder: FolderMeta): string {
    const id = escapeHtml(folder.id);
    const path = escapeHtml(folder.rootPath);
    const button = (action: string, iconName: IconName, label: string) =>
      `<button class="button small" type="button" data-lib-folder-action="${action}" data-folder-id="${id}">${icon(iconName)}${label}</button>`;
    // Entries whose condition fails are false or undefined, and the filter below drops them before
    // joining, as false would otherwise appear as text.
    const actions = [
      button("new-canvas", "plus", "新建画布"),
      button("assets", "images", "浏览素材"),
      button("settings", "settings", "KELVO.md 设定"),
      window.kelvoDesktop?.workspace && button("open-dir", "folder-open", "打开文件夹"),
      !folder.exists && button("relocate", "folder", "重新定位"),
    ];
    return (
      `<div class="banner-text"><h2>${folderIcon(folder)}<span>${escapeHtml(folder.name)}</span>` +
      `${folder.hasKelvoMd ? `<span class="badge accent">KELVO.md 已配置</span>` : ""}` +
      `${folder.exists ? "" : `<span class="badge warning">路径不存在</span>`}</h2>` +
      `<p title="${path}">${path}</p></div><div class="banner-actions">${actions.filter(Boolean).join("")}</div>`
    );
  }

  function renderProjectFolderTabsAndBanner(): void {
    const tab = state.activeFolderFilter;
    const folder = shell.folderById(tab);
    // The filter may name a folder that has been removed. Falling back to all happens before the
    // tabs are drawn, so one of them is marked as pressed.
    if (!folder && tab !== "all" && tab !== "ungrouped") state.activeFolderFilter = "all";
    renderTabs();
    const banner = element("folderBanner");
    if (!banner) return;
    banner.hidden = !folder;
    repaint(banner, folder ? bannerMarkup(folder) : "");
  }

  function renderBatchBar(shown: ProjectMeta[]): void {
    const { projectsBatchMode: on, projectsBatchSelected: selected } = state;
    const button = element<HTMLButtonElement>("projectsBatchButton");
    if (button) {
      const isEmpty = shown.length === 0;
      // A search keeps its place: the field in which one types would move.
      button.hidden = isEmpty && (button.hidden || state.keyword === "");
      // With a search running, a button that was visible turns invisible yet keeps its space; with
      // an empty keyword and no cards, it is hidden outright.
      button.style.visibility = isEmpty ? "hidden" : "";
      button.setAttribute("aria-pressed", String(on));
    }
    const bar = element("projectsBatchBar");
    if (!bar) return;
    bar.hidden = !on;
    // Equal sizes mean a full selection only because renderLibrary has already trimmed the
    // selection to the shown projects.
    syncSelectAll(element<HTMLInputElement>("projectsBatchAll"), selected, shown);
    element("projectsBatchCount")!.textContent = `已选 ${selected.size} 个画布`;
    const remove = element<HTMLButtonElement>("projectsBatchDelete")!;
    remove.disabled = selected.size === 0;
    remove.textContent = selected.size > 0 ? `删除所选 (${selected.size})` : "删除所选";
  }

  function renderEmptyState(shown: ProjectMeta[]): void {
    const empty = element("libraryEmpty");
    if (!empty || !grid) return;
    empty.hidden = shown.length > 0;
    grid.hidden = shown.length === 0;
    const searched = state.keyword.trim() !== "";
    element("emptyTitle")!.textContent = searched ? "没有匹配的画布" : "当前分类下暂无画布";
    element("emptyText")!.textContent = searched
      ? "换个关键词试试。"
      : "添加一个本地文件夹，或在文件夹里新建画布开始创作。";
    element<HTMLImageElement>("emptyImage")!.src =
      shell.ASSETS[state.theme === "dark" ? "emptyDark" : "emptyLight"];
  }

  function renderSort(): void {
    element("sortLabel")!.textContent = sortLabels[state.sortMode];
    for (const entry of document.querySelectorAll<HTMLElement>("#sortMenu [data-sort]")) {
      entry.setAttribute("aria-checked", String(entry.dataset.sort === state.sortMode));
    }
  }

  function renderLibrary(): void {
    if (grid && state.route === "projects") {
      renderProjectFolderTabsAndBanner();
      const shown = visibleProjects(shell);
      trimSelection(state.projectsBatchSelected, shown);
      // An empty grid offers nothing to select, so batch mode ends before the bar is drawn from
      // it.
      if (shown.length === 0) state.projectsBatchMode = false;
      renderBatchBar(shown);
      repaint(
        grid,
        cards.markup("grid", shown, (project) => projectCardMarkup(shell, project)),
      );
      // The observer must be attached to the end marker just drawn, since a repaint may have
      // replaced the previous one.
      cards.watch(grid);
      renderSort();
      renderEmptyState(shown);
      element("projectSearchClear")!.hidden = state.keyword === "";
    }
  }

  function render(): void {
    renderLibrary();
    shell.renderRecentProjects();
    shell.syncHomeProjectPicker();
    if (state.route === "canvas") shell.renderCanvasFolderBar();
  }

  function closeCardMenus(): void {
    for (const menu of grid?.querySelectorAll<HTMLElement>(".card-menu:not([hidden])") ?? []) {
      const button = menu.previousElementSibling as HTMLElement;
      // Focus moves to the button before the menu is hidden, since a hidden element cannot keep it
      // and the keyboard position would be lost.
      if (menu.contains(document.activeElement)) button.focus();
      menu.hidden = true;
      button.setAttribute("aria-expanded", "false");
    }
  }

  // A picture that is gone leaves the placeholder below it.
  document.addEventListener(
    "error",
    (event) => {
      // Error events of images do not bubble, so one listener on the document hears them only
      // through the capture flag below.
      const image = event.target as Element;
      if (image.matches?.(".cover > img, .row-thumb > img")) image.remove();
    },
    true,
  );

  // A changed search drops the grown length, so new results start with at most 40 cards.
  installControls(shell, () => {
    cards.shorten();
    renderLibrary();
  });
  Object.assign(shell, { closeCardMenus });
  Object.assign(shell.replica, { render });
}

/** The fixed controls of the page; `filtered` draws the grid from its start. */
function installControls(shell: Shell, filtered: () => void): void {
  const { state } = shell;
  const on = (id: string, type: string, handler: (event: Event) => void) =>
    element(id)?.addEventListener(type, handler);

  on("folderTabs", "click", (event) => {
    const tab = (event.target as Element).closest<HTMLElement>("[data-folder-tab]");
    if (!tab) return;
    state.activeFolderFilter = tab.dataset.folderTab!;
    shell.render();
  });

  const search = element<HTMLInputElement>("projectSearch");
  search?.addEventListener("input", () => {
    state.keyword = search.value;
    filtered();
  });
  on("projectSearchClear", "click", () => {
    // Setting the value from code fires no input event, so the redraw is requested here.
    state.keyword = search!.value = "";
    filtered();
    search!.focus();
  });

  // The closure looks up closeCardMenus at click time; installLibraryPage puts it on the shell
  // after installControls has run, so the method cannot be passed directly here.
  const closeSortMenu = dropdown("sortButton", "sortMenu", () => shell.closeCardMenus());
  const closeCreateMenu = dropdown("createButton", "createMenu", () => shell.closeCardMenus());
  Object.assign(shell, { closeSortMenu, closeCreateMenu });
  on("sortMenu", "click", (event) => {
    const entry = (event.target as Element).closest<HTMLElement>("[data-sort]");
    if (!entry) return;
    state.sortMode = entry.dataset.sort as SortMode;
    closeSortMenu();
    shell.render();
  });
  on("createMenu", "click", (event) => {
    if (!(event.target as Element).closest("[data-create]")) return;
    closeCreateMenu();
    shell.startNewCreation();
  });

  on("projectsBatchButton", "click", () => {
    state.projectsBatchMode = !state.projectsBatchMode;
    // Switching the mode in either direction starts from an empty selection.
    state.projectsBatchSelected.clear();
    shell.render();
  });
  on("projectsBatchCancel", "click", () => {
    state.projectsBatchMode = false;
    state.projectsBatchSelected.clear();
    shell.render();
    element("projectsBatchButton")?.focus();
  });
  on("projectsBatchAll", "change", (event) => {
    const all = (event.target as HTMLInputElement).checked;
    // Works on the filtered projects, including those the long list has not drawn yet, because
    // they count in the selection as well.
    selectAll(state.projectsBatchSelected, visibleProjects(shell), all);
    shell.render();
  });
  on("projectsBatchDelete", "click", () => {
    // Built from the state rather than the page, so undrawn cards are included. Batch mode ends in
    // the callback, not on opening the dialog.
    const chosen = state.projects.filter((project) => state.projectsBatchSelected.has(project.id));
    shell.openBatchDeleteModal(chosen, () => {
      state.projectsBatchMode = false;
    });
  });
}

/** A button that opens the menu below it; answers how to close it. */
function dropdown(buttonId: string, menuId: string, beforeOpening: () => void): () => void {
  const button = element(buttonId);
  const menu = element(menuId);
  const show = (open: boolean) => {
    if (!button || !menu) return;
    if (!open && menu.contains(document.activeElement)) button.focus();
    menu.hidden = !open;
    button.setAttribute("aria-expanded", String(open));
  };
  button?.addEventListener("click", () => {
    // The menu's own state decides, read before anything changes: a hidden menu opens, a visible
    // one closes.
    const open = menu?.hidden === true;
    if (open) beforeOpening();
    show(open);
    if (open) menu?.querySelector<HTMLElement>("[aria-checked='true'], .menu-item")?.focus();
  });
  return () => show(false);
}
