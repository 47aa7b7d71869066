/*
 * Gives the page scripts `showToast`, which shows one message at a time and removes it in two
 * timed steps.
 */
import type { IconName } from "../markup";
import { escapeHtml, icon } from "./markup";
import type { Shell } from "./shell";

const SHOWN_MS = 2800;
const LEAVING_MS = 190;

export function installToast(shell: Shell): void {
  const region = document.getElementById("toastRegion");
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** What ends in dots has only begun, and gets no tick. */
  function showToast(
    message: string,
    iconName: IconName = /(?:…|\.{3})$/.test(message) ? "loader" : "check",
  ): void {
    if (!region) return;
    // One variable holds both timers, so a new message cancels either step of the previous one; a
    // leftover timer would clear the new toast early.
    clearTimeout(timer);
    const kind = iconName === "check" || iconName === "loader" ? "" : "notice";
    region.innerHTML = `<div class="toast ${kind}">${icon(iconName)}<span>${escapeHtml(message)}</span></div>`;
    timer = setTimeout(() => {
      region.firstElementChild?.classList.add("leaving");
      // Leaves time for the `leaving` class to take effect; the toast is gone after 2800 + 190 =
      // 2990 ms.
      timer = setTimeout(() => region.replaceChildren(), LEAVING_MS);
    }, SHOWN_MS);
  }

  Object.assign(shell.replica, { showToast });
}
