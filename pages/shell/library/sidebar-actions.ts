/*
 * Keeps its listeners on the one container around the sidebar's projects, so rows that are drawn
 * again need none of their own. A click is looked up in an ordered table of data attributes and
 * passed to the shell, with project ids first resolved to their records. A right click on a folder
 * header opens that folder's menu at the pointer. A drag keeps its project's id in a variable of
 * the closure until the drop or the end of the drag, and the drop passes project and folder id to
 * the shell.
 */
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";
import { toggleSelected } from "./actions";

/** Clicks, the folder menu and drag and drop in the sidebar's project area. */
export function installSidebarActions(shell: Shell): void {
  const area = document.getElementById("sidebarProjectsScroll");
  if (!area) return;
  installClicks(shell, area);
  installDragging(shell, area);

  area.addEventListener("contextmenu", (event) => {
    // The press must be in the header, but the id is on the group around it. Elsewhere in the
    // group the event is left alone.
    const header = (event.target as Element).closest(".folder-header");
    const folderId = header?.closest<HTMLElement>(".folder-group")?.dataset.folderId;
    if (!folderId) return;
    event.preventDefault();
    shell.openFolderContextMenu(folderId, { x: event.clientX, y: event.clientY });
  });
}

function installClicks(shell: Shell, area: HTMLElement): void {
  const { state } = shell;
  const projectById = (id: string) => state.projects.find((project) => project.id === id);

  function toggleFolderMenu(id: string, button: HTMLElement): void {
    const menu = document.getElementById("folderContextMenu");
    // A second press on the same folder's button closes the menu. If the menu is open for another
    // folder the ids differ, and it is opened for this one.
    if (menu && !menu.hidden && menu.dataset.folderId === id) shell.closeFolderContextMenu();
    else shell.openFolderContextMenu(id, button);
  }

  function toggleFolder(id: string): void {
    const folder = shell.folderById(id);
    if (!folder) return;
    folder.collapsed = !folder.collapsed;
    shell.persistFolders();
    shell.renderRecentProjects();
    // Without the desktop bridge the whole chain is skipped. A rejected update is dropped, so the
    // fold that was saved and drawn above stays.
    window.kelvoDesktop?.workspace.updateFolder({ id, collapsed: folder.collapsed }).catch(() => {});
  }

  type Action = [attribute: string, run: (value: string, button: HTMLElement) => unknown, stops?: "stops"];
  /** The first that the click is in decides; those that open something keep the click from the page. */
  const actions: Action[] = [
    ["data-new-in-folder", (id) => shell.createCanvasInFolder(id), "stops"],
    ["data-folder-menu", toggleFolderMenu, "stops"],
    ["data-toggle-folder", toggleFolder],
    [
      "data-batch-toggle-recent",
      (id) => {
        toggleSelected(state.recentBatchSelected, id);
        shell.renderRecentProjects();
      },
    ],
    ["data-move-project", (id) => openFor(id, shell.openMoveProjectModal), "stops"],
    ["data-delete-project", (id) => openFor(id, shell.openDeleteModal), "stops"],
    ["data-rename-project", (id) => openFor(id, shell.openRenameModal), "stops"],
    ["data-open-workspace", (name) => shell.openWorkspace(name)],
  ];
  // The table above may name this before it is set, because its functions run only on a click. A
  // project that has left the state by then opens nothing.
  const openFor = (id: string, open: (project: ProjectMeta) => void) => {
    const project = projectById(id);
    if (project) open(project);
  };

  area.addEventListener("click", (event) => {
    for (const [attribute, run, stops] of actions) {
      // The order of the table outranks nesting: a delete button inside an element with
      // data-open-workspace deletes, because its entry comes first.
      const button = (event.target as Element).closest<HTMLElement>(`[${attribute}]`);
      if (!button) continue;
      if (stops) event.stopPropagation();
      // The second press of a double click would make a second canvas.
      if (attribute === "data-new-in-folder" && event.detail > 1) return;
      void run(button.getAttribute(attribute)!, button);
      return;
    }
  });
}

/** A project's row can be dropped on a folder, or on 未分组 to leave its folder. */
function installDragging(shell: Shell, area: HTMLElement): void {
  // Empty while no project row is being dragged, so files or text from elsewhere find no target
  // here. The browser also hides the dragged data until the drop, so dragover could not read the
  // id from the event.
  let draggingProjectId = "";

  const targetOf = (event: Event) =>
    (event.target as Element).closest<HTMLElement>(".folder-group[data-folder-id], #ungroupedSection");
  function mark(target: Element | null): void {
    for (const marked of area.querySelectorAll(".is-drop-target")) {
      if (marked !== target) marked.classList.remove("is-drop-target");
    }
    target?.classList.add("is-drop-target");
  }

  area.addEventListener("dragstart", (event) => {
    const row = (event.target as Element).closest<HTMLElement>(".recent-row[data-recent-id]");
    // In batch mode the id stays empty, and dragover then accepts nothing.
    if (!row || shell.state.recentBatchMode) return;
    draggingProjectId = row.dataset.recentId!;
    row.classList.add("is-dragging");
    event.dataTransfer!.effectAllowed = "move";
    // As plain text it could be dropped into a text box.
    event.dataTransfer!.setData("application/x-kelvo-project", draggingProjectId);
  });
  area.addEventListener("dragover", (event) => {
    const target = draggingProjectId && targetOf(event);
    if (!target) return;
    // Without this the browser refuses the drop and sends no drop event.
    event.preventDefault();
    event.dataTransfer!.dropEffect = "move";
    mark(target);
  });
  area.addEventListener("dragleave", (event) => {
    const target = targetOf(event);
    // Moving onto a child of the folder also sends dragleave; the mark stays as long as the
    // pointer goes to something inside the target.
    if (target && !target.contains(event.relatedTarget as Node | null))
      target.classList.remove("is-drop-target");
  });
  area.addEventListener("drop", (event) => {
    mark(null);
    const target = targetOf(event);
    const id = draggingProjectId;
    // Cleared here as well as on dragend, which does not reach this area if the row has been
    // removed from the page by then.
    draggingProjectId = "";
    if (!target || !id) return;
    event.preventDefault();
    const project = shell.state.projects.find((entry) => entry.id === id);
    // A target without a folder id gives "", which takes the project out of its folder.
    if (project) void shell.moveProjectToFolder(project, target.dataset.folderId ?? "");
  });
  // Comes after a cancelled drag too, where no drop has cleared the id and the marks.
  area.addEventListener("dragend", () => {
    draggingProjectId = "";
    mark(null);
    for (const row of area.querySelectorAll(".is-dragging")) row.classList.remove("is-dragging");
  });
}
