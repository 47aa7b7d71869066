/** The arrow keys walk through an open menu. */
export function walkMenu(menu: HTMLElement) {
  menu.addEventListener("keydown", (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step || (event.target as Element).matches("input")) return;
    const items = [...menu.querySelectorAll<HTMLElement>("button:not([hidden]):not(:disabled)")];
    const at = items.indexOf(document.activeElement as HTMLElement);
    items.at((at + step) % items.length)?.focus();
    event.preventDefault();
    event.stopPropagation();
  });
}

/** Hides a menu; the keyboard goes back to the canvas when it was in there. */
export function hideMenu(menu: HTMLElement, viewport: HTMLElement) {
  const hadFocus = menu.contains(document.activeElement);
  menu.hidden = true;
  if (hadFocus) viewport.focus({ preventScroll: true });
}
