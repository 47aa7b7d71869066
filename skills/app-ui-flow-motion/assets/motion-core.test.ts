/*
 * Pins the spring and easing functions to known values, to four decimals, and checks that bad
 * arguments raise a `RangeError` with the exact message.
 */
import { expect, test } from "vitest";
import { releaseSpring, segment, springTrack, step } from "./motion-core";

/**
 * The second change comes while the first still counts: at 0.5 the track is 100 * step(0.5) - 50 *
 * step(0.1), about 65.19.
 */
const changes = [
  { at: 0, value: 100 },
  { at: 0.4, value: 50 },
];

// Dividing a tiny move by its tiny time gives the starting speed, which must equal the `v0` of 3
// with and without critical damping.
test.each<[() => number, number]>([
  [() => step(-1), 0],
  [() => step(0.1), 0.696381],
  [() => step(0.300648), 1.002966],
  [() => step(0.1, 22, 1), 0.64543],
  [() => springTrack(0.5, 0, changes) / 100, 0.65188],
  [() => releaseSpring(0.1, 1, 0, 0), 0.303619],
  [() => releaseSpring(1e-8, 0, 3, 0) / 1e-8, 3],
  [() => releaseSpring(1e-8, 0, 3, 0, 22, 1) / 1e-8, 3],
  [() => segment(2.5, 2, 4, 0, 10), 1.035156],
  [() => segment(9, 2, 4, 0, 10), 10],
])("%s is %d", (value, expected) => expect(value()).toBeCloseTo(expected, 4));

// Times before the start are refused too, so a bad argument fails on every frame and not just on
// later ones.
test.each<[() => number, string]>([
  [() => step(1, 22, 1.2), "omega>0; 0<zeta<=1"],
  [() => springTrack(-1, 0, [{ at: 0, value: 1, omega: 0 }]), "omega>0; 0<zeta<=1"],
  [() => springTrack(-1, 0, changes.toReversed()), "changes must be chronological"],
  [() => segment(0, 2, 2, 0, 1), "end must exceed start"],
])("%s is refused", (value, message) => expect(value).toThrow(new RangeError(message)));
