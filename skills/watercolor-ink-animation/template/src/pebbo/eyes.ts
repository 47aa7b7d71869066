/*
 * Draws the eyes in body units, which the pen scales by u, while `drawAt` is given offsets already
 * multiplied by u. `eyes` tries its treatments in order: smear strokes, shut lines, sunglasses,
 * and last `eye` for each visible side, which blinks or looks up a drawer by kind. The drawers
 * work around the eye's own centre, so the origin is moved there first; the other treatments keep
 * the body's heights. Flicker, tears and spirals run on the shared clock T.
 */
import {
  arcPt,
  clamp,
  drawAt,
  fillOnly,
  frac,
  PAL,
  type Pen,
  type Point,
  penOf,
  polar,
  pulse,
  ribbon,
  scale,
  T,
  upTo,
  washOnly,
  wrap,
} from "../core";
import { heartPts } from "./emotes";
import type { PebboOptions } from "./options";

interface EyePlace {
  pen: Pen;
  s: number;
  lx: number;
  ly: number;
  /**
   * The gaze before it is scaled into lx, for a drawer such as `scared` that moves its pupil by a
   * different amount.
   */
  lookX: number;
  /**
   * Positions are relative to the gaze, since lx and ly are added inside.
   */
  catchlight(x: number, y: number, rx: number, ry: number): void;
}

function slitEye({ pen, lx, ly, catchlight }: EyePlace, w = 1, h = 2) {
  pen.box(lx - w / 2, ly - h / 2, w, h, washOnly(PAL.ink), 0.04);
  catchlight(-0.18 * w, -0.29 * h, 0.17 * w, 0.24 * w);
}

/** A dark eye whose upper edge runs from `outer` to `inner`. */
function slantedEye(
  { pen, s, lx, ly }: EyePlace,
  half: number,
  bottom: number,
  outer: number,
  inner: number,
) {
  // Multiplying by s puts the outer edge away from the nose on both sides, so one pair of heights
  // gives mirrored eyes. `angry` has -0.7 outside and 0.05 inside, which slopes down toward the
  // nose.
  const [out, within] = [lx + s * half, lx - s * half];
  pen.shape([out, ly + outer, within, ly + inner, within, ly + bottom, out, ly + bottom], washOnly(PAL.ink));
}

function sadEye(place: EyePlace) {
  slantedEye(place, 0.6, 0.9, -0.2, -0.85);
  place.catchlight(-0.18, 0.05, 0.16, 0.22);
}

const tearStyle = (washOp: number, sw: number) => ({
  wash: PAL.sky,
  washOp,
  fill: "#FFFFFF",
  fillOp: 60,
  sw,
});

