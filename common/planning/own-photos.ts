/* Pictures of a drama are drawn from the user's own, on whose cards another look may appear later. */

/** A picture as it was drawn, and what the user's own cards showed that it was drawn from, by their ids. */
export interface DrawnFrom {
  src: string;
  photos: Record<string, string[]>;
}

interface Card {
  src?: string;
  /** The pictures of a subject. */
  members?: { src: string }[];
}

export const shownOn = ({ src, members }: Card): string[] =>
  members ? members.map((member) => member.src) : src ? [src] : [];

/** Of somebody who only gets one more picture, or loses one, the look is the same. */
const isOther = (before: string[], now: string[]) =>
  before.some((src) => !now.includes(src)) && now.some((src) => !before.includes(src));

/** The user's own cards that show another look since; none once the picture itself is another. */
export function renewedPhotos(
  { src, photos }: DrawnFrom,
  picture: Card | undefined,
  cardOf: (id: string) => Card | undefined,
): string[] {
  if (picture?.src !== src) return [];
  return Object.keys(photos).filter((id) => isOther(photos[id]!, shownOn(cardOf(id) ?? {})));
}
