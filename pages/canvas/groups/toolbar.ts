/*
 * Draws the toolbar that floats over a single selected group and turns its clicks into group
 * operations. A change of selection builds the markup anew and replaces the DOM where it differs,
 * then places the bar; a move of the view just places it. Which menu is open lives in
 * state.groupMenu, so an operation that clears it closes the menu too.
 */
import { icon } from "../../markup";
import type { Canvas } from "../core/canvas";
import { GROUP_COLORS, SPLIT_COLOR } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { hideMenu } from "../view/menu-keys";
import type { TidyKind } from "./groups";
import { inner } from "./inner";

const TIDY: [TidyKind, string][] = [
  ["grid", "宫格布局"],
  ["horizontal", "水平布局"],
  ["vertical", "垂直布局"],
];

/** The bars at the top, and the height of a menu. */
const MENU_ROOM = 190;

export function installGroupToolbar(canvas: Canvas) {
  const { state } = canvas;
  const toolbar = canvas.element("canvasNodeToolbar");
  // The markup last written, compared so that an unchanged toolbar keeps its elements and their
  // focus.
  let painted = "";

  const button = (action: string, label: string, content: string, extra = "") =>
    `<button type="button" data-group-action="${action}" aria-label="${label}" title="${label}" ${extra}>${content}</button>`;

  function markup(group: CanvasNode) {
    // The split colour is looked up here so that a group having it shows the right swatch, though
    // the menu below does not offer it.
    const colors = [...GROUP_COLORS, SPLIT_COLOR];
    const color = colors.find(({ id }) => id === group.groupColor) ?? GROUP_COLORS[0];
    const swatch = (value: string) =>
      `<i class="swatch" style="background:${value || "var(--surface-3)"}"></i>`;
    const open = (menu: string) => `class="button quiet small" aria-expanded="${state.groupMenu === menu}"`;
    // Shown just on the group that was tidied, not on another one selected while the offer stands.
    const offer =
      state.tidyUndo?.groupId === group.id
        ? `<span class="tidy-offer">整理完成</span>${button("tidy-undo", "撤销", "撤销", 'class="button small"')}${button("tidy-keep", "保留", "保留", 'class="button small primary"')}`
        : "";
    const menus = {
      tidy: `<div class="menu">${TIDY.map(([kind, label]) => button("tidy", label, label, `class="menu-item" data-tidy-kind="${kind}"`)).join("")}</div>`,
      color: `<div class="menu swatches">${GROUP_COLORS.map(({ id, label, swatch: value }) =>
        button(
          "color",
          label,
          value ? swatch(value) : icon("x"),
          `data-group-color="${id}" aria-pressed="${id === color.id}"`,
        ),
      ).join("")}</div>`,
    };
    const drop = (menu: keyof typeof menus, opener: string) =>
      `<span class="toolbar-drop">${opener}${state.groupMenu === menu ? menus[menu] : ""}</span>`;
    return [
      drop("tidy", button("tidy-menu", "整理", `整理${icon("chevron-down")}`, open("tidy"))),
      drop("color", button("color-menu", "背景颜色", `背景颜色${swatch(color.swatch)}`, open("color"))),
      button(
        "collapse",
        group.collapsed ? "展开" : "折叠",
        icon(group.collapsed ? "maximize" : "minimize"),
        'class="icon-button small"',
      ),
      button("ungroup", "解组", icon("ungroup"), 'class="icon-button small"'),
      offer,
    ].join("");
  }

  function position() {
    const group = canvas.selectedGroup();
    if (!group) return;
    if (!canvas.isInView(group)) return hideMenu(toolbar, canvas.element("canvasViewport"));
    // Has to come before the measuring, since a hidden element has no size.
    toolbar.hidden = false;
    const area = canvas.element("canvasArea");
    const width = toolbar.offsetWidth || 240;
    const height = toolbar.offsetHeight || 34;
    // Kept 8 pixels inside the area. A group at 700 on the screen, in an area 800 wide with a bar
    // of 240, gets min(700, 552) = 552. In a very narrow area the left margin wins.
    const left = Math.max(8, Math.min(group.x * state.zoom + state.panX, area.clientWidth - width - 8));
    toolbar.style.left = `${left}px`;
    const bars = area.querySelector<HTMLElement>(".canvas-topbar");
    const topRoom = 8 + (bars ? bars.offsetTop + bars.offsetHeight : 0);
    const { offsetTop: dockTop } = area.querySelector<HTMLElement>(".canvas-dock")!;
    // Ten pixels above the group, yet never lower than the dock allows; the top bars have the last
    // word on the next line.
    const above = Math.min(group.y * state.zoom + state.panY - height - 10, dockTop - height - 8);
    const top = Math.max(topRoom, above);
    toolbar.style.top = `${top}px`;
    // Its menus leave the group in sight where they can.
    toolbar.classList.toggle("opens-up", top > MENU_ROOM);
  }

  /** The toolbar over the selected group. */
  function renderNodeToolbar() {
    const group = canvas.selectedGroup();
    const next = group ? markup(group) : "";
    toolbar.hidden = !group;
    toolbar.dataset.groupId = group?.id ?? "";
    if (next !== painted) {
      // Read before innerHTML is replaced, because that removes the focused button and its focus
      // with it.
      const pressed = toolbar.contains(document.activeElement)
        ? (document.activeElement as HTMLElement).dataset.groupAction
        : undefined;
      toolbar.innerHTML = next;
      // The keyboard stays on the same button, or on the canvas when that is gone.
      const again = toolbar.querySelector<HTMLElement>(`[data-group-action="${pressed}"]`);
      if (pressed) (again ?? canvas.element("canvasViewport")).focus({ preventScroll: true });
    }
    painted = next;
    // Runs even when the markup is the same, as the group may have moved or changed its size.
    position();
  }

  function act(action: string, element: HTMLElement, group: CanvasNode) {
    // One value holds the open menu, so opening one closes the other, and a second press closes
    // it.
    const toggle = (menu: "tidy" | "color") => {
      state.groupMenu = state.groupMenu === menu ? "" : menu;
      renderNodeToolbar();
    };
    const actions: Record<string, () => void> = {
      "tidy-menu": () => toggle("tidy"),
      "color-menu": () => toggle("color"),
      tidy: () => canvas.tidyGroup(group.id, (element.dataset.tidyKind as TidyKind) ?? "grid"),
      color: () => inner(canvas).setGroupColor(group.id, element.dataset.groupColor ?? "reset"),
      collapse: () => canvas.toggleGroupCollapsed(group.id),
      ungroup: () => canvas.ungroupNode(group.id),
      "tidy-undo": () => inner(canvas).confirmTidy(false),
      "tidy-keep": () => inner(canvas).confirmTidy(true),
    };
    // An action without an entry is ignored.
    actions[action]?.();
  }

  // One listener on the toolbar itself, as its buttons are replaced with each new markup. The
  // group is taken from the present selection.
  toolbar.addEventListener("click", (event) => {
    const element = (event.target as Element).closest<HTMLElement>("[data-group-action]");
    const group = canvas.selectedGroup();
    if (!element || !group) return;
    event.preventDefault();
    event.stopPropagation();
    act(element.dataset.groupAction ?? "", element, group);
  });
  // A press outside closes the open menu. Presses inside are left to the click listener, or the
  // menu would be gone before its item is clicked.
  document.addEventListener("pointerdown", (event) => {
    if (!state.groupMenu || toolbar.contains(event.target as Node)) return;
    state.groupMenu = "";
    renderNodeToolbar();
  });

  // The selected hook repaints, while the viewMoved hook needs no new markup and so just moves the
  // bar.
  canvas.hooks.selected.add(renderNodeToolbar);
  canvas.hooks.viewMoved.add(position);
}
