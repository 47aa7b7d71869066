// The film: a background, a 3-D layer and a layer of charts and words, each a function of the time t alone.
// The page never animates by itself. A driver asks for frames, in any order; see renderFrame at the end.
import { drawBackground, drawBlack, drawGrain } from "./atmosphere";
import { dipAt, drawDraftLines, filmTimeOf } from "./draft";
import { canvasOf, surface, ui } from "./layers";
import { ss } from "./maths";
import { DRAFT, PH, PW } from "./project";
import { S6count } from "./scene-count";
import { S5dots } from "./scene-dots";
import { S3chart } from "./scene-funnel";
import { S7two } from "./scene-gap";
import { S8hist } from "./scene-history";
import { S8dice } from "./scene-means";
import { render3D } from "./shots-3d";
import { captionReport, drawCaptions, drawEndTitle, drawMeta, drawOpeningTitle } from "./words";

// ---- The frame ----

/** Each draws only within its own stretch; a later one lies over an earlier one. */
const SCENES = [S3chart, S5dots, S6count, S7two, S8hist, S8dice];

async function renderFrame(asked: number) {
  const t = DRAFT ? filmTimeOf(asked) : asked;
  drawBackground(t, 1 - 0.4 * ss(77.5, 79, t) + 0.4 * ss(93.4, 94, t));
  render3D(t);
  ui.clearRect(0, 0, 1920, 1080);
  for (const draw of [drawOpeningTitle, ...SCENES, drawEndTitle, drawMeta]) draw(t);
  if (DRAFT) drawDraftLines(asked);
  else drawCaptions(t);
  drawGrain(t);
  if (DRAFT) drawBlack(dipAt(asked));
  drawBlack(ss(129, 130, t));
  return true;
}

const composed = surface(PW, PH);

/** The frame as a data URL: a PNG for a quality of 1, else a JPEG. */
async function grabFrame(t: number, q = 0.93) {
  await renderFrame(t);
  for (const id of ["bg", "gl", "ui"]) composed.drawImage(canvasOf(id), 0, 0);
  return composed.canvas.toDataURL(q >= 1 ? "image/png" : "image/jpeg", q);
}

Object.assign(window, { renderFrame, grabFrame, captionReport, filmReady: true });
