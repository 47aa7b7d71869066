/*
 * Shows the results of the open canvas as a ticked list and has the desktop side write the chosen
 * ones into the canvas's folder. The dialog has two stages in one form: a setup with names and
 * checkboxes, then the result that takes its place. The checkboxes hold the selection, and the
 * submit button's count and its disabled state are derived from them. A refused request leads back
 * to the setup with everything still filled in.
 */
import type { Delivery, DeliveryItem } from "../../../common/records/folders";
import { cancelButton, onPress } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import { canvas } from "../reach";
import type { FolderMeta } from "../records";
import type { Shell } from "../shell";
import { folderRequest } from "./store";

const KIND_LABELS: Record<string, string> = {
  image: "图片",
  video: "视频",
  audio: "音频",
  table: "表格 CSV",
  text: "文稿 MD",
};
const TITLE = modalTitle("一键归档交付", "archive");

/**
 * The box carries the item's position in the list, not its title, so two items of the same title
 * stay apart. ticked() turns the number back into the item.
 */
const itemMarkup = ({ kind = "", title = "" }: DeliveryItem, index: number) =>
  `<li><label class="check"><input type="checkbox" checked value="${index}" />` +
  `<span class="badge">${escapeHtml(KIND_LABELS[kind] ?? kind)}</span>` +
  `<span class="row-name" title="${escapeHtml(title)}">${escapeHtml(title)}</span></label></li>`;

const markup = (folder: FolderMeta, name: string, items: DeliveryItem[]) =>
  `${TITLE}<form class="modal-form"><div class="modal-form" data-setup>` +
  `<p>将把选中的画布成果导出到「${escapeHtml(folder.name)}」文件夹，并自动生成 <code>README_交付清单.md</code>（不覆盖已有文件）。</p>` +
  `<div class="field-pair"><label class="field"><span>交付子目录</span>` +
  `<input class="input" name="subdir" type="text" maxlength="60" autocomplete="off" spellcheck="false" placeholder="outputs" value="${escapeHtml(folder.defaultOutputSubdir)}" /></label>` +
  `<label class="field"><span>归档文件夹名称</span>` +
  `<input class="input" name="name" type="text" maxlength="80" autocomplete="off" spellcheck="false" data-autofocus value="${escapeHtml(name)}" /></label></div>` +
  `<ul class="delivery-list">${items.map(itemMarkup).join("")}</ul></div><div class="modal-form" data-result role="status"></div>` +
  `<div class="modal-actions">${cancelButton}<button class="button primary" type="submit"></button></div></form>`;

/**
 * Skipped items do not make a delivery a failure: they are listed below the success notice, each
 * with its reason, and the warning is left out when there are none.
 */
const resultMarkup = ({ dir, files, skipped }: Delivery) => {
  const left = skipped.map(({ title, reason }) => `<li>${escapeHtml(title)}：${escapeHtml(reason)}</li>`);
  return (
    `<p class="notice">${icon("check")}<span>归档成功！共写入 ${files.length} 个文件（含交付清单）：<br /><span class="path">${escapeHtml(dir)}</span></span></p>` +
    `${left.length > 0 ? `<div class="notice warning">${icon("alert")}<div>${left.length} 项没有写入：<ul>${left.join("")}</ul></div></div>` : ""}`
  );
};

/** Takes a canvas's finished results into its folder. */
export function installArchive(shell: Shell): void {
  function openArchiveCanvasModal(folder: FolderMeta | null): void {
    // Without a folder there is nowhere to write, so the user is sent to choose one. Archiving
    // does not go on by itself afterwards.
    if (!folder) {
      shell.openMoveProjectModal();
      return;
    }
    const name = shell.shownProjectName();
    // A page without a canvas gives an empty list too and ends in the same notice as a canvas with
    // nothing finished.
    const items: DeliveryItem[] = canvas()?.getExportableNodes() ?? [];
    if (items.length === 0) {
      shell.openModal(
        `${TITLE}<p>当前画布「${escapeHtml(name)}」还没有可归档的成品（已生成的图片 / 视频 / 音频，或表格 / 文稿节点）。</p>` +
          `<div class="modal-actions"><button class="button primary" type="button" data-close-modal data-autofocus>知道了</button></div>`,
      );
      return;
    }
    const dialog = shell.openModal(markup(folder, name, items), { wide: true });
    if (!dialog) return;
    const form = dialog.querySelector("form")!;
    const submit = dialog.querySelector<HTMLButtonElement>("[type='submit']")!;
    const field = (key: string) => (form.elements.namedItem(key) as HTMLInputElement).value.trim();
    // Reads the boxes as they stand at the moment of the call, in list order. With three items and
    // the last one unticked, the values "0" and "1" give items[0] and items[1].
    const ticked = () =>
      [...dialog.querySelectorAll<HTMLInputElement>(".delivery-list input:checked")].map(
        (box) => items[Number(box.value)],
      );

    // Also undoes the busy state after a refused request: it puts the label with the count back
    // and enables the button again.
    function showCount(): void {
      const count = ticked().length;
      submit.innerHTML = `${icon("archive")}一键归档 (${count})`;
      submit.disabled = count === 0;
    }

    function showResult(delivery: Delivery): void {
      dialog!.querySelector("[data-setup]")!.remove();
      dialog!.querySelector("[data-result]")!.innerHTML = resultMarkup(delivery);
      const actions = dialog!.querySelector(".modal-actions")!;
      // This takes the submit button out of the page, which the submit handler recognises by
      // isConnected. The new close button needs no listener of its own, since the dialog root
      // hears its presses.
      actions.innerHTML =
        `<button class="button" type="button" data-close-modal>关闭</button>` +
        `<button class="button primary" type="button" data-open-delivery>${icon("arrow-up-right")}打开交付目录</button>`;
      actions.querySelector<HTMLElement>("[data-open-delivery]")!.focus();
      onPress(dialog!, "data-open-delivery", () => shell.openOnDisk({ dirPath: delivery.dir }));
    }

    form.addEventListener("change", showCount);
    form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const chosen = ticked();
      // requestSubmit() can fire this event although the button is disabled, so the state is
      // checked here as well. Without that a second delivery could start during the first.
      if (submit.disabled || !submit.isConnected || chosen.length === 0) return;
      submit.disabled = true;
      submit.textContent = "正在归档…";
      // A name of blanks is trimmed to nothing and replaced by the name the canvas had when the
      // dialog opened. An empty subdirectory is sent as it is.
      const request = {
        folderId: folder.id,
        canvasName: field("name") || name,
        subdir: field("subdir"),
        items: chosen,
      };
      const asked = window.kelvoDesktop?.workspace.archiveCanvas(request);
      const delivery = await folderRequest(shell, asked, "归档失败");
      if (!delivery) {
        showCount();
        return;
      }
      // The folder has just received files, so the listing that was kept for it no longer matches
      // the disk.
      delete shell.state.folderAssetsCache[folder.id];
      showResult(delivery);
      shell.showToast(`已归档 ${delivery.files.length} 个文件到「${folder.name}」`);
    });
    showCount();
  }

  Object.assign(shell.replica, { openArchiveCanvasModal } satisfies Partial<Shell>);
}
