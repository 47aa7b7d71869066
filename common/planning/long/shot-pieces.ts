/*
 * Divides the time from 0 to the film's total into adjoining pieces, each bounded by two borders
 * that carry their reason and evidence. Both exported functions start from the hard marks, split
 * what exceeds the maximum, join what is too short and finally limit the count. piecesPerShot
 * keeps source cuts as borders and evens out short tails; piecesWithInnerCuts packs first and
 * remembers the borders it removes as inner cuts. The steps append to the caller's `notes`, so the
 * notes read in the order of the work.
 */
import { smallestPair } from "../../seconds";
import { hundredths } from "../../values";
import type { BoundaryMark } from "./boundaries";

/*
 * Where a long film is split into generations. There are two reasons only: a cut in the source, which one take cannot
 * cross, and the length of a take. Pauses and changes of picture merely say where the second kind falls.
 */

export type CutReason = "start" | "event" | "model-limit" | "rebalanced" | "manual" | "end";
export type Mark = Omit<BoundaryMark, "kind">;

export interface Border {
  time: number;
  reason: CutReason;
  /**
   * The evidence; absent at the film's ends, at a bare limit and at a rebalanced middle.
   */
  mark?: Mark;
}

export interface Piece {
  from: Border;
  to: Border;
  /** The source's cuts that stay inside it. */
  inner: Border[];
}

export interface Splitting {
  total: number;
  min: number;
  max: number;
  maxShots: number;
  /** Cuts far enough from both ends of the film. */
  hard: Mark[];
  /** Every place where a split would do least harm. */
  soft: Mark[];
  /**
   * The caller's own array: it is appended to and must not be replaced.
   */
  notes: string[];
}

const lengthOf = ({ from, to }: Piece) => hundredths(to.time - from.time);
/**
 * Allows a hundredth over the limit: with a maximum of 15, 15.01 s passes and 15.02 s is split.
 */
const isTooLong = (start: number, end: number, max: number) =>
  hundredths(end - start) > hundredths(max + 0.01);

type Join = (earlier: Piece, later: Piece) => Piece;
/**
 * Forgets the border between the two, along with any inner cuts.
 */
const joined: Join = (earlier, later) => ({ from: earlier.from, to: later.to, inner: [] });
/**
 * The vanished border becomes an inner cut, unless the earlier piece is 0.05 s or shorter, when
 * the cut would sit practically on the start.
 */
const joinedWithCut: Join = (earlier, later) => ({
  from: earlier.from,
  to: later.to,
  inner: [...earlier.inner, ...(lengthOf(earlier) > 0.05 ? [later.from] : []), ...later.inner],
});

/**
 * Needs the marks in ascending order. Two marks give three pieces, and without marks the film is
 * one piece.
 */
function atomsBetween(marks: Mark[], total: number): Piece[] {
  const borders: Border[] = [
    { time: 0, reason: "start" },
    ...marks.map((mark): Border => ({ time: mark.time, reason: "event", mark })),
    { time: total, reason: "end" },
  ];
  return borders.slice(1).map((to, at) => ({ from: borders[at], to, inner: [] }));
}

/**
 * Compares each piece with what has been packed so far, so a joined piece counts with its full new
 * length.
 */
function joinWhere(pieces: Piece[], join: Join, belongs: (later: Piece, earlier: Piece) => boolean): Piece[] {
  const packed: Piece[] = [];
  for (const piece of pieces) {
    const earlier = packed.at(-1);
    if (earlier && belongs(piece, earlier)) packed[packed.length - 1] = join(earlier, piece);
    else packed.push(piece);
  }
  return packed;
}

/**
 * Joins backwards only, so a short first piece stays. A short piece also stays where the result
 * would exceed the maximum.
 */
const joinShort = (pieces: Piece[], join: Join, { min, max }: Splitting) =>
  joinWhere(
    pieces,
    join,
    (later, earlier) => lengthOf(later) < min && lengthOf(joined(earlier, later)) <= max,
  );

