/*
 * Builds the HTML strings of the sidebar: a row per project, and a group per folder into which the
 * caller passes ready-made rows. A row asks projectPendingChoiceInfo whether the project waits for
 * the user and carries a mark if so. Controls hold ids or names in data attributes and get no
 * handlers here.
 */
import type { IconName } from "../../markup";
import { thumbMarkup } from "../../previews";
import { escapeHtml, icon } from "../markup";
import type { FolderMeta, ProjectMeta } from "../records";
import type { Shell } from "../shell";
import { folderIcon } from "./library-page";
import { projectPendingChoiceInfo } from "./pending-choice";

/**
 * The icon lies beside the picture in the markup, so it is what remains when the library page's
 * error listener removes a failed image.
 */
const thumb = (project: ProjectMeta, fallback: IconName) =>
  `<span class="row-thumb">${icon(fallback)}${project.covers[0] ? thumbMarkup(project.covers[0], 64) : ""}</span>`;

/**
 * title and label are escaped here and must come in raw, or entities would show; data goes in as
 * it is, so ids in it need escaping beforehand.
 */
const iconButton = (data: string, iconName: IconName, title: string, label: string) =>
  `<button class="icon-button small" type="button" ${data} title="${escapeHtml(title)}" aria-label="${escapeHtml(label)}">${icon(iconName)}</button>`;

/** One project of the sidebar. */
export function recentProjectMarkup(shell: Shell, project: ProjectMeta, { inFolder = false } = {}): string {
  const { recentBatchMode, recentBatchSelected } = shell.state;
  const id = escapeHtml(project.id);
  const name = escapeHtml(project.name);
  // Looked up by name, since chats and confirmations are keyed by project name, not by id.
  const pending = projectPendingChoiceInfo(shell, project.name);
  const waiting = pending ? escapeHtml(`${project.name} · ${pending.title}（点击切换并处理）`) : "";

  // Rows inside a folder keep their usual form in batch mode and merely cease to be draggable. The
  // mark is a span here because a button may not contain another button.
  if (recentBatchMode && !inFolder) {
    const selected = recentBatchSelected.has(project.id);
    return (
      `<div class="recent-row batch" data-recent-id="${id}">` +
      `<button class="recent-item" type="button" role="checkbox" aria-checked="${selected}" data-batch-toggle-recent="${id}">` +
      `<span class="row-check">${icon("check")}</span>${thumb(project, "folder")}<span class="row-name">${name}</span>` +
      `${pending ? `<span class="row-pending" title="${waiting}">${icon("help")}</span>` : ""}</button></div>`
    );
  }

  const actions = [
    iconButton(`data-move-project="${id}"`, "folder", "移动到文件夹", `移动画布 ${project.name}`),
    iconButton(`data-rename-project="${id}"`, "pencil", "重命名", `重命名项目 ${project.name}`),
    iconButton(`data-delete-project="${id}"`, "trash", "删除项目", `删除项目 ${project.name}`),
  ];
  return (
    `<div class="recent-row" data-recent-id="${id}" draggable="${!recentBatchMode}">` +
    `<button class="recent-item" type="button" data-open-workspace="${name}" title="${name}">${thumb(project, "image")}<span class="row-name">${name}</span></button>` +
    `${pending ? `<button class="row-pending" type="button" data-open-workspace="${name}" title="${waiting}" aria-label="${waiting}">${icon("help")}</button>` : ""}` +
    `<span class="row-actions">${actions.join("")}</span></div>`
  );
}

/** One folder of the sidebar with its projects. */
export function folderGroupMarkup(folder: FolderMeta, count: number, rows: string): string {
  const id = escapeHtml(folder.id);
  const name = escapeHtml(folder.name);
  const missing = folder.exists ? "" : "（路径不存在，点击更多可重新定位）";
  // Takes the place of the rows when that string is empty, so an open folder offers a way to start
  // a canvas.
  const empty = `<button class="folder-empty" type="button" data-new-in-folder="${id}">+ 新建画布到「${name}」</button>`;
  const menuData = `data-folder-menu="${id}" aria-haspopup="menu"`;
  return (
    `<div class="folder-group" data-folder-id="${id}">` +
    `<div class="folder-header" title="${escapeHtml(folder.rootPath + missing)}">` +
    `<button class="folder-toggle" type="button" data-toggle-folder="${id}" aria-expanded="${!folder.collapsed}">` +
    `${icon("chevron-down", "chevron")}${folderIcon(folder)}<span class="row-name">${name}</span>` +
    `${folder.hasKelvoMd ? `<i class="context-dot" title="已配置 KELVO.md 项目上下文"></i>` : ""}` +
    `<span class="folder-count">${count}</span></button><span class="row-actions">` +
    iconButton(`data-new-in-folder="${id}"`, "plus", "在此文件夹新建画布", `在 ${folder.name} 新建画布`) +
    iconButton(menuData, "more-h", "文件夹操作", `${folder.name} 操作`) +
    `</span></div><div class="folder-rows" ${folder.collapsed ? "hidden" : ""}>${rows || empty}</div></div>`
  );
}
