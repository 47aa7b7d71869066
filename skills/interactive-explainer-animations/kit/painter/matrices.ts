import type { TurnFrame } from "../turning/records";
import { MATRIX_TOKEN } from "../turning/tokens";

/** The six numbers of an SVG or canvas transform. */
export type Matrix = ArrayLike<number>;

/** A fixed matrix, or the index of the role whose transform the frame holds. */
export type ChainLink = Matrix | number;

export const numbersIn = (text: string) =>
  (text.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number);

const listOf = ({ a, b, c, d, e, f }: DOMMatrixReadOnly): Matrix => [a, b, c, d, e, f];

/** B acts first. */
function product(A: Matrix | null, B: Matrix | null): Matrix | null {
  if (!A || !B) return A ?? B;
  return [
    A[0] * B[0] + A[2] * B[1],
    A[1] * B[0] + A[3] * B[1],
    A[0] * B[2] + A[2] * B[3],
    A[1] * B[2] + A[3] * B[3],
    A[0] * B[4] + A[2] * B[5] + A[4],
    A[1] * B[4] + A[3] * B[5] + A[5],
  ];
}

export function ownMatrix(element: Element): Matrix | null {
  const list = (element as SVGGraphicsElement).transform?.baseVal;
  let whole: Matrix | null = null;
  // Not `consolidate`, which would rewrite the markup that the export shows.
  for (let i = 0; i < (list?.numberOfItems ?? 0); i++) whole = product(whole, listOf(list.getItem(i).matrix));
  return whole;
}

function linkMatrix(link: ChainLink, frame: TurnFrame): Matrix | null {
  if (typeof link !== "number") return link;
  const text = frame.t[link];
  if (text === MATRIX_TOKEN) return frame.tm[link];
  const numbers = numbersIn(text);
  if (!numbers.length) return null;
  if (text.startsWith("translate")) return [1, 0, 0, 1, numbers[0], numbers[1] ?? 0];
  return text.startsWith("matrix") ? numbers : listOf(new DOMMatrix(text));
}

export function chainMatrix(chain: ChainLink[], frame: TurnFrame): Matrix | null {
  let whole: Matrix | null = null;
  for (const link of chain) whole = product(whole, linkMatrix(link, frame));
  return whole;
}
