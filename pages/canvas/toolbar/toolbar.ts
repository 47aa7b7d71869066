/*
 * Draws the toolbar of the selected medium and keeps it in step with the canvas. A drawing turns
 * the tool layout and the node's state into one string of markup, patches it in only when that
 * string or the room has changed, and measures the result; placing then reuses the measured size,
 * so a moved view costs no new markup. Menu changes and saved layouts end in another drawing.
 * Layouts are kept per side, pictures or films, and read from the tool table on first use.
 */
import { escapedByHand } from "../../html";
import { escapeHtml, icon } from "../../markup";
import { patch } from "../../patch";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { hideMenu } from "../view/menu-keys";
import { type ToolbarAction, toolbarActions } from "./actions";
import type { Medium } from "./chosen";
import { installToolbarDrag } from "./drag";
import { inner } from "./inner";
import { installToolbarKeys } from "./keys";
import { movedTool, normalizeLayout, readLayout, storeLayout, type ToolbarLayout, type Zone } from "./layout";
import { toolbarPlace } from "./place";
import type { ToolbarTool } from "./tools";

declare module "../core/canvas" {
  interface Canvas {
    /** Draws the toolbar of the selected picture or film, or takes it away. */
    renderImageToolbar(): void;
  }
}

/** Between the toolbar and its menu, and between that and the edge of the canvas. */
const MENU_GAP = 8;

