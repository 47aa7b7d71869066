/** What each element's content was drawn from. */
const drawn = new WeakMap<Element, string>();

/** By what an element is found again after a redraw. */
function handleOf(element: Element): string {
  if (element.id) return `#${CSS.escape(element.id)}`;
  const data = [...element.attributes].filter((attribute) => attribute.name.startsWith("data-"));
  return element.localName + data.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join("");
}

function keepFocus(host: HTMLElement, change: () => void) {
  const active = document.activeElement;
  const isInside = active instanceof HTMLElement && active !== host && host.contains(active);
  const field = active instanceof HTMLInputElement && active.type === "text" ? active : null;
  const selection = [field?.selectionStart ?? null, field?.selectionEnd ?? null] as const;
  change();
  if (!isInside) return;
  const again = host.querySelector<HTMLElement>(handleOf(active));
  // Without a control to stand on, the keyboard stays on the card: a canvas key must not meet the node behind it.
  const stand = again?.matches(":disabled") ? null : again;
  (stand ?? host.closest<HTMLElement>("[tabindex]"))?.focus({ preventScroll: true });
  if (field && again instanceof HTMLInputElement) again.setSelectionRange(...selection);
}

/** Draws an element's content anew where it differs from the last time; what the user holds elsewhere is not touched. */
export function paint(element: HTMLElement, markup: string): boolean {
  if (drawn.get(element) === markup) return false;
  keepFocus(element, () => {
    element.innerHTML = markup;
  });
  drawn.set(element, markup);
  return true;
}
