/*
 * Turns two angles into an SVG drawing of a camera that looks at a subject in the middle. The
 * angles become three unit directions, each point of the model is turned by them, and its z is
 * then dropped, so there is no perspective. In the view x runs right, y up and z towards the
 * viewer. Sides that face away are left out, and among the rest whatever is drawn later covers
 * what came before, so the order of the shapes matters.
 */
import { html, type Markup } from "../../../html";

/** A small camera drawn as it is seen from the front of its subject, wherever it stands around it. */

export interface Vector {
  x: number;
  y: number;
  z: number;
}
/** The camera's own directions in the view; `forward` is where the lens points. */
interface Basis {
  right: Vector;
  up: Vector;
  forward: Vector;
}

/**
 * The model's origin falls on the middle of the 40 by 40 box.
 */
const CENTER = 20;
const RAD = Math.PI / 180;
/** What is seen so sideways is not seen. */
const EDGE = 0.04;
const HANDLE_EDGE = "#8b939d";

const cross = (a: Vector, b: Vector): Vector => ({
  x: a.y * b.z - a.z * b.y,
  y: a.z * b.x - a.x * b.z,
  z: a.x * b.y - a.y * b.x,
});

/**
 * A vector too short to have a direction becomes zero, so nothing is divided by zero into NaN.
 */
function unit({ x, y, z }: Vector): Vector {
  const length = Math.hypot(x, y, z);
  return length < 1e-6 ? { x: 0, y: 0, z: 0 } : { x: x / length, y: y / length, z: z / length };
}

/**
 * At 0, 0 forward is (0, 0, -1), away from the viewer, who then sees the camera's back. At `h` 90
 * it is (-1, 0, 0): the camera stands on the right and looks left. At `v` 90 it looks straight
 * down.
 */
export function cameraBasis(h: number, v: number): Basis {
  const [around, above] = [h * RAD, v * RAD];
  const forward = {
    x: -Math.sin(around) * Math.cos(above),
    y: -Math.sin(above),
    z: -Math.cos(around) * Math.cos(above),
  };
  // Crossing with the view's vertical keeps right level, so the camera does not roll. The product
  // shrinks to nothing as forward nears the vertical, hence the fallback below.
  const side = cross(forward, { x: 0, y: 1, z: 0 });
  // Straight above or below, every side is as good.
  const right = Math.hypot(side.x, side.y, side.z) < 1e-6 ? { x: 1, y: 0, z: 0 } : unit(side);
  // The order of the operands matters: at 0, 0 this gives (0, 1, 0), and swapped it would turn the
  // camera upside down.
  return { right, up: unit(cross(right, forward)), forward };
}

const turned = ({ right, up, forward }: Basis, { x, y, z }: Vector): Vector => ({
  x: right.x * x + up.x * y + forward.x * z,
  y: right.y * x + up.y * y + forward.y * z,
  z: right.z * x + up.z * y + forward.z * z,
});

/**
 * SVG counts y downwards, so y is subtracted where x is added.
 */
const outline = (basis: Basis, points: Vector[]): string =>
  points
    .map((point) => turned(basis, point))
    .map(({ x, y }) => `${(CENTER + x).toFixed(2)},${(CENTER - y).toFixed(2)}`)
    .join(" ");

interface Box {
  /**
   * The middle of the box; `half` reaches from there to each side, so BODY is 19 wide, 13 high and
   * 13 deep.
   */
  at: Vector;
  half: Vector;
  /** Front, back, left, right, top, bottom. */
  fills: string[];
  edge: string;
}

const BODY: Box = {
  at: { x: 0, y: 0, z: 0 },
  half: { x: 9.5, y: 6.5, z: 6.5 },
  fills: ["#3b4654", "#303946", "#2c3544", "#465261", "#5a6676", "#27313f"],
  edge: HANDLE_EDGE,
};
/**
 * Its underside, at 7.5 - 1.5 = 6, sinks into the body, whose top is at 6.5, so no gap shows
 * between them.
 */
const MOUNT: Box = {
  at: { x: -2.2, y: 7.5, z: -0.5 },
  half: { x: 3, y: 1.5, z: 2.5 },
  fills: ["#5a6676", "#2c3544", "#2c3544", "#465261", "#6b7788", "#5a6676"],
  edge: "#9ca3af",
};

