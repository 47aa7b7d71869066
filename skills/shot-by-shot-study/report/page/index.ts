/*
 * Starts the report page and joins its parts: the figures are drawn, then the player, the library
 * and the viewer are created, and the first cards are rendered. Clicks, arrow keys and the
 * address's hash all end in player.seek, which reports the current shot back through onShotChange.
 * The library calls player.refresh after each drawing, so the player must exist before it.
 */
import { byId, config, doc, SHOTS, shotById, total, words } from "./data";
import { drawFigures } from "./figures";
import { createLibrary } from "./library";
import { createReportPlayer } from "./player";
import { createViewer } from "./viewer";

let selected = SHOTS[0];
let noticeTimer: number | undefined;

drawFigures();
const player = createReportPlayer(SHOTS, {
  words,
  duration: total,
  // Between shots the player reports undefined. Keeping the last shot gives the arrow keys a place
  // to continue from.
  onShotChange: (shot) => (selected = shot ?? selected),
});
const library = createLibrary(player.refresh);
const viewer = createViewer();
library.renderCards();

function showPage(id = "") {
  const page = document.getElementById(id);
  if (page instanceof HTMLDetailsElement) page.open = true;
  page?.scrollIntoView({ block: "start", behavior: "instant" });
}

function notify(message: string) {
  const toast = byId("toast");
  toast.textContent = message;
  toast.hidden = false;
  clearTimeout(noticeTimer);
  noticeTimer = window.setTimeout(() => (toast.hidden = true), 3200);
}

function selectShot(id?: string) {
  if (!shotById(id)) return;
  showPage("overview");
  player.seek(id);
}

document.addEventListener("click", ({ target }) => {
  const { page, shot, cast } = (target as Element).closest("button")?.dataset ?? {};
  showPage(page);
  selectShot(shot);
  if (cast) {
    library.resetFilters(cast);
    showPage("library");
  }
});

document.addEventListener("keydown", (event) => {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  if (!step || (event.target as Element).closest("input, select, textarea, video, #report-player")) return;
  event.preventDefault();
  // A step past either end gives undefined, for which seek does nothing.
  if (viewer.isOpen()) viewer.flip();
  else player.seek(SHOTS[SHOTS.indexOf(selected) + step]?.id);
});

byId("export").onclick = () => {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob([JSON.stringify(doc, null, 2)], { type: "application/json" }));
  link.download = config.exportName;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 10_000);
  notify(words.exported);
};

addEventListener("hashchange", () => selectShot(location.hash.slice(1)));
// Seeks directly, not through selectShot, so that opening the page does not scroll it.
player.seek(location.hash.slice(1));
