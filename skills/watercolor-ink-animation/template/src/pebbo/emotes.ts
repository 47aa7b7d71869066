/*
 * Draws small animated reaction marks. emote() moves to the mark's place, scales by how far it has
 * popped in, and calls the drawer listed under its kind with a pen that measures in s. drawAt()
 * and glow() take pixels, which is why the drawers multiply those offsets by s. Repeating motion
 * comes from `age`: its fraction, shifted for each copy, runs from 0 to 1 and starts again.
 */
import {
  backOut,
  clamp,
  drawAt,
  frac,
  glow,
  hash,
  jit,
  mixCol,
  OFF,
  PAL,
  type Pen,
  type Point,
  pairs,
  penOf,
  polar,
  pulse,
  ribbon,
  type Style,
  scale,
  T,
  TAU,
  upTo,
  washOnly,
} from "../core";

/** These sit over the head; all others beside it. */
export const EMOTE_TOP = ["steam", "stars", "cloud", "bulb", "scribble"];

/** A heart, 2r wide. */
export const heartPts = (cx: number, cy: number, r: number, n = 22) =>
  upTo(n).map((i): Point => {
    const a = (TAU * i) / n;
    // At a = 0 the height is 13 - 5 - 2 - 1 = 5, the notch between the lobes; at half a turn it is
    // -17, the tip, just over r below the centre.
    const height = 13 * Math.cos(a) - 5 * Math.cos(2 * a) - 2 * Math.cos(3 * a) - Math.cos(4 * a);
    return [cx + r * Math.sin(a) ** 3, cy - (r / 16) * height];
  });

function bangMark(pen: Pen, age: number, x: number) {
  // The tilt swings about 0.1 and dies away with age, so the mark shakes as it appears and then
  // rests. x is in pixels, unlike the shapes below.
  drawAt(x, 0, 0.1 + 0.08 * Math.sin(16 * age) * Math.exp(-3 * age), () => {
    const style = { wash: PAL.ochre, fill: PAL.cream, fillOp: 70, sw: 0.8, curv: 0.25 };
    pen.shape([-0.62, -2.3, 0.62, -2.3, 0.22, 0.45, -0.22, 0.45], style);
    pen.oval(0, 1.25, 0.42, 0.42, { wash: PAL.ochre, sw: 0.7 });
  });
}

function questionMark(pen: Pen, age: number, x: number) {
  drawAt(x, 0, -0.08 + 0.08 * Math.sin(12 * age) * Math.exp(-3 * age), () => {
    const hook = pairs([-1, -1.3, -0.55, -2.15, 0.35, -2.3, 1, -1.6, 0.7, -0.75, 0.05, -0.3, 0, 0.4]);
    // The hook is a bare path; ribbon() gives it a body that tapers from 0.75 to 0.5, so it can be
    // washed and outlined like the other marks.
    pen.shape(ribbon(hook, 0.75, 0.5).flat(), { wash: PAL.sky, fill: PAL.cream, fillOp: 60, sw: 0.8 });
    pen.oval(0, 1.25, 0.42, 0.42, { wash: PAL.sky, sw: 0.7 });
  });
}

const heartStyle = (sw: number): Style => ({ wash: "#E2476E", fill: PAL.rose, fillOp: 90, sw });
/**
 * Ten corners in x, y pairs around the centre. The last five are the first five with their signs
 * turned, so the letter spins about its middle.
 */
const Z_OUTLINE = [
  -0.6, -0.6, 0.6, -0.6, 0.6, -0.28, -0.12, 0.3, 0.6, 0.3, 0.6, 0.6, -0.6, 0.6, -0.6, 0.28, 0.12, -0.3, -0.6,
  -0.3,
];

