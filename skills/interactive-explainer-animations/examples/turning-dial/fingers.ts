// Three fingers of three links each. The last link is pitched until its tip rests on the dial's face.
import type { Point3 } from "../../kit/iso-kit";
import { add3, cross3, lerp3, mul3, unit3 } from "../../kit/lathe";
import type { TurnPart, TurnScene } from "../../kit/turn-build";
import { radians } from "../shared/numbers";
import { JOINTS } from "./coupling";
import { along, rectangle, UP } from "./frames";
import { CAPSULE, ON_HAND } from "./palm";
import { FACE_Z, FZ, PALM } from "./sizes";

interface Finger {
  id: number;
  y: number;
  /** The splay, in degrees. */
  psi: number;
  /**
   * Gives the finger its own hinge groups; without it all three links ride rigidly on the dial.
   */
  flex?: boolean;
  guide?: boolean;
  /** The colour of the cable that plugs into its port. */
  cable?: string;
}

const FINGERS: Finger[] = [
  { id: 1, y: -8.6, psi: -13, cable: "red" },
  { id: 2, y: 0, psi: 0, flex: true, guide: true },
  { id: 3, y: 8.6, psi: 13, cable: "blue" },
];
const LENGTHS = [6, 4.4, 3.4];
/**
 * Distances along each link from its start; the last link has one seam, near the joint.
 */
const SEAMS = [[1.2, LENGTHS[0] - 1.2], [1, LENGTHS[1] - 1], [0.9]];
const DISC_RADII = [3.7, 3.5, 3.3];
const [RL, DISC_T, GAP, PITCH, JUNCTION_H] = [2.6, 1, 0.6, 0.3, 3.2];

/**
 * The largest circle comes first, as later SVG elements paint over earlier ones.
 */
const LED_SVG = `<g class="td-led">${Object.entries({ halo: 1.15, body: 0.62, core: 0.26 })
  .map(([name, r]) => `<circle class="td-led-${name}" r="${r}"/>`)
  .join("")}</g>`;

/**
 * The ends are the centres of the capsule's domes, so the solid reaches RL beyond each of them.
 */
interface Link {
  from: Point3;
  to: Point3;
  direction: Point3;
  /** What it turns about. */
  joint: Point3;
}

const moved = (point: Point3, direction: Point3, by: number) => add3(point, mul3(direction, by));

/**
 * The ends of neighbouring links lie 2 * RL + GAP apart (5.8), which is room for both domes and a
 * 0.6 gap. The step goes along the bisector of the two directions, and the joint sits halfway
 * across it.
 */
function linkAfter(before: Link, direction: Point3, length: number): Link {
  const from = moved(before.to, unit3(add3(before.direction, direction)), 2 * RL + GAP);
  return { from, to: moved(from, direction, length), direction, joint: lerp3(before.to, from, 0.5) };
}

/**
 * Lays out the finger at rest, with lift 0. The first link is level, the second is pitched by
 * PITCH, and the third gets the pitch that brings its dome down to the dial's face.
 */
function skeletonOf(finger: Finger) {
  const psi = radians(finger.psi);
  // A unit vector pitched down by `a` radians and splayed by psi in plan.
  const pitched = (a: number): Point3 => [
    Math.cos(a) * Math.cos(psi),
    Math.cos(a) * Math.sin(psi),
    -Math.sin(a),
  ];
  const direction = pitched(0);
  // Far enough forward for a splayed finger's discs to clear the palm.
  const forward = DISC_RADII[0] + Math.abs(Math.tan(psi)) * (RL + DISC_T);
  const from = moved([PALM.x + PALM.w, finger.y, FZ], direction, forward);
  const first: Link = { from, to: moved(from, direction, LENGTHS[0]), direction, joint: from };
  const second = linkAfter(first, pitched(PITCH), LENGTHS[1]);
  const third = (pitch: number) => linkAfter(second, pitched(pitch), LENGTHS[2]);
  // Bisection between level and 70 degrees, relying on the tip sinking as the pitch grows. While
  // the dome's underside is still above the face, the answer must be steeper. If the face were out
  // of reach, `high` would stay at 70 degrees.
  let [low, high] = [0, radians(70)];
  for (let round = 0; round < 60; round++) {
    const middle = (low + high) / 2;
    if (third(middle).to[2] - RL > FACE_Z) low = middle;
    else high = middle;
  }
  // `high` is the bound that has reached the face, so the tip does not hover. The axis w is level
  // and square to every link, because all three share one psi; one axis therefore serves all the
  // joints.
  return { links: [first, second, third(high)], w: [-Math.sin(psi), Math.cos(psi), 0] as Point3 };
}

/**
 * Adds a disc on either side of the joint, each starting RL from the centre line, where the
 * capsule's flank is.
 */
