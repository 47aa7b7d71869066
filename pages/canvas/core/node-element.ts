import { isPressed } from "../../presses";

/** What a node's element should be: its own look, and its parts, each one element or nothing. */
export interface ElementPlan {
  className: string;
  attributes: Record<string, string | undefined>;
  box: { x: number; y: number; width: number; height: number };
  style?: string;
  parts: string[];
}

interface Drawn extends ElementPlan {
  elements: (Element | null)[];
}

const drawn = new WeakMap<HTMLElement, Drawn>();

const EDITOR = "input, textarea, select, [contenteditable='true'], [contenteditable='plaintext-only']";

/** The user is typing in there; the element must stay until the edit ends. */
export const holdsEditor = (element: Element | null): boolean => {
  const active = document.activeElement;
  return !!element && !!active && element.contains(active) && active.matches(EDITOR);
};

function fromMarkup(markup: string): Element | null {
  if (!markup) return null;
  const template = document.createElement("template");
  template.innerHTML = markup;
  return template.content.firstElementChild;
}

/** A new node's parts, read in one go: one by one they take seven times as long. */
function fill(element: HTMLElement, parts: string[]): (Element | null)[] {
  element.innerHTML = parts.join("");
  const made = [...element.childNodes];
  const isWhole = made.every((one) => one instanceof Element) && made.length === parts.filter(Boolean).length;
  if (isWhole) return parts.map((markup) => (markup ? (made.shift() as Element) : null));
  const elements = parts.map(fromMarkup);
  element.replaceChildren(...elements.filter((one) => one !== null));
  return elements;
}

/** A picture or film that is loaded moves into the new part as it is, and plays on. */
function carryMedia(from: Element, to: Element): boolean {
  const [before, after] = [from, to].map((part) => part.querySelector<HTMLElement>("[data-source]"));
  if (!before || before.tagName !== after?.tagName || before.dataset.source !== after.dataset.source)
    return false;
  for (const { name, value } of after.attributes) before.setAttribute(name, value);
  after.replaceWith(before);
  return true;
}

/** A clip that plays goes on playing in its new element. */
function carryPlayback(from: Element, to: Element) {
  const before = from.querySelector<HTMLMediaElement>("video, audio");
  const after = to.querySelector<HTMLMediaElement>("video, audio");
  if (!before || !after || before.getAttribute("src") !== after.getAttribute("src")) return;
  const playing = !before.paused && !before.ended && before.readyState > 1;
  after.muted = before.muted;
  after.volume = before.volume;
  if (before.currentTime > 0) after.currentTime = before.currentTime;
  if (playing) queueMicrotask(() => after.play().catch(() => undefined));
}

/** Asking the browser how far something is scrolled would lay everything out anew. */
const scrolled = new WeakMap<Element, number>();
export const noteScroll = ({ target }: Event) =>
  void (target instanceof Element && scrolled.set(target, target.scrollTop));

/** What its user has scrolled to stays in sight. */
function carryScroll(from: Element, to: Element) {
  const scrollers = (part: Element) => [part, part.querySelector("textarea")];
  const [before, after] = [from, to].map(scrollers);
  before.forEach((old, index) => {
    const [top, now] = [old && scrolled.get(old), after[index]];
    if (!top || !now) return;
    now.scrollTop = top;
    scrolled.set(now, top);
  });
}

function place(element: HTMLElement, record: Drawn, index: number, next: Element | null) {
  const old = record.elements[index];
  if (old && next) {
    if (!carryMedia(old, next)) carryPlayback(old, next);
    old.replaceWith(next);
    carryScroll(old, next);
  } else if (next) {
    const after = record.elements.slice(index + 1).find(Boolean) ?? null;
    element.insertBefore(next, after);
  } else old?.remove();
  record.elements[index] = next;
}

/** Changes only what differs from the last drawing: a selected or moved node keeps its content untouched. */
export function paintElement(element: HTMLElement, plan: ElementPlan) {
  const before = drawn.get(element);
  const record: Drawn = before ?? {
    className: "",
    attributes: {},
    box: { x: Number.NaN, y: Number.NaN, width: Number.NaN, height: Number.NaN },
    parts: [],
    elements: [],
  };
  drawn.set(element, record);

  if (record.className !== plan.className) {
    // Gestures mark elements with classes of their own, which stay.
    element.classList.remove(...record.className.split(" ").filter(Boolean));
    element.classList.add(...plan.className.split(" ").filter(Boolean));
    record.className = plan.className;
  }
  for (const name of new Set([...Object.keys(record.attributes), ...Object.keys(plan.attributes)])) {
    const value = plan.attributes[name];
    if (record.attributes[name] === value) continue;
    if (value === undefined) element.removeAttribute(name);
    else element.setAttribute(name, value);
  }
  record.attributes = plan.attributes;

  if (record.style !== plan.style) {
    element.style.cssText = plan.style ?? "";
    record.box = { x: Number.NaN, y: Number.NaN, width: Number.NaN, height: Number.NaN };
    record.style = plan.style;
  }
  paintBox(element, plan.box);

  if (!before) {
    record.parts = [...plan.parts];
    record.elements = fill(element, plan.parts);
    return;
  }
  plan.parts.forEach((markup, index) => {
    if (record.parts[index] === markup) return;
    const old = record.elements[index] ?? null;
    if (holdsEditor(old) || isPressed(old)) return;
    record.parts[index] = markup;
    place(element, record, index, fromMarkup(markup));
  });
  for (let index = plan.parts.length; index < record.elements.length; index += 1)
    place(element, record, index, null);
}

/** Writes a node's box; a drag does only this. */
export function paintBox(element: HTMLElement, { x, y, width, height }: ElementPlan["box"]) {
  const record = drawn.get(element);
  const last = record?.box;
  if (last?.x !== x) element.style.left = `${x}px`;
  if (last?.y !== y) element.style.top = `${y}px`;
  if (last?.width !== width) element.style.width = `${width}px`;
  if (last?.height !== height) element.style.height = `${height}px`;
  if (record) record.box = { x, y, width, height };
}
