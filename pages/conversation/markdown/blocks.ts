import { escapeHtml } from "../../markup";
import { assistantInlineMarkdown, withoutCode, withoutComments } from "./inline";
import { markdownLines, tableAt } from "./tables";

/** What a line opens and closes again is code within the sentence. */
const FENCE = /^\s*```[^`]*$/;
const FENCE_END = /^\s*```\s*$/;
const RAW = "script|style|iframe|object|embed|svg|math|template";
const RAW_OPEN = new RegExp(`<(${RAW})(\\s[^<>]*)?/?>`, "i");
const rawClose = (tag: string) => new RegExp(`</${tag}\\s*>`, "i");

/** The lines of a reply without comments and without blocks of raw markup. Fenced code passes as it is. */
function assistantMarkdownLines(content: unknown): string[] {
  const lines = markdownLines(content);
  /** The last line on which a raw block could end: one that never ends must not take the rest of the reply along. */
  const lastClose = new Map<string, number>();
  lines.forEach((line, index) => {
    for (const [, tag] of line.matchAll(new RegExp(`</(${RAW})\\s*>`, "gi"))) {
      lastClose.set(tag.toLowerCase(), index);
    }
  });

  const kept: string[] = [];
  let fenced = false;
  let open = "";
  lines.forEach((line, index) => {
    const isFence = FENCE.test(line);
    if (isFence) fenced = !fenced;
    if (isFence || fenced) {
      kept.push(line);
      return;
    }
    let before = "";
    let rest = withoutComments(line);
    if (open) {
      const close = rest.match(rawClose(open));
      if (!close) return;
      rest = rest.slice(close.index! + close[0].length);
      open = "";
    }
    for (;;) {
      const found = withoutCode(rest).match(RAW_OPEN);
      if (!found) break;
      before += rest.slice(0, found.index);
      rest = rest.slice(found.index! + found[0].length);
      const tag = found[1].toLowerCase();
      const close = rest.match(rawClose(tag));
      if (close) {
        rest = rest.slice(close.index! + close[0].length);
      } else if ((lastClose.get(tag) ?? -1) > index) {
        open = tag;
        rest = "";
      }
    }
    kept.push(before + rest);
  });
  return kept;
}

/** A heading may end as it began; "C#" keeps its sign. */
function withoutClosingMarks(heading: string): string {
  const text = heading.trimEnd();
  let end = text.length;
  while (text[end - 1] === "#") end -= 1;
  return /\s/.test(text[end - 1] ?? " ") ? text.slice(0, end).trimEnd() : text;
}

type ListKind = "ul" | "ol";

/** A reply as markup: a small part of Markdown, everything in it escaped. */
export function assistantMarkdownMarkup(content: unknown): string {
  const lines = assistantMarkdownLines(content);
  const markup: string[] = [];
  let paragraph: string[] = [];
  let quote: string[] = [];
  let list: ListKind | "" = "";

  const flushParagraph = () => {
    if (paragraph.length > 0) markup.push(`<p>${assistantInlineMarkdown(paragraph.join("\n"))}</p>`);
    paragraph = [];
  };
  const closeList = () => {
    if (list) markup.push(`</${list}>`);
    list = "";
  };
  const flushQuote = () => {
    if (quote.length > 0) {
      markup.push(`<blockquote>${quote.map(assistantInlineMarkdown).join("<br>")}</blockquote>`);
    }
    quote = [];
  };
  const flush = () => {
    flushParagraph();
    closeList();
    flushQuote();
  };
  const cells = (tag: "th" | "td", texts: string[]) =>
    `<tr>${texts.map((text) => `<${tag}>${assistantInlineMarkdown(text)}</${tag}>`).join("")}</tr>`;

  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at];

    if (FENCE.test(line)) {
      flush();
      const first = at + 1;
      do at += 1;
      while (at < lines.length && !FENCE_END.test(lines[at]));
      markup.push(`<pre><code>${escapeHtml(lines.slice(first, at).join("\n"))}</code></pre>`);
      continue;
    }

    const found = tableAt(lines, at);
    if (found) {
      flush();
      const { columns, rows } = found.table;
      const body = rows.map((row) =>
        cells(
          "td",
          columns.map((_, column) => row[column] ?? ""),
        ),
      );
      markup.push(`<table><thead>${cells("th", columns)}</thead>`);
      if (body.length > 0) markup.push(`<tbody>${body.join("")}</tbody>`);
      markup.push("</table>");
      at = found.end - 1;
      continue;
    }

    const heading = line.match(/^ {0,3}(#{1,3})\s+(\S.*)$/);
    if (heading) {
      flush();
      const tag = `h${heading[1].length}`;
      markup.push(`<${tag}>${assistantInlineMarkdown(withoutClosingMarks(heading[2]))}</${tag}>`);
      continue;
    }

    if (/^ {0,3}-{3,}\s*$/.test(line)) {
      flush();
      markup.push("<hr>");
      continue;
    }

    const item = line.match(/^\s*(?:[-*+]|(\d{1,9})[.)])\s+(.*)$/);
    if (item) {
      flushParagraph();
      flushQuote();
      const [, number, text] = item;
      const kind = number === undefined ? "ul" : "ol";
      if (list !== kind) {
        closeList();
        list = kind;
        // A list that goes on behind a paragraph keeps counting.
        markup.push(kind === "ol" && Number(number) !== 1 ? `<ol start="${Number(number)}">` : `<${kind}>`);
      }
      markup.push(`<li>${assistantInlineMarkdown(text)}</li>`);
      continue;
    }

    // Blank lines between items do not end their list; the line that follows them decides.
    if (list && !line.trim()) continue;
    closeList();

    const quoted = line.match(/^\s*>\s?(.*)$/);
    if (quoted) {
      flushParagraph();
      quote.push(quoted[1]);
      continue;
    }
    flushQuote();
    if (line.trim()) paragraph.push(line);
    else flushParagraph();
  }
  flush();
  return markup.join("");
}
