// A ripple tank: three layers of line art with two shaders between them, all fed by one physical model.
import { runAsProgram } from "../../../_shared/front";
import { figureSvg, plateHtml } from "../../kit/iso-kit";
import { glScript, kitScript } from "../../scripts/inline-kit";
import { liveScript, moduleScript, styleBlock, writePage } from "../shared/page";
import { bridge } from "./bridge";
import { DATA } from "./data";
import { readoutOf, stateOf } from "./model";
import { poseOf } from "./moving";
import { H, W } from "./sizes";
import { controlBox, lamp, post, table } from "./stand";
import { nearCorner, tank } from "./tank";
import { AT_16, AT_28, CAPTION, HINT, HOW_TO, KEYS, LABEL, TITLE } from "./texts";

/**
 * Draws the start of the figure once and writes it out as a page with its scripts. The start state
 * gives a pose, the pose and the state give three sets of SVG pieces, and two empty canvases are
 * put between them for the shaders to fill. The class names made here are the ones by which the
 * page's code later finds the canvases. The same DATA goes into the drawing and into the script,
 * so both begin from one state.
 */
const canvas = (name: string) => `<canvas class="rt-layer rt-gl rt-${name}-gl" aria-hidden="true"></canvas>`;
const layer = (name: string, pieces: string[]) =>
  `<svg class="iso-svg rt-layer rt-${name}" viewBox="0 0 ${W} ${H}" aria-hidden="true">${pieces.join("")}</svg>`;

await runAsProgram(import.meta.url, () => {
  const { optics, start } = DATA;
  const state = stateOf(start.frequency, start.spacing, optics);
  // The live script starts from this same state and phase, so its first pose repeats the one drawn
  // here and the parts do not jump when it takes over.
  const pose = poseOf(DATA, state, DATA.phase);
  // The light falls on the first alone, and the water's sheen lies over the second but under the third.
  const back = table(state);
  const mid = [...controlBox(pose), ...post(), ...tank()];
  const front = [...bridge(pose), nearCorner(), ...lamp()];

  // The order of these strings is the order of the layers: paper canvas over the back drawing,
  // water canvas over the middle one. Both canvases are hidden from assistive technology, which
  // gets the label and the live text instead.
  const stage = [
    `<div class="rt-stage" tabindex="0" role="group" aria-roledescription="ripple tank control" aria-label="${HOW_TO}">`,
    '<span class="rt-said" aria-live="polite"></span>',
    figureSvg({ width: W, height: H, label: LABEL, className: "rt-back", body: back }),
    canvas("paper"),
    layer("mid", mid),
    canvas("water"),
    layer("front", front),
    "</div>",
  ];
  const plate = plateHtml({
    fig: "Fig 3",
    title: TITLE,
    hint: HINT,
    readout: readoutOf(state),
    keys: KEYS,
    caption: CAPTION,
    body: stage.join(""),
  });
  // The model goes in as a module's text along with DATA, so the page can work out new states by
  // the same formulas.
  const { file, kb } = writePage("ripple-tank", {
    title: TITLE,
    width: 760,
    body: `${styleBlock("ripple")}<div class="rt">${plate}</div>`,
    script: kitScript() + glScript() + moduleScript("model") + liveScript(DATA),
  });
  const pieces = back.length + mid.length + front.length;
  const light = `M ${optics.magnification.toFixed(3)} caustic ${optics.caustic.toFixed(2)} mm`;
  console.log(
    `wrote ${file} ${kb} KB ${pieces} layers ${light} x16 ${AT_16.focus.toFixed(3)} x28 ${AT_28.focus.toFixed(3)}`,
  );
});
