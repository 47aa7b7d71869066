// The small lines across the front. Their ports all face +x or +y, so that they come off as one piece.
import type { AuditShape } from "../../../kit/audit";
import { insetPlan, type Point3, planOutline } from "../../../kit/iso-kit";
import { frameAlong } from "../../../kit/lathe";
import { L } from "../../shared/pen";
import type { Core } from "./core";
import { cable, type PipeLook, pipe } from "./lines";
import { PUMP, type Pump } from "./methane";
import { along, around, dir, P, place, X, Y, Z_EXIT } from "./scene";
import { boss, boxAt, FAINT, surfaceOf, tap, turned } from "./solids";

const BLOCK = { x: 36, y: 0, w: 10, d: 20, r: 1 };
const [BLOCK_FROM, BLOCK_TO] = [216, 225];
/**
 * The middle of the block, which spans 36 to 46 in x.
 */
const SENSE_X = 41;
/**
 * On the block's +y face, half way between 216 and 225.
 */
export const BLOCK_PORT = place(SENSE_X, BLOCK.y + BLOCK.d, 220.5);

type Line = [name: string, points: Point3[], r: number, look?: PipeLook];

function senseLines({ otp, orpb, chamber }: Core): Line[] {
  const standoff = surfaceOf(orpb, place(0, 6, 220), X);
  // The boss is as long as the gap between the preburner's wall and the block's near face, so it
  // still reaches if either moves.
  boss("orpb", standoff, X, 2.6, BLOCK.x - standoff[0], { host: orpb, tone: "mid", name: "orpb.standoff" });
  const extra = L(planOutline(insetPlan(BLOCK, 1.4), Z_EXIT + BLOCK_TO, P), FAINT);
  boxAt("plumbing", BLOCK, Z_EXIT + BLOCK_FROM, BLOCK_TO - BLOCK_FROM, { name: "plumbing.block", extra });
  const sources: [AuditShape, number][] = [
    [otp.inlet, 265],
    [otp.volute, 255],
    [otp.volute, 250.5],
    [otp.volute, 246],
    [otp.turbine, 236],
    [orpb, 205],
    [chamber.injector, 190],
  ];
  return sources.map(([host, s], i) => {
    const y = 3.2 + 2.3 * i;
    // A line comes from above or below to the nearer face: a source at 236 ends on the top, 225,
    // and one at 205 on the bottom, 216.
    const end = place(SENSE_X, y, s > BLOCK_TO ? BLOCK_TO : BLOCK_FROM);
    return [
      "sense",
      [tap(host, place(0, y, s), X, 1.1), place(SENSE_X, y, s), end],
      0.55,
      { bundle: "sense", free: [true, false], tone: "mid" },
    ];
  });
}

function feedLines({ otp, orpb, chamber }: Core, ftp: Pump): Line[] {
  /** From the engine's core out along x, and along y into the methane side. */
  const across = (
    name: string,
    r: number,
    [host, y, from]: [AuditShape, number, number],
    [target, x, to]: [AuditShape, number, number],
  ): Line => {
    // With equal heights the two corners would be the same point, so only one is kept. That is the
    // case for fuel-to-orpb, with both ends at 214, and for purge-inlets, at 265.
    const corners = from === to ? [place(x, y, from)] : [place(x, y, from), place(x, y, to)];
    // The far port is long, so that the coupling rises past the pump's diffuser.
    const points = [
      tap(host, place(0, y, from), X, 1.7 * r),
      ...corners,
      tap(target, place(x, PUMP[1], to), Y, 1.7 * r, 6.5),
    ];
    return [name, points, r, { coupling: true }];
  };
  /** Out of one solid and back into another on the same axis. */
  const jumper = (
    name: string,
    [x, y]: number[],
    outward: Point3,
    out: number,
    ...ends: [AuditShape, number][]
  ): Line => {
    // Exactly two ends are expected. Both are tapped in the same direction, so the line goes out,
    // along the axis and back in.
    const [from, to] = ends.map(([host, s]) => tap(host, place(x, y, s), outward, 1.3));
    return [name, [from, ...ends.map(([, s]) => along(place(x, y, s), outward, out)), to], 0.75];
  };
  return [
    across("lox-to-frpb", 1.3, [otp.volute, -15, 247], [ftp.preburner, 52, 177]),
    across("fuel-to-orpb", 1, [orpb, -12, 214], [ftp.bearing, 46, 214]),
    across("purge-inlets", 0.75, [otp.inlet, -7, 265], [ftp.inlet, 49, 265]),
    jumper("purge-ftp-seal", PUMP, X, 21, [ftp.inlet, 264], [ftp.inlet, 251]),
    jumper("feed-ftp-bearing", PUMP, X, 24, [ftp.volute, 239.5], [ftp.bearing, 216]),
    jumper("igniter-frpb", PUMP, X, 24, [ftp.turbine, 198], [ftp.preburner, 172]),
    jumper("purge-otp-seal", [7, 0], Y, 35, [otp.inlet, 265], [otp.volute, 250]),
    jumper("igniter-orpb", [10, 0], Y, 31, [otp.turbine, 236], [orpb, 217]),
    jumper("purge-injector", [12, 0], Y, 40, [orpb, 206], [chamber.injector, 190]),
  ];
}

