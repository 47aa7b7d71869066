const editable = (target: EventTarget | null) =>
  target instanceof Element && target.closest("input, textarea, [contenteditable]") !== null;

// What the browser still does with Ctrl or Command in a window of ours: edit, close, reload, quit, minimise, hide,
// and with Shift its developer tools. Everything else would open tabs, histories and file pages.
const KEPT = "abcimqrvwxyz";
const KEPT_WITH_SHIFT = "cijvz";

function isBrowsing({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (key === "F1") return true;
  if (altKey || !(ctrlKey || metaKey) || !/^[a-z]$/i.test(key)) return false;
  const kept = shiftKey ? KEPT_WITH_SHIFT : KEPT + (metaKey ? "h" : "");
  return !kept.includes(key.toLowerCase());
}

/** Words over a text box, which the browser puts there. */
function isText({ target, dataTransfer }: DragEvent): boolean {
  const types = dataTransfer?.types ?? [];
  const isPlain =
    types.includes("text/plain") && !types.includes("Files") && !types.includes("text/uri-list");
  return isPlain && target instanceof Element && target.matches("input, textarea");
}

/** Keeps a page or a frame in its place. `own`: it stands in a window of the host and not in a browser's tab. */
export function installFrameGuards(own: boolean) {
  // A file dropped where nobody takes it would otherwise replace the page.
  for (const type of ["dragover", "drop"] as const) {
    window.addEventListener(type, (event) => {
      if (!event.defaultPrevented && !isText(event)) event.preventDefault();
    });
  }
  let filled: EventTarget | null = null;
  // First of all: a pane keeps what is dropped in it to itself.
  window.addEventListener("drop", ({ target }) => void (filled = target), true);
  // The box that a text comes from would lose it to another.
  window.addEventListener("beforeinput", (event) => {
    if (event.inputType === "deleteByDrag" && event.target !== filled) event.preventDefault();
  });
  if (!own) return;
  window.addEventListener("keydown", (event) => {
    if (isBrowsing(event)) event.preventDefault();
  });
  // The browser's own menu speaks of tabs and pages; only its editing commands make sense here.
  window.addEventListener("contextmenu", (event) => {
    const selected = getSelection()?.isCollapsed === false;
    if (!selected && !editable(event.target)) event.preventDefault();
  });
}

export function installGuards(own: boolean) {
  installFrameGuards(own);
  if (!own) return;
  document.documentElement.dataset.ownWindow = "";
  // The host hears of the question and decides; without a question the page would go unasked.
  window.addEventListener("beforeunload", (event) => event.preventDefault());
}
