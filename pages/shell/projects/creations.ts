/*
 * Lists all projects in a dialog, newest first, and opens the canvas of the one that is pressed.
 * Each choice carries the project's name as its value, and that name is what reaches the
 * workspace.
 */
import { thumbMarkup } from "../../previews";
import { choiceMarkup, onPress } from "../dialog-parts";
import { newestFirst } from "../library/projects";
import { icon, modalTitle } from "../markup";
import { formatDate } from "../screens/format";
import type { Shell } from "../shell";

export function installCreations(shell: Shell): void {
  Object.assign(shell, {
    openCreationsModal() {
      // Sorting works in place, so a copy is sorted and the order in the state stays untouched.
      const projects = [...shell.state.projects].sort(newestFirst).map((project) =>
        choiceMarkup({
          attribute: "data-open-creation",
          value: project.name,
          lead: `${icon("image")}${project.covers[0] ? thumbMarkup(project.covers[0], 64) : ""}`,
          name: project.name,
          note: `${shell.folderById(project.folderId)?.name ?? "未分组"} · ${formatDate(project.updatedAt)}`,
        }),
      );
      const dialog = shell.openModal(
        `${modalTitle("全部创作", "pencil")}<p>打开本地工作区的画布。</p>` +
          (projects.length > 0
            ? `<div class="pick-list">${projects.join("")}</div>`
            : `<p class="empty">还没有本地画布，先添加一个文件夹或点「开始创作」。</p>`),
      );
      // No dialog comes back when a locked one holds the screen, and then there is nothing to
      // wire.
      if (!dialog) return;
      onPress(dialog, "data-open-creation", (name) => {
        shell.closeModal();
        shell.openWorkspace(name);
      });
    },
  } satisfies Partial<Shell>);
}
