// A page script's hands: finding what the build wrote, writing only on change, and reading keys and pointer.

export function find<Found extends Element = HTMLElement>(selector: string, root: ParentNode = document) {
  const found = root.querySelector<Found>(selector);
  if (!found) throw new Error(`The page has no ${selector}`);
  return found;
}

export const partOf = (name: string, root?: ParentNode) => find<SVGElement>(`[data-part="${name}"]`, root);

export function setText(element: Element, text: string) {
  if (element.textContent !== text) element.textContent = text;
}

export function setAttribute(element: Element, name: string, value: string | number) {
  if (element.getAttribute(name) !== String(value)) element.setAttribute(name, String(value));
}

/** SVG knows no `hidden`. */
export const show = (element: Element, shown: boolean) =>
  setAttribute(element, "display", shown ? "inline" : "none");

/** The pointer's place in an element's box, 0 to 1 inside it. Null while the box has no width. */
export function pointerShare({ clientX, clientY }: MouseEvent, element: Element): [number, number] | null {
  const { left, top, width, height } = element.getBoundingClientRect();
  return width > 0 ? [(clientX - left) / width, (clientY - top) / (height || 1)] : null;
}

/** `handle` answers whether the key was the figure's. Any other passes on, so focus can leave. */
export function onKeys(stage: HTMLElement, handle: (key: string, event: KeyboardEvent) => boolean) {
  stage.addEventListener("keydown", (event) => {
    if (handle(event.key, event)) event.preventDefault();
  });
}
