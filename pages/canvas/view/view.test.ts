// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { installGestures } from "../gestures/gesture";
import { installFarView } from "./far-view";
import { installHandleSize } from "./handle-size";
import { createStills } from "./stills";

test("a node is brought into view clear of what stands over the canvas, by no more than that takes", () => {
  const { canvas } = testCanvas();
  const box = new DOMRect(0, 0, 1000, 700);
  vi.spyOn(canvas.element("canvasViewport"), "getBoundingClientRect").mockReturnValue(box);
  const map = { offsetLeft: 16, offsetTop: 540, offsetWidth: 200 };
  // Layout offsets are read-only getters on the prototype, so each is defined on the element
  // itself. The map then covers x from 16 to 216, and a node above it must end by 540 - 8 = 532.
  for (const [name, value] of Object.entries(map))
    Object.defineProperty(canvas.element("miniMap"), name, { value });
  const size = { width: 300, height: 200 };
  const shownAt = (x: number, y: number, { width, height } = size) => {
    // Each case starts from an unmoved view, so the returned place is the node's own plus the
    // shift that this one call made.
    Object.assign(canvas.state, { panX: 0, panY: 0 });
    canvas.revealNode(canvas.addNode("text", { x, y, width, height }));
    return [x + canvas.state.panX, y + canvas.state.panY];
  };
  // Ends at 600 and 400, inside the limits of 1000 - 60 = 940 and 700 - 70 = 630, so nothing pans.
  expect(shownAt(300, 200)).toEqual([300, 200]);
  // Room for the + at its right, and for the dock.
  expect(shownAt(900, 650)).toEqual([640, 430]);
  // For the bars and a toolbar; the minimap's corner is taken.
  expect(shownAt(-50, -50)).toEqual([24, 108]);
  // Its left edge, 100, lies before the map's right edge, 216, so the lower limit is 532 instead
  // of 630: the end at 600 moves up by 68.
  expect(shownAt(100, 400)).toEqual([100, 332]);
  // Too large to fit, it is aligned by its start: x would need -1560 to show its end, but is held
  // at 24 - 500 = -476.
  expect(shownAt(500, 500, { width: 2000, height: 2000 })).toEqual([24, 108]);
});

test("who jumps from the far view to full size has the nodes styled and painted once, not again at rest", async () => {
  const { canvas } = testCanvas(installFarView, installHandleSize);
  const viewport = canvas.element("canvasViewport");
  vi.spyOn(viewport, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 1000, 700));
  const node = canvas.addNode("text", { x: 0, y: 0 })!;
  canvas.state.nodes = Array.from({ length: 121 }, (_, index) => ({ ...node, id: `node-${index}` }));
  const look = () => ({
    classes: ["is-far", "is-moving", "is-small"].filter((name) => viewport.classList.contains(name)),
    handle: canvas.element("canvasWorld").style.getPropertyValue("--handle"),
  });
  canvas.zoomAt(0.1);
  expect(look().classes).toEqual(["is-far", "is-moving"]);
  // The class goes only with the repaint at rest, after a frame, a timer and up to 4 × 120 ms,
  // hence the polling.
  await vi.waitFor(() => expect(look()).toEqual({ classes: ["is-far"], handle: "" }), 5000);
  canvas.zoomAt(1);
  // Read in the same turn as the zoom, before a timer can run: the moving state must have ended
  // within the call.
  expect(look()).toEqual({ classes: [], handle: "" });
});

test("the pictures that are seen are asked for first, also while the far view is drawn for a wider one", async () => {
  const { canvas } = testCanvas(installGestures, installFarView);
  const viewport = canvas.element("canvasViewport");
  vi.spyOn(viewport, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 1000, 700));
  // Any property read gives a function that does nothing. The setter must return true, or
  // assignments would throw in strict code.
  const pen = new Proxy({}, { get: () => () => undefined, set: () => true });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(pen as never);
  const asked: number[] = [];
  vi.stubGlobal("fetch", (address: string) => {
    asked.push(...new URL(address).searchParams.getAll("name").map(Number.parseFloat));
    // Never settles, so no answer can free a place for further requests or change their order.
    return new Promise(() => {});
  });
  const node = canvas.addNode("image", { x: 0, y: 0, width: 300, height: 300 })!;
  canvas.state.nodes = Array.from({ length: 130 }, (_, at) => ({
    ...node,
    id: `node-${at}`,
    status: "ready",
    src: `kelvo-media://media/${at}.png`,
    x: at * 1000,
  }));
  // In the midst of a movement, the last five are looked at.
  for (const view of [{ zoom: 0.5 }, { zoom: 0.2, panX: -25_000 }]) {
    Object.assign(canvas.state, view);
    canvas.hooks.viewMoved.run();
  }
  // At this view node n starts at 200n - 25000: 125 to 129 stand at 0 to 800, then 124 and 123
  // follow, the nearest outside.
  await vi.waitFor(() => expect(asked.slice(0, 7)).toEqual([125, 126, 127, 128, 129, 124, 123]));
});

test("pictures are made in the order in which they are wished, whatever was asked for while the view moved", async () => {
  const asked: { ready: boolean; names: number[]; end(): void }[] = [];
  vi.stubGlobal("fetch", (address: string) => {
    const { searchParams } = new URL(address);
    const names = searchParams.getAll("name").map(Number.parseFloat);
    // `end` is the promise's reject: an ended request counts as having brought nothing, and its
    // sources become unmade.
    return new Promise((_, end) => asked.push({ ready: searchParams.has("ready"), names, end }));
  });
  const stills = createStills({ arrived() {}, allArrived() {} });
  const sources = Array.from({ length: 320 }, (_, at) => `kelvo-media://media/${at}.png`);
  stills.wish([...sources]);
  for (const { end } of [...asked]) end();
  // Five requests of 32 went out at once; each that fails lets the next 32 untried go, which makes
  // ten for all 320.
  await vi.waitFor(() => expect(asked.length).toBe(10));
  stills.wish([...sources]);
  const firstMade = () => asked.find(({ ready }) => !ready)?.names[0];
  await vi.waitFor(() => {
    // Rejecting a settled promise again does nothing, so every retry may end them all.
    for (const { ready, end } of asked) if (ready) end();
    expect(firstMade()).toBe(0);
  });
});
