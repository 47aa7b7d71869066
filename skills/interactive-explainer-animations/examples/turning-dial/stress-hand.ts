// The stress scene's live parts: the turntable, and on it the wrist, the palm with its rams, and five digits.
import type { AllowPair } from "../../kit/audit";
import type { Plan, Point3 } from "../../kit/iso-kit";
import type { TurnScene } from "../../kit/turn-build";
import { along, polar, UP, upright, X, Y } from "./frames";
import { digit } from "./stress-digit";

const HUES = ["red", "green", "blue"];
/**
 * The wrist's hinge lies on the axis of `wrist.barrel`, which repeats x = -30 and z = 12.5. Move
 * them together, or the barrel swings instead of turning in place.
 */
const W0: Point3 = [-30, 0, 12.5];
const PALM_TOP = 14.5;
const FINGER_Y = [-9.6, -3.2, 3.2, 9.6];
/**
 * The y of the palm's cables, grouped by the gap they run in: outside the first ram, between
 * neighbours, and outside the last.
 */
const LANES = [
  [-12.5, -11.6],
  [-7.5, -6.4, -5.3],
  [-1.1, 0, 1.1],
  [5.3, 6.4, 7.5],
  [11.6, 12.5],
];

type Place = ReturnType<typeof along>;

/** The two kinds of part that most of a group is made of. */
function partsOf(T: TurnScene, group: string) {
  // Both helpers spread `more` last, so a caller can override the tone, steps or material set
  // here. `box` takes the height of its top, not its thickness.
  return {
    box(name: string, [x, y, w, d, r]: number[], z: number, top: number, material: string, more = {}) {
      const plan: Plan = { x, y, w, d, r };
      T.prism({ name, group, plan, z, h: top - z, steps: 2, tone: "mid", material, ...more });
    },
    round(name: string, place: Place, r: number, material: string, more = {}) {
      T.round({ name, group, ...place, r, tone: "mid", material, ...more });
    },
  };
}

const HI = { tone: "hi" };

function table(T: TurnScene) {
  const { box, round } = partsOf(T, "table");
  const ribs = { s0: -3.4, s1: -0.6, count: 160, seams: true, tone: "lo" };
  round("table.platter", upright([0, 0], -4, 0), 50, "steel", { ...HI, crease: "lo", details: { ribs } });
  round("table.hub", upright([0, 0], 0, 1), 8, "chrome");
  round("table.foot", upright([-30, 0], 0, 1.2), 8, "gunmetal");
  round("table.column", upright([-30, 0], 1.2, 9.5), 4, "chrome", HI);
  for (let i = 0; i < 8; i++)
    round(`table.bolt.${i}`, upright(polar(42, 0.2 + (i * Math.PI) / 4), 0, 0.6), 1.1, "brass");
  box("table.term.a", [-11.5, -4.6, 2, 9.2, 0.4], 0, 1.3, "gunmetal", { bevel: 0.2 });
  box("table.term.b", [-21.5, -4.6, 2, 9.2, 0.4], 0, 1.3, "gunmetal", { bevel: 0.2 });
  // The cables span the terminals' facing sides, x = -11.5 to -19.5. A pitch of 1.2 against a
  // diameter of 0.84 keeps them apart.
  for (let i = 0; i < 7; i++) {
    T.tube({
      name: `table.cable.${i}`,
      group: "table",
      route: [-11.5, -19.5].map((x): Point3 => [x, -3.6 + 1.2 * i, 0.5]),
      r: 0.42,
      bundle: "table.loom",
      hue: HUES[i % 3],
      material: "rubber",
      touch: ["table.platter"],
    });
  }
}

