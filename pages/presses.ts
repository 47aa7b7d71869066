const ENDS = ["pointerup", "pointercancel"];

/** What a pointer is pressed on: replaced before it is let go, it would never hear of its click. */
let pressed: Element | null = null;
const waiting = new Map<Element, () => void>();
const listeners: ((control: Element) => void)[] = [];
let holding: Promise<void> | undefined;

function release() {
  for (const type of ENDS) window.removeEventListener(type, release, true);
  const control = pressed;
  const clicked = () => {
    for (const [region, draw] of waiting) whenLetGo(region, draw);
    if (control) for (const listener of listeners) listener(control);
  };
  if (holding) {
    void holding.then(() => {
      if (pressed === control) pressed = null;
      clicked();
    });
    return;
  }
  pressed = null;
  // The click comes right after this event.
  setTimeout(clicked);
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

/** An Enter that sends what was typed; any other belongs to the browser. */
const sends = (event: Event) =>
  event instanceof KeyboardEvent &&
  event.key === "Enter" &&
  !event.shiftKey &&
  !event.isComposing &&
  (event.target as Element).matches("input, textarea");

/** Clicks whose effect needs scripts that have yet to run wait for them, and are heard then. */
export function holdClicks(scripts: Promise<unknown>): void {
  const held: [Event, EventTarget][] = [];
  const hold = (event: Event) => {
    if (event.type !== "click" && !sends(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // Also within the host's own boxes, whose parts the event itself does not name.
    held.push([event, event.composedPath()[0]]);
  };
  for (const type of ["click", "keydown"]) window.addEventListener(type, hold, true);
  holding = scripts.then(() => {
    holding = undefined;
    for (const type of ["click", "keydown"]) window.removeEventListener(type, hold, true);
    for (const [event, target] of held) {
      const Same = event.constructor as typeof Event;
      target.dispatchEvent(new Same(event.type, event));
    }
  });
}
