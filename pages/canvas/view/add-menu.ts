/*
 * Gives the canvas its menu for adding nodes and the methods that open and close it. Opening keeps
 * the wanted point and connection on `page`, draws the entries from the registered kinds if there
 * are none yet, then shows and places the menu. Closing clears what is pending, drops the drawn
 * connection and draws the edges again. The import entry depends on the pending connection, so it
 * has to read that before the menu closes.
 */
import { canImportPortrait, importPortrait } from "../../characters/from-canvas";
import { html, icon } from "../../html";
import { type Canvas, extend } from "../core/canvas";
import type { PendingConnection, Point } from "../core/types";
import { hideMenu, walkMenu } from "./menu-keys";

export interface AddMenuOptions {
  connection?: PendingConnection;
  /** A connection that was dropped on empty canvas stays drawn while the menu is open. */
  preserveConnection?: boolean;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Opens the menu for a world point (else for a free place in the middle), floating at a point of the canvas area; an open menu closes instead. */
    openAddMenu(position?: Point, screen?: Point, options?: AddMenuOptions): void;
    closeAddMenu(): void;
    closeZoomMenu(): void;
  }
}

const MENU_WIDTH = 252;
const MENU_HEIGHT = 470;
/**
 * Where `high` is below `low`, as in an area narrower than the menu, `low` wins: 300 between 8 and
 * -50 gives 8.
 */
const onScreen = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value));

export function installAddMenu(canvas: Canvas) {
  const { state, page } = canvas;
  const menu = canvas.element("addNodeMenu");
  const trigger = canvas.element("addNodeTrigger");
  walkMenu(menu);
  walkMenu(canvas.element("zoomMenu"));

  function showTrigger(open: boolean) {
    trigger.innerHTML = icon(open ? "x" : "plus").text;
    trigger.setAttribute("aria-expanded", String(open));
    // A notice stands where the menu opens.
    document.querySelector(".toast-region")?.classList.toggle("is-above-menu", open);
  }

  /** The picture from whose handle the menu was opened. */
  function sourcePicture() {
    const source = canvas.nodeById(page.pendingConnection?.sourceId);
    return source?.type === "image" && source.src ? source : undefined;
  }

  canvas.element("addMenuImportCharacter").addEventListener("click", () => {
    // Read before closing, which sets the pending connection to null and would leave no picture.
    const picture = sourcePicture();
    closeAddMenu();
    if (!picture) {
      canvas.toast("请先选择或连接一张图片再导入人物库", "alert");
      return;
    }
    importPortrait(picture);
  });

  /** The kinds that people add, above what is no kind. They are all known before anybody opens the menu. */
  function drawKinds() {
    // Entries that are there already stay, so a second opening does not add them twice.
    if (menu.querySelector("[data-kind]")) return;
    const entries = canvas.kinds
      .all()
      .filter(({ menu }) => menu)
      .sort((one, other) => one.menu!.order - other.menu!.order)
      .map(
        ({ type, icon: name, title, menu }) =>
          html`<button type="button" class="menu-item" role="menuitem" data-kind data-node-type="${type}">${icon(name)}${title}${menu?.note && html`<span class="menu-note">${menu.note}</span>`}</button>`,
      );
    menu.querySelector(".menu-title")!.insertAdjacentHTML("afterend", html`${entries}`.text);
  }

  function closeAddMenu() {
    // While this context is set the menu stays open and what is pending is kept.
    if (page.backgroundToolContext) return;
    hideMenu(menu, canvas.element("canvasViewport"));
    menu.classList.remove("is-floating");
    menu.style.removeProperty("left");
    menu.style.removeProperty("top");
    showTrigger(false);
    page.pendingConnection = null;
    page.pendingGroupId = null;
    state.connection = null;
    canvas.renderEdges();
    canvas.hooks.viewMoved.run();
  }

  function openAddMenu(position?: Point, screen?: Point, options: AddMenuOptions = {}) {
    canvas.closeZoomMenu();
    canvas.hooks.closePanels.run();
    // The point and connection of this call are not stored then.
    if (!menu.hidden) {
      closeAddMenu();
      return;
    }
    page.pendingPosition = position ?? null;
    page.pendingConnection = options.connection ?? null;
    if (!options.preserveConnection) state.connection = null;
    // Needs the pending connection set above, since `sourcePicture` reads it.
    canvas.element("addMenuImportCharacter").hidden = !sourcePicture() || !canImportPortrait();
    drawKinds();
    // Shown before it is measured and focused: while hidden it has no height and takes no focus.
    menu.hidden = false;
    menu.classList.toggle("is-floating", !!screen);
    if (screen) {
      const area = canvas.element("canvasArea").getBoundingClientRect();
      // A measured height of 500 reserves 512, one of 300 still 470, and one of 0 reserves 482. In
      // an area 800 high the top is then at most 288, 330 or 318.
      const height = Math.max(MENU_HEIGHT, (menu.offsetHeight || MENU_HEIGHT) + 12);
      menu.style.left = `${onScreen(screen.x, 8, area.width - MENU_WIDTH)}px`;
      menu.style.top = `${onScreen(screen.y, 8, area.height - height)}px`;
    }
    showTrigger(true);
    // With the focus inside, the arrow keys of `walkMenu` work at once.
    menu.querySelector<HTMLElement>("button:not([hidden])")?.focus({ preventScroll: true });
    canvas.renderEdges();
    canvas.hooks.viewMoved.run();
  }

  extend(canvas, {
    openAddMenu,
    closeAddMenu,
    closeZoomMenu() {
      hideMenu(canvas.element("zoomMenu"), canvas.element("canvasViewport"));
      canvas.element("zoomLabel").setAttribute("aria-expanded", "false");
    },
  });
}
