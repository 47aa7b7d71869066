/** What the publisher runs in a creator page. These find, read and scroll; every press and sign comes as input. */
import type { Kit, Point } from "../page/kit";
import type { FIELDS } from "./signs";

export type FieldName = keyof typeof FIELDS;

/** The page's short texts, among which its notices are. */
export const readNotices = ({ worded }: Kit) => ({
  href: location.href,
  notices: worded()
    .map(({ words }) => words)
    .filter((words) => words.length <= 120),
});

/** Where to press the last control with these words, which is the form's when a menu has one too. */
export function aimAtControl({ worded, aim }: Kit, words: RegExp): Point | "absent" | "disabled" | "covered" {
  const found = worded().filter((one) => words.test(one.words));
  const buttons = found.filter(({ element }) => element.closest('button, [role="button"]'));
  const element = (buttons.at(-1) ?? found.at(-1))?.element;
  if (!element) return "absent";
  if (element.closest(':disabled, [aria-disabled="true"], .disabled')) return "disabled";
  return aim(element) ?? "covered";
}

/** Holds the field under its name: by its placeholder, or the one at a place that was pointed out. */
export function holdField(
  kit: Kit,
  name: FieldName,
  { kinds, hint }: (typeof FIELDS)[FieldName],
  at?: Point,
) {
  const hintOf = (field: Element) =>
    [field, field.firstElementChild]
      .flatMap((one) =>
        ["placeholder", "data-placeholder", "aria-label"].map((key) => one?.getAttribute(key)),
      )
      .join(" ");
  const fields = kit.all(kinds).filter(kit.visible);
  // An editor often draws its placeholder itself; the only one in the page is the body's.
  const only = name === "body" && fields.length === 1 ? fields[0] : undefined;
  kit.held[name] = at
    ? (kit.elementAt(at.x, at.y)?.closest<HTMLElement>(kinds) ?? undefined)
    : (fields.find((field) => hint.test(hintOf(field))) ?? only);
  return kit.held[name] !== undefined;
}

export const aimAtField = ({ held, aim }: Kit, name: FieldName) => (held[name] ? aim(held[name]) : null);

/** Selects what the field holds; false when the keyboard is somewhere else. */
export function selectField({ held, focused, selectContent }: Kit, name: FieldName): boolean {
  const field = held[name];
  if (!field?.contains(focused())) return false;
  selectContent(field);
  return true;
}

export function readField({ held, seenText }: Kit, name: FieldName): string {
  const field = held[name];
  if (!field?.isConnected) return "";
  return "value" in field ? String(field.value) : seenText(field);
}

/** The box of the declaration: whether it is ticked, and where to press it. Null when the page has none. */
export function findAiBox(kit: Kit, words: RegExp, at?: Point) {
  const kinds = '[type="checkbox"], [type="radio"], [role="checkbox"], [role="radio"], [role="switch"]';
  const placeOf = (box: HTMLInputElement) => box.labels?.[0] ?? box.parentElement ?? box;
  const wordsOf = (box: HTMLInputElement) => {
    // Words that several boxes share say nothing of this one.
    const isAlone = placeOf(box).querySelectorAll(kinds).length <= 1;
    return kit.fold(
      box.getAttribute("aria-label") || box.textContent || (isAlone ? placeOf(box).textContent : ""),
    );
  };
  const pointed = at && kit.elementAt(at.x, at.y);
  // Who points may know other words for it, but a box that does not speak of AI declares something else.
  const fits = (box: HTMLInputElement) =>
    box === kit.held.aiBox ||
    (at ? placeOf(box).contains(pointed ?? null) && /AI|智能/i.test(wordsOf(box)) : words.test(wordsOf(box)));
  const denies = (box: HTMLInputElement) =>
    /(?:非|不是|不含|未使用|无)\s*(?:AI|人工智能)/i.test(wordsOf(box));
  const box = kit.all<HTMLInputElement>(kinds).find((one) => fits(one) && !denies(one));
  if (!box) return null;
  kit.held.aiBox = box;
  const checked = box.checked === true || box.getAttribute("aria-checked") === "true";
  const target = [box, placeOf(box)].find((one) => kit.visible(one) && kit.aim(one));
  return { checked, point: target ? kit.aim(target) : null };
}
