/*
 * Looks for regions that change abruptly between neighbouring pictures of the figure. A control
 * with one hidden part comes first, then first differences over the sweep, then second differences
 * over a full turn if the sweep consists of angles. The page compares the pictures, and this side
 * picks the states and counts what comes back.
 */
import { join } from "node:path";
import { rounded } from "../../kit/geometry/numbers";
import { writeFile } from "../browser/tab";
import { CAUGHT, labelOf, type Mode, UNFLAGGED } from "./mode";

/** Degrees in which an edge moves by a fraction of a pixel. */
const NUDGE = 0.02;

const firstDifferences: Mode = async (tab, { sweep }, fail) => {
  let bad = 0;
  for (const [index, state] of sweep.entries()) {
    // An angle is compared with itself plus the nudge, 37 with 37.02. A listed record is compared
    // with the next entry, so the last one has no partner and ends the loop.
    const next = typeof state === "number" ? state + NUDGE : sweep[index + 1];
    if (next === undefined) break;
    const { n, box } = await tab.inPage("pops").first(state, next);
    if (n && ++bad <= 20)
      console.log(`  first difference ${labelOf(state, index)}: ${n} px survive two erosions in ${box}`);
  }
  console.log(`pops, first difference: ${sweep.length} steps · ${bad} with a surviving region`);
  if (bad) fail();
};

const secondDifferences: Mode = async (tab, { fine, out }, fail) => {
  const page = tab.inPage("pops");
  const small: string[] = [];
  let cores = 0;
  // Repeated addition drifts, and the small tolerance keeps the last triple from being lost: at a
  // step of 0.1 it is 359.8, 359.9 and 360.
  for (let x = 0; x + 2 * fine <= 360 + 1e-9; x += fine) {
    const [a, b, c] = [x, x + fine, x + 2 * fine].map((angle) => rounded(angle, 4));
    const { n, box, core } = await page.second(a, b, c);
    if (core && ++cores <= 20)
      console.log(`  second difference at ${b.toFixed(2)}°: core of ${n} px in ${box}`);
    // A region without a core is reported for reading but fails nothing.
    if (n && !core) small.push(`${b.toFixed(2)}° ${n} px in ${box}`);
  }
  const listed = small.length ? `: ${small.slice(0, 12).join(" · ")}` : "";
  console.log(
    `pops, second difference at ${fine}° over a full turn: ${cores} cores of 6+ px · ${small.length} small cores to read${listed}`,
  );
  if (cores && out) {
    for (const [key, png] of await page.dumped()) writeFile(join(out, `pops-core-${key}.png`), png, "base64");
    console.log(`  first core dumped to ${out}/pops-core-{a,b,c,e}.png`);
  }
  if (cores) fail();
};

export const pops: Mode = async (tab, settings, fail) => {
  const { sweep, listed } = settings;
  const page = tab.inPage("pops");
  const part = await page.plant();
  // With listed states the same state is taken twice, so the hidden part is all that should
  // differ.
  const { n } = await (listed ? page.first(sweep[0], sweep[0], part) : page.first(37, 37 + NUDGE, part));
  console.log(
    `pops control (part ${part ?? "none"} hidden for one frame): ${n ? `${n} px flagged · ${CAUGHT}` : UNFLAGGED}`,
  );
  if (!n) fail();
  await firstDifferences(tab, settings, fail);
  if (!listed) await secondDifferences(tab, settings, fail);
};
