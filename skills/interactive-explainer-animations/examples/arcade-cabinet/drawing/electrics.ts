// The game board, the power supply, and the cables between everything.
import { type Point3, planOutline, sideSeam } from "../../../kit/iso-kit";
import { circleOf, frameAlong } from "../../../kit/lathe";
import { L } from "../../shared/pen";
import { P, SIDE } from "../layout";
import { SWITCH_TAB } from "./coin-door";
import { PANEL_PLUG } from "./control-panel";
import { box, cable, D, led, onFront, onSide, rect, rod, turned, Y, Z } from "./items";
import { behindNeck } from "./picture-tube";

/**
 * `face` is the y of the front side, where chips and plugs stand. The board itself fills y 6 to 7,
 * x -48 to 32 and z 96 to 178.
 */
const PCB = { x: -48, z: 96, w: 80, h: 82, face: 7 };
/** Cables meet the board's plugs at this y. */
const PLUG_Y = 9.5;
/**
 * Axis for parts fixed to the wall at SIDE: their stations grow toward smaller x, into the
 * cabinet.
 */
const OUT_OF_WALL: Point3 = [-1, 0, 0];
const count = (n: number) => Array.from({ length: n }, (_, i) => i);

/** `along` and `up` are measured from the board's lower left corner. */
function chip(name: string, along: number, up: number, len: number, wid: number, tall = 1.2) {
  const [x, z, { face }] = [PCB.x + along, PCB.z + up, PCB];
  // Two rows of pins, a quarter unit outside the long edges. Rounding up still keeps the last pin
  // at least 0.3 inside the end: a length of 22 gives 17 pins per row, the last at 0.6 + 1.27 * 16
  // = 20.92.
  const pins = count(Math.ceil((len - 0.9) / 1.27)).flatMap((i): Point3[] => [
    [x + 0.6 + 1.27 * i, face, z - 0.25],
    [x + 0.6 + 1.27 * i, face, z + wid + 0.25],
  ]);
  const extra =
    D(pins, { size: 0.22, tone: "lo" }) +
    D([[x + 0.8, face + tall, z + wid / 2]], { size: 0.35, tone: "lo" });
  box(name, [x, face, z], [x + len, face + tall, z + wid], { tone: "hi" }, { r: 0.15, steps: 1, extra });
}

function gameBoard() {
  const { x, z, w, h, face } = PCB;
  // The corners serve twice, as screw dots on the face and as standoffs behind it. A standoff runs
  // from y 4, the front of the back board, to y 6, the rear of this one.
  const holes = rect(x + 2.5, z + 2.5, x + w - 2.5, z + h - 2.5);
  for (const [u, v] of holes)
    turned("pcb.standoff", frameAlong([u, 4, v], Y), rod(0, 2, 1.2), { tone: "lo" });
  const extra =
    D(
      holes.map(([u, v]) => [u, face, v]),
      { size: 0.7 },
    ) + led("board", [x + 68, face, z + 6]);
  box("pcb", [x, 6, z], [x + w, face, z + h], {}, { extra });

  chip("chip.cpu", 8, 44, 22, 6, 1.4);
  for (const i of count(3)) chip("chip.rom", 36 + 12.5 * i, 44, 10, 6);
  // The top row stops at five: a sixth would end at 72 along the board, close to the plug that
  // begins at 74.
  for (const up of [13, 22, 33])
    for (const i of count(up === 33 ? 5 : 6)) chip("chip.logic", 7 + 11.4 * i, up, 8, 3);
  for (const up of [58, 67]) for (const i of count(4)) chip("chip.ram", 26 + 12 * i, up, 9, 3.4);

  // Plugs stand on the face and reach y 12, so PLUG_Y is their middle. Their centres match cable
  // ends in `cables`: the first spans x -42 to -34 and the coin wire arrives at x -38. Move a plug
  // and its cable end together.
  const plug = (x0: number, z0: number, x1: number, z1: number) =>
    box("pcb.plug", [x0, face, z0], [x1, 12, z1]);
  plug(-42, 98, -34, 102);
  plug(-13, 98, -3, 102);
  plug(-21, 172, -11, 176);
  plug(-42, 156, -33, 168);
  plug(26, 125, 30, 133);
}

