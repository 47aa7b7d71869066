/*
 * Lets the user rearrange toolbar buttons with the pointer. A press on a button sets up listeners
 * on the window, and once the pointer has gone far enough a ghost and a mark appear; from then on
 * each move works out a drop, which the release hands to moveImageToolbarItem. State lives in the
 * closure of one press, and end() has to clear all of it. The click that follows a real drag is
 * swallowed, so that the tool is not opened as well.
 */
import { icon } from "../../markup";
import type { Canvas } from "../core/canvas";
import { inner } from "./inner";
import type { Zone } from "./layout";

interface Drop {
  zone: Zone;
  index: number;
}

/**
 * Pixels the pointer must travel before a press becomes a drag; below that it stays a plain click.
 */
const START = 4;
const REST_MS = 240;
/** Around the row and the menu a release still counts. */
const REACH = 16;

const isNear = ({ left, top, right, bottom }: DOMRect, x: number, y: number, reach: number) =>
  x >= left - reach && x <= right + reach && y >= top - reach && y <= bottom + reach;

/** Where the mark between two neighbours stands, and before which of them a tool would be put. */
export function gapAt(boxes: { start: number; end: number }[], at: number): { index: number; line: number } {
  // The first box whose middle lies beyond the pointer comes after the gap. With boxes 0–20 and
  // 30–50, a pointer at 28 is past 10 but not past 40: index 1, and the line stands at 25. At 45
  // none is left, so the index is 2 and the line is at 50. At 5 the index is 0 and the line at -2.
  // Without boxes both are 0.
  const found = boxes.findIndex(({ start, end }) => (start + end) / 2 > at);
  const index = found < 0 ? boxes.length : found;
  const [before, after] = [boxes[index - 1], boxes[index]];
  const line =
    before && after ? (before.end + after.start) / 2 : after ? after.start - 2 : (before?.end ?? 0);
  return { index, line };
}

