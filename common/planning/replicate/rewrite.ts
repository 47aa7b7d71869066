/*
 * Turns a source's segments into a system text and a message for a model, and reads the reply back
 * into lines by segment. buildRewriteMessages numbers the segments from 0 and gives each a length
 * budget; parseRewriteJson accepts loosely shaped replies and returns null for a refusal;
 * rewritesBySegment then matches what was parsed to the segments by number.
 */
import { entryOf, objectWithList, textIn } from "../../lenient-json";
import { isRefusal } from "../../refusals";
import { asNumber, asText, cleanText, cutTo, isGiven, listOf } from "../../values";
import { spokenLanguageName } from "../spoken-language";

/* Asking a model for new lines at the source's rhythm, and reading its answer. */

export interface RewriteRequest {
  analysis?: { hook?: string; rhythm?: string; shotRoles?: string[] } | null;
  /**
   * The place in this list is the segment's number in the message and also picks its entry in
   * shotRoles.
   */
  shots?: { span?: number; text?: string }[];
  direction?: string;
  language?: string;
  voiceDescription?: string;
  slots?: { name: string; replaced: boolean }[];
}

export interface RewriteReply {
  hook: string;
  shots: { index: number; text: string; beat: string }[];
}

/**
 * Held as names, not codes, because budgetOf compares what spokenLanguageName returns.
 */
const COUNTED_IN_WORDS = ["en", "es", "pt", "pt-pt", "de", "fr", "id", "ms", "vi", "fil", "ar"].map(
  spokenLanguageName,
);
const BREATH_SECONDS = 0.8;

const EXAMPLE = JSON.stringify({
  hook: "一句话说明改版后的核心钩子",
  shots: [
    {
      index: 0,
      text: "改写后的自然口语台词",
      beat: "这一段要拍的具体物理动作与表情（中文一句话，不超过28字）",
    },
  ],
});

function budgetOf(span: number, language: string | undefined): string {
  if (language === "original") return "按原片语速说完，段末留出收声时间";
  const inWords = COUNTED_IN_WORDS.includes(spokenLanguageName(language));
  // For 8 seconds, 7.2 are left to speak in: 13–19 words, or 27–36 characters in the other
  // languages.
  const [least, most] = (inWords ? [1.8, 2.6] : [3.8, 5]).map((rate) =>
    Math.round((span - BREATH_SECONDS) * rate),
  );
  return `建议 ${least}–${most} ${inWords ? "词" : "字"}`;
}

export function buildRewriteMessages(request: RewriteRequest): { system: string; message: string } {
  const { analysis, shots = [], slots = [], language } = request;
  const system = [
    "你是 Plevik 视频复刻导演兼口播编剧。不要把新词硬塞进旧稿，而是保留原片爆款钩子结构与节奏推进，围绕用户的新品牌、新商品或新版本，重写每一段自然的口播台词和画面动作指令。",
    "硬约束：",
    `1. 每段口播使用 ${spokenLanguageName(language)}；原片台词使用其他语言时，按所选语言自然改写。按本段时长与语种控制口播，留出结尾 0.8 秒呼吸余量。`,
    "2. 禁止 B 端黑话与空洞形容词（如赋能、闭环、天花板、质感拉满），必须说自然口语和可拍物理动作；",
    "3. 只输出纯 JSON 本体，不要 Markdown 代码块或任何解释。",
  ].join("\n");

  const segments = shots.map((shot, at) => {
    // A missing or zero span counts as 8 seconds and a shorter one is raised to 4, so the budget
    // stays above zero once the breath is taken off.
    const span = Math.max(4, asNumber(shot.span) || 8);
    const role = analysis?.shotRoles?.[at] ? ` | 原片职责:${analysis.shotRoles[at]}` : "";
    return `段 ${at}: 时长 ${span}s (${budgetOf(span, language)})${role} | 原台词: ${cleanText(shot.text) || "（无台词）"}`;
  });
  const assets = slots
    .map(({ name, replaced }) => `${name}(${replaced ? "已替换新图" : "保持原样"})`)
    .join("、");
  const voice = cleanText(request.voiceDescription);
  const message = [
    `原片钩子：${cleanText(analysis?.hook) || "前3秒抓人钩子"}`,
    `原片节奏：${cleanText(analysis?.rhythm) || "开场立局→中段实证→收口转化"}`,
    ...(assets ? [`资产替换状态：${assets}`] : []),
    `用户改版需求：${cleanText(request.direction)}`,
    ...(voice ? [`各段固定音色：${voice}`] : []),
    "",
    "各段约束与原台词：",
    ...segments,
    "",
    `请严格输出如下 JSON：${EXAMPLE}`,
  ].join("\n");
  return { system, message };
}

export function parseRewriteJson(reply: string | undefined): RewriteReply | null {
  const answer = objectWithList(reply ?? "", "shots");
  const shots = listOf(answer?.shots).map((entry, at) => {
    const shot = entryOf(entry, "text");
    const { index } = shot;
    // A number sent as text, such as "2", is accepted; an entry without a usable one takes its
    // place in the list.
    const isNumbered = isGiven(index) && Number.isFinite(Number(index));
    return {
      index: isNumbered ? Number(index) : at,
      // "（无台词）" is an answer too: the old line would be spoken in its place.
      text: cleanText(textIn(shot, "text", "line", "dialogue") || asText(shot.text)),
      beat: cutTo(cleanText(textIn(shot, "beat", "action")), 80),
    };
  });
  // An actor may say so too, and is told what to do meanwhile.
  const said = shots.flatMap(({ text, beat }) => [text, beat]).filter(Boolean);
  // One text or beat that is no refusal is enough to keep the reply. With nothing said at all,
  // every() is true, so an empty or unreadable answer gives null too.
  const isRefused = said.every(isRefusal);
  if (isRefused) return null;
  return { hook: cutTo(cleanText(answer?.hook), 80), shots };
}

/** By number only: a partial answer must not put one line into two segments. Some models count from 1. */
export function rewritesBySegment({ shots }: RewriteReply, count: number) {
  const places = Array.from({ length: count }, (_, at) => at);
  // Only a full set shows that the model counts from 1: for three segments, the numbers 1, 2 and 3
  // go to 0, 1 and 2. Otherwise the numbers are taken as they are.
  const isFromOne =
    shots.length === count && places.every((at) => shots.some(({ index }) => index === at + 1));
  // The result has one place for each segment, undefined where nothing usable came. Of entries
  // with the same number, the first that has a text or a beat is taken.
  return places.map((at) =>
    shots.find(({ index, text, beat }) => index === at + Number(isFromOne) && (text || beat)),
  );
}
