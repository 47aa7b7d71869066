/**
 * Scripts for strangers' pages are written as functions and sent as their text, so they can use nothing from outside
 * but the kit and their arguments.
 */

export interface Point {
  x: number;
  y: number;
}

/** Sees through open shadow roots, those that `openClosedRoots` has shown it, and frames of the same origin. */
function pageKit() {
  type Root = Document | ShadowRoot;
  const { closedRoots } = globalThis as { closedRoots?: WeakMap<Element, ShadowRoot> };
  const shadowOf = (element: Element) => element.shadowRoot ?? closedRoots?.get(element) ?? null;
  const frameOf = (element: Element) => (element as HTMLIFrameElement).contentDocument ?? null;

  /** A root comes before those that lie in it. */
  function roots(root: Root = document): Root[] {
    const inner = [...root.querySelectorAll("*")].map((element) => shadowOf(element) ?? frameOf(element));
    return [root, ...inner.flatMap((one) => (one ? roots(one) : []))];
  }

  const all = <Kind extends Element = HTMLElement>(selector: string) =>
    roots().flatMap((root) => [...root.querySelectorAll<Kind>(selector)]);

  function visible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(element).visibility !== "hidden";
  }

  const fold = (text?: string | null) => (text ?? "").replace(/\s+/g, " ").trim();

  /** As it is seen: without scripts, styles and what is hidden. */
  // biome-ignore lint/performance/useDomNodeTextContent: only this leaves them out
  const seenText = (element?: Element | null) => fold((element as HTMLElement | null)?.innerText);

  const tops = () =>
    roots()
      .flatMap((root): Element[] => ("body" in root ? (root.body ? [root.body] : []) : [...root.children]))
      .filter((top) => top.checkVisibility());
  const text = () => fold(tops().map(seenText).join(" "));

  /** How much of a text has been scrolled past; where the view cannot hold what it stands in, to the line. */
  function passedOf(text: Text, block: Element, from = 0, to = text.length): number {
    if (block.clientHeight <= innerHeight) return passed(block) ? to : from;
    if (from === to) return from;
    const middle = Math.ceil((from + to) / 2);
    const range = text.ownerDocument.createRange();
    range.setStart(text, 0);
    range.setEnd(text, middle);
    return passed(block, range) ? passedOf(text, block, middle, to) : passedOf(text, block, from, middle - 1);
  }

  /**
   * What is read there: first what lies in front, lists of links behind other text, menus last. Of a longer text that from
   * where the page is scrolled to; "…" tells of the rest.
   */
  function reading(length: number): string {
    const [LIST, MENU, COVERED] = [1, 2, 3];
    const menus = 'nav, [role="navigation"], :is(header, footer):not(:is(article, main, section) *)';
    const parts: { rank: number; words: string; rest: string }[] = [];
    const cover = front();
    const signs = (one: Element) => one.textContent!.replace(/\s/g, "").length;
    const isInline = (one: Element) => getComputedStyle(one).display === "inline";
    let gap = "";

    function read(element: Element, block: Element, place?: number) {
      const { display, visibility } = getComputedStyle(element);
      const hasBox = display !== "contents" && !element.matches("option, optgroup");
      if ((hasBox && !element.checkVisibility()) || element.matches("textarea")) return;
      const links = element.getElementsByTagName("a");
      const hasFew = links.length < 10;
      if (element.matches(menus)) place = MENU;
      // What has few links is seen as a whole: a card's title belongs to its text, as does a link to its sentence.
      else if (place === undefined && (hasFew || [...element.getElementsByTagName("*")].every(isInline))) {
        // Between many there may be bars.
        const bar = hasFew ? 0 : 1;
        const others = [...links].reduce((left, link) => left - signs(link) - bar, signs(element));
        place = element.matches("h1, h2, h3, h4") || (others > 0 && !element.matches("a")) ? 0 : LIST;
      }
      const isBlock = !/^(?:inline|contents)/.test(display) || element.matches(place ? "a, br" : "br");
      if (isBlock) [block, gap] = [element, " "];
      for (const node of element.childNodes) {
        // Its shadow root may show each of them elsewhere.
        if (element.shadowRoot) gap = " ";
        if (node.nodeType === 1) read(node as Element, block, place);
        else if (node.nodeType === 3 && visibility === "visible") {
          const { data } = node as Text;
          const at = place === MENU ? 0 : passedOf(node as Text, block);
          const rank = (place ?? 0) + (cover && !holds(cover, element) ? COVERED : 0);
          parts.push({ rank, words: gap + data, rest: gap + data.slice(at) });
          gap = data.trim() ? "" : gap + data;
        }
      }
      if (isBlock && display !== "inline") gap = " ";
    }
    for (const top of tops()) read(top, top);
    parts.sort((one, other) => one.rank - other.rank);
    const whole = fold(parts.map((one) => one.words).join(""));
    const rest = fold(parts.map((one) => one.rest).join(""));
    const isOver = !parts.some((one) => one.rank % COVERED < MENU && one.rest.trim());
    const words = whole.length <= length || isOver || rest === whole ? whole : `…${rest}`;
    return words.length > length ? `${words.slice(0, length - 1)}…` : words;
  }

  /** The elements that show words of their own, outside of what the user types. */
  function worded(): { element: HTMLElement; words: string }[] {
    return all("*").flatMap((element) => {
      const hasOwn = [...element.childNodes].some((node) => node.nodeType === 3 && node.nodeValue?.trim());
      if (!hasOwn || element.isContentEditable || element.localName === "textarea") return [];
      const shown = visible(element) && element.checkVisibility({ opacityProperty: true });
      return shown ? [{ element, words: fold(element.textContent) }] : [];
    });
  }

  function elementAt(x: number, y: number, root: Root = document): Element | null {
    const found = root.elementFromPoint(x, y);
    const frame = found && frameOf(found);
    if (found && frame) {
      const { left, top } = found.getBoundingClientRect();
      return elementAt(x - left - found.clientLeft, y - top - found.clientTop, frame);
    }
    const shadow = found && shadowOf(found);
    return (shadow && shadow !== root && elementAt(x, y, shadow)) || found;
  }

  function focused(root: Root = document): Element | null {
    const active = root.activeElement;
    const inner = active && (shadowOf(active) ?? frameOf(active));
    return (inner && focused(inner)) || active;
  }

  /** What an element is drawn in. */
  const outer = (element: Element): Element | null =>
    element.assignedSlot ?? element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;

  /** An element and all that it lies in, also beyond shadow roots and frames. */
  const outwards = (one?: Element | null): Element[] =>
    one ? [one, ...outwards(outer(one) ?? one.ownerDocument.defaultView?.frameElement)] : [];
  const holds = (element: Element, inner: Element) => outwards(inner).includes(element);

  const isFixed = (one: Element) => getComputedStyle(one).position === "fixed";
  const layerOf = (one: Element) => outwards(one).find(isFixed);
  const area = (one: Element) => one.clientWidth * one.clientHeight;
  const bySize = (one: Element, other: Element) => area(other) - area(one);

  /** What lies over the middle of the view, as an open dialog does; nothing where that is the page itself. */
  function front(): Element | undefined {
    const says = (one: Element) => [one, ...tops().filter((top) => holds(one, top))].some(seenText);
    const layersAt = (x: number, y: number) => outwards(elementAt(x, y)).filter(isFixed);
    const over = layersAt(innerWidth / 2, innerHeight / 2);
    if (!over[0] || says(over[0])) return over[0];
    // A player or a background is no sheet that shuts the page off.
    const isSheet =
      !over[0].querySelector("img, video, canvas") &&
      [0.25, 0.75].every((part) => layersAt(innerWidth * part, innerHeight / 2).length > 0);
    // What an empty one was laid there for stands beside the middle.
    const beside = all("*").filter((one) => {
      if (!isSheet || !isFixed(one) || over.includes(one) || !says(one)) return false;
      const { left, top, width, height } = one.getBoundingClientRect();
      return layersAt(left + width / 2, top + height / 2).includes(one);
    });
    return beside.sort(bySize)[0] ?? over.find(says);
  }

  /** What scrolls: a box in front, else the page, else the largest box. */
  function scroller(): Element {
    const page = document.scrollingElement ?? document.documentElement;
    const scrolls = (one: Element) =>
      one.scrollHeight - one.clientHeight > 4 &&
      (/auto|scroll/.test(getComputedStyle(one).overflowY) || one === one.ownerDocument.scrollingElement);
    const boxes = all<Element>("*").filter(scrolls).sort(bySize);
    const cover = front();
    const inFront = cover && boxes.find((box) => holds(cover, box));
    return inFront ?? (boxes.includes(page) ? page : (boxes[0] ?? page));
  }

  /** Whether it stays in its place while a box is scrolled, and was there before. */
  const stays = (element: Element, box: Element) =>
    box.scrollTop > 0 && (!holds(box, element) || layerOf(element) !== layerOf(box));

  /** Whether it has been scrolled past, or what ends there in it. */
  function passed(element: Element, end: Element | Range = element): boolean {
    const { bottom } = end.getBoundingClientRect();
    for (let one: Element | null = element; one; one = outer(one))
      if (one.scrollTop > 0 && bottom <= Math.max(0, one.getBoundingClientRect().top)) return true;
    return false;
  }

  /** It takes keys for its parts, and no text. */
  const isDated = (field: Element) =>
    /^(?:date|datetime-local|month|time)$/.test((field as HTMLInputElement).type) && field.matches("input");

  /** Whether what is typed there looks for something. */
  const searches = (field: Element) =>
    /(?<!re)search|搜索|查找|\b(?:q|wd|kw|keyword|query)\b/i.test(
      [field, field.closest("form")]
        .flatMap((one) =>
          ["type", "role", "name", "id", "placeholder", "aria-label", "action"].map((key) =>
            one?.getAttribute(key),
          ),
        )
        .join(" "),
    );

  /** Scrolls to an element and answers where a click meets it; null when something else lies over it. */
  function aim(element: Element): Point | null {
    element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
    const box = element.getBoundingClientRect();
    let [x, y] = [box.left + box.width / 2, box.top + box.height / 2];
    for (const frame of outwards(element).filter(frameOf)) {
      const { left, top } = frame.getBoundingClientRect();
      [x, y] = [x + left + frame.clientLeft, y + top + frame.clientTop];
    }
    const met = elementAt(x, y);
    return met && (element.contains(met) || met.getRootNode() === shadowOf(element)) ? { x, y } : null;
  }

  /** So that what is typed next replaces it. */
  function selectContent(field: Element) {
    if ("select" in field) (field as HTMLInputElement).select();
    else field.ownerDocument.getSelection()?.selectAllChildren(field);
  }

  /** Elements that a later script means again; forgotten with the document. */
  const held = ((globalThis as { held?: Record<string, HTMLElement | undefined> }).held ??= {});

  return {
    all,
    visible,
    fold,
    seenText,
    text,
    reading,
    worded,
    elementAt,
    focused,
    outer,
    holds,
    front,
    scroller,
    stays,
    passed,
    isDated,
    searches,
    aim,
    selectContent,
    held,
  };
}

export type Kit = ReturnType<typeof pageKit>;

/** JSON, and patterns as they are. */
function literal(value: unknown): string {
  if (value instanceof RegExp) return String(value);
  if (typeof value !== "object" || value === null || Array.isArray(value))
    return String(JSON.stringify(value));
  const fields = Object.entries(value).map(([name, inner]) => `${JSON.stringify(name)}:${literal(inner)}`);
  return `{${fields.join(",")}}`;
}

/** The expression that runs a script with these arguments, which travel as data. */
export const inPage = <Args extends unknown[]>(script: (kit: Kit, ...args: Args) => unknown, ...args: Args) =>
  `(${script})(${[`(${pageKit})()`, ...args.map(literal)].join(",")})`;

export const runIn = <Args extends unknown[], Value>(
  page: { evaluate<Answer>(expression: string): Promise<Answer> },
  script: (kit: Kit, ...args: Args) => Value,
  ...args: Args
) => page.evaluate<Value>(inPage(script, ...args));
