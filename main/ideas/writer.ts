/*
 * Gets idea cards from a model, one for each seed, and asks again just for the seeds still open.
 * An answer passes from askInTime through parseCards to the validator of the batch, which returns
 * either the card for its slot or a reason that goes to the log. The checks further down are the
 * parts from which such validators are built. They share the convention that a problem is returned
 * as text and not thrown.
 */
import { createHash } from "node:crypto";
import { objectsIn, objectWithList } from "../../common/lenient-json";
import { withoutThoughts } from "../../common/thoughts";
import { asText, type Fields, reasonOf, recordsOf, trimmedText } from "../../common/values";
import { BANNED_RE, len, norm, SIM_LIMIT, similarity } from "./measures";

/** A model writes one card a seed; each is checked, and what fails is simply missing. */

export interface Idea {
  title: string;
  hook: string;
}

export interface IdeaCard extends Idea {
  id: string;
  /** "ai" for one that a model wrote. */
  source?: string;
  seedId?: string;
}

export const isAi = ({ source }: { source?: unknown }) => source === "ai";

export type IdeaChat = (
  system: string,
  user: string,
  /** The signal fires when nobody waits for the answer any more. */
  options: { maxTokens?: number; abandoned?: AbortSignal },
) => Promise<{ text: string; model: string }>;

/** One batch of one kind of cards. */
export interface Writing<Card> {
  /** Of its lines in the log. */
  name: string;
  /** What its attempt records begin with. */
  about: Fields;
  seedCount: number;
  /**
   * Pending holds the zero-based indexes of the seeds that have no card yet.
   */
  prompt(pending: number[]): { system: string; user: string; maxTokens: number };
  /** The card, or why it is refused. */
  validate(raw: Fields, seedIndex: number, accepted: Card[]): Card | string;
}

export interface WriteOptions {
  chat: IdeaChat;
  attempts: number;
  /**
   * Holds for each attempt anew, so two attempts of 1000 ms can take two seconds.
   */
  timeoutMs: number;
  onLog?(attempt: Fields): void;
  log?(line: string): void;
}

/** Of an answer that breaks off the whole cards count. */
function parseCards(reply: string): Fields[] {
  const said = withoutThoughts(reply);
  const { cards } = objectWithList(said, "cards") ?? {};
  if (Array.isArray(cards)) return recordsOf(cards);
  // Starting behind the first bracket steps over an outer object that was never closed. Without a
  // bracket, -1 + 1 gives 0 and the whole text is searched, which finds a card that stands alone.
  const written = said.slice(said.indexOf("[") + 1);
  return recordsOf(objectsIn(written).map(({ value }) => value));
}

/**
 * One signal does two things at the deadline: it tells the chat to stop and rejects the race, so
 * the wait ends even if the chat ignores it.
 */
async function askInTime(
  { chat, timeoutMs }: WriteOptions,
  { system, user, maxTokens }: ReturnType<Writing<unknown>["prompt"]>,
) {
  const waiting = new AbortController();
  const late = new Promise<never>((_, reject) =>
    waiting.signal.addEventListener("abort", () => reject(new Error("模型响应超时"))),
  );
  const timer = setTimeout(() => waiting.abort(), timeoutMs);
  return Promise.race([chat(system, user, { maxTokens, abandoned: waiting.signal }), late]).finally(() =>
    clearTimeout(timer),
  );
}

