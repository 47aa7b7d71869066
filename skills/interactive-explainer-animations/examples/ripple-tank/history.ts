// What the dippers did a moment ago. A change of frequency travels outward at the group speed, so the shaders
// look up, for each point, the wave that left the dipper when it was due to.
import { clamp } from "../shared/numbers";
import type { RippleState } from "./model";

export const HIST = 32;

/** The ranges over which k, lag, decay and inverse group speed are stored in 16 bits. */
export const PACK = [
  [0.15, 0.85],
  [-256, 256],
  [0, 0.004],
  [0.0025, 0.005],
];

/** Seconds for a millimetre. */
export const slowOf = ({ group }: RippleState) => 1 / (group * 1000);

/** Slot 0 is the present; the others lie `histDt` seconds apart. */
export function waveHistory(start: RippleState, histDt: number) {
  let [clock, pushed, phi] = [0, 0, 0];
  const record = (state: RippleState) => ({ state, phi, at: clock });
  const slots = Array.from({ length: HIST }, () => record(start));
  const bytes = new Uint8Array(HIST * 2 * 4);

  return {
    /** How much of a slot has passed since the last one was put away. */
    fraction: () => (clock - pushed) / histDt,
    remember(state: RippleState, dt: number, calm: boolean) {
      clock += dt;
      phi += 2 * Math.PI * state.frequency * dt;
      if (calm) {
        slots.fill(record(state));
        pushed = clock;
      }
      for (; clock - pushed >= histDt; pushed += histDt) slots.copyWithin(1, 0);
      slots[0] = record(state);
    },
    /** Two rows of RGBA texels, a column for each slot and two values in each texel, high byte first. */
    pack() {
      const view = new DataView(bytes.buffer);
      for (const [slot, then] of slots.entries()) {
        // How far the dippers' phase has run away from a steady drive at that slot's frequency.
        const lag = phi - then.phi - 2 * Math.PI * then.state.frequency * (clock - then.at);
        for (const [i, value] of [then.state.kMm, lag, then.state.decay, slowOf(then.state)].entries()) {
          const [low, high] = PACK[i];
          const place = 4 * (Math.floor(i / 2) * HIST + slot) + 2 * (i % 2);
          view.setUint16(place, Math.round(clamp((value - low) / (high - low)) * 65535));
        }
      }
      return bytes;
    },
  };
}

export type WaveHistory = ReturnType<typeof waveHistory>;
