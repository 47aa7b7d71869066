/*
 * Lets the user choose the folder that receives canvases started on the home page. The choice
 * lives in state.selectedFolderId, where an empty string means no folder, and picking one updates
 * the home page's picker before the dialog closes. A folder can also be added from here, which
 * selects it at once.
 */
import { cancelButton, choiceMarkup, closeDialog, onPress } from "../dialog-parts";
import { icon, modalTitle } from "../markup";
import { folderIcon } from "../screens/library-page";
import type { Shell } from "../shell";

/** Where canvases made on the home page go. */
export function installTargetFolder(shell: Shell): void {
  const { state } = shell;
  const attribute = "data-select-home-folder";

  function choices(): string {
    // With no folders there is nothing to choose between, so the ungrouped entry is left out too.
    if (state.folders.length === 0) {
      return `<p class="notice">还没有添加本地文件夹，添加一个文件夹后即可直接把首页创作放进去。</p>`;
    }
    const folders = state.folders.map((folder) => {
      const count = state.projects.filter((project) => project.folderId === folder.id).length;
      return choiceMarkup({
        attribute,
        value: folder.id,
        lead: folderIcon(folder),
        name: folder.name,
        note: `${count} 张画布 · ${folder.rootPath}`,
        current: folder.id === state.selectedFolderId,
      });
    });
    // This entry is also marked current when the selected id no longer matches a folder, so one
    // choice is marked even then.
    const none = choiceMarkup({
      attribute,
      value: "",
      lead: icon("layers"),
      name: "未分组",
      note: "不归属任何本地文件夹",
      current: !shell.folderById(state.selectedFolderId),
    });
    return `<div class="pick-list">${folders.join("")}${none}</div>`;
  }

  Object.assign(shell, {
    openProjectPicker() {
      const dialog = shell.openModal(
        `${modalTitle("选择目标文件夹", "folder")}` +
          `<p>在首页发送需求后，新画布将自动创建到所选文件夹并加载其中的 KELVO.md 与本地素材。</p>${choices()}` +
          `<div class="modal-actions"><button class="button primary modal-aside" type="button" data-add-folder>${icon("folder-plus")}添加本地文件夹</button>${cancelButton}</div>`,
      );
      if (!dialog) return;
      onPress(dialog, attribute, (folderId) => {
        state.selectedFolderId = folderId;
        shell.syncHomeProjectPicker();
        shell.closeModal();
        const folder = shell.folderById(state.selectedFolderId);
        shell.showToast(folder ? `首页新建画布将归入「${folder.name}」` : "已切换到未分组");
      });
      onPress(dialog, "data-add-folder", async () => {
        // A cancelled pick yields no folder, and the dialog stays open for another try.
        if (await shell.pickAndAddFolder({ selectForHome: true })) closeDialog(shell, dialog);
      });
    },
  } satisfies Partial<Shell>);
}
