import { askForName, type NameQuestion } from "./dialog-parts";
import { icon, inPlaceOf } from "./markup";
import type { ModalOptions } from "./replica";
import type { Shell } from "./shell";

const FOCUSABLE = "button:not(:disabled), input:not(:disabled), textarea:not(:disabled), [tabindex='0']";

/** The page's one dialog, and the keyboard inside it. */
export function installDialog(shell: Shell): void {
  const root = document.getElementById("modalRoot")!;
  const page = document.querySelector<HTMLElement>(".app");
  let locked = false;
  let openedFrom: HTMLElement | null = null;
  /** The place that it stood in: what was deleted takes its own controls along. */
  let openedIn: Element | null | undefined = null;
  let justOpened = false;

  function openModal(content: string, options: ModalOptions = {}): HTMLElement | undefined {
    if (locked && !options.locked) return undefined;
    closeMenus(shell);
    // A dialog that replaces another gives the focus back to where the first one took it.
    if (root.hidden) {
      openedFrom = document.activeElement as HTMLElement | null;
      openedIn = openedFrom?.parentElement?.closest("[id]");
    }
    locked = Boolean(options.locked);

    const classes = ["modal", options.wide && "wide", options.variant].filter(Boolean).join(" ");
    const close = `<button class="icon-button modal-close" type="button" data-close-modal aria-label="关闭">${icon("x")}</button>`;
    root.innerHTML =
      `<div class="modal-backdrop" data-close-modal></div>` +
      `<div class="${classes}" role="dialog" aria-modal="true" aria-labelledby="modalTitle">` +
      `${options.hideClose ? "" : close}${content}</div>`;
    root.hidden = false;
    justOpened = true;
    // What goes on behind the dialog must not take the keyboard from it.
    if (page) page.inert = true;
    requestAnimationFrame(() => {
      // Whoever writes in it already keeps the keyboard.
      if (root.contains(document.activeElement)) return;
      const marked = root.querySelector<HTMLElement>("[data-autofocus], [autofocus]");
      const first = root.querySelector<HTMLElement>("button:not(.modal-close), input, textarea");
      (marked ?? first ?? root.querySelector<HTMLElement>("button"))?.focus();
    });
    return root.querySelector<HTMLElement>("[role='dialog']")!;
  }

  function closeModal(): void {
    if (locked || root.hidden) return;
    root.hidden = true;
    root.replaceChildren();
    if (page) page.inert = false;
    shell.stopPointsPolling();
    if (openedFrom) whereItWas(openedFrom)?.focus();
    openedFrom = null;
  }

  /** The control itself, or the nearest that is still there to be used. */
  function whereItWas(control: HTMLElement): HTMLElement | null | undefined {
    const isShown = (element: Element) => !element.closest("[hidden]");
    const same = inPlaceOf(control);
    if (same && isShown(same)) return same;
    for (let place = openedIn; place; place = place.parentElement) {
      const buttons = [...place.querySelectorAll<HTMLElement>("button:not(:disabled)")];
      const neighbour = buttons.find(isShown);
      if (neighbour) return neighbour;
    }
    return document.querySelector<HTMLElement>(".nav-item.active");
  }

  // The second press of a double click is meant for what opened the dialog, not for what lies there now.
  for (const type of ["mousedown", "click"] as const) {
    root.addEventListener(
      type,
      (event) => {
        justOpened &&= event.detail > 1;
        if (!justOpened) return;
        event.preventDefault();
        event.stopPropagation();
      },
      true,
    );
  }
  root.addEventListener("click", (event) => {
    const target = (event.target as Element).closest("button, [data-close-modal]");
    if (target?.matches("[data-close-modal]")) closeModal();
  });

  document.addEventListener("keydown", (event) => {
    if (event.key !== "Tab" || root.hidden) return;
    const inside = [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
      (element) => element.getClientRects().length > 0,
    );
    const [first, last] = [inside[0], inside.at(-1)];
    if (!first || !last) return;
    const active = document.activeElement;
    const lost = !root.contains(active);
    if (event.shiftKey && (active === first || lost)) last.focus();
    else if (!event.shiftKey && (active === last || lost)) first.focus();
    else return;
    event.preventDefault();
  });

  Object.assign(shell, {
    unlockModal: () => {
      locked = false;
    },
  });
  Object.assign(shell.replica, {
    modalRoot: root,
    openModal,
    closeModal,
    askForName: (question: NameQuestion) => askForName(shell, question),
  });
}

/** Every menu and popover of the page but the dialog. */
export function closeMenus(shell: Shell): void {
  shell.closeSortMenu();
  shell.closeCreateMenu();
  shell.closeNativeMenu();
  shell.closeFolderContextMenu();
  shell.closeCardMenus();
  shell.closeComposerPicker();
}
