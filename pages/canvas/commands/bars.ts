import { type Canvas, extend } from "../core/canvas";
import { PAN_ON_SCROLL_SPEED } from "../core/constants";
import type { CanvasNode, Step } from "../core/types";
import { hideMenu } from "../view/menu-keys";
import { inner } from "./inner";

/** How far one event zooms: a pinch comes in many small steps, a wheel's notch in one that must not leap. */
function wheelDelta({ deltaY, deltaMode }: WheelEvent): number {
  const exponent = -deltaY * (deltaMode === 0 ? 0.01 : 0.25);
  return Math.max(-0.25, Math.min(0.25, exponent));
}

/** A long text or table that is being written in and a chosen subject scroll under the wheel; others let the view move. */
function isRead(target: Element): boolean {
  const scroller = target.closest<HTMLElement>("textarea, .node-table, .is-selected > .node-subject");
  const isUsed = scroller?.matches(".node-subject") || scroller?.contains(document.activeElement);
  return !!scroller && !!isUsed && scroller.scrollHeight > scroller.clientHeight;
}

/** The bars and menus around the canvas, the wheel, and the controls inside the nodes. */
export function installBars(canvas: Canvas) {
  const { state } = canvas;
  const area = canvas.element("canvasArea");
  const viewport = canvas.element("canvasViewport");
  const zoomMenu = canvas.element("zoomMenu");
  const zoomLabel = canvas.element("zoomLabel");
  const find = (event: Event, selector: string) => (event.target as Element).closest<HTMLElement>(selector);

  const switches = {
    link() {
      state.edgesVisible = !state.edgesVisible;
      canvas.toast(state.edgesVisible ? "已显示节点连线" : "已隐藏节点连线");
    },
    magnet() {
      state.snap = !state.snap;
      canvas.toast(
        state.snap ? "已开启智能对齐：拖动时自动吸附并对齐到其他节点的边与中心" : "已关闭智能对齐",
      );
    },
  };

  function showSwitches() {
    for (const [action, on] of [
      ["link", !state.edgesVisible],
      ["magnet", state.snap],
    ] as const) {
      const button = area.querySelector(`[data-canvas-action="${action}"]`);
      button?.classList.toggle("active", on);
      button?.setAttribute("aria-pressed", String(on));
    }
    canvas.renderEdges();
  }

  const actions: Record<string, () => void> = {
    layout: inner(canvas).layoutNodes,
    settings: () => inner(canvas).showPopover("settings"),
    link: switches.link,
    magnet: switches.magnet,
    tag: () => inner(canvas).addSpecialNode("tag"),
    stickers: () => inner(canvas).showPopover("stickers"),
    help: canvas.showHelp,
  };

  area.addEventListener("click", (event) => {
    const panel = find(event, "[data-close-panel]")?.dataset.closePanel;
    if (panel) hideMenu(canvas.element(panel), viewport);
    const tool = find(event, "[data-canvas-tool]")?.dataset.canvasTool;
    if (tool) inner(canvas).setTool(tool as "select" | "hand");
    const action = find(event, "[data-canvas-action]")?.dataset.canvasAction ?? "";
    actions[action]?.();
    if (action in switches) {
      showSwitches();
      canvas.hooks.changed.run(state);
    }
  });

  /** What was to stand in the middle may have had to make way for others; its card needs the room there. */
  function showInMiddle({ x, y, width, height }: CanvasNode) {
    const middle = canvas.viewportCenter();
    canvas.panBy(
      Math.round((middle.x - x - width / 2) * state.zoom),
      Math.round((middle.y - y - height / 2) * state.zoom),
    );
  }

  function writeIn(node: CanvasNode) {
    const { write } = canvas.kinds.get(node.type);
    // Behind the far view's drawing no field takes the keyboard: its letters would be the canvas's keys.
    if (write && viewport.classList.contains("is-far")) {
      showInMiddle(node);
      canvas.zoomAt(1);
      canvas.revealNode(node);
    }
    write?.(node);
  }

  /** The node that the menu added last, and its step. */
  let added: { id: string; step: Step | undefined } | undefined;
  canvas.element("canvasNodes").addEventListener("keydown", (event) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-node-id]")?.dataset.nodeId;
    // As soon as something is written there, the field has its own undo.
    if (!added || id !== added.id || canvas.page.history.at(-1) !== added.step) return;
    const command = canvas.commands.forKey(event);
    if (command?.name !== "undo" || event.isComposing) return;
    event.preventDefault();
    viewport.focus({ preventScroll: true });
    command.run();
  });

  canvas.element("addNodeTrigger").addEventListener("click", () => canvas.openAddMenu());
  canvas.element("addNodeMenu").addEventListener("click", (event) => {
    const type = find(event, "[data-node-type]")?.dataset.nodeType;
    if (!type) return;
    const kind = canvas.kinds.get(type);
    const { pendingPosition, pendingConnection } = canvas.page;
    const node = canvas.addNode(type, { ...kind.blank?.(), clear: true });
    if (!node) return;
    added = { id: node.id, step: canvas.page.history.at(-1) };
    if (pendingPosition || pendingConnection) canvas.revealNode(node);
    else showInMiddle(node);
    // Whoever adds an empty node wants to say what is in it.
    if (canvas.overlayNodeId === node.id) canvas.focusPromptEditor();
    else writeIn(node);
  });
  document.addEventListener("pointerdown", (event) => {
    const target = event.target as Element;
    const within = (selector: string) => !!target.closest(selector);
    if (!zoomMenu.hidden && !within("#zoomDropdown")) canvas.closeZoomMenu();
    if (
      !canvas.element("addNodeMenu").hidden &&
      !within("#addNodeMenu, #addNodeTrigger, [data-handle-id], [data-group-add]")
    ) {
      canvas.closeAddMenu();
    }
    if (!within("#canvasContextMenu")) inner(canvas).closeContextMenu();
  });

  zoomLabel.addEventListener("click", () => {
    zoomMenu.hidden = !zoomMenu.hidden;
    zoomLabel.setAttribute("aria-expanded", String(!zoomMenu.hidden));
  });
  zoomMenu.addEventListener("click", (event) => {
    const button = find(event, "button");
    if (!button) return;
    const { zoom, zoomAction } = button.dataset;
    if (zoom) canvas.zoomAt(Number(zoom));
    else if (zoomAction === "in") canvas.zoomAt(state.zoom * 1.2);
    else if (zoomAction === "out") canvas.zoomAt(state.zoom / 1.2);
    else if (zoomAction === "fit") canvas.fit();
    canvas.closeZoomMenu();
  });
  const zoomInput = canvas.element<HTMLInputElement>("zoomInput");
  zoomInput.addEventListener("change", () => {
    const percent = Number(zoomInput.value);
    if (percent > 0) canvas.zoomAt(percent / 100);
  });
  zoomInput.addEventListener("keydown", ({ key }) => {
    if (key !== "Escape") return;
    // A field that is hidden still reports what was begun in it.
    zoomInput.value = String(Math.round(state.zoom * 100));
    canvas.closeZoomMenu();
  });

  viewport.addEventListener(
    "wheel",
    (event) => {
      const scrolls = (event.target as Element).closest<HTMLElement>(
        "[data-drama-open], [data-wheel-scroll]",
      );
      if (!event.ctrlKey && (scrolls || isRead(event.target as Element))) return;
      event.preventDefault();
      if (event.ctrlKey) {
        canvas.zoomAt(state.zoom * 2 ** wheelDelta(event), event.clientX, event.clientY);
        return;
      }
      const unit = (event.deltaMode === 1 ? 20 : 1) * PAN_ON_SCROLL_SPEED;
      const sideways = event.shiftKey && !/mac/i.test(navigator.platform);
      canvas.panBy(-(sideways ? event.deltaY : event.deltaX) * unit, sideways ? 0 : -event.deltaY * unit);
    },
    { passive: false },
  );
  // Over the bars and cards a pinch would enlarge the whole page.
  area.addEventListener("wheel", (event) => event.ctrlKey && event.preventDefault(), { passive: false });
  viewport.addEventListener("dblclick", (event) => {
    const card = canvas.nodeElementAt(event);
    // Behind the far view's drawing no card hears its second press.
    const node = card?.contains(event.target as Element) ? undefined : canvas.nodeById(card?.dataset.nodeId);
    if (node) writeIn(node);
    if (card) return;
    const box = area.getBoundingClientRect();
    canvas.openAddMenu(canvas.toWorld(event.clientX, event.clientY), {
      x: event.clientX - box.left,
      y: event.clientY - box.top,
    });
  });

  for (const type of ["click", "input", "change"] as const) {
    viewport.addEventListener(type, (event) => void canvas.controls.serve(event));
  }
  canvas.hooks.settingsLoaded.add(showSwitches);
  extend(inner(canvas), { writeIn });
}
