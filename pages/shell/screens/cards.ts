/*
 * Turns a project's metadata into the HTML string of its grid card, with cover, name, folder and
 * date. Names, ids and paths pass through escapeHtml first, because the result is inserted as
 * HTML. The same content goes into one of two frames: a card that opens the canvas and has a menu
 * beside it, or in batch mode a checkbox.
 */
import type { IconName } from "../../markup";
import { thumbMarkup } from "../../previews";
import { escapeHtml, icon } from "../markup";
import type { ProjectMeta } from "../records";
import type { Shell } from "../shell";
import { formatDate, projectHue } from "./format";

export function coverMarkup(project: ProjectMeta, extraClass = ""): string {
  // At most four covers are used, and their number becomes the class: six covers give covers-4,
  // none gives covers-0 with just the placeholder. A lone picture is asked for at 400, several at
  // 256.
  const covers = project.covers.slice(0, 4);
  // The placeholder lies under the pictures and shows when one cannot be loaded.
  return (
    `<span class="cover covers-${covers.length} ${escapeHtml(extraClass)}" style="--hue: ${projectHue(project.id)}">` +
    `${icon("image")}${covers.map((cover) => thumbMarkup(cover, covers.length > 1 ? 256 : 400)).join("")}</span>`
  );
}

const menuItem = (action: string, iconName: IconName, label: string, danger = "") =>
  `<button class="menu-item ${danger}" type="button" role="menuitem" data-action="${action}">${icon(iconName)}${label}</button>`;

/**
 * Shared by the cards, so it carries no project id; that stands on the enclosing article. The menu
 * must directly follow its button, because closeCardMenus finds the button as
 * previousElementSibling.
 */
const menuMarkup =
  `<button class="icon-button small card-more" type="button" data-action="menu" aria-haspopup="menu" aria-expanded="false" aria-label="画布操作" title="画布操作">${icon("more-h")}</button>` +
  `<div class="menu card-menu" role="menu" aria-label="画布操作" hidden>` +
  `${menuItem("move", "folder", "移动到文件夹")}${menuItem("rename", "pencil", "重命名")}${menuItem("delete", "trash", "删除", "danger")}</div>`;

/** One project of the library's grid. */
export function projectCardMarkup(shell: Shell, project: ProjectMeta): string {
  const name = escapeHtml(project.name);
  const folder = shell.folderById(project.folderId);
  // A folderId unknown to the shell reads 未分组 too, in step with isUngrouped in the library page.
  const badge = folder
    ? `<span class="card-folder" title="${escapeHtml(folder.rootPath)}">${icon("folder")}<span>${escapeHtml(folder.name)}</span></span>`
    : `<span class="card-folder"><span>未分组</span></span>`;
  const content =
    `${coverMarkup(project)}<span class="card-text"><strong class="card-name" title="${name}">${name}</strong>` +
    `<span class="card-facts">${badge}<time datetime="${escapeHtml(project.updatedAt)}">${escapeHtml(formatDate(project.updatedAt))}</time></span></span>`;

  const { projectsBatchMode, projectsBatchSelected } = shell.state;
  const id = escapeHtml(project.id);
  if (!projectsBatchMode) {
    return (
      `<article class="project-card" data-project-id="${id}">` +
      `<button class="card-open" type="button" data-action="open" aria-label="打开画布 ${name}">${content}</button>` +
      `${menuMarkup}</article>`
    );
  }
  const selected = projectsBatchSelected.has(project.id);
  return (
    `<article class="project-card ${selected ? "selected" : ""}" data-project-id="${id}">` +
    `<button class="card-open" type="button" role="checkbox" aria-checked="${selected}" data-action="batch-toggle" aria-label="选择画布 ${name}">` +
    `${content}<span class="card-check">${icon("check")}</span></button></article>`
  );
}
