// The apparatus in millimetres. The shaders cast their shadows from these same measures.
import type { Plan, Plane, Point3, Projection } from "../../kit/iso-kit";
import type { Rectangle } from "./model";

export const [W, H] = [720, 730];
export const P: Projection = { origin: [367.71, 454.1], scale: 0.66431, azimuth: 35, elevation: 44 };

export const BASE: Rectangle = [-299, -222, 267, 222];
export const PAPER: Rectangle = [-241, -196, 241, 196];
export const [PAPER_ROUND, BASE_ROUND] = [1.5, 12];
export const INSIDE: Rectangle = [-150, -120, 150, 120];
export const OUTSIDE: Rectangle = [-159, -129, 159, 129];
/** `bed` and `floor` are the two faces of the glass bottom; `rim` is the top of the glass walls. */
export const Z = { paper: 0.3, rail: 193, bed: 202, floor: 206, water: 212, rim: 218, top: 223 };
export const BEACH = 9;

export const LEG = { x: 154.5, y: 124.5, r: 4.2 };
export const POST = { x: 172, y: -210, r: 4.5, top: 658 };
export const LAMP: Point3 = [0, 0, 612];
export const LAMP_R = 1.5;
/** The radius of the lamp's opening. */
export const MOUTH = 13.4;

/** The x of the dippers, and of all that carries them. */
export const XS = -70;
export const BEAM: Rectangle = [-76, -133, -64, 133];
export const BEAM_Z = [250, 258];
export const BAR: Rectangle = [-74, -66, -66, 66];
export const BAR_Z = [225, 230];
/** How far a dipper's clamp stands out from the bar. */
export const CLAMP = 1.6;
export const BALL = { r: 2.2, over: 0.985 };
export const MOTOR = { from: -80, face: -55.4, r: 6, z: 237.6 };

export const BOX: Rectangle = [-291, 46, -247, 126];
export const BOX_TOP = 26;
export const KNOB: Plane = [-268, 102];
export const METER: Plane = [-269, 68];

export const planOf = ([x0, y0, x1, y1]: Rectangle, r = 0): Plan => ({
  x: x0,
  y: y0,
  w: x1 - x0,
  d: y1 - y0,
  r,
});
