// The arithmetic under the two component figures.
import { describe, expect, test } from "vitest";
import { outlinesOf } from "../examples/spot-plate/contours";
import { rowOf, rowsOf } from "../examples/spot-plate/drops";
import { fanOf } from "../examples/spot-plate/fan";
import { solidOf } from "../examples/spot-plate/glass";
import * as plate from "../examples/spot-plate/rig";
import { frameOf } from "../examples/test-rig/pose";
import * as rig from "../examples/test-rig/rig";
import { at } from "../examples/test-rig/view";
import { circleRing, type Plane } from "../kit/iso-kit";

/**
 * A match allows half a unit of the last digit: 0.05 at the default, 0.5 with digits 0.
 */
const near = (value: number, digits = 1) => expect.closeTo(value, digits);
/**
 * Turns path text into a list of point lists: "M0 0L3 4Z" gives [[[0, 0], [3, 4]]]. The piece
 * before the first M is dropped, and a closing Z adds no point, so whoever needs the last edge has
 * to wrap round.
 */
const linesOf = (d: string) =>
  d
    .split("M")
    .slice(1)
    .map((line) =>
      line
        .replace("Z", "")
        .split("L")
        .map((point) => point.split(" ").map(Number)),
    );

describe("spot plate", () => {
  // The border is strict: at merge 16 the two shapes already make one piece, yet the pair is not
  // joined and has no glints until 16.25.
  test.each([
    // merge, pieces of the 16 px pair, joined, glints
    [0, 2, false, 0],
    [15.75, 2, false, 0],
    [16, 1, false, 0],
    [16.25, 1, true, 12],
    [20, 1, true, 12],
  ])("at merge %d the 16 px pair is %d pieces", (merge, pieces, joined, glints) => {
    const row = rowOf(2, merge);
    expect([row.glass.length, row.joined, row.neck.length]).toEqual([pieces, joined, glints]);
    expect(row.neck.slice(0, 6).map(({ alpha }) => alpha)).toEqual(
      glints ? [0.07, 0.2, 0.32, 0.48, 0.71, 1] : [],
    );
  });

  test("at every quarter pixel the glass, the fan and the count agree", () => {
    // Quarters are exact in binary, so the sum hits every whole gap and 48 itself without drift,
    // and the strict comparison is really tried at equality.
    for (let merge = 0; merge <= 48; merge += 0.25) {
      const joined = plate.GAPS.map((gap) => gap < merge);
      const rows = rowsOf(merge);
      // The merge value stands on both sides so that a failure shows where it happened.
      expect([merge, rows.map((row) => row.joined), fanOf(merge).out]).toEqual([merge, joined, joined]);
      expect(JSON.stringify(rows)).not.toContain("NaN");
    }
  });

  test("the traced outlines have the gap and the neck that the field promises", () => {
    // Merge 20 is less than gap 24, so two rings come back. Only their u coordinates are kept, and
    // the distance between the nearest ones must match the calculated gap, roughly for the traced
    // ring and closely for the formula.
    const [large, small] = outlinesOf(plate.fieldOf(24, 20), 24, 0).map((ring) => ring.map(([u]) => u));
    expect([Math.min(...small) - Math.max(...large), plate.seenGapOf(24, 20)]).toEqual([
      near(17.9, 0),
      near(17.9),
    ]);
    // With merge fixed at 20 the neck thins from 37.6 to 20 as the gap grows from 4 to 16. With
    // merge equal to the gap it is exactly 0.
    const necks = [
      [4, 20],
      [10, 20],
      [16, 20],
      [44, 48],
      [16, 16],
    ].map(([gap, merge]) => plate.neckOf(gap, merge));
    expect(necks).toEqual([near(37.6), near(30.7), near(20), near(21.8), 0]);
  });

  test("a row is made once for a quarter pixel, and again when the cache has dropped it", () => {
    const first = rowOf(0, 20);
    // Identity is compared, not content. 20.1 rounds to the quarter 20 and finds the same row,
    // while 20.2 rounds to 20.25. Pair 5 has a gap of 44, so at 3 and at 22 it is equally
    // untouched and shares one row.
    expect([rowOf(0, 20.1) === first, rowOf(0, 20.2) === first, rowOf(5, 3) === rowOf(5, 22)]).toEqual([
      true,
      false,
      true,
    ]);
    // These 109 merge values push the first row out of the cache. The row made afterwards must be
    // a new object with equal content.
    for (let merge = 21; merge <= 48; merge += 0.25) rowsOf(merge);
    expect(rowOf(0, 20)).not.toBe(first);
    expect(rowOf(0, 20)).toEqual(first);
  });

  test("a slab hides the lower rim behind its own bulge, and nothing of a circle", () => {
    const circle = circleRing(0, 0, 30, 40);
    expect(solidOf(circle, 10, 8, true)).toEqual(solidOf(circle, 10, 8, false));

    // Merge 16.25 only just joins a gap of 16, so this single ring has a narrow waist. Unlike the
    // circle it is not convex, and one part can stand in front of another. Swapping u and v turns
    // the waist the other way.
    const ring = outlinesOf(plate.fieldOf(16, 16.25), 16, -0.05)[0].map(([u, v]): Plane => [v, u]);
    const lid = new Set(linesOf(solidOf(ring, 10, 8, false).top)[0].map(String));
    const [top] = linesOf(solidOf(ring, 10, 8, false).top);
    // Even-odd test: a ray to the right from the point crosses the lid's edges an odd number of
    // times when the point is inside.
    const underLid = ([x, y]: number[]) =>
      top.filter(([ax, ay], i) => {
        const [bx, by] = top[(i + 1) % top.length];
        // The first half keeps only edges with one end above y and one not. That also leaves out
        // level edges, for which the division would be by zero.
        return ay > y !== by > y && x < ax + ((y - ay) * (bx - ax)) / (by - ay);
      }).length %
        2 ===
      1;
    // Cut ends lie on the lid's edge, so only what is clearly beneath it counts.
    const showingThrough = (occlude: boolean) =>
      linesOf(solidOf(ring, 10, 8, occlude).outline)
        .flat()
        .filter(
          ([x, y]) =>
            !lid.has(String([x, y])) &&
            underLid([x, y - 0.3]) &&
            underLid([x, y + 0.3]) &&
            underLid([x - 0.3, y]) &&
            underLid([x + 0.3, y]),
        );
    // Without hiding, some points must show through; otherwise the empty list below would prove
    // nothing.
    expect(showingThrough(false)).not.toEqual([]);
    expect(showingThrough(true)).toEqual([]);
  });

  test("a feeler blade stays at its stop while the lead goes on", () => {
    const [at16, at30] = [fanOf(16).blades, fanOf(30).blades];
    // The stops at 4, 10 and 16 are reached by merge 16, so those three tops are the same at 30.
    // The other four have still moved between the two.
    expect(at30.map((blade, i) => blade.top === at16[i].top)).toEqual([
      true,
      true,
      true,
      false,
      false,
      false,
      false,
    ]);
  });

  // Input is rounded and limited before it is put into words: 16.4 is spoken as 16, which leaves
  // the 16 px pair apart, and 99 as 48.
  test.each([
    [0, "merge 0 px: 0 of 6 pairs joined, all six apart", "none of the six", "no blade is out"],
    [
      5,
      "merge 5 px: 1 of 6 pairs joined, gaps 4 px; 10, 16, 24, 32 and 44 px stay apart",
      "4 px",
      "one blade is out",
    ],
    [
      16.4,
      "merge 16 px: 2 of 6 pairs joined, gaps 4 and 10 px; 16, 24, 32 and 44 px stay apart",
      "4 and 10 px",
      "two blades are out",
    ],
    [
      40,
      "merge 40 px: 5 of 6 pairs joined, gaps 4, 10, 16, 24 and 32 px; 44 px stays apart",
      "4, 10, 16, 24 and 32 px",
      "five blades are out",
    ],
    [99, "merge 48 px: 6 of 6 pairs joined, every gap from 4 to 44 px", "all six", "all six blades are out"],
  ])("merge %d in words", (merge, ...texts) => {
    expect([plate.spokenOf(merge), plate.joinedListOf(merge), plate.bladesOutOf(merge)]).toEqual(texts);
  });
});

