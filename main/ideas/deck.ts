import { asNumber, type Fields, fieldsOf, reasonOf } from "../../common/values";
import type { Random } from "./chance";
import { createDeckFiles } from "./deck-files";
import { type IdeaCard, type IdeaChat, isAi, type Writing, writeIdeas } from "./writer";

export const SHOW_COUNT = 4;
/** A card leaves the pool when it has been shown so often. */
const MAX_SHOWN = 2;
const AI_HISTORY_CAP = 80;
const BG_TIMEOUT_MS = 120_000;

export interface DeckOptions {
  /** The history; pool and log lie beside it. */
  stateFile?: string;
  random?: Random;
  log?(line: string): void;
  syncTimeoutMs?: number;
  bgTimeoutMs?: number;
}

/** What sets one deck apart from the other. */
export interface DeckKind {
  name: string;
  bgBatch: number;
  poolCap: number;
  syncAttempts: number;
  syncTimeoutMs: number;
  /** The field in which the cards of one showing should differ. */
  diversity: string;
}

/** One pool of a deck, and how cards are written for it. */
export interface Shelf<Card> {
  /** Its list in the history; several pools may share one. */
  historyKey: string;
  poolKey: string;
  /** How the log names it. */
  about: Fields;
  /** `pooled` holds the cards of all pools that share the history. */
  writing(count: number, known: { history: Fields[]; pooled: Fields[] }): Writing<Card>;
}

export interface DrawOptions {
  chat?: IdeaChat;
  /** The user has to wait for a model. */
  onProgress?(): void;
  /** Ends the wait for a refill. */
  signal?: AbortSignal;
}

const showings = (card: Fields) => asNumber(card.shown);
const isOf = (historyKey: string, poolKey: string) =>
  poolKey === historyKey || poolKey.startsWith(`${historyKey}:`);

/** Cards that were never shown come first, the oldest first, and among them those that differ. */
function pickDiverse(cards: Fields[], diversity: string): Fields[] {
  const taken: Fields[] = [];
  for (let shown = 0; shown < MAX_SHOWN; shown += 1) {
    const group = cards
      .filter((card) => showings(card) === shown)
      .sort((one, other) => asNumber(one.createdAt) - asNumber(other.createdAt));
    for (const card of group)
      if (!taken.some((other) => other[diversity] === card[diversity])) taken.push(card);
    taken.push(...group.filter((card) => !taken.includes(card)));
  }
  return taken.slice(0, SHOW_COUNT);
}

/** A pick joins the history; of the cards that a model wrote only the newest are remembered. */
export const withPick = (library: Fields[], history: Fields[], record: Fields) => [
  ...library,
  ...history.filter(isAi).slice(1 - AI_HISTORY_CAP),
  record,
];

/** Written cards wait in a pool on disk, so that most draws need no model; a card is used up only when it is picked. */
export function createDeck<Card extends IdeaCard>(kind: DeckKind, options: DeckOptions) {
  const { stateFile = "", syncTimeoutMs = kind.syncTimeoutMs, bgTimeoutMs = BG_TIMEOUT_MS } = options;
  const log = (line: string) => options.log?.(`[${kind.name}] ${line}`);
  const files = createDeckFiles(stateFile, log);
  const refills = new Map<string, Promise<void>>();

  const poolOf = (poolKey: string) =>
    (files.loadPool()[poolKey] ?? []).filter((card) => showings(card) < MAX_SHOWN);
  const pooled = (historyKey: string) =>
    Object.entries(files.loadPool()).flatMap(([key, cards]) => (isOf(historyKey, key) ? cards : []));
  function changePool(poolKey: string, change: (cards: Fields[]) => Fields[]) {
    const pool = files.loadPool();
    files.savePool({ ...pool, [poolKey]: change(pool[poolKey] ?? []) });
  }

  /** Answers how many cards were added. */
  async function generateInto(
    { historyKey, poolKey, writing }: Shelf<Card>,
    chat: IdeaChat,
    reason: "sync" | "refill",
  ) {
    const [count, attempts, timeoutMs] =
      reason === "sync" ? [SHOW_COUNT, kind.syncAttempts, syncTimeoutMs] : [kind.bgBatch, 1, bgTimeoutMs];
    const batch = writing(count, { history: files.history(historyKey), pooled: pooled(historyKey) });
    const onLog = (attempt: Fields) => files.logEvent({ ...attempt, reason });
    const cards = await writeIdeas(batch, { chat, attempts, timeoutMs, onLog, log: options.log });
    const added = cards.map((card) => ({ ...fieldsOf(card), shown: 0, createdAt: Date.now() }));
    if (added.length > 0) changePool(poolKey, (earlier) => [...earlier, ...added].slice(-kind.poolCap));
    return added.length;
  }

  function refillEnded(poolKey: string, signal?: AbortSignal) {
    const refill = refills.get(poolKey);
    if (!refill || signal?.aborted) return undefined;
    return new Promise<void>((resolve) => {
      signal?.addEventListener("abort", () => resolve(), { once: true });
      void refill.then(resolve);
    });
  }

  return {
    ...files,
    pooled,
    poolSnapshot: poolOf,

    /** Up to a showing of written cards; `isWriterDown` when the user has waited for the model in vain. */
    async drawPooled(shelf: Shelf<Card>, { chat, onProgress, signal }: DrawOptions & { chat: IdeaChat }) {
      const { poolKey } = shelf;
      // Or a second batch would be written beside it.
      const refill = refillEnded(poolKey, signal);
      if (refill) onProgress?.();
      await refill;
      signal?.throwIfAborted();
      let isWriterDown = false;
      if (poolOf(poolKey).length < SHOW_COUNT) {
        if (!refill) onProgress?.();
        isWriterDown = (await generateInto(shelf, chat, "sync")) === 0;
        signal?.throwIfAborted();
      }
      const chosen = pickDiverse(poolOf(poolKey), kind.diversity);
      const counted = (card: Fields) => ({
        ...card,
        shown: showings(card) + Number(chosen.some(({ id }) => id === card.id)),
      });
      if (chosen.length > 0)
        changePool(poolKey, (cards) => cards.map(counted).filter(({ shown }) => shown < MAX_SHOWN));
      return {
        isWriterDown,
        cards: chosen.map(({ shown: _shown, createdAt: _createdAt, ...card }) => card as unknown as Card),
      };
    },

    scheduleRefill(shelf: Shelf<Card>, chat: IdeaChat) {
      const { poolKey } = shelf;
      if (refills.has(poolKey) || poolOf(poolKey).filter((card) => showings(card) === 0).length >= SHOW_COUNT)
        return;
      const refill = generateInto(shelf, chat, "refill").catch((error) =>
        log(`后台补池失败：${reasonOf(error)}`),
      );
      refills.set(
        poolKey,
        refill.then(() => void refills.delete(poolKey)),
      );
    },

    takeFromPool({ poolKey, about }: Shelf<Card>, { id, title, source = "library" }: IdeaCard) {
      if (poolOf(poolKey).length > 0) changePool(poolKey, (cards) => cards.filter((card) => card.id !== id));
      files.logEvent({ event: "commit", ...about, id, source, title });
    },

    /** Begins a new round; answers how many records were forgotten. */
    reset(historyKey: string): number {
      const { length } = files.history(historyKey);
      files.changeHistory(historyKey, () => []);
      files.savePool(
        Object.fromEntries(Object.entries(files.loadPool()).filter(([key]) => !isOf(historyKey, key))),
      );
      return length;
    },

    async idle() {
      while (refills.size > 0) await Promise.all(refills.values());
    },
  };
}
