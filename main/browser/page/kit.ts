/**
 * Scripts for strangers' pages are written as functions and sent as their text, so they can use nothing from outside
 * but the kit and their arguments.
 */

export interface Point {
  x: number;
  y: number;
}

/** Sees through open shadow roots and frames of the same origin. */
function pageKit() {
  type Root = Document | ShadowRoot;
  const frameOf = (element: Element) => (element as HTMLIFrameElement).contentDocument ?? null;

  /** A root comes before those that lie in it. */
  function roots(root: Root = document): Root[] {
    const inner = [...root.querySelectorAll("*")].flatMap((element) => [
      element.shadowRoot,
      frameOf(element),
    ]);
    return [root, ...inner.flatMap((one) => (one ? roots(one) : []))];
  }

  const all = <Kind extends Element = HTMLElement>(selector: string) =>
    roots().flatMap((root) => [...root.querySelectorAll<Kind>(selector)]);

  function visible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    const { display, visibility } = getComputedStyle(element);
    return width > 0 && height > 0 && display !== "none" && visibility !== "hidden";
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
  function passedOf(text: Text, block: Element): number {
    if (block.clientHeight <= innerHeight) return passed(block) ? text.length : 0;
    const range = text.ownerDocument.createRange();
    let [from, to] = [0, text.length + 1];
    while (to - from > 1) {
      const middle = (from + to) >> 1;
      range.setStart(text, 0);
      range.setEnd(text, middle);
      if (range.getBoundingClientRect().bottom <= edgeOver(block)) from = middle;
      else to = middle;
    }
    return from;
  }

  /**
   * What is read there: first what lies in front, lists of links behind other text, menus last. Of a longer text that from
   * where the page is scrolled to; "…" tells of the rest.
   */
  function reading(length: number): string {
    const [LIST, MENU, COVERED] = [1, 2, 3];
    const parts: { rank: number; isPassed: boolean; words: string }[] = [];
    const cover = front();
    const links = new Map<Element, number>();
    for (const one of all("a").flatMap(outwards)) links.set(one, (links.get(one) ?? 0) + 1);
    const signs = (some: Iterable<Element>) =>
      Array.from(some, (one) => one.textContent?.replace(/\s/g, "")).join("").length;
    const isMenu = (one: Element) =>
      one.closest('nav, [role="navigation"]') ??
      one.closest("header, footer")?.matches(":not(article *, main *, section *)");

    function read(text: Text, last?: Element): Element | undefined {
      const around = outwards(text.parentElement);
      const isBox = (one: Element) =>
        !one.matches("option, optgroup") && getComputedStyle(one).display !== "contents";
      const box = around.find(isBox);
      if (!box?.checkVisibility({ visibilityProperty: true }) || box.localName === "textarea") return last;
      const link = box.closest("a");
      // What has few links is seen as a whole: a card's title belongs to its text.
      const many = around.findIndex((one) => links.get(one)! > 9);
      const whole = around.slice(0, many).at(-1);
      const isAlone =
        link &&
        whole?.matches(":not(h1, h2, h3, h4)") &&
        (link.contains(whole) || signs(whole.getElementsByTagName("a")) >= signs([whole]));
      const isBlock = (one: Element) =>
        (isAlone && one === link) || !/^(?:inline|contents)/.test(getComputedStyle(one).display);
      const block = around.find(isBlock)!;
      const place = isMenu(box) ? MENU : isAlone ? LIST : 0;
      const rank = place + (cover && !around.includes(cover) ? COVERED : 0);
      const at = place === MENU ? 0 : passedOf(text, block);
      const add = (isPassed: boolean, words: string) => parts.push({ rank, isPassed, words });
      if (block !== last) add(at > 0, " ");
      add(true, text.data.slice(0, at));
      add(false, text.data.slice(at));
      return block;
    }
    for (const top of tops()) {
      const walker = document.createTreeWalker(top, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
      for (let last: Element | undefined; walker.nextNode(); ) {
        const { nodeName, nodeValue } = walker.currentNode;
        if (nodeName === "BR") last = undefined;
        else if (nodeValue?.trim()) last = read(walker.currentNode as Text, last);
        else if (nodeValue && parts.length > 0) parts.push({ ...parts.at(-1)!, words: " " });
      }
    }
    parts.sort((one, other) => one.rank - other.rank);
    const joined = (some: typeof parts) => fold(some.map(({ words }) => words).join(""));
    const whole = joined(parts);
    if (whole.length <= length) return whole;
    const rest = parts.filter(({ isPassed }) => !isPassed);
    const isOver = !rest.some(({ rank, words }) => rank % COVERED < MENU && words.trim());
    const words = isOver || joined(rest) === whole ? whole : `…${joined(rest)}`;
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
    return (found?.shadowRoot && found.shadowRoot !== root && elementAt(x, y, found.shadowRoot)) || found;
  }

  function focused(root: Root = document): Element | null {
    const active = root.activeElement;
    const inner = active && (active.shadowRoot ?? frameOf(active));
    return (inner && focused(inner)) || active;
  }

  /** What an element is drawn in. */
  const outer = (element: Element): Element | null =>
    element.assignedSlot ?? element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;

  /** An element and all that it lies in, also beyond shadow roots and frames. */
  function outwards(element: Element | null): Element[] {
    const found: Element[] = [];
    for (let one = element; one; one = outer(one) ?? one.ownerDocument.defaultView?.frameElement ?? null)
      found.push(one);
    return found;
  }
  const holds = (element: Element, inner: Element) => outwards(inner).includes(element);

  const isFixed = (one: Element) => getComputedStyle(one).position === "fixed";
  const area = (one: Element) => one.clientWidth * one.clientHeight;

  /** What lies over the middle of the view, as an open dialog does; nothing where that is the page itself. */
  function front(): Element | undefined {
    const says = (one: Element) =>
      seenText(one) !== "" || tops().some((top) => holds(one, top) && seenText(top) !== "");
    const layersAt = (x: number, y: number) => outwards(elementAt(x, y)).filter(isFixed);
    const over = layersAt(innerWidth / 2, innerHeight / 2);
    if (!over[0] || says(over[0])) return over[0];
    // A player or a background is no sheet that shuts the page off.
    const isSheet =
      !over[0].querySelector("img, video, canvas") &&
      [0.25, 0.75].every((part) => layersAt(innerWidth * part, innerHeight / 2).length > 0);
    if (!isSheet) return over.find(says);
    // What an empty one was laid there for stands beside the middle.
    const beside = all("*").filter((one) => {
      if (!isFixed(one) || over.includes(one) || !says(one)) return false;
      const { left, top, width, height } = one.getBoundingClientRect();
      return layersAt(left + width / 2, top + height / 2).includes(one);
    });
    return beside.sort((one, other) => area(other) - area(one))[0] ?? over.find(says);
  }

  /** What scrolls: a box in front, else the page, else the largest box. */
  function scroller(): Element {
    const page = document.scrollingElement ?? document.documentElement;
    const room = (one: Element) => one.scrollHeight - one.clientHeight > 4;
    const isFramed = (one: Element) => one !== page && one === one.ownerDocument.scrollingElement;
    const scrolls = (one: Element) =>
      room(one) && (/auto|scroll/.test(getComputedStyle(one).overflowY) || isFramed(one));
    const boxes = all("*")
      .filter(scrolls)
      .sort((one, other) => area(other) - area(one));
    const cover = front();
    const inFront = cover && boxes.find((box) => holds(cover, box));
    return inFront ?? (room(page) ? page : (boxes[0] ?? page));
  }

  /** Whether it stays in its place while a box is scrolled, and was there before. */
  function stays(element: Element, box: Element): boolean {
    const around = outwards(element);
    const at = around.indexOf(box);
    return box.scrollTop > 0 && (at < 0 || around.slice(0, at).some(isFixed));
  }

  /** Where the view of what has been scrolled begins; below zero where nothing has. */
  function edgeOver(element: Element): number {
    let edge = -1;
    for (let one: Element | null = element; one; one = outer(one))
      if (one.scrollTop > 0) edge = Math.max(edge, 0, one.getBoundingClientRect().top);
    return edge;
  }

  /** Whether it has been scrolled past. */
  function passed(element: Element): boolean {
    const edge = edgeOver(element);
    return edge >= 0 && element.getBoundingClientRect().bottom <= edge;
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
    const outer = (inner: Element) => inner.ownerDocument.defaultView?.frameElement;
    for (let frame = outer(element); frame; frame = outer(frame)) {
      const { left, top } = frame.getBoundingClientRect();
      [x, y] = [x + left + frame.clientLeft, y + top + frame.clientTop];
    }
    const met = elementAt(x, y);
    return met && (element.contains(met) || met.getRootNode() === element.shadowRoot) ? { x, y } : null;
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