/** Each draws around the origin. The pen measures in the emote's size s. */
const EMOTE_DRAWERS: Record<string, (pen: Pen, age: number, s: number) => void> = {
  "!": (pen, age) => bangMark(pen, age, 0),
  "?": (pen, age) => questionMark(pen, age, 0),
  "!!"(pen, age, s) {
    bangMark(pen, age, -0.8 * s);
    bangMark(pen, age, 0.9 * s);
  },
  "!?"(pen, age, s) {
    bangMark(pen, age, -0.9 * s);
    questionMark(pen, age, s);
  },
  zzz(pen, age, s) {
    for (const i of upTo(3)) {
      // Three letters follow each other a third of a cycle apart. Each is skipped near both ends
      // of its cycle, where it is smallest, so its jump back to the start is not seen. Halfway, at
      // ph = 0.5, it is 1.15 times its outline and has drifted 1.3 s across and 2.1 s up.
      const ph = frac(0.4 * age + i / 3);
      const a = Math.sin(Math.PI * ph);
      if (a < 0.12) continue;
      const outline = pairs(Z_OUTLINE, (0.8 + 0.7 * ph) * Math.min(1, 1.6 * a)).flat();
      drawAt(2.6 * ph * s, -4.2 * ph * s, -0.15 + 0.1 * Math.sin(2 * age + i), () =>
        pen.shape(outline, { wash: PAL.cream, fill: PAL.sky, fillOp: 70, sw: 0.7 }),
      );
    }
  },
  sweat(pen) {
    const style = { wash: PAL.sky, fill: "#FFFFFF", fillOp: 60, sw: 0.6, curv: 0.7 };
    const drop = (x: number, y: number, r: number) =>
      pen.shape([x, y - 1.6 * r, x + 0.9 * r, y + 0.2, x, y + 0.9 * r, x - 0.9 * r, y + 0.2], style);
    drop(0, 0, 1);
    drop(1.6, 1.4, 0.7);
  },
  spark(pen, age) {
    // One star is multiplied by this and the other divided, so one grows while the other shrinks.
    const twinkle = 1 + 0.15 * Math.sin(12 * age);
    pen.star(0, 0, 1.6 * twinkle, { wash: PAL.cream, fill: PAL.ochre, fillOp: 80, sw: 0.5 });
    pen.star(1.9, 1.2, 0.8 / twinkle, { wash: PAL.ochre, sw: 0.4 });
  },
  heart: (pen, age) => pen.shape(heartPts(0, 0, 1.8 * (1 + 0.12 * pulse(age + OFF))).flat(), heartStyle(0.6)),
  hearts(pen, age) {
    for (const i of upTo(3)) {
      const ph = frac(0.55 * age + i / 3);
      const a = Math.sin(Math.PI * ph);
      // The last term sets the three hearts in columns 0.7 apart, and the sine makes each sway as
      // it rises.
      const x = 0.7 * (Math.sin(6 * ph + 2 * i) + i - 1);
      if (a >= 0.1) pen.shape(heartPts(x, -3.8 * ph, 0.5 + 0.6 * a).flat(), heartStyle(0.5));
    }
  },
  anger(pen, age) {
    scale(1 + 0.15 * pulse(age + OFF, 8));
    // The arc is the side of a circle at x = 2.1 that faces the origin, nearest at 0.8. Four
    // copies, turned to the diagonals, bulge towards the middle.
    const arc = [140, 160, 180, 200, 220].flatMap((degrees) => polar(2.1, 0, 1.3, (TAU * degrees) / 360));
    for (const i of upTo(4)) drawAt(0, 0, ((i + 0.5) * TAU) / 4, () => pen.line(arc, 1.1, 0.6, "#D8394E"));
  },
  steam(pen, age) {
    for (const [side, j] of pairs([-1, 0, -1, 1, 1, 0, 1, 1])) {
      // The two puffs of a side are half a cycle apart, and the right side runs a quarter ahead,
      // so no two puffs leave together.
      const ph = frac(age / 0.7 + 0.5 * j + (side > 0 ? 0.25 : 0));
      const puff = upTo(18).flatMap((i) => {
        const a = (TAU * i) / 18;
        // The absolute sine of 2.5 a has five humps in a full turn, which gives the puff its
        // lobes.
        const r = (0.55 + 0.9 * ph) * (1 + 0.22 * Math.abs(Math.sin(2.5 * a)));
        return [side * (3.2 + 1.8 * ph) + r * Math.cos(a), 1 - 3 * ph + 0.8 * r * Math.sin(a)];
      });
      pen.shape(puff, {
        wash: PAL.cream,
        washOp: 255 * (1 - 0.8 * ph),
        ink: ph < 0.6 ? PAL.ink : null,
        sw: 0.5,
      });
    }
  },
  bulb(pen, age, s) {
    const breath = 0.5 + 0.5 * Math.sin(10 * age);
    glow(0, -1.4 * s, 4.5 * s, "#FFD27A", 0.75 + 0.25 * breath);
    for (const i of upTo(7)) {
      // Seven rays fan out 0.45 radians apart; the middle one, i = 3, points straight up. Their
      // outer ends move with the same breath as the glow.
      const ray = [1.6, 2.2 + 0.4 * breath].flatMap((r) => polar(0, -1.4, r, -TAU / 4 + 0.45 * (i - 3)));
      pen.line(ray, 0.8, 0, PAL.ochre);
    }
    pen.oval(0, -1.4, 1.15, 1.2, { wash: "#FFE68A", fill: PAL.cream, fillOp: 90, sw: 0.7 });
    pen.box(-0.5, -0.3, 1, 0.8, { wash: "#9A93A8", sw: 0.6 });
  },
  dots(pen, age) {
    for (const i of upTo(3)) {
      // Each dot starts 0.22 of the 1.8 s cycle after the one before, about 0.4 s, and takes 0.3 s
      // to reach full size. They all go together when the cycle starts again.
      const q = backOut(6 * (frac(age / 1.8) - 0.22 * i));
      if (q >= 0.02) pen.oval((i - 1) * 1.3, 0, 0.42 * q, 0.42 * q, washOnly(PAL.ink));
    }
  },
  scribble(pen) {
    const tangle = upTo(34).flatMap((i) => {
      const [x, y] = polar(0, 0, 1.1 + 0.5 * Math.sin(1.7 * i), 0.95 * i);
      return [1.5 * x + jit(0.2), 0.8 * y + jit(0.2)];
    });
    pen.line(tangle, 0.8, 0.7);
  },
  music(pen, age, s) {
    drawAt(0, 0.3 * s * Math.sin(5 * age), 0.1 * Math.sin(5 * age), () => {
      pen.oval(0, 1.2, 0.7, 0.5, washOnly(PAL.ink), 14, 0, -0.3);
      pen.line([0.6, 1.1, 0.6, -1.6, 1.6, -1], 0.8);
    });
    // The second note is 2 radians ahead, so the two do not bob as one.
    const bob = 0.3 * Math.sin(5 * age + 2);
    pen.oval(2.2, 2.2 + bob, 0.45, 0.33, washOnly(PAL.ink), 14, 0, -0.3);
    pen.line([2.6, 2.15 + bob, 2.6, 0.6 + bob], 0.6);
  },
  swirl(pen, age) {
    const spiral = upTo(18).flatMap((i) => polar(0, 0, 0.09 * i, 0.6 * i + 5 * age));
    pen.fine(spiral, 0.7, 0.6, PAL.violet);
  },
  stars(pen, age) {
    const style = { wash: PAL.ochre, fill: PAL.cream, fillOp: 60, sw: 0.5 };
    for (const i of upTo(3)) {
      // The circle is stretched to 4.2 across and left 1 high, which reads as an orbit seen from
      // the side. Size follows y: 0.75 at the near, lower point and half that at the far one.
      const [x, y] = polar(0, 0, 1, 5 * age + (TAU * i) / 3);
      pen.star(4.2 * x, y, 0.75 * (0.75 + 0.25 * y), style, 0.45, 5, 3 * age);
    }
  },
  cloud(pen, age) {
    for (const i of upTo(6)) {
      // Each drop falls from 0.7 to 2.7 and starts again, at an offset of its own. The cloud is
      // drawn afterwards and covers the tops.
      const [x, y] = [-2 + 0.8 * i, 0.7 + 2 * frac(2.4 * age + hash(i))];
      pen.line([x, y, x - 0.12, y + 0.7], 1.1, 0, mixCol(PAL.sky, PAL.indigo, 0.3));
    }
    const middle = 0.15 * Math.sin(2 * age) - 0.2;
    const outline = upTo(40).flatMap((i) => {
      const a = (TAU * i) / 40;
      const [x, y] = polar(0, 0, 1, a);
      // Six humps fit a full turn, but just the upper half uses r: three bumps on top, and a
      // smooth, flatter curve below.
      const r = 1 + 0.38 * Math.abs(Math.sin(3 * a)) ** 0.6;
      return y < 0 ? [2.8 * 0.92 * r * x, middle + 1.35 * r * y] : [2.8 * x, middle + 0.7 * y];
    });
    pen.shape(outline, { wash: "#A3A8C4", fill: PAL.indigo, fillOp: 70, bleed: 0.1, sw: 0.8, curv: 0.4 });
  },
};

/** A reaction mark of size s. k is how far it has popped in, `age` the clock of its motion. */
export function emote(kind: string, x: number, y: number, s: number, k = 1, age = T) {
  const grown = backOut(k);
  if (grown < 0.02) return;
  drawAt(x, y, 0, () => {
    scale(grown);
    // An unknown kind draws nothing. The pen's weight follows s within limits, so small marks keep
    // a visible line.
    EMOTE_DRAWERS[kind]?.(penOf(s, clamp(s / 15, 0.4, 2)), age, s);
  });
}