/** Each draws around the eye's centre. s is -1 for the left eye, (lx, ly) is the gaze. */
const EYE_DRAWERS: Record<string, (place: EyePlace) => void> = {
  wide: (place) => slitEye(place, 1.25, 2.7),
  happy: ({ pen }) => pen.line([-0.9, 0.7, 0, -0.5, 0.9, 0.7], 1.3, 0.2),
  closed: ({ pen }) => pen.line([-0.9, 0.2, 0, 0.6, 0.9, 0.2], 1.2, 0.4),
  sleepy({ pen, lx }) {
    pen.box(-0.5 + lx, 0.05, 1, 0.95, washOnly(PAL.ink));
    pen.line([-0.8, 0.05, 0, -0.1, 0.8, 0.1], 1.1, 0.4);
  },
  narrow: ({ pen, lx, ly }) => pen.box(-0.6 + lx, -0.1 + ly, 1.2, 0.7, washOnly(PAL.ink)),
  angry: (place) => slantedEye(place, 0.65, 1, -0.7, 0.05),
  determined(place) {
    slantedEye(place, 0.65, 1, -0.55, -0.05);
    place.catchlight(-0.2, 0.25, 0.16, 0.2);
  },
  sad: sadEye,
  teary(place) {
    const well = 0.06 * Math.sin(9 * T + place.s);
    sadEye(place);
    place.pen.oval(0, 0.95 + well, 0.95, 0.38, tearStyle(210, 0.4));
    place.pen.oval(-0.35, 0.85 + well, 0.18, 0.1, washOnly("#FFFFFF"));
  },
  cry({ pen, s }) {
    pen.line([0.9 * s, 0.45, 0.3 * s, -0.05, -0.3 * s, 0.15, -0.9 * s, -0.2], 1.3, 0.3);
    // The sway grows with k, so the stream stays fixed at the eye and swings most at its lower
    // end, 3.6 units further down.
    const stream = upTo(6).map(
      (k): Point => [0.55 * s + 0.12 * (k / 5) * Math.sin(8 * T + 1.3 * k + s), 0.4 + 0.72 * k],
    );
    pen.shape(ribbon(stream, 0.45, 0.8).flat(), tearStyle(230, 0.45));
    for (const k of upTo(2)) {
      // The two drops of an eye are half a cycle apart and the right eye runs a quarter ahead, so
      // the four drops start evenly spaced: 0 and 0.5 on the left, 0.25 and 0.75 on the right.
      const ph = frac(1.8 * T + 0.5 * k + (s > 0 ? 0.25 : 0));
      const size = 1 - ph / 2;
      pen.oval(...arcPt([0.9 * s, 0.2], [3.6 * s, 1.8], 1.6, ph), 0.22 * size, 0.3 * size, {
        wash: PAL.sky,
        sw: 0.35,
      });
    }
  },
  squeeze: ({ pen, s }) => pen.line([0.55 * s, -0.7, -0.55 * s, 0, 0.55 * s, 0.7], 1.3),
  shine({ pen, lx, ly, catchlight }) {
    pen.oval(0.6 * lx, 0.6 * ly, 0.78, 1.12, washOnly(PAL.ink));
    // `catchlight` adds the whole lx, and taking off 0.4 of it leaves the 0.6 by which the oval
    // moved. With lx at 0.5 the oval sits at 0.3 and this light at 0.05, still 0.25 to its left.
    catchlight(-0.25 - 0.4 * lx, -0.45 - 0.4 * ly, 0.3, 0.38);
    catchlight(0.25 - 0.4 * lx, 0.45 - 0.4 * ly, 0.14, 0.14);
  },
  scared({ pen, lookX }) {
    pen.oval(0, 0, 0.95, 1.15, { wash: PAL.cream, sw: 0.6 });
    pen.oval(0.3 * lookX + 0.04 * Math.sin(40 * T), 0.1, 0.3, 0.4, washOnly(PAL.ink));
  },
  blank: ({ pen }) => pen.oval(0, 0, 0.8, 1.05, { wash: PAL.cream, sw: 0.7 }),
  spark({ pen }) {
    pen.oval(0, 0, 1.5, 1.5, fillOnly(PAL.ochre, 90, { bleed: 0.3 }));
    pen.star(0, 0, 1.35 * (1 + 0.12 * Math.sin(14 * T)), {
      wash: PAL.cream,
      fill: PAL.ochre,
      fillOp: 80,
      sw: 0.55,
    });
  },
  red({ pen }) {
    pen.oval(0, 0, 1.7, 1.7, fillOnly("#E0283F", 110, { bleed: 0.35 }));
    pen.box(-0.6, -1, 1.2, 2, { wash: "#FF2F4A", sw: 0.5 });
  },
  heart: ({ pen }) =>
    pen.shape(heartPts(0, 0.1, 0.9 * (1 + 0.1 * pulse(T))).flat(), { wash: "#E2476E", sw: 0.5 }),
  x({ pen }) {
    pen.line([-0.8, -0.8, 0.8, 0.8]);
    pen.line([0.8, -0.8, -0.8, 0.8]);
  },
  swirl({ pen, s }) {
    // The sign of s makes the two spirals turn in opposite directions.
    const spiral = upTo(16).flatMap((k) => polar(0, 0, 0.06 * k, 0.7 * k + 6 * s * T));
    pen.fine(spiral, 0.6, 0.6);
  },
  dot: ({ pen, lx, ly }) => pen.oval(lx / 2, ly / 2, 0.45, 0.55, washOnly(PAL.ink)),
};

