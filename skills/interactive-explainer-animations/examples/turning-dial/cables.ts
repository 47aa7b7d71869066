// What leaves the connector block: three cables under their clamps, and the hose to the valve.
import { corners, type Plan, type Point3 } from "../../kit/iso-kit";
import { add3, fillet, mul3, pathLength } from "../../kit/lathe";
import type { Stretch } from "../../kit/tube";
import type { TurnScene } from "../../kit/turn-build";
import type { Ports } from "./fingers";
import { along, X } from "./frames";
import { block, ON_HAND, screws } from "./palm";
import { COVER_TOP } from "./sizes";

const PORT_X = -10.7;
/**
 * The y of each cable's lane. Clamps, terminal and cable starts are all placed from these, so
 * moving a lane moves its fixtures too.
 */
const PORTS = { red: -8.6, green: -5.4, blue: 8.6 };
const [CABLE_Z, CABLE_R, SHELL] = [30.5, 0.7, 0.7];
const BEND = 8 * CABLE_R;
const [CLAMP_X, CLAMP_T] = [-2.6, 1.8];
const TERM: Plan = { x: 7.3, y: PORTS.green - 1.2, w: 1.9, d: 2.4, r: 0.3 };
const [HOSE_Y, HOSE_Z, HOSE_R, FERRULE] = [4.6, COVER_TOP + 3.3, 0.9, 1.3];
/**
 * Centred on the hose: y runs from 2.8 to 6.4 around 4.6. The hose ends at this plan's x.
 */
const VALVE: Plan = { x: 3.4, y: HOSE_Y - 1.8, w: 3.4, d: 3.6, r: 0.6 };
/**
 * Its far side in x falls exactly on PORT_X, so shells and ferrules start at the block's face.
 */
const CONNECTOR: Plan = { x: PORT_X - 4.2, y: -10.8, w: 4.2, d: 21.6, r: 0.6 };

type Colour = keyof typeof PORTS;

function fixtures(T: TurnScene) {
  const top = HOSE_Z + 1.9;
  T.prism({
    ...block("hand.connector", CONNECTOR, top),
    bevel: 0.35,
    details: { seams: [COVER_TOP + 0.7], dots: screws(corners(CONNECTOR, 1.1), top) },
  });
  const low = CABLE_Z + 1.4;
  T.prism({
    ...block("hand.terminal", TERM, low),
    material: "brass",
    bevel: 0.2,
    details: { dots: screws([[TERM.x + TERM.w / 2, PORTS.green]], low) },
  });
  // The index becomes the clamp's name, which cable refers to by number: 0 spans red and green, 1
  // holds blue. Lanes must be listed in ascending y, since the plan runs from the first to the
  // last with 1.5 to spare on both sides; clamp 0 covers −10.1 to −3.9.
  for (const [i, lanes] of [[PORTS.red, PORTS.green], [PORTS.blue]].entries()) {
    const y = lanes[0] - 1.5;
    const plan = { x: CLAMP_X - CLAMP_T / 2, y, w: CLAMP_T, d: lanes.at(-1)! + 1.5 - y, r: 0.3 };
    const dots = screws(
      lanes.map((lane) => [CLAMP_X, lane]),
      low,
    );
    T.prism({
      ...block(`hand.clamp.${i}`, plan, low),
      tone: "mid",
      material: "steel",
      bevel: 0.2,
      details: { dots },
    });
  }
}

/** The stretch that lies under the clamp, if the route passes it. */
function underClamp(route: Point3[]): Stretch[] {
  for (let i = 1; i < route.length; i++) {
    const [a, b] = [route[i - 1][0] - CLAMP_X, route[i][0] - CLAMP_X];
    // Skips segments that stay on one side of the clamp's middle, and those almost parallel to it,
    // where the division below would blow up.
    if (a * b > 0 || Math.abs(b - a) <= 1e-9) continue;
    // Length up to the segment plus the share of it before the crossing. The straight green cable
    // runs from x −10.7 to 7.3, so a is −8.1, b is 9.9 and the share 0.45 of 18: the middle lies
    // at 8.1 and the gap runs from 7.2 to 9. Only the first crossing counts.
    const at = pathLength(route.slice(0, i)) + (pathLength(route.slice(i - 1, i + 1)) * a) / (a - b);
    return [[at - CLAMP_T / 2, at + CLAMP_T / 2]];
  }
  // A route that misses the clamp adds no gap when the result is spread into the list.
  return [];
}

