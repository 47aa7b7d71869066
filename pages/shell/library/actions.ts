/*
 * Routes clicks on the project grid, the folder banner and the canvas's folder bar to the shell's
 * dialogs and actions. Each listener finds the nearest control carrying its own data attribute,
 * resolves the record it belongs to from the current state, and returns if there is none. Menus
 * and selection are handled here. The rest goes to methods of the shell, so those must be in place
 * by the time of a click.
 */
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";

/**
 * Set.delete answers false for an absent id, and only then is it added: "a" on an empty set
 * selects it, a second "a" removes it.
 */
export const toggleSelected = (selected: Set<string>, id: string) => {
  if (!selected.delete(id)) selected.add(id);
};

/**
 * What the controls of the library page and of the canvas's folder bar do. Their markup is drawn anew often, so the
 * handlers sit on the regions and look the project or folder up when the click comes.
 */
export function installLibraryActions(shell: Shell): void {
  const { state } = shell;

  // A rejected call takes the shape of a refusal, so one check covers both. Outside the desktop
  // there is no answer and no toast.
  async function openOnDisk(place: { folderId: string } | { dirPath: string }): Promise<void> {
    const refused = { ok: false as const, error: "" };
    const answer = await window.kelvoDesktop?.workspace.openDir(place).catch(() => refused);
    if (answer && !answer.ok) shell.showToast(answer.error || "打开目录失败", "alert");
  }

  const control = (event: Event, attribute: string) =>
    (event.target as Element).closest<HTMLElement>(`[${attribute}]`);

  function toggleCardMenu(button: HTMLElement): void {
    const menu = button.nextElementSibling as HTMLElement;
    // Read before the menus are closed, since closing may hide this one too and the click would
    // then reopen it.
    const open = menu.hidden;
    shell.closeCardMenus();
    shell.closeSortMenu();
    menu.hidden = !open;
    button.setAttribute("aria-expanded", String(open));
    if (!open) return;
    menu.querySelector<HTMLElement>("button")?.focus();
    menu.scrollIntoView({ block: "nearest" });
  }

  const cardActions: Record<string, (project: ProjectMeta) => void> = {
    open: (project) => shell.openProjectModal(project),
    move: (project) => shell.openMoveProjectModal(project),
    rename: (project) => shell.openRenameModal(project),
    delete: (project) => shell.openDeleteModal(project),
  };

  document.getElementById("projectGrid")?.addEventListener("click", (event) => {
    const button = control(event, "data-action");
    const id = button?.closest<HTMLElement>("[data-project-id]")?.dataset.projectId;
    const project = state.projects.find((entry) => entry.id === id);
    if (!button || !project) return;
    const action = button.dataset.action!;
    if (action === "batch-toggle") {
      toggleSelected(state.projectsBatchSelected, project.id);
      shell.render();
    } else if (action === "menu") {
      toggleCardMenu(button);
    } else {
      shell.closeCardMenus();
      // An action that the table lacks does nothing beyond closing the menus.
      cardActions[action]?.(project);
    }
  });

  document.getElementById("folderBanner")?.addEventListener("click", (event) => {
    const button = control(event, "data-lib-folder-action");
    const folder = shell.folderById(button?.dataset.folderId ?? "");
    if (!folder) return;
    const action = button!.dataset.libFolderAction;
    if (action === "new-canvas") void shell.createCanvasInFolder(folder.id);
    if (action === "assets") void shell.openFolderAssetsModal(folder);
    if (action === "settings") void shell.openFolderSettingsModal(folder);
    if (action === "relocate") void shell.relocateFolderAction(folder);
    if (action === "open-dir") void openOnDisk({ folderId: folder.id });
  });

  document.getElementById("canvasFolderBar")?.addEventListener("click", (event) => {
    const action = control(event, "data-canvas-folder-action")?.dataset.canvasFolderAction;
    if (!action) return;
    const name = shell.shownProjectName();
    const folder = shell.activeFolderForProject(name);
    // A project without a folder gets the move dialog whatever the action was, so the branches
    // below can rely on a folder.
    if (!folder || action === "move") shell.openMoveProjectModal(shell.projectByName(name));
    else if (action === "settings") void shell.openFolderSettingsModal(folder);
    else if (action === "relocate") void shell.relocateFolderAction(folder);
    else if (action === "assets") void shell.openFolderAssetsModal(folder);
    else if (action === "archive") shell.openArchiveCanvasModal(folder);
    else if (action === "open-dir") void openOnDisk({ folderId: folder.id });
  });

  Object.assign(shell, { openOnDisk });
}
