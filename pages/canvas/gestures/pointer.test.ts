// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { modules } from "../modules";

// The context menu arrives at the press on some systems and after the release on others; in both
// orders a click shows it and a drag pans instead.
test.each([
  ["a right-click, asked for at the press", ["pointerdown", "contextmenu", "pointerup"], true],
  ["a right-click, asked for at the release", ["pointerdown", "pointerup", "contextmenu"], true],
  ["a drag, asked for at the press", ["pointerdown", "contextmenu", "pointermove", "pointerup"], false],
  ["a drag, asked for at the release", ["pointerdown", "pointermove", "pointerup", "contextmenu"], false],
])("the menu after %s", (_, events, shown) => {
  const { canvas } = testCanvas(...modules);
  const node = canvas.addNode("text", { x: 0, y: 0 })!;
  const card = canvas.nodeElement(node.id)!;
  let clientX = 10;
  for (const type of events) {
    if (type === "pointermove") clientX += 50;
    // `buttons` stays non-zero throughout, because a pointermove with no button down is treated as
    // a lost release and cancels the gesture.
    const options = { bubbles: true, cancelable: true, button: 2, buttons: 2, pointerId: 1, clientX };
    card.dispatchEvent(new PointerEvent(type, options));
  }
  expect(canvas.element("canvasContextMenu").hidden).toBe(!shown);
  // The single move goes from 10 to 60, beyond the click distance, so the pan takes the full 50.
  expect(canvas.state.panX).toBe(shown ? 0 : 50);
});

test.each([
  ["a player's controls", { controls: true, zoom: 1 }, 0],
  ["the foot of a still film", { controls: false, zoom: 1 }, 1],
  ["a film that is smaller than controls would be", { controls: true, zoom: 0.2 }, 1],
])("a press on %s", (_, { controls, zoom }, selected) => {
  const { canvas } = testCanvas(...modules);
  const node = canvas.addNode("video", { x: 0, y: 0 })!;
  Object.assign(canvas.state, { zoom });
  // A new node is already selected; without clearing, the press could not be seen to select it.
  canvas.state.selected.clear();
  const film = document.createElement("video");
  // There is no layout here, so the box is supplied: its foot is at 80 and the press at 50, 30
  // pixels above. The controls cover 44 at zoom 1, which includes the press, but 8.8 at zoom 0.2,
  // which does not.
  Object.assign(film, { controls, getBoundingClientRect: () => new DOMRect(0, 0, 40, 80) });
  canvas.nodeElement(node.id)!.append(film);
  const options = { bubbles: true, button: 0, buttons: 1, pointerId: 1, clientX: 20, clientY: 50 };
  film.dispatchEvent(new PointerEvent("pointerdown", options));
  film.dispatchEvent(new PointerEvent("pointerup", options));
  expect(canvas.state.selected.size).toBe(selected);
});

test("a double press that a busy page hears of late still opens what was pressed", () => {
  const { canvas } = testCanvas(...modules);
  const open = vi.fn();
  canvas.hooks.doublePress.add(() => ({ key: "here", open }));
  const viewport = canvas.element("canvasViewport");
  const press = () => new PointerEvent("pointerdown", { bubbles: true, button: 0, buttons: 1, pointerId: 1 });
  // Both events exist before the first is dispatched, so their time stamps lie close together
  // however late the second is delivered.
  const [first, second] = [press(), press()];
  viewport.dispatchEvent(first);
  // Puts the clock 1000 ms ahead, past the 450 ms limit: reading the time in the handler would
  // miss the double press, reading the event's own stamp does not.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 1000);
  viewport.dispatchEvent(second);
  clock.mockRestore();
  expect(open).toHaveBeenCalledOnce();
});

test.each([
  ["hand", 0, "a field", false],
  ["hand", 0, "the card's edge", true],
  ["hand", 1, "a field", true],
  ["select", 0, "a field", false],
  ["select", 2, "a field", true],
] as const)("with the %s tool, button %i on %s", (tool, button, place, pans) => {
  const { canvas } = testCanvas(...modules);
  const card = canvas.nodeElement(canvas.addNode("text", { x: 0, y: 0 })!.id)!;
  canvas.state.tool = tool;
  const target = place === "a field" ? card.querySelector("textarea")! : card;
  // `buttons` only has to be non-zero here, so that the move is not taken for a release.
  const options = { bubbles: true, cancelable: true, button, buttons: 1 + button, pointerId: 1 };
  // dispatchEvent returns false once preventDefault was called, which beginPan does; true means
  // that the field keeps its normal press.
  const isLeft = target.dispatchEvent(new PointerEvent("pointerdown", options));
  target.dispatchEvent(new PointerEvent("pointermove", { ...options, clientX: 50 }));
  target.dispatchEvent(new PointerEvent("pointerup", { ...options, clientX: 50 }));
  expect([canvas.state.panX, isLeft]).toEqual([pans ? 50 : 0, !pans]);
});
