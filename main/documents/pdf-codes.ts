/** What the codes of a font's texts stand for. */
export interface CodeMap {
  /** Bytes of one code. */
  width: number;
  characters: Map<number, string>;
}

export interface PdfFont extends CodeMap {
  /** Of its codes, in ems; what stands in none has the width of its character. */
  widths: Map<number, number>;
}

/** A hostile map names ranges without end. */
const MOST_CODES = 200_000;

const unitsOf = (hex: string) =>
  (hex.replace(/\s/g, "").match(/.{1,4}/g) ?? []).map((unit) => Number.parseInt(unit, 16));

export function readCodeMap(text: string): CodeMap | null {
  const characters = new Map<number, string>();
  let width = 0;
  let section = "";
  let values: string[] = [];
  /** The next code of a range whose characters are listed. */
  let listed = -1;
  let left = MOST_CODES;
  const set = (code: number, units: number[], plus = 0) => {
    left -= 1;
    const last = units.length - 1;
    characters.set(code, String.fromCharCode(...units.slice(0, last), units[last] + plus));
  };

  const tokens = /<([\da-f\s]*)>|\[|\]|(begin|end)(codespacerange|bfchar|bfrange)/gi;
  for (const [token, hex, edge, name] of text.matchAll(tokens)) {
    if (left <= 0) break;
    if (edge) {
      section = edge === "begin" ? name : "";
      values = [];
      listed = -1;
    } else if (token === "[") {
      listed = Number.parseInt(values[0], 16);
    } else if (token === "]") {
      values = [];
      listed = -1;
    } else if (section === "codespacerange") {
      width ||= hex.replace(/\s/g, "").length > 2 ? 2 : 1;
    } else if (listed >= 0) {
      set(listed, unitsOf(hex));
      listed += 1;
    } else if (section) {
      values.push(hex);
      if (values.length < (section === "bfchar" ? 2 : 3)) continue;
      const [from, to] = [values[0], values.at(-2)!].map((value) => Number.parseInt(value, 16));
      const units = unitsOf(hex);
      for (let code = from; code <= to && left > 0; code += 1) set(code, units, code - from);
      values = [];
    }
  }
  return characters.size > 0 ? { width: width || 1, characters } : null;
}

/** "12 [500 600]" gives the widths from a code on, "12 20 500" that of a range; a thousandth of an em is `unit`. */
export function readWidths(text: string, unit = 0.001): Map<number, number> {
  const widths = new Map<number, number>();
  let values: number[] = [];
  let isList = false;
  for (const [token] of text.slice(1).matchAll(/[[\]]|-?[\d.]+/g)) {
    if (widths.size > MOST_CODES) break;
    if (token === "[") isList = true;
    else if (token !== "]") values.push(Number(token));
    const [first, ...rest] = values;
    if (token === "]") {
      for (const [at, width] of rest.entries()) widths.set(first + at, width * unit);
    } else if (!isList && values.length === 3) {
      const last = Math.min(rest[0], first + MOST_CODES);
      for (let code = first; code <= last; code += 1) widths.set(code, rest[1] * unit);
    } else continue;
    values = [];
    isList = false;
  }
  return widths;
}

/** How wide a text is drawn, in ems, where its font does not tell. */
export const usualWidth = (text: string) =>
  Array.from(text, (character) => (character >= "\u2e80" ? 1 : 0.6)).reduce((sum, one) => sum + one, 0);

/** `bytes` holds one character for each byte. */
export function decodeCodes(bytes: string, { width, characters, widths }: PdfFont) {
  let text = "";
  let ems = 0;
  for (let at = 0; at + width <= bytes.length; at += width) {
    const code = width === 1 ? bytes.charCodeAt(at) : bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1);
    const character = characters.get(code) ?? (width === 1 ? bytes[at] : "");
    text += character;
    ems += widths.get(code) ?? usualWidth(character);
  }
  return { text, ems };
}
