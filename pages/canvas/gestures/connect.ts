/*
 * Lets the user pull a connection out of a node's handle. A press puts a provisional line into
 * `state.connection`, moves update its end and the node it would reach, and letting go joins the
 * nodes, opens the add menu over empty canvas or removes the line. A press that doesn't move is
 * left to the click listener, which opens the menu beside the node; `swallowClick` keeps that
 * listener quiet after a drag. Apart from this, the knob of a hovered handle leans towards the
 * pointer.
 */
import type { Canvas } from "../core/canvas";
import { distance } from "./gesture";

const MAGNET = { pull: 0.35, reach: 10 };

/** Connections are drawn from a node's handle; a click on it opens the add menu beside it. */
export function installConnecting(canvas: Canvas) {
  const { state } = canvas;
  const viewport = canvas.element("canvasViewport");
  let target: string | null = null;
  /** The click that follows a drag belongs to the drag. */
  let swallowClick = false;

  /** Marks the node that a connection would reach. */
  function updateConnectionTarget(id: string | null) {
    // Kept as an id and looked up each time, so an element that is gone by now is simply skipped.
    if (target && target !== id) canvas.nodeElement(target)?.classList.remove("is-connection-target");
    if (id) canvas.nodeElement(id)?.classList.add("is-connection-target");
    target = id;
  }

  const handleOf = (event: Event) =>
    event.target instanceof Element ? event.target.closest<HTMLElement>("[data-handle-id]") : null;

  viewport.addEventListener(
    "pointerdown",
    (event) => {
      const sourceId = handleOf(event)?.dataset.handleId;
      // Both the left and the right button can draw a connection.
      if (!sourceId || (event.button !== 0 && event.button !== 2)) return;
      event.preventDefault();
      // In the capture phase this keeps the press from listeners further down. The document's own
      // capture listener has already run by then and cleared `swallowClick`.
      event.stopPropagation();
      const press = { x: event.clientX, y: event.clientY };
      let moved = false;
      state.connection = { sourceId, ...canvas.toWorld(press.x, press.y), targetId: null };
      // Read before `selectNode`, after which the answer would be lost.
      const wasSelected = state.selected.has(sourceId);
      canvas.selectNode(sourceId);
      canvas.renderEdges();
      canvas.gesture.begin(
        {
          pointerId: event.pointerId,
          move(now) {
            // Up to a distance of 1 the press still counts as a click. Once beyond it, coming back
            // to the start doesn't turn the drag into a click again.
            if (!moved && distance(now, press) <= 1) return;
            if (!moved) {
              // An open menu would be closed, not opened, where the connection ends.
              canvas.closeMenus();
              // Capturing at the press would send the following click to the capturing element
              // instead of the handle.
              canvas.gesture.capture(now.pointerId);
              if (!wasSelected) canvas.page.unpressed.add(state.selected);
            }
            moved = true;
            const point = canvas.toWorld(now.clientX, now.clientY);
            // The source is left out of the hit test, so a node can't be connected to itself this
            // way.
            const targetId = canvas.hitNode(point, sourceId)?.id ?? null;
            state.connection = { sourceId, ...point, targetId };
            updateConnectionTarget(targetId);
            canvas.renderEdges();
          },
          end(now, cancelled) {
            // Set for a cancelled drag as well; if no click follows, the next press clears it.
            swallowClick = moved;
            const targetId = state.connection?.targetId;
            updateConnectionTarget(null);
            if (!moved || cancelled) {
              state.connection = null;
              canvas.renderEdges();
            } else if (targetId) {
              state.connection = null;
              canvas.connectNodes(sourceId, targetId);
              canvas.renderEdges();
            } else {
              const point = canvas.toWorld(now.clientX, now.clientY);
              // The line is kept, ending where it was dropped, while the user picks what to add
              // there.
              state.connection = { sourceId, ...point, targetId: null, pinned: true };
              const area = canvas.element("canvasArea").getBoundingClientRect();
              canvas.openAddMenu(
                point,
                { x: now.clientX - area.left, y: now.clientY - area.top },
                { connection: { sourceId, placement: "drop" }, preserveConnection: true },
              );
            }
          },
        },
        { capture: false },
      );
    },
    { capture: true },
  );

  document.addEventListener(
    "click",
    (event) => {
      // One mark eats one click, which is stopped here before it reaches anything below the
      // document.
      if (swallowClick) {
        swallowClick = false;
        event.preventDefault();
        event.stopPropagation();
        return;
      }
      const handle = handleOf(event);
      const source = canvas.nodeById(handle?.dataset.handleId);
      if (!handle || !source) return;
      event.preventDefault();
      event.stopPropagation();
      const area = canvas.element("canvasArea").getBoundingClientRect();
      const box = handle.getBoundingClientRect();
      // The first point is in canvas coordinates: a source at x 200 and 300 wide gives 600. The
      // second is in pixels relative to the canvas area, 16 to the right of the handle's middle.
      canvas.openAddMenu(
        { x: source.x + source.width + 100, y: source.y },
        { x: box.left + box.width / 2 + 16 - area.left, y: box.top + box.height / 2 - area.top },
        { connection: { sourceId: source.id, placement: "beside" } },
      );
    },
    { capture: true },
  );
  // A press anywhere begins a new click; a mark that was never used must not eat it.
  document.addEventListener("pointerdown", () => void (swallowClick = false), { capture: true });

  let drawn: HTMLElement | null = null;
  viewport.addEventListener("pointermove", (event) => {
    // During a gesture no handle counts as hovered, so a knob that leans goes back to its place.
    const handle = canvas.gesture.current ? null : handleOf(event);
    const knob = handle?.querySelector<HTMLElement>("span") ?? null;
    if (drawn && drawn !== knob) drawn.style.transform = "";
    drawn = knob;
    if (!handle || !knob) return;
    // Measured on the handle, not on the knob: the knob's box moves with the transform, which
    // would feed back into the next offset.
    const box = handle.getBoundingClientRect();
    // An offset of 20 moves the knob by 7; one of 40 would give 14 and is held at 10.
    const pull = (offset: number) => Math.max(-MAGNET.reach, Math.min(MAGNET.reach, offset * MAGNET.pull));
    const x = pull(event.clientX - box.left - box.width / 2);
    const y = pull(event.clientY - box.top - box.height / 2);
    knob.style.transform = `translate(${x}px, ${y}px)`;
  });
}
