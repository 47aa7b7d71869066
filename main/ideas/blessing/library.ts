/*
 * Turns hand-written scenes into cards and draws a varied handful that the caller has not seen.
 * Each angle of a scene becomes one card, with an id made of role, scene and angle. Seen cards are
 * dropped first, the rest are shuffled with fresh settings in front, and then chosen under rules
 * that loosen step by step. Nothing is remembered here: the caller passes the earlier ideas each
 * time and has to record what it draws.
 */
import { type Random, shuffled } from "../chance";
import { SHOW_COUNT } from "../deck";
import { norm } from "../measures";
import type { IdeaCard } from "../writer";
import { BUDDHA_SCENES } from "./scenes/buddha";
import { GUANYIN_SCENES } from "./scenes/guanyin";
import { type BlessingScene, SCRIPT_STYLES } from "./scenes/scene";
import { WEALTH_SCENES } from "./scenes/wealth";

/** Hand-written ideas: the seeds of written cards, and the cards that are shown when no model answers. */

export const SEGMENT_SECONDS = 15;
/**
 * 45 gives 3. Both 0 and NaN end up as 1, so a caller can always plan at least one clip.
 */
export const segmentsOf = (seconds: number) => Math.max(1, Math.round(seconds / SEGMENT_SECONDS) || 1);

const SCENES = new Map<string, BlessingScene[]>([
  ["观音", GUANYIN_SCENES],
  ["佛", BUDDHA_SCENES],
  ["财神", WEALTH_SCENES],
]);

export interface BlessingCard extends IdeaCard {
  styleKey: string;
  style: string;
  scriptGuide: string;
  recipient: string;
  setting: string;
  development: string;
  closing: string;
  /** Only a written card has these. */
  segments?: { action: string; lines: string[] }[];
  lines?: string[];
  tags?: { prop: string; places: string[]; image: string };
}

/**
 * An unknown role has no cards. Longer films only lengthen the development: 3 segments add the
 * first two extras, 1 adds none. The id leaves the length out, so a card seen at 15 seconds is
 * also seen at 45.
 */
export const libraryCards = (role: string, segments = 1): BlessingCard[] =>
  (SCENES.get(role) ?? []).flatMap(({ key, styleKey, recipient, setting, extra, angles }) => {
    const { label: style, guide: scriptGuide } = SCRIPT_STYLES[styleKey];
    return angles.map(([angle, title, hook, development, closing]) => ({
      id: `${role}:${key}:${angle}`,
      title,
      styleKey,
      style,
      scriptGuide,
      recipient,
      setting,
      hook,
      development: development + extra.slice(0, segments - 1).join(""),
      closing,
    }));
  });

type Prior = { id?: unknown; title?: unknown; hook?: unknown; setting?: unknown };

function unseen(cards: BlessingCard[], priorIdeas: readonly Prior[]): BlessingCard[] {
  const [ids, titles, hooks] = [
    new Set(priorIdeas.map(({ id }) => id)),
    ...(["title", "hook"] as const).map(
      (field) => new Set<unknown>(priorIdeas.map((idea) => norm(idea[field]))),
    ),
  ];
  // One match is enough to drop a card, so a new id with a known title or hook does not come back.
  return cards.filter(
    ({ id, title, hook }) => !ids.has(id) && !titles.has(norm(title)) && !hooks.has(norm(hook)),
  );
}

export const countRemainingBlessingIdeas = (role: string, priorIdeas: readonly Prior[]) =>
  unseen(libraryCards(role), priorIdeas).length;

/** Up to four cards that were not seen before: from settings not used yet, and of different settings and styles, as far as there are any. */
export function drawBlessingIdeas(
  role: string,
  seconds: number,
  priorIdeas: readonly Prior[],
  random: Random = Math.random,
): BlessingCard[] {
  // Lets only 15, 30 and 45 seconds through; a length that is still open, 0, draws nothing.
  if (![1, 2, 3].includes(seconds / SEGMENT_SECONDS)) return [];
  const all = libraryCards(role, segmentsOf(seconds));
  // Some earlier ideas carry an id but no setting, such as the seed of a written card. Their
  // setting is looked up in the library by that id.
  const used = new Set(
    [...priorIdeas, ...all.filter(({ id }) => priorIdeas.some((idea) => idea.id === id))].map(({ setting }) =>
      norm(setting),
    ),
  );
  const isUsed = ({ setting }: BlessingCard) => Number(used.has(norm(setting)));
  // The sort is stable, so the cards within the unused and the used half keep their shuffled
  // order.
  const candidates = shuffled(unseen(all, priorIdeas), random).sort(
    (one, other) => isUsed(one) - isUsed(other),
  );
  const chosen: BlessingCard[] = [];
  // The first round wants both setting and style to differ from every chosen card, the second only
  // the setting, the last just another card. With two settings left, the first two rounds choose
  // at most two cards and the last one adds the others. The cut below therefore keeps the most
  // varied ones.
  for (const differing of [["setting", "styleKey"], ["setting"], ["id"]] as const) {
    for (const card of candidates) {
      if (chosen.every((other) => differing.every((field) => other[field] !== card[field])))
        chosen.push(card);
    }
  }
  return chosen.slice(0, SHOW_COUNT);
}
