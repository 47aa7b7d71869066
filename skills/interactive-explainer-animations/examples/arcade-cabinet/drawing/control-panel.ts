/*
 * Draws the sloping control panel with its skirt, the loom's plug, the joystick and the buttons.
 * `onPanel` turns a point on the slope into a frame whose axis leaves the sheet at right angles,
 * so stations above 0 stand over the panel and stations below -SHEET hang under it. `controlPanel`
 * returns nothing: its parts reach the shared recorder through the item helpers.
 */
import * as A from "../../../kit/audit";
import type { Point3 } from "../../../kit/iso-kit";
import { circleOf, frameOf, pointOf } from "../../../kit/lathe";
import { L } from "../../shared/pen";
import { DATA, P, panelAt, SIDE } from "../layout";
import { board, box, D, live, loop, parts, prism, rect, rod, turned, X } from "./items";
import { across } from "./shell";

const { stick } = DATA;
const SHEET = 1.5;
/** The sheet's thickness, measured upright. */
const DROP = SHEET / stick.nc[2];
const BUTTONS = [
  ["fire", -26, 162, 3],
  ["bomb", -10, 162, 3],
  ["p1", 22, 150, 2.4],
  ["p2", 38, 150, 2.4],
] as const;

/**
 * The middle of the plug's bottom face. The loom starts at this same point, so moving it moves
 * both.
 */
export const PANEL_PLUG: Point3 = [-55, 141, 183];

const onPanel = (at: Point3) => frameOf(at, stick.nc, X, stick.dc);

export function controlPanel() {
  const overlay = L(loop(rect(-56, 140, 56, 174).map(([x, y]) => panelAt(x, y))), { tone: "faint" });
  const bolts = D(rect(-53, 143, 53, 171).map(([x, y]) => panelAt(x, y)));
  board(
    "panel",
    [
      [136, 195],
      [178, 184],
      [178, 184 - DROP],
      [136, 195 - DROP],
    ],
    -SIDE,
    SIDE,
    {},
    { extra: overlay + bolts },
  );
  across("panel.front", [
    [176.5, 184.39 - DROP],
    [178, 184 - DROP],
    [178, 170],
    [176.5, 169.86],
  ]);
  across("panel.under", [
    [152, 168],
    [156, 168],
    [176.5, 169.86],
    [176.5, 171.3],
    [156, 169.5],
    [152, 169.5],
  ]);
  const [x, y, z] = PANEL_PLUG;
  box("panel.plug", [x - 3, y - 3, z], [x + 3, y + 3, z + 3], { tone: "hi" });
  // Joins the plug to the sheet's underside. From (-55, 142.9, 193.2) on the slope, 7.4 back along
  // the normal ends near (-55, 141, 186), the middle of the plug's top.
  prism(
    "panel.clip",
    onPanel(panelAt(x, y + 1.9)),
    rect(-1, -1, 1, 1),
    -7.4,
    -SHEET,
    {},
    { owner: "panel.plug" },
  );

  const base = onPanel(stick.o);
  live(
    "stick-upper",
    [A.disc(base, 0, 0.4, 4.4), A.disc(base, 0.4, 9, 0.85), A.ball(pointOf(base, 12.4, 0, 0), 3.5)],
    parts.stickUpper(),
  );
  live("stick-lower", [A.disc(base, -14, -9.4, 5.6), A.disc(base, -9.4, -4.6, 2.4)], parts.stickLower());
  turned("stick.housing", base, rod(-4.6, -SHEET, 3));
  // The switch centres lie 10.4 below the panel, so ending at 10.4 - SHEET meets the underside of
  // the sheet. The 10.4 repeats the one used for `switches` in the layout.
  for (const { c } of stick.switches)
    prism("stick.hanger", onPanel(c), rect(-0.5, -0.5, 0.5, 0.5), 1, 10.4 - SHEET, { tone: "lo" });

  // Inside this loop `across` is a button's x and hides the imported function of that name.
  for (const [id, across, along, r] of BUTTONS) {
    const F = onPanel(panelAt(across, along));
    turned(`button.${id}.ring`, F, rod(0, 0.8, r + 1));
    turned(
      `button.${id}`,
      F,
      rod(0.8, 2.4, r),
      { tone: "hi" },
      {
        extra: L(circleOf(F, 2.4, r - 0.9, P, 24)),
        hook: { class: "ac-lamp", "data-button": id },
      },
    );
    turned(`button.${id}.barrel`, F, rod(-7, -SHEET, r));
    prism(`button.${id}.switch`, F, rect(-1, -2.8, 1, 2.8), -10.2, -7);
  }
}
