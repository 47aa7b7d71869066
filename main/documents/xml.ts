const NAMED: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

export const decodeReferences = (text: string) =>
  text.replace(/&(?:#x([0-9a-f]{1,8})|#(\d{1,8})|(amp|lt|gt|quot|apos));/gi, (whole, hex, decimal, name) => {
    if (name) return NAMED[name] ?? whole;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });

/**
 * The text with every tag replaced. Tags are found by plain search: a pattern would look through the rest of a
 * hostile file once for each bracket that is never closed.
 */
export function replaceTags(xml: string, replacement: (tag: string) => string): string {
  const parts: string[] = [];
  let at = 0;
  for (;;) {
    const open = xml.indexOf("<", at);
    const close = open < 0 ? -1 : xml.indexOf(">", open);
    if (close < 0) break;
    if (open > at) parts.push(xml.slice(at, open));
    const instead = replacement(xml.slice(open, close + 1));
    if (instead) parts.push(instead);
    at = close + 1;
  }
  parts.push(xml.slice(at));
  return parts.join("");
}

export const xmlText = (xml: string) => decodeReferences(replaceTags(xml, () => ""));

/** Where `start` stands as a whole word: "<c" is no beginning of "<col". */
function findTag(xml: string, start: string, from: number): number {
  let at = xml.indexOf(start, from);
  while (at >= 0 && !/[\s/>]/.test(xml.charAt(at + start.length))) at = xml.indexOf(start, at + 1);
  return at;
}

export interface XmlElement {
  /** The opening tag, with its attributes. */
  tag: string;
  content: string;
}

/** The elements of one name, in order. */
export function* elements(xml: string, name: string): Generator<XmlElement> {
  let at = 0;
  for (;;) {
    const open = findTag(xml, `<${name}`, at);
    const tagEnd = open < 0 ? -1 : xml.indexOf(">", open);
    if (tagEnd < 0) return;
    const tag = xml.slice(open, tagEnd + 1);
    at = tagEnd + 1;
    if (tag.endsWith("/>")) {
      yield { tag, content: "" };
      continue;
    }
    const close = findTag(xml, `</${name}`, at);
    if (close < 0) return;
    yield { tag, content: xml.slice(at, close) };
    at = close + name.length + 3;
  }
}
