/*
 * Draws headwear in body units around the top of the body, near -8. `hat` paints what sits on the
 * head, while `faceHat` paints what must cover the eyes and mouth and so has to be called after
 * them. The name "cat" is known to both, giving ears in one and whiskers in the other, so a caller
 * passes the same name to each. Names that a function does not know draw nothing.
 */
import { mixCol, PAL, type Pen, penOf, polar, TAU, upTo, washOnly } from "../core";

/**
 * Thirteen points trace the upper half of an ellipse from left to right, and the straight base
 * closes it. For the hard hat they run from (-3.5, -8) over (0, -11.3) to (3.5, -8).
 */
const domeOutline = (y: number, rx: number, ry: number) =>
  upTo(13).flatMap((i) => [-rx * Math.cos((Math.PI * i) / 12), y - ry * Math.sin((Math.PI * i) / 12)]);

function pointedHat(pen: Pen, wash: string) {
  pen.shape([-3.9, -7.9, 0.9, -15, 3.9, -7.9], { wash, fill: PAL.violet, fillOp: 80, sw: 0.8 });
  pen.star(0.2, -10.6, 0.9, washOnly(PAL.ochre), 0.4, 5);
}

const HAT_DRAWERS: Record<string, (pen: Pen) => void> = {
  party(pen) {
    pen.shape([-1.8, -7.9, 0, -12.8, 1.8, -7.9], { wash: PAL.rose, fill: PAL.violet, fillOp: 50, sw: 0.8 });
    pen.oval(0, -12.8, 0.75, 0.75, { wash: PAL.ochre, sw: 0.6 });
  },
  hard(pen) {
    pen.shape(domeOutline(-8, 3.5, 3.3), { wash: "#F2C53D", sw: 0.8 });
    // Reaches from -8.6 down to -7.7 and is painted after the dome, so it covers the dome's flat
    // base at -8.
    pen.box(-4.9, -8.6, 9.8, 0.9, { wash: "#F2C53D", sw: 0.8 });
  },
  crown(pen) {
    const tips = [-3, -7.9, -3, -10.8, -1.5, -9.3, 0, -11.2, 1.5, -9.3, 3, -10.8, 3, -7.9];
    pen.shape(tips, { wash: "#F2C53D", fill: PAL.ochre, fillOp: 90, sw: 0.8 });
    // The middle jewel is at x 0, which counts as false, so it alone is rose.
    for (const x of [-1.5, 0, 1.5]) pen.oval(x, -8.7, 0.3, 0.3, washOnly(x ? PAL.teal : PAL.rose));
  },
  halo: (pen) => pen.oval(0, -10.4, 3.2, 0.8, { ink: PAL.ochre, sw: 1.4 }, 20),
  wizard: (pen) => pointedHat(pen, PAL.indigo),
  hood: (pen) => pointedHat(pen, PAL.violet),
  top(pen) {
    pen.box(-2.6, -12.5, 5.2, 4.3, washOnly(PAL.ink));
    pen.box(-2.6, -9.4, 5.2, 0.8, washOnly("#C8324A"));
    pen.box(-3.9, -8.6, 7.8, 0.8, washOnly(PAL.ink));
  },
  fedora(pen) {
    pen.shape([-2.8, -8.3, -2.3, -10.8, 0, -10.2, 2.3, -10.8, 2.8, -8.3], {
      wash: "#3B3550",
      sw: 0.8,
      curv: 0.3,
    });
    pen.box(-2.8, -9.2, 5.6, 0.8, washOnly("#C8324A"));
    // The brim comes last so that it hides the lower edge of the crown.
    pen.oval(0, -8.2, 4.6, 0.6, { wash: "#3B3550", sw: 0.8 });
  },
  band: (pen) => pen.box(-5.1, -8.2, 10.2, 0.95, { wash: "#D8394E", sw: 0.5 }),
  sweatband(pen) {
    pen.box(-5.1, -8.2, 10.2, 0.95, { wash: PAL.cream, sw: 0.5 });
    for (const i of upTo(4)) pen.fine([-4 + 2.6 * i, -8.1, -3.6 + 2.6 * i, -7.4], 0.4, 0, "#D8394E");
  },
  beanie(pen) {
    pen.shape(domeOutline(-8.4, 3.9, 2.6), { wash: PAL.teal, fill: PAL.sky, fillOp: 60, sw: 0.8 });
    // Overlaps the base of the dome at -8.4, so no gap shows between the cap and its cuff.
    pen.box(-4.2, -8.9, 8.4, 1.1, { wash: mixCol(PAL.teal, PAL.ink, 0.2), sw: 0.7 });
    pen.oval(0, -11.2, 0.8, 0.8, { wash: PAL.cream, sw: 0.6 });
  },
  bow(pen) {
    const style = { wash: PAL.rose, fill: "#E2476E", fillOp: 70, sw: 0.6, curv: 0.3 };
    // The loops reach 1.7 to either side of the knot at 2.6, and the knot is painted after them to
    // cover the point where they meet.
    for (const x of [0.9, 4.3]) pen.shape([2.6, -8.1, x, -9.3, x, -7.1], style);
    pen.oval(2.6, -8.2, 0.45, 0.45, { wash: "#E2476E", sw: 0.5 });
  },
  flower(pen) {
    pen.line([-2.6, -8.6, -2.3, -7.9], 0.6, 0, PAL.sap);
    // Petals are a fifth of a turn apart, 0.7 from the centre; the ochre middle follows so that it
    // lies over their inner ends.
    for (const i of upTo(5))
      pen.oval(...polar(-2.6, -8.6, 0.7, 0.3 + (TAU * i) / 5), 0.55, 0.55, { wash: PAL.cream, sw: 0.4 });
    pen.oval(-2.6, -8.6, 0.45, 0.45, { wash: PAL.ochre, sw: 0.4 });
  },
  headphones(pen) {
    pen.line([-5.1, -5.8, -4.6, -9.4, 0, -10.6, 4.6, -9.4, 5.1, -5.8], 2.4, 0.6);
    // x is the left edge of a cup 1.5 wide, hence the uneven numbers: the cups span -6.1 to -4.6
    // and 4.6 to 6.1, which is symmetrical.
    for (const x of [-6.1, 4.6])
      pen.rounded(x, -7.4, 1.5, 2.8, 0.6, { wash: PAL.violet, fill: PAL.rose, fillOp: 50, sw: 0.7 });
  },
  cat(pen) {
    for (const s of [-1, 1]) {
      pen.shape([4.9 * s, -7.9, 4.3 * s, -11, 1.9 * s, -7.9], { wash: PAL.clay, sw: 0.8 });
      pen.shape([4.2 * s, -8.1, 4 * s, -10, 2.8 * s, -8.1], washOnly(PAL.rose));
    }
  },
};

