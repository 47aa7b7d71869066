import { COLON, isLine } from "../prompts/turns";
import { asText } from "../values";
import { COUNT_FIGURE } from "./storyboard-times";

/** Which column of a storyboard has its lines; -1 for none. */
export const columnOfLines = (columns: readonly unknown[]) =>
  columns.findIndex((heading) => /台词|对白|dialogue/i.test(asText(heading)));

const NOTE = "[（(][^）)]{0,40}[）)]";
/** "林夏：", "林夏【冷笑】" or "林夏（低声）：" before the words. */
const SPEAKER = new RegExp(
  `^[^\\r\\n:：【（(]{0,12}(?:【[^】]{0,48}】\\s*(?:${NOTE})?\\s*[:：]?|${NOTE}\\s*[:：]|${COLON})\\s*`,
);
const NEXT_SPEAKER = /[\r\n；;]+\s*(?=[^\r\n:：【（(，。；;]{1,8}(?:【[^】]{0,48}】)?[:：])/;

/** What a cell of a storyboard has between quotation marks. */
export const quotedLines = (cell: unknown): string[] =>
  [...asText(cell).matchAll(/[「『“"]([^」』”"\r\n]{1,120})[」』”"]/g)]
    .map(([, line]) => line.trim())
    .filter(Boolean);

/** The lines of a cell; a dash, or "无台词", says that the shot is silent. */
export function linesOfCell(cell: unknown): string[] {
  const text = asText(cell);
  if (!isLine(text)) return [];
  const quoted = quotedLines(text);
  return quoted.length > 0 ? quoted : text.split(NEXT_SPEAKER).flatMap(plainLine);
}

function plainLine(given: string): string[] {
  const text = given.trim();
  if (!isLine(text)) return [];
  const line = text
    .replace(SPEAKER, "")
    .replace(/\s*\d+(?:\.\d+)?\s*(?:sec|s|秒)(?:[（(][^）)]{1,12}[）)])?\s*$/i, "")
    .replace(
      new RegExp(`[（(]\\s*(?:${COUNT_FIGURE}|\\d+(?:\\.\\d+)?\\s*s[^）)]{0,10})\\s*[）)]\\s*$`, "i"),
      "",
    )
    .replace(new RegExp(NOTE, "g"), "")
    .trim();
  return isLine(line) ? [line] : [];
}

/** A line is the same with other marks. */
export const normalizeDialogueForMatch = (text: unknown) =>
  asText(text)
    .replace(/[^\u4e00-\u9fa5A-Za-z0-9]/g, "")
    .toLowerCase();
