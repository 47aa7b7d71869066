/*
 * Asks for confirmation and then takes a folder off the list, changing nothing in its projects but
 * their folder assignment. The store must agree first; only then are the projects ungrouped and
 * the page's state saved and drawn.
 */
import { confirmRemoval } from "../dialog-parts";
import { escapeHtml } from "../markup";
import type { Shell } from "../shell";
import { folderRequest } from "./store";

export function installRemoveFolder(shell: Shell): void {
  const { state } = shell;

  Object.assign(shell, {
    openRemoveFolderModal(folder) {
      if (!folder) return;
      const { id, name, rootPath } = folder;
      const count = state.projects.filter((project) => project.folderId === id).length;
      const fate =
        count > 0
          ? `该文件夹下的 ${count} 个画布将自动移回「未分组」，创作内容与历史记录均完整保留。`
          : "该文件夹下暂无画布。";
      confirmRemoval(shell, {
        title: "从列表移除文件夹",
        text:
          `<p>将从侧边栏解除对「${escapeHtml(name)}」（<span class="path">${escapeHtml(rootPath)}</span>）的绑定。` +
          `<strong>绝不会删除硬盘上的任何文件或文件夹。</strong></p><p>${fate}</p>`,
        action: "确认移除",
        async run() {
          const asked = window.kelvoDesktop?.workspace.removeFolder({ id });
          if (!(await folderRequest(shell, asked, "移除文件夹失败"))) return false;
          // Goes through the projects as they are now, not as counted when the dialog opened.
          // Clearing the id here and in the two lines below keeps the state from pointing at a
          // folder that has left the list.
          for (const project of state.projects) if (project.folderId === id) project.folderId = "";
          if (state.selectedFolderId === id) state.selectedFolderId = "";
          if (state.activeFolderFilter === id) state.activeFolderFilter = "all";
          shell.persistProjects();
          shell.render();
          shell.showToast(`已从列表移除「${name}」（硬盘文件未变动）`);
          return true;
        },
      });
    },
  } satisfies Partial<Shell>);
}
