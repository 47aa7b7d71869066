import { decodeCodes, type PdfFont, usualWidth } from "./pdf-codes";
import { decodePdfHex, decodePdfLiteral } from "./pdf-content";

const isSpace = (byte: number) => byte === 32 || (byte >= 9 && byte <= 13) || byte === 0;
const DELIMITERS = new Set(Array.from("()<>[]{}/%", (character) => character.charCodeAt(0)));
const isRegular = (byte: number) => !isSpace(byte) && !DELIMITERS.has(byte);

const hexBytes = (hex: string) =>
  hex
    .replace(/[<>\s]/g, "")
    .replace(/..?/g, (pair) => String.fromCharCode(Number.parseInt(pair.padEnd(2, "0"), 16)));

/** In thousandths of the font's size: what many programs write between words in place of a space. */
const WORD_GAP = -200;

/** In ems: texts of one line that stand further apart are the cells of a row. Justified lines widen their spaces. */
const CELL_GAP = 0.36;
const CELL_GAP_BEHIND_SPACE = 0.5;
/** In ems; cells stand further apart. */
const MOST_LETTER_SPACING = 1;
/** In ems: by so little Chinese and Latin cells of one row differ in height. */
const SAME_HEIGHT = 0.15;

/** Of one operator; only a hostile file has more. */
const MOST_OPERANDS = 100_000;

/** The tokens of a content stream: names, numbers, strings, operators, and brackets one by one. */
function* tokens(bytes: Buffer): Generator<string> {
  let at = 0;
  while (at < bytes.length) {
    const start = at;
    const first = String.fromCharCode(bytes[at]);
    at += 1;
    if (isSpace(bytes[start])) continue;
    if (first === "(") {
      for (let depth = 1; depth > 0 && at < bytes.length; at += 1) {
        const byte = bytes[at];
        if (byte === 92) at += 1;
        else if (byte === 40) depth += 1;
        else if (byte === 41) depth -= 1;
      }
    } else if (first === "<" && bytes[at] === 60) {
      at += 1;
    } else if (first === "<") {
      const end = bytes.indexOf(">", at, "latin1");
      at = end < 0 ? bytes.length : end + 1;
    } else if (first === "%") {
      while (at < bytes.length && bytes[at] !== 10 && bytes[at] !== 13) at += 1;
      continue;
    } else if (first === "/" || isRegular(bytes[start])) {
      while (at < bytes.length && isRegular(bytes[at])) at += 1;
    }
    const token = bytes.toString("latin1", start, at);
    yield token;
    if (token === "ID") {
      // An inline picture's bytes are no tokens.
      const end = bytes.indexOf("EI", at, "latin1");
      at = end < 0 ? bytes.length : end;
    }
  }
}

/**
 * The text of a stream whose fonts say what their codes mean. Such streams place their characters one by one, so
 * a line is what stands at one height.
 */
