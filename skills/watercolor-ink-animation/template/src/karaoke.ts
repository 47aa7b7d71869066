// Sung lines on an ink bar at the bottom of the frame.
import {
  BOILN,
  backOut,
  clamp,
  EXTRA_FONTS,
  ease,
  easeOut,
  hash,
  type Layer,
  PAL,
  pairs,
  setOverlay,
} from "./core";

interface Pun {
  from: string;
  to: string;
  at: number;
}
type Line = [start: number, end: number, text: string, options?: { sing?: number; hold?: number; pun?: Pun }];

/**
 * [start, end, text, options] in the film's time. `sing`: seconds until the line is filled. `hold`: seconds that it stays
 * above the next line. `pun`: { from, to, at } strikes `from` through at that time and pops `to` in above it.
 */
export const LY: Line[] = [];

export const KFONT = '"Ma Shan Zheng", "Kaiti SC", "STKaiti", serif';
// This runs once, when the module loads, and setup() later waits for the fonts in EXTRA_FONTS. The
// sample joins the sung texts and the pun replacements, so a line added to LY afterwards would not
// be in it.
EXTRA_FONTS.push([`64px ${KFONT}`, LY.map(([, , text, o]) => text + (o?.pun?.to ?? "")).join("")]);

/**
 * Works inside kLine()'s context state: measureText() needs the 64px font and left alignment
 * already set there to find where `from` begins and how wide it is. A `from` that does not occur
 * in the text draws nothing.
 */
export function pun(c: Layer, text: string, x: number, y: number, { from, to }: Pun, age: number) {
  const found = text.indexOf(from);
  if (found < 0) return;
  const px = x + c.measureText(text.slice(0, found)).width;
  const pw = c.measureText(from).width;
  c.save();
  c.lineCap = c.lineJoin = "round";
  c.strokeStyle = "#D8394E";
  c.lineWidth = 9;
  c.beginPath();
  c.moveTo(px - 8, y + 6);
  for (let j = 1; j <= 8; j++) {
    // All eight points lie on the part of the stroke reached so far, so it grows from the left
    // without changing its number of points. At q = 0.5 the pen is halfway across and 6 pixels
    // higher than at the start.
    const q = (j / 8) * easeOut(age / 0.25);
    c.lineTo(px - 8 + (pw + 16) * q, y + 6 - 12 * q + 2 * Math.sin(1.7 * j));
  }
  c.stroke();

  const grown = backOut((age - 0.2) / 0.35);
  if (grown > 0.01) {
    c.translate(px + pw / 2 + 10, y - 88);
    c.rotate(-0.12 + 0.04 * Math.sin(14 * age) * Math.exp(-2 * age));
    c.scale(grown, grown);
    c.font = `96px ${KFONT}`;
    c.textAlign = "center";
    c.lineWidth = 14;
    c.strokeStyle = c.fillStyle = PAL.ink;
    c.strokeText(to, 0, 0);
    c.fillText(to, 5, 6);
    c.fillStyle = "#F4B63A";
    c.fillText(to, 0, 0);
  }
  c.restore();
}

function kBar(c: Layer, w: number, y: number) {
  const r = (n: number) => 8 * hash(13 * BOILN + n) - 4;
  const [x0, x1, y0] = [960 - w / 2, 960 + w / 2, y - 48];
  const upper = [x0 + r(1), y0 + r(2), 960, y0 - 5 + r(3), x1 + r(4), y0 + r(5), x1 + 16, y0 + 46];
  const lower = [
    x1 + r(6),
    y0 + 92 + r(7),
    960,
    y0 + 96 + r(8),
    x0 + r(9),
    y0 + 92 + r(10),
    x0 - 16,
    y0 + 46,
  ];
  c.beginPath();
  // On an empty path the first lineTo() acts as a moveTo(), and fill() closes the outline from the
  // last point.
  for (const point of pairs([...upper, ...lower])) c.lineTo(...point);
  c.fillStyle = PAL.ink;
  c.fill();
}

export function kLine(
  c: Layer,
  line: Line,
  t: number,
  y: number,
  size: number,
  alpha: number,
  held: boolean,
) {
  const [start, end, text, o = {}] = line;
  // A line with `hold` keeps its full bar to the end, because the overlay goes on drawing it as
  // held from that same moment. Without `hold` the bar closes over the last 0.1 s: for an end at
  // 5, from 4.9.
  const staying = o.hold ? 1 : 1 - ease((t - (end - 0.1)) / 0.1);
  const growth = held ? 1 : easeOut((t - start) / 0.18) * staying;
  if (growth < 0.02 || alpha <= 0.01) return;
  c.save();
  c.translate(960, y);
  c.scale(size, size);
  c.translate(-960, -y);
  c.font = `64px ${KFONT}`;
  c.textBaseline = "middle";
  c.textAlign = "left";
  const { width } = c.measureText(text);
  const x = 960 - width / 2;
  c.globalAlpha = 0.86 * alpha;
  kBar(c, (width + 120) * growth, y);
  c.globalAlpha = alpha;

  if (growth > 0.85) {
    // Without `sing`, ten characters in a line of 4 s fill in min(3.4, 3) = 3 s. Spreading the
    // text counts whole code points, so a character stored as a surrogate pair counts once.
    const sung = held
      ? 1
      : clamp((t - start) / (o.sing ?? Math.min(0.85 * (end - start), 0.3 * [...text].length)));
    c.fillStyle = PAL.cream;
    c.fillText(text, x, y);
    c.save();
    c.beginPath();
    // The ochre copy lies exactly over the cream one and is clipped to the sung width, so the
    // colour can change in the middle of a character.
    c.rect(x - 2, y - 50, width * sung + 2, 100);
    c.clip();
    c.fillStyle = PAL.ochre;
    c.fillText(text, x, y);
    c.restore();
  }
  if (o.pun && t > o.pun.at) pun(c, text, x, y, o.pun, t - o.pun.at);
  c.restore();
}

// A line that ends at 5 with a hold of 2 is held for 5 <= t < 7; it rises from 1024 to 916,
// shrinks to 0.7 and fades from 6.7. Without a hold that range is empty, which is why held[3] and
// its hold can be asserted. The held line is drawn first, so the current one lies over it.
setOverlay((c, t) => {
  const held = LY.find(([, end, , o]) => end <= t && t < end + (o?.hold ?? 0));
  if (held) {
    const age = t - held[1];
    const lifted = ease(age / 0.15);
    const alpha = 1 - ease((age - (held[3]!.hold! - 0.3)) / 0.3);
    kLine(c, held, t, 1024 - 108 * lifted, 1 - 0.3 * lifted, alpha, true);
  }
  const current = LY.find(([start, end]) => start <= t && t < end);
  if (current) kLine(c, current, t, 1024, 1, 1, false);
});
