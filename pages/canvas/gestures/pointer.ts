import { type Canvas, extend } from "../core/canvas";
import { beginNodeDrag } from "./drag-nodes";
import { DOUBLE_PRESS_MS, distance, PANE_CLICK_DISTANCE } from "./gesture";
import { beginNodeResize } from "./resize";

declare module "../core/canvas" {
  interface Canvas {
    /** Space is held: a press pans. */
    setSpacePressed(pressed: boolean): void;
    /** True once, after a right-button drag has panned: its context menu must not open. */
    takeSuppressedMenu(): boolean;
    /** Answers whether this press is the second one on the same thing within the double-press window. */
    isDoublePress(key: string): boolean;
  }
}

const CONTROLS = "input, textarea, select, summary, button, a, audio, .is-cell-editing";
/** The height of a clip's own controls, in screen pixels. */
const CLIP_CONTROLS = 44;

function isControl(element: Element, event: PointerEvent): boolean {
  if (element.closest(CONTROLS)) return true;
  return (
    element instanceof HTMLVideoElement &&
    element.getBoundingClientRect().bottom - event.clientY < CLIP_CONTROLS
  );
}

/** What a press on the viewport begins. The tests stand in the order in which they count. */
export function installPointer(canvas: Canvas) {
  const { state } = canvas;
  const viewport = canvas.element("canvasViewport");
  let spacePressed = false;
  let suppressMenu = false;
  let lastPress = { key: "", at: 0 };
  let hovered = "";

  function isDoublePress(key: string) {
    const now = performance.now();
    const double = key !== "" && lastPress.key === key && now - lastPress.at < DOUBLE_PRESS_MS;
    lastPress = double ? { key: "", at: 0 } : { key, at: now };
    return double;
  }

  function beginPan(event: PointerEvent) {
    event.preventDefault();
    const press = { x: event.clientX, y: event.clientY };
    const { panX, panY } = state;
    let moved = false;
    viewport.classList.add("is-panning");
    canvas.gesture.begin({
      pointerId: event.pointerId,
      move(now) {
        if (!moved && distance(now, press) < PANE_CLICK_DISTANCE) return;
        moved = true;
        if (event.button === 2) suppressMenu = true;
        state.panX = panX + now.clientX - press.x;
        state.panY = panY + now.clientY - press.y;
        canvas.applyTransform();
      },
      end: () => viewport.classList.toggle("is-panning", spacePressed),
    });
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

  /** The second press on a text card's edge opens its text, on a group's title its name. */
  function opensEditor(event: PointerEvent, element: Element, node: HTMLElement | null): boolean {
    const title = element.closest<HTMLElement>("[data-group-title]")?.dataset.groupTitle;
    const card = node?.dataset.nodeType === "text" ? node.dataset.nodeId : undefined;
    if (event.button !== 0 || !isDoublePress(title ? `title:${title}` : card ? `text:${card}` : ""))
      return false;
    event.preventDefault();
    event.stopPropagation();
    if (title) {
      canvas.beginGroupRename(title);
      return true;
    }
    const field = node?.querySelector<HTMLTextAreaElement>("[data-node-text]");
    if (!field || !card) return false;
    canvas.selectNode(card);
    field.focus({ preventScroll: true });
    field.setSelectionRange(field.value.length, field.value.length);
    return true;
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
    const pans = state.tool === "hand" || spacePressed || event.button === 1 || event.button === 2;
    if (!pans && isControl(element, event)) return;
    const node = canvas.nodeElementAt(event);
    if (opensEditor(event, element, node)) return;

    viewport.focus({ preventScroll: true });
    canvas.closeMenus();
    suppressMenu = false;
    if (pans) beginPan(event);
    else if (event.button !== 0) return;
    else if (node?.dataset.nodeId) beginNodeDrag(canvas, event, node.dataset.nodeId);
    else beginMarquee(event);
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
    isDoublePress,
    setSpacePressed(pressed) {
      spacePressed = pressed;
      viewport.classList.toggle("is-panning", pressed);
    },
    takeSuppressedMenu() {
      const suppressed = suppressMenu;
      suppressMenu = false;
      return suppressed;
    },
  });
}
