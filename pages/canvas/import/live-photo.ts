/*
 * Two delegated listeners on the node layer put a muted, looping clip into a card as the pointer
 * enters it and take it out as the pointer leaves. The clip element is the only state between
 * them: its data-live-hover mark prevents a second clip and lets the leaving side find it.
 */
import type { Canvas } from "../core/canvas";

/** A Live Photo moves while the pointer is on it. The clip exists only that long: every redraw would load it anew. */
export function installLivePhotoHover(canvas: Canvas) {
  const layer = canvas.element("canvasNodes");
  const cardOf = (target: EventTarget | null) =>
    target instanceof Element ? target.closest<HTMLElement>('[data-node-live="true"]') : null;

  layer.addEventListener("pointerover", (event) => {
    const card = cardOf(event.target);
    // Moving between two children of one card fires this event too; the same card on both sides
    // means nothing was entered.
    if (!card || card === cardOf(event.relatedTarget)) return;
    const live = canvas.nodeById(card.dataset.nodeId)?.live;
    const src = live?.previewSrc || live?.videoSrc;
    const media = card.querySelector(".node-media");
    if (!src || !media || media.querySelector("[data-live-hover]")) return;
    const clip = document.createElement("video");
    Object.assign(clip, { muted: true, loop: true, playsInline: true, preload: "auto" });
    clip.dataset.liveHover = "";
    clip.onerror = () => clip.remove();
    clip.src = canvas.mediaAddress(src);
    media.append(clip);
    // Leaving early can also make play() reject; removing a clip twice does no harm.
    clip.play()?.catch(() => clip.remove());
  });

  layer.addEventListener("pointerout", (event) => {
    const card = cardOf(event.target);
    if (!card || card === cardOf(event.relatedTarget)) return;
    const clip = card.querySelector<HTMLVideoElement>("[data-live-hover]");
    clip?.pause();
    clip?.remove();
  });
}
