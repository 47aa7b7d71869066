// Lines, transforms and the fitting of a figure into its drawing.
import { AZIMUTH, cameraOf, ELEVATION, iso, type Projection, pointsAt } from "../geometry/camera";
import { rounded } from "../geometry/numbers";
import { pathOf } from "../geometry/path-text";
import { boxOf } from "../geometry/polygons";
import { type Flat, type Plane, type Point3, sub2 } from "../geometry/vectors";

export const segment = (from: Point3, to: Point3, P: Projection): string => pathOf(pointsAt([from, to], P));

export const rise = ([x, y]: Plane, from: number, to: number, P: Projection): string =>
  segment([x, y, from], [x, y, to], P);

/**
 * Puts plan points at one height and projects them; order and count stay the same, so callers can
 * go on using the plan's indices.
 */
export const lifted = (points: readonly Plane[], z: number, P: Projection): Flat[] =>
  pointsAt(
    points.map(([x, y]) => [x, y, z]),
    P,
  );

export const onTop = (points: readonly Plane[], z: number, P: Projection, closed = false): string =>
  pathOf(lifted(points, z, P), closed);

export const lineOnTop = (from: Plane, to: Plane, z: number, P: Projection): string =>
  onTop([from, to], z, P);

/**
 * Projecting the origin as well and subtracting it leaves a pure shift, free of where the drawing
 * places its origin.
 */
export const axisVector = (P: Projection, by: Point3): Flat => sub2(iso(by, P), iso([0, 0, 0], P));

export function translateAlong(P: Projection, by: Point3): string {
  const [x, y] = axisVector(P, by);
  return `translate(${rounded(x, 2)} ${rounded(y, 2)})`;
}

function faceMatrix([x, y]: Plane, z: number, P: Projection, right: Point3, down: Point3): string {
  // SVG reads the six numbers as the image of the artwork's x unit, that of its y unit, and the
  // position of its origin. Three decimals are kept because the first four are multiplied by the
  // artwork's coordinates.
  const numbers = [...axisVector(P, right), ...axisVector(P, down), ...iso([x, y, z], P)];
  return `matrix(${numbers.map((value) => rounded(value, 3)).join(" ")})`;
}

/** Lays flat artwork onto the level face at height z. */
export function topMatrix(at: Plane, z: number, P: Projection, along: "x" | "y" = "x"): string {
  // Along y the artwork's x runs toward -y and its y toward +x, which is a quarter turn of the
  // other case and not a mirror image.
  return along === "x"
    ? faceMatrix(at, z, P, [1, 0, 0], [0, 1, 0])
    : faceMatrix(at, z, P, [0, -1, 0], [1, 0, 0]);
}

/** Lays flat artwork onto an upright face; its y runs down from height z. */
export function sideMatrix(at: Plane, z: number, P: Projection, face: "left" | "right"): string {
  return faceMatrix(at, z, P, face === "left" ? [1, 0, 0] : [0, -1, 0], [0, 0, -1]);
}

/**
 * The length a height takes up on screen, as a plain amount; since screen y grows downward, going
 * up means subtracting it.
 */
export function screenRise(height: number, P: Projection): number {
  const { cosE, k } = cameraOf(P);
  return height * cosE * k;
}

/** Keeps the descendants marked `data-hold` in place while their figure is shifted. */
export function holdStill(element: Element, [dx, dy]: Flat): void {
  for (const held of element.querySelectorAll("[data-hold]")) {
    // The opposite shift cancels that of the figure. It replaces whatever transform the element
    // had, and a shift of zero removes the attribute.
    if (dx || dy) held.setAttribute("transform", `translate(${-dx} ${-dy})`);
    else held.removeAttribute("transform");
  }
}

export interface FitOptions {
  pad?: number;
  /** A band at the top that stays free. */
  headroom?: number;
  azimuth?: number;
  elevation?: number;
}

export function fitProjection(
  points: readonly Point3[],
  width: number,
  height: number,
  { pad = 24, headroom = 0, azimuth = AZIMUTH, elevation = ELEVATION }: FitOptions = {},
): Projection {
  // Measured at scale 1 around the origin, the box yields both the scale and the offset without a
  // second projection.
  const [left, up, right, down] = boxOf(pointsAt(points, { origin: [0, 0], scale: 1, azimuth, elevation }));
  const extent = Math.max(right - left, down - up);
  // Written as a negation so that NaN fails too. A box that is flat in one direction passes: its
  // quotient is infinite and the other one sets the scale.
  if (!(extent > 1e-9 && extent < Infinity))
    throw new Error("fitProjection: points must have an extent on screen");
  // The tighter direction wins: a box of 90 by 20 in a drawing of 200 by 100 with pad 10 gets
  // min(180 / 90, 80 / 20) = 2.
  const scale = Math.min((width - 2 * pad) / (right - left), (height - 2 * pad - headroom) / (down - up));
  const origin: Flat = [
    width / 2 - ((left + right) / 2) * scale,
    headroom + (height - headroom) / 2 - ((up + down) / 2) * scale,
  ];
  return { origin, scale, azimuth, elevation };
}
