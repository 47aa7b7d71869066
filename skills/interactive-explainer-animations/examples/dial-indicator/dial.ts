/*
 * Draws the dial, its plunger and its needle, all centred on the DIAL axis. The dial stays still,
 * while the other two are kept apart from it so that the page script can move them: the plunger by
 * a transform, the needle by a new path.
 */
import { cylinder, faceTextSvg, knurl, radialTicks, ring, sideArc, topMatrix } from "../../kit/iso-kit";
import { L, S } from "../shared/pen";
import { DIAL, DIAL_R, DIAL_TOP, needleAt, TIP_R } from "./gauge";
import { block, MID, P } from "./view";

const DIAL_Z = 82;
const BEZEL_Z = 88.6;

/** With its foot at height 0. */
export const plunger = () =>
  S(cylinder(...DIAL, TIP_R, 0, 2.4, P, 20), { lit: true }) +
  S(cylinder(...DIAL, 1.4, 2.4, 50, P, 16), { lit: true, crease: "none" });

export function dial() {
  const ticks = radialTicks(...DIAL, 17, 50, 5, DIAL_TOP, [1.3, 2.8], P);
  return [
    S(cylinder(...DIAL, 2.9, 54, DIAL_Z - 54, P, 20), MID),
    L(sideArc(...DIAL, 2.9, 60, P)),
    S(cylinder(...DIAL, DIAL_R, DIAL_Z, DIAL_TOP - DIAL_Z, P, 64, 0.8), { tone: "hi", crease: "lo" }),
    L(knurl(...DIAL, DIAL_R, BEZEL_Z, DIAL_TOP, 84, P, 0.3)),
    L(sideArc(...DIAL, DIAL_R, BEZEL_Z, P, 40), { tone: "faint" }),
    L(ring(...DIAL, 17.8, DIAL_TOP, P, 64)),
    L(ticks.minor),
    L(ticks.major, MID),
    block({ x: 77, y: -2.4, w: 5, d: 4.8, r: 1.2 }, 84, 5),
    block({ x: 81.6, y: -3.2, w: 2.6, d: 6.4, r: 1.2 }, 83.2, 6.6),
    L(ring(...DIAL, 1.6, DIAL_TOP, P, 16), MID),
    faceTextSvg(topMatrix([DIAL[0], 9], DIAL_TOP, P), "0.01", { size: 2.4, tone: "lo", anchor: "middle" }),
  ].join("");
}

/**
 * The page script replaces `d` with the result of the same needleAt(). A reading of 18 is 18 / 20
 * of a turn, or 324 degrees.
 */
export const needle = (reading: number) =>
  `<path class="iso-line" data-part="needle" data-tone="lit" data-free="start" style="stroke-width:1.1" d="${needleAt(reading, P)}"/>`;
