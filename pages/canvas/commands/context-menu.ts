/*
 * Fills one menu element with the registered entries that suit the moment and runs the one that is
 * clicked. A right-click in the viewport ends on a node, which opens the node entries, or on empty
 * canvas, where the selection is cleared and the add menu opens, or with Shift the canvas entries.
 * Opening settles the selection first, since that decides which entries are shown, and keeps the
 * clicked point in world coordinates. A click on an entry passes that point on as
 * `page.pendingPosition`, closes the menu and then runs the entry. Installation must come before
 * that of modules which push into `canvas.menuEntries`.
 */
import { escapeHtml, type IconName, icon } from "../../markup";
import { type Canvas, extend } from "../core/canvas";
import type { Point } from "../core/types";
import { hideMenu, walkMenu } from "../view/menu-keys";
import { inner } from "./inner";

/** One line of the right-click menu; the module that owns the operation registers it. */
export interface MenuEntry {
  action: string;
  label: string;
  icon: IconName;
  menu: "node" | "canvas";
  /** Lower ones stand higher; a gap of a hundred draws a line between. */
  order: number;
  /** Heading above the first entry of a section. */
  section?: string;
  danger?: boolean;
  /**
   * Asked at each opening, once the selection is settled; an entry without it is shown.
   */
  when?(): boolean;
  disabled?(): boolean;
  run(): void;
}

declare module "../core/canvas" {
  interface Canvas {
    menuEntries: MenuEntry[];
  }
}

/**
 * Subtracted from the area's width to keep the menu inside its right edge.
 */
const MENU_WIDTH = 205;

export function installContextMenu(canvas: Canvas) {
  const { state, page } = canvas;
  const menu = canvas.element("canvasContextMenu");
  const menuEntries: MenuEntry[] = [];
  let point: Point = { x: 0, y: 0 };

  // Expects entries sorted by order. Orders 100 and 130 both fall in block 1, while 210 starts
  // block 2 and gets a line above it; the -1 keeps a line from standing above the first entry.
  function markup(entries: MenuEntry[]) {
    let block = -1;
    let section = "";
    return entries
      .map((entry) => {
        const line =
          block >= 0 && Math.floor(entry.order / 100) !== block ? '<div class="menu-separator"></div>' : "";
        const heading =
          entry.section && entry.section !== section ? `<div class="menu-title">${entry.section}</div>` : "";
        block = Math.floor(entry.order / 100);
        section = entry.section ?? "";
        const disabled = entry.disabled?.() ? " disabled" : "";
        return `${line}${heading}<button type="button" role="menuitem" class="menu-item${entry.danger ? " danger" : ""}" data-context-action="${escapeHtml(entry.action)}"${disabled}>${icon(entry.icon)}${escapeHtml(entry.label)}</button>`;
      })
      .join("");
  }

  const viewport = canvas.element("canvasViewport");
  const closeContextMenu = () => hideMenu(menu, viewport);
  walkMenu(menu);

  function openContextMenu(event: MouseEvent, nodeId: string | undefined) {
    canvas.closeMenus();
    // A right-click on one of several selected nodes means them all; with Shift it adds or takes out, as a click does.
    if (nodeId && (event.shiftKey || !state.selected.has(nodeId))) canvas.selectNode(nodeId, event.shiftKey);
    // Also what was only moved aside is pressed now.
    else if (nodeId) state.selected = new Set(state.selected);
    const kind = state.selected.size > 0 ? "node" : "canvas";
    // The filter yields a new array, so sorting leaves the shared one as registered; entries of
    // equal order keep their order of registration.
    const entries = menuEntries
      .filter((entry) => entry.menu === kind && (entry.when?.() ?? true))
      .sort((a, b) => a.order - b.order);
    menu.innerHTML = markup(entries);
    menu.hidden = false;
    const area = canvas.element("canvasArea").getBoundingClientRect();
    // In an area 1000 wide, a click at 900 puts the left edge at 795. The outer maximum wins in a
    // very small area, so the menu starts at 6 rather than outside.
    const left = Math.max(6, Math.min(event.clientX - area.left, area.width - MENU_WIDTH));
    // The height can be measured only now that the menu is filled and no longer hidden; a hidden
    // one would report 0.
    const top = Math.max(6, Math.min(event.clientY - area.top, area.height - menu.offsetHeight - 8));
    menu.style.left = `${left}px`;
    menu.style.top = `${top}px`;
    point = canvas.toWorld(event.clientX, event.clientY);
    menu.querySelector<HTMLElement>("button:not(:disabled)")?.focus({ preventScroll: true });
    canvas.hooks.viewMoved.run();
  }

  menu.addEventListener("click", (event) => {
    const action = (event.target as Element).closest<HTMLElement>("[data-context-action]")?.dataset
      .contextAction;
    // Looked up by action alone among the entries of both menus, so of two with the same action
    // only the first registered would run.
    const entry = menuEntries.find((one) => one.action === action);
    if (!entry) return;
    page.pendingPosition = point;
    closeContextMenu();
    entry.run();
  });

  function open(event: MouseEvent, target: Element) {
    const nodeId = canvas.nodeElementAt(event)?.dataset.nodeId;
    if (nodeId) {
      // The press may have ended an edit, and what it hit was drawn anew.
      const now = document.elementFromPoint(event.clientX, event.clientY);
      canvas.hooks.contextTarget.run(now ?? target, nodeId);
      openContextMenu(event, nodeId);
      return;
    }
    state.selected = new Set();
    canvas.renderSelection();
    if (event.shiftKey) {
      openContextMenu(event, undefined);
      return;
    }
    const area = canvas.element("canvasArea").getBoundingClientRect();
    canvas.openAddMenu(canvas.toWorld(event.clientX, event.clientY), {
      x: event.clientX - area.left,
      y: event.clientY - area.top,
    });
  }

  viewport.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    const target = event.target as Element;
    // Asked for with the keyboard, it belongs to what is selected.
    const [first] = event.button === -1 ? state.selected : [];
    const card = canvas.nodeElement(first ?? "");
    if (card) {
      const { left, top } = card.getBoundingClientRect();
      canvas.hooks.contextTarget.run(card, first);
      // This event carries no Shift, so a selection of several nodes stays whole. A card at 100,
      // 50 is treated as if clicked at 112, 86.
      openContextMenu(new MouseEvent("contextmenu", { clientX: left + 12, clientY: top + 36 }), first);
    } else if (!target.closest("[data-handle-id]")) canvas.openAfterPress(() => open(event, target));
  });

  extend(canvas, { menuEntries });
  extend(inner(canvas), { closeContextMenu });
}
