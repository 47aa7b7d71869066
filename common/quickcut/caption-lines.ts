// Where the lines of a caption end. The film's font is not the preview's, so neither measures it: both ask here.
import { sum } from "../values";
import { captionSize } from "./clips";
import type { ClipLook, Ratio } from "./timeline";

/** Of the picture's width. */
const ROOM = 0.94;
/** In font sizes, rather too wide than too narrow; Chinese signs are 1. */
const WIDTHS: [RegExp, number][] = [
  [/[\p{Extended_Pictographic}\p{Regional_Indicator}]/u, 1.25],
  [/^[iIjlfrt.,:;!'|()[\] -]/, 0.36],
  [/^[mMwW@%]/, 0.95],
  [/^[A-Z&]/, 0.7],
  [/^[!-\u10ff]/, 0.58],
];
const signs = new Intl.Segmenter(undefined, { granularity: "grapheme" });
/** Of a word, whose signs stay together. */
const LETTER = /^[!-\u10ff]/;
const NEVER_FIRST = /^[\s\p{Pe}\p{Pf}，。、！？；：…～,.!?;:]/u;
const NEVER_LAST = /[\p{Ps}\p{Pi}]$/u;

interface Piece {
  text: string;
  width: number;
}

function piecesOf(line: string, room: number): Piece[] {
  const pieces: Piece[] = [];
  for (const { segment: text } of signs.segment(line)) {
    const width = WIDTHS.find(([kind]) => kind.test(text))?.[1] ?? 1;
    const last = pieces.at(-1);
    const belongs =
      last &&
      last.width + width <= room &&
      (NEVER_FIRST.test(text) ||
        NEVER_LAST.test(last.text) ||
        (LETTER.test(text) && LETTER.test(last.text.at(-1)!)));
    if (belongs) Object.assign(last, { text: last.text + text, width: last.width + width });
    else pieces.push({ text, width });
  }
  return pieces;
}

function filled(pieces: Piece[], room: number): string[] {
  const lines: Piece[] = [];
  for (const { text, width } of pieces) {
    const line = lines.at(-1);
    if (line && line.width + width <= room)
      Object.assign(line, { text: line.text + text, width: line.width + width });
    else lines.push({ text, width });
  }
  return lines.map(({ text }) => text.trim());
}

/** What is wider than the room, in font sizes, goes on in the next line, in lines of about the same length. */
export const linesWithin = (text: string, room: number) =>
  text.split(/\r\n?|\n/).flatMap((line) => {
    const pieces = piecesOf(line, room);
    const count = filled(pieces, room).length;
    if (count < 2) return line;
    let width = sum(pieces.map((piece) => piece.width)) / count;
    while (width < room && filled(pieces, width).length > count) width += 0.5;
    return filled(pieces, Math.min(width, room));
  });

export const captionLines = ({ text, fontSize }: Pick<ClipLook, "text" | "fontSize">, { w, h }: Ratio) =>
  linesWithin(text, (ROOM * w) / captionSize(fontSize, h));

/** Has letters, and no sign that is only used beside Chinese ones. */
const FOREIGN = /^(?=.*\p{L})[^\u2e80-\ua4cf\uf900-\ufaff\uff00-\uffef\u{20000}-\u{3ffff}]*$/u;
const APOSTROPHE = /(?<=\p{Script=Latin})(’)(?=\p{Script=Latin})/u;

/** Chinese fonts draw quotes and apostrophes as wide as a Chinese sign, which leaves gaps in what is narrow here. */
export const narrowPieces = (line: string) =>
  FOREIGN.test(line)
    ? [{ text: line, isNarrow: true }]
    : line.split(APOSTROPHE).map((text, at) => ({ text, isNarrow: at % 2 === 1 }));
