/** Characters that a backslash turns into others; the rest stand for themselves. */
const ESCAPED: Record<string, string> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" };

/**
 * The outer parentheses go first. One pass then resolves the escapes, so a doubled backslash
 * cannot begin a second one. Up to three octal digits give a character code: \101 is 65, "A".
 */
export const decodePdfLiteral = (literal: string) =>
  literal
    .slice(1, -1)
    .replace(/\\([0-7]{1,3}|[\s\S])/g, (_, escaped: string) =>
      /^[0-7]/.test(escaped)
        ? String.fromCharCode(Number.parseInt(escaped, 8))
        : (ESCAPED[escaped] ?? escaped),
    );

export function decodePdfHex(hex: string): string {
  const digits = hex.replace(/[<>\s]/g, "");
  // A digit count divisible by four is read as 16-bit codes, anything else as single bytes. <0041>
  // gives "A"; <414> gives "A" and, with its last digit padded to 40, "@".
  const width = digits.length % 4 === 0 ? 4 : 2;
  return digits.replace(width === 4 ? /.{4}/g : /..?/g, (group) =>
    String.fromCharCode(Number.parseInt(group.padEnd(2, "0"), 16)),
  );
}

const code = (character: string) => character.charCodeAt(0);
const [OPEN, CLOSE, BACKSLASH, LESS, GREATER] = ["(", ")", "\\", "<", ">"].map(code);
const OPERATORS = new Set(["BT", "ET", "Tj", "TJ", "Td", "TD", "T*", "Tm", "TL"]);
const FIRST_LETTERS = new Set(["B", "E", "T"].map(code));
const QUOTES = new Set(["'", '"'].map(code));
const isHexOrSpace = (byte: number) =>
  (byte >= 48 && byte <= 57) ||
  (byte >= 65 && byte <= 70) ||
  (byte >= 97 && byte <= 102) ||
  byte === 32 ||
  (byte >= 9 && byte <= 13);

/** The text that a content stream shows. Read byte by byte: patterns take minutes for hostile files. */
export function pdfContentToText(bytes: Buffer): string {
  const begin = bytes.indexOf("BT", 0, "latin1");
  if (begin < 0 || bytes.indexOf("ET", begin + 2, "latin1") < 0) return "";
  const lines: string[] = [];
  let line: string[] = [];
  let pending = false;
  const endLine = () => {
    if (line.length === 0) return;
    const text = line
      .join("")
      .replace(/[ \t]+/g, " ")
      .trim();
    if (text) lines.push(text);
    line = [];
  };
  const show = (text: string) => {
    line.push(text);
    pending = true;
  };

  /** Before this place no literal closes any more. */
  let unclosed = 0;
  function literalEnd(start: number): number {
    if (start < unclosed) return -1;
    let at = start + 1;
    while (at < bytes.length && bytes[at] !== CLOSE && bytes[at] !== OPEN)
      at += bytes[at] === BACKSLASH ? 2 : 1;
    if (bytes[at] === CLOSE) return at + 1;
    // Any later start before this place would stop here too, so remembering it spares scanning the
    // same stretch again. In "((a)" the first try stops at index 1, and the main loop then reads
    // "(a)" from there.
    unclosed = at;
    return -1;
  }
  function hexEnd(start: number): number {
    let at = start + 1;
    while (at < bytes.length && isHexOrSpace(bytes[at])) at += 1;
    return bytes[at] === GREATER ? at + 1 : -1;
  }

  let at = 0;
  while (at < bytes.length) {
    const byte = bytes[at];
    if (byte === OPEN || byte === LESS) {
      const end = byte === OPEN ? literalEnd(at) : hexEnd(at);
      if (end > 0) {
        const token = bytes.toString("latin1", at, end);
        show(byte === OPEN ? decodePdfLiteral(token) : decodePdfHex(token));
        at = end;
        continue;
      }
    } else if (QUOTES.has(byte)) {
      endLine();
    } else if (FIRST_LETTERS.has(byte)) {
      const operator = bytes.toString("latin1", at, at + 2);
      if (OPERATORS.has(operator)) {
        if (operator === "BT" || operator === "ET" || operator === "T*") endLine();
        else if (operator === "Tj" || operator === "TJ") pending = false;
        else if (operator !== "TL") {
          // Strings join the line before their operator is seen, so pending means that text has
          // come since the last Tj, TJ or move. In "(a) Tj 0 -12 Td (b) Tj" it is false at Td,
          // which gives two lines; with a string still waiting, the line goes on.
          if (!pending) endLine();
          pending = false;
        }
        at += 2;
        continue;
      }
    }
    // A bracket without an end costs one byte, and reading resumes right behind it.
    at += 1;
  }
  endLine();
  return lines.join("\n");
}
