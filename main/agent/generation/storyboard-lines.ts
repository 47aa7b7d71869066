import { COLON, isLine } from "../../../common/prompts/turns";
import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { asText, fieldsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";

const MAX_TABLES = 8;
const SPOKEN = /台词|对白|dialogue/i;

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
    .replace(/[（(]\s*(?:约?\s*\d+\s*字|\d+(?:\.\d+)?\s*s[^）)]{0,10})\s*[）)]\s*$/i, "")
    .replace(new RegExp(NOTE, "g"), "")
    .trim();
  return isLine(line) ? [line] : [];
}

const numberIn = (title: string) => Number(/(?:clip|段|第)\s*0*(\d+)/i.exec(title)?.[1] ?? 0);

/** The third shot of the first clip is no third clip. */
const OF_CLIP = /(?:^|[^\p{L}\p{N}])(?:clip|段)\s*\d/iu;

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
  const row = cells.find(
    (row) => first.test(asText(row[0])) && !row.slice(0, 2).some((cell) => OF_CLIP.test(asText(cell))),
  );
  return row && linesOfCell(row[column]);
}

export interface Segment {
  segmentIndex: unknown;
  title: string;
  film?: unknown;
  /** The node of its film's storyboard, where the run knows it. */
  storyboard?: string;
}

/** The lines that the storyboard on the canvas gives a segment; undefined when it has none for it. */
export async function storyboardLines(
  canvas: RunCanvas,
  { segmentIndex, title, film, storyboard }: Segment,
): Promise<string[] | undefined> {
  const number = Math.trunc(Number(segmentIndex)) || numberIn(title);
  if (!(number > 0)) return undefined;
  const listed = await canvas.call("canvas_list_nodes", { type: "table", limit: MAX_TABLES });
  const ids = new Set([storyboard, ...nodesIn(listed).map(({ id }) => id)]);
  for (const id of ids) {
    const table = id && nodeIn(await canvas.call("canvas_get_node", { id, with_baseline: true }));
    if (!table) continue;
    const { filmed } = fieldsOf(table);
    // What is said in a film is asked of its own clips alone.
    if (id !== storyboard && filmed && !(film && fieldsOf(filmed).film === film)) continue;
    const lines = linesOfSegment(table, number);
    if (lines) return lines;
  }
  return undefined;
}
