// The way of a coin: door, mechs, chute, switch, meter and cash box.
import * as A from "../../../kit/audit";
import { groupSvg, type Plane, type Point3, sideMatrix } from "../../../kit/iso-kit";
import { add3, frameAlong } from "../../../kit/lathe";
import { L } from "../../shared/pen";
import { chuteZ, DATA, METER_START, P, SIDE } from "../layout";
import {
  BOARD,
  board,
  box,
  cable,
  D,
  live,
  onFront,
  onSide,
  parts,
  rect,
  rod,
  shape,
  turned,
  Y,
} from "./items";
import { across } from "./shell";

/**
 * The same measures go to the live script through DATA, so the drawn way and the moving coin
 * agree. The cash box is renamed because `box` is already the function that draws one.
 */
const { slot, mech, chute, wire, box: cash } = DATA;
/**
 * x runs across the front, z upwards, and y grows towards the outside: the front boards end at 156
 * and the door's face stands at 157.5.
 */
const DOOR = { x0: -52, x1: 14, z0: 72, z1: 130, face: 157.5 };
/**
 * How far along x the second mech and its fittings stand from the first.
 */
const SECOND_MECH = 24;
/**
 * The thickness of the sheet metal in the chute and the cash box.
 */
const SHEET = 0.7;

export const SWITCH_TAB: Point3 = [-52.7, 121, 68.2];

/**
 * The key slot is drawn at y + 1.4, the outer end of the rod, so the two values of 1.4 must change
 * together.
 */
function lock(name: string, x: number, y: number, z: number) {
  turned(
    name,
    frameAlong([x, y, z], Y),
    rod(0, 1.4, 2.6),
    { tone: "hi" },
    {
      bevel: 0.5,
      extra: shape("ac-slot", onFront(y + 1.4, rect(x - 0.3, z - 1.3, x + 0.3, z + 1.3))),
    },
  );
}

function door() {
  const { x0, x1, z0, z1, face } = DOOR;
  // The strip of the front beside the door came off with the side, or it would hide the mechs.
  across("front.lower", rect(152, 4, 156, z0), [
    [154, 20],
    [154, 60],
  ]);
  across("front.upper", rect(152, z1, 156, 168), [[154, 149]]);
  // Fills the height of the door, between the lower and upper boards, from the door's edge to the
  // cabinet's side. With them it leaves the opening that the door plate covers.
  board("front.stile", rect(152, z0, 156, z1), x1, SIDE);

  // `low` and `high` are the edges of the opening, and the plate reaches 2 beyond each: 72 to 130
  // gives a plate from 70 to 132, and the vault's 16 to 58 one from 14 to 60. The two plates thus
  // stay 10 apart.
  const plate = (name: string, low: number, high: number) =>
    box(
      name,
      [x0 - 1, 156, low - 2],
      [x1 + 2, face, high + 2],
      {},
      {
        extra:
          L(onFront(face, rect(x0 + 1.5, low + 1, x1 - 1, high - 1))) +
          D(rect(x0 + 4, low + 4, x1 - 3.5, high - 4).map(([x, z]) => [x, face, z])),
      },
    );
  plate("door", z0, z1);
  lock("door.lock", 4, face, 101);
  plate("door.vault", 16, 58);
  lock("door.vault.lock", 4, face, 37);

  // Both passes draw the same parts under the same names, 24 apart. Every x in here has to come
  // from `by`, directly or through x and side, or the second set would land on the first.
  for (const by of [0, SECOND_MECH]) {
    const x = slot.x + by;
    box(
      "door.entry",
      [x - 4.5, face, 98],
      [x + 4.5, slot.y, 120],
      { tone: "hi" },
      {
        extra: shape("ac-slot", onFront(slot.y, rect(x - 0.5, slot.z - 3, x + 0.5, slot.z + 3))),
      },
    );
    // Rests on the outer face of the entry block, at slot.y, so it moves along when the entry is
    // made deeper.
    box("door.reject", [x - 3, slot.y, 110], [x + 3, slot.y + 1.2, 118], {}, { hook: { class: "ac-lamp" } });
    box(
      "door.return",
      [x - 4.5, face, 80],
      [x + 4.5, 159, 90],
      {},
      { extra: shape("ac-slot", onFront(159, rect(x - 3, 81.5, x + 3, 88))) },
    );

    // The face with the lower x is the near one, so the works of the mech are drawn on it.
    const side = mech.x0 + by;
    const works =
      L(
        onSide(side, [
          [142.5, 104],
          [148.5, 104],
          [148.5, 97],
          [142.5, 94],
        ]) + onSide(side, rect(143.5, 86.5, 147.5, 91)),
      ) +
      D(
        [
          [side, 145.5, 100],
          [side, 142.2, 85.4],
          [side, 148.8, 85.4],
        ],
        { tone: "hi" },
      );
    box("mech", [side, mech.y0, mech.z0], [mech.x1 + by, mech.y1, mech.z1], { tone: "hi" }, { extra: works });
    box("mech.bracket", [x - 4, mech.y1, 88], [x + 4, 156, 108]);
    // Joins the mech to the chute. Its lower edge ends at chuteZ(mech.y0), so it still meets the
    // chute when the slope in the layout changes.
    board(
      "mech.throat",
      [
        [mech.y0, mech.z0],
        [chute.y0, mech.z0],
        [chute.y0, chute.z0],
        [mech.y0, chuteZ(mech.y0)],
      ],
      x - 2,
      x + 2,
    );
  }
}

