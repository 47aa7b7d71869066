/*
 * Reads the rows of a table into Shot records for the checks. rolesOf first decides which column
 * holds what, then readShots walks the rows in order with a running clock that gives each shot its
 * start. A second pass adds the film's length and the lead, which are known only after the last
 * row. Rows must therefore stand in playing order.
 */
import { parseRowTimeBounds, resolveRowDurations } from "../../../common/planning/storyboard-times";
import { countSpokenChineseChars, extractSpeakerPrefix, extractSpokenLine } from "./lines";
import {
  ACTION_COLUMN,
  COLUMNS,
  detectClipTailRowFlags,
  findColumnIndex,
  inferDialogueColIdx,
  RANGE_COLUMN,
  SECONDS_COLUMN,
  type Table,
} from "./table";

/** A row with all that the checks ask of it. */
export interface Shot {
  shotNo: number;
  isLastShot: boolean;
  /** The lead has the last word. */
  isLead: boolean;
  isClipTailShot: boolean;
  /** 0 when the table does not tell. */
  shotSec: number;
  speechSec: number;
  /** When it begins, and how long the film is. */
  accSec: number;
  totalSec: number;
  actionText: string;
  lineText: string;
  speaker: string;
  spoken: string;
  rowSpoken: number;
}

/** By their names, or in a table without any by what the cells hold. */
function rolesOf({ columns, rows }: Table) {
  const [first = []] = rows;
  const isNamed = columns.length > 0;
  const inferred = inferDialogueColIdx(columns, rows);
  // If no dialogue column can be inferred, the last but one of COLUMNS is taken, or the last cell
  // of a shorter row.
  const line = inferred >= 0 ? inferred : Math.min(COLUMNS.length - 2, first.length - 1);
  const range = isNamed
    ? findColumnIndex(columns, RANGE_COLUMN)
    : first.slice(0, 3).findIndex((cell) => parseRowTimeBounds(cell));
  const guessedAction = line >= 4 && first.length >= 6 ? 3 : 2;
  const action = isNamed ? findColumnIndex(columns, ACTION_COLUMN) : guessedAction;
  const seconds = findColumnIndex(columns, SECONDS_COLUMN);
  // The dialogue column is not read a second time as picture or seconds; index -1 yields an
  // undefined cell, which counts as not given.
  const unlessLine = (index: number) => (index === line ? -1 : index);
  // Without a recognised time column the first cell is tried.
  return { line, range: Math.max(0, range), action: unlessLine(action), seconds: unlessLine(seconds) };
}

export function readShots(table: Table, isDuanju = true): Shot[] {
  const roles = rolesOf(table);
  const tails = detectClipTailRowFlags(table.rows);
  let clock = 0;
  const shots = table.rows.map((row, index) => {
    const lineText = (row[roles.line] ?? "").trim();
    const { sec, speechSec } = resolveRowDurations({
      rangeText: row[roles.range],
      secCellText: row[roles.seconds],
      lineText,
      isDuanju,
    });
    const accSec = clock;
    // Rounding keeps sums such as 0.1 + 0.2 from drifting, since later checks compare starts with
    // limits. A row of unknown length does not move the clock.
    clock = Number((clock + (sec || 0)).toFixed(6));
    return {
      shotNo: index + 1,
      isLastShot: index === table.rows.length - 1,
      isClipTailShot: tails[index],
      shotSec: sec || 0,
      speechSec: speechSec || 0,
      accSec,
      actionText: row[roles.action] ?? "",
      lineText,
      speaker: extractSpeakerPrefix(lineText),
      spoken: extractSpokenLine(lineText),
      rowSpoken: countSpokenChineseChars(lineText),
    };
  });
  const lead = shots.at(-1)?.speaker;
  // If nobody is named in the last shot, no shot belongs to a lead.
  return shots.map((shot) => ({ ...shot, totalSec: clock, isLead: !!lead && shot.speaker === lead }));
}
