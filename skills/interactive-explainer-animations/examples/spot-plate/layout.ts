// Dimensions in px, with the bench's top at z 0, and the camera.
import { projector } from "../../kit/geometry/camera";
import {
  boxCorners,
  cameraOf,
  fitProjection,
  type Plan,
  type Plane,
  type Projection,
} from "../../kit/iso-kit";
import { clamp, radians } from "../shared/numbers";

export const RADII = [30, 22] as const;
export const [RA, RB] = RADII;
/** One well and one feeler blade for each. */
export const GAPS = [4, 10, 16, 24, 32, 44];
export const ROWS = GAPS.length;
export const MERGE = 20;
export const MERGE_LEAST = 0;
export const MERGE_MOST = 48;
export const MERGE_STEP = 1;

export const WIDTH = 600;
export const HEIGHT = 340;
export const AZIMUTH = 50;

export const MARGIN = 6;
export const PITCH = 84;
export const COLS = 3;
export const BORDER = 14;
export const ROW_RIM = 16;
export const TRAY_H = 13;
export const WELL_SINK = 3;
export const FLOOR = TRAY_H - WELL_SINK;
export const THICK = 8;
export const GLASS_TOP = FLOOR + THICK;
export const DECK_H = 6;
export const BASE_H = 10;
export const FOOT_H = 5;
export const BOTTLE_TOP = DECK_H + 64;

export const WELL_HALF = RA + MARGIN;
export const BIG_Y = MARGIN + RA;
/** The large drop's far edge, from which a gap is measured. */
export const DATUM_Y = BIG_Y + RA;
export const WELL_D = DATUM_Y + GAPS[ROWS - 1] + 2 * RB + MARGIN;
export const rowX = (row: number) => (row % COLS) * PITCH;
export const rowY = (row: number) => Math.floor(row / COLS) * (WELL_D + ROW_RIM);
/** From centre to centre of a pair. */
export const spanOf = (gap: number) => RA + gap + RB;

export const WELLS = GAPS.map(
  (_, row): Plan => ({ x: rowX(row) - WELL_HALF, y: rowY(row), w: 2 * WELL_HALF, d: WELL_D, r: WELL_HALF }),
);
export const TRAY: Plan = {
  x: -WELL_HALF - BORDER,
  y: -BORDER,
  w: rowX(COLS - 1) + 2 * (WELL_HALF + BORDER),
  d: rowY(ROWS - 1) + WELL_D + 2 * BORDER,
  r: 16,
};
export const DECK: Plan = { x: TRAY.x + TRAY.w + 10, y: TRAY.y, w: 172, d: TRAY.d, r: 12 };
export const BASE: Plan = {
  x: TRAY.x - 14,
  y: TRAY.y - 14,
  w: DECK.x + DECK.w - TRAY.x + 28,
  d: TRAY.d + 28,
  r: 10,
};
export const PIVOT: Plane = [DECK.x + 22, DECK.y + DECK.d / 2 + 6];
export const BOTTLE: Plane = [DECK.x + DECK.w - 33, DECK.y + 35];

export const BLADE_LONG = 104;
export const LEAD_LONG = 113;
export const STOP_R = 111;
export const SCALE_R = 120;
export const SWEEP = 180;
export const WASHER_H = 0.8;
export const STACK_Z = DECK_H + WASHER_H;
export const LEAD_H = 1.1;
const BLADE_CLEARANCE = 0.12;
export const thicknessOf = (gap: number) => 0.45 + gap / 20;
/** The undersides of the feeler blades, then that of the lead. */
export const BLADE_Z = [STACK_Z];
for (const gap of GAPS) BLADE_Z.push(BLADE_Z[BLADE_Z.length - 1] + thicknessOf(gap) + BLADE_CLEARANCE);
export const STACK_TOP = BLADE_Z[ROWS] + LEAD_H;

export const angleOf = (merge: number) => (clamp(merge, MERGE_LEAST, MERGE_MOST) / MERGE_MOST) * SWEEP;

/** A point about the pivot. Degrees count from −y toward +x. */
export function polar(degrees: number, along: number, across = 0): Plane {
  const [sin, cos] = [Math.sin(radians(degrees)), Math.cos(radians(degrees))];
  return [PIVOT[0] + along * sin + across * cos, PIVOT[1] - along * cos + across * sin];
}

const [PAD_X, PAD_Y] = [80, 34];
// The kit's fit has one margin, so fit into a narrower box and move that to the middle.
const fitted = fitProjection(
  [...boxCorners(BASE, -BASE_H - FOOT_H, 0), ...boxCorners(DECK, 0, STACK_TOP + 6), [...BOTTLE, BOTTLE_TOP]],
  WIDTH - 2 * (PAD_X - PAD_Y),
  HEIGHT,
  { pad: PAD_Y, azimuth: AZIMUTH },
);
export const P: Projection = { ...fitted, origin: [fitted.origin[0] + PAD_X - PAD_Y, fitted.origin[1]] };
export const at = projector(P);

const camera = cameraOf(P);
export const { k: K, sinA: SIN_A, cosA: COS_A } = camera;
/** In plan: toward the viewer, and toward the light. */
export const VIEW: Plane = [COS_A, SIN_A];
export const LIGHT: Plane = [-SIN_A, COS_A];
/** How much a line of sight rises for each px toward the viewer. */
export const CLIMB = camera.sinE / camera.cosE;

/** The middle 68 % of the figure's width is the slider. */
export const mergeAtX = (x: number) => clamp((x / WIDTH - 0.16) / (0.84 - 0.16)) * MERGE_MOST;
export const roundMerge = (merge: number) => clamp(Math.round(merge), MERGE_LEAST, MERGE_MOST);
export const joinedAt = (merge: number) => GAPS.filter((gap) => gap < merge);
