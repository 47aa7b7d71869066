/*
 * Keeps a queue of lettering and paints it either at the end of a frame or earlier on request.
 * drawLetters leaves the queue as it is, so whoever calls it must empty the queue.
 */
import { PAL } from "./colour";
import { backOut, clamp } from "./numbers";
import { type Layer, makeLayer, SURFACE } from "./surface";

interface Letter {
  txt: string;
  x: number;
  y: number;
  size: number;
  color: string;
  font?: string;
  rot?: number;
  pop?: number;
  alpha?: number;
  align?: CanvasTextAlign;
  stroke?: string;
  ink?: boolean;
}

export const LETTERS: Letter[] = [];
const letterLayer = makeLayer();

/** Queues lettering, in frame pixels. */
export function letter(
  txt: string,
  x: number,
  y: number,
  size: number,
  color = PAL.ink,
  opts: Partial<Letter> = {},
) {
  LETTERS.push({ txt, x, y, size, color, ...opts });
}

export function drawLetters(c: Layer) {
  for (const { txt, x, y, size, color, ...o } of LETTERS) {
    // A pop of 0 gives scale 0, 0.5 about 1.09 and 1 exactly 1, so letters overshoot as they
    // appear.
    const grown = backOut(o.pop ?? 1);
    if (grown <= 0.01) continue;
    c.save();
    c.translate(x, y);
    c.rotate(o.rot ?? 0);
    c.scale(grown, grown);
    c.globalAlpha = clamp(o.alpha ?? 1);
    c.font = o.font ?? `${size}px "Permanent Marker", "Comic Sans MS", cursive`;
    c.textAlign = o.align ?? "center";
    c.textBaseline = "middle";
    // Stroked first, so the fill hides the inner half of the line.
    if (o.stroke) {
      c.lineJoin = "round";
      c.lineWidth = 0.12 * size;
      c.strokeStyle = o.stroke;
      c.strokeText(txt, 0, 0);
    }
    // A shadow beneath the letters: at size 100 it lies 4.5 right and 5.5 down.
    c.fillStyle = PAL.ink;
    if (o.ink !== false) c.fillText(txt, 0.045 * size, 0.055 * size);
    c.fillStyle = color;
    c.fillText(txt, 0, 0);
    c.restore();
  }
}

/** Paints the queued lettering now. Call it before a wipe or an iris that is to cover it. */
export function flushLetters() {
  if (LETTERS.length === 0) return;
  letterLayer.reset();
  drawLetters(letterLayer);
  // Emptied, or the same lettering would be painted again above the wipe.
  LETTERS.length = 0;
  SURFACE.save();
  // A camera or tilt still in force must not move frame pixels.
  SURFACE.resetTransform();
  SURFACE.globalAlpha = 1;
  SURFACE.drawImage(letterLayer.canvas, 0, 0);
  SURFACE.restore();
}
