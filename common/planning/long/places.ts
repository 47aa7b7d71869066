import { promptMarkers, replaceMarkers } from "../../prompts/prompt-tokens";

/* A text that was changed is known by its places: what stands where a piece stood is that piece now, whatever it says. */

/** Stretches of a text that all end at the same places: the longest and, down to a certain length, its ends. */
interface Stretches {
  length: number;
  /** The first of these places. */
  end: number;
  /** Its shorter ends, which have further places. */
  shorter?: Stretches;
  /** With one more sign. */
  next: Map<number, Stretches>;
}

/** A suffix automaton, from the empty stretch on: to compare each sign with each stops the page for seconds. */
function stretchesOf(text: string): Stretches {
  const empty: Stretches = { length: 0, end: 0, shorter: undefined, next: new Map() };
  let last = empty;
  for (let end = 1; end <= text.length; end++) {
    const sign = text.charCodeAt(end - 1);
    const whole: Stretches = { length: end, end, shorter: empty, next: new Map() };
    let from: Stretches | undefined = last;
    for (; from && !from.next.has(sign); from = from.shorter) from.next.set(sign, whole);
    const known = from?.next.get(sign);
    if (from && known) whole.shorter = known;
    if (from && known && known.length > from.length + 1) {
      // Of these, only the shorter ones end here, too.
      const ends = { ...known, length: from.length + 1, next: new Map(known.next) };
      whole.shorter = known.shorter = ends;
      for (; from?.next.get(sign) === known; from = from.shorter) from.next.set(sign, ends);
    }
    last = whole;
  }
  return empty;
}

/** The longest stretch that both texts have: from `at` on in the one, from `now` on in the other. */
export function longestKept(was: string, now: string) {
  let longest = { at: 0, now: 0, length: 0 };
  let stretch = stretchesOf(now);
  let length = 0;
  for (let at = 0; at < was.length; at++) {
    const sign = was.charCodeAt(at);
    while (stretch.shorter && !stretch.next.has(sign)) {
      stretch = stretch.shorter;
      length = stretch.length;
    }
    const longer = stretch.next.get(sign);
    if (!longer) continue;
    stretch = longer;
    length += 1;
    if (length > longest.length) longest = { at: at + 1 - length, now: longer.end - length, length };
  }
  return longest;
}

/** Whether the second is the first with changes. Two texts of their own have fewer signs in a row in common. */
export const isChangedText = (was: string, now: string) => longestKept(was, now).length >= 8;

/** One that stands in both texts, and once in each. */
function pieceKept(was: string, now: string, pieces: string[]) {
  const isOnce = (text: string, piece: string) => {
    const at = text.indexOf(piece);
    return at >= 0 && at === text.lastIndexOf(piece);
  };
  const piece = pieces.find((one) => isOnce(was, one) && isOnce(now, one));
  if (!piece) return undefined;
  return { at: was.indexOf(piece), now: now.indexOf(piece), length: piece.length };
}

/**
 * Where each sign of the first text is in the second; -1 where it is gone. Whole pieces are found first, then the longest
 * stretches: so a sentence that was deleted takes nothing of its neighbours along.
 */
function placesOf(was: string, now: string, pieces: string[], from = 0): number[] {
  const { at, now: place, length } = pieceKept(was, now, pieces) ?? longestKept(was, now);
  if (length === 0) return was.split("").map(() => -1);
  return [
    ...placesOf(was.slice(0, at), now.slice(0, place), pieces, from),
    ...Array.from({ length }, (_, sign) => from + place + sign),
    ...placesOf(was.slice(at + length), now.slice(place + length), pieces, from + place + length),
  ];
}

export interface Piece {
  kind: string;
  text: string;
  /** The signs before it, by which it is found. */
  opening?: string;
  /** What is typed right before or behind a piece belongs to it, but not to a name. */
  isName?: boolean;
}

/** A piece of a text, or what stands between two of them, which is of no kind. */
export interface Part {
  kind?: string;
  was: string;
  now: string;
  /** Of `now`, the signs that are new. */
  typed: string;
}

