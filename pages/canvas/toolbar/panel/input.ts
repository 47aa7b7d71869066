/*
 * Routes clicks, input, changes, keys and drags in the panel to the open tool's `controls` and
 * `gestures`, through listeners on the panel itself. The open tool is asked for anew at each
 * event, so node and draft are current; the tool changes the draft, and the canvas is then told to
 * redraw. A drag only redraws while it moves and reports the change at its end.
 */
import type { Canvas } from "../../core/canvas";

/** The user's hands in the open panel. It is redrawn all the time, so no element in it has a listener of its own. */
export function installToolInput(canvas: Canvas) {
  const panel = canvas.element("imageToolPanel");
  const find = (event: Event, selector: string) => {
    // `closest` may climb out of the panel, so a match beyond it is dropped.
    const element = (event.target as Element).closest<HTMLElement>(selector);
    return element && panel.contains(element) ? element : null;
  };
  // A checkbox gives "true" or "false" and a field its value. A button gives the attribute its
  // selector names first, so `[data-range]` would read `data-range`.
  const valueIn = (element: HTMLElement, selector: string) => {
    if (element instanceof HTMLInputElement && element.type === "checkbox") return String(element.checked);
    const own = "value" in element && !(element instanceof HTMLButtonElement) ? String(element.value) : null;
    return own ?? element.getAttribute(/\[([\w-]+)/.exec(selector)?.[1] ?? "") ?? "";
  };

  function serve(event: Event) {
    const open = canvas.openTool();
    if (!open) return;
    const { tool, node, draft } = open;
    if (event.type === "click") {
      if (find(event, "[data-tool-close]")) return canvas.closeImageToolPanel();
      if (find(event, "[data-tool-send]")) return canvas.sendImageTool();
    }
    const model = event.type === "change" && find(event, "[data-tool-model]");
    if (model) {
      draft.modelId = valueIn(model, "");
      canvas.toolDraftChanged();
      return;
    }
    // The first control that matches both the event and its target takes it; later ones are not
    // asked.
    for (const { on, control, run } of tool.panel.controls ?? []) {
      const element = on === event.type ? find(event, control) : null;
      if (!element) continue;
      run({ node, draft, element, value: valueIn(element, control), event });
      // Most keys mean nothing to a tool.
      if (on !== "keydown" || event.defaultPrevented) canvas.toolDraftChanged();
      return;
    }
  }
  for (const type of ["click", "input", "change"]) panel.addEventListener(type, serve);
  panel.addEventListener("keydown", (event) => {
    // An Enter that confirms an input method's text must not send.
    if (event.isComposing) return;
    const isSent = event.key === "Enter" && (event.ctrlKey || event.metaKey);
    // On a painted surface Enter alone adds something.
    if (!isSent) serve(event);
    // A tool that used the key itself has the last word, so an Escape it handles does not close
    // the panel as well.
    if (event.defaultPrevented) {
      event.stopPropagation();
      return;
    }
    // A held key sends once; its repeats are still kept from the browser and the canvas below.
    if (isSent && !event.repeat) canvas.sendImageTool();
    else if (event.key === "Escape") canvas.closeImageToolPanel();
    if (isSent || event.key === "Escape") event.preventDefault();
    // The canvas's own keys would act on what is behind the panel.
    const isForCanvas = ["delete", "undo", "redo"].includes(canvas.commands.forKey(event)?.name ?? "");
    if (isSent || isForCanvas || !(event.ctrlKey || event.metaKey)) event.stopPropagation();
    // The browser would undo what was last typed, wherever that was.
    if (isForCanvas && !(event.target as Element).matches("input, textarea")) event.preventDefault();
  });

  panel.addEventListener("pointerdown", (event) => {
    const open = event.button === 0 ? canvas.openTool() : undefined;
    for (const { on, press } of open?.tool.panel.gestures ?? []) {
      const element = find(event, on);
      if (!element || !open) continue;
      // Measured once, at the press. Points are fractions of this box: 100 px into a width of 400
      // is x 0.25, and a pointer outside it gives less than 0 or more than 1.
      const { left, top, width, height } = element.getBoundingClientRect();
      if (!width || !height) return;
      const pointOf = ({ clientX, clientY }: PointerEvent) => ({
        x: (clientX - left) / width,
        y: (clientY - top) / height,
      });
      const { node, draft } = open;
      const target = event.target as Element;
      const drag = press({ node, draft, element, target, point: pointOf(event), event });
      // A gesture may decline the press, and then the next one is tried.
      if (!drag) continue;
      event.preventDefault();
      element.setPointerCapture?.(event.pointerId);
      follow(element, event.pointerId, (now) => drag.move?.(pointOf(now), now), drag.end);
      canvas.renderImageToolPanel();
      return;
    }
  });

  /** One pointer, from its press to its end; the project is saved once at the end. */
  function follow(element: HTMLElement, id: number, move: (event: PointerEvent) => void, end?: () => void) {
    const moved = (event: PointerEvent) => {
      if (event.pointerId !== id) return;
      move(event);
      canvas.renderImageToolPanel();
    };
    const ended = (event: PointerEvent) => {
      if (event.pointerId !== id) return;
      element.removeEventListener("pointermove", moved);
      // All three go together: a released pointer also loses its capture, which would otherwise
      // run `end` a second time.
      for (const type of ENDS) element.removeEventListener(type, ended);
      end?.();
      canvas.toolDraftChanged();
    };
    element.addEventListener("pointermove", moved);
    for (const type of ENDS) element.addEventListener(type, ended);
  }
}

const ENDS = ["pointerup", "pointercancel", "lostpointercapture"] as const;
