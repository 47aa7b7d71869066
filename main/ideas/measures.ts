import { asText } from "../../common/values";

/** How the texts of idea cards are measured and compared. */

/** Two ideas that are this alike are the same idea. */
export const SIM_LIMIT = 0.25;

export const BANNED_RE = new RegExp(
  `转发灵验 三天发大财 消灾 避灾 改运 开光 包中奖 包灵 不转倒霉 法师做法 必灵 暴富 一夜发财 稳赚 包赚 保赚
  8K 4K 超写实 电影感 电影级 氛围感 高级感 缓缓 慢动作 唯美 童声 萝莉 字幕 花字 水印 落款`
    .split(/\s+/)
    .join("|"),
);
export const CLICHE_RE = /被世界温柔以待|岁月静好|星辰大海|人间值得/;

export const len = (text: string) => [...text].length;
export const norm = (text: unknown) =>
  asText(text)
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
export const spoken = (line: string) => line.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
export const isChinese = (text: string) => (text.match(/[\u4e00-\u9fff]/g)?.length ?? 0) >= len(text) * 0.6;
export const sameProp = (one: string, other: string) =>
  one !== "" && other !== "" && (one.includes(other) || other.includes(one));

function bigrams(text: string): Set<string> {
  const plain = norm(text);
  return new Set(
    Array.from({ length: Math.max(0, plain.length - 1) }, (_, index) => plain.slice(index, index + 2)),
  );
}

export function similarity(one: string, other: string): number {
  const [first, second] = [bigrams(one), bigrams(other)];
  const shared = [...first].filter((pair) => second.has(pair)).length;
  return shared === 0 ? 0 : shared / (first.size + second.size - shared);
}

/** The last of the different values, each at the place where it first stood. */
export const lastDistinct = (values: unknown[], count: number) =>
  [...new Set(values.map(asText).filter(Boolean))].slice(-count);
