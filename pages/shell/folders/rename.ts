/*
 * Asks for a new display name of a folder and redraws the page once the store has accepted it.
 */
import { askForName } from "../dialog-parts";
import type { Shell } from "../shell";
import { folderRequest } from "./store";

const MAX_FOLDER_NAME = 60;

export function installRenameFolder(shell: Shell): void {
  Object.assign(shell, {
    openRenameFolderModal(folder) {
      if (!folder) return;
      askForName(shell, {
        title: "重命名文件夹显示名",
        label: "显示名称（仅修改软件内展示名称，不改硬盘真实文件夹名）",
        value: folder.name,
        length: MAX_FOLDER_NAME,
        async save(name) {
          const asked = window.kelvoDesktop?.workspace.updateFolder({ id: folder.id, name });
          // folderRequest reports a refusal itself and, on success, takes over the store's folder
          // list, which the render below then draws.
          if (!(await folderRequest(shell, asked, "重命名失败"))) return false;
          shell.render();
          shell.showToast(`已将文件夹显示名设为「${name}」`);
          return true;
        },
      });
    },
  } satisfies Partial<Shell>);
}
