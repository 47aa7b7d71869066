// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createCanvasApi } from "../canvas/api";
import { testCanvas } from "../canvas/canvas.fixture";
import { overlaps } from "../canvas/core/boxes";
import { modules } from "../canvas/modules";
import { placeOnCanvas } from "./to-canvas";
import type { Workshop } from "./workshop";

// Two nodes are placed with the same options, so only the search for free room can keep them
// apart.
test("what the workshop hands over covers nothing on the canvas, and is shown", () => {
  const { canvas } = testCanvas(...modules);
  // `placeOnCanvas` finds the canvas through `window`, so this has to be set before the first
  // call.
  window.canvasDemo = createCanvasApi(canvas);
  const reveal = vi.spyOn(canvas, "revealNode");
  const film = { src: "kelvo-media://media/a.mp4", status: "ready" } as const;
  // Only the shell is given: the successful path needs nothing else.
  const workshop = { shell: window.replica } as Workshop;
  const [first, second] = [1, 2].map(() => placeOnCanvas(workshop, "video", film)!);
  expect(overlaps(first, second)).toBe(false);
  expect(reveal).toHaveBeenLastCalledWith(second);
});
