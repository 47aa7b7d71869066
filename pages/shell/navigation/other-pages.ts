import { holdClicks } from "../../presses";

/** A picture from elsewhere can keep the page loading; the other pages wait no longer than this. */
const PATIENCE = 500;

function run(source: string): Promise<unknown> {
  return new Promise((ended) => {
    const script = document.createElement("script");
    script.src = source;
    script.async = false;
    script.onload = ended;
    script.onerror = ended;
    document.head.append(script);
  });
}

/**
 * Runs the scripts of the pages that the first screen does not show, once that one stands. The markup names them in a
 * template, which the browser leaves alone. Until they have run, clicks and events wait for them.
 */
export function loadOtherPages(): void {
  const named = document
    .querySelector<HTMLTemplateElement>("#otherPages")
    ?.content.querySelectorAll("script");
  if (!named?.length) return;
  const loading = new Promise<void>((loaded) => {
    // A task of its own: the page counts as loaded only when its listeners have ended.
    window.addEventListener("load", () => setTimeout(loaded));
    document.addEventListener("DOMContentLoaded", () => setTimeout(loaded, PATIENCE));
  }).then(() => Promise.all([...named].map((script) => run(script.getAttribute("src")!))));
  holdClicks(loading);
  window.kelvoDesktop?.scriptsFollow(loading);
}
