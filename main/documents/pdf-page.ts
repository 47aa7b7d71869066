import { type CodeMap, decodeCodes } from "./pdf-codes";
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
export function pdfPageToText(bytes: Buffer, fonts: Map<string, CodeMap>): string {
  const lines: string[] = [];
  let line = "";
  let lineHeight = 0;
  let height = 0;
  let font: CodeMap | undefined;
  let operands: string[] = [];
  /** Texts that stand in place of what is shown until their mark ends; null shows what is there. */
  const marks: (string | null)[] = [];

  const endLine = () => {
    const text = line.replace(/[ \t]+/g, " ").trim();
    if (text) lines.push(text);
    line = "";
  };
  const decode = (token: string) => {
    if (font) return decodeCodes(token[0] === "(" ? decodePdfLiteral(token) : hexBytes(token), font);
    return token[0] === "(" ? decodePdfLiteral(token) : decodePdfHex(token);
  };
  const isString = (token: string) => token[0] === "(" || (token[0] === "<" && token !== "<<");
  function show() {
    if (height !== lineHeight) endLine();
    lineHeight = height;
    const instead = marks.findIndex((text) => text !== null);
    if (instead < 0) {
      for (const token of operands) {
        if (isString(token)) line += decode(token);
        else if (Number(token) <= WORD_GAP) line += " ";
      }
    } else {
      line += marks[instead];
      marks[instead] = "";
    }
  }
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
    BT: () => void (height = 0),
    Tf: () => void (font = fonts.get((operands.at(-2) ?? "").slice(1))),
    Td: () => void (height += number(1)),
    TD: () => void (height += number(1)),
    Tm: () => void (height = number(1)),
    "T*": endLine,
    cm: endLine,
    Tj: show,
    TJ: show,
    "'": () => {
      endLine();
      show();
    },
    '"': () => {
      endLine();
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
