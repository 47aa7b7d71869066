// A desk computer to type on: flat drawing on upright faces, openings sunk into them, and many small parts that move.
import { runAsProgram } from "../../../_shared/front";
import { figureSvg, lineOnTop, plateHtml } from "../../kit/iso-kit";
import { kitScript } from "../../scripts/inline-kit";
import { benchSvg } from "../shared/bench";
import { liveScript, styleBlock, writePage } from "../shared/page";
import { L } from "../shared/pen";
import { computer } from "./computer";
import { cord, keyboard } from "./keyboard";
import { KEYS, SHIFTED } from "./keys";
import { CRT_MID, TEXT_X } from "./screen";
import { block, D, FOOT_H, H, P, PLATE, PLATE_H, W } from "./view";

/**
 * type() drops characters that have no key and cuts the line at MAX_CHARS, so a phrase needs to be
 * typeable and at most 20 characters long. The longest here, "draw it isometric", has 17.
 */
const PHRASES = ["hello, world", "what is a crt?", "draw it isometric"];
/**
 * What the page script receives: live.ts destructures these same names from __DATA__, so adding or
 * renaming one means changing both ends. It takes only the type from here, and that import
 * vanishes when compiled.
 */
const DATA = { P, KEYS, PHRASES, MAX_CHARS: 20, CRT_MID, TEXT_X, SHIFTED };
export type Data = typeof DATA;

const TITLE = "Desk computer";
const LABEL =
  "An all-in-one desk computer in the spirit of 1984 on a bench plate: a tall case with a CRT in its front showing a cube emblem and a typing prompt, a floppy slot and speaker grille below, vents and a rocker switch on the side, and a keyboard joined to a side port by a coiled cord.";
const CAPTION =
  "An all-in-one desk computer in the spirit of 1984: a CRT set into a tall case, a floppy slot and speaker grille under it, vents and a rocker switch on the side. Focus it and type: every key you press goes down on the keyboard, and the character lands on the screen beneath the emblem. Backspace and Return work. Escape or a click on the case switches it off, and the picture collapses to a line and a dot, as a CRT does.";

/**
 * The small plate stands at y 144 to 153, just in front of the keyboard, which ends at y 142. Its
 * strokes and dot use z 0.8 because that is the height of the block's top.
 */
const namePlate = () => [
  block({ x: -88, y: 144, w: 40, d: 9, r: 1.2 }, 0, 0.8, 3, 0, { tone: "lo", crease: "none" }),
  L(lineOnTop([-84, 147], [-54, 147], 0.8, P) + lineOnTop([-84, 150], [-62, 150], 0.8, P), { free: true }),
  D([[-51, 148.5, 0.8]], { size: 0.45 }),
];

await runAsProgram(import.meta.url, () => {
  const bench = benchSvg(P, { plan: PLATE, thickness: PLATE_H, footHeight: FOOT_H });
  // SVG paints in order, so the bench has to come first. The cord comes last because it passes in
  // front of both the case's side and the keyboard's end.
  const svg = figureSvg({
    width: W,
    height: H,
    label: LABEL,
    body: [bench, ...namePlate(), computer(), keyboard(), cord()],
  });
  // The key count in the text is written by hand and follows ROWS: 14 + 14 + 13 + 12 + 5 = 58. The
  // readout is the same text that write() gives for an empty line, so nothing jumps when the
  // script starts. The script also looks up the iso-stage class and the data-status attribute by
  // name.
  const plate = plateHtml({
    fig: "Fig 2",
    title: TITLE,
    hint: "Type on it · click it to switch",
    readout: "on · 0 chars",
    keys: [
      { mark: "lit", label: "The screen shows the cube emblem and what you type" },
      { mark: "raised", label: "Fifty-eight keys; each one goes down as it is typed" },
      { mark: "edge", label: "A coiled cord from the keyboard to the side port" },
    ],
    caption: CAPTION,
    body: `<div class="iso-stage" tabindex="0" role="group" aria-label="Desk computer. Type to write on its screen; Escape switches the power.">${svg}<span class="pc-sr" role="status" aria-live="polite" data-status></span></div>`,
  });
  const { file } = writePage("desk-computer", {
    title: TITLE,
    body: styleBlock("desk-computer") + plate,
    script: kitScript() + liveScript(DATA),
  });
  console.log(`wrote ${file}`);
});
