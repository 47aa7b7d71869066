// The measures that more than one assembly needs. The dial's axis is the origin and the base's top is z = 0.
import { boxCorners, fitProjection, type Plan, type Plane, type Point3 } from "../../kit/iso-kit";

export const SIZE = { width: 600, height: 372 };

export const BASE: Plan = { x: -66, y: -68, w: 176, d: 136, r: 8 };
export const BASE_H = 7;
export const FOOT_H = 5;
export const PLATE: Plan = { x: -58, y: -60, w: 160, d: 120, r: 7 };
export const PLATE_Z0 = 11.5;
/** High enough for the index to show over the dial's far rim. */
export const PLATE_Z1 = 14;

export const LOCK_Z0 = 1.6;
/** Four times the pinion's, which is why the wheel turns at a quarter of the dial's speed. */
export const WHEEL_R = 44;
export const WHEEL_AT: Plane = [WHEEL_R * 1.25, 0];
/** Over the wheel's far side, where its digits stand upright, and a little nearer because the eye looks in aslant. */
export const WINDOW: Plan = { x: 45, y: -43, w: 26, d: 17.5, r: 3 };

export const DIAL_R = 46;
export const FACE_R = 45;
export const FACE_Z = 17.6;
export const HUB_R = 12;
export const INDEX_AT = -Math.PI / 2;

export const PALM: Plan = { x: -17, y: -14.5, w: 27, d: 29, r: 2 };
/** The height of the fingers' plane. */
export const FZ = 25.6;
export const COVER_TOP = 28.6;
export const POD_AT: Point3 = [-7, 11.4, COVER_TOP + 0.3];

// The scale stays under 2.6, or the major ticks are too long to count as marks.
export const P = fitProjection(
  [...boxCorners(BASE, -BASE_H - FOOT_H, 0), ...boxCorners(PLATE, PLATE_Z0, PLATE_Z1)],
  SIZE.width,
  SIZE.height,
  { pad: 24, azimuth: 40 },
);
