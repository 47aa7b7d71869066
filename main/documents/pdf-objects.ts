import { type CodeMap, type PdfFont, readCodeMap, readWidths } from "./pdf-codes";

/** More than any real file has; what comes after is not looked at. */
const MOST_OBJECTS = 500_000;

export interface PdfStream {
  /** Of the object that it belongs to. */
  id: number;
  dictionary: string;
  /** Null when it cannot be unpacked or there is nothing to read in it. */
  content(): Buffer | null;
}

/** The value of a dictionary's key as it is written: a reference, a name, an array or a dictionary. */
function entryOf(dictionary: string, key: string): string {
  let at = dictionary.indexOf(key);
  while (at >= 0 && /[^\s/<>[\]()]/.test(dictionary.charAt(at + key.length)))
    at = dictionary.indexOf(key, at + 1);
  if (at < 0) return "";
  at += key.length;
  while (/\s/.test(dictionary.charAt(at))) at += 1;
  const open = ["<<", "["].find((mark) => dictionary.startsWith(mark, at));
  if (open) {
    const marks = open === "[" ? /[[\]]/g : /<<|>>/g;
    marks.lastIndex = at;
    let depth = 0;
    for (let mark = marks.exec(dictionary); mark; mark = marks.exec(dictionary)) {
      depth += mark[0] === open ? 1 : -1;
      if (depth === 0) return dictionary.slice(at, marks.lastIndex);
    }
    return "";
  }
  const plain = /\d{1,10}\s+\d{1,5}\s+R|\/?[^\s/<>[\]()]+/y;
  plain.lastIndex = at;
  return plain.exec(dictionary)?.[0] ?? "";
}

const references = (text: string) =>
  Array.from(text.slice(0, 100_000).matchAll(/\b(\d{1,10})\s{1,4}\d{1,5}\s{1,4}R\b/g), ([, id]) =>
    Number(id),
  );

/**
 * Finds out which characters the codes of a stream's texts stand for. Reads the objects where they lie and not
 * through the cross-reference table, which may be broken.
 */
export function createPdfObjects() {
  const objects = new Map<number, string>();
  const streams = new Map<number, PdfStream>();
  const codeMaps = new Map<number, CodeMap | null>();
  const fonts = new Map<string, Map<string, PdfFont>>();
  const inherited = new Map<number, string>();
  let resourcesOf: Map<number, string> | undefined;
  /** Of each page its streams, by every one of them; one that several pages share has none. */
  const parts = new Map<number, number[]>();

  /** Takes in the objects of a stretch between two streams; answers the number of the last. */
  function addText(text: string): number {
    let last = { id: 0, start: 0 };
    const keep = (end: number) => {
      if (last.id && objects.size < MOST_OBJECTS) objects.set(last.id, text.slice(last.start, end));
    };
    for (const found of text.matchAll(/\b(\d{1,10})\s{1,4}\d{1,5}\s{1,4}obj\b/g)) {
      keep(found.index);
      last = { id: Number(found[1]), start: found.index + found[0].length };
    }
    keep(text.length);
    return last.id;
  }

  function addStream(stream: PdfStream) {
    if (streams.size >= MOST_OBJECTS) return;
    streams.set(stream.id, stream);
    if (!/\/Type\s*\/ObjStm\b/.test(stream.dictionary)) return;
    const text = stream.content()?.toString("latin1") ?? "";
    const first = Number(entryOf(stream.dictionary, "/First"));
    const numbers = text.slice(0, first).match(/\d+/g)?.map(Number) ?? [];
    for (let at = 0; at + 1 < numbers.length && objects.size < MOST_OBJECTS; at += 2) {
      objects.set(numbers[at], text.slice(first + numbers[at + 1], first + (numbers[at + 3] ?? text.length)));
    }
  }

  const follow = (value: string) => (/R$/.test(value) ? (objects.get(references(value)[0]) ?? "") : value);

  /** A page without resources of its own has those of the pages above it. */
  function inheritedResources(id: number, depth = 0): string {
    const known = inherited.get(id);
    if (known !== undefined || depth > 20) return known ?? "";
    const page = objects.get(id) ?? "";
    const parent = references(entryOf(page, "/Parent"))[0];
    const found =
      follow(entryOf(page, "/Resources")) || (parent ? inheritedResources(parent, depth + 1) : "");
    inherited.set(id, found);
    return found;
  }

  function findResources(): Map<number, string> {
    const found = new Map<number, string>();
    for (const [id, page] of objects) {
      if (!/\/Type\s*\/Page\b/.test(page)) continue;
      const contents = entryOf(page, "/Contents");
      const [only] = references(contents);
      const own = references(streams.has(only) ? contents : follow(contents));
      for (const part of own) {
        found.set(part, inheritedResources(id));
        parts.set(part, parts.has(part) ? [] : own);
      }
    }
    return found;
  }

  function codeMapOf(font: string): CodeMap | null {
    const [id] = references(entryOf(font, "/ToUnicode"));
    if (!id) return null;
    if (!codeMaps.has(id)) {
      codeMaps.set(id, readCodeMap(streams.get(id)?.content()?.toString("latin1") ?? ""));
    }
    return codeMaps.get(id)!;
  }

  function widthsOf(font: string): Map<number, number> {
    const listed = follow(entryOf(font, "/Widths"));
    if (listed) {
      // Fonts that are drawn by the page have a measure of their own.
      const unit = Number(/[\d.]+/.exec(entryOf(font, "/FontMatrix"))?.[0]) || undefined;
      return readWidths(`[${Number(entryOf(font, "/FirstChar")) || 0} ${listed}]`, unit);
    }
    const [inner] = references(follow(entryOf(font, "/DescendantFonts")));
    return readWidths(follow(entryOf(objects.get(inner) ?? "", "/W")));
  }

  /** The fonts of a stream that say what their codes mean, by their names there. */
  function fontsOf({ id, dictionary }: PdfStream): Map<string, PdfFont> {
    resourcesOf ??= findResources();
    const resources = follow(entryOf(dictionary, "/Resources")) || resourcesOf.get(id) || "";
    const known = fonts.get(resources);
    if (known) return known;
    const found = new Map<string, PdfFont>();
    const named = follow(entryOf(resources, "/Font"));
    for (const [, name, font] of named.matchAll(
      /\/([^\s/<>[\]()]{1,127})\s{1,4}(\d{1,10})\s{1,4}\d{1,5}\s{1,4}R\b/g,
    )) {
      const described = objects.get(Number(font)) ?? "";
      const codes = codeMapOf(described);
      if (codes) found.set(name, { ...codes, widths: widthsOf(described) });
    }
    fonts.set(resources, found);
    return found;
  }

  /** A page's content may come in several streams, and the font that one sets holds in the next: the first stands for all. */
  function pageOf(stream: PdfStream): PdfStream[] {
    const own = parts.get(stream.id) ?? [];
    const isWhole = own.every((part) => parts.get(part) === own && streams.has(part));
    if (own.length < 2 || !isWhole) return [stream];
    return own[0] === stream.id ? own.map((part) => streams.get(part)!) : [];
  }

  return { addText, addStream, fontsOf, pageOf };
}
