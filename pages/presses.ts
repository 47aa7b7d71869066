const ENDS = ["pointerup", "pointercancel"];

/** What a pointer is pressed on: replaced before it is let go, it would never hear of its click. */
let pressed: Element | null = null;
const waiting = new Map<Element, () => void>();
const listeners: ((control: Element) => void)[] = [];

function release() {
  for (const type of ENDS) window.removeEventListener(type, release, true);
  const control = pressed;
  pressed = null;
  // The click comes right after this event.
  setTimeout(() => {
    for (const [region, draw] of waiting) whenLetGo(region, draw);
    if (control) for (const listener of listeners) listener(control);
  });
}

globalThis.document?.addEventListener(
  "pointerdown",
  ({ target }) => {
    pressed = target instanceof Element ? target.closest("button, a, label, summary") : null;
    if (pressed) for (const type of ENDS) window.addEventListener(type, release, true);
  },
  true,
);

export const isPressed = (part: Element | null): boolean => !!pressed && !!part?.contains(pressed);

/** Hears when a control was pressed and has had its click: its surroundings may change again. */
export const onLetGo = (listener: (control: Element) => void): void => void listeners.push(listener);

/** Draws a region, which waits as long as a control in it is pressed; of several drawings the last counts. */
export function whenLetGo(region: Element, draw: () => void): void {
  if (isPressed(region)) return void waiting.set(region, draw);
  waiting.delete(region);
  draw();
}
