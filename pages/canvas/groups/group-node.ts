/*
 * Registers the group as a node kind and handles folding, adding a node, and renaming. The frame
 * is drawn from the group's state, so a title turns into an input while `editing` is set. A double
 * press on the title starts the rename; leaving the field hands its value over, and Enter works by
 * moving the focus away. Button clicks go through the shared controls, which pass on the group's
 * id from the attribute.
 */
import { html } from "../../html";
import { escapeHtml, icon } from "../../markup";
import type { Canvas } from "../core/canvas";
import { GROUP_FRAME_COLORS, GROUP_MIN_HEIGHT, GROUP_MIN_WIDTH } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

/** The frame around the nodes of a group, with its header and the bar of the planner that made it. */
export function installGroupNodes(canvas: Canvas) {
  function header(group: CanvasNode) {
    const id = escapeHtml(group.id);
    const label = group.collapsed ? "展开编组" : "折叠编组";
    // The input holds the raw label, while the title shows what groupLabel makes of it. Both are
    // escaped because this markup is built as a plain string.
    const title = group.editing
      ? `<input class="input" data-group-rename="${id}" value="${escapeHtml(group.label)}" aria-label="编组名称" />`
      : `<span data-group-title="${id}" title="双击重命名">${escapeHtml(canvas.groupLabel(group))}</span>`;
    return `<header class="group-header"><button type="button" class="icon-button small" data-group-toggle="${id}" aria-label="${label}" title="${label}">${icon(group.collapsed ? "chevron-right" : "chevron-down")}</button>${title}<span class="badge">${canvas.groupChildren(group.id).length}</span></header>`;
  }

  const addButton = (group: CanvasNode) =>
    `<button type="button" class="icon-button small group-add" data-group-add="${escapeHtml(group.id)}" aria-label="向编组内添加节点" title="向编组内添加节点">${icon("plus")}</button>`;

  canvas.kinds.add({
    type: "group",
    title: "编组",
    width: GROUP_MIN_WIDTH,
    height: GROUP_MIN_HEIGHT,
    word: "编组",
    icon: "group",
    unconnectable: true,
    // Empty, as the children are canvas nodes of their own and not content of the frame.
    body: () => html``,
    look(group) {
      // An unset or unknown colour finds no frame, and then both the attribute and the style stay
      // empty.
      const frame = GROUP_FRAME_COLORS[group.groupColor ?? ""];
      return {
        className: `group-node${group.collapsed ? " is-collapsed" : ""}`,
        attributes: { "data-group-fill": frame ? group.groupColor : "" },
        style: frame ? `--group-fill:${frame.fill};border-color:${frame.stroke}` : "",
      };
    },
    // Collapsed, just the header remains. The bar is also empty when no planner answers for this
    // group.
    parts: (group) => [
      header(group),
      group.collapsed ? "" : (canvas.hooks.groupBar.ask(group) ?? ""),
      group.collapsed ? "" : addButton(group),
    ],
  });

  canvas.controls.add(
    {
      on: "click",
      attribute: "data-group-toggle",
      stop: true,
      run: ({ value }) => canvas.toggleGroupCollapsed(value),
    },
    {
      on: "click",
      attribute: "data-group-add",
      stop: true,
      run({ value }) {
        const group = canvas.nodeById(value);
        if (!group) return;
        // Opens 90 to the right of the frame, level with the lower edge of its header.
        canvas.openAddMenu({ x: group.x + group.width + 90, y: group.y + canvas.groupHeaderHeight(group) });
        // The menu that has just opened is the group's.
        if (!canvas.element("addNodeMenu").hidden) canvas.page.pendingGroupId = value;
      },
    },
  );

  canvas.hooks.doublePress.add((element) => {
    const id = element.closest<HTMLElement>("[data-group-title]")?.dataset.groupTitle;
    // The id is part of the key, so pressing two different titles in quick succession does not
    // count as a double press.
    return id ? { key: `title:${id}`, open: () => inner(canvas).beginGroupRename(id) } : undefined;
  });

  // The rename input comes and goes with `editing`, so its events are caught on the container.
  const host = canvas.element("canvasNodes");
  const renameField = (event: Event) => {
    const field = event.target as HTMLInputElement;
    return field.dataset?.groupRename ? field : null;
  };
  host.addEventListener("keydown", (event) => {
    const field = renameField(event);
    // While text is being composed, Enter confirms the candidate and must not end the rename.
    if (!field?.dataset.groupRename || event.isComposing) return;
    // Moving the focus fires focusout below, which passes on the value; Escape ends the rename
    // without one.
    if (event.key === "Enter") canvas.element("canvasViewport").focus({ preventScroll: true });
    else if (event.key === "Escape") inner(canvas).endGroupRename(field.dataset.groupRename);
    else return;
    // Keeps a handled Enter or Escape from also reaching key handlers further out.
    event.preventDefault();
    event.stopPropagation();
  });
  // focusout bubbles up to the container, which blur would not.
  host.addEventListener("focusout", (event) => {
    const field = renameField(event);
    if (field?.dataset.groupRename) inner(canvas).endGroupRename(field.dataset.groupRename, field.value);
  });
}
