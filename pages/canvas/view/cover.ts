import { type Canvas, extend } from "../core/canvas";

declare module "../core/canvas" {
  interface Canvas {
    /**
     * Lays an element over the whole canvas, whose keys, paste and drop are off beneath it. One holds the canvas at a
     * time: `close` is called when another takes its place. Answers how to take it away.
     */
    cover(overlay: HTMLElement, close: () => void): () => void;
    /** Whether something stands in the canvas's place: wherever the keyboard's focus is, nothing is meant for the canvas. */
    isCovered(): boolean;
  }
}

/** Takes no further keys once it has been clicked. */
const CLICKED = "body, button:not([aria-haspopup][aria-expanded='true'])";

export function installCover(canvas: Canvas) {
  const area = canvas.element("canvasArea");
  let holder: { overlay: HTMLElement; close(): void } | undefined;

  /** Its pane lies above all, also above what holds the canvas. */
  const isBrowsing = () => !!window.kelvoBrowserPane?.isOpen();

  /** The keys that follow a click in the title bar or the side bar are meant for what the user works on. */
  function returnFocus() {
    const frame = holder?.overlay.querySelector("iframe");
    const active = document.activeElement;
    const isInFront = canvas.ui.state.route === "canvas" && canvas.ui.modalRoot.hidden && !isBrowsing();
    if (isInFront && active?.matches(CLICKED) && !active.closest("[role='dialog'], [role='menu']"))
      frame?.focus();
  }
  document.addEventListener("click", ({ detail, target }) => {
    const chat = canvas.element("canvasChat");
    const isReading = chat.contains(target as Element) && !chat.classList.contains("is-aside");
    // The keyboard clicks too, and goes on from there. All else that a click does comes first.
    if (holder && detail > 0 && !isReading) setTimeout(returnFocus);
  });

  extend(canvas, {
    isCovered: () => !!holder || isBrowsing(),
    cover(overlay, close) {
      holder?.close();
      window.kelvoBrowserPane?.close();
      canvas.closeMenus();
      holder = { overlay, close };
      overlay.classList.add("canvas-cover");
      // The same element may come back.
      const laid = new AbortController();
      // What the cover's own controls do not take is not for the canvas either.
      for (const type of ["keydown", "paste", "dragenter", "dragover", "drop", "wheel", "pointerdown"]) {
        overlay.addEventListener(
          type,
          (event) => {
            if (type === "dragover" || type === "drop") event.preventDefault();
            event.stopPropagation();
          },
          { signal: laid.signal },
        );
      }
      area.append(overlay);
      area.classList.add("is-covered");
      return () => {
        laid.abort();
        if (holder?.overlay === overlay) {
          holder = undefined;
          area.classList.remove("is-covered");
        }
        overlay.remove();
      };
    },
  });
}
