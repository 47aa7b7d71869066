const waiting = new WeakMap<Element, { place: Comment; film: Element }>();

/**
 * A film costs the browser half a millisecond when it joins a page, even one that loads nothing. Of many nodes that are
 * drawn at once, each keeps its own out until somebody comes near.
 */
export function holdFilm(element: Element) {
  const film = element.querySelector("video[data-source]");
  if (!film) return;
  const place = document.createComment("");
  film.replaceWith(place);
  waiting.set(element, { place, film });
}

export function joinFilm(element: Element) {
  const late = waiting.get(element);
  waiting.delete(element);
  // Its card may have been drawn anew meanwhile, with a film of its own: then this one joins what has gone.
  late?.place.replaceWith(late.film);
}
