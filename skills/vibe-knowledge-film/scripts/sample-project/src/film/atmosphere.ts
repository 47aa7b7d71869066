// ---- Background, dust, grain and vignette ----
import { bg, C, faded, fillBox, fillDisc, surface, ui, withStops } from "./layers";
import { rng, times } from "./maths";

const dustChance = rng(7);
/**
 * Five draws in a row make one speck. The seeded stream scatters the dust the same way on every
 * load, so a frame doesn't depend on which page drew it.
 */
const DUST = times(70, () => {
  const [x, y, r, v, p] = times(5, dustChance);
  return { x: 1920 * x, y: 1080 * y, r: 0.6 + 1.6 * r, v: 4 + 10 * v, p: 6.28 * p };
});

/**
 * The first fill makes every byte 255. The grey then covers three bytes of each pixel, since the
 * end of `fill` is exclusive, and alpha stays opaque.
 */
const GRAIN = times(4, (i) => {
  const [tile, grey] = [surface(256, 256), rng(100 + i)];
  const image = tile.createImageData(256, 256);
  image.data.fill(255);
  for (let at = 0; at < image.data.length; at += 4) image.data.fill(grey() * 255, at, at + 3);
  tile.putImageData(image, 0, 0);
  return ui.createPattern(tile.canvas, "repeat") as CanvasPattern;
});

export function drawBackground(t: number, warm: number): void {
  fillBox(bg, C.bg);
  const glow = bg.createRadialGradient(960, 486, 50, 960, 486, 1190.4);
  fillBox(
    bg,
    withStops(
      glow,
      [0, `rgba(92,68,32,${0.34 * warm})`],
      [0.55, `rgba(40,29,15,${0.16 * warm})`],
      [1, "transparent"],
    ),
  );
  // `%` keeps the sign in JavaScript, so a speck that has risen past the top needs 1080 added: y =
  // 100, v = 10 and t = 20 give −100, drawn at 980.
  for (const { x, y, r, v, p } of DUST) {
    const risen = (y - v * t) % 1080;
    const colour = `rgba(242,211,140,${0.08 + 0.07 * Math.sin(0.7 * t + p)})`;
    fillDisc(bg, colour, (x + 12 * Math.sin(0.2 * t + p)) % 1920, risen < 0 ? risen + 1080 : risen, r);
  }
}

export function drawGrain(t: number): void {
  // The grain changes 30 times a second. The shift is at most 255, so a box that starts at −256
  // still covers the whole frame.
  const f = Math.round(30 * t);
  faded(0.035, () => {
    ui.translate((37 * f) % 256, (91 * f) % 256);
    fillBox(ui, GRAIN[f % 4], -256, -256, 2432, 1592);
  });
  const vignette = ui.createRadialGradient(960, 540, 453.6, 960, 540, 1134);
  faded(1, () => fillBox(ui, withStops(vignette, [0, "transparent"], [1, "rgba(0,0,0,0.55)"])));
}

export const drawBlack = (alpha: number) => faded(alpha, () => fillBox(ui, "#000"));
