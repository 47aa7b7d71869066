import {
  columnOfLines,
  linesOfCell,
  normalizeDialogueForMatch,
} from "../../../common/planning/storyboard-lines";
import { parseRowSeconds } from "../../../common/planning/storyboard-times";
import { isVoice, type NodeView, nodeIn, nodesIn } from "../../../common/records/node-view";
import { asText, fieldsOf } from "../../../common/values";
import type { RunCanvas } from "../../base/tools/record";
import { readReferenceNodes } from "./references";

const MAX_TABLES = 8;
const numberIn = (title: string) => Number(/(?:clip|段|第)\s*0*(\d+)/i.exec(title)?.[1] ?? 0);

/** The third shot of the first clip is no third clip. */
const OF_CLIP = /(?:^|[^\p{L}\p{N}])(?:clip|段)\s*\d/iu;

interface Told {
  lines: string[];
  /** There is time for the next shot, too: clips join several, and their numbers are not those of the rows. */
  isJoined?: boolean;
}

/** What a table says for one segment; undefined when it does not speak of it. */
function toldOf({ columns, rows }: NodeView, number: number, seconds: number): Told | undefined {
  const column = Array.isArray(columns) ? columnOfLines(columns) : -1;
  if (column < 0 || !Array.isArray(rows)) return undefined;
  const cells: unknown[][] = rows.filter(Array.isArray);
  // A segment of several shots is named in each of them; 第2镜 is one shot.
  const tag = new RegExp(`(?:^|[^\\p{L}\\p{N}])(?:clip|段|第(?!\\s*\\d+\\s*镜))\\s*0*${number}(?!\\d)`, "iu");
  const tagged = cells.filter((row) => row.slice(0, 2).some((cell) => tag.test(asText(cell))));
  if (tagged.length > 0) return { lines: tagged.flatMap((row) => linesOfCell(row[column])) };
  const first = new RegExp(`^\\s*(?:shot|clip|s|镜|第)?\\s*0*${number}(?!\\d)`, "i");
  const at = cells.findIndex(
    (row) => first.test(asText(row[0])) && !row.slice(0, 2).some((cell) => OF_CLIP.test(asText(cell))),
  );
  if (at < 0) return undefined;
  const times = columns!.findIndex((heading) => /时长|时间|秒/.test(asText(heading)));
  const [own, next] = cells
    .slice(at, at + 2)
    .map(({ [times]: cell }) => parseRowSeconds("", cell) || parseRowSeconds(cell));
  return { lines: linesOfCell(cells[at][column]), isJoined: own + next <= seconds };
}

/** What the narrations on the canvas read out. A voice that was cut from a film has its line from there. */
async function narrated(canvas: RunCanvas): Promise<string> {
  const sounds = nodesIn(await canvas.call("canvas_list_nodes", { type: "audio" })).map(({ id }) => id);
  // The newest first: no more than some are read.
  const nodes = await readReferenceNodes(sounds.reverse(), canvas);
  return nodes
    .filter((node) => isVoice(node) && !node.upstream?.some(({ type }) => type === "video"))
    .map(({ prompt }) => prompt)
    .join("\n");
}

export interface Segment {
  segmentIndex: unknown;
  title: string;
  prompt: string;
  seconds: number;
  film?: unknown;
  /** The node of its film's storyboard, where the run knows it. */
  storyboard?: string;
}

const isIn = (text: string, line: string) =>
  normalizeDialogueForMatch(text).includes(normalizeDialogueForMatch(line));

/**
 * The lines that the storyboard on the canvas gives a segment; undefined when it has none for it. What its prompt leaves out
 * is not among them where it is said elsewhere.
 */
export async function storyboardLines(
  canvas: RunCanvas,
  { segmentIndex, title, prompt, seconds, film, storyboard }: Segment,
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
    const told = toldOf(table, number, seconds);
    if (!told) continue;
    const missing = told.lines.filter((line) => !isIn(prompt, line));
    if (missing.length === 0) return told.lines;
    const read = told.isJoined ? undefined : await narrated(canvas);
    const isElsewhere = (line: string) => missing.includes(line) && (read === undefined || isIn(read, line));
    return told.lines.filter((line) => !isElsewhere(line));
  }
  return undefined;
}
