// The dimensions that drawing and page share, and what the indicator reads.
import { lineOnTop, type Plane, type Projection } from "../../kit/iso-kit";

export const DIAL: Plane = [58, 0];
export const DIAL_R = 20;
export const DIAL_TOP = 92;
/** The plunger's travel for one turn of the needle. */
const PER_TURN = 20;
export const TIP_R = 2.6;
export const CARRIAGE_TOP = 8;
export const BLOCKS = [18, 14, 10];
export const BLOCK_W = 15.6;
const STEP = 16;

/** Where a block begins on the carriage. */
export const blockStart = (index: number) => -24 + STEP * index;

/** The carriage's positions that centre a block under the plunger. */
export const STOPS = BLOCKS.map((_, index) => DIAL[0] - blockStart(index) - BLOCK_W / 2);
export const REACH = [STOPS[STOPS.length - 1] - 6, STOPS[0] + 6];

/** The tip rests on the tallest block that any part of it touches. */
export function heightUnder(carriage: number) {
  const touched = BLOCKS.filter((_, index) => {
    const start = carriage + blockStart(index);
    return start < DIAL[0] + TIP_R && start + BLOCK_W > DIAL[0] - TIP_R;
  });
  return CARRIAGE_TOP + Math.max(0, ...touched);
}

export function readoutOf(carriage: number, reading: number) {
  const block = BLOCKS.findIndex((_, index) => {
    const start = carriage + blockStart(index);
    return start <= DIAL[0] && DIAL[0] <= start + BLOCK_W;
  });
  return `${block < 0 ? "between blocks" : `block ${block + 1}`} · reads ${reading.toFixed(1)} px`;
}

export function needleAt(reading: number, P: Projection) {
  const angle = (2 * Math.PI * reading) / PER_TURN;
  const out = (by: number): Plane => [DIAL[0] + by * Math.sin(angle), DIAL[1] - by * Math.cos(angle)];
  return lineOnTop(out(-3.4), out(DIAL_R - 4), DIAL_TOP + 0.2, P);
}
