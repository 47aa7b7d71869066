import { escapeHtml } from "../../markup";

const CODE = /`{1,3}([^`\n]+)`{1,3}/g;
const BREAK = /<br\s*\/?>/gi;
/** A tag with its attributes; comparisons ("a < b", "x<y 且 z>2") are words of the reply. */
const TAG =
  /<(?:\/[a-z][\w:-]*\s*|[a-z][\w:-]*(?:\s+[a-z_:@][\w:.-]*(?:\s*=\s*(?:"[^"<>]*"|'[^'<>]*'|[^\s"'=<>`]+))?)*\s*\/?)>/gi;
/** In "2*199 元" and "20cm*30cm" an asterisk is a sign of its own. */
const TIMES = "(?<=[\\da-z])\\*(?=\\d)";
const BOLD = new RegExp(`\\*\\*((?:[^*\\n]|${TIMES})+)\\*\\*`, "gi");
const STAR = `(?!${TIMES})\\*`;
const EMPHASIS = `((?:[^*\\n]|${TIMES})+)(?<!\\s)${STAR}`;
/** Not between blanks: "3 * 4 * 5" is a sum; nor is there a word between the signs of "199元*2，99元*3". */
const ITALIC = new RegExp(
  `(^|[^*])(?:${STAR}(?=\\d)${EMPHASIS}(?![*\\d])|${STAR}(?![\\s\\d])${EMPHASIS}(?!\\*))`,
  "gi",
);

/** Quoted code as blanks, so that what it mentions is not taken for markup; every position stays. */
export const withoutCode = (text: string): string => text.replace(CODE, (code) => " ".repeat(code.length));

export function withoutComments(text: string): string {
  const readable = withoutCode(text);
  let kept = "";
  let from = 0;
  for (;;) {
    const start = readable.indexOf("<!--", from);
    const end = start < 0 ? -1 : readable.indexOf("-->", start + 4);
    if (end < 0) return kept + text.slice(from);
    kept += text.slice(from, start);
    from = end + 3;
  }
}

/** One span of text as markup. Finished pieces wait behind marks while the rest is read and escaped. */
export function assistantInlineMarkdown(text: string): string {
  const pieces: string[] = [];
  const keep = (markup: string) => `\u0001${pieces.push(markup) - 1}\u0002`;
  const wrap = (tag: string, content: string) => keep(`<${tag}>${escapeHtml(content)}</${tag}>`);

  const marked = withoutComments(
    // First, so that a tag quoted as code can be read.
    text.replace(/[\u0001\u0002]/g, "").replace(CODE, (_, code) => wrap("code", code)),
  )
    .replace(BREAK, () => keep("<br>"))
    .replace(TAG, "")
    .replace(BOLD, (_, content) => wrap("strong", content))
    .replace(ITALIC, (_, before, number, words) => before + wrap("em", number ?? words));

  // A piece may hold marks of earlier ones (code inside bold), never of itself.
  const settle = (markup: string): string =>
    markup.replace(/\u0001(\d+)\u0002/g, (_, index) => settle(pieces[Number(index)] ?? ""));
  return settle(escapeHtml(marked)).replaceAll("\n", "<br>");
}