/** `plugged` is the length that the port at its far end hides. */
function cable(T: TurnScene, hue: Colour, waypoints: Point3[], clamp: number, plugged = 0) {
  const name = `cable.${hue}`;
  const start: Point3 = [PORT_X, PORTS[hue], CABLE_Z];
  const shell = { name: `hand.connector.${hue}`, ...along(start, X, SHELL), owner: name };
  T.round({ ...ON_HAND, ...shell, r: 0.95, material: "brass" });
  const route = fillet([start, ...waypoints], BEND, 12);
  const total = pathLength(route);
  // Gaps are measured in length along the filleted route, not the raw waypoints, so they must be
  // worked out after the fillet. The first one is the stretch inside the brass shell.
  const gaps: Stretch[] = [[0, SHELL], ...underClamp(route)];
  if (plugged > 0) gaps.push([total - plugged, total]);
  // One chunk that lay both over the palm and against the port would close a cycle through the knuckle.
  const breaks = plugged > 0 ? [total - 2.6] : [];
  T.tube({
    ...ON_HAND,
    name,
    route,
    r: CABLE_R,
    gaps,
    breaks,
    hue,
    material: "rubber",
    touch: [`hand.clamp.${clamp}`],
  });
}

export function cables(T: TurnScene, ports: Ports) {
  fixtures(T);
  const toFinger = (hue: Colour): Point3[] => {
    const { back, direction } = ports[hue];
    // The first waypoint lies past the clamp, still in the cable's own lane. The next backs off
    // from the port against its direction, slightly raised, so the last leg comes in nearly in
    // line with the port.
    return [[-0.4, PORTS[hue], CABLE_Z], add3(add3(back, mul3(direction, -7.6)), [0, 0, 0.3]), back];
  };
  cable(T, "red", toFinger("red"), 0, 0.6);
  // Green ends at the terminal's near face with nothing plugged in, so it gets neither an end gap
  // nor a break.
  cable(T, "green", [[TERM.x, PORTS.green, CABLE_Z]], 0);
  cable(T, "blue", toFinger("blue"), 1, 0.6);
}

export function hose(T: TurnScene) {
  const top = HOSE_Z + 1.9;
  const [first, , , last] = corners(VALVE, 0.8);
  T.prism({
    ...block("hand.valve", VALVE, top),
    bevel: 0.3,
    details: { seams: [COVER_TOP + 1.2], dots: screws([first, last], top) },
  });
  // Straight from the connector's face to the valve's, 14.1 long. The ferrules point inwards from
  // both ends, hence the flipped axis for the second, and the hose's gaps of 0 to 1.3 and 12.8 to
  // 14.1 match them.
  const route = [PORT_X, VALVE.x].map((x): Point3 => [x, HOSE_Y, HOSE_Z]);
  for (const [i, end] of route.entries()) {
    T.round({
      ...ON_HAND,
      name: `hand.hose.ferrule.${i}`,
      ...along(end, mul3(X, i ? -1 : 1), FERRULE),
      r: 1.25,
      material: "brass",
      owner: "hand.hose",
      details: { seams: [0.45] },
    });
  }
  const total = pathLength(route);
  T.tube({
    ...ON_HAND,
    name: "hand.hose",
    route,
    r: HOSE_R,
    gaps: [
      [0, FERRULE],
      [total - FERRULE, total],
    ],
    rings: { pitch: 1.5, twist: 1.6, cross: true, fade: [0.1, 0.55], tone: "lo" },
    material: "steel",
  });
}
