// The markings of the dial and the wheel, flat: x right, y down, the axis at the origin.
import { faceTextSvg, lineSvg, type Tone } from "../../kit/iso-kit";
import { FACE_R, WHEEL_R } from "./sizes";

const indices = (count: number) => Array.from({ length: count }, (_, i) => i);

/** Clockwise from the top, in turns. */
function point(r: number, turns: number) {
  // Turns run clockwise because x takes the sine and y the negated cosine on a y-down plane: 0.25
  // turns at radius r gives "r 0", the right-hand side.
  const angle = 2 * Math.PI * turns;
  return `${(Math.sin(angle) * r).toFixed(3)} ${(-Math.cos(angle) * r).toFixed(3)}`;
}

function circle(r: number, segments: number, tone: Tone) {
  // The path's closing Z draws the last side, so the first point is not repeated at the end.
  const points = indices(segments).map((i) => point(r, i / segments));
  return lineSvg(`M${points.join("L")}Z`, { tone });
}

/**
 * Ticks grow inward from r at every hundredth of a turn. Those at multiples of ten take the major
 * length, so the 100 split into 90 short and 10 long.
 */
function scale(r: number, segments: number, minor: number, major: number) {
  const ticks = (tenths: boolean, length: number) =>
    indices(100)
      .filter((i) => (i % 10 === 0) === tenths)
      .map((i) => `M${point(r, i / 100)}L${point(r - length, i / 100)}`)
      .join("");
  return (
    circle(r, segments, "lo") + lineSvg(ticks(false, minor)) + lineSvg(ticks(true, major), { tone: "mid" })
  );
}

function numerals(step: number, r: number, size: number, tone: Tone, baseline: number) {
  return indices(10)
    .map((i) => {
      // SVG applies these from right to left: shift by the baseline, turn by 36 degrees a step,
      // then move out to radius r. Numeral 3 is thus turned 108 degrees and its foot points at the
      // axis.
      const place = `translate(${point(r, i / 10)}) rotate(${(36 * i).toFixed(1)}) translate(0 ${baseline})`;
      return faceTextSvg(place, step * i, { size, tone, anchor: "middle" });
    })
    .join("");
}

export const faceMarkup = () =>
  scale(FACE_R - 0.8, 160, 1.4, 2.6) +
  numerals(10, FACE_R - 6.2, 3.4, "lo", 1.2) +
  circle(33.5, 140, "faint");

export const wheelFace = () =>
  scale(WHEEL_R - 3.2, 180, 1.2, 2.4) + numerals(1, WHEEL_R - 9.4, 4.2, "mid", 1.5);