/** At the latest mark that fits, else at the bare limit. */
function splitLong(piece: Piece, { min, max, soft, notes }: Splitting): Piece[] {
  const pieces: Piece[] = [];
  let { from } = piece;
  // The count of 200 ends the loop if the pieces hardly advance; what is left then stays in one
  // piece.
  while (isTooLong(from.time, piece.to.time, max) && pieces.length < 200) {
    const [earliest, latest] = [hundredths(from.time + min), hundredths(from.time + max)];
    // Relies on `soft` being sorted by time. With a maximum of 15 and marks at 14 and 28, a film
    // of 40 s is split at 14, then, looking up to 29, at 28.
    const mark = soft.findLast(({ time }) => time > earliest && time <= latest);
    // Weight 3 marks a hard cut. A split there is an ordinary cut and needs no note.
    const isCut = mark?.weight === 3;
    if (!mark) notes.push(`${latest}s 处按模型上限切开：这一块里没有可用的段落边界`);
    else if (!isCut) notes.push(`${mark.time}s 按模型上限断开（挑在画面变化处，不是剪辑点）`);
    const to: Border = { time: mark?.time ?? latest, reason: isCut ? "event" : "model-limit", mark };
    pieces.push({ from, to, inner: [] });
    from = to;
  }
  // The rest keeps the original end, with its reason and mark.
  return [...pieces, { ...piece, from }];
}

/** 31 seconds become 15.5 and 15.5, not 30 and 1. */
function halveTails(pieces: Piece[], { min, notes }: Splitting) {
  // Runs from the end and changes the array in place; a splice touches no index that is still to
  // come.
  for (let at = pieces.length - 1; at > 0; at--) {
    if (lengthOf(pieces[at]) >= min) continue;
    const both = joined(pieces[at - 1], pieces[at]);
    const middle: Border = { time: hundredths((both.from.time + both.to.time) / 2), reason: "rebalanced" };
    const halves = [
      { ...both, to: middle },
      { ...both, from: middle },
    ];
    // With a minimum of 4, pieces of 4 and 3 would give halves of 3.5, so they become one piece of
    // 7 instead.
    const isEnough = halves.every((half) => lengthOf(half) >= min);
    pieces.splice(at - 1, 2, ...(isEnough ? halves : [both]));
    notes.push(
      isEnough ? `${lengthOf(both)}s 的尾段太短，已与上一段对半重分` : `尾段不足 ${min}s，已并入上一段`,
    );
  }
}

/**
 * Ranks the count above the length: a joined pair is not checked against the maximum. Lengths of
 * 10, 4 and 16 with two allowed become 14 and 16.
 */
function limitCount(pieces: Piece[], join: Join, { maxShots, notes }: Splitting, how: string): Piece[] {
  while (pieces.length > maxShots) {
    const at = smallestPair(pieces, lengthOf);
    pieces.splice(at, 2, join(pieces[at], pieces[at + 1]));
    notes.push(`段数超过 ${maxShots}，已合并相邻的两段${how}`);
  }
  return pieces;
}

/** One generation for each shot of the source. */
export function piecesPerShot(splitting: Splitting): Piece[] {
  const { min, notes } = splitting;
  const kept: Mark[] = [];
  for (const mark of splitting.hard) {
    // Measured from the last cut that was kept, or from the film's start, so a skipped cut does
    // not shift the measure.
    if (hundredths(mark.time - (kept.at(-1)?.time ?? 0)) >= min) kept.push(mark);
    else notes.push(`跳过 ${mark.time}s 的断点：切出来不足 ${min} 秒`);
  }
  const atoms = joinShort(atomsBetween(kept, splitting.total), joined, splitting);
  const split = atoms.flatMap((atom) => splitLong(atom, splitting));
  // Runs again because splitting leaves rests. It must come before halveTails, which then handles
  // just the tails that did not fit into their neighbour.
  const pieces = joinShort(split, joined, splitting);
  halveTails(pieces, splitting);
  return limitCount(pieces, joined, splitting, "控制生成次数");
}

/** As many of the source's shots in one generation as fit. */
export function piecesWithInnerCuts(splitting: Splitting): Piece[] {
  // With a maximum of 15 and cuts at 5, 10 and 20 in 26 s, the first piece runs to 10 with 5
  // inside; reaching 20 would be too long, and so would 10 to 26.
  const packed = joinWhere(
    atomsBetween(splitting.hard, splitting.total),
    joinedWithCut,
    (later, earlier) => !isTooLong(earlier.from.time, later.to.time, splitting.max),
  );
  const split = packed.flatMap((generation) => {
    // Packed pieces fit the maximum, so what gets split here is a single stretch without inner
    // cuts.
    const pieces = splitLong(generation, splitting);
    if (pieces.length === 1) return pieces;
    // The starts lose their marks, so these pieces no longer name evidence for where they begin.
    return pieces.map((piece) => ({ ...piece, from: { ...piece.from, mark: undefined } }));
  });
  const pieces = joinShort(split, joinedWithCut, splitting);
  return limitCount(pieces, joinedWithCut, splitting, "并把交界降为段内剪辑点").map(
    ({ from, to, inner }) => ({
      from: from.reason === "start" ? from : { ...from, reason: "model-limit" },
      to: to.mark ? { ...to, reason: "event" } : to,
      inner,
    }),
  );
}
