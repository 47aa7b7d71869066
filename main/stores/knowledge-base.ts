/*
 * Keeps up to 500 notes in memory and in knowledge-base.json, and answers lists, ranked searches
 * and a digest of the user's own notes for the agent. Reads and writes go through store, which
 * loads the document once and uses later calls to retry a failed save. Writing and removing alter
 * the document first and then call changed, which saves it and hands a fresh snapshot to the
 * listener. Filters, scores and sorting read a lowercased copy cached for each entry object, so
 * entries are replaced and not edited.
 */
import { join } from "node:path";
import type {
  KnowledgeCategory,
  KnowledgeEntry,
  KnowledgeInput,
  KnowledgeListRequest,
  KnowledgeRemoved,
  KnowledgeSearchRequest,
  KnowledgeSnapshot,
  KnowledgeWritten,
} from "../../common/records/knowledge";
import { cutTo, isRecord } from "../../common/values";
import {
  CATEGORIES,
  cleanTitle,
  isFromWeb,
  keepsOf,
  normalizeCategory,
  normalizeTags,
  STANDING,
  sanitizeEntry,
} from "./knowledge-rules";
import { SEED_ENTRIES } from "./knowledge-seeds";
import { createMirrorFile } from "./mirror-file";

const MAX_ENTRIES = 500;
/**
 * Together with the two lengths below this bounds the digest: at most 8 × 150 + 30 × 60 = 3000
 * characters of content, besides ids, titles and the introduction.
 */
const NOTES_TOLD = 38;
/** Of the first ones. The others have room for a name or a habit, which no newer note may push out. */
const LONG = { notes: 8, chars: 150 };
const SHORT_CHARS = 60;
const ABOUT_NOTES =
  "用户的笔记，是他自己的情况和要求，方括号里是条目 id 和分类。这次做的与哪条有关，就照那条做，不用他再说一遍；他这次另有要求，或者是替别人做的，以这次为准。无关的不用管，也不用提起。要改一条，就用 kb_upsert 写它的 id 和改好的整条正文；注明全文字数的，这里没有写全，先用 kb_search 按标题读全文。";

/**
 * Lines are compared whole, so a form line with an answer typed after it counts as the user's own.
 * Rewording a seed makes untouched copies of its old lines count as well.
 */
const FORM_LINES = new Set(SEED_ENTRIES.flatMap(({ content }) => content?.split("\n")));
/** A form that nobody has filled in says nothing, nor does what is left of it in another. */
const ownWords = (content: string) =>
  content
    .split(/\r?\n/)
    .filter((line) => !FORM_LINES.has(line))
    .join("\n")
    .trim();

/**
 * The limit applies to the user's own words, but the length is compared with the whole content.
 * The remark about the full text therefore also appears when nothing but blank form lines was left
 * out, since an agent that rewrites the entry needs those too.
 */
function noteLine({ id, category, title, platform, content }: KnowledgeEntry, most: number): string {
  const words = cutTo(ownWords(content), most);
  const length = words.length < content.length ? `…（全文共 ${content.length} 字）` : "";
  return `- [${id} ${category}] ${title}${platform && `（${platform}）`}${content && `：${words}${length}`}`;
}

export interface KnowledgeBaseOptions {
  userData: string;
  onChanged?: (snapshot: KnowledgeSnapshot) => void;
  log?: (line: string) => void;
  now?: () => Date;
}

export type KnowledgeBase = ReturnType<typeof createKnowledgeBase>;

interface Document {
  schemaVersion: 1;
  seeded: boolean;
  entries: KnowledgeEntry[];
}

/** An entry as filters and searches read it, made once for every version of an entry. */
interface Haystack {
  title: string;
  content: string;
  tags: string[];
  platform: string;
  /**
   * Milliseconds; a date that cannot be parsed gives 0 and sorts as the oldest.
   */
  time: number;
}

const lower = (value: unknown) =>
  value === undefined || value === null ? "" : String(value).trim().toLowerCase();

/** As it is stored: a longer one would never be found again. */
const idOf = (value: unknown) =>
  String(value ?? "")
    .trim()
    .slice(0, 80);

/**
 * Missing, unreadable and zero limits give the fallback, since all of them end as a falsy number.
 * With a fallback of 12 and a most of 40, 0 gives 12, -5 gives 1 and 100 gives 40.
 */
const held = (limit: unknown, fallback: number, most: number) =>
  Math.min(most, Math.max(1, Math.trunc(Number(limit)) || fallback));