/** The accepted cards in the order of their seeds. Never fails for the model's sake. */
export async function writeIdeas<Card>(writing: Writing<Card>, options: WriteOptions): Promise<Card[]> {
  const { attempts, onLog, log } = options;
  // Array.from fills the slots with real undefined values. The holes of a bare new Array would be
  // skipped by flatMap, and no seed would count as open.
  const slots: (Card | undefined)[] = Array.from({ length: writing.seedCount });
  const open = () => slots.flatMap((card, index) => (card ? [] : index));
  const filled = () => slots.filter((card) => card !== undefined);
  const allRejected: string[] = [];

  for (let attempt = 1; attempt <= attempts && open().length > 0; attempt += 1) {
    const requested = open().length;
    const request = writing.prompt(open());
    const began = Date.now();
    let error = "";
    // A failure becomes an empty answer, so that the attempt is still recorded below and the loop
    // can go on.
    const { text, model } = await askInTime(options, request).catch((failure) => {
      error = reasonOf(failure);
      log?.(`[${writing.name}] 第 ${attempt} 次现写失败：${error}`);
      return { text: "", model: "" };
    });
    const ms = Date.now() - began;
    const cards = parseCards(text);
    if (!error && cards.length === 0) {
      error = "模型没有返回可解析的创意卡";
      log?.(`[${writing.name}] 第 ${attempt} 次：${error}`);
    }
    const rejected: string[] = [];
    for (const raw of cards) {
      // A card goes to the seed it names if that one is open, otherwise to the first open one:
      // with 0 and 2 open, a card for seed 1 lands in 0. This is worked out anew for each card,
      // since the one before may have filled a slot.
      const index = open().find((seed) => seed === Number(raw.seedIndex)) ?? open()[0];
      if (index === undefined) break;
      const card = writing.validate(raw, index, filled());
      if (typeof card === "string") rejected.push(`#${index} ${card}`);
      else slots[index] = card;
    }
    allRejected.push(...rejected);
    const counts = { rawChars: text.length, parsed: cards.length, accepted: requested - open().length };
    onLog?.({
      event: "generate",
      ...writing.about,
      attempt,
      requested,
      maxTokens: request.maxTokens,
      ms,
      model,
      ...counts,
      rejected,
      error,
      raw: text.slice(0, 6000),
    });
  }
  if (allRejected.length > 0)
    log?.(`[${writing.name}] 校验淘汰 ${allRejected.length} 张：${allRejected.join("；")}`);
  return filled();
}

// What the checks of both kinds of card have in common. Each answers the reason, or an empty text.

export const cardId = (key: string, { title, hook }: Idea) =>
  `${key}:ai:${createHash("sha1")
    .update(title + hook)
    .digest("hex")
    .slice(0, 10)}`;

/** The named fields, trimmed; or the reason when one is no text. */
export function textFields<Name extends string>(
  raw: Fields,
  names: readonly Name[],
): Record<Name, string> | string {
  const texts = names.map((name) => [name, typeof raw[name] === "number" ? "" : trimmedText(raw[name])]);
  const [missing] = texts.find(([, text]) => text === "") ?? [];
  return missing ? `缺少字段 ${missing}` : (Object.fromEntries(texts) as Record<Name, string>);
}

export function wrongLength(name: string, text: string, min: number, max: number): string {
  return len(text) < min || len(text) > max ? `${name} 字数 ${len(text)} 不在 ${min}–${max}` : "";
}

export const wrongLengths = (texts: Record<string, string>, limits: Record<string, [number, number]>) =>
  Object.entries(limits)
    .map(([name, [min, max]]) => wrongLength(name, texts[name], min, max))
    .find(Boolean) ?? "";

export function bannedWordIn(text: string): string {
  const word = BANNED_RE.exec(text)?.[0];
  return word ? `含禁用词「${word}」` : "";
}

/**
 * Shared pairs of characters are divided by all different pairs: two texts of 10 pairs with 4 in
 * common give 4 / 16 = 0.25 and are alike, with 3 in common 3 / 17 and are not.
 */
export const isAlike = (one: Idea, other: Idea) =>
  similarity(one.title + one.hook, other.title + other.hook) >= SIM_LIMIT;

/**
 * Titles are compared after norm, so case, width and punctuation make no difference.
 */
export function repeatedIdea(idea: Idea, recent: readonly Idea[], accepted: readonly Idea[]): string {
  const hasTitle = (other: Idea) => norm(other.title) === norm(idea.title);
  const isSame = (other: Idea) => hasTitle(other) || isAlike(idea, other);
  const earlier = recent.find(isSame);
  if (earlier) return hasTitle(earlier) ? "标题与近期创意相同" : "与近期创意雷同";
  return accepted.some(isSame) ? "与同批其他卡雷同" : "";
}

/**
 * Cards without a title are dropped before the cut, so they take no place in the count.
 */
export const recentIdeas = (cards: readonly Fields[], count: number): Idea[] =>
  cards
    .filter(({ title }) => title)
    .slice(-count)
    .map(({ title, hook }) => ({ title: asText(title), hook: asText(hook) }));
