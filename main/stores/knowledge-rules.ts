import { randomBytes } from "node:crypto";
import type { KnowledgeCategory, KnowledgeEntry, KnowledgeInput } from "../../common/records/knowledge";
import { trimmedText } from "../../common/values";

export const CATEGORIES: readonly { id: KnowledgeCategory; label: string; desc: string }[] = [
  { id: "competitor", label: "对标账号拆解", desc: "对标博主、爆款结构、前三秒钩子与封面参考" },
  { id: "hotspot", label: "热点与爆款选题", desc: "全网热搜榜单、趋势关键词与借势选题池" },
  { id: "persona", label: "账号人设与视觉风格", desc: "固定口吻、视觉色调、常用出图风格与人物锚点" },
  { id: "product", label: "产品卖点与话术库", desc: "核心买点、实测证据、评论区转化话术" },
  {
    id: "published",
    label: "已生成/已发布防重台账",
    desc: "已生图/已发布至小红书或抖音的记录与查重依据",
  },
  { id: "general", label: "通用创作资料", desc: "提示词模板、常用脚本与运营 SOP" },
];

/** What holds for all work, in the order in which it is told. */
export const STANDING: KnowledgeCategory[] = ["persona", "general", "product"];

/** The first group with a word of the text decides. */
const CATEGORY_WORDS: [KnowledgeCategory, RegExp][] = [
  ["competitor", /对标|竞品|账号|博主/],
  ["hotspot", /热点|热搜|趋势|选题/],
  ["persona", /人设|风格|视觉|画风|定位/],
  ["product", /产品|卖点|带货|商品|话术/],
  ["published", /已发|发布|防重|历史|台账/],
];

export function normalizeCategory(value: unknown): KnowledgeCategory {
  const text = trimmedText(value).toLowerCase();
  const known = CATEGORIES.find(({ id }) => id === text);
  return known?.id ?? CATEGORY_WORDS.find(([, words]) => words.test(text))?.[0] ?? "general";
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
