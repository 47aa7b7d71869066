import { TEXT_ONLY_FIELDS } from "../../prompts/prompt-format";
import { quotedSpeech, taggedSpeech } from "../../prompts/speech";
import { extractStructuredSections } from "../../prompts/structured-prompt";

/* What the shots of a structured prompt show, and what is said in them. */

const listed = (chinese: string, latin: string) =>
  new RegExp(
    [...chinese.split(" "), ...latin.split("|").map((one) => one.replaceAll(" ", "\\s+"))].join("|"),
    "i",
  );

const NOT_CLOSE = listed(
  "中近景 中景 全景 过肩 正反打 仰拍 俯拍 急推 半身 全身 三人 两人 双人 大步 走近 起身 转身 站定 坐回 沙发坐下 在沙发 坐姿近景",
  "medium close-up|medium shot|medium wide|wide shot|over-the-shoulder|OTS|two-shot|three-shot|stands|standing|sits|sitting|walks|walking",
);
const MACRO = listed(
  "纯微距 5\\s*厘米 五厘米 手部微距 手指微距 手部特写 局部特写 镜头贴近手部 镜头紧贴",
  "5\\s*cm\\s*macro|hand macro|macro close-up|extreme close-up on hand",
);
const WIDE_ROOM = listed(
  "客厅 书房 卧室 厨房 餐厅 走廊 办公室 病房 玄关 室内 全景 中景 过肩 正反打 三人 两人 双人 沙发 茶几 餐桌 书桌 轮椅 门口 两包 整箱 坐回 大步 起身 转身 站定",
  "living room|study|bedroom|kitchen|dining room|corridor|office|ward|interior|wide shot|medium shot|over-the-shoulder|OTS|sofa|coffee table|dining table|desk|wheelchair|doorway",
);

/** Each begins at a shot's mark; what stands before the first is one too. */
export const shotChunks = (text: string) =>
  text
    .split(/(?=\[Shot\s*\d+\])/i)
    .map((chunk) => chunk.trim())
    .filter(Boolean);

export const linesOf = (text = "") =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

const numbersOf = (text: string, mark: RegExp) =>
  [...text.matchAll(mark)].map(([, digits]) => Number(digits));
export const citedSubjects = (text: string) => numbersOf(text, /<Subject\s*(\d+)>/gi);
export const citedSlots = (text: string) => numbersOf(text, /@图(\d+)/g);

/** "1:02:03.5" or "00:07.250"; NaN for anything else. */
export function parseShotClockSec(clock = ""): number {
  const fields = clock.trim().split(":").map(Number);
  if (fields.length < 2 || fields.length > 3) return Number.NaN;
  return fields.reduce((seconds, field) => seconds * 60 + field);
}

/** What a prompt shows, with pictures or without. */
export const describedIn = (prompt: string): string =>
  extractStructuredSections(prompt).sections.detailed_description ||
  extractStructuredSections(prompt, TEXT_ONLY_FIELDS).sections.integrated_multimodal_description ||
  prompt;

/** What its user has typed at the end of a prompt, where that is behind its last field. */
export const addedTo = (prompt: string): string =>
  /^non_diegetic_music: N\/A\s+(\S.*)/ms.exec(prompt)?.[1] ?? "";

/** The text in which a prompt tells its shots. */
export function stripSectionHeadersForBody(prompt = ""): string {
  const { hasHeaders, sections } = extractStructuredSections(prompt);
  return hasHeaders ? sections.detailed_description || sections.summary || "" : prompt;
}

export const isMacroFocusText = (text = "") => !NOT_CLOSE.test(text) && MACRO.test(text);
export const isWideRoomText = (text = "") => WIDE_ROOM.test(text);

/** Hands and things only: a room's picture would put a standing double behind them. */
export const isPureMacroSegmentText = (body = "") =>
  body.trim() !== "" && !isWideRoomText(body) && shotChunks(body).every((chunk) => isMacroFocusText(chunk));

/** Quotation marks count only where nothing is tagged; labels and clocks are no speech. */
export function quotedLines(body: string): string[] {
  const quotes = /<d>[\s\S]*?<\/d>/i.test(body) ? taggedSpeech(body, 160) : quotedSpeech(body, 160);
  const lines = quotes.map(({ text }) => text).filter((text) => text !== "N/A" && !/^[\w.:-]*$/.test(text));
  return [...new Set(lines)];
}

export const extractDialogueFromShotBody = (body = ""): string =>
  quotedLines(body).reduce(
    (said, line) => said + (said === "" || /[。！？!?.,，；;]$/.test(said) ? "" : " ") + line,
    "",
  );