/**
 * All parts of a text that was `written`, with what stands in their places now. The pieces stand in it word for word and in
 * their order, or not at all. What was typed between two that touch begins the second: 白发。 and 推开门, changed to
 * 红发。慢慢推开门, are 红发。 and 慢慢推开门.
 */
export function partsOf(written: string, prompt: string, pieces: Piece[], names: string[] = []): Part[] {
  let end = 0;
  const found: (Omit<Piece, "text" | "opening"> & { from: number; to: number })[] = [];
  for (const { text, opening = "", ...piece } of pieces) {
    const at = text ? written.indexOf(opening + text, end) : -1;
    if (at < 0) continue;
    end = at + opening.length + text.length;
    found.push({ ...piece, from: end - text.length, to: end });
  }
  const whole = found.filter(({ isName }) => !isName).map(({ from, to }) => written.slice(from, to));
  whole.sort((a, b) => b.length - a.length);
  // The ids of two marks have much in common, as 孟师傅 has with 裴老师, but nothing of the one is left in the other.
  const marks = [...new Set(promptMarkers(written + prompt).map(({ refId }) => refId))];
  const known = names.toSorted((a, b) => b.length - a.length);
  const signsOf = (one: string, { length }: string) =>
    String.fromCharCode(0xe000 + [...marks, ...known].indexOf(one)).repeat(length);
  const apart = (text: string) =>
    known.reduce((rest, name) => rest.replaceAll(name, signsOf(name, name)), replaceMarkers(text, signsOf));
  const places = placesOf(apart(written), apart(prompt), whole.map(apart));
  const isKept = (place = 0) => place >= 0;
  /** Where a border is now: behind the sign before it, or else before the next; where that is gone, at the other. */
  function borderOf(at: number, isBehind: boolean): number {
    const stays = isBehind ? isKept(places[at - 1]) : !isKept(places[at]);
    return stays
      ? (places.slice(0, at).findLast(isKept) ?? -1) + 1
      : (places.slice(at).find(isKept) ?? prompt.length);
  }
  const kept = new Set(places);
  const parts: Part[] = [];
  let [last, lastNow] = [0, 0];
  function add(kind: string | undefined, to: number, border: number) {
    // Where nothing is left of several pieces, the border of one may lie before that of the last.
    const toNow = Math.max(border, lastNow);
    const now = prompt.slice(lastNow, toNow);
    const typed = now.split("").filter((_, at) => !kept.has(lastNow + at));
    parts.push({ kind, was: written.slice(last, to), now, typed: typed.join("") });
    [last, lastNow] = [to, toNow];
  }
  for (const [at, { kind, from, to, isName = false }] of found.entries()) {
    const next = found[at + 1];
    add(undefined, from, at > 0 && from === last ? lastNow : borderOf(from, !isName));
    // Where the words behind a name are gone, too, what stands there now is theirs.
    const isRewritten = isName && !isKept(places[to - 1]) && !isKept(places[to]);
    add(kind, to, isRewritten ? lastNow : borderOf(to, next?.from === to ? !next.isName : isName));
  }
  add(undefined, written.length, prompt.length);
  return parts;
}

/**
 * What a text has in the place of each line that was `planned`, whatever it says there; nothing when it is another text. With
 * fewer or more lines, it is a changed one where most of half of them is left.
 */
export function linesInPlace(planned: string[], text: string): string[] | undefined {
  const lines = [/\n/, /\s*\n\s*/].map((end) => text.split(end));
  const oneEach = lines.find(({ length }) => length === planned.length);
  if (oneEach) return oneEach.map((line) => line.trim());
  const isLeft = (line: string) => longestKept(line, text).length * 2 > line.length;
  if (planned.filter(isLeft).length * 2 < planned.length) return undefined;
  const pieces = planned.map((line) => ({ kind: "line", text: line }));
  const parts = partsOf(planned.join("\n"), text, pieces);
  let begun = "";
  return planned.map((_, at) => {
    const [line, end] = parts.slice(2 * at + 1);
    const now = begun + line.now + end.now;
    // No sentence is torn apart.
    const isBegun = at < planned.length - 1 && /[\p{L}\p{N}，、]$/u.test(now);
    begun = isBegun ? now : "";
    return isBegun ? "" : now.trim();
  });
}
