/*
 * Draws the film's two characters: both as pebbo figures in their own colours, and one of them
 * also as a koi and as a star. Shapes are given in units of the figure's size through a scaled
 * pen, so one set of coordinates serves every size. The pebbo figures take their colours from a
 * look, which may turn them sepia, while the koi and the star have fixed colours and move by the
 * time passed in. The flower links her forms: the koi and the star draw it themselves, and the
 * pebbo figure gets it as a hat.
 */
import {
  boilSeed,
  clamp,
  drawAt,
  fillOnly,
  glow,
  mixCol,
  PAL,
  PEN,
  pairs,
  penOf,
  polar,
  scale,
  TAU,
  through,
  upTo,
  washOnly,
  washOver,
} from "../../../../template/src/core";
import { type BodyColours, type PebboOptions, pebbo } from "../../../../template/src/pebbo";
import { LOOK, type Look } from "./looks";

export const ME = { col: PAL.clay, dk: PAL.clayDk, lt: "#F5B394" };
export const HER = { col: "#EE9AAE", dk: "#C0637B", lt: "#FBD0DA" };
export const SEP = "#B99468";
const TIE = "#34488A";

export const sepiaOf = ({ col, dk, lt }: BodyColours) => ({
  col: mixCol(col, SEP, 0.38),
  dk: mixCol(dk, SEP, 0.38),
  lt: mixCol(lt, SEP, 0.38),
});

/** Without the moods' tints, so that the two stay on model. */
const onModel = (colours: BodyColours, L: Look) => ({
  ...(L.sepia ? sepiaOf(colours) : colours),
  tint: null,
});

/**
 * The model's colours are spread last, so a caller's own colours or tint cannot replace them.
 */
export function me(x: number, y: number, u: number, o: PebboOptions = {}, L = LOOK.dusk) {
  pebbo(x, y, u, { ...o, ...onModel(ME, L) });
}

/**
 * The two collar flaps are mirror images by the sign s. The knot comes last, because it covers the
 * tops of the flaps and of the blade.
 */
export function necktie(u: number, sw: number) {
  const pen = penOf(u, sw);
  for (const s of [-1, 1]) pen.shape([1.6 * s, -3.9, 0, -3.1, 0.5 * s, -2.4], { wash: PAL.cream, sw: 0.5 });
  pen.shape([-0.35, -3.4, 0.35, -3.4, 0.45, -2.3, 0, -1.8, -0.45, -2.3], { wash: TIE, sw: 0.55 });
  pen.oval(0, -3.35, 0.32, 0.26, { wash: TIE, sw: 0.5 });
}

export function her(
  x: number,
  y: number,
  u: number,
  o: PebboOptions & { tie?: boolean } = {},
  L = LOOK.dusk,
) {
  // This takes the place of the caller's draw option, so it has to call that one itself. The tie
  // goes first and the caller's additions lie over it.
  function draw(unit: number, sw: number) {
    if (o.tie) necktie(unit, sw);
    o.draw?.(unit, sw);
  }
  pebbo(x, y, u, { ...o, ...onModel(HER, L), hat: "flower", draw });
}

/** She is known by it in every form. */
export function flower(x: number, y: number, r: number) {
  const sw = clamp(r / 30, 0.35, 0.8);
  // The quarter turn taken off puts the first petal straight up. With the petals the flower
  // reaches 1.3 times r from its centre.
  for (const i of upTo(5))
    PEN.oval(...polar(x, y, 0.75 * r, TAU * (i / 5 - 0.25)), 0.55 * r, 0.55 * r, { wash: "#F7F0E6", sw });
  PEN.oval(x, y, 0.45 * r, 0.45 * r, { wash: PAL.ochre, sw });
}

