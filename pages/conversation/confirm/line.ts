import type { Shell } from "../../shell/shell";

/** A dialog that waits for its turn. */
export interface Waiting {
  /** Nothing while the page does not let it open. */
  show(): HTMLElement | undefined;
  /** The user closed it without pressing any of its buttons. */
  dismissed(): void;
}

/**
 * The page has one dialog for everybody. Ours wait until it is free, never take another's place, and come back when
 * another has taken theirs.
 */
export function dialogLine(shell: Shell) {
  const waiting: Waiting[] = [];
  let shown: { one: Waiting; element: HTMLElement } | undefined;
  /** Only tells something; whatever comes next may take its place. */
  let notice: HTMLElement | undefined;

  function showNext(): void {
    if (shown || !(shell.modalRoot.hidden || notice?.isConnected)) return;
    const element = waiting[0]?.show();
    if (element) shown = { one: waiting.shift()!, element };
  }

  new MutationObserver(() => {
    if (shown && !shown.element.isConnected) {
      const { one } = shown;
      shown = undefined;
      if (shell.modalRoot.hidden) one.dismissed();
      else waiting.unshift(one);
    }
    showNext();
  }).observe(shell.modalRoot, { attributes: true, attributeFilter: ["hidden"], childList: true });

  return {
    /** Answers whether it is on screen at once. */
    add(one: Waiting): boolean {
      waiting.push(one);
      showNext();
      return shown?.one === one;
    },
    /** Takes it out of the line and off the screen; answers whether it was there. */
    remove(one: Waiting): boolean {
      const place = waiting.indexOf(one);
      if (place >= 0) waiting.splice(place, 1);
      if (shown?.one !== one) return false;
      shown = undefined;
      shell.closeModal();
      return true;
    },
    /** False when somebody needs the place. */
    tell(markup: string): boolean {
      if (waiting.length > 0 || !shell.modalRoot.hidden) return false;
      notice = shell.openModal(markup);
      return notice !== undefined;
    },
  };
}
