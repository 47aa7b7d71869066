/*
 * Draws the folder of the shown canvas as a bar with actions, or an offer to join one, and keeps
 * the home screen's folder button in line with state.selectedFolderId. The bar's buttons carry
 * their action name in data-canvas-folder-action and get no handlers here. The bar takes its
 * folder from the shown project, whereas the home button shows the selection for the next canvas.
 */
import type { IconName } from "../../markup";
import { escapeHtml, icon, repaint } from "../markup";
import type { FolderMeta } from "../records";
import type { Shell } from "../shell";
import { element } from "./selection";

/** Which folder a canvas belongs to: the bar above the canvas and the button below the home prompt. */
export function installFolderBars(shell: Shell): void {
  const { state } = shell;

  // The title is escaped here, but content goes in as HTML, so callers must escape names in it
  // first.
  const action = (name: string, title: string, content: string, extra = "") =>
    `<button class="${extra}" type="button" data-canvas-folder-action="${name}" title="${escapeHtml(title)}">${content}</button>`;
  // Inserts the title unescaped, which suits fixed labels but not folder names or paths.
  const iconAction = (name: string, iconName: IconName, title: string) =>
    `<button class="icon-button small" type="button" data-canvas-folder-action="${name}" title="${title}" aria-label="${title}">${icon(iconName)}</button>`;

  function boundMarkup(folder: FolderMeta): string {
    const name = escapeHtml(folder.name);
    const dot = folder.hasKelvoMd ? `<i class="context-dot"></i>` : "";
    const pill = folder.exists
      ? action(
          "settings",
          `${folder.rootPath}（点击编辑 KELVO.md 上下文与设定）`,
          `${icon("folder")}${dot}<span>${name}</span>`,
          "folder-pill",
        )
      : action(
          "relocate",
          `路径失效：${folder.rootPath}（点击重新定位）`,
          `${icon("alert")}<span>路径失效 · ${name}</span>`,
          "folder-pill warning",
        );
    // Without the desktop workspace API the open-dir entry is undefined and the filter removes it.
    const tools = [
      action("assets", "浏览该文件夹内的本地素材与文档", "素材", "button quiet small"),
      action("archive", "一键归档画布成片、表格和文稿到项目文件夹", "归档交付", "button primary small"),
      window.kelvoDesktop?.workspace && iconAction("open-dir", "folder-open", "在资源管理器打开文件夹"),
      iconAction("move", "more-h", "切换或移出文件夹"),
    ].filter(Boolean);
    return `${pill}<i class="bar-separator"></i>${tools.join("")}`;
  }

  const joinMarkup = action(
    "move",
    "将当前画布归入本地文件夹，启用 KELVO.md 上下文、文件夹素材与一键归档",
    `${icon("folder-plus")}<span>归入文件夹</span>`,
    "folder-pill",
  );

  function renderCanvasFolderBar(): void {
    const bar = element("canvasFolderBar");
    if (!bar) return;
    const folder = shell.activeFolderForProject(shell.shownProjectName());
    repaint(bar, folder ? boundMarkup(folder) : joinMarkup);
  }

  function syncHomeProjectPicker(): void {
    const folder = shell.folderById(state.selectedFolderId);
    // Runs even when the button is absent, so an id whose folder is gone does not linger in the
    // state.
    if (!folder) state.selectedFolderId = "";
    const button = element("homeProjectPicker");
    if (!button) return;
    button.innerHTML = `${icon("folder")}<span>${escapeHtml(folder?.name ?? "选择文件夹")}</span>`;
    // Set as a property, so it needs no escaping, unlike the innerHTML above.
    button.title = folder
      ? `新建画布将归入「${folder.name}」（${folder.rootPath}）`
      : "选择新建画布要归属的本地文件夹";
  }

  Object.assign(shell, { syncHomeProjectPicker });
  Object.assign(shell.replica, { renderCanvasFolderBar });
}
