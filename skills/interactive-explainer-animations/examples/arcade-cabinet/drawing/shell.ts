// The woodwork, the marquee and the fan.
import { dotsSvg, groupSvg, type Plane, sideMatrix } from "../../../kit/iso-kit";
import {
  arcOf,
  arcPoints,
  circleOf,
  dotsOf,
  frameAlong,
  frameOf,
  pointOf,
  spokesOf,
  unit3,
} from "../../../kit/lathe";
import { L } from "../../shared/pen";
import { P, SIDE } from "../layout";
import { SCREEN } from "../screen";
import { board, box, D, loop, onFront, rect, rod, shape, turned, X, Y, Z } from "./items";

/**
 * The side view as (y, z), starting at the lower back corner. The other parts repeat its numbers:
 * the edge from (110, 306) to (136, 195) holds the glass, the next one the control panel, and the
 * one from (126, 314) to (110, 306) the speaker.
 */
const PROFILE: Plane[] = [
  [0, 4],
  [0, 358],
  [126, 358],
  [126, 314],
  [110, 306],
  [136, 195],
  [178, 184],
  [178, 170],
  [156, 168],
  [156, 4],
];

/**
 * Spans the full inside width, from wall to open side. The control panel uses it for its skirt as
 * well.
 */
export const across = (name: string, profile: Plane[], holes: Plane[] = []) =>
  board(name, profile, -SIDE, SIDE, {}, { holes });

function marquee() {
  // The art is laid out flat around x 0 and then set on y 126, the front of the plexi. Moving the
  // plexi means changing this matrix too.
  const art = groupSvg(
    [
      `<rect class="ac-marquee-frame" x="-54" y="4" width="108" height="28" rx="3"/>`,
      shape("ac-marquee-art", SCREEN.text("ISOLINE", -45.1, 10.3, 2.2, 6)),
    ],
    { class: "ac-marquee", transform: sideMatrix([0, 126], 353.5, P, "left") },
  );
  board("marquee.plexi", rect(124.5, 317, 126, 354), -SIDE, SIDE, {}, { extra: art });
  across("marquee.retainer", rect(122, 314, 126, 317));

  const lamp = frameAlong([0, 92, 336], X);
  turned(
    "marquee.tube",
    lamp,
    rod(-52, 52, 2.8),
    { tone: "hi" },
    { extra: L(arcOf(lamp, -48, 2.8, P) + arcOf(lamp, 48, 2.8, P)) },
  );
  // Each socket is 2 wide and touches an end of the tube at -52 or 52. It is centred on the lamp's
  // y of 92 and reaches up to z 349, where the ballast begins.
  for (const x of [-54, 52]) box("marquee.socket", [x, 89.5, 333], [x + 2, 94.5, 349]);
  box(
    "marquee.ballast",
    [-57, 82, 349],
    [57, 102, 354],
    {},
    {
      extra: D([
        [-57, 86, 351.5],
        [-57, 98, 351.5],
      ]),
    },
  );
}

function speaker() {
  across("speaker.panel", [
    [110, 306],
    [126, 314],
    [121.5, 314],
    [109.5, 308],
  ]);
  // The axis is the normal of the panel, which climbs 1 for every 2 forward. The origin lies on
  // the panel's inner face: 5.6 forward of (109.5, 308) is 2.8 higher, at z 310.8.
  const F = frameAlong([-49, 115.1, 310.8], unit3([0, -1, 2]));
  turned(
    "speaker",
    F,
    [
      [0, 6.2],
      [0.8, 6.2],
      [0.8, 5.4],
      [4.6, 2.6],
    ],
    {},
    { extra: dotsSvg(dotsOf(F, 0.8, 5.8, 4, P), { size: 0.3 }) },
  );
  turned("speaker.magnet", F, rod(4.6, 7.6, 3.4), { tone: "hi" }, { bevel: 0.5 });
}

function fan() {
  const [x, z, face] = [-22, 282, 9];
  const F = frameOf([x, face, z], Y, X, Z);
  // The tips are turned further than the roots, which gives the blades their sweep. The roots
  // start at radius 3.6 so that the hub of radius 4, painted later, hides them.
  const blades = Array.from({ length: 7 }, (_, i) => {
    const angle = (i * 2 * Math.PI) / 7;
    return loop([
      pointOf(F, 0, 3.6, angle),
      ...arcPoints(F, 0, 11.2, angle + 0.35, angle + 0.95, 5),
      pointOf(F, 0, 3.6, angle + 0.7),
    ]);
  });
  // Painted from back to front: hole, blades, hub, then the guard 0.3 in front of them. The spokes
  // reach radius 16, about the distance of the corner screws, since 11.3 * 1.414 is 15.98.
  const extra = [
    shape("ac-fan-hole", circleOf(F, 0, 12, P, 40)),
    shape("ac-blade", blades.join("")),
    shape("ac-fan-hub", circleOf(F, 0, 4, P, 24)),
    shape(
      "ac-guard",
      [6.5, 9.3, 12].map((r) => circleOf(F, 0.3, r, P, 40)).join("") +
        spokesOf(F, 0.3, 4, 16, 4, P, { phase: Math.PI / 4 }),
    ),
    D(rect(x - 11.3, z - 11.3, x + 11.3, z + 11.3).map(([u, v]) => [u, face, v])),
  ].join("");
  box("fan", [x - 13.5, 4, z - 13.5], [x + 13.5, face, z + 13.5], {}, { extra });
}

export function shell() {
  // The rectangle is read as (x, y) here. The feet rise from z 0, the bench's top, to z 4, where
  // the woodwork begins.
  for (const [x, y] of rect(-52, 12, 52, 146))
    turned("leveler", frameAlong([x, y, 0], Z), [
      [0, 4.4],
      [1.2, 4.4],
      [2, 1.4],
      [4, 1.4],
    ]);
  // The wall stands outside the inner width, at x 60 to 64. No such board is drawn at -SIDE, which
  // leaves the inside in view.
  board("wall", PROFILE, SIDE, SIDE + 4);
  // Five slots drawn as lines on the back board's inner face, 5 apart, from z 268 up to 289.6.
  // Their x range of 8 to 44 keeps them clear of the fan, which ends at -8.5.
  const vents = [0, 1, 2, 3, 4].map((i) => onFront(4, rect(8, 268 + 5 * i, 44, 269.6 + 5 * i))).join("");
  board(
    "back",
    rect(0, 4, 4, 354),
    -SIDE,
    SIDE,
    {},
    {
      holes: [
        [2, 40],
        [2, 180],
        [2, 320],
      ],
      extra: L(vents),
    },
  );
  across("floor", rect(4, 4, 152, 8), [
    [24, 6],
    [78, 6],
    [132, 6],
  ]);
  across("top", rect(0, 354, 126, 358), [
    [20, 356],
    [63, 356],
    [106, 356],
  ]);
  marquee();
  speaker();
  fan();
}
