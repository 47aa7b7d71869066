// An upright cabinet with its side off: hundreds of parts and cables whose order the kit works out, and live groups among them.
import { runAsProgram } from "../../../_shared/front";
import { auditOrExit, settle } from "../../kit/audit";
import { figureSvg, groupSvg, plateHtml } from "../../kit/iso-kit";
import { kitScript } from "../../scripts/inline-kit";
import { latheScript, liveScript, moduleScript, styleBlock, writePage } from "../shared/page";
import { coinDoor } from "./drawing/coin-door";
import { controlPanel } from "./drawing/control-panel";
import { electrics } from "./drawing/electrics";
import { R } from "./drawing/items";
import { pictureTube } from "./drawing/picture-tube";
import { shell } from "./drawing/shell";
import { stand } from "./drawing/stand";
import { DATA, H, P, W } from "./layout";

const LABEL =
  "An upright arcade cabinet on a bench with its left side panel off: a CRT turned on its side behind the tilted glass, a marquee lamp and speaker above, a control panel with a joystick and four buttons whose microswitches hang below it, a coin door with two coin mechs, a coin switch, a meter and a cash box, the game board on the far wall, and the power supply on the floor. A stack of quarters sits on a tray on the bench.";
/**
 * Goes into a double-quoted attribute as it stands, so it must not hold a double quote. It names
 * the stage that takes the keyboard focus, while LABEL describes the drawing and CAPTION is the
 * text of the plate.
 */
const HOW =
  "Arcade cabinet. Press C or click the quarters to insert a coin; left and right arrows move the joystick; space presses the fire button; Escape switches the cabinet off.";
const CAPTION =
  "An upright cabinet with its side panel off. Drop in a quarter: the mech checks it, it rolls down the chute over the coin switch's wire, the meter counts it and it falls into the cash box. The first coin wakes the cabinet; the tube warms, tests itself and starts a game that the joystick and the fire button can play. Escape switches it off.";

// The assemblies hand nothing back: they fill the shared R, which is then settled, sorted, turned
// into markup and audited. A new assembly therefore has to run before settle.
await runAsProgram(import.meta.url, () => {
  // The kit and the shared modules come before the live script, so what they define is there when
  // it runs. The live script is given DATA, the same measures that the drawing code uses, so a
  // change in the layout reaches both.
  const script =
    kitScript() + latheScript() + moduleScript("parts") + moduleScript("screen") + liveScript(DATA);
  const style = styleBlock("arcade-cabinet");

  // stand() returns its markup itself and so takes no part in the sort below. It goes into the
  // figure ahead of the cabinet, which is painted over it.
  const ground = stand();
  for (const assembly of [shell, pictureTube, controlPanel, coinDoor, electrics]) assembly();
  // Has to wait until every assembly has added its parts, and to come before the keys are read.
  settle(R, P, { step: 0.5 });
  // SVG paints later elements over earlier ones, so the lowest key ends up farthest back. The
  // array is copied first because sort works in place, and R is still needed for the audit at the
  // end.
  const items = [...R.items]
    .sort((a, b) => a.key - b.key)
    .map(({ name, svg = "", route, chunk }) =>
      groupSvg(svg, { class: "it", "data-name": name, "data-route": route, "data-chunk": chunk }),
    );
  // An empty group after all the parts, so whatever is put into it shows in front of the whole
  // cabinet.
  const cabinet = groupSvg([...items, groupSvg("", { "data-part": "coin-fly" })], { class: "ac-cab" });

  const svg = figureSvg({ width: W, height: H, label: LABEL, body: [...ground, cabinet] });
  const plate = plateHtml({
    fig: "Fig 4",
    title: "Upright cabinet, side off",
    hint: "C or click the quarters · ← → · space",
    readout: "off · 0 credits",
    keys: [
      { mark: "lit", label: "The coin, the picture, and every wire while it carries a pulse" },
      { mark: "raised", label: "Mechs, meter, board and tube: the works behind the side panel" },
      { mark: "edge", label: "Cables from the switch and the supply to the game board" },
    ],
    caption: CAPTION,
    body: `<div class="iso-stage ac-stage" tabindex="0" role="group" aria-label="${HOW}">${svg}<span class="ac-sr" role="status" aria-live="polite" data-status></span></div>`,
  });
  const { file, kb } = writePage("arcade-cabinet", { title: "Arcade cabinet", body: style + plate, script });
  // The page is written before the audit, so it is on disk to be looked at even when the audit
  // ends the run.
  console.log(`wrote ${file} ${kb} KB ${items.length} items`);
  auditOrExit(R);
});
