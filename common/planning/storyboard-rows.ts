import { cleanText, trimmedText } from "../values";
import { COUNT_FIGURE, parseRowSeconds } from "./storyboard-times";

const CLIP = /^(\s*(?:clip|段)\s?)(\d{1,3})/i;

/** The clip that a row of a drama's storyboard belongs to; 0 when it names none. */
export const extractRowClipNumber = (row: readonly unknown[]) =>
  Number(CLIP.exec(trimmedText(row[1]))?.[2] ?? 0);

export const rowsOfClip = (rows: readonly string[][], clip: number) =>
  rows.filter((row) => extractRowClipNumber(row) === clip);

export type ClipNumbers = (clip: number) => number;

/** "Clip03" becomes "Clip04", and "Clip3" becomes "Clip4". */
const withNumber = (text: string, place: RegExp, numberOf: ClipNumbers) =>
  text.replace(place, (_, name: string, digits: string) => {
    const width = Math.min(digits.length, 2);
    return name + String(numberOf(Number(digits))).padStart(width, "0");
  });

/** The rows with other numbers for their clips. */
export const renumbered = (rows: readonly string[][], numberOf: ClipNumbers) =>
  rows.map((row) => (CLIP.test(row[1] ?? "") ? row.with(1, withNumber(row[1]!, CLIP, numberOf)) : row));

/** The title of a clip or of one of its keyframes. */
export const renumberedTitle = (title: string, numberOf: ClipNumbers) =>
  withNumber(title, /(clip[\s_-]?)(\d{1,3})/i, numberOf);

/** No storyboard has as many clips: numbers from here on are those of clips that it has lost. */
const LOST = 100;

const clipsIn = (rows: readonly string[][]) => [...new Set(rows.map(extractRowClipNumber))].filter(Boolean);

/** What a shot tells, wherever it stands in its film: without all numbers and times, and what its part is there. */
const shotIn = ([, , ...cells]: string[]) =>
  cells
    .map((cell) => cell.replace(/\d+(?:\.\d+)?/g, ""))
    .filter(Boolean)
    .join("\n");

/**
 * Which numbers clips have in the storyboard as it is now. One is known by most of its shots; where these were all told
 * anew, it keeps its number, unless another has that now: then the storyboard has lost it. `otherwise` may know better.
 */
export function clipNumbers(
  before: string[][] = [],
  now: string[][] = [],
  otherwise?: ClipNumbers,
): ClipNumbers {
  const [earlier, present] = [filledRows(before), filledRows(now)];
  const known = clipsIn(earlier);
  const shotsOf = (rows: string[][], clip: number) => rowsOfClip(rows, clip).map(shotIn);
  const planned = clipsIn(present).map((clip) => ({ clip, shots: shotsOf(present, clip) }));
  const alike = known
    .flatMap((old) => {
      const own = shotsOf(earlier, old);
      return planned.map(({ clip, shots }) => {
        const shared = own.filter((shot) => shots.includes(shot)).length;
        return { old, clip, shared, isSame: shared * 2 >= own.length };
      });
    })
    .filter(({ isSame }) => isSame)
    .sort((a, b) => b.shared - a.shared || Math.abs(a.clip - a.old) - Math.abs(b.clip - b.old));
  const found = new Map<number, number>();
  const taken = new Set<number>();
  for (const { old, clip } of alike) {
    if (found.has(old) || taken.has(clip)) continue;
    found.set(old, clip);
    taken.add(clip);
  }
  const lost = (clip: number) => {
    let number = clip + LOST;
    while (known.includes(number)) number += LOST;
    return number;
  };
  return (clip) => found.get(clip) ?? otherwise?.(clip) ?? (taken.has(clip) ? lost(clip) : clip);
}

/** A clip knows neither the number of a shot in its film nor when it begins there, only how long it lasts. */
export const lengthIn = (cell: string) => parseRowSeconds("", cell) || cleanText(cell).replace(/\d+/, "");
/** 「趁热。」（2字） says the same with another count. */
const COUNTED = new RegExp(`\\s*[（(]\\s*${COUNT_FIGURE}\\s*[）)]`, "g");
const toldIn = ([time = "", name = "", ...cells]: string[] = []) => [
  lengthIn(time),
  name.replace(CLIP, ""),
  ...cells.map((cell) => cell.replace(COUNTED, "")),
];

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

/** Which numbers clips have in the storyboard by the rows that each was written from. */
export const numbersByRows = (clips: readonly Clip[], now?: string[][], otherwise?: ClipNumbers) =>
  clipNumbers(
    clips.flatMap(({ segment_index: clip = 0, filmed: { rows = [] } = {} }) =>
      clip > 0 ? renumbered(rows, () => clip) : [],
    ),
    now,
    otherwise,
  );

/**
 * What a film's clips were written from. Each keeps its own rows, so that an undo takes these back with its words; the
 * table knows those of clips that have none. `now`: a clip that the storyboard had lost is in the film again with it.
 */
export function filmedRows(rows: string[][] = [], clips: readonly Clip[] = [], now: string[][] = []) {
  const known = renumbered(rows, clipNumbers(rows, now));
  const own = new Map(
    clips.flatMap(({ segment_index: clip = 0, filmed }) =>
      filmed?.rows ? [[clip, renumbered(filmed.rows, () => clip)]] : [],
    ),
  );
  return [...new Set([...known, ...now].map(extractRowClipNumber))].flatMap(
    (clip) => own.get(clip) ?? rowsOfClip(known, clip),
  );
}

export const changedShots = (before?: string[][], now?: string[][], clip = 0) =>
  storyboardChanges(before, now)(clip);
