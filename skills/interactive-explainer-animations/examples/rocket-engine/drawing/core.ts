// The five pieces on the engine's axis, from the gimbal down to the nozzle.
import * as A from "../../../kit/audit";
import { circleRing, extrude, fadedSvg, knurl, pathOf, pointsAt } from "../../../kit/iso-kit";
import * as G from "../../../kit/lathe";
import { L, S } from "../../shared/pen";
import { AXIS, along, around, dir, EXIT_R, P, type Piece, place, put, TOP, upright, Z_EXIT } from "./scene";
import { boltsOn, curved, drum, slopeOf, swelling, turned } from "./solids";

/**
 * The eye is centred one ball radius above the lug's top, at 286 + 3.4 = 289.4, so the ball rests
 * on the lug. The same radius draws the ball in head.ts and decides where the actuator's rod
 * stops.
 */
export const LUG_BALL = 3.4;
const [LUG_R, LUG_TOP] = [36, 286];
/** Where the actuators' eyes sit. */
export const LUGS = [-45, 135].map((angle) => ({ angle, eye: around(angle, LUG_R, LUG_TOP + LUG_BALL) }));

const boreOf = (F: G.AxisFrame, s: number, r: number) =>
  L(G.circleOf(F, s, r, P), { tone: "mid" }) + L(G.circleOf(F, s, r - 1.4, P));

/** A bolted flange on an upright axis. What stands on it hides its bore and the far bolts. */
export const joint = (piece: Piece, F: G.AxisFrame, s0: number, s1: number, r: number) =>
  drum(piece, F, s0, s1, r, {
    name: `${piece}.joint`,
    bevel: 0.4,
    extra: boreOf(F, s1, 0.6 * r) + boltsOn(F, s1, r - 1.5, 2 * Math.round(r * 0.7)),
  });

/**
 * Radius is a function of height so that one helper serves straight and curved walls; a straight
 * one passes a constant, such as () => 31. The slope is worked out per height because a leaning
 * wall turns out of sight at a different angle than an upright one.
 */
export const ringsOn = (F: G.AxisFrame, radius: (s: number) => number, heights: number[]) =>
  heights.map((s) => G.arcOf(F, s, radius(s), P, { slope: slopeOf(radius)(s) })).join("");

export const finsOn = (F: G.AxisFrame, s0: number, s1: number, r: number, count: number) =>
  fadedSvg(G.ribsOf(F, s0, s1, r, count, P, { fade: [0.1, 0.55], seams: true }));

/** The cooling channels of a wall: lines from one height to another, which fade toward the silhouette. */
function channels(radius: (s: number) => number, s0: number, s1: number, count: number) {
  const heights = Array.from({ length: 13 }, (_, i) => s0 + ((s1 - s0) * i) / 12);
  const lines = Array.from({ length: count }, (_, i) => {
    const angle = (2 * Math.PI * i) / count;
    // A channel gets a single opacity, so the height at which it faces the viewer least decides
    // for the whole line.
    const least = Math.min(...heights.map((s) => G.facingOf(AXIS, angle, P, slopeOf(radius)(s))));
    const points = heights.map((s) => G.pointOf(AXIS, s, radius(s), angle));
    return { d: pathOf(pointsAt(points, P)), alpha: G.fadeOf(least, [0.1, 0.6]) };
  });
  return fadedSvg(lines, { tone: "lo" }) + L(ringsOn(AXIS, radius, [s0, s1]), { tone: "mid" });
}

function gimbal() {
  const arm = G.hullOf(LUGS.flatMap(({ angle }) => circleAt(angle, LUG_R, 6)).concat(circleAt(0, 0, 17)));
  drum("gimbal", AXIS, 272, 276, 16, { name: "gimbal.foot" });
  // The extrusion takes no axis frame, so Z_EXIT is added by hand. The arm ends at 276 + 5 = 281,
  // the height at which the lugs and the puck begin.
  put(
    "gimbal",
    place(0, 0, 278),
    S(extrude(arm, Z_EXIT + 276, 5, P, { bevel: 0.6 })),
    A.extruded(arm, Z_EXIT + 276, 5),
    { name: "gimbal.arm" },
  );
  for (const { eye } of LUGS)
    turned(
      "gimbal",
      upright(eye),
      [
        [281, 4.4],
        [282.5, 4.4],
        [LUG_TOP, 2.4],
      ],
      { name: "gimbal.lug" },
    );
  // The ribs run from radius 15 at 283 to 8 at 290, the same slant as the puck's profile below.
  // Change both together, or the gussets leave the surface.
  const gussets = fadedSvg(G.ribsOf(AXIS, 283, 290, 15, 20, P, { r1: 8, fade: [0.1, 0.55] }));
  turned(
    "gimbal",
    AXIS,
    [
      [281, 15],
      [283, 15],
      [290, 8],
    ],
    { name: "gimbal.puck", extra: gussets },
  );
  curved("gimbal", AXIS, 290, 302, swelling(290, 302, 6.4, 9.6), { name: "gimbal.ball" });
  turned(
    "gimbal",
    AXIS,
    [
      [302, 7],
      [305, 11],
    ],
    { name: "gimbal.socket" },
  );
  joint("gimbal", AXIS, 305, TOP, 16);
}

