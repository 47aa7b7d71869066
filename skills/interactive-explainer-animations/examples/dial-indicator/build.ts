// A dial indicator over three gauge blocks: parts that slide, in an order that never changes.
import { runAsProgram } from "../../../_shared/front";
import { figureSvg, groupSvg, plateHtml, translateAlong } from "../../kit/iso-kit";
import { kitScript } from "../../scripts/inline-kit";
import { liveScript, writePage } from "../shared/page";
import { dial, needle, plunger } from "./dial";
import { fixture } from "./fixture";
import { BLOCKS, heightUnder, readoutOf, STOPS } from "./gauge";
import { carriage, endStop, rails, surfacePlate } from "./table";
import { H, P, W } from "./view";

/**
 * Only the projection has to be handed over. The page script imports the blocks, stops and needle
 * geometry from gauge.ts itself.
 */
const DATA = { P };
export type Data = typeof DATA;

const TITLE = "Dial indicator";
/**
 * The block heights here, in the caption and in the legend are written by hand and have to follow
 * BLOCKS. The 20 px for a turn likewise follows PER_TURN.
 */
const LABEL =
  "A dial indicator on a surface plate. A magnetic base holds a post and an arm; the arm carries a dial whose plunger rests on three gauge blocks, 18, 14 and 10 tall, on a carriage that slides along two rails. Wherever the carriage stops, the plunger rises to the block under it and the needle turns by the same amount.";
const CAPTION =
  "A dial indicator on a surface plate. Slide the carriage and the plunger rides up or down onto the block beneath it; one turn of the needle is 20 px of travel, so every block reads its own height.";

await runAsProgram(import.meta.url, () => {
  // The figure is drawn in the state from which the page script starts: carriage at 74.2, first
  // block under the tip, plunger at 8 + 18 = 26. The script's first draw therefore changes nothing
  // that can be seen.
  const [start, reading] = [STOPS[0], BLOCKS[0]];
  // Painting order does the hiding. The plunger comes after the carriage it rests on and before
  // the dial, whose barrel covers its upper end, and the needle lies over the face. The carriage
  // and plunger are drawn at zero and placed by a transform, which is all that the script rewrites
  // to move them.
  const svg = figureSvg({
    width: W,
    height: H,
    label: LABEL,
    body: [
      surfacePlate(),
      rails(),
      fixture(),
      groupSvg(carriage(), { "data-part": "carriage", transform: translateAlong(P, [start, 0, 0]) }),
      endStop(),
      groupSvg(plunger(), {
        "data-part": "plunger",
        transform: translateAlong(P, [0, 0, heightUnder(start)]),
      }),
      dial(),
      needle(reading),
    ],
  });
  // The first block's reading also serves as the slider's maximum, which holds as long as BLOCKS
  // starts with the tallest. The pan-y setting leaves vertical swipes to page scrolling, while
  // sideways ones reach the figure.
  const body = plateHtml({
    fig: "Fig 1",
    title: TITLE,
    hint: "Hover to slide the carriage",
    readout: readoutOf(start, reading),
    keys: [
      { mark: "lit", label: "Plunger and needle: what moves when the height changes" },
      { mark: "raised", label: "Three gauge blocks, 18, 14 and 10 tall" },
    ],
    caption: CAPTION,
    body: `<div class="iso-stage" style="touch-action:pan-y" tabindex="0" role="slider" aria-label="Dial indicator: arrow keys move the carriage from block to block" aria-valuemin="0" aria-valuemax="${reading}" aria-valuenow="${reading}">${svg}</div>`,
  });
  const { file } = writePage("dial-indicator", {
    title: TITLE,
    body,
    script: kitScript() + liveScript(DATA),
  });
  console.log(`wrote ${file}`);
});
