/*
 * Hands out blessing ideas for a role and a length, and keeps the record of which were used. Cards
 * written by a model come from a pool and grow out of library seeds; the hand-written library
 * steps in when there is no chat or the pool gives too few. A library card enters the history when
 * it is drawn, a written one only when it is committed. So a library card has to be drawn before
 * it is committed, or there is no record to take its recipe.
 */
import type { Fields } from "../../../common/values";
import { createDeck, type DeckOptions, type DrawOptions, SHOW_COUNT, type Shelf, withPick } from "../deck";
import { pickRecipe, storedRecipe } from "../recipes";
import { isAi } from "../writer";
import { type BlessingCard, countRemainingBlessingIdeas, drawBlessingIdeas, libraryCards } from "./library";
import { type BlessingRecipe, blessingRecipeTables } from "./recipes";
import { blessingWriting } from "./writing";

export interface BlessingSelection {
  role: string;
  /** 15, 30 or 45; 0 while it is open. */
  seconds: number;
}

export const BLESSING_DECK = "blessing-video";
/**
 * `diversity` names a field of BlessingCard as plain text, so renaming that field means changing
 * it here too.
 */
const KIND = {
  name: BLESSING_DECK,
  bgBatch: 8,
  poolCap: 24,
  syncAttempts: 2,
  syncTimeoutMs: 45_000,
  diversity: "styleKey",
};

export function createBlessingIdeaDeck(options: DeckOptions = {}) {
  const { random = Math.random } = options;
  const deck = createDeck<BlessingCard>(KIND, options);

  /** Seeds that were not used yet; when they run out, used ones come again. */
  function pickSeeds({ role, seconds }: BlessingSelection, count: number, known: Fields[]): BlessingCard[] {
    const seeds: BlessingCard[] = [];
    // The first pass avoids the ideas behind all known cards; a written card counts as its seed,
    // since the library is searched by library ids. The second pass avoids only the seeds gathered
    // in this call, so a used-up library can still fill the count. Each inner loop ends when a
    // draw brings nothing more.
    for (const used of [known.map((card) => (isAi(card) ? { id: card.seedId } : card)), []]) {
      let drawn: BlessingCard[];
      while (
        seeds.length < count &&
        (drawn = drawBlessingIdeas(role, seconds, [...used, ...seeds], random)).length > 0
      )
        seeds.push(...drawn);
    }
    return seeds.slice(0, count);
  }

  // One history serves all lengths of a role, while 15 and 45 seconds have separate pools, because
  // written lines fit one length only.
  const shelfOf = (selection: BlessingSelection, { role, seconds } = selection): Shelf<BlessingCard> => ({
    historyKey: role,
    poolKey: `${role}:${seconds}`,
    about: { role, seconds },
    writing: (count, { history, pooled }) =>
      blessingWriting(role, seconds, pickSeeds(selection, count, [...history, ...pooled]), [
        ...history.filter(isAi),
        ...pooled,
      ]),
  });

  /** A card of the library is used up when it is drawn. */
  function draw({ role, seconds }: BlessingSelection): BlessingCard[] {
    const cards = drawBlessingIdeas(role, seconds, deck.history(role), random);
    if (cards.length > 0)
      deck.changeHistory(role, (history) => [...history, ...cards.map((card) => ({ ...card }))]);
    return cards;
  }

  // The spread comes first, so the methods below win over any of the same name in the general
  // deck.
  return {
    ...deck,
    draw,

    async drawFresh(
      selection: BlessingSelection,
      { chat, ...waiting }: DrawOptions = {},
    ): Promise<BlessingCard[]> {
      if (!chat) return draw(selection);
      const shelf = shelfOf(selection);
      const { cards } = await deck.drawPooled(shelf, { ...waiting, chat });
      if (cards.length === 0) {
        deck.logEvent({ event: "fallback", ...shelf.about, reason: "池子为空，退回题材库" });
        return draw(selection);
      }
      const fill = cards.length < SHOW_COUNT ? draw(selection).slice(0, SHOW_COUNT - cards.length) : [];
      deck.logEvent({
        event: "show",
        ...shelf.about,
        ids: cards.map(({ id }) => id),
        libraryFill: fill.length,
      });
      deck.scheduleRefill(shelf, chat);
      return [...cards, ...fill];
    },

    pickRecipe: (role: string): BlessingRecipe =>
      pickRecipe(blessingRecipeTables(role), deck.history(role), random),

    commit(selection: BlessingSelection, card: BlessingCard, recipe?: BlessingRecipe) {
      const { role, seconds } = selection;
      const { id, source, title, hook, seedId, tags } = card;
      deck.takeFromPool(shelfOf(selection), card);
      // A written card gets its whole record here. A library card has had one since its draw, and
      // at most the recipe is added to it, found by id.
      if (isAi(card)) {
        const record = {
          id,
          source,
          title,
          hook,
          seedId,
          tags,
          seconds,
          ...storedRecipe(recipe),
          usedAt: Date.now(),
        };
        deck.changeHistory(role, (history) =>
          withPick(
            history.filter((earlier) => !isAi(earlier)),
            history,
            record,
          ),
        );
      } else if (recipe) {
        deck.changeHistory(role, (history) =>
          history.map((record) => (record.id === id ? { ...record, ...storedRecipe(recipe) } : record)),
        );
      }
    },

    stats(role: string) {
      const history = deck.history(role);
      const remaining = countRemainingBlessingIdeas(role, history);
      return {
        role,
        total: libraryCards(role).length,
        drawn: history.length,
        remaining,
        pooled: deck.pooled(role).length,
      };
    },
  };
}

export type BlessingDeck = ReturnType<typeof createBlessingIdeaDeck>;
