/*
 * Draws the train and its steam from plain numbers: where the front is, how far it has come, and
 * the time. Everything on the train is placed by its distance behind the front and its height
 * above RAIL. The carriage is painted first, then the locomotive over its coupling, and the
 * caller's hooks run in the middle of this, clipped to a pane or to the doorway. Steam is a
 * separate call, which asks the caller where the chimney was when a puff was born.
 */
import {
  BEAT,
  boilSeed,
  bpOf,
  clamp,
  clipTo,
  easeIn,
  easeOut,
  glow,
  hash,
  mixCol,
  OFF,
  PAL,
  PEN,
  type Point,
  paint,
  polar,
  rectPts,
  rrPts,
  upTo,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { LOOK, type Look, lumpy, RAIL } from "./looks";

/** Where chimney and door lie, from the locomotive's front. */
export const TRAIN = { chimney: -160, door: -1250 };

/**
 * `door` goes from 0, shut and the default, to 1, open. `inDoor` gets the middle of the doorway's
 * foot; `window` gets a pane's top left corner, its size and its index, 0 being the rearmost.
 */
export interface TrainOptions {
  door?: number;
  lit?: boolean;
  inDoor?: (x: number, y: number) => void;
  window?: (x: number, y: number, w: number, h: number, i: number) => void;
}

const trainGlass = (L: Look, lit?: boolean) =>
  lit
    ? washOver("#FFE3A0", L.trim, 60, { sw: 0.9 })
    : washOver(mixCol(L.sky2, PAL.cream, 0.4), L.sky, 60, { sw: 0.9 });
const trainBody = (L: Look, fillOp = 60) =>
  washOver(L.train, L.trainDk, fillOp, { tex: 0.5, bleed: 0.04, sw: 1.2 });

/** Turned by dist / r, it rolls without slipping. */
function trainWheel(cx: number, r: number, L: Look, dist: number) {
  const cy = RAIL - r;
  PEN.oval(cx, cy, r, r, { wash: mixCol(L.trainDk, PAL.ink, 0.4), sw: 0.9 }, 20, 1);
  for (const k of upTo(3)) {
    // Two opposite ends of one diameter make a line, so three lines a third of pi apart give six
    // spokes.
    const spoke = [-0.85, 0.85].flatMap((end) => polar(cx, cy, end * r, dist / r + (k * Math.PI) / 3));
    PEN.fine(spoke, 0.8, 0, L.trim);
  }
  PEN.oval(cx, cy, 0.2 * r, 0.2 * r, washOnly(L.trim));
}

function carriageDoor(x: number, L: Look, o: TrainOptions) {
  const doorway = rectPts(x - 85, RAIL - 340, 170, 240);
  paint(doorway, washOnly(mixCol(L.trainDk, PAL.ink, 0.5)));
  if (o.inDoor) {
    clipTo(doorway, () => o.inDoor?.(x, RAIL - 100));
    boilSeed("jamb");
    // Bare body colour without ink, flush with both sides of the opening, painted over the
    // passenger's edges. The trim stripe and the carriage's lower line cross these strips, so both
    // are drawn again at the carriage's own heights.
    for (const left of [x - 155, x + 85]) {
      PEN.box(left, RAIL - 358, 70, 276, { ...trainBody(L), ink: null, border: 0 });
      PEN.box(left, RAIL - 150, 70, 18, washOnly(L.trim, 220));
    }
    PEN.line([x - 155, RAIL - 81, x + 155, RAIL - 81], 1.2);
  }
  // Seeded anew, so that the rest of the train boils the same with and without a passenger.
  boilSeed("train door");
  // The leaf narrows towards its right edge, which stays at x + 85. Fully open it has moved 156.4
  // and 13.6 of it still shows.
  const slid = 0.92 * 170 * clamp(o.door ?? 0);
  PEN.box(x - 85 + slid, RAIL - 340, 170 - slid, 240, { wash: mixCol(L.train, L.trainDk, 0.3) });
  paint(doorway, { sw: 1.1 });
}

function carriage(xF: number, L: Look, dist: number, o: TrainOptions) {
  const [c0, c1, y] = [xF - 1680, xF - 690, RAIL];
  PEN.rounded(c0, y - 360, 990, 280, 26, trainBody(L), 2);
  PEN.shape([c0 - 10, y - 360, c0 + 10, y - 395, c1 - 10, y - 395, c1 + 10, y - 360], { wash: L.trainDk });
  PEN.box(c0, y - 150, 990, 18, washOnly(L.trim, 220));
  // The gap between 245 and 600 is for the door: with its jambs it takes 275 to 585 from c0.
  // Moving TRAIN.door means moving these offsets as well.
  for (const [i, offset] of [40, 155, 600, 715, 830].entries()) {
    const [wx, wy] = [c0 + offset, y - 320];
    const pane = rrPts(wx, wy, 90, 110, 12);
    paint(pane, trainGlass(L, o.lit));
    clipTo(pane, () => o.window?.(wx, wy, 90, 110, i));
    PEN.fine([wx + 18, wy + 70, wx + 50, wy + 22], 0.7, 0, PAL.cream);
  }
  carriageDoor(xF + TRAIN.door, L, o);
  for (const bogie of [c0 + 170, c1 - 170])
    for (const axle of [-50, 50]) trainWheel(bogie + axle, 42, L, dist);
  PEN.box(c1 - 10, y - 150, 60, 16, washOnly(PAL.ink));
}

function locomotive(xF: number, L: Look, dist: number, lit?: boolean) {
  const [rear, stack, y] = [xF - 660, xF + TRAIN.chimney, RAIL];
  const dark = { wash: L.trainDk };
  PEN.box(rear, y - 130, 620, 34, dark);
  PEN.rounded(xF - 520, y - 310, 420, 180, 70, trainBody(L, 70), 2);
  for (const band of [440, 330, 220]) PEN.box(xF - band, y - 308, 14, 176, washOnly(L.trim, 220));
  PEN.rounded(xF - 130, y - 300, 70, 170, 20, dark);
  PEN.oval(xF - 70, y - 270, 22, 22, { wash: lit ? "#FFE3A0" : L.trim, sw: 0.8 });
  if (lit) glow(xF - 50, y - 270, 160, "#FFD27A", 0.8);
  const flare = [-28, 310, -20, 400, -40, 430, 40, 430, 20, 400, 28, 310];
  // The list holds pairs: sideways from the stack, then height above the rail. (-28, 310) becomes
  // (stack - 28, RAIL - 310). The mouth at 430 is the height that chimneyOf gives to the steam.
  PEN.shape(
    flare.map((value, i) => (i % 2 ? y - value : stack + value)),
    dark,
  );
  PEN.oval(xF - 330, y - 318, 44, 32, { wash: L.trim, sw: 0.9 });
  PEN.rounded(rear, y - 430, 190, 300, 14, trainBody(L), 2);
  PEN.box(rear - 12, y - 450, 214, 26, dark);
  PEN.rounded(rear + 40, y - 395, 100, 90, 12, trainGlass(L, lit));
  PEN.shape([xF - 60, y - 96, xF + 10, y - 96, xF + 40, y - 8, xF - 60, y - 8], dark);

  const drivers = [xF - 460, xF - 290];
  for (const cx of drivers) trainWheel(cx, 72, L, dist);
  trainWheel(xF - 130, 42, L, dist);
  // Both pins sit 40 from their hubs at one angle, so the rod stays level and 170 long. The 72
  // must stay the drivers' radius, or rod and spokes drift apart.
  const rod = drivers.flatMap((cx) => polar(cx, y - 72, 40, dist / 72));
  PEN.line(rod, 2.2, 0, L.trim);
}

/** It faces right, its front at xF. `dist` is how far it has come. The hooks paint who is at a window or in the door. */
export function train(xF: number, L = LOOK.dusk, dist = 0, o: TrainOptions = {}) {
  boilSeed("train");
  carriage(xF, L, dist, o);
  locomotive(xF, L, dist, o.lit);
}

interface SteamOptions {
  life?: number;
  each?: number;
  grow?: number;
  wind?: number;
  on?: (emitted: number) => boolean;
}

/** A puff every `each` beats. Each is worked out from when and where it left the chimney, so nothing is kept. */
export function steam(t: number, chimAt: (emitted: number) => Point, L = LOOK.dusk, o: SteamOptions = {}) {
  const { life = 3.2, each = 0.5, grow = 1, wind = 70 } = o;
  const wash = L.sepia ? "#F4E8D0" : L.stars ? "#C9C6DA" : "#EDE3E6";
  // Walks the beats on which a living puff can have left the chimney. With `each` 0.5 and a span
  // from beat 10.2 to 15.1, n runs from 21 to 30, which is beats 10.5 to 15.
  for (let n = Math.ceil(bpOf(t - life) / each); n * each <= bpOf(t); n++) {
    const k = n * each;
    const emitted = OFF + k * BEAT;
    // Asked about the time of birth, not about now, so puffs already in the air live on after the
    // chimney stops.
    if (o.on && !o.on(emitted)) continue;
    const [age, [cx, cy]] = [t - emitted, chimAt(emitted)];
    const q = age / life;
    const r = (40 + 190 * easeOut(q)) * grow * (0.85 + 0.3 * hash(3.1 * k));
    // Wind carries it left while its climb slackens. By default, at the end of its 3.2 it is 224
    // to the left and about 280 above the chimney, give or take the sway.
    const [x, y] = [cx - age * wind + 30 * Math.sin(2 * age + k), cy - 50 - 120 * age * (1 - 0.4 * q)];
    // The wash thins out to nothing at the end of a puff's life, so it does not pop when the loop
    // drops it.
    const thinning = {
      washOp: 255 * (1 - easeIn(q)),
      ink: q < 0.7 ? PAL.ink : null,
      sw: 0.8,
      tex: 0.5,
      curv: 0.5,
    };
    boilSeed(`puff${k}`);
    paint(lumpy(x, y, r, 0.8 * r, 1.7 * k), washOver(wash, mixCol(wash, L.far, 0.5), 90 * (1 - q), thinning));
  }
}
