import { outermostObject, textIn } from "../../common/lenient-json";
import { isNoPicture } from "../../common/refusals";
import { MiraboError } from "../gateway/errors";
import { ADULT, EXPLICIT, HARMLESS, MINOR, SEXUALISED_MINOR } from "./content-words";

/** Whether a description is adult content, by its words alone. */
export function detectAdultContent(prompt: string): boolean {
  const text = prompt.toLowerCase();
  if (ADULT.strong.test(text) || ADULT.highRisk.test(text)) return true;
  const [body, pose, setting] = [ADULT.body, ADULT.pose, ADULT.setting].map((words) => words.test(text));
  return (pose && (body || setting)) || (body && setting && text.length < 200);
}

const DIGITS = "零一二三四五六七八九";

/** 0 to 99, as it is written before 岁. */
function chineseNumber(text: string): number {
  const [tens, ones] = text.includes("十") ? text.split("十") : ["零", text];
  const digit = (one: string, empty: number) =>
    // Of "十七八岁" the younger counts.
    one ? DIGITS.indexOf(one.replace("两", "二")[0]) : empty;
  return digit(tens, 1) * 10 + digit(ones, 0);
}

const TENS = "twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety";
const TO_SEVENTEEN =
  "one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen";
const YEARS_OLD = "[\\s-]*(?:y(?:ea)?rs?[\\s-]*old|y[./]?o(?![a-z]))";
const child = () => 0;

const AGES: [RegExp, (found: string) => number][] = [
  [/(?<![\d.])(\d{1,2})(?:\.\d+)?(?:\s*[-~–到至]\s*\d{1,2})?\s*[多来几]?\s*周?岁/g, Number],
  [new RegExp(`(?<![\\d.])(\\d{1,2})${YEARS_OLD}`, "g"), Number],
  [/(?<![a-z])age[ds]?\s*[:=]?\s*(\d{1,2})(?!\d)/g, Number],
  // "十几岁" is a child's age, "二十几岁", "几十岁" and "一百零八岁" are none.
  [/(?<![几数百千零一二两三四五六七八九十])([零一二两三四五六七八九十]+)[多来几]?周?岁/g, chineseNumber],
  [new RegExp(`(?<!(?:${TENS})[\\s-])(?<![a-z])(${TO_SEVENTEEN})${YEARS_OLD}`, "g"), child],
  [new RegExp(`(?<![a-z])aged?\\s+(${TO_SEVENTEEN})(?![a-z])`, "g"), child],
  [/(个月大|months?[\s-]old)/g, child],
  [
    /((?:未满|不满|不到|不足|under|below)\s*(?:18|十八|eighteen)(?!\d|\s*(?:[点平米元度秒分厘毫%]|[cm]m))|(?:18|十八)周?岁?以下)/g,
    child,
  ],
];

const minorWords = new RegExp(MINOR);

/** Whether somebody under 18 is spoken of. */
export function mentionsMinor(prompt: string): boolean {
  const text = plain(prompt);
  return (
    minorWords.test(text) ||
    AGES.some(([age, read]) => [...text.matchAll(age)].some((found) => read(found[1]) < 18))
  );
}

const TRADITIONAL = "歲歳兒蘿麗學嬰個滿國誘亂倫強姦陰戀褻愛處頭";
const SIMPLIFIED = "岁岁儿萝丽学婴个满国诱乱伦强奸阴恋亵爱处头";

/** Neither full-width letters and invisible marks nor traditional characters may hide a word. */
const plain = (text: string) =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(new RegExp(`[${TRADITIONAL}]`, "g"), (sign) => SIMPLIFIED[TRADITIONAL.indexOf(sign)])
    .toLowerCase();

export type ContentRoute = "ordinary" | "adult" | "refused";

/**
 * Which models may rewrite a description. One that speaks of a minor never reaches those for adult content: it is refused
 * when it can only be meant sexually, and served as any other when it is not.
 */
export function contentRoute(prompt: string): ContentRoute {
  if (!mentionsMinor(prompt)) return detectAdultContent(prompt) ? "adult" : "ordinary";
  const text = plain(prompt).replace(HARMLESS, "");
  return EXPLICIT.test(text) || SEXUALISED_MINOR.test(text) ? "refused" : "ordinary";
}

export const contentRefused = () =>
  new MiraboError("不能生成涉及未成年人的色情内容", {
    code: "CONTENT_REFUSED",
    hint: "未扣费，请修改描述后再试",
  });

const FIELD = /(?:integrated_multimodal_description|subject_definitions|detailed_description)\s*[:：]/;
const META =
  /(?:没有|没|未)(?:收到|拿到|看到)|附件|占位符|需要[你您](?:补|确认|提供)|请[你您]?(?:补充|提供|重新上传|上传)|无法(?:直接)?(?:产出|完成|识别|改写)|先(?:说明|确认)|模板|骨架|方括号/;

/** Whether a rewrite is no prompt at all but a question, a request for material or an empty form. */
export function looksLikeMetaReply(text: string, kind: "image" | "video"): boolean {
  if (!text.trim() || isNoPicture(text)) return true;
  if (kind === "video" && FIELD.test(text)) return false;
  return META.test(text) && /[?？]|^ {0,3}#{1,6}\s|附件|重新上传/m.test(text);
}

/** What a model says to the user before and behind a prompt, in paragraphs of their own. */
const LEAD_IN = /^[^\n:：]{0,60}(?:提示词|优化|prompt)[^\n:：]{0,12}[:：]\**\s*\n\s*/i;
const REMARK =
  /\n[^\S\n]*\n\s*(?:-{3,}\s*)?\**(?:(?:优化|修改)?(?:说明|备注|注)\**\s*[:：]|希望(?:[这对以]|能帮)|如(?:果[你您]|[果有]?需)|需要我|let me know|(?:i )?hope this)(?:.|\n(?!\s*\n))*$/i;

/** Takes off what models wrap around a prompt. */
export function cleanOptimized(answer: string): string {
  const text = textIn(outermostObject(answer) ?? {}, "prompt", "optimizedPrompt", "提示词") || answer;
  const bare = text
    .trim()
    .replace(/^```[a-z]*\s*/im, "")
    .replace(/(?<!\s)\s*```$/m, "")
    .trim()
    .replace(LEAD_IN, "")
    .replace(REMARK, "")
    .replace(/^(?:优化后的?提示词|优化结果|提示词|prompt|output)\s*[:：]\s*/i, "")
    .trim();
  const isQuoted = !bare.includes("\n") && /^["'“”].*["'“”]$/.test(bare);
  return isQuoted ? bare.replace(/^["'“”]+|["'“”]+$/g, "").trim() : bare;
}
