import { outermostObject, textIn } from "../../common/lenient-json";
import { MiraboError } from "../gateway/errors";
import {
  ADULT,
  EXPLICIT,
  FORBIDDEN,
  HARMLESS,
  KEPT_OUT,
  MINOR,
  SAID_OF_A_CHILD,
  SEXUALISED_MINOR,
} from "./content-words";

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
  [/(?<!大学|科|生)([一二三四五六七八九1-9]年级(?!别))/g, child],
  [
    /((?:未满|不满|不到|不足|under|below)\s*(?:18|十八|eighteen)(?:周?岁)?(?!\d|\s*(?:[点平米元度秒分厘毫%]|[cm]m))|(?:18|十八)周?岁?以下)/g,
    child,
  ],
];

const minorWords = new RegExp(MINOR);

/** A child's age says the same as the word for somebody under age. */
const agesAsWords = (text: string) =>
  AGES.reduce(
    (left, [age, read]) => left.replace(age, (found, written) => (read(written) < 18 ? "未成年" : found)),
    text,
  );

/** Whether somebody under 18 is spoken of. */
export function mentionsMinor(prompt: string): boolean {
  return minorWords.test(agesAsWords(plain(prompt)));
}

const TRADITIONAL = "體脫歲歳兒蘿麗學嬰個滿國誘亂倫強姦陰戀褻愛處頭級";
const SIMPLIFIED = "体脱岁岁儿萝丽学婴个满国诱乱伦强奸阴恋亵爱处头级";

/** Neither full-width letters and invisible marks nor traditional characters may hide a word. */
const plain = (text: string) =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(new RegExp(`[${TRADITIONAL}]`, "g"), (sign) => SIMPLIFIED[TRADITIONAL.indexOf(sign)])
    .toLowerCase();

const chineseWords = new Intl.Segmenter("zh", { granularity: "word" });
const behindMinor = new RegExp(`(?:${MINOR})$`);

/** How far to each side a word's neighbours are read. */
const NEIGHBOURS = 20;

/** Whether the signs from `start` to `end` are words, and not the end of one with the beginning of the next. */
function standsAlone(text: string, start: number, end: number): boolean {
  const from = Math.max(0, start - NEIGHBOURS);
  const around = text.slice(from, end + NEIGHBOURS);
  const borders = [...chineseWords.segment(around)].map(({ index }) => from + index);
  const isBorder = (at: number) => at === text.length || borders.includes(at);
  return (isBorder(start) && isBorder(end)) || !borders.some((at) => at > start && at < end);
}

/** Chinese has no blanks: two words that meet can make a third that nobody wrote. */
const saysOneOf = (words: RegExp, text: string) =>
  [...text.matchAll(new RegExp(`(?=(${words.source}))`, `g${words.flags}`))].some(
    ({ index, 1: word }) =>
      standsAlone(text, index, index + word.length) || behindMinor.test(text.slice(0, index)),
  );

/** Whether a description is adult content, by its words alone. */
export function detectAdultContent(prompt: string): boolean {
  const text = prompt.toLowerCase();
  if (saysOneOf(ADULT.strong, text) || ADULT.highRisk.test(text)) return true;
  const [body, pose, setting] = [ADULT.body, ADULT.pose, ADULT.setting].map((words) => words.test(text));
  return (pose && (body || setting)) || (body && setting && text.length < 200);
}

export type ContentRoute = "ordinary" | "adult" | "refused";

/**
 * Which models may rewrite a description. One that speaks of a minor never reaches those for adult content: it is refused
 * when it says outright what is sexual, and served as any other when it does not. Those models judge for themselves.
 */
export function contentRoute(prompt: string): ContentRoute {
  if (!mentionsMinor(prompt)) return detectAdultContent(prompt) ? "adult" : "ordinary";
  const text = [HARMLESS, FORBIDDEN, KEPT_OUT].reduce(
    (left, words) => left.replace(words, "。"),
    agesAsWords(plain(prompt)),
  );
  if (!minorWords.test(text)) return "ordinary";
  const isRefused = [EXPLICIT, SAID_OF_A_CHILD, SEXUALISED_MINOR].some((words) => saysOneOf(words, text));
  return isRefused ? "refused" : "ordinary";
}

export const contentRefused = () =>
  new MiraboError("不能生成涉及未成年人的色情内容", {
    code: "CONTENT_REFUSED",
    hint: "未扣费，请修改描述后再试",
  });

/** What a model says to the user before and behind a prompt, in paragraphs of their own. */
const LEAD_IN =
  /^[^\n:：]{0,60}(?:提示词|prompt|优化(?:后的?)?(?:结果|版本|内容|描述|如下))[^\n:：]{0,12}[:：]\**\s*\n\s*/i;
/** A picture has notes and wishes of its own: only what speaks of the rewriting, or stands behind a rule, is a remark. */
const REMARK = new RegExp(
  `\\n[^\\S\\n]*\\n\\s*(?:${[
    "-{3,}\\s*\\**(?:说明|备注)\\**\\s*[:：]",
    "(?:-{3,}\\s*)?\\**(?:优化|修改)(?:说明|备注)\\**\\s*[:：]",
    "(?:-{3,}\\s*)?(?:希望(?:[这对以你您]|能帮)|如果[你您]|如[果有]?需|需要我)" +
      "(?=.*(?:提示词|优化|修改|调整|[你您]有所?帮|帮[助到]?[你您]|满意|告诉我|一版))",
    "(?:-{3,}\\s*)?(?:let me know|(?:i )?hope this (?:helps|works))",
  ].join("|")})(?:.|\\n(?!\\s*\\n)|\\n[^\\S\\n]*\\n(?=(?:[-*•]|\\d+[.、]) ))*$`,
  "i",
);

/** The prompt of an answer that is JSON; one that only shows some in its picture is none. */
function textInJson(answer: string): string {
  const json = /^\s*\{/.test(answer) ? answer : /^```[a-z]*\s*(\{[\s\S]*?)```/im.exec(answer)?.[1];
  const texts = Object.entries(outermostObject(json ?? "") ?? {}).filter(
    ([, value]) => typeof value === "string",
  );
  return textIn(Object.fromEntries(texts), "prompt", "optimizedPrompt", "提示词");
}

/** Takes off what models wrap around a prompt. */
export function cleanOptimized(answer: string): string {
  const bare = (textInJson(answer) || answer)
    .trim()
    .replace(/^```[a-z]*\s*/im, "")
    .replace(/(?<!\s)\s*```$/m, "")
    .trim()
    .replace(LEAD_IN, "")
    .replace(REMARK, "")
    .replace(/^(?:优化后的?提示词|优化结果|提示词|prompt|output)\s*[:：]\s*/i, "")
    .trim();
  // Marks that also stand between belong to what is written in the picture.
  const quoted = /^(["'“”])(.*)(["'“”])$/.exec(bare);
  const isWrapped = quoted && ![quoted[1], quoted[3]].some((mark) => quoted[2].includes(mark));
  return isWrapped ? quoted[2].trim() : bare;
}