export function hat(u: number, name: string | null | undefined, sw: number) {
  if (name) HAT_DRAWERS[name]?.(penOf(u, sw));
}

/** What lies over eyes and mouth: whiskers, the masquerade mask, the bow tie. */
export function faceHat(u: number, name: string | null | undefined, sw: number, sides: number[]) {
  const pen = penOf(u, sw);
  if (name === "cat") {
    for (const s of sides)
      for (const k of [-0.3, 0.3]) pen.fine([4 * s, -4.7 + k, 6.4 * s, -4.9 + 2 * k], 0.4);
  } else if (name === "masq") {
    const outline = [
      -5.2, -7.3, -2.4, -8, 0, -7.1, 2.4, -8, 5.2, -7.3, 4.2, -5.2, 1.4, -5.3, 0, -6, -1.4, -5.3, -4.2, -5.2,
    ];
    pen.shape(outline, { wash: PAL.violet, fill: PAL.rose, fillOp: 60, sw: 0.7, curv: 0.3 });
    for (const x of [-2.5, 2.5]) pen.oval(x, -6.4, 1.1, 0.6, washOnly(PAL.ink));
  } else if (name === "bowtie") {
    for (const x of [-1.5, 1.5]) pen.shape([0, -2.9, x, -3.6, x, -2.1], { wash: PAL.rose, sw: 0.5 });
  }
}