/** Tools are arranged by dragging their buttons: along the bar, into the menu behind it, and back. */
export function installToolbarDrag(canvas: Canvas, openMenu: () => void) {
  const toolbar = canvas.element("imageNodeToolbar");
  // Queried at each use, since the menu may open in the middle of a drag.
  const zone = (name: Zone) => toolbar.querySelector<HTMLElement>(`[data-zone="${name}"]`);
  const opener = () => toolbar.querySelector<HTMLElement>("[data-toolbar-more]");

  function begin(press: PointerEvent, button: HTMLElement) {
    const id = button.dataset.imageTool ?? "";
    const origin = button.closest<HTMLElement>("[data-zone]")?.dataset.zone;
    const tool = canvas.toolbarTools.get(id);
    let ghost: HTMLElement | undefined;
    let mark: HTMLElement | undefined;
    let drop: Drop | undefined;
    let resting: ReturnType<typeof setTimeout> | undefined;
    let hasLeft = false;

    function start() {
      ghost = document.createElement("div");
      ghost.className = "tool-ghost";
      ghost.innerHTML = icon(tool?.icon ?? "grid");
      ghost.append(tool?.label ?? id);
      mark = document.createElement("i");
      mark.className = "tool-drop";
      document.body.append(ghost, mark);
      document.body.classList.add("is-dragging-tool");
    }

    /** Resting on the menu's button opens it; a release there puts the tool at its top. */
    function overOpener(x: number, y: number): boolean {
      const box = opener()?.getBoundingClientRect();
      const isOver = !!box && isNear(box, x, y, 4);
      if (!isOver) {
        // Leaving the button stops the wait, and coming back starts it from the beginning. Moves
        // upon it do not prolong it, because the timer is set only if none is running.
        clearTimeout(resting);
        resting = undefined;
      } else resting ??= setTimeout(openMenu, REST_MS);
      return isOver;
    }

    function aim(x: number, y: number): Drop | undefined {
      // Hidden first, so that it does not stay behind when the pointer is over the opener or over
      // neither zone.
      if (mark) mark.hidden = true;
      if (overOpener(x, y)) return { zone: "more", index: 0 };
      // The menu is asked before the bar: where their margins of 16 pixels overlap, the menu wins.
      for (const name of ["more", "bar"] as const) {
        const host = zone(name);
        const box = host?.getBoundingClientRect();
        if (!host || !box || !isNear(box, x, y, REACH)) continue;
        const isRow = name === "bar";
        // The dragged button is still among these if it stands in this zone, so the index counts
        // places as they were before the move.
        const boxes = [...host.querySelectorAll("[data-image-tool]")].map((one) => {
          const { left, right, top, bottom } = one.getBoundingClientRect();
          return isRow ? { start: left, end: right } : { start: top, end: bottom };
        });
        const { index, line } = gapAt(boxes, isRow ? x : y);
        if (mark) {
          mark.hidden = false;
          mark.style.cssText = isRow
            ? `left:${line - 1}px;top:${box.top}px;width:2px;height:${box.height}px`
            : `left:${box.left}px;top:${line - 1}px;width:${box.width}px;height:2px`;
        }
        return { zone: name, index };
      }
      return undefined;
    }

    function move(event: PointerEvent) {
      const { clientX: x, clientY: y } = event;
      // A second finger must not steer the drag.
      if (event.pointerId !== press.pointerId) return;
      if (!ghost && Math.hypot(x - press.clientX, y - press.clientY) < START) return;
      if (!ghost) start();
      if (ghost) ghost.style.translate = `${x + 12}px ${y - 14}px`;
      // Remembered for good: a tool that was carried off and brought back no longer counts as
      // clicked.
      hasLeft ||= !isNear(button.getBoundingClientRect(), x, y, 0);
      drop = aim(x, y);
    }

    function end(isDropped: boolean) {
      // Removal needs the same functions and the same capture flag as when they were added.
      for (const [type, listener] of listeners) window.removeEventListener(type, listener as never, true);
      clearTimeout(resting);
      ghost?.remove();
      mark?.remove();
      document.body.classList.remove("is-dragging-tool");
      // Without a ghost no drag ever began, and the click goes through to the button.
      if (!ghost) return;
      const isMoved =
        isDropped && drop ? inner(canvas).moveImageToolbarItem(id, drop.zone, drop.index) : false;
      // A press that trembled is still a press; a tool that was taken along and put back is not.
      if (isDropped && !isMoved && !hasLeft) return;
      // What was dragged was not pressed.
      const swallow = (event: Event) => event.stopPropagation();
      toolbar.addEventListener("click", swallow, { capture: true, once: true });
      // If the release brings no click on the toolbar, the listener would wait and eat the next
      // real one, so it goes at the next timer turn.
      setTimeout(() => toolbar.removeEventListener("click", swallow, true));
      // A move within the same zone is plain to see; only a change of zone is announced.
      if (!isMoved || !drop || origin === drop.zone) return;
      const to = drop.zone === "bar" ? "固定到工具栏前面" : "移入「更多」栏";
      canvas.toast(`已将「${tool?.label ?? "该功能"}」${to}`);
    }

    const key = (event: KeyboardEvent) => {
      // Before the drag has begun, Escape is left to whoever else listens for it.
      if (event.key !== "Escape" || !ghost) return;
      event.preventDefault();
      event.stopPropagation();
      end(false);
    };
    const isSame = (event: PointerEvent) => event.pointerId === press.pointerId;
    const listeners = [
      ["pointermove", move],
      ["pointerup", (event: PointerEvent) => isSame(event) && end(true)],
      ["pointercancel", (event: PointerEvent) => isSame(event) && end(false)],
      ["keydown", key],
    ] as const;
    // Listening on the window in the capture phase keeps the drag going outside the toolbar, and
    // lets Escape be stopped before it reaches anything in the page.
    for (const [type, listener] of listeners) window.addEventListener(type, listener as never, true);
  }

  // One listener on the toolbar serves buttons that are drawn later too. Only the main button
  // starts a drag.
  toolbar.addEventListener("pointerdown", (event) => {
    const button = (event.target as Element).closest<HTMLElement>("[data-image-tool]");
    if (button && event.button === 0) begin(event, button);
  });
}
