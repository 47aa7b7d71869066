// The model sheets: open studio.html?loop=emotions or studio.html?loop=views.
import { boilSeed, H, jump, letter, mixCol, PAL, PEN, seg, take, W, wrap } from "./core";
import { EMO, feel, move, type PebboOptions, pebbo, spinView, VIEWS } from "./pebbo";
import { LOOPS } from "./timeline";

/**
 * Fifteen names at steps of 125.5 px end at x 1839; one more would fall past the 1920 px edge.
 */
const HATS =
  "party hard crown halo wizard top fedora band beanie bow flower headphones cat masq bowtie".split(" ");

const label = (text: string, x: number, y: number, size = 20) =>
  letter(text, x, y, size, PAL.ink, { ink: false, alpha: 0.8 });

/**
 * Seeding by height gives the line a wobble that does not depend on what was painted before it.
 */
function floorLine(y: number) {
  boilSeed(`floor${y}`);
  PEN.fine([40, y + 6, W / 2, y + 4, W - 40, y + 7], 0.6, 0.5, mixCol(PAL.paper, PAL.ink, 0.35));
}

function emotionsSheet(t: number) {
  for (const [i, name] of Object.keys(EMO).entries()) {
    // Eight columns and four rows: index 9 lands in the second column of the second row, at x 360,
    // y 482.
    const x = ((i % 8) + 0.5) * (W / 8);
    const y = (Math.floor(i / 8) + 1) * (H / 4) - 58;
    // Drawn once per row, ahead of its first figure, so the line lies under the feet.
    if (i % 8 === 0) floorLine(y);
    pebbo(x, y, 11, feel(name, t, { seed: i }));
    label(name, x, y + 32);
  }
}

/**
 * The keys double as captions, and their order sets the place in the row.
 */
function motionAids(t: number): Record<string, PebboOptions> {
  // Runs from -0.5 to 1.5, which leaves half a second of calm before the take at 0.
  const sinceTake = wrap(t, 2) - 0.5;
  return {
    "walk (side)": { ...move("walk", t), view: "side" },
    "turn / spinView": feel("happy", t, spinView(Math.floor(t / 0.5) / 8)),
    smear: feel("excited", t, { view: "side", smear: 0.8, smearDir: 1, dx: 0.3 * Math.sin(Math.PI * t) }),
    jump: feel("happy", t, jump(wrap(t, 1.5), 0.35, 0.95, 3)),
    take: feel("surprised", t, {
      ...take(sinceTake, 0, 1.2),
      emoteK: seg(sinceTake, 0, 0.2),
      emoteAge: sinceTake,
    }),
    lid: feel("laugh", t, { mouth: null, lid: 0.35 + 0.3 * Math.abs(Math.sin(3 * Math.PI * t)) }),
  };
}

function viewsSheet(t: number) {
  for (const y of [420, 730, 985]) floorLine(y);
  for (const [i, view] of Object.keys(VIEWS).entries()) {
    pebbo(240 + 360 * i, 420, 19, feel("neutral", t, { view, seed: i }));
    label(view, 240 + 360 * i, 462, 24);
  }
  for (const [i, [name, pose]] of Object.entries(motionAids(t)).entries()) {
    pebbo(180 + 312 * i, 730, 13, pose);
    label(name, 180 + 312 * i, 768);
  }
  for (const [i, hat] of HATS.entries()) {
    pebbo(82 + 125.5 * i, 985, 8, feel("neutral", t, { hat, seed: i }));
    label(hat, 82 + 125.5 * i, 1015, 17);
  }
}

// A Loop is a function that carries its own length, so len is attached to the sheet itself.
// Importing this module is what registers both sheets.
LOOPS.emotions = Object.assign(emotionsSheet, { len: 4 });
LOOPS.views = Object.assign(viewsSheet, { len: 4 });
