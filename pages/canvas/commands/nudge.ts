/*
 * Moves the selected nodes with the arrow keys, or pans the view when nothing is selected. Each of
 * four keys is registered plain and with Shift, and the choice between moving and panning is made
 * at the press. All eight commands share one record of the last press, which decides whether a
 * move opens an undo step.
 */
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { Snapshot } from "../core/types";
import { draggedWith, paintMoved } from "../gestures/drag-nodes";

const STEP = 1;
const FAR_STEP = 10;
const PAN_STEP = 60;
/** Presses that follow each other so quickly are one move, and one undo step. */
const ONE_MOVE_MS = 800;
const KEYS: [key: string, x: number, y: number][] = [
  ["ArrowLeft", -1, 0],
  ["ArrowRight", 1, 0],
  ["ArrowUp", 0, -1],
  ["ArrowDown", 0, 1],
];

/** The arrow keys move the selection by a little; without one they move the view. */
export function installNudge(canvas: Canvas) {
  const { state, page } = canvas;
  let last: { at: number; step: Snapshot | undefined } = { at: 0, step: undefined };

  function nudge(x: number, y: number) {
    const now = performance.now();
    // The step must still be the newest one, so any other step in between ends the move. The time
    // counts from the previous press: a held key stays one step however long it lasts.
    const goes = last.step && last.step === page.history.at(-1) && now - last.at < ONE_MOVE_MS;
    if (!goes) canvas.pushHistory();
    last = { at: now, step: page.history.at(-1) };
    const ids = draggedWith(canvas, state.selected);
    for (const id of ids) {
      const node = canvas.nodeById(id);
      if (node) setFields(node, { x: node.x + x, y: node.y + y });
    }
    paintMoved(canvas, ids);
    canvas.hooks.changed.run(state);
  }

  for (const [key, x, y] of KEYS) {
    for (const [keys, size] of [
      [key, STEP],
      [`Shift+${key}`, FAR_STEP],
    ] as const) {
      canvas.commands.add({
        name: `move-${keys}`,
        keys: [keys],
        // The view goes the way of the arrow, so the content is shifted the other way: ArrowRight
        // pans by -60. Shift changes nothing here.
        run: () =>
          state.selected.size > 0 ? nudge(x * size, y * size) : canvas.panBy(-x * PAN_STEP, -y * PAN_STEP),
      });
    }
  }
}
