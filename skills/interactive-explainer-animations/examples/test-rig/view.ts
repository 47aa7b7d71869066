// Dimensions in px and the camera. x runs along the rods, the glass rests at (0, 0), the base's top is z 0.
import {
  axisVector,
  boxCorners,
  fitProjection,
  iso,
  type Plan,
  type Plane,
  type Point3,
  translateAlong,
} from "../../kit/iso-kit";

export const WIDTH = 600;
export const HEIGHT = 340;
const PAD = 34;
export const AZIMUTH = 57;

export const BASE: Plan = { x: -134, y: -82, w: 298, d: 150, r: 9 };
export const BASE_H = 9;
export const FOOT_H = 5;

/** Half the frame's inside. */
export const FRAME_X = 101;
export const FRAME_Y = 37;
export const BAR = 9;
export const BAR_H = 12;

export const ROD_Y = 18;
export const ROD_Z = 6;
export const ROD_HALF = 2;
export const COIL_R = 4.2;
export const COIL_TURNS = 6;

export const CARRIAGE: Plan = { x: -72, y: -26, w: 144, d: 52, r: 4 };
export const CARRIAGE_Z = 3;
export const CARRIAGE_H = 5;
export const CARRIAGE_TOP = CARRIAGE_Z + CARRIAGE_H;
export const BUSH_END = 80;
export const BUSH_W = 14;
export const BUSH_D = 12;

export const GLASS_Z = CARRIAGE_TOP;
export const GLASS_H = 10;
export const GLASS_TOP = GLASS_Z + GLASS_H;

export const PLUNGER_Z = 6;
export const DIAL: Plane = [131, 0];
export const DIAL_R = 15;
export const DIAL_Z = 3;
export const DIAL_H = 8;
export const DIAL_TOP = DIAL_Z + DIAL_H;
/** Divisions in a turn of the needle, one for each px of lean. */
export const DIAL_SPAN = 20;

export const RAIL_Y = -66;
export const RAIL_D = 8;
export const RAIL_Z = 50;
export const RAIL_H = 8;
export const POST_L = -124;
export const POST_R = 66;
export const POST = 12;

/** Where the probe and its finger are drawn; transforms move them from there. */
export const PROBE_HOME = 45;
export const PROBE_MIN = -98;
export const PROBE_MAX = 48;
export const HOUSING_R = 5.5;
export const HOUSING_Z = 44;
export const HOUSING_H = 20;
export const PAD_R = 4.4;
export const PAD_H = 3;
export const HOVER = 12;
export const STEM = 28;

/** A press within `FINGER_MOST` of the centre takes hold, at most `GRAB_MOST` out. */
export const GRAB_MOST = 52;
export const FINGER_MOST = 62;

const RAIL_BOX: Plan = { x: POST_L, y: RAIL_Y - RAIL_D / 2, w: POST_R + POST - POST_L, d: RAIL_D, r: 0 };

export const P = fitProjection(
  [...boxCorners(BASE, -BASE_H - FOOT_H, 0), ...boxCorners(RAIL_BOX, RAIL_Z, RAIL_Z + RAIL_H + 6)],
  WIDTH,
  HEIGHT,
  { pad: PAD, azimuth: AZIMUTH },
);
export const at = (point: Point3) => iso(point, P);
export const EX = axisVector(P, [1, 0, 0]);
export const EZ = axisVector(P, [0, 0, 1]);
export const shift = (x: number, z = 0) => translateAlong(P, [x, 0, z]);

/** The x along the glass that lies under a horizontal place in the drawing. */
export const alongGlass = (screenX: number) => (screenX - P.origin[0]) / EX[0];
