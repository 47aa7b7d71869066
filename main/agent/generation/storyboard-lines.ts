import { columnOfLines, linesOfCell } from "../../../common/planning/storyboard-lines";
import { type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { asText, fieldsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";

const MAX_TABLES = 8;
const numberIn = (title: string) => Number(/(?:clip|段|第)\s*0*(\d+)/i.exec(title)?.[1] ?? 0);

/** The third shot of the first clip is no third clip. */
const OF_CLIP = /(?:^|[^\p{L}\p{N}])(?:clip|段)\s*\d/iu;

/** What a table says for one segment; undefined when it does not speak of it. */
function linesOfSegment({ columns, rows }: NodeView, number: number): string[] | undefined {
  const column = Array.isArray(columns) ? columnOfLines(columns) : -1;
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