function knuckle(T: TurnScene, name: string, group: string, joint: Point3, w: Point3, r: number) {
  for (const side of [-1, 1]) {
    const normal = mul3(w, side);
    // In the part's own frame, where the first coordinate runs along its axis, so this is the
    // centre of the outer face.
    const at: Point3 = [DISC_T, 0, 0];
    T.round({
      ...ON_HAND,
      group,
      name: `${name}${side < 0 ? "-" : "+"}`,
      ...along(moved(joint, normal, RL), normal, DISC_T),
      r,
      tone: "mid",
      material: "chrome",
      details: { dots: [{ at, normal, size: 0.42 }], rings: [{ at, normal, r: 0.85 }] },
    });
  }
}

/**
 * Stands a block on top of the link, centred on its length, with the cable's port in the rear
 * face.
 */
function junction(T: TurnScene, name: string, cable: string, { from, to, direction }: Link, w: Point3) {
  const middle = lerp3(from, to, 0.5);
  T.prism({
    ...ON_HAND,
    name: `${name}.junction`,
    F: { o: middle, a: UP, u: direction, v: w },
    polygon: rectangle(-2.1, 2.1, -1.7, 1.7),
    s0: RL,
    s1: RL + JUNCTION_H,
    tone: "mid",
    bevel: 0.3,
    material: "gunmetal",
    details: { seams: [RL + 1] },
  });
  // The block's rear face, 2.1 behind the middle and 62 percent up its height: 2.6 + 0.62 * 3.2 =
  // 4.584 above the link's centre line.
  const back = moved(moved(middle, direction, -2.1), UP, RL + 0.62 * JUNCTION_H);
  const place = along(back, mul3(direction, -1), 0.6);
  T.round({
    ...ON_HAND,
    name: `${name}.port`,
    ...place,
    r: 0.95,
    material: "brass",
    owner: `cable.${cable}`,
  });
  return { back, direction };
}

/**
 * The profile starts at RL in the direction of v, which points up from the link's back, so the
 * guide sits on the capsule and tilts with it. It leaves 1.1 free at both ends of the second link.
 */
function guide(T: TurnScene, name: string, group: string, { from, direction }: Link, w: Point3) {
  T.prism({
    ...ON_HAND,
    group,
    name: `${name}.guide`,
    F: { o: from, a: direction, u: w, v: unit3(cross3(direction, w)) },
    polygon: [
      [-1.5, RL],
      [1.5, RL],
      [1.15, RL + 0.9],
      [-1.15, RL + 0.9],
    ],
    s0: 1.1,
    s1: LENGTHS[1] - 1.1,
    tone: "mid",
    bevel: 0.25,
    material: "gunmetal",
  });
}

/**
 * Each group is the child of the one before, so a bend at the first joint carries the rest of the
 * finger. The order of JOINTS must match that of the links, and the group names must match the
 * keys that `follow` sets.
 */
function hinges(T: TurnScene, id: number, links: Link[], axis: Point3) {
  let parent = "dial";
  return Object.entries(JOINTS).map(([joint, bend], i) => {
    parent = T.group(`f${id}.${joint}`, {
      parent,
      hinge: { point: links[i].joint, axis, range: [bend, 0] },
    }).name;
    return parent;
  });
}

function lamp(T: TurnScene, part: TurnPart, group: string, { to, direction: normal }: Link) {
  // The outermost point of the last link's dome, one radius past its end.
  const at = moved(to, normal, RL);
  T.billboard({ part, at, normal, svg: LED_SVG, fade: [0.02, 0.3] });
  return { at, normal, part: part.name, group };
}

export type Ports = Record<string, ReturnType<typeof junction>>;

/** Answers the ports by their cables' colours, and what the page needs of the fingers that flex. */
export function fingers(T: TurnScene) {
  const ports: Ports = {};
  const flexing = FINGERS.flatMap((finger) => {
    const name = `hand.f${finger.id}`;
    const { links, w } = skeletonOf(finger);
    // Link i belongs to group i; a stiff finger's links all belong to the dial.
    const groups = finger.flex ? hinges(T, finger.id, links, w) : links.map(() => "dial");
    const parts = links.map(({ from, direction }, i) =>
      T.round({
        ...ON_HAND,
        ...CAPSULE,
        group: groups[i],
        name: `${name}.p${i + 1}`,
        ...along(from, direction, LENGTHS[i]),
        r: RL,
        ends: ["dome", "dome"],
        details: { seams: SEAMS[i] },
      }),
    );
    // The discs at joint i move with the link before it, and those at the first joint with the
    // dial.
    for (const [i, { joint }] of links.entries())
      knuckle(T, `${name}.k${i}`, groups[i - 1] ?? "dial", joint, w, DISC_RADII[i]);
    if (finger.cable) ports[finger.cable] = junction(T, name, finger.cable, links[0], w);
    if (finger.guide) guide(T, name, groups[1], links[1], w);
    if (!finger.flex) return [];
    const { to: tip, joint, direction } = links[2];
    return { led: lamp(T, parts[2], groups[2], links[2]), link: { tip, joint, groups, direction, axis: w } };
  });
  // At least one finger must flex, since the LED is taken from the first that does.
  return { ports, led: flexing[0].led, links: flexing.map(({ link }) => link) };
}
