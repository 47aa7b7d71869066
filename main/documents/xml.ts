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

/** Without the elements of such names and all that they hold. Found by plain search as well. */
export function withoutElements(xml: string, isMeant: (name: string) => boolean): string {
  const parts: string[] = [];
  let kept = 0;
  /** The element that is being left out, and how many of its name are open. */
  let [left, depth] = ["", 0];
  for (let open = xml.indexOf("<"); open >= 0; ) {
    const close = xml.indexOf(">", open);
    if (close < 0) break;
    const tag = xml.slice(open, close + 1);
    const [, end, name] = /^<(\/?)([^\s/>]*)/.exec(tag)!;
    if (!tag.endsWith("/>")) {
      if (left === name) depth += end ? -1 : 1;
      else if (!left && !end && isMeant(name)) {
        parts.push(xml.slice(kept, open));
        [left, depth] = [name, 1];
      }
      if (left && depth === 0) {
        left = "";
        kept = close + 1;
      }
    }
    open = xml.indexOf("<", close);
  }
  if (!left) parts.push(xml.slice(kept));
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
