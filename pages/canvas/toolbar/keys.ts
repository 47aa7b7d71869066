/*
 * Keyboard handling for the toolbar hangs on one keydown listener on its element, so it serves
 * whatever buttons stand there at the moment. Plain arrows move the focus, arrows with Alt hand
 * the tool to the layout through `inner`, and a registered command brings the focus in from
 * elsewhere.
 */
import type { Canvas } from "../core/canvas";
import { inner } from "./inner";

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** The arrows go along the toolbar; with Alt they take the tool with them, along its row or into the other one. */
export function installToolbarKeys(canvas: Canvas, closeMenu: () => void) {
  const toolbar = canvas.element("imageNodeToolbar");
  const buttons = () => [...toolbar.querySelectorAll<HTMLElement>("button:not(:disabled)")];
  const focus = (selector: string) => toolbar.querySelector<HTMLElement>(selector)?.focus();

  function carry(button: HTMLElement, key: string) {
    const row = button.closest<HTMLElement>("[data-zone]");
    const id = button.dataset.imageTool;
    if (!row || !id) return;
    const isBar = row.dataset.zone === "bar";
    const isAlong = isBar === (key === "ArrowLeft" || key === "ArrowRight");
    // The index counts in the row that still holds the tool: from place 1, a step forward passes 3
    // and lands at 2, a step back passes 0.
    const at = [...row.children].indexOf(button);
    // Past a neighbour is a place further than the neighbour's own.
    if (isAlong)
      inner(canvas).moveImageToolbarItem(id, isBar ? "bar" : "more", at + (STEPS[key] > 0 ? 2 : -1));
    else inner(canvas).moveImageToolbarItem(id, isBar ? "more" : "bar");
    focus(`[data-image-tool="${id}"], [data-toolbar-more]`);
  }

  toolbar.addEventListener("keydown", (event) => {
    const button = (event.target as Element).closest<HTMLElement>("button");
    const step = STEPS[event.key];
    if (event.key === "Escape" && canvas.state.imageToolbarMenu) {
      closeMenu();
      focus("[data-toolbar-more]");
    } else if (!button || !step) return;
    else if (event.altKey) carry(button, event.key);
    else {
      const all = buttons();
      // `at` takes negative indexes, so stepping back from the first button gives -1, which is the
      // last one.
      all.at((all.indexOf(button) + step) % all.length)?.focus();
    }
    // Keys without a meaning here have returned before this and go on unhindered.
    event.preventDefault();
    event.stopPropagation();
  });
  canvas.commands.add({
    name: "picture-tools",
    keys: ["T"],
    when: () => !toolbar.hidden,
    run: () => buttons()[0]?.focus(),
  });
}
