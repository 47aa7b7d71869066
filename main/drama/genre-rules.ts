import type { DramaGenre } from "../../common/drama-genres";
import { foundMeant } from "./text";

const SUPERNATURAL_RE =
  /(?:产品|商品|此物|凡物|纸巾|抽纸)[^，。；\n]{0,10}?(?:认主|发光护主|释放灵力|灵力(?:迸发|外放)|(?:变身|化作|化为)[^，。；\n]{0,2}法宝)|发光护主/;
const ANACHRONISM_RE =
  /电灯|吊灯|日光灯|灯泡|电线|插座|冰箱|空调|电视|微波炉|洗衣机|瓷砖|水泥|不锈钢|铝合金|玻璃幕墙|落地窗/g;
const NEGATION_RE = /无|没有|严禁|禁止|不含|不要|避开/;

export interface GenreViolation {
  rule: string;
  matched: string;
  reason: string;
}

/** What a genre's world does not allow; its product comes from another one, and is described in `product`. */
export function detectGenreRuleViolation(
  text: string,
  genre?: DramaGenre,
  { checkAnachronism = false, product = "" } = {},
): GenreViolation | undefined {
  const rule = `${genre?.rulePrefix}3`;
  if (genre?.id === "duanju-xianxia") {
    const matched = foundMeant(SUPERNATURAL_RE, text);
    const reason =
      "仙侠玄幻题材严守「凡物无灵力」，产品只能凭物理属性破局，严禁赋予认主、发光护主、释放灵力或变身法宝等超自然能力";
    return matched ? { rule, matched, reason } : undefined;
  }
  const isAncient = genre?.id === "duanju-gudaimaihuo" && checkAnachronism;
  const modern = isAncient
    ? [...text.matchAll(ANACHRONISM_RE)].find(([word]) => !product.includes(word))
    : undefined;
  if (!modern || NEGATION_RE.test(text.slice(Math.max(0, modern.index - 12), modern.index))) return undefined;
  const reason =
    "古代卖货题材背景必须保持时代洁净（无电、无塑料、无现代建筑材质），严禁出现现代电器或现代建材";
  return { rule, matched: modern[0], reason };
}

/** As a refusal; `where` names the text that was judged. Empty when there is nothing to refuse. */
export const genreRefusal = (violation: GenreViolation | undefined, where = "") =>
  violation ? `拦截（${violation.rule}）：${violation.reason}（${where}命中「${violation.matched}」）。` : "";