/** One eye around the origin. A kind that is not known is the plain slit. */
export function eye(kind: string, s: number, u: number, o: PebboOptions, sw: number) {
  const pen = penOf(u, sw);
  // Only these open kinds blink. The shut spell lasts 0.12 of every 3.3, about 0.13 in each 3.7 of
  // T, and the seed shifts it so that figures with different seeds need not blink together.
  const blinks = ["normal", "look", "wide"].includes(kind) && wrap(0.9 * T + 1.7 * (o.seed ?? 0), 3.3) < 0.12;
  if (blinks) return pen.line([-0.7, 0.5, 0.7, 0.5]);
  const lookX = o.lookX ?? 0;
  const [lx, ly] = [0.5 * lookX, 0.4 * (o.lookY ?? 0)];
  function catchlight(x: number, y: number, rx: number, ry: number) {
    // Small figures get no catchlights.
    if (u > 9) pen.oval(lx + x, ly + y, rx, ry, washOnly(PAL.cream, 230), 10);
  }
  // "normal" and "look" have no drawer of their own and land here too, as the slit with its
  // default width and height.
  (EYE_DRAWERS[kind] ?? slitEye)({ pen, s, lx, ly, lookX, catchlight });
}

function sunglasses(pen: Pen, u: number, sides: number[]) {
  for (const s of sides) {
    drawAt(2.5 * s * u, 0, 0, () => {
      const lens = [-1.4, -7.1, 1.4, -7.1, 1.3, -6.2, 0.8, -5.35, 0, -5.2, -0.8, -5.35, -1.3, -6.2];
      pen.shape(lens, { wash: "#2A2740", sw: 0.9, curv: 0.3 });
      pen.fine([-0.85, -6.35, -0.25, -6.85], 0.45, 0, PAL.cream);
      pen.fine([-0.45, -5.85, -0.05, -6.2], 0.3, 0, PAL.cream);
    });
  }
  // With a single visible side, one long temple runs to the back of the head and there is no
  // bridge.
  if (sides.length < 2) return pen.line([1.1, -6.85, -5, -6.95], 0.8);
  for (const s of sides) pen.line([3.9 * s, -6.85, 5 * s, -6.95], 0.8);
  pen.line([-1.15, -6.75, 0, -7.05, 1.15, -6.75], 0.8, 0.5);
}

export function eyes(u: number, o: PebboOptions, sw: number, sides: number[], smear = 0) {
  const pen = penOf(u, sw);
  const named = o.eyes === "wink" ? ["happy", "normal"] : (o.eyes ?? "normal");
  const [left, right] = typeof named === "string" ? [named, named] : named;
  const squint = clamp(o.squint ?? 0);
  if (smear > 0.5) for (const s of sides) pen.line([2.5 * s - 0.9, -6, 2.5 * s + 0.9, -6], 1.4);
  else if (squint > 0.8) for (const s of sides) pen.line([2.5 * s - 0.8, -5.9, 2.5 * s + 0.8, -5.9]);
  else if (left === "shades") sunglasses(pen, u, sides);
  else {
    drawAt(0, -6 * u, 0, () => {
      // The origin is at eye height by now, so the eyes flatten in place instead of sliding toward
      // the feet. At squint 0.5 they are 1.075 wide and half as high; beyond 0.8 the plain lines
      // take over, so the height never reaches 0.
      scale(1 + 0.15 * squint, 1 - squint);
      for (const s of sides) drawAt(2.5 * s * u, 0, 0, () => eye(s < 0 ? left : right, s, u, o, sw));
    });
  }
}
