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

/**
 * Where to press the last control with these words, which is the form's when a menu has one too. "look" only tells
 * whether it can be pressed; "dialog" means one that lies in front of the form, "list" one beside a chosen line that is
 * still to be seen.
 */
export function aimAtControl(
  { worded, aim, outer, fold, front, holds, visible, held }: Kit,
  words: RegExp,
  how: "press" | "look" | "dialog" | "list" = "press",
): Point | "absent" | "disabled" | "covered" | "ready" {
  const layer = how === "dialog" ? front() : document.documentElement;
  if (!layer || (how === "dialog" && held.body && holds(layer, held.body))) return "absent";
  if (how === "list" && !(held.line && visible(held.line))) return "absent";
  // Pages keep copies of their controls left of themselves, where nobody gets.
  const isThere = (one: Element) => holds(layer, one) && one.getBoundingClientRect().right + scrollX > 0;
  const found = worded().filter((one) => words.test(one.words) && isThere(one.element));
  const buttons = found.filter(({ element }) => element.closest('button, [role="button"]'));
  const element = (buttons.at(-1) ?? found.at(-1))?.element;
  if (!element) return "absent";
  // Some tell it by a class of their own, like "btn_disabled".
  const looksOff = (one: Element) =>
    fold(one.textContent) === fold(element.textContent) &&
    /(?:^|[\s_-])disabled(?=$|[\s_-])/.test(one.getAttribute("class") ?? "");
  const isOff = (one: Element | null): boolean =>
    one !== null &&
    (one.matches(':disabled, [aria-disabled="true"], .disabled, [submit-disabled="true"]') ||
      looksOff(one) ||
      isOff(outer(one)));
  if (isOff(element)) return "disabled";
  return how === "look" ? "ready" : (aim(element) ?? "covered");
}

/**
 * Where to press the question of a list, or the line that answers it. Their words may let a press through to what they
 * stand in. The question's row is held: the page shows the answer there.
 */
export function aimAtLine(
  { worded, aim, outer, seenText, held }: Kit,
  name: "question" | "line",
  words: RegExp,
) {
  const isThere = (one: Element) => one.getBoundingClientRect().right + scrollX > 0;
  const element = worded().findLast((one) => words.test(one.words) && isThere(one.element))?.element;
  if (!element) return "absent";
  held[name] = element;
  if (name === "question") {
    // The page may write the answer into the same element.
    held.question = element.cloneNode(true) as HTMLElement;
    let row: HTMLElement | null = element;
    while (row && seenText(row) === seenText(element)) row = row.parentElement;
    held.row = row ?? undefined;
  }
  const takes = (one: Element) => getComputedStyle(one).pointerEvents !== "none";
  let taker: Element | null = element;
  while (taker && !takes(taker)) taker = outer(taker);
  return (taker && aim(taker)) ?? "covered";
}

/** Whether the answer stands where the question stood. */
export const isAnswered = ({ worded, fold, holds, held }: Kit, line: RegExp) => {
  const shown = worded().filter(({ element }) => held.row && holds(held.row, element));
  const answers = shown.filter(({ element, words }) => line.test(words) && element !== held.line);
  return answers.length > 0 && !shown.some(({ words }) => words === fold(held.question?.textContent));
};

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
  // What is ticked in a dialog counts only when the form shows it.
  const layer = kit.front();
  const isDialog = layer && kit.held.body && !kit.holds(layer, kit.held.body);
  const isForms = (box: HTMLInputElement) =>
    [box, placeOf(box)].some(kit.visible) && !(isDialog && kit.holds(layer, box));
  const box = kit.all<HTMLInputElement>(kinds).find((one) => isForms(one) && fits(one) && !denies(one));
  if (!box) return null;
  kit.held.aiBox = box;
  const checked = box.checked === true || box.getAttribute("aria-checked") === "true";
  // Aiming scrolls, and what is ticked needs no press.
  const target = !checked && [box, placeOf(box)].find((one) => kit.visible(one) && kit.aim(one));
  return { checked, point: target ? kit.aim(target) : null };
}
