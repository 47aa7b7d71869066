import { servedAddress } from "../../common/addresses";
import { escapeHtml, type IconName, icon } from "../markup";
import { whenLetGo } from "../presses";

export { escapeHtml, icon };

/** The heading by which a dialog is named; both arguments are plain text. */
export const modalTitle = (title: string, iconName: IconName): string =>
  `<h2 class="modal-title" id="modalTitle">${icon(iconName)}<span>${escapeHtml(title)}</span></h2>`;

/** A stored address as an escaped attribute value that the page can load. */
export const sourceOf = (address: string): string => escapeHtml(servedAddress(address, location.port));

/** What stays the same about a control when its region is drawn again. */
const identity = (element: Element): string => {
  const record = element.parentElement?.closest<HTMLElement>(
    "[data-project-id], [data-recent-id], [data-folder-id], [data-task]",
  );
  return JSON.stringify([element.tagName, (element as HTMLElement).dataset, record?.dataset]);
};

/** The control itself, or the one that was drawn in its place since. */
export function inPlaceOf(control: HTMLElement): HTMLElement | undefined {
  if (control.isConnected) return control;
  const known = identity(control);
  const alike = [...document.querySelectorAll<HTMLElement>(control.tagName)];
  return alike.find((element) => identity(element) === known);
}

const drawn = new WeakMap<Element, string>();

/**
 * Draws a region anew and leaves the keyboard on the control where it was. What is drawn already stays: a press or a
 * drag that has begun there would be lost, and runs bring news all the time.
 */
export function repaint(region: Element | null, markup: string): void {
  if (!region) return;
  whenLetGo(region, () => {
    if (drawn.get(region) === markup) return;
    drawn.set(region, markup);
    const focused = region.contains(document.activeElement) ? document.activeElement : null;
    const known = focused && identity(focused);
    region.innerHTML = markup;
    if (!focused) return;
    const again = [...region.querySelectorAll<HTMLElement>(focused.tagName)];
    again.find((element) => identity(element) === known)?.focus({ preventScroll: true });
  });
}
