import { withoutNumbers } from "../prompts/prompt-tokens";

/* Pictures of a drama are drawn from the user's own, on whose cards another look may appear later. */

/** A picture's card as its film knows it. */
export interface Drawn {
  prompt: string;
  /** Empty when it is not known. */
  src: string;
}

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

export const photosOn = ({ src, members }: Card): string[] =>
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
    const now = photosOn(cardOf(id) ?? {});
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
    const now = photosOn(cardOf(id) ?? {});
    if (madeFrom) return madeFrom.includes(id) && (before === id || lacksAll(madeFrom, now));
    return before === id || !now.includes(before);
  });
}

const lacksAll = (sent: string[], photos: string[]) =>
  photos.length > 0 && photos.every((src) => !sent.includes(src));

/** Drawn again on its own card, and from another photo: the same words show somebody else. */
const isFromOthers = (from: DrawnFrom | undefined, { src, madeFrom }: Card): boolean =>
  from !== undefined &&
  src !== from.src &&
  madeFrom !== undefined &&
  Object.values(from.photos).some((photos) => lacksAll(madeFrom, photos));

/**
 * Whether a card shows something else than its film knows: it was drawn anew, or got a photo of the user's own. Another
 * picture from the same words is none, and words that were not drawn yet show nowhere.
 */
export function showsAnother(
  drawn: Drawn | undefined,
  from: DrawnFrom | undefined,
  card: Card & { prompt?: string; imported?: boolean },
): boolean {
  const { src, prompt, imported } = card;
  if (!src || src === drawn?.src) return false;
  const isRetold = imported || !drawn || withoutNumbers(prompt) !== withoutNumbers(drawn.prompt);
  return isRetold || isFromOthers(from, card);
}
