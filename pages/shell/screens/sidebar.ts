/*
 * Paints the sidebar's folder groups and the list of projects without a folder from the shell's
 * state, and wires the controls around them. A click or change handler only alters `state`; the
 * wrapper `on` then calls `renderRecentProjects`, which rebuilds both lists from it. Rendering
 * also writes back: it drops the expanded and batch flags when the rows no longer support them.
 * Other modules reach the painting and the row marking through `shell`.
 */
import { newestFirst } from "../library/projects";
import { icon, inPlaceOf, repaint } from "../markup";
import { canvas } from "../reach";
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";
import { isUngrouped } from "./library-page";
import { createLongLists } from "./long-list";
import { element, selectAll, syncSelectAll, trimSelection } from "./selection";
import { folderGroupMarkup, recentProjectMarkup } from "./sidebar-rows";

/**
 * Rows shown while the list is not expanded. With 11 projects the toggle offers the other 3; with
 * 8 or fewer it is hidden.
 */
const RECENT_PROJECTS_DEFAULT_LIMIT = 8;

/** The sidebar's project section: the folder tree and the projects without a folder. */
export function installSidebar(shell: Shell): void {
  const { state } = shell;
  const lists = createLongLists(renderRecentProjects);

  // `filter` makes a new array, so the in-place `sort` leaves the order of `state.projects` alone.
  const recentProjectsAllItems = () =>
    state.projects.filter((project) => isUngrouped(shell, project)).sort(newestFirst);
  // The rows on display, which are also the ones that batch mode works on.
  const shownRows = (all: ProjectMeta[]) =>
    state.recentExpanded ? all : all.slice(0, RECENT_PROJECTS_DEFAULT_LIMIT);

  // A folder without projects still gets its group, with a count of 0. The list keys start with
  // `in `, which keeps them apart from `ungrouped`.
  function renderFolderTree(): void {
    const groups = state.folders.map((folder) => {
      const own = state.projects.filter((project) => project.folderId === folder.id).sort(newestFirst);
      return folderGroupMarkup(
        folder,
        own.length,
        lists.markup(`in ${folder.id}`, own, (project) =>
          recentProjectMarkup(shell, project, { inFolder: true }),
        ),
      );
    });
    repaint(element("folderTree"), groups.join(""));
  }

  // `total` counts the projects before the cut to the limit.
  function renderExpandToggle(total: number): void {
    const toggle = element("recentExpandToggle");
    if (!toggle) return;
    const hidden = total - RECENT_PROJECTS_DEFAULT_LIMIT;
    toggle.hidden = hidden <= 0 || state.ungroupedCollapsed;
    // The label would otherwise speak of zero or fewer remaining projects.
    if (hidden <= 0) return;
    toggle.innerHTML = state.recentExpanded
      ? `${icon("chevron-up")}隐藏其余 ${hidden} 个`
      : `${icon("chevron-down")}展开其余 ${hidden} 个`;
    toggle.title = state.recentExpanded
      ? `隐藏其余 ${hidden} 个，仅显示前 ${RECENT_PROJECTS_DEFAULT_LIMIT} 个`
      : `展开查看全部 ${total} 个项目`;
  }

  // Relies on `renderUngrouped` having trimmed the selection first, since the delete button shows
  // and depends on its size.
  function renderBatchBar(rows: ProjectMeta[]): void {
    const { recentBatchMode: on, recentBatchSelected: selected } = state;
    element("recentBatchButton")!.hidden = on || rows.length === 0;
    element("recentBatchBar")!.hidden = !on;
    syncSelectAll(element<HTMLInputElement>("recentBatchAll"), selected, rows);
    const remove = element<HTMLButtonElement>("recentBatchDelete")!;
    remove.disabled = selected.size === 0;
    remove.textContent = selected.size > 0 ? `删除 (${selected.size})` : "删除";
  }

  function renderUngrouped(): void {
    const all = recentProjectsAllItems();
    // A list that shrinks to the limit forgets its expansion, so growing from 8 to 9 again shows 8
    // rows and the toggle.
    if (all.length <= RECENT_PROJECTS_DEFAULT_LIMIT) state.recentExpanded = false;
    const rows = shownRows(all);
    trimSelection(state.recentBatchSelected, rows);
    // Has to precede `renderBatchBar`, which reads the flag; otherwise the bar would stay up with
    // no rows to choose.
    if (rows.length === 0) state.recentBatchMode = false;

    const folders = state.folders.length > 0;
    // With folders present the header stays even when no project is ungrouped.
    element("ungroupedHeader")!.hidden = rows.length === 0 && !folders;
    element("ungroupedToggle")!.setAttribute("aria-expanded", String(!state.ungroupedCollapsed));
    renderBatchBar(rows);
    renderExpandToggle(all.length);

    const list = element("recentProjects")!;
    list.hidden = state.ungroupedCollapsed;
    const hint = folders
      ? "暂无未分组画布（可拖入上方文件夹）"
      : "暂无本地画布，点击右上角添加文件夹或开始创作";
    // No rows give no markup, and the hint takes their place.
    const markup = lists.markup("ungrouped", rows, (project) => recentProjectMarkup(shell, project));
    repaint(list, markup || `<p class="recent-empty">${hint}</p>`);
  }

  /** Marks the rows of the project that is on the canvas, while the canvas is the page shown. */
  function markActiveRows(): void {
    const shown = state.route === "canvas" ? (canvas()?.getProjectName() ?? "").trim() : "";
    for (const row of element("sidebarProjectsScroll")?.querySelectorAll(".recent-row") ?? []) {
      const open = row.querySelector<HTMLElement>(".recent-item")!;
      // Rows are matched by project name, not by id. The check for an empty name keeps rows
      // unmarked when no named canvas is shown.
      const active = shown !== "" && open.dataset.openWorkspace === shown;
      row.classList.toggle("active", active);
      open.classList.toggle("active", active);
      if (active) open.setAttribute("aria-current", "page");
      else open.removeAttribute("aria-current");
    }
  }

  function renderRecentProjects(): void {
    if (!element("ungroupedSection")) return;
    // Read before painting: when a repaint removes the focused element, the browser moves focus to
    // the body.
    const focused = document.activeElement as HTMLElement | null;
    renderFolderTree();
    renderUngrouped();
    lists.watch(element("sidebarProjectsScroll"));
    markActiveRows();
    // A project that changed its folder takes the keyboard along.
    if (focused && !focused.isConnected && document.activeElement === document.body)
      inPlaceOf(focused)?.focus();
  }

  /** `next` takes the keyboard when the control itself disappears. */
  const on = (id: string, type: string, handler: (event: Event) => void, next = "") =>
    element(id)?.addEventListener(type, (event) => {
      // The handler runs before the repaint, which reads what it changed. Focus moves last because
      // `next` may be hidden until then, as the batch button is during batch mode.
      handler(event);
      renderRecentProjects();
      element(next)?.focus();
    });
  // Changes state only; painting is left to the caller, which for the cancel button is `on`.
  const leaveBatchMode = () => {
    state.recentBatchMode = false;
    state.recentBatchSelected.clear();
  };
  on("ungroupedToggle", "click", () => {
    state.ungroupedCollapsed = !state.ungroupedCollapsed;
  });
  on("recentExpandToggle", "click", () => {
    state.recentExpanded = !state.recentExpanded;
  });
  // Opens the section too, as its rows could not be ticked while collapsed.
  const enterBatchMode = () => {
    state.recentBatchMode = true;
    state.ungroupedCollapsed = false;
  };
  on("recentBatchButton", "click", enterBatchMode, "recentBatchAll");
  on("recentBatchCancel", "click", leaveBatchMode, "recentBatchButton");
  // Covers only the displayed rows: 8 of 11 while the list is not expanded.
  on("recentBatchAll", "change", (event) => {
    const all = (event.target as HTMLInputElement).checked;
    selectAll(state.recentBatchSelected, shownRows(recentProjectsAllItems()), all);
  });
  // Ids are resolved against the current projects, so one that no longer exists drops out. Batch
  // mode stays on after this click; `leaveBatchMode` goes along as the dialog's completion
  // callback.
  on("recentBatchDelete", "click", () => {
    const chosen = state.projects.filter((project) => state.recentBatchSelected.has(project.id));
    shell.openBatchDeleteModal(chosen, leaveBatchMode);
  });

  Object.assign(shell, { renderRecentProjects, markActiveRows });
}
