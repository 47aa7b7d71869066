// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { key } from "../../../tests/support/page";
import { testCanvas } from "../canvas.fixture";
import { beginNodeDrag } from "../gestures/drag-nodes";
import { modules } from "../modules";

test("undo and redo in a tool's panel are not for the canvas behind it", () => {
  const { canvas } = testCanvas(...modules);
  const { id } = canvas.addNode("image", { src: "kelvo-media://media/a.png" })!;
  canvas.addNode("text");
  // Undo takes the text back again, so one step waits to be redone and a stray redo would show.
  canvas.undo();
  canvas.openImageTool("crop", canvas.nodeById(id));
  const shown = () => canvas.state.nodes.map(({ type }) => type);
  const press = (element: string, shiftKey = false) =>
    key("z", canvas.element(element), { ctrlKey: true, shiftKey });
  // Had the redo reached the canvas, the list would read image and text; had the undo further down
  // reached it, the list would be empty.
  press("imageToolPanel", true);
  expect(shown()).toEqual(["image"]);
  press("imageToolPanel");
  expect(shown()).toEqual(["image"]);
  // The same keys on the canvas itself still find the step, so the earlier presses were passed
  // over and not used up.
  press("canvasViewport", true);
  expect(shown()).toEqual(["image", "text"]);
});

test("keys in the conversation's lists leave the canvas and what is selected there alone", () => {
  const { canvas } = testCanvas(...modules);
  const { id } = canvas.addNode("image", { src: "kelvo-media://media/a.png" })!;
  const list = document.createElement("div");
  // This id is one of the two that the shortcuts take for the conversation. Elsewhere Delete would
  // remove the node and Escape would empty the selection.
  list.id = "composerPicker";
  document.body.append(list);
  for (const name of ["Delete", "Escape"]) key(name, list);
  expect([canvas.state.nodes.length, [...canvas.state.selected]]).toEqual([1, [id]]);
});

test("an undo in the middle of a drag takes back the drag, and nothing that was done before", async () => {
  const { canvas } = testCanvas(...modules);
  const { id } = canvas.addNode("text", { x: 0, y: 0 })!;
  await null;
  const pointer = (clientX: number) => new PointerEvent("pointermove", { clientX, clientY: 0, buttons: 1 });
  beginNodeDrag(canvas, pointer(0), id);
  canvas.gesture.current!.move(pointer(80));
  expect(canvas.nodeById(id)?.x).toBe(80);
  // The command lets go of the drag before it undoes. Were the adding of the node taken back as
  // well, nodeById would find nothing and x would be undefined instead of 0.
  canvas.commands.forKey(new KeyboardEvent("keydown", { key: "z", ctrlKey: true }))!.run();
  // A move that arrives after the undo must find no drag to carry on, or the node would stand at
  // 90.
  window.dispatchEvent(pointer(90));
  expect(canvas.nodeById(id)?.x).toBe(0);
});

test.each(["text", "table", "link"])(
  "an undo in a new %s takes it back while nothing is written there",
  (type) => {
    const { canvas } = testCanvas(...modules);
    const add = () => {
      canvas.openAddMenu();
      document.querySelector<HTMLElement>(`#addNodeMenu [data-node-type='${type}']`)!.click();
    };
    // The key goes to whatever has the focus, as from a real keyboard, so opening the new node
    // must have put the caret there.
    const undo = () => key("z", document.activeElement!, { ctrlKey: true });
    add();
    expect(canvas.element("canvasNodes").contains(document.activeElement)).toBe(true);
    undo();
    expect(canvas.state.nodes).toEqual([]);

    add();
    const field = document.activeElement as HTMLInputElement;
    // A table cell holds its text as content, the other two as a value. Neither assignment fires
    // an event, so the input event is sent by hand.
    if (type === "table") field.textContent = "字";
    else field.value = "字";
    field.dispatchEvent(new Event("input", { bubbles: true }));
    undo();
    expect(canvas.state.nodes).toHaveLength(1);
  },
);

/** Behind the drawing that stands for the cards nothing takes the keyboard. */
function seenFromAfar() {
  const { canvas } = testCanvas(...modules);
  const viewport = canvas.element("canvasViewport");
  // The test page has no layout of its own, so the viewport is given a size.
  vi.spyOn(viewport, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 1000, 700));
  const node = canvas.addNode("text", { x: 0, y: 0 })!;
  // The copies differ in nothing but their id and lie on one spot. They are put straight into the
  // state, so renderAll has to follow.
  canvas.state.nodes = Array.from({ length: 121 }, (_, index) => ({ ...node, id: `node-${index}` }));
  canvas.renderAll();
  canvas.zoomAt(0.1);
  const isFar = () => viewport.classList.contains("is-far");
  // Checked here so that a set-up that never reached the far view fails at once, and not as a
  // puzzling result in a test.
  expect(isFar()).toBe(true);
  return { canvas, viewport, isFar };
}

test.each(["text", "table"])("who adds a %s to a large canvas seen as a whole comes to it", (type) => {
  const { canvas, isFar } = seenFromAfar();
  // The drawing stays under a hand that comes near, but not for who writes.
  while (canvas.state.zoom < 0.6) canvas.zoomAt(canvas.state.zoom * 1.2);
  expect(isFar()).toBe(true);
  canvas.openAddMenu();
  document.querySelector<HTMLElement>(`#addNodeMenu [data-node-type='${type}']`)!.click();
  expect(isFar()).toBe(false);
  expect(canvas.nodeElement(canvas.state.nodes.at(-1)!.id)!.contains(document.activeElement)).toBe(true);
});

test("a double click on a text of a large canvas seen as a whole comes to it and writes there", () => {
  const { canvas, viewport, isFar } = seenFromAfar();
  const { panX, panY } = canvas.state;
  // The nodes lie at 0, 0, which pan puts on the screen at panX, panY; ten pixels further is
  // inside them.
  const at = { clientX: panX + 10, clientY: panY + 10 };
  viewport.dispatchEvent(new MouseEvent("dblclick", { ...at, bubbles: true }));
  // An open menu would mean that the double click was taken for one on empty canvas.
  expect([isFar(), canvas.element("addNodeMenu").hidden]).toEqual([false, true]);
  expect(document.activeElement!.matches("[data-node-text]")).toBe(true);
});
