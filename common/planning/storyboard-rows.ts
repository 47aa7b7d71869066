import { cleanText, trimmedText } from "../values";
import { parseRowSeconds } from "./storyboard-times";

/** The clip that a row of a drama's storyboard belongs to; 0 when it names none. */
export const extractRowClipNumber = (row: readonly unknown[]) =>
  Number(/^(?:clip|段)\s?(\d{1,3})/i.exec(trimmedText(row[1]))?.[1] ?? 0);

export const rowsOfClip = (rows: readonly string[][], clip: number) =>
  rows.filter((row) => extractRowClipNumber(row) === clip);

/** A clip knows neither the number of a shot in its film nor when it begins there, only how long it lasts. */
export const lengthIn = (cell: string) => parseRowSeconds("", cell) || cleanText(cell).replace(/\d+/, "");
const toldIn = ([time = "", ...cells]: string[] = []) => [lengthIn(time), ...cells.map(cleanText)];

/** Without the empty rows and columns, which the table's menu adds. */
function filledRows(rows: string[][]): string[][] {
  const isFilled = (_: string, column: number) => rows.some((row) => cleanText(row[column]));
  return rows.filter((row) => row.some(cleanText)).map((row) => row.filter(isFilled));
}

/** In a new column only the shots that say something there are others than before. */
function isSame(one: string[] | undefined, other: string[] | undefined): boolean {
  const [old, fresh] = [toldIn(one), toldIn(other)];
  const told = (cells: unknown[]) => (old.length === fresh.length ? cells : cells.filter(Boolean)).join("\n");
  return told(old) === told(fresh);
}

/** The shots of a clip that its storyboard now tells otherwise, with those that have come or gone. */
export function changedShots(before: string[][] = [], now: string[][] = [], clip = 0): string[][] {
  const [old, fresh] = [before, now].map((rows) => rowsOfClip(filledRows(rows), clip));
  const longer = old!.length > fresh!.length ? old! : fresh!;
  return longer.filter((_, index) => !isSame(old![index], fresh![index]));
}
