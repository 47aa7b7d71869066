import { type Canvas, extend } from "../core/canvas";

declare module "../core/canvas" {
  interface Canvas {
    /**
     * Lays an element over the whole canvas, whose keys, paste and drop are off beneath it. One holds the canvas at a
     * time: `close` is called when another takes its place. Answers how to take it away.
     */
    cover(overlay: HTMLElement, close: () => void): () => void;
    /** Closes what holds the canvas. */
    uncover(): void;
  }
}

export function installCover(canvas: Canvas) {
  const area = canvas.element("canvasArea");
  let holder: { overlay: HTMLElement; close(): void } | undefined;

  for (const type of ["keydown", "paste", "dragenter", "dragover", "drop"]) {
    const guard = (event: Event) => {
      const target = event.target as Element;
      const isBeneath =
        target === document.body ||
        (area.contains(target) && !target.closest(".canvas-cover, .browser-pane"));
      const isInFront = holder && canvas.ui.state.route === "canvas" && canvas.ui.modalRoot.hidden !== false;
      if (isBeneath && isInFront) event.stopPropagation();
    };
    window.addEventListener(type, guard, true);
  }

  extend(canvas, {
    uncover: () => holder?.close(),
    cover(overlay, close) {
      holder?.close();
      window.kelvoBrowserPane?.close();
      canvas.closeMenus();
      holder = { overlay, close };
      overlay.classList.add("canvas-cover");
      // What the cover's own controls do not take is not for the canvas either.
      for (const type of ["keydown", "paste", "dragenter", "dragover", "drop", "wheel", "pointerdown"]) {
        overlay.addEventListener(type, (event) => {
          if (type === "dragover" || type === "drop") event.preventDefault();
          event.stopPropagation();
        });
      }
      area.append(overlay);
      area.classList.add("is-covered");
      return () => {
        if (holder?.overlay === overlay) {
          holder = undefined;
          area.classList.remove("is-covered");
        }
        overlay.remove();
      };
    },
  });
}
