import { type Canvas, extend } from "../core/canvas";
import { beginNodeDrag } from "./drag-nodes";
import { DOUBLE_PRESS_MS, distance, type Gesture, PANE_CLICK_DISTANCE } from "./gesture";
import { beginNodeResize } from "./resize";

declare module "../core/canvas" {
  interface Canvas {
    /** Space is held: a press pans. */
    setSpacePressed(pressed: boolean): void;
    /**
     * Opens the menu of a right-click. Some systems ask for it at the press already: then it waits for the release,
     * and a drag has panned instead.
     */
    openAfterPress(open: () => void): void;
  }
}

const CONTROLS = "input, textarea, select, summary, button, a, audio, .is-cell-editing";
/** The height of a clip's own controls at full size; they shrink with the canvas. */
const CLIP_CONTROLS = 44;

function isControl(element: Element, event: PointerEvent, zoom: number): boolean {
  if (element.closest(CONTROLS)) return true;
  return (
    element instanceof HTMLVideoElement &&
    element.controls &&
    element.getBoundingClientRect().bottom - event.clientY < CLIP_CONTROLS * zoom
  );
}

/** What a press on the viewport begins. The tests stand in the order in which they count. */
export function installPointer(canvas: Canvas) {
  const { state } = canvas;
  const viewport = canvas.element("canvasViewport");
  let spacePressed = false;
  /** A right-button drag has panned: its context menu must not open. */
  let suppressMenu = false;
  let waitingMenu: (() => void) | undefined;
  let rightPressed = false;
  let lastPress = { key: "", at: 0, x: 0, y: 0 };
  let hovered = "";

  /** The second press on the same thing opens it, with either tool: a text, a group's name, a table's cell. */
  function opensEditor(event: PointerEvent, element: Element): boolean {
    const opener = event.button === 0 ? canvas.hooks.doublePress.ask(element) : undefined;
    // When it was pressed: a busy page hears of it later.
    const now = event.timeStamp;
    const second = opener?.key === lastPress.key && now - lastPress.at < DOUBLE_PRESS_MS;
    const key = second || !opener ? "" : opener.key;
    lastPress = { key, at: now, x: event.clientX, y: event.clientY };
    if (!second) return false;
    event.stopPropagation();
    // The rest of this press would take the keyboard away again.
    viewport.addEventListener("mousedown", (rest) => rest.preventDefault(), { once: true, capture: true });
    opener?.open();
    return true;
  }

  function beginPan(event: PointerEvent) {
    event.preventDefault();
    const press = { x: event.clientX, y: event.clientY };
    const { panX, panY } = state;
    let moved = false;
    rightPressed = event.button === 2;
    waitingMenu = undefined;
    const gesture: Gesture = {
      pointerId: event.pointerId,
      move(now) {
        if (!moved && distance(now, press) < PANE_CLICK_DISTANCE) return;
        if (!moved) {
          canvas.gesture.capture(now.pointerId);
          viewport.classList.add("is-panning");
        }
        moved = true;
        state.panX = panX + now.clientX - press.x;
        state.panY = panY + now.clientY - press.y;
        canvas.applyTransform();
      },
      end(_, cancelled) {
        viewport.classList.toggle("is-panning", spacePressed);
        suppressMenu = rightPressed && moved && !waitingMenu;
        rightPressed = false;
        if (!moved && !cancelled) waitingMenu?.();
      },
    };
    // Captured only once it moves: a captured pointer would hide from the menu what was pressed.
    canvas.gesture.begin(gesture, { capture: false });
  }

  function beginMarquee(event: PointerEvent) {
    const additive = event.shiftKey;
    const before = new Set(additive ? state.selected : []);
    if (!additive && state.selected.size > 0) {
      state.selected = new Set();
      canvas.renderSelection();
    }
    const start = canvas.toWorld(event.clientX, event.clientY);
    const frame = canvas.element("selectionBox");
    canvas.gesture.begin({
      pointerId: event.pointerId,
      move(now) {
        const point = canvas.toWorld(now.clientX, now.clientY);
        const left = Math.min(start.x, point.x);
        const top = Math.min(start.y, point.y);
        const width = Math.abs(point.x - start.x);
        const height = Math.abs(point.y - start.y);
        frame.hidden = false;
        frame.style.left = `${left * state.zoom + state.panX}px`;
        frame.style.top = `${top * state.zoom + state.panY}px`;
        frame.style.width = `${width * state.zoom}px`;
        frame.style.height = `${height * state.zoom}px`;
        const inside = canvas
          .visibleNodes()
          .filter(
            (node) =>
              node.x < left + width &&
              node.x + node.width > left &&
              node.y < top + height &&
              node.y + node.height > top,
          );
        state.selected = new Set([...before, ...inside.map((node) => node.id)]);
        canvas.renderSelection();
      },
      end: () => void (frame.hidden = true),
    });
  }

  viewport.addEventListener("pointerdown", (event) => {
    const element = event.target as Element;
    const handle = element.closest<HTMLElement>("[data-resize-dir]");
    if (handle && event.button === 0) {
      event.preventDefault();
      event.stopPropagation();
      beginNodeResize(canvas, handle, event);
      return;
    }
    const pans = spacePressed || event.button === 1 || event.button === 2;
    if (!pans && isControl(element, event, state.zoom)) return;
    const node = canvas.nodeElementAt(event);
    if (!pans && opensEditor(event, element)) return;

    viewport.focus({ preventScroll: true });
    // A text selected beside the canvas would keep the keys that now mean the nodes.
    getSelection()?.removeAllRanges();
    canvas.closeMenus();
    suppressMenu = false;
    if (pans || (state.tool === "hand" && event.button === 0)) beginPan(event);
    else if (event.button !== 0) return;
    else if (node?.dataset.nodeId) beginNodeDrag(canvas, event, node.dataset.nodeId);
    else beginMarquee(event);
  });

  // What was dragged was not pressed: a click right after it is a first one.
  window.addEventListener("pointerup", (event) => {
    if (distance(event, lastPress) >= PANE_CLICK_DISTANCE) lastPress.key = "";
  });

  // The handles reach beyond the node, so they answer only on the node under the pointer.
  viewport.addEventListener("pointermove", (event) => {
    if (canvas.gesture.current) return;
    const node = (event.target as Element).closest<HTMLElement>("[data-node-id]");
    const id = node?.dataset.nodeId ?? "";
    if (id !== hovered) canvas.nodeElement(hovered)?.classList.remove("is-hovered");
    node?.classList.add("is-hovered");
    hovered = id;
  });

  extend(canvas, {
    setSpacePressed(pressed) {
      spacePressed = pressed;
      viewport.classList.toggle("is-panning", pressed);
    },
    openAfterPress(open) {
      if (rightPressed) waitingMenu = open;
      else if (!suppressMenu) open();
      suppressMenu = false;
    },
  });
}