function powerSupply() {
  // A plate 1.5 thick that ends flush with the wall at SIDE, with a screw dot 2 in from each
  // corner of its inner face. Parts mounted on a plate therefore start at x 58.5.
  const wallPlate = (name: string, y0: number, z0: number, y1: number, z1: number) =>
    box(
      name,
      [58.5, y0, z0],
      [SIDE, y1, z1],
      {},
      { extra: D(rect(y0 + 2, z0 + 2, y1 - 2, z1 - 2).map(([y, z]) => [58.5, y, z])) },
    );
  wallPlate("pw.plate", 14, 28, 58, 70);
  box(
    "pw.strip",
    [55.5, 18, 34],
    [58.5, 54, 39],
    {},
    {
      extra: D(
        count(6).map((i) => [55.5, 21 + 4.2 * i, 36.5]),
        { size: 0.8 },
      ),
    },
  );
  // The label keeps to y 27 and beyond because the mains cable enters this same face at y 22.5, z
  // 45.5.
  box("pw.filter", [53, 18, 42], [58.5, 34, 49], {}, { extra: L(onSide(53, rect(27, 43.5, 32.5, 47.5))) });
  box(
    "relay",
    [51.5, 18, 52],
    [58.5, 30, 64],
    { tone: "hi" },
    { extra: L(onSide(51.5, rect(20, 54, 28, 59))) + led("relay", [51.5, 27, 61.6]) },
  );
  for (const z of [52, 59]) {
    box("fuse.holder", [56.5, 36, z], [58.5, 50, z + 3]);
    turned("fuse.cap", frameAlong([56.5, 43, z + 1.5], OUT_OF_WALL), rod(0, 2, 1.4), { tone: "hi" });
  }

  box("pw.inlet", [38, 4, 30], [46, 5.2, 38]);

  wallPlate("service.plate", 16, 98, 52, 120);
  box("service.toggle", [55.5, 20, 108], [58.5, 26, 114], { tone: "hi" });
  turned(
    "service.bat",
    frameAlong([55.5, 23, 111], OUT_OF_WALL),
    [
      [0, 0.5],
      [4, 0.9],
    ],
    { tone: "hi" },
  );
  const volume = frameAlong([58.5, 40, 109], OUT_OF_WALL);
  turned("service.volume", volume, rod(0, 3, 3.6), {}, { extra: L(circleOf(volume, 3, 2.4, P, 24)) });

  // Repeats the footprint and corner radius of the transformer box below, so that the seams at
  // heights 10, 12, 14 and 16 lie on its sides. Change the two together.
  const core = { x: 14, y: 26, w: 22, d: 24, r: 0.4 };
  const laminations = count(4).map((i) => sideSeam(core, 10 + 2 * i, P, 2));
  box("pw.transformer", [14, 26, 8], [36, 50, 18], {}, { extra: L(laminations.join(""), { tone: "faint" }) });
  box("pw.winding", [18, 30, 18], [32, 46, 21], {}, { r: 3, steps: 5, bevel: 0.8 });
  const slots = count(7).map((i) => onSide(-46, rect(17 + 3.6 * i, 12, 18.4 + 3.6 * i, 19)));
  const lid = planOutline({ x: -43, y: 17, w: 18, d: 24, r: 1 }, 22, P);
  box(
    "pw.supply",
    [-46, 14, 8],
    [-6, 44, 22],
    {},
    {
      bevel: 0.6,
      extra: L(slots.join("") + lid + onFront(44, rect(-42, 12, -28, 18))) + led("supply", [-14, 36, 22]),
    },
  );
  turned("pw.capacitor", frameAlong([4, 40, 8], Z), rod(0, 14, 4.5), {}, { bevel: 0.9 });
}

/**
 * End points are typed as plain coordinates that touch the parts drawn above, such as (25, 38,
 * 21), the middle of the winding's top. Nothing ties them to those boxes, so moving a box leaves
 * its cable behind. A `shells` pair is start first, then end.
 */
function cables() {
  const shells: [boolean, boolean] = [true, true];
  cable(
    "cable.mains",
    [
      [42, 5.2, 34],
      [42, 11, 34],
      [42, 11, 45.5],
      [42, 22.5, 45.5],
      [53, 22.5, 45.5],
    ],
    0.6,
    { shells: [false, true] },
  );
  cable(
    "cable.primary",
    [
      [55.5, 50, 36.5],
      [40, 50, 36.5],
      [25, 38, 36.5],
      [25, 38, 21],
    ],
    0.6,
    { shells },
  );
  cable(
    "cable.power",
    [
      [-14, 24, 22],
      [-14, 24, 31],
      [-8, PLUG_Y, 39],
      [-8, PLUG_Y, 98],
    ],
    0.9,
    { shells, bend: 6, maxLength: 9 },
  );
  // The last two points both lie on the tube's axis, so the cable meets the rear of the tilted
  // neck board square on.
  cable("cable.video", [[-16, PLUG_Y, 176], [-16, PLUG_Y, 204], behindNeck(16), behindNeck(0)], 0.7, {
    shells,
    bend: 8,
    maxLength: 8,
  });
  // The second point keeps the plug's x and y, so the loom drops straight out of the plug before
  // it swings back to the game board.
  const [x, y] = PANEL_PLUG;
  cable("loom", [PANEL_PLUG, [x, y, 166], [x, 84, 156], [-37.5, 30, 162], [-37.5, 12, 162]], 1.2, {
    shells,
    bend: 14,
    rings: { pitch: 5 },
  });
  // The wire first keeps the tab's x and height and changes only in y, then heads for the plug.
  const [tabX, , tabZ] = SWITCH_TAB;
  cable("wire.coin", [SWITCH_TAB, [tabX, 34, tabZ], [-38, PLUG_Y, 76], [-38, PLUG_Y, 98]], 0.45, {
    shells,
    bend: 10,
    maxLength: 12,
  });
  cable(
    "wire.service",
    [
      [57, 23, 114],
      [57, 23, 129],
      [44, PLUG_Y, 129],
      [30, PLUG_Y, 129],
    ],
    0.45,
    { shells, bend: 5 },
  );
}

/**
 * Parts go to the shared recorder with their own positions, and none of these three uses a result
 * of another.
 */
export function electrics() {
  gameBoard();
  powerSupply();
  cables();
}
