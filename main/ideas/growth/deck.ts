/*
 * Deals idea cards for a growth track, either written by a chat model or built from fixed tables
 * of subjects, lights and hooks. Both kinds start from the same seeds, picked so that sub-tags
 * take turns and combinations already in the history or pool are passed over. A draw takes pooled
 * cards first and fills the gap from the tables. Showing a card leaves the history alone; only a
 * commit writes there, and later draws read it.
 */
import type { Fields } from "../../../common/values";
import { shuffled } from "../chance";
import { createDeck, type DeckOptions, type DrawOptions, SHOW_COUNT, type Shelf, withPick } from "../deck";
import { pickRecipe, storedRecipe } from "../recipes";
import { isAi } from "../writer";
import { type GrowthRecipe, growthRecipeTables } from "./recipes";
import { TAG_CARDS } from "./seeds";
import { type GrowthTrack, trackOf } from "./tracks";
import { type GrowthCard, type GrowthSeed, growthWriting } from "./writing";

export const GROWTH_DECK = "growth-video";
const KIND = {
  name: GROWTH_DECK,
  bgBatch: 12,
  poolCap: 32,
  syncAttempts: 1,
  syncTimeoutMs: 30_000,
  diversity: "tagKey",
};
const LIBRARY_HISTORY_CAP = 200;

function combinationsOf(
  trackKey: string,
  { key: tagKey, hint: tagHint }: GrowthTrack["tags"][number],
): GrowthSeed[] {
  // Throws when the table has no entry for this track and sub-tag, so each tag of a track needs
  // one.
  const { subjects, lights, hooks, voiceDemo } = TAG_CARDS[`${trackKey}:${tagKey}`];
  // Ids are built from positions, such as s0:l1:h2, and are kept in the history. Reordering a list
  // makes old ids point to other combinations; appending does not.
  return subjects.flatMap((subject, s) =>
    lights.flatMap((light, l) =>
      hooks.map((hook, h) => ({
        id: `${trackKey}:${tagKey}:s${s}:l${l}:h${h}`,
        trackKey,
        tagKey,
        tagLabel: tagKey,
        tagHint,
        subject,
        light,
        hook,
        voiceDemo,
      })),
    ),
  );
}

function libraryCard(seed: GrowthSeed): GrowthCard {
  const head = seed.hook.split(/[，,；;]/)[0].slice(0, 18);
  return { ...seed, source: "library", title: `${seed.tagLabel}｜${head}`, tags: {} };
}

/** The question knows its cards by their titles. */
function withDistinctTitles(cards: GrowthCard[]): GrowthCard[] {
  const seen = new Set<string>();
  return cards.map((card) => {
    // The label is added until the title is free: a second "A" with label "B" becomes "A（B）", a
    // third "A（B）（B）".
    let { title } = card;
    while (seen.has(title)) title += `（${card.tagLabel}）`;
    seen.add(title);
    return { ...card, title };
  });
}

export function createGrowthIdeaDeck(options: DeckOptions = {}) {
  const { random = Math.random } = options;
  const deck = createDeck<GrowthCard>(KIND, options);

  /** One of each sub-tag in turn; a sub-tag whose combinations are all used begins again. */
  function pickSeeds(
    trackKey: string,
    count: number,
    known: { id?: unknown; seedId?: unknown }[],
  ): GrowthSeed[] {
    // A record's seedId goes before its id, so a card with an id of its own still uses up its
    // combination.
    const used = new Set(known.map(({ id, seedId }) => seedId ?? id));
    const piles = trackOf(trackKey).tags.map((tag) => {
      const all = combinationsOf(trackKey, tag);
      const free = all.filter(({ id }) => !used.has(id));
      return shuffled(free.length > 0 ? free : all, random);
    });
    // Round 0 takes the first seed of each pile, round 1 the second. With three sub-tags and a
    // count of 4, the first sub-tag gives two. Short piles are skipped, so fewer than count may
    // come back.
    return Array.from({ length: count }, (_, round) => piles.flatMap((pile) => pile[round] ?? []))
      .flat()
      .slice(0, count);
  }

  const shelfOf = (trackKey: string, track = trackOf(trackKey)): Shelf<GrowthCard> => ({
    historyKey: trackKey,
    poolKey: trackKey,
    about: { kind: "growth", track: trackKey },
    writing: (count, { history, pooled }) =>
      growthWriting(track, pickSeeds(trackKey, count, [...history, ...pooled]), [
        ...history.filter(isAi),
        ...pooled,
      ]),
  });

  /** Nothing is recorded until one is picked, and they never run out. */
  const drawLibrary = (trackKey: string, count = SHOW_COUNT, beside: GrowthCard[] = []) =>
    pickSeeds(trackKey, count, [...deck.history(trackKey), ...deck.pooled(trackKey), ...beside]).map(
      libraryCard,
    );

  return {
    ...deck,
    drawLibrary,

    async drawFresh(trackKey: string, { chat, ...waiting }: DrawOptions = {}): Promise<GrowthCard[]> {
      const shelf = shelfOf(trackKey);
      const { cards = [], isWriterDown } = chat ? await deck.drawPooled(shelf, { ...waiting, chat }) : {};
      // The drawn cards are passed along so that the fill does not repeat their seeds.
      const fill = cards.length < SHOW_COUNT ? drawLibrary(trackKey, SHOW_COUNT - cards.length, cards) : [];
      const shown = withDistinctTitles([...cards, ...fill]);
      deck.logEvent({
        event: "show",
        ...shelf.about,
        ids: shown.map(({ id }) => id),
        libraryFill: fill.length,
      });
      if (chat && !isWriterDown) deck.scheduleRefill(shelf, chat);
      return shown;
    },

    pickRecipe: (trackKey: string): GrowthRecipe =>
      pickRecipe(growthRecipeTables(trackKey), deck.history(trackKey), random),

    commit(trackKey: string, card: GrowthCard, recipe?: GrowthRecipe) {
      const { id, source, title, hook, seedId = id, tagKey, tags } = card;
      deck.takeFromPool(shelfOf(trackKey), card);
      const record: Fields = {
        id,
        source,
        title,
        hook,
        seedId,
        tagKey,
        tags,
        ...storedRecipe(recipe),
        usedAt: Date.now(),
      };
      // An earlier record with the same id is taken out first, so picking a card again does not
      // count it twice.
      deck.changeHistory(trackKey, (history) => {
        const others = history.filter((earlier) => earlier.id !== id);
        return withPick(
          others.filter((earlier) => !isAi(earlier)).slice(-LIBRARY_HISTORY_CAP),
          others,
          record,
        );
      });
    },
  };
}

export type GrowthDeck = ReturnType<typeof createGrowthIdeaDeck>;
