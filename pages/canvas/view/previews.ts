import { previewAddress, widthFor } from "../../../common/previews";
import { servedPreview } from "../../previews";
import type { Canvas } from "../core/canvas";
import { NODE_HEADING } from "../core/constants";
import { joinFilm } from "../core/late-films";
import type { CanvasNode } from "../core/types";
import { distanceFromView, NEAR } from "./culling";
import { whenStill } from "./stillness";

/** From this width on the screen a film's controls can be used, and a GIF is seen to move. */
const USABLE_WIDTH = 200;
const MOVING = /\.gif(?:[?#]|$)/i;

type Media = HTMLImageElement | HTMLVideoElement;

/**
 * A node's element names its medium in `data-source` and loads nothing itself. Here it gets the smallest preview that
 * is sharp, the original, or a player, by where it stands in the view.
 */
export function installPreviews(canvas: Canvas) {
  const { state } = canvas;
  const viewport = canvas.element("canvasViewport");
  const wanted = new WeakMap<Media, string>();
  let isAsked = false;
  const rest = whenStill(showMedia);

  function mediaOf(node: CanvasNode | undefined, isNear = true) {
    const element = node?.src && canvas.nodeElement(node.id);
    if (!element) return undefined;
    if (isNear) joinFilm(element);
    return element.querySelector<Media>("[data-source]");
  }
  const isChosen = ({ id }: CanvasNode) => state.selected.size === 1 && state.selected.has(id);

  /** A picture fills its card, so it can be wider than that. */
  function pixelsOf({ width, height, mediaWidth = 0, mediaHeight = 0 }: CanvasNode) {
    const filling = mediaHeight ? ((height - NODE_HEADING) * mediaWidth) / mediaHeight : 0;
    return Math.max(width, filling) * state.zoom * devicePixelRatio;
  }

  /** The browser shows the old picture until the new one has come. */
  function showPicture(picture: HTMLImageElement, address: string) {
    if (address) picture.src = address;
    else picture.removeAttribute("src");
  }

  function showPoster(film: HTMLVideoElement, address: string) {
    if (!address) return film.removeAttribute("poster");
    const poster = Object.assign(new Image(), { src: address });
    poster.onload = () => wanted.get(film) === address && film.setAttribute("poster", address);
  }

  function show(media: Media, address: string) {
    if ((wanted.get(media) ?? "") === address) return;
    wanted.set(media, address);
    if (media instanceof HTMLVideoElement) showPoster(media, address);
    else showPicture(media, address);
  }

  function setPlayer(film: HTMLVideoElement, isWanted: boolean) {
    const wasPlayed = !film.paused || film.currentTime > 0;
    if (isWanted === film.hasAttribute("src") || (!isWanted && wasPlayed)) return;
    film.controls = isWanted;
    if (isWanted) return film.setAttribute("src", canvas.mediaAddress(film.dataset.source));
    film.removeAttribute("src");
    film.load();
  }

  function follow(node: CanvasNode, media: Media, distance: number) {
    const source = media.dataset.source!;
    const isNear = distance < NEAR;
    const isLarge = node.width * state.zoom >= USABLE_WIDTH;
    const isUsable = distance === 0 && isLarge;
    const width = widthFor(pixelsOf(node));
    if (media instanceof HTMLImageElement) {
      // What is only near the view may never be looked at, and is not worth its original.
      const enough = distance > 0 ? (width ?? 1024) : isLarge && MOVING.test(source) ? undefined : width;
      return show(media, isNear ? servedPreview(source, enough) : "");
    }

    const { poster } = media.dataset;
    const hasPreview = !!previewAddress(source, 128);
    const isSharpest = !poster && !width && isUsable;
    const hasStill = isNear && !isSharpest && (poster || hasPreview);
    show(media, hasStill ? servedPreview(poster || source, poster ? width : (width ?? 1024)) : "");
    const staysPlayer = isNear && (!hasPreview || (isLarge && media.controls));
    if (!rest.isAwaited) setPlayer(media, isChosen(node) || isUsable || staysPlayer);
  }

  function showAll() {
    isAsked = false;
    const view = canvas.viewportBox();
    const isFar = viewport.classList.contains("is-far");
    if (!view.width || (isFar && rest.isAwaited)) return;
    const placed = state.nodes.flatMap((node) => {
      const distance = isFar ? Number.POSITIVE_INFINITY : distanceFromView(node, state, view);
      // While the view moves, only what comes into it blank is served.
      const media = (!rest.isAwaited || distance < NEAR) && mediaOf(node, distance < NEAR);
      return media && !(rest.isAwaited && wanted.get(media)) ? { node, media, distance } : [];
    });
    // The browser loads in the order in which it is asked.
    for (const { node, media, distance } of placed.sort((a, b) => a.distance - b.distance || 0))
      follow(node, media, distance);
  }

  function showMedia() {
    if (!isAsked) requestAnimationFrame(showAll);
    isAsked = true;
  }

  let seen = "";
  canvas.hooks.viewMoved.add(() => {
    const now = `${state.zoom} ${state.panX} ${state.panY}`;
    if (now !== seen) {
      seen = now;
      rest.moved();
    } else if (canvas.gesture.current) return;
    showMedia();
  });
  canvas.hooks.nodesDrawn.add(showMedia);
  canvas.hooks.nodeDrawn.add(showMedia);
  // The chosen film's tools ask its player where it stands.
  canvas.hooks.selected.add(() => {
    const film = state.selected.size === 1 && mediaOf(canvas.nodeById([...state.selected][0]));
    if (film instanceof HTMLVideoElement) setPlayer(film, true);
    showMedia();
  });
  // A drag or a resize has left nodes elsewhere.
  viewport.addEventListener("pointerup", showMedia);
  new ResizeObserver(showMedia).observe(viewport);
}
