import type { Scripts } from "../../../host";
import { inPage, type Kit, type Point, runIn } from "../page/kit";
import { PRICED, type Pressed } from "./press-names";

/** What a press at a place sets off, or the key Enter without one; the innermost control first. */
function readPressed(kit: Kit, at: Point | null, price: RegExp): Pressed[] {
  const { elementAt, focused, outer, visible, searches, fold } = kit;
  const buttons =
    'button, [role="button"], input[type="submit"], input[type="button"], input[type="image"], input[type="reset"]';
  const controls = `${buttons}, a, label, summary, [role="link"], [role="tab"], [role="option"]`;
  const ticked =
    '[type="hidden"], [type="checkbox"], [type="radio"], [type="range"], [type="color"], [type="file"]';
  const typed = `input:not(${ticked}), textarea, [contenteditable]`;
  const isField = (one: Element) =>
    !one.matches(buttons) &&
    (one.matches("input, textarea, select") || (one as HTMLElement).isContentEditable);
  /** It, and all in which it is drawn. */
  function line(one: Element | null): Element[] {
    return one ? [one, ...line(outer(one))] : [];
  }
  const texts = kit.all(typed).filter((one) => isField(one) && visible(one) && !searches(one));

  const drawn = (element: Element, part: string) =>
    [...getComputedStyle(element, part).content.matchAll(/"((?:[^"\\]|\\.)*)"/g)]
      .map(([, text]) => text)
      .join("");

  /** As it is drawn, also by style sheets and shadow roots. A card's own buttons do not name the card. */
  function wordsIn(node: Node, top: Element): string {
    if (node.nodeType !== 1) return node.nodeType === 3 ? (node.nodeValue ?? "") : "";
    const element = node as HTMLElement;
    const { display } = getComputedStyle(element);
    const isOther = element !== top && !top.matches(buttons) && element.matches(buttons);
    if (isOther || element.matches("script, style") || (element !== top && display === "none")) return "";
    const given = element.localName === "slot" ? (element as HTMLSlotElement).assignedNodes() : [];
    const inner = given.length > 0 ? given : [...(element.shadowRoot ?? element).childNodes];
    const words = [
      drawn(element, "::before"),
      ...inner.map((one) => wordsIn(one, top)),
      drawn(element, "::after"),
    ].join("");
    return display.startsWith("inline") ? words : ` ${words} `;
  }

  function namesOf(top: Element): string[] {
    const isOwn = (one: Element) => top.matches(buttons) || !one.closest(buttons);
    const told = [top, ...top.querySelectorAll("*")].filter(isOwn).flatMap((one) => {
      const labels = (one.getAttribute("aria-labelledby") ?? "").split(/\s+/).filter(Boolean);
      const root = one.getRootNode() as Document;
      return [
        ...labels.map((id) => root.getElementById(id)?.textContent),
        ...["aria-label", "title", "alt"].map((name) => one.getAttribute(name)),
        one.matches("input") && one.matches(buttons) ? (one as HTMLInputElement).value : "",
        one.localName === "title" ? one.textContent : "",
      ];
    });
    return [...new Set([wordsIn(top, top), ...told].map(fold).filter(Boolean))];
  }

  /** The text that lies nearest to it would be sent with it. */
  function textBeside(button: Element): Element | undefined {
    const around = line(button);
    const distance = (field: Element) => around.findIndex((one) => line(field).includes(one));
    const [nearest] = texts
      .filter((one) => distance(one) >= 0)
      .sort((one, other) => distance(one) - distance(other));
    return nearest && fold((nearest as HTMLInputElement).value ?? nearest.textContent) ? nearest : undefined;
  }

  const QUESTION_CHARS = 400;
  const DIALOGS = 'dialog, [role="dialog"], [role="alertdialog"], [aria-modal="true"]';
  const placesOf = (element: Element) =>
    line(outer(element)).filter(
      (one) => one.matches(`${DIALOGS}, form`) || getComputedStyle(one).position === "fixed",
    );

  /** A dialog says first what it asks, and its terms below; a whole page asks nothing. */
  function wordsOf(place: Element): string {
    const hints = [...place.querySelectorAll("[placeholder]")].map((one) => one.getAttribute("placeholder"));
    const words = fold([wordsIn(place, place), ...hints].join(" "));
    return words.length <= QUESTION_CHARS || place.matches(DIALOGS) ? words.slice(0, QUESTION_CHARS) : "";
  }

  /** Empty on a list of orders, where each has its own. */
  function totalOf(page: string): string {
    const owed =
      /(?:[应應实實待需须須][付支]|(?:支付|订单|訂單)金[额額]|合[计計]|[总總共][计計价價额額]|total|(?:amount|balance) due|to pay)[^\d\p{Sc}]{0,16}(?:\p{Sc}\s*\d[\d.,]*|\d[\d.,]*\s*(?:\p{Sc}|元|usd|eur|rmb|cny))/giu;
    const sums = [...new Set(page.match(owed))].filter((sum) => /[1-9]/.test(sum));
    const kinds = new Set(sums.map((sum) => sum.replace(/[\d.,]+/g, "")));
    return kinds.size < sums.length ? "" : (sums.at(-1) ?? "");
  }
  const page = kit.text();
  const total = totalOf(page);
  // A cashier's frame may leave the price to the page around it.
  const hasPrice = self !== top || price.test(page);

  function pressedAs(element: Element, kind: Pressed["kind"], hasText = false): Pressed {
    const text = textBeside(element);
    const places = placesOf(element);
    return {
      names: namesOf(element),
      kind,
      hasText: hasText || Boolean(text),
      // A dialog that opens over a text does not send it.
      hasProse: Boolean(
        text && !text.matches("input") && (places.length === 0 || line(text).includes(places[0])),
      ),
      around: places.map(wordsOf).find(Boolean) ?? "",
      total,
      hasPrice,
    };
  }

  /** A script may wait for Enter in a field and do what one of the buttons beside it does. */
  function beside(field: Element): Element[] {
    const isPressed = (one: Element) =>
      one.matches(buttons) ||
      (getComputedStyle(one).cursor === "pointer" &&
        !one.closest("a[href]") &&
        (one.textContent ?? "").length < 20);
    const pressable = kit.all(`${buttons}, a, div, span, i`).filter((one) => isPressed(one) && visible(one));
    const others = texts.filter((one) => !one.contains(field) && !field.contains(one));
    const within = (around: Element, all: Element[]) => all.filter((one) => line(one).includes(around));
    const [, ...places] = line(field);
    // Up to where another field begins, if a button comes before.
    const end = places.findIndex(
      (around, at) =>
        within(around, others).length > 0 && at > 0 && within(places[at - 1], pressable).length > 0,
    );
    const place = places.at(end < 0 ? -1 : end - 1);
    return place ? within(place, pressable) : [];
  }

  let element = at ? elementAt(at.x, at.y) : focused();
  if (!at && element && isField(element)) {
    const field = element as HTMLInputElement;
    const root = field.getRootNode() as Document;
    const submits = 'button:not([type="button"], [type="reset"]), input[type="submit"], input[type="image"]';
    const submit = [...root.querySelectorAll<HTMLButtonElement>(submits)].find(
      (one) => field.form && one.form === field.form,
    );
    const meant = submit ? [submit] : searches(field) ? [] : beside(field);
    // Without a button in its form its own hint tells what Enter does.
    const hints = submit || searches(field) ? [] : ["placeholder", "aria-label"];
    const names = hints.map((name) => fold(field.getAttribute(name))).filter(Boolean);
    // Without any of them the browser still sends the form, and whoever gets it acts on it.
    const { form } = field;
    const isSent = field.matches("input") && form?.method === "post" && !submit && !searches(field);
    if (isSent && names.length === 0 && !meant.some((one) => form.contains(one))) {
      return [{ ...pressedAs(field, "button", true), names: ["提交"], hasProse: true }];
    }
    return [
      ...meant.map((one) => pressedAs(one, "button", !searches(field))),
      ...(names.length > 0 ? [{ ...pressedAs(field, "button", true), names }] : []),
    ];
  }

  const around: Element[] = [];
  for (; element && !isField(element) && !element.matches("body, html"); element = outer(element)) {
    // A label ticks or opens its field.
    const { control } = element as HTMLLabelElement;
    if (element.localName === "label" && control && !control.matches(buttons)) return [];
    around.push(element);
  }
  const isControl = (one: Element) => one.matches(controls);
  const first = around.findIndex(isControl);
  // What holds other controls is none itself, and a long text is read, not pressed.
  const parts = around
    .slice(0, first < 0 ? undefined : first)
    .filter((one) => !one.querySelector(`${controls}, ${typed}`) && (one.textContent ?? "").length < 80);
  const card = around.findLast((one) => getComputedStyle(one).cursor === "pointer");
  const hasCover = [...(card?.querySelectorAll("img, video") ?? [])].some((one) => one.clientHeight > 80);
  return [
    // Without a mark of its own, a button in a card's link is told from the card's headline by its words alone.
    ...(first >= 0 && around[first].matches(buttons) ? [] : parts).map((one) =>
      pressedAs(one, first < 0 && !hasCover ? "part" : "link"),
    ),
    ...around.filter(isControl).flatMap((one) => {
      const href = one.getAttribute("href") ?? "";
      const leadsOn = one.matches("a") && !/^(?:#?$|javascript:)/i.test(href.trim());
      const mayAct = one.matches(`${buttons}, a, label`) && !one.matches('[role="tab"]');
      const isButton = mayAct && (one.matches(buttons) || !leadsOn);
      const target = one.localName === "label" && (one as HTMLLabelElement).control;
      return [one, ...(target ? [target] : [])].map((each) => pressedAs(each, isButton ? "button" : "link"));
    }),
  ];
}

/** A frame whose content is another site's, and closed to the page's scripts. */
function foreignFrame({ elementAt, focused }: Kit, at: Point | null): Element | null {
  const element = at ? elementAt(at.x, at.y) : focused();
  return element?.matches("iframe, frame") ? element : null;
}

/** Cashiers like to stand in such frames. */
export async function pressedIn(scripts: Scripts, at: Point | null): Promise<Pressed[]> {
  const frame = await scripts.reference(inPage(foreignFrame, at));
  if (!frame) return runIn(scripts, readPressed, at, PRICED);
  const inner = await scripts.within(frame);
  return pressedIn(inner, at && { x: at.x - inner.left, y: at.y - inner.top });
}
