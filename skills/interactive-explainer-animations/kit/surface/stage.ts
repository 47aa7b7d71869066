import { type Projection, projector, scaleOf, viewOf } from "../geometry/camera";
import { type AxisFrame, type Bearing, bearingOf, pointOf } from "../geometry/frames";
import { lightOf } from "../geometry/light";
import { clamp, TAU, times } from "../geometry/numbers";
import { pathOf } from "../geometry/path-text";
import { oriented } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";

/** A frame under a camera: what every drawer of a round part asks for. */
export interface Stage {
  k: number;
  view: Bearing;
  light: Bearing;
  at(s: number, r: number, angle: number): Flat;
  /** `count` points all round. */
  ring(s: number, r: number, count: number): Flat[];
  /** `count` chords, so one point more. */
  arc(s: number, r: number, from: number, to: number, count: number): Flat[];
  /** The chords that keep an arc smooth on screen. */
  chords(r: number, angle: number): number;
}

export const chordsOf = (r: number, angle: number, k: number) => Math.ceil((angle * r * k) / 1.5);

export function stageOf(F: AxisFrame, P: Projection): Stage {
  const project = projector(P);
  const k = scaleOf(P);
  const at: Stage["at"] = (s, r, angle) => project(pointOf(F, s, r, angle));
  return {
    k,
    view: bearingOf(F, viewOf(P)),
    light: bearingOf(F, lightOf(P)),
    at,
    ring: (s, r, count) => times(count, (j) => at(s, r, (TAU * j) / count)),
    arc: (s, r, from, to, count) => times(count + 1, (j) => at(s, r, from + ((to - from) * j) / count)),
    chords: (r, angle) => chordsOf(r, angle, k),
  };
}

/** How many points a ring gets. With a scale, a chord is about three screen units long. */
export function stepsFor(radius: number, least = 16, most = 112, scale = 0): number {
  return clamp(
    scale ? Math.ceil((TAU * radius * scale) / 3) : Math.round((1.3 * radius) / 4) * 4,
    least,
    most,
  );
}

export const solidSteps = (radius: number, P: Projection): number => stepsFor(radius, 32, 160, scaleOf(P));

/** The polygons of a solid by tone. */
export class Tones {
  private readonly texts = ["", "", "", "", ""];
  /** Every polygon, in the order in which they came. */
  all = "";

  add(tone: number, path: string): void {
    this.texts[tone] += path;
    this.all += path;
  }

  addWound(tone: number, polygon: Flat[]): void {
    this.add(tone, pathOf(oriented(polygon), true));
  }

  get paths(): { top: string; shades: string[] } {
    return { top: this.texts[4], shades: this.texts.slice(0, 4) };
  }
}
