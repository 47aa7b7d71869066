// The duct from the oxygen pump to its preburner, on the left.
import type { Core } from "./core";
import { pipe, valveOn } from "./lines";
import { beside, LEFT, X } from "./scene";
import { tap } from "./solids";

const [FROM, TO, OUT] = [251, 208, -68];
const R = 4;

/** Answers the port of the main valve. */
export function oxygenDuct({ otp, orpb }: Core) {
  // Both ports reach equally far, so the valve is half way along.
  const points = [
    tap(otp.volute, beside(0, FROM), LEFT, 5.8, 3),
    beside(OUT, FROM),
    beside(OUT, TO),
    tap(orpb, beside(0, TO), LEFT, 5.8, 8),
  ];
  const duct = pipe("lox", points, R, {
    name: "lox.duct",
    flangeR: 1.45,
    bellows: [0.05, 0.14, 5],
    bands: [0.86],
    valve: [0.5, R],
    free: [true, true],
  });
  return valveOn("lox", duct, 0.5, R, X);
}
