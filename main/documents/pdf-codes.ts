/** What the codes of a font's texts stand for. */
export interface CodeMap {
  /** Bytes of one code. */
  width: number;
  characters: Map<number, string>;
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

/** `bytes` holds one character for each byte. */
export function decodeCodes(bytes: string, { width, characters }: CodeMap): string {
  let text = "";
  for (let at = 0; at + width <= bytes.length; at += width) {
    const code = width === 1 ? bytes.charCodeAt(at) : bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1);
    text += characters.get(code) ?? (width === 1 ? bytes[at] : "");
  }
  return text;
}
