/*
 * Builds small scenes on a turning table and holds them, at chosen angles, against the static
 * drawing. `turned` makes the scene, and `rounds`, `identity` or `tubes` answers a list of the
 * worst differences, which must be empty. Two tests then spoil something and expect the same
 * checker to object, so that an empty list means something.
 */
import { expect, test } from "vitest";
import type { LatheOptions } from "../kit/compiler/revolved";
import * as K from "../kit/iso-kit";
import { fillet, frameAlong } from "../kit/lathe";
import { type TurnScene, turning } from "../kit/turn-build";
import type { BuiltScene } from "../scripts/build-module";
import { identity, rounds, tubes } from "../scripts/turn-fidelity";

const P = K.fitProjection(K.boxCorners({ x: -25, y: -25, w: 50, d: 50, r: 0 }, 0, 30), 480, 320);

/**
 * `declare` runs once the layer and the group exist and before `build`, so the parts it adds are
 * in the result.
 */
function turned(declare: (T: TurnScene, group: string) => void) {
  const T = turning(P);
  T.layer("live");
  T.group("table", { turn: {} });
  declare(T, "table");
  T.build();
  return T as BuiltScene;
}

/**
 * An ellipse 14 long and 8 across: s = 4.2 gives 4 × 0.8 = 3.2. Its derivative is -16s / 49r, the
 * `slope` below, here -0.43; the floor of 1e-4 there avoids dividing by the zero radius at the
 * tips.
 */
const egg = (s: number) => 4 * Math.sqrt(Math.max(0, 1 - (s / 7) ** 2));
const lathe = (profile: LatheOptions["profile"], curve = {}) => ({ profile, ...curve });

test.each([
  [
    "an egg",
    lathe(
      [
        [-7, 0],
        [0, 4],
        [7, 0],
      ],
      { radius: egg, slope: (s: number) => ((-16 / 49) * s) / Math.max(1e-4, egg(s)) },
    ),
  ],
  [
    "a spinning top",
    lathe([
      [0, 0.5],
      [8, 8],
      [12, 0.5],
    ]),
  ],
  [
    "a cork",
    lathe([
      [0, 3],
      [6, 4],
      [7, 3],
    ]),
  ],
  [
    "a tin",
    lathe([
      [0, 4.5],
      [0.5, 5],
      [11.5, 5],
      [12, 4.5],
    ]),
  ],
])("%s turns as the static kit draws it", (_, options) => {
  const T = turned((scene, group) => scene.lathe({ group, F: { o: [-6, 0, 12], a: [1, 0, 0] }, ...options }));
  expect(rounds(T, P, [2, 40, 90, 102, 122, 282]).worst).toEqual([]);
});

const ANGLES = [7, 67, 187];

test("long sloping prisms pass, and fail when one is drawn 2° off", () => {
  // Makes `u` a unit vector, 0.5 + 0.5 = 1, at right angles to the axis.
  const slope = Math.SQRT1_2;
  const bar = { group: "table", s0: 0 };
  const T = turned((scene) => {
    scene.prism({
      ...bar,
      name: "roof",
      F: { o: [9, -12, 11], a: [0, 1, 0], u: [-slope, 0, slope] },
      polygon: [
        [0, -0.8],
        [13.5, -0.8],
        [13.5, 0],
        [0, 0],
      ],
      s1: 24,
    });
    scene.prism({
      ...bar,
      name: "strut",
      F: frameAlong([-9, -9, 30], [0.41, 0.89, -0.19]),
      polygon: [
        [0, 0],
        [9, 0],
        [9, 2],
        [0, 2],
      ],
      s1: 40,
    });
  });
  expect(identity(T, P, ANGLES).worst).toEqual([]);
  expect(identity(T, P, [7], { plant: "roof" }).pass).toBe(false);
});

test("a bent hose with ribs passes, and fails when they stand too far apart", () => {
  const T = turned((scene, group) =>
    scene.tube({
      group,
      r: 2,
      rings: { pitch: 2.5 },
      route: fillet(
        [
          [-36, 34, 2],
          [0, 40, 2],
          [30, 40, 8],
        ],
        10,
      ),
    }),
  );
  expect(tubes(T, P, ANGLES).worst).toEqual([]);
  // Must follow the passing check, which reads the same scene. The error grows by 0.1 a rib, so
  // the tenth is a whole unit off.
  T.data.routes[0].rings!.pitch = 2.6;
  expect(tubes(T, P, [7]).worst).toContainEqual(expect.stringMatching(/ rings at 7°: /));
});
