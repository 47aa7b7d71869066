/* Pictures of a drama are drawn from the user's own, on whose cards another look may appear later. */

/** A picture as it was drawn, and what the user's own cards showed that it was drawn from, by their ids. */
export interface DrawnFrom {
  src: string;
  photos: Record<string, string[]>;
}

interface Card {
  src?: string;
  /** Of a picture that was drawn on its own card: the ids and addresses of what fed it. */
  madeFrom?: string[];
  /** The pictures of a subject. */
  members?: { src: string }[];
}

export const shownOn = ({ src, members }: Card): string[] =>
  members ? members.map((member) => member.src) : src ? [src] : [];

/** Of somebody who only gets one more picture, or loses one, the look is the same. */
const isOther = (before: string[], now: string[]) =>
  before.some((src) => !now.includes(src)) && now.some((src) => !before.includes(src));

/** The user's own cards that show another look since the picture was drawn. What has replaced it tells by itself. */
export function renewedPhotos(
  { src, photos }: DrawnFrom,
  picture: Card | undefined,
  cardOf: (id: string) => Card | undefined,
): string[] {
  const isSame = picture?.src === src;
  const sent = picture?.madeFrom ?? [];
  return Object.keys(photos).filter((id) => {
    const now = shownOn(cardOf(id) ?? {});
    return isSame ? isOther(photos[id]!, now) : sent.includes(id) && lacksAll(sent, now);
  });
}

/**
 * Of each node that a keyframe was drawn from and its film has replaced since: what it showed then, or its own id when
 * another node stands in its place.
 */
export type Behind = Record<string, string>;

/** Whether a keyframe still shows what its film has replaced. One that was drawn by hand shows what it was made from. */
export function showsReplaced(
  behind: Behind = {},
  drawn: DrawnFrom | undefined,
  { src, madeFrom }: Card,
  cardOf: (id: string) => Card | undefined,
): boolean {
  if (!madeFrom && drawn && src !== drawn.src) return false;
  return Object.entries(behind).some(([id, before]) => {
    const now = shownOn(cardOf(id) ?? {});
    if (madeFrom) return madeFrom.includes(id) && (before === id || lacksAll(madeFrom, now));
    return before === id || !now.includes(before);
  });
}

const lacksAll = (sent: string[], photos: string[]) =>
  photos.length > 0 && photos.every((src) => !sent.includes(src));

/** Drawn again on its own card, and from another photo: the same words show somebody else. */
export const showsAnother = (drawn: DrawnFrom | undefined, { src, madeFrom }: Card): boolean =>
  drawn !== undefined &&
  src !== drawn.src &&
  madeFrom !== undefined &&
  Object.values(drawn.photos).some((photos) => lacksAll(madeFrom, photos));
