/*
 * Opens a clicked keyframe in a modal dialog and switches it between the shot's two frames. One
 * listener on the card container serves all cards, so it outlives their redrawing. setFrame
 * records what is shown, and flip reads that record to choose the other letter.
 */
import type { ShotRecord } from "../../study/document";
import { byId, frameAddress, frameName, type Letter, label, shotById } from "./data";

/** A card's keyframe, large. */
export function createViewer() {
  const dialog = byId<HTMLDialogElement>("lightbox");
  const image = byId<HTMLImageElement>("lightbox-img");
  // Unset until the first picture is opened, so flip may be called only after that; index.ts asks
  // isOpen first.
  let shown: { shot: ShotRecord; letter: Letter };

  function setFrame(shot: ShotRecord, letter: Letter) {
    shown = { shot, letter };
    const address = frameAddress(shot.id, letter);
    if (address) image.src = address;
    else image.removeAttribute("src");
    image.alt = frameName(shot.id, letter);
    byId("lightbox-title").textContent =
      `${shot.id} / FRAME ${letter.toUpperCase()} · ${label("sizes", shot.size)}`;
  }

  byId("cards").addEventListener("click", ({ target }) => {
    if (!(target instanceof HTMLImageElement)) return;
    const shot = shotById(target.closest<HTMLElement>("[data-player-shot]")?.dataset.playerShot);
    if (!shot) return;
    setFrame(shot, target.classList.contains("frame-b") ? "b" : "a");
    dialog.showModal();
  });
  byId("close-lightbox").onclick = () => dialog.close();
  // A click on the backdrop has the dialog itself as its target, while one on its content has an
  // inner element.
  dialog.addEventListener("click", ({ target }) => target === dialog && dialog.close());

  return { isOpen: () => dialog.open, flip: () => setFrame(shown.shot, shown.letter === "a" ? "b" : "a") };
}