export function pdfPageToText(bytes: Buffer, fonts: Map<string, PdfFont>): string {
  const lines: string[] = [];
  let line = "";
  let lineHeight = 0;
  let height = 0;
  let font: PdfFont | undefined;
  let size = 1;
  let scale = 1;
  let letterGap = 0;
  let wordGap = 0;
  /** Where the line of the last move begins, where the next text stands, and from where to where the last one went. */
  let left = 0;
  let pen = 0;
  let last = { start: 0, end: 0 };
  /** From where moves are counted: each cell of a table has its own. */
  let origin = 0;
  let lineOrigin = 0;
  /** The texts of the line, and how far they stand apart, in ems. */
  let texts: string[] = [];
  let gaps: number[] = [];
  let operands: string[] = [];
  /** Texts that stand in place of what is shown until their mark ends; null shows what is there. */
  const marks: (string | null)[] = [];

  /** A heading may be set with space between all of its letters. */
  const isSpacedOut = () =>
    texts.every((text) => text.length === 1) &&
    gaps.every((gap) => gap > 0 && gap < MOST_LETTER_SPACING && Math.abs(gap - gaps[0]) < 0.05);
  const endLine = () => {
    const read = isSpacedOut() ? texts.join("") : line;
    texts = [];
    gaps = [];
    const text = read.replace(/[ \t]+/g, (gap) => (gap.includes("\t") ? "\t" : " ")).trim();
    if (text) lines.push(text);
    line = "";
  };
  const decode = (token: string) => {
    if (font) return decodeCodes(token[0] === "(" ? decodePdfLiteral(token) : hexBytes(token), font);
    const text = token[0] === "(" ? decodePdfLiteral(token) : decodePdfHex(token);
    return { text, ems: usualWidth(text) };
  };
  const isString = (token: string) => token[0] === "(" || (token[0] === "<" && token !== "<<");
  /** What separates a text from the last one, by how far it stands behind its end or before its start. */
  function between(behind: number, before: number): string {
    const cell = line.endsWith(" ") ? CELL_GAP_BEHIND_SPACE : CELL_GAP;
    if (behind > cell || before > cell) return "\t";
    // Chinese is written without blanks.
    return behind * -1000 <= WORD_GAP && line.at(-1)! < "\u2e80" ? " " : "";
  }
  function show() {
    if (Math.abs(height - lineHeight) > SAME_HEIGHT * size * scale) endLine();
    lineHeight = height;
    if (line) {
      const behind = (pen - last.end) / size / scale;
      gaps.push(origin === lineOrigin ? behind : Infinity);
      line += between(behind, (last.start - pen) / size / scale);
    }
    if (texts.length === 0) lineOrigin = origin;
    last = { start: pen, end: pen };
    const from = line.length;
    const instead = marks.findIndex((text) => text !== null);
    for (const token of operands) {
      if (isString(token)) {
        const { text, ems } = decode(token);
        if (instead < 0) line += text;
        pen += (ems * size + text.length * letterGap + (text.split(" ").length - 1) * wordGap) * scale;
      } else {
        if (instead < 0 && Number(token) <= WORD_GAP) line += " ";
        pen -= ((Number(token) || 0) / 1000) * size * scale;
      }
    }
    last.end = pen;
    if (instead >= 0) {
      line += marks[instead];
      marks[instead] = "";
    }
    texts.push(line.slice(from));
  }
  function moveTo(place: number, at: number) {
    left = place;
    pen = place;
    height = at;
  }
  const nextLine = () => {
    endLine();
    pen = left;
  };
  function actualText(): string | null {
    const token = operands[operands.indexOf("/ActualText") + 1];
    if (!operands.includes("/ActualText") || !isString(token ?? "")) return null;
    const text = token[0] === "(" ? decodePdfLiteral(token) : hexBytes(token);
    return text.startsWith("\xfe\xff")
      ? Buffer.from(text.slice(2), "latin1").swap16().toString("utf16le")
      : text;
  }
  const number = (fromEnd: number) => Number(operands.at(-fromEnd)) || 0;

  const operators: Record<string, () => void> = {
    BT: () => {
      scale = 1;
      moveTo(0, 0);
    },
    Tf: () => {
      font = fonts.get((operands.at(-2) ?? "").slice(1));
      size = Math.abs(number(1)) || 1;
    },
    Tc: () => void (letterGap = number(1)),
    Tw: () => void (wordGap = number(1)),
    Td: () => moveTo(left + number(2) * scale, height + number(1) * scale),
    TD: () => moveTo(left + number(2) * scale, height + number(1) * scale),
    Tm: () => {
      scale = Math.abs(number(6)) || 1;
      origin = number(2);
      moveTo(origin, number(1));
    },
    "T*": nextLine,
    cm: endLine,
    Tj: show,
    TJ: show,
    "'": () => {
      nextLine();
      show();
    },
    '"': () => {
      nextLine();
      operands = operands.slice(-1);
      show();
    },
    BMC: () => void marks.push(null),
    BDC: () => void marks.push(actualText()),
    EMC: () => void marks.pop(),
  };
  for (const token of tokens(bytes)) {
    if (/^[A-Za-z'"]/.test(token)) {
      if (Object.hasOwn(operators, token)) operators[token]();
      operands = [];
    } else if (operands.length < MOST_OPERANDS) operands.push(token);
  }
  endLine();
  return lines.join("\n");
}