/** A profile that follows the chute between two heights above its surface. */
const slope = (low: number, high: number, from = chute.y0): Plane[] => [
  [from, chuteZ(from) + low],
  [from, chuteZ(from) + high],
  [chute.y1, chuteZ(chute.y1) + high],
  [chute.y1, chuteZ(chute.y1) + low],
];

function run() {
  // The sheet lies below the surface, from -SHEET to 0, so chuteZ itself is the height on which a
  // coin rolls.
  board("chute", slope(-SHEET, 0), chute.x0, chute.x1);
  // The near rail and the box's near wall are low: the camera looks in at only 24°.
  board("chute.rail", slope(0, 0.6), chute.x0, chute.x0 + 0.6);
  board("chute.rail", slope(0, 4, mech.y0), chute.x1 - 0.6, chute.x1);
  // The floor is seen almost edge-on, so it is this guide between the lanes that shows the chute.
  board("chute.guide", slope(0, 6, mech.y0), slot.x + 5, slot.x + 5.6, { tone: "hi" });
  // A lane is a prism only 0.4 thick around slot.x. It has no shift by SECOND_MECH, so the live
  // coin has its way under the first slot alone.
  const lane = (profile: Plane[]) => [A.prism(BOARD, profile, slot.x - 0.2, slot.x + 0.2)];
  // The top of the lane is 2.3 radii above the chute. A coin standing on the surface reaches 2
  // radii, so it passes with 0.3 to spare.
  live("coin-chute", lane(slope(2, 2.3 * parts.COIN_R, mech.y0)));
  // The profile drops from a height of 61 to 10 while y goes from 103 down to 64: the coin leaves
  // the chute and falls inwards, to the cash box.
  live(
    "coin-fall",
    lane([
      [103, 61],
      [103, 54],
      [72, 10],
      [64, 10],
      [64, 14],
    ]),
  );

  // The wire starts on the switch's face at x and runs its length along x, in over the chute. The
  // switch body lies on the other side of that face, from x - 4 to x.
  const [x, y] = wire.from;
  box(
    "switch",
    [x - 4, y - 3, 66],
    [x, y + 3, 70.2],
    { tone: "hi" },
    {
      extra: D([
        [x - 4, y - 1.8, 68],
        [x - 4, y + 1.8, 68],
      ]),
    },
  );
  // Fills the gap between the switch and the near edge of the chute, so both ends follow when the
  // layout moves either one.
  box("switch.bracket", [x, y - 2, 66], [chute.x0, y + 2, 68.4], { tone: "lo" });
  live("wire", [A.tube([wire.from, add3(wire.from, [wire.length, 0, 0])], 0.2)]);

  const wall = (from: Point3, to: Point3, extra = "") =>
    box("cash.wall", from, to, {}, { r: 0.1, steps: 1, extra });
  const { x0, x1, y0, y1, z0, z1 } = cash;
  // The top of the floor sheet. The walls and the pile stand on it, so no part reaches into the
  // floor.
  const floor = z0 + SHEET;
  box("cash.floor", [x0, y0, z0], [x1, y1, floor], {}, { r: 0.1, steps: 1 });
  // This wall and the next run the full width in x, and the other two fit between them, from y0 +
  // SHEET to y1 - SHEET. That way no two walls share a corner.
  wall([x0, y0, floor], [x1, y0 + SHEET, z1], L(onFront(y0 + SHEET, rect(-43, 24, -31, 27))));
  wall([x0, y1 - SHEET, floor], [x1, y1, z1], L(onFront(y1, rect(-43, 24, -31, 27))));
  wall([x1 - SHEET, y0 + SHEET, floor], [x1, y1 - SHEET, z1]);
  wall([x0, y0 + SHEET, floor], [x0 + SHEET, y1 - SHEET, 11]);
  // A slab of 16 by 13 and 0.7 high is set aside on the floor of the box, centred below the coin's
  // lane.
  live("pile", [A.box([slot.x - 8, y0 + 1, floor], [slot.x + 8, y0 + 14, floor + 0.7])]);
}

function meter() {
  // The near face of the meter. The box, its window and its digits all use it, so they move
  // together.
  const side = -58;
  // Padded to six places: 42 would read 000042. The text is anchored at its middle and placed at y
  // = 138, halfway between the window's edges at 126.5 and 149.5.
  const digits = `<text class="ac-digits" data-part="meter" font-size="5.4" text-anchor="middle">${String(METER_START).padStart(6, "0")}</text>`;
  // The kit's "right" face looks toward +x. This one is its back, so the text is turned to read along +y.
  const transform = `${sideMatrix([side, 138], 43.1, P, "right")} scale(-1 1)`;
  box(
    "meter",
    [side, 124, 39],
    [-46, 152, 51],
    { tone: "hi" },
    {
      extra:
        shape("ac-window", onSide(side, rect(126.5, 41.5, 149.5, 48.5))) + groupSvg(digits, { transform }),
    },
  );
  // Runs from a height of 66, the underside of the switch, down to 51, the top of the meter, with
  // a bend from y = 124 to 132 on the way.
  cable(
    "wire.meter",
    [
      [-52.7, 124, 66],
      [-52.7, 124, 60],
      [-52.7, 132, 57],
      [-52.7, 132, 51],
    ],
    0.45,
    { maxLength: 5, shells: [true, true] },
  );
}

/**
 * Called for what it adds to the shared parts. It returns nothing, and which part hides which is
 * settled only after all assemblies have run.
 */
export function coinDoor() {
  door();
  run();
  meter();
}