export function installImageToolbar(canvas: Canvas) {
  const { state, hooks } = canvas;
  const toolbar = canvas.element("imageNodeToolbar");
  const viewport = canvas.element("canvasViewport");
  // Taken only when the markup or the room changes. `place` runs on each move of the view and
  // reuses it rather than making the browser measure again.
  let size = { width: 0, height: 0 };
  /** The markup, and the room for which it was measured; empty while nothing has a toolbar. */
  let painted = "";
  const actions = toolbarActions(canvas);

  // `undefined` is a key like any other here and stands for everything that is not a film.
  const layouts = new Map<"film" | undefined, ToolbarLayout>();
  /** Whose tools are shown. */
  const side = (): "film" | undefined => {
    // No selection, a picture and a panorama all answer `undefined`, so they share one layout.
    const node = canvas.selectedMedium();
    return node && canvas.mediumOf(node) === "film" ? "film" : undefined;
  };
  /** Read late: the tools add themselves while the canvas starts. */
  function layout(on = side()): ToolbarLayout {
    // Storage is read once per side; after that the map's copy counts.
    const known = layouts.get(on) ?? readLayout(canvas.toolbarTools.all(on), on);
    layouts.set(on, known);
    return known;
  }
  // The map has to be filled before the drawing, which reads the layout back from it. Callers that
  // know a tool pass its own side, since the selection may be on the other one.
  function save(next: ToolbarLayout, on = side()) {
    layouts.set(on, next);
    storeLayout(next, on);
    renderImageToolbar();
  }

  function toolMarkup(tool: ToolbarTool, node: CanvasNode, zone: Zone): string {
    // A refused tool is marked with `aria-disabled` and not `disabled`, so it still takes clicks,
    // and its tooltip gives the reason in place of the description.
    const refusal = canvas.toolRefusal(node, tool.id);
    const isOpen = state.imageTool?.id === tool.id;
    const tooltip = refusal || `${tool.label} · ${tool.desc}${tool.approximate ? "（通用图生图近似）" : ""}`;
    const dot = tool.isNew && !layout().seen.includes(tool.id) ? '<i class="image-tool-dot"></i>' : "";
    const look = zone === "bar" ? "button quiet small" : "menu-item";
    return `<button type="button" class="${look}" data-key="${tool.id}" data-image-tool="${tool.id}" title="${escapeHtml(tooltip)}" aria-label="${escapeHtml(tool.label)}" aria-pressed="${isOpen}" aria-disabled="${!!refusal}">${icon(tool.icon)}<span>${escapeHtml(tool.label)}</span>${dot}</button>`;
  }

  function menuMarkup(node: CanvasNode, tools: ToolbarTool[]): string {
    // With no tools behind the menu this is an empty string, and the hint below takes the place of
    // the rows.
    const rows = tools.map((tool) => toolMarkup(tool, node, "more")).join("");
    const empty = '<p class="menu-title">将上方工具栏的功能拖到这里收起</p>';
    const again = `<button type="button" class="menu-item" data-toolbar-action="regenerate">${icon("sparkles")}<span>重新生成</span></button><div class="menu-separator"></div>`;
    return `<div class="menu image-tool-more" role="group" aria-label="更多工具">${side() ? "" : again}<div class="image-tool-rows" data-zone="more">${rows || empty}</div><div class="menu-separator"></div><footer><span>拖动可调整顺序和位置</span><button type="button" class="button quiet small" data-toolbar-action="reset">恢复默认</button></footer></div>`;
  }

  /** How far work on the node is stands on the node itself. */
  function workMarkup(node: CanvasNode): string {
    // Work on the node itself goes before any note: with a `stop` it gives a button, without one
    // it gives nothing, and the note is asked for only when there is no work.
    const work = hooks.work.ask(node);
    if (work?.stop)
      return `<button type="button" class="button quiet small" data-key="stop" data-toolbar-stop title="停止这条任务">${icon("stop")}停止</button>`;
    const note = work ? "" : hooks.toolbarNote.ask(node);
    return note ? `<span class="toolbar-note" title="${escapeHtml(note)}">${escapeHtml(note)}</span>` : "";
  }

  function markup(node: CanvasNode): string {
    const medium = canvas.mediumOf(node) as Medium;
    // Only an explicit `false` from `isReady` disables a button; an action without that check
    // stays enabled.
    const button = ({ id, label, icon: name, isNamed, isReady }: ToolbarAction) =>
      `<button type="button" class="${isNamed ? "button quiet" : "icon-button"} small" data-key="${id}" data-toolbar-action="${id}" aria-label="${label}" title="${label}" ${isReady?.(node) === false ? "disabled" : ""}>${icon(name)}${isNamed ? label : ""}</button>`;
    // Hidden actions get no button here, but the click handler finds them by id all the same, so
    // another element can start them.
    const quick = actions.filter(({ on, isHidden }) => on.includes(medium) && !isHidden).map(button);
    // Panoramas stop here: they get the quick actions, but neither bar nor menu.
    if (medium === "panorama") return quick.join("");
    const offered = canvas.toolbarTools.all(side());
    // Keeps the order of the ids and drops those without an offered tool: `a, x, b` with no tool
    // `x` gives `a, b`.
    const known = (ids: string[]) =>
      ids.map((id) => offered.find((tool) => tool.id === id)).filter((tool) => !!tool);
    const bar = known(layout().pinned).map((tool) => toolMarkup(tool, node, "bar"));
    // The menu is in the markup only while it is open, so opening it changes the string and leads
    // to a new patch and measurement.
    const isOpen = state.imageToolbarMenu === "more";
    const more = `<span class="toolbar-drop" data-key="more"><button type="button" class="icon-button small" data-toolbar-more aria-label="更多工具" title="更多功能与工具栏顺序" aria-haspopup="true" aria-expanded="${isOpen}">${icon("more-h")}</button>${isOpen ? menuMarkup(node, known(layout().more)) : ""}</span>`;
    return `<div class="image-tool-bar" data-zone="bar">${bar.join("") || '<span class="toolbar-note">拖动功能到这里</span>'}</div>${more}${workMarkup(node)}<i class="toolbar-line"></i>${quick.join("")}`;
  }

  function place() {
    const node = canvas.selectedMedium();
    // An empty `painted` means that the toolbar was taken away or never drawn; a moved view must
    // not bring it back.
    if (!painted || !node) return;
    // `painted` is kept here, so the toolbar returns without a new patch once the node is back in
    // view.
    if (!canvas.isInView(node)) return hideMenu(toolbar, viewport);
    toolbar.hidden = false;
    const group = canvas.nodeById(node.parentId);
    // The group's frame is cut to the height of its header. The node stands inside the group, so
    // the full frame would count the node's own surroundings as taken.
    const header = group && { ...group, height: canvas.groupHeaderHeight(group) };
    const taken = [
      inner(canvas).imageToolPanelFrame(),
      canvas.generationCardFrame(),
      header && inner(canvas).screenFrame(header),
    ].filter((frame) => !!frame);
    const area = inner(canvas).pictureArea;
    const aboveDock = { width: area.width, height: area.dockTop };
    const at = toolbarPlace(inner(canvas).screenFrame(node), size, aboveDock, area.topRoom, taken);
    toolbar.style.left = `${Math.round(at.left)}px`;
    toolbar.style.top = `${Math.round(at.top)}px`;
    toolbar.classList.toggle("is-covered", at.isCovered);
    // The menu opens to where there is more room, and is no higher than that.
    const [above, below] = [at.top, area.height - at.top - size.height].map((room) => room - 2 * MENU_GAP);
    // For a toolbar 40 high at top 500 in an area of 700, `above` is 500 − 16 = 484 and `below` is
    // 700 − 500 − 40 − 16 = 144, so the menu opens upwards with 484px. A tie opens it downwards.
    toolbar.classList.toggle("opens-up", above > below);
    toolbar.style.setProperty("--menu-room", `${Math.round(Math.max(above, below))}px`);
  }

  function renderImageToolbar() {
    if (canvas.page.backgroundToolContext) return;
    const node = canvas.selectedMedium();
    const isModal = !!canvas.openTool()?.tool.panel.modal;
    if (!node || isModal) {
      // Set directly, because `setMenu` would start another drawing from within this one. Emptying
      // `painted` makes the next drawing patch and measure afresh.
      state.imageToolbarMenu = "";
      painted = "";
      hideMenu(toolbar, viewport);
      return;
    }
    toolbar.setAttribute("aria-label", side() === "film" ? "视频工具" : "图片工具");
    const next = markup(node);
    const room = inner(canvas).pictureArea.width - 16;
    // The room is part of the comparison because the compact look depends on it: the same markup
    // on a narrower canvas has to be measured again.
    if (painted !== `${room} ${next}`) {
      painted = `${room} ${next}`;
      // Has to come before the measuring, since an element that is not displayed has an
      // `offsetWidth` of 0.
      toolbar.hidden = false;
      patch(toolbar, escapedByHand(next));
      // The full look is measured first; otherwise a toolbar that is already compact would be
      // judged by its compact width. The size is read last, in the look that stays.
      toolbar.classList.remove("is-compact");
      toolbar.classList.toggle("is-compact", toolbar.offsetWidth > room);
      size = { width: toolbar.offsetWidth, height: toolbar.offsetHeight };
    }
    // Needed with unchanged markup too, as the node may have moved or another one been selected.
    place();
  }

  function setMenu(menu: "" | "more") {
    // Spares a drawing for each press elsewhere on the page while the menu is already closed.
    if (state.imageToolbarMenu === menu) return;
    state.imageToolbarMenu = menu;
    renderImageToolbar();
  }

  function pressTool(node: CanvasNode, toolId: string) {
    // The node counts as well: if the tool is open for another node, the press opens it for this
    // one instead of closing it.
    const isOpen = state.imageTool?.id === toolId && state.imageTool.nodeId === node.id;
    if (isOpen) canvas.closeImageToolPanel();
    else canvas.openImageTool(toolId, node);
  }

  toolbar.addEventListener("click", (event) => {
    const node = canvas.selectedMedium();
    // Attributes without a value read as an empty string, so `toolbarStop` and `toolbarMore` are
    // compared with `undefined` and not tested for truth.
    const { imageTool, toolbarAction, toolbarMore, toolbarStop } =
      (event.target as Element).closest<HTMLElement>("button")?.dataset ?? {};
    if (!node) return;
    if (toolbarStop !== undefined) hooks.work.ask(node)?.stop?.();
    else if (imageTool) pressTool(node, imageTool);
    else if (toolbarMore !== undefined) setMenu(state.imageToolbarMenu ? "" : "more");
    else if (toolbarAction === "reset") {
      // `seen` is carried over, so a reset does not bring back the dots of tools already opened.
      save({ ...normalizeLayout(null, canvas.toolbarTools.all(side())), seen: layout().seen });
      canvas.toast("已恢复默认工具栏");
    } else if (toolbarAction) {
      setMenu("");
      const medium = canvas.mediumOf(node) as Medium;
      actions.find(({ id, on }) => id === toolbarAction && on.includes(medium))?.run(node);
    }
  });
  document.addEventListener("pointerdown", (event) => {
    if (!toolbar.contains(event.target as Node)) setMenu("");
  });
  // The menu's drop zone exists only while the menu is open, so a drag needs a way to open it.
  installToolbarDrag(canvas, () => setMenu("more"));

  installToolbarKeys(canvas, () => setMenu(""));

  extend(canvas, { renderImageToolbar });
  extend(inner(canvas), {
    moveImageToolbarItem(toolId, zone, index) {
      const tool = canvas.toolbarTools.get(toolId);
      // The tool's own side decides which layout changes, whatever is selected. An unknown tool or
      // a move without a result saves nothing and answers `false`.
      const next = tool && movedTool(layout(tool.on), toolId, zone, index);
      if (next) save(next, tool.on);
      return !!next;
    },
    markToolSeen(toolId) {
      const tool = canvas.toolbarTools.get(toolId);
      const { seen } = layout(tool?.on);
      // Only the first opening of a new tool saves and draws; later calls find its id in `seen`.
      if (tool?.isNew && !seen.includes(toolId))
        save({ ...layout(tool.on), seen: [...seen, toolId] }, tool.on);
    },
  });
  // A new selection can change the tools, so it draws; a moved view changes only the position.
  hooks.selected.add(renderImageToolbar);
  hooks.viewMoved.add(place);
  // They are measured late, and may then stand elsewhere. Their own observers, which are older, hear of it first.
  const neighbours = new ResizeObserver(place);
  for (const id of ["generationOverlay", "imageToolPanel"]) neighbours.observe(canvas.element(id));
  hooks.closePanels.add(() => setMenu(""));
}