function palm(T: TurnScene) {
  const { box, round } = partsOf(T, "wrist");
  round("wrist.barrel", along([-30, -13.2, 12.5], Y, 26.4), 2.9, "chrome", HI);
  // Pointing the axis outward by `side` lets one length serve both caps, which start at the
  // barrel's ends, y = ±13.2.
  for (const side of [-1, 1])
    round(`wrist.cap.${side}`, along([-30, 13.2 * side, 12.5], [0, side, 0], 0.8), 3.4, "gunmetal");
  const plate = { ...HI, steps: 4, bevel: 0.6, details: { seams: [12.6] } };
  box("palm.plate", [-27, -13, 36, 26, 2], 11, PALM_TOP, "gold", plate);
  // Both are as wide as the palm and nearly square, so that the outer cables land on them.
  box("palm.manifold", [-26.8, -13, 3, 26, 0.3], PALM_TOP, 17, "gunmetal", { bevel: 0.25 });
  box("palm.knuckles", [4, -13, 5.3, 26, 0.3], PALM_TOP, 18, "gunmetal", { bevel: 0.3 });
  for (let i = 0; i < 6; i++) box(`palm.valve.${i}`, [-26.4, -11 + 4 * i, 2.2, 2.4, 0.4], 17, 18.2, "brass");
  // Odd and even bolts form two columns, and every pair moves on by 5.5, giving rows from y = -11
  // to 11.
  for (let i = 0; i < 10; i++)
    round(
      `palm.bolt.${i}`,
      upright([i % 2 ? 7.6 : 5.4, -11 + 5.5 * Math.floor(i / 2)], 18, 18.4),
      0.45,
      "steel",
    );

  for (const [i, y] of FINGER_Y.entries()) {
    const ram = `palm.ram${i}`;
    // Takes both ends rather than a length, so that cap, body, gland and rod can be chained: each
    // starts at the x where the previous one stops.
    const from = (x0: number, x1: number) => along([x0, y, 16.5], X, x1 - x0);
    // The saddles' tops at 15.1 meet the underside of the body, whose axis is at 16.5 and radius
    // 1.4.
    for (const x of [-20, -12])
      box(`${ram}.saddle.${x}`, [x, y - 1.2, 2, 2.4, 0.4], PALM_TOP, 15.1, "gunmetal");
    round(`${ram}.cap`, from(-22.6, -22), 1.55, "steel");
    round(`${ram}.body`, from(-22, -8), 1.4, i % 2 ? "copper" : "gunmetal", {
      ...HI,
      details: { seams: [1.5, 12.5] },
    });
    round(`${ram}.gland`, from(-8, -6.6), 1.6, "brass");
    round(`${ram}.rod`, from(-6.6, 1), 0.6, "chrome", HI);
    box(`${ram}.clevis`, [1, y - 1, 2, 2, 0.3], 15.1, 17.9, "steel");
  }

  const crowd: AllowPair[] = [];
  // With the limit of 3.5 below, the cable at y = -6.4 is 3.2 from two rams and is paired with
  // both; the one at -7.5 is 2.1 from the first and 4.3 from the second, so it gets one.
  for (const [l, lane] of LANES.entries()) {
    for (const [j, y] of lane.entries()) {
      const name = `palm.cable.${l}.${j}`;
      // It leaves the manifold, which stands right before the wrist.
      crowd.push([name, "wrist.barrel"]);
      // The lanes are the gaps between the rams, so each cable begins beside one or two of them.
      for (const [i, ram] of FINGER_Y.entries())
        if (Math.abs(ram - y) < 3.5) crowd.push([name, `palm.ram${i}.body`]);
      // The outer lanes are spaced by 0.9, so a radius of 0.45 would make neighbours touch. At 0.4
      // the cable at 12.5 also stays within the palm's edge at 13.
      const r = Math.abs(y) > 11 ? 0.4 : 0.45;
      // Runs from the manifold's front at x = -23.8 to the back of the knuckle block at x = 4,
      // with 0.05 of air under it.
      T.tube({
        name,
        group: "wrist",
        route: [-23.8, 4].map((x): Point3 => [x, y, PALM_TOP + r + 0.05]),
        r,
        bundle: `palm.lane.${l}`,
        hue: HUES[(l + j) % 3],
        material: "rubber",
        // The outermost one brushes the thumb's turret, which stands against the palm's edge.
        touch: y === LANES[0][0] ? ["palm.plate", "thumb.turret"] : ["palm.plate"],
      });
    }
  }
  return crowd;
}

/** Answers the pairs that may crowd each other. */
export function hand(T: TurnScene) {
  // Parents are declared before the groups that hang on them, and before any part is put in them.
  // The ranges of wrist and thumb equal the swings that `follow` gives them, so change both
  // together.
  T.group("table", { turn: {} });
  T.group("wrist", { parent: "table", hinge: { point: W0, axis: Y, range: [-3, 3] } });
  T.group("thumb", { parent: "wrist", hinge: { point: [-8, -16, 0], axis: UP, range: [-10, 10] } });
  table(T);
  // The tags f0 to f3 and thumb must match DIGITS in the coupling, which builds the joints' names
  // from them. The root at x = 11.5 leaves exactly the knuckle's radius of 2.2 to the block's
  // front at 9.3.
  const crowd = [
    ...palm(T),
    ...FINGER_Y.flatMap((y, i) => digit(T, `f${i}`, [11.5, y, 16.25], X, Y, "wrist")),
  ];
  // The turret stands on the thumb's hinge axis, so it turns in place while the arm swings. The
  // arm is 2.8 wide and fits between the digit's first knuckles, whose inner faces are 3 apart.
  const { box, round } = partsOf(T, "thumb");
  round("thumb.turret", upright([-8, -16], 11, 16.5), 3, "chrome", HI);
  box("thumb.arm", [-9.4, -21.6, 2.8, 2.55, 0.3], 12.5, 15, "gunmetal");
  return [...crowd, ...digit(T, "thumb", [-8, -21.5, 13.75], [0, -1, 0], X, "thumb")];
}
