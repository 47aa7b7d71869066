/*
 * Shows a web page in a modal dialog whenever the browser side asks for one. `onSheet` alone opens
 * the dialog and, when it brings null, closes it. The button merely sends a request to close and
 * leaves the dialog standing until that answer comes.
 */
import type { KelvoDesktop } from "../../common/channels";
import { icon } from "../markup";
import { createSurface, keepInput } from "./surface";

/** The login window: a web page above everything else, so that a dialog that asked for it stays open below. */
export function installSheet(desktop: KelvoDesktop) {
  const { browser } = desktop;
  const sheet = document.createElement("dialog");
  sheet.className = "browser-sheet";
  sheet.setAttribute("aria-labelledby", "browserSheetTitle");
  sheet.innerHTML =
    `<header><h2 id="browserSheetTitle"></h2><button class="icon-button" type="button" aria-label="关闭">${icon("x")}</button></header>` +
    `<div class="web-surface"><p class="empty">正在打开…</p></div>`;
  document.body.append(sheet);
  keepInput(sheet);
  const place = sheet.querySelector<HTMLElement>(".web-surface")!;
  const surface = createSurface(place, "sheet", desktop);
  let wanted = false;

  // `wanted` turns false before `sheet.close()` is called, so the close event which that call
  // fires sends no further request.
  const askToClose = () => wanted && browser.input({ surface: "sheet", event: { type: "close" } });
  function tellSize() {
    const { clientWidth: width, clientHeight: height } = place;
    // A closed dialog has no layout, and its place would measure 0 by 0.
    if (sheet.open) browser.input({ surface: "sheet", event: { type: "resized", width, height } });
  }

  sheet.querySelector("button")!.addEventListener("click", askToClose);
  // Escape, while the keyboard is not in the web page.
  sheet.addEventListener("close", () => !sheet.open && askToClose());
  new ResizeObserver(tellSize).observe(place);
  browser.onSheet((shown) => {
    wanted = shown !== null;
    if (!shown) {
      surface.clear();
      return sheet.close();
    }
    sheet.querySelector("h2")!.textContent = shown.title;
    // If the sheet is open already, only its title, focus and size are renewed.
    if (!sheet.open) sheet.showModal();
    surface.focus();
    // Has to come after `showModal`, since `tellSize` is silent while the dialog is closed.
    tellSize();
  });
}
