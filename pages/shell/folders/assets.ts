/*
 * Lists the files of a bound folder in a dialog and hands a chosen one to the canvas or to a
 * message as an attachment. The listing is fetched once on opening and again on refresh; search
 * and kind filter then work on the array in memory, and each change draws the whole grid anew.
 * Presses are heard on the dialog, not on the cards, so cards drawn later need no listeners. A
 * file's absolute path, held in its buttons, ties a press to the file.
 */
import type { FolderAsset } from "../../../common/records/folders";
import type { IconName } from "../../markup";
import { onPress, whileBusy } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import { canvas } from "../reach";
import type { FolderMeta } from "../records";
import { formatFileBytes } from "../screens/format";
import type { Shell } from "../shell";

const LIMIT = 120;
const FILTERS = [
  ["all", "全部"],
  ["image", "图片"],
  ["video", "视频"],
  ["audio", "音频"],
  ["doc", "文档"],
];
const GLYPHS: Record<string, IconName> = { image: "image", video: "video", audio: "audio" };

/**
 * Plain text files have a kind of their own but no filter button, so "doc" takes them in.
 * Otherwise they would appear under "all" alone.
 */
const isOfKind = (asset: FolderAsset, kind: string) =>
  kind === "all" || asset.kind === kind || (kind === "doc" && asset.kind === "text");

const markup = (folder: FolderMeta) => {
  const path = escapeHtml(folder.rootPath);
  const filters = FILTERS.map(
    ([kind, label]) =>
      `<button type="button" aria-pressed="${kind === "all"}" data-asset-kind="${kind}">${label}</button>`,
  );
  return (
    `${modalTitle(`文件夹素材 · ${folder.name}`, "image")}` +
    `<div class="path-row"><span class="path" title="${path}">${path}</span>` +
    `<button class="button small" type="button" data-refresh>${icon("refresh")}刷新</button>` +
    `<button class="button small" type="button" data-open-dir>${icon("arrow-up-right")}打开目录</button></div>` +
    `<div class="asset-tools"><div class="search-field">${icon("search")}` +
    `<input class="input" type="text" data-autofocus autocomplete="off" spellcheck="false" placeholder="搜索文件名或相对路径" aria-label="搜索文件名或相对路径" /></div>` +
    `<div class="filters" role="group" aria-label="素材类型">${filters.join("")}</div></div>` +
    `<div class="asset-body" aria-live="polite"></div>` +
    `<div class="modal-actions"><button class="button" type="button" data-close-modal>关闭</button></div>`
  );
};

