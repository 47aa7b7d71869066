// The captions over the stage, as large and where the film will have them.
import { captionLines, narrowPieces } from "../../../common/quickcut/caption-lines";
import { CAPTION, type Clip, captionSize } from "../../../common/quickcut/clips";
import { clipEnd } from "../../../common/quickcut/timeline";
import { clipsOn, element, make, outputSize, state } from "../state";

/**
 * What the captions on the page were drawn from; while it is unchanged their elements are kept.
 */
let drawn = "";

const written = (line: string, at: number) => [
  at > 0 ? "\n" : "",
  ...narrowPieces(line).map(({ text, isNarrow }) =>
    isNarrow ? make("span", { className: "narrow" }, text) : text,
  ),
];

function caption(clip: Clip, height: number): HTMLElement {
  const { fontSize, color, align, bg } = clip;
  // The shift is a share of the caption's own height: at -100 its lower edge sits on the anchor
  // and further lines grow upwards, at -50 it is centred.
  const [top, shift] = { top: [CAPTION.top, 0], center: [0.5, -50], bottom: [CAPTION.bottom, -100] }[align];
  const line = make("div", { className: "caption" }, ...captionLines(clip, outputSize()).flatMap(written));
  const box = `rgb(0 0 0 / ${CAPTION.boxOpacity})`;
  Object.assign(line.style, {
    top: `${top * 100}%`,
    translate: `-50% ${shift}%`,
    fontSize: `${Math.max(6, captionSize(fontSize, height)).toFixed(1)}px`,
    lineHeight: String(1 + CAPTION.lineSpacing),
    color,
    ...(bg && { background: box, boxShadow: `0 0 0 ${CAPTION.border}em ${box}` }),
  });
  return line;
}

export function renderTexts(): void {
  // The small step lets a caption show when rounding leaves the playhead a hair before its start.
  const time = state.playhead + 0.001;
  const visible = clipsOn("t1").filter((clip) => time >= clip.start && time < clipEnd(clip));
  const height = Number.parseFloat(element("stage").style.height);
  // Drags change clips in place, so their contents are compared, not their identity. The height is
  // the one `fitStage` wrote, so a resized stage redraws the captions too.
  const signature = JSON.stringify([height, outputSize(), visible]);
  if (signature === drawn) return;
  drawn = signature;
  element("captions").replaceChildren(...visible.map((clip) => caption(clip, height)));
}
