import { findNames, wholeWord } from "../../names-in-text";
import { cleanText } from "../../values";

/* The names of people in descriptions. A replaced person must not bring the old outfit into a new prompt. */

const DESCRIPTORS =
  "色系粉白黑灰蓝绿红黄紫棕米杏咖驼藏青条纹格子印花碎蕾丝雪纺绸针织棉麻毛绒灯芯牛仔皮草缎面亮片纯深浅淡暗酒墨宝雾天军炭银金裸藕豆沙香槟燕麦焦糖V领vUu圆方高低翻立连帽露肩无袖短中长泡紧身宽松";
const GARMENTS =
  "V领|v领|U领|u领|圆领|高领|翻领|立领|短袖|长袖|中袖|七分袖|无袖|T恤|t恤|体恤|上衣|衬衫|衬衣|卫衣|毛衣|开衫|针织衫|外套|马甲|背心|西装|西服|连衣裙|半身裙|长裙|短裙|裙子?|裤子?|长裤|短裤|阔腿裤|牛仔裤|工装裤|围裙|风衣|大衣|羽绒服|夹克|旗袍|汉服|套装|吊带|抹胸|衫|衣|服";
const WEARING = "(?:身穿|穿|着)?";
const OUTFIT_MOD = `${WEARING}(?:[${DESCRIPTORS}]{1,8}(?:${GARMENTS})){1,2}`;
const SEPARATOR = /[·•(（\-—]/;

/** Placeholders are characters of private use, which no name can match. */
const PLACEHOLDER_BASE = 0xe000;
const PLACEHOLDERS = "\\ue000-\\uf8ff";
const TOLD_AFTER = `(?:${SEPARATOR.source}[^，、。；,.;)）${PLACEHOLDERS}]{1,14}[)）]?|[，,]?${WEARING}${OUTFIT_MOD})?`;

/** 店员 of 店员·白衬衫. */
export function stripRoleAppearance(name: string | undefined): string {
  const whole = cleanText(name);
  return whole.split(SEPARATOR)[0].trim() || whole;
}

export interface RoleBinding {
  tag: string;
  roleLabel: string;
  /** The full name of the person who is replaced. */
  targetName?: string;
}

const boundName = ({ tag, roleLabel }: RoleBinding) => `${tag}(${roleLabel})`;

/**
 * Names each replaced person by their subject tag, without the outfit told before or after the name. `unreplaced` are
 * the full names of those who stay as they are: 老板娘 beside 老板.
 */
export function bindReplacedRolesInVisual(
  shotVisual: string,
  roleBindings: RoleBinding[],
  unreplaced: string[] = [],
): string {
  // 妈妈的朋友 is bound before 妈妈.
  const bindings = roleBindings
    .filter(({ tag, roleLabel }) => tag && roleLabel)
    .sort((a, b) => b.roleLabel.length - a.roleLabel.length);
  const placeholder = (at: number) => String.fromCharCode(PLACEHOLDER_BASE + at);

  const replaced = bindings.flatMap(({ roleLabel, targetName }) => [roleLabel, cleanText(targetName)]);
  const kept = unreplaced
    .flatMap((name) => [name, stripRoleAppearance(name)])
    .filter((name) => !replaced.includes(name));
  const aside = findNames(shotVisual, kept, replaced);
  const asideAt = (at: number) => placeholder(bindings.length + at);
  let text = aside.reduceRight(
    (rest, { name, at }, index) => rest.slice(0, at) + asideAt(index) + rest.slice(at + name.length),
    shotVisual,
  );
  bindings.forEach(({ roleLabel, targetName }, at) => {
    const [target, label] = [cleanText(targetName), wholeWord(roleLabel)];
    if (target && target !== roleLabel) text = text.replaceAll(target, placeholder(at));
    text = text
      .replace(new RegExp(`${WEARING}${OUTFIT_MOD}的?${label}`, "gu"), placeholder(at))
      .replace(new RegExp(label + TOLD_AFTER, "gu"), placeholder(at));
  });
  const written = [...bindings.map(boundName), ...aside.map(({ name }) => name)];
  return written.reduce((bound, name, at) => bound.replaceAll(placeholder(at), () => name), text);
}