/** s is half its length, `ang` its heading. */
export function koi(
  x: number,
  y: number,
  s: number,
  ang: number,
  t: number,
  o: { key?: string; tie?: boolean } = {},
) {
  const pen = penOf(s, clamp(s / 110, 0.6, 1.6));
  const red = "#D9463B";
  // k runs from 0 at the snout to 1 at the tail. The sway grows with k, so the head stays steady.
  // The 0.08 gives the snout some thickness, while at k = 1 the body narrows to a point; at k =
  // 0.5 half the thickness is about 0.28.
  const spineAt = (k: number) => ({
    sx: 1 - 2 * k,
    sy: 0.09 * k * Math.sin(9 * t - 3 * k),
    half: 0.36 * Math.sin(Math.PI * Math.min(1, 0.92 * k + 0.08)) ** 0.7 * (1 - 0.45 * k),
  });
  const spine = upTo(11).map((i) => spineAt(i / 10));
  const back = spine.flatMap(({ sx, sy, half }) => [sx, sy - half]);
  // The outline runs along the back to the tail and returns along the belly. Without the reversal
  // it would cross itself.
  const body = [...back, ...spine.toReversed().flatMap(({ sx, sy, half }) => [sx, sy + half])];

  boilSeed(o.key ?? "koi");
  drawAt(x, y, ang, () => {
    // Heading left, it would swim on its back.
    if (Math.cos(ang) < -1e-9) scale(1, -1);
    // The fan starts from the sway of the last spine point, so it stays joined to the body, and
    // its flick lags slightly behind.
    const [tip, flick] = [spine[10].sy, 0.1 * Math.sin(9 * t - 3.4)];
    const fan = [
      -0.88,
      tip,
      -1.45,
      tip - 0.42 + flick,
      -1.26,
      tip + flick / 2,
      -1.45,
      tip + 0.42 + flick,
      -0.88,
      tip,
    ];
    pen.shape(through(pairs(fan)).flat(), washOver("#F2A23A", red, 110, { sw: 0.8 }));
    pen.oval(
      0.15,
      0.33,
      0.2,
      0.09,
      washOver("#F6C25A", red, 90, { sw: 0.6 }),
      14,
      0,
      0.6 + 0.3 * Math.sin(7 * t),
    );
    // The body is filled without ink, then come the spots, and the outline follows as a separate
    // stroke, so that no spot paints over the line.
    pen.shape(body, washOver("#F4B63A", "#FFE08A", 110, { ink: null, curv: 0.5 }));
    for (const [i, k] of [0.3, 0.55, 0.75].entries()) {
      const [{ sx, sy }, r] = [spineAt(k), [0.17, 0.13, 0.09][i]];
      pen.oval(sx, sy + [-0.1, 0.08, -0.05][i], 1.3 * r, 0.8 * r, washOnly(red, 230));
    }
    pen.shape(body, { curv: 0.5 });
    // The first three points and the last two are left out, which keeps the scales off the face
    // and the thin tail.
    for (const { sx, sy, half } of spine.slice(3, 9))
      pen.fine([sx, sy - half / 2, sx - 0.04, sy, sx, sy + half / 2], 0.5, 0.4);

    pen.oval(0.72, -0.08, 0.065, 0.075, washOnly(PAL.ink));
    pen.oval(0.7, -0.11, 0.022, 0.025, washOnly(PAL.cream));
    pen.line([0.9, 0.04, 0.945, 0.075, 0.99, 0.05], 0.6, 0.6);
    pen.fine([0.96, 0.12, 1.05, 0.19 + 0.03 * Math.sin(5 * t), 1.15, 0.2], 0.7, 0.6);
    pen.oval(0.68, 0.08, 0.08, 0.045, fillOnly(PAL.rose, 170));
    if (o.tie) pen.shape([0.47, 0.2, 0.53, 0.2, 0.56, 0.42, 0.5, 0.5, 0.44, 0.42], { wash: TIE, sw: 0.6 });
    // The flower has its own pen, which does not scale with the fish, so place and size are
    // multiplied by s here.
    flower(0.55 * s, -0.33 * s, 0.13 * s);
  });
}

interface StarOptions {
  k?: number;
  smile?: number;
  wink?: number;
  face?: boolean;
  rot?: number;
  key?: string;
}

/**
 * A wink above 0.5 turns the eye on the right into a curved line. A smile above 0.5 flattens open
 * eyes to 80%, and its value sets how far the middle of the mouth drops; 0 gives a straight line.
 */
function starFace(r: number, sw: number, smile: number, wink: number) {
  const pen = penOf(0.15 * r, sw);
  for (const s of [-1, 1]) {
    if (s > 0 && wink > 0.5) pen.line([1.3, -0.1, 1.9, -0.5, 2.5, -0.1], 0.7, 0.6);
    else pen.oval(1.9 * s, -0.3, 0.42, 0.56 * (smile > 0.5 ? 0.8 : 1), washOnly(PAL.ink));
    pen.oval(3 * s, 1.1, 0.6, 0.3, fillOnly(PAL.rose, 160));
  }
  pen.line([-1.1, 1, 0, 1 + 0.8 * smile, 1.1, 1], 0.7, 0.6);
}

export function starHer(x: number, y: number, r: number, t: number, o: StarOptions = {}) {
  const [bright, twinkle, sw] = [o.k ?? 1, 1 + 0.05 * Math.sin(7 * t), clamp(r / 45, 0.5, 1.3)];
  boilSeed(o.key ?? "starher");
  // Drawn before the star, so the light lies behind it. Apart from the twinkle, k = 1 gives a
  // radius of 3.8 r at strength 1, and k = 0 still leaves 2.2 r at 0.5.
  glow(x, y, r * (2.2 + 1.6 * bright) * twinkle, "#FFD96A", 0.5 + 0.5 * bright);
  // A given `rot` replaces the slow rocking, even when it is 0.
  drawAt(x, y, o.rot ?? 0.06 * Math.sin(1.3 * t), () => {
    PEN.star(0, 0, r * twinkle, washOver("#FFE27A", PAL.cream, 90, { sw }), 0.5, 5);
    if (o.face !== false) starFace(r, sw, o.smile ?? 1, o.wink ?? 0);
    flower(-0.42 * r, -0.5 * r, 0.2 * r);
  });
}
