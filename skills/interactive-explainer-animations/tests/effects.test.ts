/*
 * Checks three numeric helpers by their results alone: a spring, a flash and a covering polygon.
 */
import { expect, test } from "vitest";
import { burst, settle } from "../kit/gl";
import { enclose } from "../kit/turning/cover";

test("a spring reaches its target without passing it, and then says that it rests", () => {
  const state = { x: 0, v: 0 };
  const way: number[] = [];
  // Here true means still moving; the limit of 1000 keeps a spring that never rests from hanging
  // the test.
  while (settle(state, 1, 1 / 60, 0.35) && way.length < 1000) way.push(state.x);
  expect(way.length).toBeGreaterThan(60);
  expect(way.filter((x, i) => x > 1 || x < way[i - 1])).toEqual([]);
  expect(state).toEqual({ x: 1, v: 0 });
  expect([settle(state, 5, 1 / 60, 0.35, true), state.x]).toEqual([false, 5]);
});

test("a flash rises to 1 and falls by its time constant", () => {
  // With a rise of 2 and a fall of 3, age 5 is one time constant past the peak, about 0.37.
  expect([-1, 0, 2, 5].map((age) => burst(age, 2, 3))).toEqual([0, 0, 1, Math.exp(-1)]);
});

test("a cover polygon with fewer edges still holds its whole outline, and little more", () => {
  const ellipse = (size: number) =>
    Array.from({ length: 40 }, (_, i): [number, number] => [
      50 + 30 * size * Math.cos((i * Math.PI) / 20),
      10 * size * Math.sin((i * Math.PI) / 20),
    ]);
  const lines = enclose(ellipse(1), 10);
  // The small allowance admits points that lie on an edge.
  const inside = ([x, y]: number[]) => lines.every(([nx, ny, c]) => nx * x + ny * y + c < 1e-9);
  expect([lines.length, ellipse(1).every(inside), ellipse(1.2).some(inside)]).toEqual([10, true, false]);
});
