/*
 * Draws the text plate as SVG without measuring a font: `wrap` estimates widths in Chinese
 * characters, and `caption` builds the plate upwards from the foot of the picture by the number of
 * lines it gets back.
 */
import type { Frame } from "./scenes";

const FONT = "'Noto Sans CJK SC','Source Han Sans SC','PingFang SC','Microsoft YaHei',sans-serif";

/**
 * Signs of markup become numeric references. Control characters become spaces, as XML does not
 * allow most of them.
 */
const escapeText = (text: string) =>
  text
    .replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
    .replace(/[\u0000-\u0008\u000b-\u001f]/g, " ");

/** In widths of a Chinese character. */
const widthOf = (sign: string) =>
  /[\u1100-\uffef]|\p{Extended_Pictographic}/u.test(sign) ? 1 : /[A-Z@mw%]/.test(sign) ? 0.7 : 0.53;

/** Breaks between words and Chinese characters; what does not fit ends in an ellipsis. */
function wrap(text: string, width: number, rows: number): string[] {
  // A Latin word stays whole and other characters stand alone. Closing Chinese marks stick to what
  // precedes them, so they do not start a line.
  const pieces =
    text
      .replace(/\s+/g, " ")
      .trim()
      .match(/(?:[A-Za-z0-9'’.,:;!?()-]+ ?|.)[，。、；：！？”』」）》]*/gu) ?? [];
  const lines: string[] = [];
  let line = "";
  let used = 0;
  for (const piece of pieces) {
    const wide = [...piece].reduce((sum, sign) => sum + widthOf(sign), 0);
    // The test of `line` lets a piece wider than the row stand on its own instead of pushing an
    // empty line.
    if (used + wide > width && line) {
      if (lines.length === rows - 1) return [...lines, `${line.trimEnd().slice(0, -1)}…`];
      lines.push(line.trimEnd());
      [line, used] = ["", 0];
    }
    line += piece;
    used += wide;
  }
  return line ? [...lines, line.trimEnd()] : lines;
}

/** A quiet plate at the foot of the picture: what was asked for, and how. */
export function caption(text: string, details: string, { width, height }: Frame): string {
  const size = Math.max(11, Math.min(width, height) * 0.034);
  const pad = size * 0.95;
  const margin = size * 1.1;
  const inner = width - margin * 2 - pad * 2;
  // Dividing by the font size turns pixels into character widths: 680 pixels at size 34 hold 20
  // characters.
  const lines = wrap(text, inner / size, height > width * 1.2 ? 4 : 3);
  const small = size * 0.66;
  const tall = pad * 1.7 + lines.length * size * 1.42 + small * 1.3;
  const top = height - margin - tall;
  const rows = lines.map(
    (line, row) =>
      `<text x="${margin + pad}" y="${top + pad * 0.75 + size * (1 + row * 1.42)}" font-size="${size}" font-weight="500" fill="#fff">${escapeText(line)}</text>`,
  );
  // Empty details give no line at all, hence the fallback below.
  const [info] = wrap(details, inner / small, 1);
  return `<g font-family="${FONT}">
    <rect x="${margin}" y="${top}" width="${width - margin * 2}" height="${tall}" rx="${size * 0.8}" fill="#0d1220" opacity=".58"/>
    ${rows.join("")}
    <text x="${margin + pad}" y="${height - margin - pad * 0.8}" font-size="${small}" fill="#fff" opacity=".72">${escapeText(info ?? "")}</text></g>`;
}