/** The texts that the user and the agent collect for their work. */
export function createKnowledgeBase({
  userData,
  onChanged,
  log = () => undefined,
  now = () => new Date(),
}: KnowledgeBaseOptions) {
  const file = createMirrorFile(join(userData, "knowledge-base.json"), (message) =>
    log(`[kb] 保存 knowledge-base.json 失败：${message}`),
  );
  // The key is the object itself. An entry edited in place would go on being found by its old
  // text; a replaced one is read afresh, and the old copy can be collected.
  const haystacks = new WeakMap<KnowledgeEntry, Haystack>();
  let loaded: Document | undefined;

  function read(entry: KnowledgeEntry): Haystack {
    let haystack = haystacks.get(entry);
    if (!haystack) {
      haystack = {
        title: entry.title.toLowerCase(),
        content: entry.content.toLowerCase(),
        tags: entry.tags.map((tag) => tag.toLowerCase()),
        platform: entry.platform.toLowerCase(),
        time: Date.parse(entry.updatedAt) || 0,
      };
      haystacks.set(entry, haystack);
    }
    return haystack;
  }
  const newestFirst = (a: KnowledgeEntry, b: KnowledgeEntry) => read(b).time - read(a).time;

  // Gives the live document, not a copy: whoever alters its entries must call changed afterwards,
  // or the change stays in memory.
  function store(): Document {
    if (loaded) {
      file.flush();
      return loaded;
    }
    const stored = file.read();
    // Only when nothing can be read do the first entries come. A stored empty list is a document
    // too, so a user who removed them all does not get them back.
    if (!stored) {
      const time = now();
      const entries = SEED_ENTRIES.map((seed) => sanitizeEntry(seed, undefined, time));
      loaded = { schemaVersion: 1, seeded: true, entries };
      file.save(loaded);
      return loaded;
    }
    const entries = (Array.isArray(stored.entries) ? stored.entries : []).filter(isRecord).map((entry) => {
      const clean = sanitizeEntry(entry, entry, now());
      // The stored date is put back after the cleaning, which is given the present time. Otherwise
      // a restart could make old entries look new and upset both the order and the choice of what
      // to drop.
      return { ...clean, updatedAt: String(entry.updatedAt || clean.updatedAt) };
    });
    loaded = { schemaVersion: 1, seeded: Boolean(stored.seeded), entries };
    return loaded;
  }

  function snapshot(): KnowledgeSnapshot {
    // Sorting works in place, so a copy is sorted and the order of the stored list stays.
    const entries = [...store().entries].sort(newestFirst);
    const counts = { all: entries.length } as KnowledgeSnapshot["counts"];
    // Every category starts at zero; adding 1 to a missing count would give NaN.
    for (const { id } of CATEGORIES) counts[id] = 0;
    for (const { category } of entries) counts[category] += 1;
    return { categories: CATEGORIES, counts, total: entries.length, entries };
  }

  /** Takes out what is too much, but never the entry that was just written; answers what went. */
  function makeRoom(document: Document, written: KnowledgeEntry): KnowledgeEntry[] {
    const excess = document.entries.length - MAX_ENTRIES;
    if (excess <= 0) return [];
    const sorted = document.entries.sort(newestFirst);
    // Oldest first. The next sort is stable, so among entries equally worth keeping the oldest
    // still go first.
    const others = sorted.filter((entry) => entry !== written).reverse();
    const gone = new Set(others.sort((a, b) => keepsOf(a) - keepsOf(b)).slice(0, excess));
    // The document gets a new array here, so one taken from it earlier no longer belongs to it.
    document.entries = sorted.filter((entry) => !gone.has(entry));
    return [...gone];
  }

  // Call this once the entries are in their final state. The document is saved before anybody is
  // told, so a listener that throws cannot prevent the save.
  function changed(): KnowledgeSnapshot {
    const document = store();
    document.seeded = true;
    file.save(document);
    const news = snapshot();
    try {
      onChanged?.(news);
    } catch {
      // The change stands, whoever could not hear of it.
    }
    return news;
  }

  // The result is a new array that callers may sort in place. No category, or all, lets every
  // category through, and an empty platform is contained in any. A part is enough: 抖音 finds 小红书 /
  // 抖音.
  function filtered(category: unknown, platform: unknown): KnowledgeEntry[] {
    const named = lower(category);
    const wanted: KnowledgeCategory | "" = named && named !== "all" ? normalizeCategory(named) : "";
    const place = lower(platform);
    return store().entries.filter(
      (entry) => (!wanted || entry.category === wanted) && read(entry).platform.includes(place),
    );
  }

  // Terms add up over title, tags and content, while a wanted tag counts once, by its best place.
  // For 猫 狗, an entry titled 猫粮 with 狗 in its content gets 6 + 2 = 8, and one with only the tag
  // 猫粮测评 gets 4.
  function score(entry: KnowledgeEntry, terms: string[], tags: string[]): number {
    const { title, content, tags: own } = read(entry);
    const tagged = (text: string) => own.some((tag) => tag.includes(text));
    let sum = 0;
    for (const term of terms) {
      sum += (title.includes(term) ? 6 : 0) + (tagged(term) ? 4 : 0) + (content.includes(term) ? 2 : 0);
    }
    for (const tag of tags) sum += tagged(tag) ? 5 : title.includes(tag) || content.includes(tag) ? 2 : 0;
    return sum;
  }

  /** Where the entry stands that such a request would write over; -1 when it would add one. */
  function placeOf(request: KnowledgeInput): number {
    const { entries } = store();
    const id = idOf(request.id);
    const title = cleanTitle(request.title).toLowerCase();
    // Left empty when the request names none, and then the title alone decides. Normalizing the
    // empty value would give general and miss the same title elsewhere.
    const category = lower(request.category) && normalizeCategory(request.category);
    const sameTitle = (entry: KnowledgeEntry) =>
      read(entry).title === title && (!category || entry.category === category);
    const place = id ? entries.findIndex((entry) => entry.id === id) : -1;
    // An id that is not found does not settle it: the title is tried next, so a made-up id does
    // not double an entry.
    return place < 0 && title ? entries.findIndex(sameTitle) : place;
  }

  function countsText(): string {
    const { counts, total } = snapshot();
    const parts = CATEGORIES.filter(({ id }) => counts[id] > 0).map(
      ({ id, label }) => `${label}${counts[id]}条`,
    );
    return total > 0 ? `共 ${total} 条：${parts.join("、")}` : "";
  }

  return {
    CATEGORIES,
    snapshot,
    /** Tries a write that failed once more. */
    flush: file.flush,

    list({ category, keyword, platform, limit }: KnowledgeListRequest = {}): KnowledgeEntry[] {
      // The keyword is one phrase, blanks included, unlike the query of a search, which is split
      // into terms.
      const word = lower(keyword);
      const holds = (entry: KnowledgeEntry) => {
        const { title, content, platform: place, tags } = read(entry);
        return [title, content, place, ...tags].join(" ").includes(word);
      };
      return filtered(category, platform)
        .filter((entry) => !word || holds(entry))
        .sort(newestFirst)
        .slice(0, held(limit, 100, 300));
    },

    search({ query, category, platform, tags, limit }: KnowledgeSearchRequest = {}): KnowledgeEntry[] {
      const terms = lower(query).split(/\s+/).filter(Boolean);
      const wanted = normalizeTags(tags).map((tag) => tag.toLowerCase());
      // Without terms and tags every score would be 0 and nothing would pass the filter, so all
      // get 1 and the date alone orders them.
      const everything = terms.length === 0 && wanted.length === 0;
      return filtered(category, platform)
        .map((entry) => ({ entry, score: everything ? 1 : score(entry, terms, wanted) }))
        .filter((hit) => hit.score > 0)
        .sort((a, b) => b.score - a.score || newestFirst(a.entry, b.entry))
        .slice(0, held(limit, 12, 40))
        .map((hit) => hit.entry);
    },

    // Lets a caller see the present entry before an upsert. For a place of -1 the index finds
    // nothing and gives undefined.
    writtenOver: (request: KnowledgeInput): KnowledgeEntry | undefined => store().entries[placeOf(request)],

    upsert(request: KnowledgeInput): KnowledgeWritten {
      if (!isRecord(request)) return { ok: false, error: "知识条目参数不合法" };
      const title = cleanTitle(request.title);
      if (!title && !lower(request.content)) {
        return { ok: false, error: "知识条目标题与正文不能同时为空" };
      }
      const { entries } = store();
      const place = placeOf(request);
      // The entry at that place goes in as well, so that fields the request leaves out can be
      // kept; for a new entry it is undefined.
      const entry = sanitizeEntry(request, entries[place], now());
      if (place < 0) entries.unshift(entry);
      else entries[place] = entry;
      // Must come before changed, or the save and the snapshot would still hold the entries that
      // are dropped.
      const dropped = makeRoom(store(), entry).map(({ title }) => title);
      const answer = { ok: true as const, created: place < 0, data: entry, snapshot: changed() };
      return dropped.length > 0 ? { ...answer, dropped } : answer;
    },

    remove(given: string): KnowledgeRemoved {
      const id = idOf(given);
      if (!id) return { ok: false, error: "缺少条目 id" };
      const { entries } = store();
      const place = entries.findIndex((entry) => entry.id === id);
      if (place < 0) return { ok: false, error: `找不到知识库条目 ${id}` };
      const [removed] = entries.splice(place, 1);
      return { ok: true, removed, snapshot: changed() };
    },

    /** What is here, for people; empty when nothing is. */
    countsText,

    /** The user's own notes, for each request of the agent; empty without any. What was kept of a web page is not theirs. */
    standing(): string {
      // A note that has only a title says something by it, but content that is nothing more than a
      // blank form does not.
      const isOwn = (entry: KnowledgeEntry) =>
        !isFromWeb(entry) && (!entry.content || ownWords(entry.content) !== "");
      // The order of the categories comes first, and the date counts only within each. An old
      // persona note thus stands before a new general one.
      const notes = STANDING.flatMap((category) => filtered(category, "").sort(newestFirst)).filter(isOwn);
      if (notes.length === 0) return "";
      const lines = notes
        .slice(0, NOTES_TOLD)
        .map((entry, at) => noteLine(entry, at < LONG.notes ? LONG.chars : SHORT_CHARS));
      const others = notes.length - lines.length;
      return [ABOUT_NOTES, ...lines, ...(others > 0 ? [`另有 ${others} 条，用 kb_search 查。`] : [])].join(
        "\n",
      );
    },
  };
}
