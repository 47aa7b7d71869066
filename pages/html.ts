import { servedAddress } from "../common/addresses";
import { escapeHtml, type IconName, icon as iconMarkup } from "./markup";

/** Markup in which every inserted value has been escaped. */
export class Markup {
  constructor(readonly text: string) {}
  /** So that it can stand inside markup that is still escaped by hand. */
  toString() {
    return this.text;
  }
}

type Piece = Markup | string | number | boolean | null | undefined | Piece[];

function written(piece: Piece, before = ""): string {
  if (piece instanceof Markup) return piece.text;
  if (Array.isArray(piece)) return piece.map((one) => written(one)).join("");
  return piece === false && !/aria-[a-z]+="$/.test(before) ? "" : escapeHtml(piece);
}

/** False and absent values leave nothing; only of a state, like `aria-pressed`, false is told. */
export const html = (parts: TemplateStringsArray, ...pieces: Piece[]) =>
  new Markup(parts.map((part, at) => part + written(pieces[at], part)).join(""));

/** For markup that was written as plain text, each value escaped by hand. New markup does not need it. */
export const escapedByHand = (text: string) => new Markup(text);

export const icon = (name: IconName, extraClass = "") => new Markup(iconMarkup(name, extraClass));
export const served = (address: string) => servedAddress(address, location.port);