/** A transducer at one angle of the chamber, and the socket that its pigtail swings round to. */
const TRANSDUCERS = [
  { angle: 14, s: 174, target: { angle: -14, s: 164 } },
  { angle: 40, s: 174, target: { angle: 70, s: 164 } },
];

function transducers(host: AuditShape) {
  // The chamber's motion is passed to the transducer, socket and cable alike, so that they stay on
  // the wall when it moves.
  const ride = "chamber";
  const onWall = (angle: number, s: number) => surfaceOf(host, place(0, 0, s), dir(angle));
  for (const { angle, s, target } of TRANSDUCERS) {
    const [axis, outward] = [dir(angle), dir(target.angle)];
    const face = tap(host, place(0, 0, s), axis, 2.3, 1);
    turned(
      "plumbing",
      frameAlong(face, axis),
      [
        [0, 1.9],
        [1.2, 2.2],
        [5.2, 2.2],
        [6, 1.5],
      ],
      { name: "plumbing.transducer", steps: 20, bias: 0.3, ride },
    );
    const socket = boss("plumbing", onWall(target.angle, target.s), outward, 1.2, 2, {
      name: "plumbing.socket",
      host,
      ride,
    });
    const [leaving, arriving] = [along(face, axis, 9), along(socket, outward, 3)];
    // The swing goes 2 further out than the farther of the two end points, which keeps the pigtail
    // clear of both on its way round.
    const radius = Math.max(...[leaving, arriving].map(([x, y]) => Math.hypot(x, y))) + 2;
    // Both points are at the socket's angle: the cable first goes round at the transducer's
    // height, then drops, from 174 to 164, before it turns in.
    const swing = [s, target.s].map((height) => around(target.angle, radius, height));
    // The cable starts 6 out from the face, where the transducer's profile ends, and goes 3
    // further along the same axis before it bends.
    const points = [along(face, axis, 6), leaving, ...swing, arriving, socket];
    cable("plumbing", points, { name: "plumbing.pigtail", r: 0.5, bend: 1.6, shells: [true, false], ride });
  }
}

/** Answers how many lines of each kind it drew. */
export function plumbing(core: Core, ftp: Pump) {
  // Both lists are complete before a pipe is drawn. Building them already places the block, its
  // standoff and the ports.
  const [sense, feed] = [senseLines(core), feedLines(core, ftp)];
  for (const [name, points, r, look] of [...sense, ...feed]) {
    // A line's own look comes last and can override the defaults. Sense lines thereby set free to
    // [true, false], while feed lines keep it true at both ends.
    pipe("plumbing", points, r, { name: `plumbing.${name}`, free: [true, true], ...look });
  }
  transducers(core.chamber.barrel);
  // The counts come from the lists themselves, now 7 and 9, so they stay right when a line is
  // added.
  return { N: sense.length, M: feed.length };
}