/** The media and documents of a bound folder, on their way to a canvas or a message. */
export function installFolderAssets(shell: Shell): void {
  const { state } = shell;

  function cardMarkup(asset: FolderAsset): string {
    // Escaped once here because each of the three goes into markup, and the name more than once.
    // getAttribute later gives the path back unescaped, so it can be compared with absPath.
    const [name, rel, path] = [asset.name, asset.rel, asset.absPath].map(escapeHtml);
    const button = (attribute: string, label: string) =>
      `<button class="button small" type="button" ${attribute}="${path}" aria-label="${label}：${name}">${label}</button>`;
    const actions = [button("data-asset-to-canvas", "放到画布"), button("data-asset-to-chat", "@ 对话")];
    return (
      `<li class="asset"><span class="asset-thumb">${icon(GLYPHS[asset.kind] ?? "file-text")}` +
      `${asset.thumb ? `<img class="thumb" src="${escapeHtml(asset.thumb)}" alt="" />` : ""}</span>` +
      `<strong title="${name}">${name}</strong><small title="${rel}"><span>${rel}</span> · ${formatFileBytes(asset.size)}</small>` +
      `<span class="asset-actions">${actions.join("")}</span></li>`
    );
  }

  async function openFolderAssetsModal(folder: FolderMeta | null): Promise<void> {
    const dialog = folder && shell.openModal(markup(folder), { wide: true });
    if (!dialog) return;
    const { id } = folder;
    const body = dialog.querySelector(".asset-body")!;
    const search = dialog.querySelector<HTMLInputElement>("input")!;
    let kind = "all";
    let items: FolderAsset[] = [];

    function draw(): void {
      const wanted = search.value.trim().toLowerCase();
      // Kind and text must both match. An empty search matches everything, because every string
      // includes "". For "shots", Shots/Cover.png is found by its relative path although its name
      // lacks the word.
      const found = items.filter(
        (asset) =>
          isOfKind(asset, kind) &&
          [asset.rel, asset.name].some((text) => text.toLowerCase().includes(wanted)),
      );
      // A folder without files and a filter without matches leave the same empty grid; items tells
      // them apart, so the user knows whether changing the search can help.
      if (found.length > 0) body.innerHTML = `<ul class="asset-grid">${found.map(cardMarkup).join("")}</ul>`;
      else say(items.length > 0 ? "没有匹配的素材文件。" : "该文件夹内还没有图片、视频、音频或文档素材。");
    }
    function say(text: string, iconName: IconName = "images", extra = ""): void {
      body.innerHTML = `<div class="empty">${icon(iconName, extra)}<span>${escapeHtml(text)}</span></div>`;
    }

    async function list(): Promise<void> {
      say("正在扫描本地文件夹…", "loader", "spinner");
      const request = { folderId: id, kind: "all", limit: LIMIT, includeThumbs: true };
      // A missing desktop bridge and a rejected call both become undefined here and get the
      // general message; a refusal with its own error shows that. In none of these cases are items
      // or the cache touched.
      const answer = await window.kelvoDesktop?.workspace.listAssets(request).catch(() => undefined);
      if (!answer?.ok) {
        say(answer?.error || "读取目录素材失败", "alert");
        return;
      }
      items = answer.data.items ?? [];
      state.folderAssetsCache[id] = { fetchedAt: Date.now(), items, loading: false };
      draw();
    }

    search.addEventListener("input", draw);
    onPress(dialog, "data-asset-kind", (chosen) => {
      kind = chosen;
      for (const button of dialog.querySelectorAll<HTMLElement>("[data-asset-kind]")) {
        button.setAttribute("aria-pressed", String(button.dataset.assetKind === kind));
      }
      draw();
    });
    onPress(dialog, "data-refresh", (_, button) => whileBusy(button, list));
    onPress(dialog, "data-open-dir", () => shell.openOnDisk({ folderId: id }));
    onPress(dialog, "data-asset-to-canvas", (path, button) =>
      whileBusy(button, async () => {
        // The canvas must exist before the import, so this is awaited first. On the canvas route
        // the step is skipped and the file joins what is already open.
        if (state.route !== "canvas") await shell.createCanvasInFolder(id, { silent: true });
        // Zero imported files, or no canvas to ask, leaves the label as it was.
        const added = await canvas()?.importLocalPaths([path]);
        if (added) button.textContent = "已放 ✓";
      }),
    );
    onPress(dialog, "data-asset-to-chat", (path, button) => {
      // The button knows just the path, while the attachment needs the whole record. A path that
      // the current listing does not hold ends the press without a request.
      const asset = items.find((entry) => entry.absPath === path);
      if (!asset) return undefined;
      return whileBusy(button, async () => {
        // Home has a message of its own; every other route counts as "chat", which belongs to a
        // canvas.
        const scope = state.route === "home" ? "home" : "chat";
        // Each canvas has its own message: the one that was shown last is not the next that the user sees.
        if (scope === "chat" && state.route !== "canvas")
          await shell.createCanvasInFolder(id, { silent: true });
        // The shell's import shows its own toast when it cannot read the file, so nothing is added
        // here.
        if (!(await shell.importFolderAssetToChat(asset, scope))) return;
        button.textContent = "已引用 ✓";
        shell.showToast(`已将「${asset.name}」加入对话附件`);
      });
    });
    await list();
  }

  Object.assign(shell.replica, { openFolderAssetsModal } satisfies Partial<Shell>);
}
