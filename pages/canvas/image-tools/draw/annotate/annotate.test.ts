// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { testCanvas } from "../../../canvas.fixture";
import type { Canvas } from "../../../core/canvas";
import { modules } from "../../../modules";
import { drawnTo, isVisible, type Mark, movedBy } from "./marks";
import { createPast } from "./past";

/**
 * Twice as wide as high, so that equal shares of the two sides are unequal lengths in pixels: 0.1
 * is 80 px across but 40 px down.
 */
const WIDE = { width: 800, height: 400 };
const mark = (type: Mark["type"], more: Partial<Mark> = {}): Mark => ({
  id: type,
  type,
  x: 0.5,
  y: 0.5,
  w: 0,
  h: 0,
  ...more,
});

test.each([
  // As high as wide on the screen, which is not the same share of both sides.
  ["rectangle", { x: 0.25, y: 0.6 }, { w: -0.25, h: 0.5 }],
  ["ellipse", { x: 0.55, y: 0.4 }, { w: 0.05, h: -0.1 }],
  // A little off the level becomes level.
  ["arrow", { x: 0.9, y: 0.55 }, { w: 0.4006, h: 0 }],
] as const)("held straight, a %s to %o extends %o", (type, to, { w, h }) => {
  // Each mark starts at 0.5, 0.5. The rectangle goes 200 px left and 40 px down; the longer side
  // wins and the signs stay, so both become 200 px, which is -0.25 of 800 and 0.5 of 400.
  const drawn = drawnTo(mark(type), to, WIDE, true);
  expect(drawn.w).toBeCloseTo(w, 3);
  expect(drawn.h).toBeCloseTo(h, 3);
});

test("a press without a drag draws a dot or nothing at all", () => {
  // 0.001 of each side is 0.8 px across and 0.4 px down, under the 3 px that a box or an arrow
  // needs; mosaic is a stroke and counts at any length.
  const still = { x: 0.501, y: 0.501 };
  const seen = (one: Mark) => isVisible(drawnTo(one, still, WIDE, false), WIDE);
  expect([mark("rectangle"), mark("arrow"), mark("mosaic", { points: [still] })].map(seen)).toEqual([
    false,
    false,
    true,
  ]);
});

test("a stroke moves as a whole, and the steps before keep theirs", () => {
  const stroke = mark("brush", { points: [{ x: 0.5, y: 0.5 }] });
  expect(movedBy(stroke, 0.1, 0.2).points).toEqual([{ x: 0.6, y: 0.7 }]);
  expect(stroke.points).toEqual([{ x: 0.5, y: 0.5 }]);
});

test("typing is one step; after a restart the last mark goes first", () => {
  // createPast asks the canvas for nothing but the projectShown hook, so a stub is enough.
  const past = createPast({ hooks: { projectShown: { add() {} } } } as unknown as Canvas);
  const [a, b] = [mark("line"), mark("text")];
  const draft = { shapes: [a, b], selectedId: "" };
  // Three notes in a row with the part "text" leave one step, the marks before the first of them.
  // The second undo below finds no step left and drops the last mark instead.
  for (const text of ["一", "一二", "一二三"]) {
    past.note("n", draft.shapes, "text");
    draft.shapes = [a, { ...b, text }];
  }
  past.undo("n", draft);
  expect(draft.shapes).toEqual([a, b]);
  past.undo("n", draft);
  expect(draft.shapes).toEqual([a]);
  past.redo("n", draft);
  past.redo("n", draft);
  expect(draft.shapes[1].text).toBe("一二三");
  expect(past.canRedo("n")).toBe(false);
});

test("words that are typed after others were placed are a text of their own, in the size that is picked for them", () => {
  const { canvas } = testCanvas(...modules);
  const node = canvas.addNode("image", { src: "a.png" })!;
  const { panel } = canvas.toolbarTools.get("annotate")!;
  const draft = canvas.toolDraft(node, "annotate");
  const element = document.createElement("canvas");
  const use = { node, draft, element, target: element, event: new Event("input") as any };
  const set = (name: string, value: string) =>
    panel!.controls!.find(({ control }) => control === `[data-annotate-${name}]`)!.run({ ...use, value });
  const press = (x: number) => panel!.gestures![0].press({ ...use, point: { x, y: 0.5 } });
  set("tool", "text");
  set("text", "外婆家");
  press(0.2);
  // The first text is still selected, so this changes it until the next press, which gives it back
  // its own words and size.
  set("text", "红烧肉 38 元");
  set("font", "36");
  press(0.6);
  const read = () => draft.shapes.map(({ text, fontSize }: Mark) => [text, fontSize]);
  expect(read()).toEqual([
    ["外婆家", 24],
    ["红烧肉 38 元", 36],
  ]);
  // The typing and the size were withdrawn from the steps before the placing was noted, so one
  // undo takes the whole second text away.
  panel!.controls!.find(({ control }) => control === "[data-annotate-step]")!.run({ ...use, value: "undo" });
  expect(read()).toEqual([["外婆家", 24]]);
});