/**
 * Though declared after gimbal, this is set by the time it is needed, since gimbal runs only when
 * core is called.
 */
const circleAt = (angle: number, out: number, r: number) => {
  const [x, y] = along([0, 0, 0], dir(angle), out);
  return circleRing(x, y, r, 40);
};

/**
 * Heights abut from 228, the top of the preburner's upper joint, to 272, the gimbal's foot. Moving
 * one boundary means moving its neighbour too.
 */
function oxygenPump() {
  const swell = swelling(241, 261, 20, 26);
  joint("otp", AXIS, 228, 231, 24);
  const turbine = drum("otp", AXIS, 231, 241, 20, { name: "otp.turbine" });
  const volute = curved("otp", AXIS, 241, 261, swell, {
    name: "otp.volute",
    inner: ringsOn(AXIS, swell, [251]),
    extra: boltsOn(AXIS, 261, 17.8, 28),
  });
  const inlet = drum("otp", AXIS, 261, 269, 15, { name: "otp.inlet" });
  joint("otp", AXIS, 269, 272, 19);
  return { turbine, volute, inlet };
}

function oxygenPreburner() {
  joint("orpb", AXIS, 196, 199, 25);
  const barrel = drum("orpb", AXIS, 199, 225, 21, {
    name: "orpb.barrel",
    extra: finsOn(AXIS, 201, 222, 21, 44),
  });
  joint("orpb", AXIS, 225, 228, 24);
  return barrel;
}

/**
 * A hyperbola that is narrowest at 146, with radius 16, and widens smoothly both ways: about 25.2
 * at 160 and 33.8 at 123.
 */
const waist = (s: number) => 16 + 6 * (Math.hypot(1, (s - 146) / 6) - 1);

/**
 * Ring n has radius 4.4n and 8n bolts, so the spacing stays about 3.5 on each ring. The outermost,
 * at 17.6, still lies within the bore's inner circle of 20.6.
 */
const injectorFace = () =>
  boreOf(AXIS, 196, 22) + [1, 2, 3, 4].map((ring) => boltsOn(AXIS, 196, 4.4 * ring, 8 * ring, 0.6)).join("");

function chamber() {
  joint("chamber", AXIS, 120, 123, 37);
  const throat = curved("chamber", AXIS, 123, 160, waist, {
    name: "chamber.throat",
    extra: channels(waist, 124.5, 141, 48),
  });
  // Taking the radius from waist at 160 lets the barrel continue the throat without a step.
  const barrel = drum("chamber", AXIS, 160, 180, waist(160), {
    name: "chamber.barrel",
    inner: ringsOn(AXIS, () => waist(160), [162, 176]),
  });
  const injector = drum("chamber", AXIS, 180, 196, 31, {
    name: "chamber.injector",
    bevel: 0.8,
    extra:
      L(ringsOn(AXIS, () => 31, [183])) +
      L(knurl(0, 0, 31, Z_EXIT + 180, Z_EXIT + 183, 90, P, 0)) +
      boltsOn(AXIS, 196, 28.2, 40) +
      injectorFace(),
  });
  return { throat, barrel, injector };
}

/**
 * The radius falls from EXIT_R at height 0 to 36 at 120. The clamp matters because a negative
 * number raised to 1.6 is NaN, should the wall be sampled just beneath the exit.
 */
const bell = (s: number) => 36 + (EXIT_R - 36) * (1 - (Math.max(0, s) / 120) ** 1.6);
export const MANIFOLD = { from: 104, to: 120, middle: 112 };

function nozzle() {
  const hoops = L(ringsOn(AXIS, bell, [34, 36, 68, 70]), { tone: "mid" });
  curved("nozzle", AXIS, 0, MANIFOLD.from, bell, {
    name: "nozzle.bell",
    extra: channels(bell, 3, 98, 84) + hoops,
  });
  const swell = swelling(MANIFOLD.from, MANIFOLD.to, 44, 48);
  return curved("nozzle", AXIS, MANIFOLD.from, MANIFOLD.to, swell, {
    name: "nozzle.manifold",
    inner: ringsOn(AXIS, swell, [MANIFOLD.middle]),
    extra: boreOf(AXIS, MANIFOLD.to, 33) + boltsOn(AXIS, MANIFOLD.to, 35.5, 52),
  });
}

/** What is seen of the exit's edge. */
export const LIP = G.arcOf(AXIS, 0, EXIT_R, P);

/** Answers the solids that other pieces are mounted on. */
export function core() {
  // Nothing is kept from the gimbal because the actuators meet it through LUGS, not through a
  // solid.
  gimbal();
  return { otp: oxygenPump(), orpb: oxygenPreburner(), chamber: chamber(), manifold: nozzle() };
}
export type Core = ReturnType<typeof core>;
