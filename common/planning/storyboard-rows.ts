import { cleanText, trimmedText } from "../values";
import { parseRowSeconds } from "./storyboard-times";

/** The clip that a row of a drama's storyboard belongs to; 0 when it names none. */
export const extractRowClipNumber = (row: readonly unknown[]) =>
  Number(/^(?:clip|段)\s?(\d{1,3})/i.exec(trimmedText(row[1]))?.[1] ?? 0);

export const rowsOfClip = (rows: readonly string[][], clip: number) =>
  rows.filter((row) => extractRowClipNumber(row) === clip);

/** A clip knows neither the number of a shot in its film nor when it begins there, only how long it lasts. */
export const lengthIn = (cell: string) => parseRowSeconds("", cell) || cleanText(cell).replace(/\d+/, "");
const toldIn = ([time = "", ...cells]: string[] = []) => [lengthIn(time), ...cells];

/** Without the empty rows and columns, which the table's menu adds. */
function filledRows(rows: string[][]): string[][] {
  const texts = rows.map((row) => row.map(cleanText)).filter((row) => row.some(Boolean));
  const filled = new Set(texts.flatMap((row) => row.flatMap((text, column) => (text ? column : []))));
  return texts.map((row) => row.filter((_, column) => filled.has(column)));
}

/** In a new column only the shots that say something there are others than before. */
function isSame(one: string[] | undefined, other: string[] | undefined): boolean {
  const [old, fresh] = [toldIn(one), toldIn(other)];
  const told = (cells: unknown[]) => (old.length === fresh.length ? cells : cells.filter(Boolean)).join("\n");
  return told(old) === told(fresh);
}

/** Answers for each clip its shots that the storyboard now tells otherwise, with those that have come or gone. */
export function storyboardChanges(before: string[][] = [], now: string[][] = []) {
  const [earlier, present] = [filledRows(before), filledRows(now)];
  return (clip: number): string[][] => {
    const [old, fresh] = [rowsOfClip(earlier, clip), rowsOfClip(present, clip)];
    const longer = old.length > fresh.length ? old : fresh;
    return longer.filter((_, index) => !isSame(old[index], fresh[index]));
  };
}

interface Clip {
  segment_index?: number;
  filmed?: { rows?: string[][] };
}

/**
 * What a film's clips were written from. Each keeps its own rows, so that an undo takes these back with its words; the
 * table knows those of clips that have none. `now`: a clip that the storyboard had lost is in the film again with it.
 */
export function filmedRows(rows: string[][] = [], clips: readonly Clip[] = [], now: string[][] = []) {
  const own = new Map(
    clips.flatMap(({ segment_index = 0, filmed }) => (filmed?.rows ? [[segment_index, filmed.rows]] : [])),
  );
  return [...new Set([...rows, ...now].map(extractRowClipNumber))].flatMap(
    (clip) => own.get(clip) ?? rowsOfClip(rows, clip),
  );
}

export const changedShots = (before?: string[][], now?: string[][], clip = 0) =>
  storyboardChanges(before, now)(clip);
