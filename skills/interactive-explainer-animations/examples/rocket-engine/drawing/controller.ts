// The controller on the chamber's left front, and its cables.
import { faceTextSvg, type Point3, segment, sideMatrix, sideSeam } from "../../../kit/iso-kit";
import { L, penFor } from "../../shared/pen";
import { type Core, MANIFOLD } from "./core";
import { type CableLook, cable } from "./lines";
import { PUMP, type Pump } from "./methane";
import { BLOCK_PORT } from "./plumbing";
import { around, dir, P, place, UP, Y, Z_EXIT } from "./scene";
import { boss, boxAt, clampAt, surfaceOf, tap } from "./solids";

const BOX = { x: -15, y: 46, w: 28, d: 12, r: 1.4 };
const [BOTTOM, LID] = [159, 186];
const FACE = BOX.y + BOX.d;
/** The plugs on the front face, and each one's lane round the throat. The leftmost runs innermost, so none cross. */
const PLUGS = [-10, -4.5, 1, 6.5];
const LANES = [39.5, 41.1, 42.7, 44.3];
const [PLUG_S, DROP_Y, UNDER] = [165, 68, 150];
const CLAMP_AT = 62;

function housing({ chamber }: Core) {
  for (const x of [-9, 1]) {
    const foot = surfaceOf(chamber.barrel, place(x, 0, 172), Y);
    boss("chamber", foot, Y, 2.2, BOX.y - foot[1], {
      host: chamber.barrel,
      tone: "mid",
      name: "chamber.standoff",
    });
  }
  const right = BOX.x + BOX.w;
  const fins = [48.5, 50.25, 52, 53.75, 55.5].map((y) =>
    segment(place(right, y, BOTTOM), place(right, y, LID - 3), P),
  );
  const screws = [BOX.x + 2.5, right - 2.5].flatMap((x) =>
    [LID - 5.5, BOTTOM + 2].map((s) => place(x, FACE, s)),
  );
  const extra = [
    L(sideSeam(BOX, Z_EXIT + LID - 3, P, 3) + fins.join("")),
    penFor(P).D(screws),
    faceTextSvg(sideMatrix([BOX.x + BOX.w / 2, FACE], Z_EXIT + 173, P, "left"), "ECU", {
      size: 5,
      anchor: "middle",
    }),
  ];
  boxAt("controller", BOX, Z_EXIT + BOTTOM, LID - BOTTOM, { extra: extra.join("") });
}

/** Out of a plug, under the box, round the lane as far as the angle `end`, and on through the points of `rest`. */
function harnessRoute(index: number, end: number, rest: Point3[]): Point3[] {
  const [x, lane] = [PLUGS[index], LANES[index]];
  const entry = (Math.acos(x / lane) * 180) / Math.PI;
  const steps = Math.max(2, Math.round((entry - 5 - end) / 10));
  const ring = Array.from({ length: steps + 1 }, (_, i) =>
    around(entry - 5 + ((end - entry + 5) * i) / steps, lane, UNDER),
  );
  return [
    place(x, FACE, PLUG_S),
    place(x, DROP_Y, PLUG_S),
    place(x, DROP_Y, UNDER),
    around(entry, lane, UNDER),
    ...ring,
    ...rest,
  ];
}

function harnessClamp({ chamber }: Core) {
  const [middle, radius] = [(LANES[0] + LANES[3]) / 2, 3.8];
  const foot = surfaceOf(chamber.throat, place(0, 0, UNDER), dir(CLAMP_AT));
  const length = middle - radius - Math.hypot(foot[0], foot[1]);
  boss("chamber", foot, dir(CLAMP_AT), 0.8, length, {
    host: chamber.throat,
    tone: "mid",
    name: "chamber.stay",
  });
  return clampAt("controller", around(CLAMP_AT, middle, UNDER), dir(CLAMP_AT + 90), radius, "harness");
}

type Ports = Record<"oxygenValve" | "fuelValve", { port: Point3; approach: Point3 }>;

/** Answers how many cables it drew. */
export function controller(core: Core, ftp: Pump, { oxygenValve, fuelValve }: Ports) {
  housing(core);
  const clamps = [harnessClamp(core)];
  const jacket = (index: number, angle: number) => {
    const probe = boss("nozzle", around(angle, LANES[index], MANIFOLD.to), UP, 1.6, 3, {
      tone: "mid",
      name: "nozzle.probe",
    });
    // The last point of the lane is left out, which leaves the bend downward its room.
    return harnessRoute(index, angle + 16, [around(angle, LANES[index], UNDER), probe]);
  };
  const igniter = tap(ftp.preburner, place(LANES[3], PUMP[1], 166), Y, 1.6);
  const [valveX, valveY] = fuelValve.port;
  const harness = {
    "jacket-in": jacket(0, 36),
    "jacket-out": jacket(1, 18),
    "fuel-valve": harnessRoute(2, 0, [place(valveX, valveY, UNDER), fuelValve.port]),
    frpb: harnessRoute(3, 0, [place(LANES[3], -22, UNDER), place(LANES[3], -36, 166), igniter]),
  };

  /** Straight up from the lid, to the height of the first point. */
  const rising = (x: number, y: number, ...rest: Point3[]): Point3[] => [
    place(x, y, LID),
    [x, y, rest[0][2]],
    ...rest,
  ];
  const direct = {
    block: rising(8, 52, place(BLOCK_PORT[0], 52, BLOCK_PORT[2] - Z_EXIT), BLOCK_PORT),
    "oxygen-valve": rising(-10, oxygenValve.port[1], oxygenValve.port),
    "otp-speed": rising(-3, 49.5, tap(core.otp.turbine, place(-3, 0, 237), Y, 1.6)),
  };

  const draw = (kind: string, routes: Record<string, Point3[]>, look: CableLook = {}) =>
    Object.entries(routes).map(([name, points]) =>
      cable("controller", points, {
        name: `controller.${kind}-${name}`,
        shells: [true, true],
        free: [false, true],
        ...look,
      }),
    ).length;
  return { N: draw("harness", harness, { bundle: "harness", clamps }) + draw("cable", direct) };
}
