/*
 * Moves a project to another folder, or out of all folders, by changing its folderId. The page's
 * state changes and is drawn first; then the desktop store is asked, and a refusal puts the former
 * folder back. The dialog offers the folders of the state plus an ungrouped choice, and a newly
 * added folder goes through the same move. An empty id means ungrouped throughout.
 */
import { cancelButton, choiceMarkup, closeDialog, onPress } from "../dialog-parts";
import { icon, modalTitle } from "../markup";
import { canvas } from "../reach";
import type { ProjectMeta } from "../records";
import { folderIcon, isUngrouped } from "../screens/library-page";
import type { Shell } from "../shell";

/** Which folder a project belongs to. No file of the user moves on disk. */
export function installMoveProject(shell: Shell): void {
  const { state } = shell;

  /** Answers why the project store could not take the new folder. */
  async function storeFolder({ name }: ProjectMeta, folderId: string): Promise<string | undefined> {
    const store = window.kelvoDesktop?.projects;
    // Without the desktop bridge there is no store to refuse, so the move counts as done.
    if (!store) return undefined;
    // A rejected call is turned into this answer, so the caller gets a message to show instead of
    // an exception; the empty message selects the default text at the end.
    const failed = { ok: false as const, error: { code: "WRITE_FAILED", message: "" } };
    const ask = () => store.setFolder({ projectName: name, folderId }).catch(() => failed);
    let answer = await ask();
    // The store knows no such project yet, so it is written first and the store asked once more:
    // the open canvas by a flush, another project as an empty document.
    if (!answer.ok && answer.error.code === "NO_PROJECT") {
      // The project was never written; an old file of its name stays untouched.
      if (canvas()?.getProjectName() === name) await canvas()?.flushSave("manual");
      else {
        const request = {
          projectName: name,
          folderId,
          reason: "assign-folder",
          doc: { nodes: [], edges: [] },
        };
        await store.save({ ...request, background: true, createOnly: true }).catch(() => {});
      }
      answer = await ask();
    }
    // Without an entry the folder is stored with the project's first save.
    if (answer.ok || answer.error.code === "NO_PROJECT") return undefined;
    return answer.error.message || "移动没能写到磁盘，画布留在原处";
  }

  function show(project: ProjectMeta, folderId: string): void {
    project.folderId = folderId;
    shell.persistProjects();
    shell.render();
  }

  async function moveProjectToFolder(project: ProjectMeta | undefined, target = ""): Promise<boolean> {
    if (!project) return false;
    const folderId = target.trim();
    const folder = shell.folderById(folderId);
    // An empty id passes, since it is the ungrouped choice; an unknown one is refused before
    // anything changes.
    if (folderId && !folder) {
      shell.showToast("目标文件夹不存在", "alert");
      return false;
    }
    const before = project.folderId;
    if (before === folderId) return true;
    if (folder) shell.expandFolder(folder.id);
    show(project, folderId);
    const failure = await storeFolder(project, folderId);
    // Goes back only if the project still has this move's folder. If it went from A to B and then
    // to C while B was being stored, a failure for B leaves C alone.
    if (failure) {
      // The next start would take the stored folder; better to say so now.
      if (project.folderId === folderId) show(project, before);
      shell.showToast(failure, "alert");
      return false;
    }
    shell.showToast(
      folder ? `已将「${project.name}」移入「${folder.name}」` : `已将「${project.name}」移出到「未分组」`,
    );
    return true;
  }

  const choicesFor = (project: ProjectMeta) =>
    state.folders
      .map((folder) =>
        choiceMarkup({
          attribute: "data-move-target",
          value: folder.id,
          lead: folderIcon(folder),
          name: folder.name,
          note: folder.rootPath,
          current: folder.id === project.folderId,
        }),
      )
      .concat(
        choiceMarkup({
          attribute: "data-move-target",
          value: "",
          lead: icon("layers"),
          name: "未分组",
          note: "不属于任何本地文件夹",
          current: isUngrouped(shell, project),
        }),
      )
      .join("");

  function openMoveProjectModal(given?: ProjectMeta | null): void {
    if (!given) shell.keepProject(shell.shownProjectName());
    // The later lookups run only when the earlier ones give nothing, so ensureCanvasProject is
    // called as the last resort.
    const project =
      given ??
      shell.projectByName(shell.shownProjectName()) ??
      shell.projectByName(shell.ensureCanvasProject());
    if (!project) {
      shell.showToast("找不到要移动的画布", "alert");
      return;
    }
    const dialog = shell.openModal(
      `${modalTitle(`移动画布「${project.name}」`, "folder")}` +
        `<p>选择要归入的本地文件夹（仅改变画布归属，不移动磁盘里的其他文件）。</p>` +
        `<div class="pick-list">${choicesFor(project)}</div>` +
        `<div class="modal-actions"><button class="button modal-aside" type="button" data-add-folder>${icon("folder-plus")}添加新文件夹</button>${cancelButton}</div>`,
    );
    if (!dialog) return;
    onPress(dialog, "data-move-target", (folderId) => {
      shell.closeModal();
      return moveProjectToFolder(project, folderId);
    });
    onPress(dialog, "data-add-folder", async () => {
      // The dialog stays open while the folder is picked, and remains so when none comes back.
      const folder = await shell.pickAndAddFolder();
      if (!folder) return;
      closeDialog(shell, dialog);
      await moveProjectToFolder(project, folder.id);
    });
  }

  Object.assign(shell, { moveProjectToFolder } satisfies Partial<Shell>);
  Object.assign(shell.replica, { openMoveProjectModal } satisfies Partial<Shell>);
}
