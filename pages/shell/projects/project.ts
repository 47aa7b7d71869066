/*
 * Shows a project's cover, folder and last change in a dialog, with buttons to move it or open its
 * canvas. The buttons carry only the project's id, and the project is looked up again in the state
 * when one is pressed.
 */
import { cancelButton, onPress } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import { coverMarkup } from "../screens/cards";
import { formatDate } from "../screens/format";
import type { Shell } from "../shell";

/** What a project is, before it is opened. */
export function installProjectDialog(shell: Shell): void {
  Object.assign(shell, {
    openProjectModal(project) {
      // A project without a known folder is shown as ungrouped, and the line with the local path
      // is left out.
      const folder = shell.folderById(project.folderId);
      const path = folder
        ? `<p class="project-path">本地路径：<code class="path">${escapeHtml(folder.rootPath)}</code></p>`
        : "";
      const dialog = shell.openModal(
        `${modalTitle(project.name, "folder")}` +
          `<div class="project-cover" role="img" aria-label="画布封面">${coverMarkup({ ...project, covers: project.covers.slice(0, 1) })}</div>` +
          `<p class="project-facts"><span>${icon("folder")}${folder ? `文件夹：${escapeHtml(folder.name)}` : "未分组画布"}</span>` +
          `<span>${icon("clock")}更新于 ${escapeHtml(formatDate(project.updatedAt))}</span></p>${path}` +
          `<div class="modal-actions">${cancelButton}` +
          `<button class="button" type="button" data-move-modal-project="${escapeHtml(project.id)}">移动到文件夹</button>` +
          `<button class="button primary" type="button" data-autofocus data-open-canvas-project="${escapeHtml(project.id)}">打开画布</button></div>`,
        { wide: true },
      );
      if (!dialog) return;
      // The list may have changed while the dialog stood open. An id that is gone merely closes
      // the dialog, and a renamed project is opened under its present name.
      const listed = (id: string) => shell.state.projects.find((entry) => entry.id === id);
      onPress(dialog, "data-move-modal-project", (id) => {
        // Closed first, because moving opens a dialog of its own, which a later close would take
        // away again.
        shell.closeModal();
        const found = listed(id);
        if (found) shell.openMoveProjectModal(found);
      });
      onPress(dialog, "data-open-canvas-project", (id) => {
        shell.closeModal();
        const found = listed(id);
        if (found) shell.openWorkspace(found.name);
      });
    },
  } satisfies Partial<Shell>);
}