describe("test rig", () => {
  // Opposite pulls mirror the middle but read the same, as the lean is shown without a sign. The
  // glass stiffens: going from 80 to 110 adds only about 0.6.
  test.each([
    [0, 0, "129.6 × 34.6 · lean 0.0 px"],
    [-80, -7.648, "135.5 × 33.8 · lean 10.6 px"],
    [80, 7.648, "135.5 × 33.8 · lean 10.6 px"],
    [-110, -8.226, "135.9 × 33.8 · lean 11.4 px"],
  ])("a steady pull of %d", (pull, mid, readout) => {
    const pose = rig.steady(pull);
    expect([pose.mid, rig.readoutOf(pose)]).toEqual([near(mid, 2), readout]);
  });

  test("pressed it overshoots, and let go it swings once past rest", () => {
    expect(rig.PRESS_RUN).toEqual({ peak: near(34.76, 2), peakAt: near(0.15, 3) });
    expect(rig.RELEASE_RUN).toEqual({
      swing: near(2.11, 2),
      swingAt: near(0.2, 3),
      dip: near(1.59, 2),
      still: near(38 / 60, 3),
    });
  });

  test("at the full give the needle points at its mark, and only a held glass has a pull line", () => {
    const frame = (finger: number, held: boolean) => frameOf(rig.REST, -14, 30, finger, 0, 45, held);
    // The direction (12.93, 4.2) is about 13.6 long, so this scales it to 11.6 and sets it off
    // from (131, 0), giving roughly (119.97, 3.58) at height 11.1.
    const [x, y] = at([131 - (12.93 * 11.6) / 13.6, (4.2 * 11.6) / 13.6, 11.1]);
    expect(linesOf(frame(0, true).needle)[0][0]).toEqual([near(x, 0), near(y, 0)]);
    // Being held is not enough: with the finger at 29.5 the line is empty as well.
    expect([frame(0, true), frame(0, false), frame(29.5, true)].map(({ pull }) => pull !== "")).toEqual([
      true,
      false,
      false,
    ]);
  });
});
