import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { asText } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";

const MAX_TABLES = 8;
const SPOKEN = /台词|对白|dialogue/i;

const SILENT = /^(?:—|-|none|n\/a)/i;
/** "字幕：三年后" is read, and "音效：门铃响" is heard. */
const NOT_SPOKEN = /^(?:字幕|字卡|音效|音乐|bgm|环境[音声])[^:：]{0,2}[:：]/i;

const NOTE = "[（(][^）)]{0,40}[）)]";
/** "林夏：", "林夏【冷笑】" or "林夏（低声）：" before the words. */
const SPEAKER = new RegExp(
  `^[^\\r\\n:：【（(]{0,12}(?:【[^】]{0,48}】\\s*(?:${NOTE})?\\s*[:：]?|${NOTE}\\s*[:：]|[:：])\\s*`,
);
const NEXT_SPEAKER = /[\r\n；;]+\s*(?=[^\r\n:：【（(，。；;]{1,8}(?:【[^】]{0,48}】)?[:：])/;
const ONLY_SEEN = /^(?:纯?(?:静默|动作|反应)|动作无声|沉默)$/;

/** What a cell of a storyboard has between quotation marks. */
export const quotedLines = (cell: unknown): string[] =>
  [...asText(cell).matchAll(/[「『“"]([^」』”"\r\n]{1,120})[」』”"]/g)]
    .map(([, line]) => line.trim())
    .filter(Boolean);

/**
 * What such a cell quotes is read or only heard, unless a narrator says it; 无尘 is a name, and with 无线耳机 or 无论如何 a
 * line begins.
 */
const NOBODY_SPEAKS =
  /^\s*无(?:任何|人物?)?(?:\s*$|[台对]?词|[对旁]白|声|说话|[^\p{L}\p{N}])(?!.*(?:旁白|画外音|独白)[^「“"]{0,12}[:：])/su;
export const isSilentCell = (cell: unknown) => NOBODY_SPEAKS.test(asText(cell));

/** The lines of a cell; a dash, or "无台词", says that the shot is silent. */
export function linesOfCell(cell: unknown): string[] {
  if (isSilentCell(cell)) return [];
  const quoted = quotedLines(cell);
  if (quoted.length > 0) return quoted;
  return asText(cell).split(NEXT_SPEAKER).flatMap(plainLine);
}

function plainLine(given: string): string[] {
  const text = given.trim();
  if (SILENT.test(text) || NOT_SPOKEN.test(text)) return [];
  const line = text
    .replace(SPEAKER, "")
    .replace(/\s*\d+(?:\.\d+)?\s*(?:sec|s|秒)(?:[（(][^）)]{1,12}[）)])?\s*$/i, "")
    .replace(/[（(]\s*(?:约?\s*\d+\s*字|\d+(?:\.\d+)?\s*s[^）)]{0,10})\s*[）)]\s*$/i, "")
    .replace(new RegExp(NOTE, "g"), "")
    .trim();
  const isSaid = /[\p{L}\p{N}]/u.test(line) && !ONLY_SEEN.test(line) && !isSilentCell(line);
  return isSaid ? [line] : [];
}

const numberIn = (title: string) => Number(/(?:clip|段|第)\s*0*(\d+)/i.exec(title)?.[1] ?? 0);

/** What a table says for one segment; undefined when it does not speak of it. */
function linesOfSegment({ columns, rows }: NodeView, number: number): string[] | undefined {
  const column = Array.isArray(columns) ? columns.findIndex((heading) => SPOKEN.test(asText(heading))) : -1;
  if (column < 0 || !Array.isArray(rows)) return undefined;
  const cells: unknown[][] = rows.filter(Array.isArray);
  // A segment of several shots is named in each of them.
  const tag = new RegExp(`(?:^|[^\\p{L}\\p{N}])(?:clip|段|第)\\s*0*${number}(?!\\d)`, "iu");
  const tagged = cells.filter((row) => row.slice(0, 2).some((cell) => tag.test(asText(cell))));
  if (tagged.length > 0) return tagged.flatMap((row) => linesOfCell(row[column]));
  const first = new RegExp(`^\\s*(?:shot|clip|s|镜)?\\s*0*${number}(?!\\d)`, "i");
  const row = cells.find(([cell]) => first.test(asText(cell)));
  return row && linesOfCell(row[column]);
}

/** The lines that the storyboard on the canvas gives a segment; undefined when it has none for it. */
export async function storyboardLines(
  canvas: RunCanvas,
  { segmentIndex, title }: { segmentIndex: unknown; title: string },
): Promise<string[] | undefined> {
  const number = Math.trunc(Number(segmentIndex)) || numberIn(title);
  if (!(number > 0)) return undefined;
  const listed = await canvas.call("canvas_list_nodes", { type: "table", limit: MAX_TABLES });
  for (const { id } of nodesIn(listed)) {
    const table = nodeIn(await canvas.call("canvas_get_node", { id }));
    const lines = table && linesOfSegment(table, number);
    if (lines) return lines;
  }
  return undefined;
}
