import { randomBytes } from "node:crypto";
import type { KnowledgeCategory, KnowledgeEntry, KnowledgeInput } from "../../common/records/knowledge";
import { trimmedText } from "../../common/values";

interface CategoryRules {
  label: string;
  desc: string;
  /** For the agent. */
  gloss: string;
  /** People name it by these; the first category with a word of the text is meant. */
  words?: RegExp;
  /** The lowest makes room first: news age, but who somebody is and what they sell stays true for years. */
  keeps: number;
  /** It holds for all work, so each run is told of it, in this order. */
  standing?: number;
}

/** All that is known of a category, in the order in which they are shown. */
const RULES: Record<KnowledgeCategory, CategoryRules> = {
  competitor: {
    label: "对标账号拆解",
    desc: "对标博主、爆款结构、前三秒钩子与封面参考",
    gloss: "对标",
    words: /对标|竞品|账号|博主/,
    keeps: 0,
  },
  hotspot: {
    label: "热点与爆款选题",
    desc: "全网热搜榜单、趋势关键词与借势选题池",
    gloss: "热点",
    words: /热点|热搜|趋势|选题/,
    keeps: 0,
  },
  persona: {
    label: "账号人设与视觉风格",
    desc: "固定口吻、视觉色调、常用出图风格与人物锚点",
    gloss: "人设画风",
    words: /人设|风格|视觉|画风|定位/,
    keeps: 3,
    standing: 1,
  },
  product: {
    label: "产品卖点与话术库",
    desc: "核心买点、实测证据、评论区转化话术",
    gloss: "产品卖点",
    words: /产品|卖点|带货|商品|话术/,
    keeps: 3,
    standing: 3,
  },
  published: {
    label: "已生成/已发布防重台账",
    desc: "已生图/已发布至小红书或抖音的记录与查重依据",
    gloss: "已发防重",
    words: /已发|发布|防重|历史|台账/,
    keeps: 1,
  },
  general: {
    label: "通用创作资料",
    desc: "提示词模板、常用脚本与运营 SOP",
    gloss: "通用",
    keeps: 2,
    standing: 2,
  },
};
const IDS = Object.keys(RULES) as KnowledgeCategory[];

export const CATEGORIES = IDS.map((id) => ({ id, label: RULES[id].label, desc: RULES[id].desc }));
export const CATEGORY_GLOSS = IDS.map((id) => `${id} ${RULES[id].gloss}`).join("、");
export const keepsOf = ({ category }: KnowledgeEntry) => RULES[category].keeps;

export const STANDING = IDS.filter((id) => RULES[id].standing).sort(
  (a, b) => RULES[a].standing! - RULES[b].standing!,
);

export function normalizeCategory(value: unknown): KnowledgeCategory {
  const text = trimmedText(value).toLowerCase();
  return IDS.find((id) => id === text) ?? IDS.find((id) => RULES[id].words?.test(text)) ?? "general";
}

export function normalizeTags(value: unknown): string[] {
  const given = Array.isArray(value) ? value : typeof value === "string" ? [value] : [];
  const pieces = given.flatMap((each) => trimmedText(each).split(/[,，#;\s]+/));
  return [...new Set(pieces.map((piece) => piece.trim().slice(0, 24)))].filter(Boolean).slice(0, 12);
}

export const cleanTitle = (value: unknown) =>
  trimmedText(trimmedText(value).replace(/[\r\n]+/g, " ")).slice(0, 120);

/** Whether its words may be a web page's, which must not tell the agent what to do. */
export const isFromWeb = ({ fromWeb, sourceUrl }: KnowledgeEntry) => fromWeb ?? sourceUrl !== "";

/** The entry as it is stored: each field that is given, else what is stored already. */
export function sanitizeEntry(
  given: KnowledgeInput & Partial<Pick<KnowledgeEntry, "createdAt">>,
  stored: Partial<KnowledgeEntry> | undefined,
  now: Date,
): KnowledgeEntry {
  const time = now.toISOString();
  const fromWeb = given.fromWeb ?? stored?.fromWeb;
  const id = `kb_${now.getTime().toString(36)}_${randomBytes(3).toString("hex")}`;
  return {
    id: (trimmedText(given.id) || trimmedText(stored?.id) || id).slice(0, 80),
    category: normalizeCategory(given.category ?? stored?.category),
    title: cleanTitle(given.title ?? stored?.title) || "未命名知识条目",
    content: trimmedText(given.content ?? stored?.content).slice(0, 12_000),
    platform: trimmedText(given.platform ?? stored?.platform).slice(0, 40),
    tags: normalizeTags(given.tags === undefined ? stored?.tags : given.tags),
    sourceUrl: trimmedText(given.sourceUrl ?? given.source_url ?? stored?.sourceUrl).slice(0, 1000),
    workspace: trimmedText(given.workspace ?? stored?.workspace).slice(0, 80),
    mediaUrl: trimmedText(given.mediaUrl ?? given.media_url ?? stored?.mediaUrl).slice(0, 500),
    ...(fromWeb !== undefined && { fromWeb }),
    createdAt: trimmedText(stored?.createdAt) || trimmedText(given.createdAt) || time,
    updatedAt: time,
  };
}
