/*
 * Draws pairs of grey pictures whose movement is known and checks what `flowBetween` finds in
 * them. A camera position shifts the background, and a square with a pattern of its own can be
 * placed on it independently.
 */
import { expect, it } from "vitest";
import { flowBetween, type Grey } from "./flow";

const SIZE = { width: 192, height: 108 };

/** A wall of blurred noise, always the same, as a camera sees it that looks at a place of it. */
function wall(seed: number) {
  const side = 128;
  let state = seed;
  const marks = Array.from({ length: side * side }, () => {
    // The product stays far below 2^53, so the sequence is exact and the same on every run.
    state = (state * 48271) % 2147483647;
    return state % 200;
  });
  const mark = (x: number, y: number) => marks[(y % side) * side + (x % side)];
  return (x: number, y: number) => {
    // Marks lie 5 pixels apart and are blended in between, so a shift by a fraction of a pixel
    // shows. The 20 keeps the indexes from going negative.
    const [u, v] = [x / 5 + 20, y / 5 + 20];
    const [column, row] = [Math.floor(u), Math.floor(v)];
    const [right, down] = [u - column, v - row];
    const above = mark(column, row) * (1 - right) + mark(column + 1, row) * right;
    const below = mark(column, row + 1) * (1 - right) + mark(column + 1, row + 1) * right;
    return above * (1 - down) + below * down;
  };
}
const [background, thing] = [wall(7), wall(11)];

function seen(camera: number, thingAt?: number): Grey {
  const { width, height } = SIZE;
  const pixels = Uint8Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    const isThing = thingAt !== undefined && Math.abs(x - thingAt) < 24 && Math.abs(y - 54) < 24;
    // The wall moves left as `camera` grows, hence the negative shifts expected below.
    return isThing ? thing(x - thingAt + 50, y) : background(x + camera, y);
  });
  return { ...SIZE, pixels };
}

it.each([5.2, 12.4, 40.2])("a pan of %d pixels is no thing that moves", (way) => {
  const flow = flowBetween(seen(0), seen(way));
  expect(flow.shiftX).toBeCloseTo(-way, 1);
  expect(flow.movers).toEqual([]);
});

it("a thing that a quick camera follows is still found", () => {
  const { shiftX, movers } = flowBetween(seen(0, 90), seen(20, 95));
  expect(shiftX).toBeCloseTo(-20, 1);
  // The place is a share of the picture: 90 / 192 is 0.47 and 54 / 108 is 0.5. The square goes 5
  // to the right while the wall goes 20 to the left.
  expect(movers).toEqual([[expect.closeTo(0.47, 1), expect.closeTo(0.5, 1)]]);
});

it("what goes too far to be followed is no thing either", () => {
  expect(flowBetween(seen(0), seen(80)).movers).toEqual([]);
});
