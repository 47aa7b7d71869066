/*
 * Puts two actions on the shell: one binds a folder that the user picks, the other points a folder
 * known by its id at a new place. Both go through one shared flag, so a second chooser cannot
 * start while the first is open, whichever action began it. Each redraws and shows its toast only
 * after folderRequest has given an answer.
 */
import type { Shell } from "../shell";
import { folderRequest } from "./store";

/** Binding a folder, and pointing one that was moved on disk at its new place. */
export function installAddFolder(shell: Shell): void {
  const { state } = shell;
  let choosing = false;

  /** The system's chooser leaves the page alive; a second press must not open a second one. */
  async function chooseOnce<Result>(choose: () => Promise<Result>): Promise<Result | undefined> {
    if (choosing) return undefined;
    choosing = true;
    try {
      return await choose();
    } finally {
      choosing = false;
    }
  }

  Object.assign(shell.replica, {
    async pickAndAddFolder({ selectForHome = false, filterLibrary = false } = {}) {
      const store = window.kelvoDesktop?.workspace;
      if (!store) {
        shell.showToast("当前环境不支持选择本地文件夹", "alert");
        return undefined;
      }
      // The request starts inside the callback, so a press that chooseOnce turns away never
      // reaches store.pick(). It then gets undefined and ends silently here.
      const bound = await chooseOnce(() => folderRequest(shell, store.pick(), "添加文件夹失败"));
      if (!bound) return undefined;
      const { folder, reused } = bound;
      if (selectForHome) state.selectedFolderId = folder.id;
      if (filterLibrary) state.activeFolderFilter = folder.id;
      shell.render();
      shell.showToast(reused ? `文件夹「${folder.name}」已在列表中` : `已添加文件夹「${folder.name}」`);
      return folder;
    },
  } satisfies Partial<Shell>);

  Object.assign(shell, {
    async relocateFolderAction({ id }) {
      const asked = () => window.kelvoDesktop?.workspace.relocateFolder({ id });
      const moved = await chooseOnce(() => folderRequest(shell, asked(), "重新定位失败"));
      if (!moved) return undefined;
      shell.render();
      shell.showToast(`已重新定位「${moved.folder.name}」`);
      return moved.folder;
    },
  } satisfies Partial<Shell>);
}
