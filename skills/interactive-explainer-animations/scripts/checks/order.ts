/*
 * Checks the order in which the figure paints its parts against a depth buffer in the page. The
 * page must first prepare its meshes. Then a control with reversed layers shows that the check can
 * fail, and only after that is each state of the sweep judged. Live pairs decide the result, while
 * pairs with static shapes are merely noted.
 */
import { CAUGHT, labelOf, MISSED, type Mode } from "./mode";

const CONTROL_ANGLES = [0, 90, 180, 270];
/** Interior pixels from which the reversed order is caught, a live pair is wrong, and a static is noted. */
const [CONTROL, WRONG, NOTED] = [1000, 4, 16];

export const order: Mode = async (tab, { sweep, part }, fail) => {
  const oracle = tab.inPage("order");
  const meshed = await oracle.prepare();
  if (!meshed) {
    console.log("order: this page has no window.__isoVerify; build it with --verify");
    return fail();
  }
  console.log(
    `order: ${meshed.parts} live parts and ${meshed.statics} static items meshed, z-buffer ${meshed.w}×${meshed.h}`,
  );

  // The smallest sum over the control angles decides, so the reversal must show at each of them:
  // 5000, 3000, 900 and 4000 give 900, which is below 1000 and counts as missed.
  let least = Infinity;
  for (const angle of CONTROL_ANGLES) {
    const { live } = await oracle.check(angle, { reverse: true });
    least = Math.min(
      least,
      live.reduce((sum, { px }) => sum + px, 0),
    );
  }
  const verdict = least >= CONTROL ? CAUGHT : MISSED;
  console.log(
    `order control (each live layer reversed at ${CONTROL_ANGLES.join(", ")}): least ${least} mismatched px · ${verdict}`,
  );
  if (verdict === MISSED) fail();

  // Printed for reading only: the footprints of a named part in at most 12 states do not touch the
  // verdict.
  if (part) {
    for (const state of sweep.slice(0, 12))
      console.log(
        `  ${part} at ${JSON.stringify(state)}: ${JSON.stringify(await oracle.footprint(state, part))}`,
      );
  }

  let [bad, worst] = [0, 0];
  const notes = new Map<string, number>();
  for (const [index, state] of sweep.entries()) {
    const { live, layers, stats } = await oracle.check(state);
    worst = Math.max(worst, ...live.map(({ px }) => px));
    const errors = live
      .filter(({ px }) => px >= WRONG)
      .map(({ painter, truth, px }) => `${painter} over ${truth} ${px} px`);
    // The counter rises only for a state with errors. It goes on past 30, where the printing
    // stops, so the summary has the full number.
    if (errors.length && ++bad <= 30)
      console.log(
        `  ${labelOf(state, index)}: ${errors.join(" · ")}${stats.forced ? ` · forced ${stats.forced}` : ""}`,
      );
    // A pair keeps its largest count over all states.
    for (const { painter, truth, px } of layers) {
      const pair = `${painter} / ${truth}`;
      if (px >= NOTED) notes.set(pair, Math.max(px, notes.get(pair) ?? 0));
    }
  }
  console.log(
    `order: ${sweep.length} states · ${bad} with a live pair drawn out of order (${WRONG}+ interior px at 2x) · worst live pair ${worst} px`,
  );
  // A Map keeps the order of insertion, so these are the first eight pairs met, not the eight
  // largest.
  const noted = [...notes].slice(0, 8).map(([pair, px]) => `${pair} ${px}px`);
  if (noted.length)
    console.log(
      `  static × live (recorded static shapes are stand-ins; the layer proofs own these): ${noted.join(" · ")}`,
    );
  if (bad) fail();
};
