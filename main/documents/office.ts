import { type Budget, createBudget, DocError } from "./errors";
import { tidy } from "./text";
import { decodeReferences, elements, replaceTags, withoutElements, xmlText } from "./xml";
import { listZip, readZipEntry, type ZipEntryInfo } from "./zip";

/** The last column that the format knows, XFD. */
const LAST_COLUMN = 16383;

/** The part as text, null when it is missing or damaged; more than the document may unfold is a failure. */
function readPart(bytes: Buffer, entry: ZipEntryInfo | undefined, budget: Budget): string | null {
  if (!entry) return null;
  // Before it is unpacked: a damaged part costs as much time as a whole one.
  budget.spend(entry.size);
  return readZipEntry(bytes, entry, entry.size)?.toString("utf8") ?? null;
}

const byName = (entries: ZipEntryInfo[], name: string) => entries.find((entry) => entry.name === name);

/** Parts whose names differ by a number, in its order. */
function numbered(entries: ZipEntryInfo[], pattern: RegExp): ZipEntryInfo[] {
  const numberOf = (entry: ZipEntryInfo) => Number(pattern.exec(entry.name)?.[1]);
  return entries.filter((entry) => pattern.test(entry.name)).sort((a, b) => numberOf(a) - numberOf(b));
}

function wordMark(tag: string): string {
  const name = /^<\/?[^\s/>]+/.exec(tag)?.[0];
  if (name === "<w:tab" || name === "</w:tc") return "\t";
  if (name === "<w:br" || name === "<w:cr" || name === "</w:p" || name === "</w:tr") return "\n";
  // An emoji; its copy for older programs is left out.
  const code = name === "<w16se:symEx" && /:char="([0-9a-f]+)"/i.exec(tag)?.[1];
  return code ? `&#x${code};` : "";
}

/**
 * What Word does not show: deleted and moved words, what fields and linked objects keep for themselves, the place and size
 * of a drawing, and the copy of a text box for older programs.
 */
const UNSEEN =
  /^(?:w:(?:del|moveFrom|instrText|fldData)|o:(?:LinkType|LockedField|FieldCodes)|mc:Fallback|wp:(?:posOffset|align)|wp14:pct\w+)$/;

export function docxToText(bytes: Buffer): string {
  const xml = readPart(bytes, byName(listZip(bytes), "word/document.xml"), createBudget());
  if (xml === null) throw new DocError("这个 .docx 里没有正文（word/document.xml）", "BAD_DOCX");
  // The indentation of the file itself is no text.
  const seen = withoutElements(xml, (name) => UNSEEN.test(name));
  return tidy(decodeReferences(replaceTags(seen, wordMark)), (line) =>
    line.replace(/^[ \u3000]+/, "").trimEnd(),
  );
}

export function pptxToText(bytes: Buffer): string {
  const slides = numbered(listZip(bytes), /^ppt\/slides\/slide(\d+)\.xml$/);
  if (slides.length === 0) throw new DocError("这个 .pptx 里没有幻灯片", "BAD_PPTX");
  const budget = createBudget();
  const blocks = slides.map((slide, index) => {
    const xml = readPart(bytes, slide, budget) ?? "";
    const lines = Array.from(elements(xml, "a:p"), ({ content }) =>
      Array.from(elements(content, "a:t"), (run) => decodeReferences(run.content))
        .join("")
        .trim(),
    ).filter(Boolean);
    return lines.length > 0 ? `【第 ${index + 1} 页】\n${lines.join("\n")}` : "";
  });
  return tidy(blocks.filter(Boolean).join("\n\n"));
}

/** "A" is 0, "AA" is 26. */
function columnIndexOf(letters: string): number {
  let index = 0;
  for (const letter of letters.toUpperCase()) index = index * 26 + letter.charCodeAt(0) - 64;
  return index - 1;
}

/** A price of 19.9 is stored as 19.899999999999999; spreadsheets show 15 digits. */
const numberText = (text: string) =>
  /\d[.eE]/.test(text) && Number.isFinite(Number(text)) ? String(Number(Number(text).toPrecision(15))) : text;

function cellText(tag: string, content: string, shared: string[]): string {
  for (const inline of elements(content, "is")) return xmlText(inline.content);
  for (const value of elements(content, "v")) {
    const text = decodeReferences(value.content);
    const [, type = "n"] = /\st=["'](\w+)["']/.exec(tag) ?? [];
    if (type === "s") return shared[Number(text)] ?? "";
    return type === "n" ? numberText(text) : text;
  }
  return "";
}

function rowLine(row: string, shared: string[], budget: Budget): string {
  const cells = new Map<number, string>();
  let free = 0;
  for (const { tag, content } of elements(row, "c")) {
    const letters = /\sr=["']([A-Za-z]+)\d+["']/.exec(tag)?.[1];
    const named = letters ? columnIndexOf(letters) : free;
    const column = named <= LAST_COLUMN ? named : free;
    const text = cellText(tag, content, shared);
    // One shared text may stand in a million cells.
    budget.spend(text.length);
    cells.set(column, text);
    free = Math.max(free, column + 1);
  }
  if (![...cells.values()].some((text) => text.trim())) return "";
  budget.spend(free);
  let line = "";
  let at = 0;
  for (const [column, text] of [...cells].sort(([a], [b]) => a - b)) {
    line += "\t".repeat(column - at) + text;
    at = column;
  }
  return line.trimEnd();
}

export function xlsxToText(bytes: Buffer): string {
  const entries = listZip(bytes);
  const sheets = numbered(entries, /^xl\/worksheets\/sheet(\d+)\.xml$/);
  if (sheets.length === 0) throw new DocError("这个 .xlsx 里没有工作表", "BAD_XLSX");
  const unpacked = createBudget();
  const written = createBudget();
  const strings = readPart(bytes, byName(entries, "xl/sharedStrings.xml"), unpacked) ?? "";
  const shared = Array.from(elements(strings, "si"), ({ content }) => xmlText(content));
  const blocks = sheets.map((sheet, index) => {
    const xml = readPart(bytes, sheet, unpacked) ?? "";
    const lines: string[] = [];
    for (const { content } of elements(xml, "row")) {
      const line = rowLine(content, shared, written);
      if (line) lines.push(line);
    }
    return lines.length > 0 ? `【工作表 ${index + 1}】\n${lines.join("\n")}` : "";
  });
  return tidy(blocks.filter(Boolean).join("\n\n"));
}