/** The outward direction of each side, and its corners as signs of the half sizes. */
const SIDES: [normal: Vector, corners: [number, number, number][]][] = [
  [
    { x: 0, y: 0, z: 1 },
    [
      [-1, -1, 1],
      [1, -1, 1],
      [1, 1, 1],
      [-1, 1, 1],
    ],
  ],
  [
    { x: 0, y: 0, z: -1 },
    [
      [-1, -1, -1],
      [-1, 1, -1],
      [1, 1, -1],
      [1, -1, -1],
    ],
  ],
  [
    { x: -1, y: 0, z: 0 },
    [
      [-1, -1, -1],
      [-1, -1, 1],
      [-1, 1, 1],
      [-1, 1, -1],
    ],
  ],
  [
    { x: 1, y: 0, z: 0 },
    [
      [1, -1, -1],
      [1, 1, -1],
      [1, 1, 1],
      [1, -1, 1],
    ],
  ],
  [
    { x: 0, y: 1, z: 0 },
    [
      [-1, 1, -1],
      [-1, 1, 1],
      [1, 1, 1],
      [1, 1, -1],
    ],
  ],
  [
    { x: 0, y: -1, z: 0 },
    [
      [-1, -1, -1],
      [1, -1, -1],
      [1, -1, 1],
      [-1, -1, 1],
    ],
  ],
];

/**
 * `fills` is read by the index of the side, so its order must stay that of SIDES.
 */
function boxFaces(basis: Basis, { at, half, fills, edge }: Box) {
  return SIDES.flatMap(([normal, corners], index) => {
    // A side whose normal does not point towards the viewer is hidden or seen edge-on. The test
    // goes by the normal, not by the winding of the corners.
    if (turned(basis, normal).z <= 1e-3) return [];
    const points = corners.map(([x, y, z]) => ({
      x: at.x + x * half.x,
      y: at.y + y * half.y,
      z: at.z + z * half.z,
    }));
    const depth = points.reduce((sum, point) => sum + turned(basis, point).z, 0) / points.length;
    const markup = html`<polygon points="${outline(basis, points)}" fill="${fills[index]}" stroke="${edge}" stroke-width="0.6" stroke-linejoin="round"/>`;
    return [{ depth, markup }];
  });
}

function disc(basis: Basis, x: number, y: number, z: number, radius: number, look: Markup, steps = 28) {
  const points = Array.from({ length: steps }, (_, step) => {
    const angle = (step / steps) * 2 * Math.PI;
    return { x: x + radius * Math.cos(angle), y: y + radius * Math.sin(angle), z };
  });
  return html`<polygon points="${outline(basis, points)}" ${look}/>`;
}

const RING = html`fill="none" stroke="#9ca3af" stroke-width="0.5"`;

/** Each circle lies a little before the last, which gives the lens its depth. */
const lens = (basis: Basis): Markup[] => [
  disc(basis, 3.2, 0, 7.05, 4.4, html`fill="#d1d5db"`),
  disc(basis, 3.2, 0, 7.13, 2.9, html`fill="#4b5563"`),
  disc(basis, 3.2, 0, 7.17, 1.65, html`fill="#374151"`),
  disc(basis, 3.2, 0, 7.21, 3.55, RING),
  disc(basis, 3.2, 0, 7.25, 2.35, RING),
  disc(basis, 6.1, 2, 7.29, 0.95, html`fill="#ef4444"`, 16),
];

const rectangle = (x: number, y: number, z: number, width: number, height: number): Vector[] =>
  [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ].map(([right, up]) => ({ x: x + (right * width) / 2, y: y + (up * height) / 2, z }));

const HANDLE = [
  { x: -4.4, y: 9.1, z: -0.5 },
  { x: -3.8, y: 10.2, z: -0.5 },
  { x: -0.6, y: 10.2, z: -0.5 },
  { x: 0, y: 9.1, z: -0.5 },
];

/** Shapes for a box of 40 by 40 units; the angles are those of the camera's place, in degrees. */
export function cameraModel(h: number, v: number): Markup {
  const basis = cameraBasis(h, v);
  // Farthest first, so that nearer sides cover them. At 0, 0 the mount's back has depth 3 and the
  // body's back 6.5, so the body is drawn over the mount.
  const faces = [BODY, MOUNT].flatMap((box) => boxFaces(basis, box)).sort((a, b) => a.depth - b.depth);
  const screen = html`<polygon points="${outline(basis, rectangle(-1.5, 0, -6.55, 9.5, 6.2))}" fill="#161d28" stroke="#667284" stroke-width="0.55"/>`;
  // Screen and lens lie just outside the body's back and front and must follow the faces, or these
  // would cover them. Their tests cannot both hold, and within about 2.3 degrees of side-on
  // neither is drawn.
  const shapes = [
    ...faces.map(({ markup }) => markup),
    ...(basis.forward.z < -EDGE ? [screen] : []),
    ...(basis.forward.z > EDGE ? lens(basis) : []),
    html`<polygon points="${outline(basis, HANDLE)}" fill="none" stroke="${HANDLE_EDGE}" stroke-width="0.6"/>`,
  ];
  return html`${shapes}`;
}
