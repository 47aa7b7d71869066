// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { key } from "../../../tests/support/page";
import { testCanvas } from "../canvas.fixture";
import { modules } from "../modules";

test("undo and redo in a tool's panel are not for the canvas behind it", () => {
  const { canvas } = testCanvas(...modules);
  const { id } = canvas.addNode("image", { src: "kelvo-media://media/a.png" })!;
  canvas.addNode("text");
  canvas.undo();
  canvas.openImageTool("crop", canvas.nodeById(id));
  const shown = () => canvas.state.nodes.map(({ type }) => type);
  const press = (element: string, shiftKey = false) =>
    key("z", canvas.element(element), { ctrlKey: true, shiftKey });
  press("imageToolPanel", true);
  expect(shown()).toEqual(["image"]);
  press("imageToolPanel");
  expect(shown()).toEqual(["image"]);
  press("canvasViewport", true);
  expect(shown()).toEqual(["image", "text"]);
});
