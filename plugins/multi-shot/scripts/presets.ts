/*
 * Turns a table of camera positions into the list of presets, each with a small drawing made from
 * its own angles and zoom. The drawings are built once, when the module loads, so editing a row
 * changes its picture too. The order of the rows matters, because other modules also pick presets
 * by position.
 */
import { svgAddress } from "../../sdk/pictures";

const ROWS = [
  ["eye-level", "preset_eye_level", 0, 0, 5],
  ["close-up", "preset_close_up", 0, 0, 10],
  ["low-angle", "preset_low_angle", 0, -30, 5],
  ["high-angle", "preset_high_angle", 0, 30, 5],
  ["birds-eye", "preset_birds_eye", 0, 60, 0],
  ["left-side", "preset_left_side", 270, 0, 5],
  ["right-side", "preset_right_side", 90, 0, 5],
  ["back", "preset_back", 180, 0, 0],
  ["dutch", "preset_dutch", 45, -30, 0],
] as const;

/** A figure as that camera would see it. */
function coverOf(horizontal: number, vertical: number, zoom: number) {
  const turn = (horizontal * Math.PI) / 180;
  // The keys have to cover the zoom values used in the rows; another value would put undefined
  // into the SVG transform.
  const scale = { 0: 0.7, 5: 1.1, 10: 2.1 }[zoom];
  // Widest at 24 when seen from the front or back, narrowest at 14 from the side.
  const shoulders = 14 + 10 * Math.abs(Math.cos(turn));
  // The horizon sinks for a low camera and rises for a high one: -30 degrees puts it at 86.5 of
  // 100, 60 degrees at 1, where the ground fills almost the whole picture.
  const horizon = 58 - vertical * 0.95;
  const [x, y] = [-Math.sin(turn) * 7, vertical / 8];
  const face = `<ellipse cx="${x / 2}" cy="${3 + y / 2}" rx="${12 - Math.abs(x) / 2}" ry="${12 - Math.max(0, y) / 2}" fill="#f3cfae"/><path d="M${x - 4} ${2 + y}v1M${x + 4} ${2 + y}v1" stroke="#3a2f2b" stroke-width="2.4" stroke-linecap="round"/>`;
  const body = `<path d="M${-shoulders} 30q0-14 ${shoulders} -14t${shoulders} 14l${-vertical / 8} ${60 - vertical / 2}h${-2 * shoulders + vertical / 4}z" fill="#e0674f"/><circle r="15" fill="#3a2f2b"/>`;
  // Among the rows, just the one at 45 degrees is no quarter turn, so it alone is drawn tilted.
  const tilt = horizontal % 90 === 0 ? 0 : -18;
  // The face is left out once the turn is well past the side; at 180 degrees the cosine is -1 and
  // the plain head remains.
  return svgAddress(
    100,
    100,
    `<path d="M0 0h100v100H0z" fill="#bfe0ee"/><g transform="rotate(${tilt} 50 50)"><path d="M-30 ${horizon}h160v160H-30z" fill="#8fbf9f"/><g transform="translate(50 42) scale(${scale})">${body}${Math.cos(turn) > -0.5 ? face : ""}</g></g>`,
  );
}

export const PRESETS = ROWS.map(([id, titleKey, horizontalAngle, verticalAngle, zoom]) => ({
  id,
  titleKey,
  horizontalAngle,
  verticalAngle,
  zoom,
  thumbUrl: coverOf(horizontalAngle, verticalAngle, zoom),
}));

export type Preset = (typeof PRESETS)[number];
