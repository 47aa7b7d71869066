/*
 * Fills and places one shared context menu element for whichever folder was asked for, and runs
 * the chosen action on it. Opening stores the folder's id in the menu's dataset; closing and
 * clicking read it back to find the folder's header and record. An entry's name travels in
 * data-folder-ctx and looks up the action to call on the shell. Without the menu element in the
 * page, nothing is installed.
 */
import type { IconName } from "../../markup";
import { icon } from "../markup";
import type { FolderMeta } from "../records";
import type { Shell } from "../shell";

/** What the menu measures until it can be measured. */
const ASSUMED = { width: 184, height: 220 };
const MARGIN = 8;
const BELOW_BAR = 36;

type Entry = [name: string, label: string, iconName: IconName];

/**
 * Null stands for a separator and must survive the filter, which takes out just the false left by
 * the relocate entry when folder.exists is true. A name added here needs a key of the same name in
 * actions.
 */
const entriesOf = (folder: FolderMeta): (Entry | null)[] =>
  [
    ["new-canvas", "新建画布", "plus"] as Entry,
    ["assets", "浏览文件夹素材", "image"] as Entry,
    ["settings", "项目设定 (KELVO.md)", "settings"] as Entry,
    ["open-dir", "在资源管理器打开", "arrow-up-right"] as Entry,
    null,
    ["rename", "重命名显示名", "pencil"] as Entry,
    !folder.exists && (["relocate", "重新定位目录…", "folder"] as Entry),
    ["remove", "从列表移除", "trash"] as Entry,
  ].filter((entry) => entry !== false);

const entryMarkup = (entry: Entry | null) =>
  entry
    ? `<button class="menu-item ${entry[0] === "remove" ? "danger" : ""}" type="button" role="menuitem" data-folder-ctx="${entry[0]}">${icon(entry[2])}${entry[1]}</button>`
    : `<div class="menu-separator" role="separator"></div>`;

/** The menu of one folder, opened by its button or by a right click. */
export function installFolderMenu(shell: Shell): void {
  const menu = document.getElementById("folderContextMenu");
  if (!menu) return;
  const header = () =>
    document.querySelector<HTMLElement>(
      `.folder-group[data-folder-id="${CSS.escape(menu.dataset.folderId ?? "")}"] > .folder-header`,
    );

  function place(anchor: Element | { x: number; y: number }): void {
    const box =
      anchor instanceof Element
        ? anchor.getBoundingClientRect()
        : { left: anchor.x || 120, bottom: anchor.y || 120 };
    const width = menu!.offsetWidth || ASSUMED.width;
    const height = menu!.offsetHeight || ASSUMED.height;
    // Keeps the menu inside the window: at 1000 px wide with a 184 px menu, left is at most 1000 -
    // 184 - 8 = 808, so an anchor at 950 yields 808. In a window too small for the menu the outer
    // max wins.
    const left = Math.max(MARGIN, Math.min(box.left, window.innerWidth - width - MARGIN));
    const top = Math.max(BELOW_BAR, Math.min(box.bottom + 4, window.innerHeight - height - MARGIN));
    Object.assign(menu!.style, { left: `${left}px`, top: `${top}px` });
  }

  function openFolderContextMenu(folderId: string, anchor: Element | { x: number; y: number }): void {
    const folder = shell.folderById(folderId);
    if (!folder) return;
    shell.closeNativeMenu();
    shell.closeCardMenus();
    shell.closeSortMenu();
    shell.closeCreateMenu();
    // Must run before the new id is stored, because closing finds the header to unmark through the
    // old one.
    closeFolderContextMenu();
    menu!.dataset.folderId = folderId;
    header()?.classList.add("menu-open");
    menu!.innerHTML = entriesOf(folder).map(entryMarkup).join("");
    // Shown before placing, since a hidden element measures 0 and ASSUMED would be used instead.
    menu!.hidden = false;
    place(anchor);
    menu!.querySelector<HTMLElement>("button")?.focus({ preventScroll: true });
  }

  function closeFolderContextMenu(): void {
    if (menu!.hidden) return;
    // Read before hiding, as the browser can take the focus from a hidden element.
    const focused = menu!.contains(document.activeElement);
    menu!.hidden = true;
    const opener = header();
    opener?.classList.remove("menu-open");
    if (focused) opener?.querySelector<HTMLElement>("[data-folder-menu]")?.focus({ preventScroll: true });
  }

  const actions: Record<string, (folder: FolderMeta) => unknown> = {
    "new-canvas": ({ id }) => shell.createCanvasInFolder(id),
    assets: (folder) => shell.openFolderAssetsModal(folder),
    settings: (folder) => shell.openFolderSettingsModal(folder),
    rename: (folder) => shell.openRenameFolderModal(folder),
    relocate: (folder) => shell.relocateFolderAction(folder),
    remove: (folder) => shell.openRemoveFolderModal(folder),
    "open-dir": ({ id }) => shell.openOnDisk({ folderId: id }),
  };

  menu.addEventListener("click", (event) => {
    const entry = (event.target as Element).closest<HTMLElement>("[data-folder-ctx]");
    if (!entry) return;
    // Closing leaves the id in the dataset, so the folder can still be looked up afterwards.
    closeFolderContextMenu();
    const folder = shell.folderById(menu.dataset.folderId ?? "");
    if (folder) void actions[entry.dataset.folderCtx!](folder);
  });

  Object.assign(shell, { openFolderContextMenu, closeFolderContextMenu } satisfies Partial<Shell>);
}
