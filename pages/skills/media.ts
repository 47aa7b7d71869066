/*
 * Decides which cover addresses may be shown, writes the markup for covers and previews, and plays
 * cover films under the pointer. A cover film starts with its address in data-src only; it moves
 * to src when the row nears the visible area or the pointer reaches it, whichever is first. Since
 * redrawn rows bring new elements, watch has to be called after each drawing.
 */
import { escapeHtml, icon } from "../markup";

export interface Medium {
  src: string;
  isFilm: boolean;
}

/**
 * The pattern is anchored at both ends and allows no slash, dot or query in the name, so
 * subfolders, ".." and other hosts fail to match.
 */
const SHIPPED = /^\.\/assets\/skill-covers\/[a-z0-9-]+\.(?:mp4|png|jpe?g|webp|svg)$/;

/** A skill's document comes from anybody; only what the program brings itself is shown. */
export const mediumOf = (address: string): Medium | undefined =>
  SHIPPED.test(address) ? { src: address, isFilm: address.endsWith(".mp4") } : undefined;

/** A film loads nothing until its row comes near. */
export function coverMarkup(medium: Medium | undefined): string {
  const { src = "", isFilm } = medium ?? {};
  const cover = isFilm
    ? `<video data-src="${escapeHtml(src)}" muted loop playsinline preload="none"></video><span class="skill-play">${icon("play")}</span>`
    : `<img src="${escapeHtml(src)}" alt="" loading="lazy" />`;
  return `<span class="skill-picture">${icon("image")}${medium ? cover : ""}</span>`;
}

export const previewMarkup = ({ src, isFilm }: Medium, name: string): string => {
  const label = escapeHtml(`${name}预览`);
  return (
    (isFilm
      ? `<video src="${escapeHtml(src)}" aria-label="${label}" controls preload="metadata" playsinline></video>`
      : `<img src="${escapeHtml(src)}" alt="${label}" />`) + `<p hidden>暂时无法载入预览。</p>`
  );
};

/** Loads and plays the films of the rows in sight; everything rests while the page is not looked at. */
export function playCovers(page: HTMLElement, gallery: HTMLElement) {
  const load = (film: HTMLVideoElement) => {
    // An unset src reads as "", so a film is given its address once, though both the observer and
    // the pointer may ask.
    if (film.src) return;
    film.src = film.dataset.src!;
    film.preload = "metadata";
  };
  const near = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        near.unobserve(target);
        load(target as HTMLVideoElement);
      }
    },
    { rootMargin: "140px" },
  );

  function rest(film: HTMLVideoElement): void {
    film.closest(".skill-row")?.classList.remove("is-playing");
    film.pause();
  }
  function restAll(): void {
    if (document.hidden || page.hidden) for (const film of page.querySelectorAll("video")) rest(film);
  }
  document.addEventListener("visibilitychange", restAll);
  new MutationObserver(restAll).observe(page, { attributeFilter: ["hidden"] });

  /** The film of a row that the pointer has just come to or left. */
  function filmAt({ target, relatedTarget }: PointerEvent): HTMLVideoElement | null {
    const row = (target as Element).closest(".skill-row");
    // pointerover and pointerout also fire between the children of a row. If the other element
    // lies in the same row, the pointer has not really come or gone.
    return row && !row.contains(relatedTarget as Node | null) ? row.querySelector("video") : null;
  }
  gallery.addEventListener("pointerover", async (event) => {
    const film = filmAt(event);
    if (!film) return;
    load(film);
    // play() rejects when a pause interrupts it or the film cannot be played; both become false
    // instead of an unhandled rejection.
    const plays = await film.play().then(
      () => true,
      () => false,
    );
    const row = film.closest(".skill-row");
    // The pointer may have left during the wait, and rest has then already run; without this check
    // the class would stay on.
    if (plays && row?.matches(":hover")) row.classList.add("is-playing");
  });
  gallery.addEventListener("pointerout", (event) => {
    const film = filmAt(event);
    if (!film) return;
    rest(film);
    if (film.readyState > 0) film.currentTime = 0;
  });

  // Error events of pictures and films do not bubble, so one listener on the page hears them only
  // in the capture phase.
  page.addEventListener(
    "error",
    ({ target }) => {
      const medium = target as HTMLElement;
      if (medium.closest(".skill-picture")) medium.hidden = true;
      const told = medium.closest(".skill-preview-box")?.querySelector("p");
      if (told) told.hidden = false;
    },
    true,
  );

  return {
    /** The rows were drawn anew. */
    watch(): void {
      near.disconnect();
      for (const film of gallery.querySelectorAll("video")) near.observe(film);
    },
  };
}
