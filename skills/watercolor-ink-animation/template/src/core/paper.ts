/*
 * Builds the two still layers between which a frame's painting lies. Each comes from a generator
 * with a fixed seed, so it looks alike on every run. Adding, removing or reordering a draw of
 * chance changes everything drawn after it.
 */
import { PAL } from "./colour";
import { lcg, TAU } from "./numbers";
import { polar } from "./points";
import { H, makeLayer, W } from "./surface";

/** The ground of every frame: stains and fibres. */
export function makePaper(): HTMLCanvasElement {
  const c = makeLayer();
  const chance = lcg(11);
  c.fillStyle = PAL.paper;
  c.fillRect(0, 0, W, H);
  for (let i = 0; i < 70; i++) {
    const [x, y, r] = [chance() * W, chance() * H, 120 + 380 * chance()];
    const stain = c.createRadialGradient(x, y, 0, x, y, r);
    // Even the strongest stain stays under 4.5 percent opacity; they show by overlapping.
    stain.addColorStop(0, `rgba(160,125,80,${0.045 * chance()})`);
    stain.addColorStop(1, "rgba(160,125,80,0)");
    c.fillStyle = stain;
    c.fillRect(x - r, y - r, 2 * r, 2 * r);
  }
  for (let i = 0; i < 1400; i++) {
    const [x, y, length, angle] = [chance() * W, chance() * H, 6 + 26 * chance(), TAU * chance()];
    c.strokeStyle = `rgba(110,88,60,${0.035 + 0.06 * chance()})`;
    c.beginPath();
    c.moveTo(x, y);
    // The middle control point is turned 0.6 radians off the fibre's direction, which bends it.
    c.quadraticCurveTo(...polar(x, y, length / 2, angle + 0.6), ...polar(x, y, length, angle));
    c.stroke();
  }
  return c.canvas;
}

/** Multiplied over the finished frame, so that the pigment sits in the paper. */
export function makeGrain(): HTMLCanvasElement {
  const c = makeLayer();
  const chance = lcg(5);
  const image = c.createImageData(W, H);
  const { data } = image;
  for (let at = 0; at < data.length; at += 4) {
    // About 55 percent of the pixels darken. The product of two draws favours small steps, and the
    // value stays above 221.
    const value = chance() < 0.55 ? 255 - 34 * chance() * chance() : 255;
    data[at] = value;
    // Green and blue sit slightly lower, which warms the grain.
    data[at + 1] = value - 1;
    data[at + 2] = value - 3;
    data[at + 3] = 255;
  }
  c.putImageData(image, 0, 0);
  const vignette = c.createRadialGradient(W / 2, H / 2, 0.45 * H, W / 2, H / 2, 1.05 * H);
  vignette.addColorStop(0, "rgba(255,255,255,0)");
  vignette.addColorStop(1, "rgba(120,95,70,.35)");
  c.fillStyle = vignette;
  c.fillRect(0, 0, W, H);
  return c.canvas;
}
