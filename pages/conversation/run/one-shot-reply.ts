/*
 * Turns the raw text of a model's reply into what is said in the chat and the actions for the
 * canvas. It first looks for a JSON envelope in the text and falls back to the text itself. If the
 * envelope names no actions, they are inferred from the user's words by keyword, with tables and
 * texts taken from the reply.
 */
import {
  beginsObject,
  objectsIn,
  parseLeniently,
  partialReply,
  withoutFence,
} from "../../../common/lenient-json";
import { type Fields, fieldsOf, trimmedText } from "../../../common/values";
import type { ChatAction } from "../../canvas/operations/chat-actions";
import { extractMarkdownTables } from "../markdown/tables";

/** What a plain reply says, and what it puts on the canvas. */
export interface CanvasChatResponse {
  reply: string;
  actions: ChatAction[];
}

const MOST_ACTIONS = 4;

/**
 * The first of the two fields that is an array counts, even an empty one.
 */
const actionsOf = ({ canvas_actions, actions }: Fields): ChatAction[] | undefined =>
  [canvas_actions, actions].find(Array.isArray);

/** The answer envelope of a reply. Data that the model only quotes must not take the place of what it wrote. */
function envelopeOf(text: string): Fields {
  const bare = withoutFence(text);
  const whole = parseLeniently(bare);
  // Text that parses as a whole is not searched further. `[{"reply": "甲"}]` is therefore no
  // envelope and ends up as the reply itself.
  if (whole !== undefined) return fieldsOf(whole);
  const code = [...text.matchAll(/```[\s\S]*?```/g)].filter(([block]) => !beginsObject(withoutFence(block)));
  // Objects that start inside a fenced block of code are skipped; a block whose content begins an
  // object may be the envelope and stays in.
  const isCode = (at: number) => code.some(({ 0: block, index }) => at > index && at < index + block.length);
  const objects = objectsIn(text)
    .filter(({ start }) => !isCode(start))
    .map(({ value }) => fieldsOf(value));
  const broken = beginsObject(bare) && partialReply(bare);
  // An object in the midst of prose needs a `reply` or actions, so a quoted `{"message": "ok"}` is
  // passed over. If none fits, a reply that was cut off is shown as far as it got, with an
  // ellipsis.
  return objects.find((found) => found.reply || actionsOf(found)) ?? (broken ? { reply: `${broken}…` } : {});
}

const REFUSES = /(?:不要|不用|别|不需要|不想)再?(?:生成|创建|制作)/;
const ASKS = /如何|怎么|怎样|为什么|能不能|可不可以|可以吗|是否/;
const WANTS = /生成|创作|制作|创建|产出|加到画布|添加到画布|做一[个张份段组]|来一[个张份段]/;
const WANTS_TABLE = /表格|数据表|对照表|清单|分镜表|排期|预算|对比/;
const WANTS_TEXT = /文案|文字|脚本|文本/;
const MEDIA = [
  { type: "audio", title: "AI 音频", words: /音频|音乐|配乐|音效|语音|配音|播客|旁白/ },
  { type: "video", title: "AI 视频", words: /视频|短片|影片|动画|镜头/ },
  { type: "image", title: "AI 图片", words: /图片|图像|插画|海报|封面|主视觉|照片|产品图/ },
];

/** What the user's own words ask for, when the reply names nothing; tables only as they stand in `source`. */
export function inferCanvasActions(given: string, source = given): ChatAction[] {
  const text = given.trim();
  // Refusals and questions come first, since they contain the same verbs: "怎么生成海报" wants an
  // explanation, not a poster.
  if (REFUSES.test(text) || ASKS.test(text) || !WANTS.test(text)) return [];
  const actions: ChatAction[] = MEDIA.filter(({ words }) => words.test(text)).map(({ type, title }) => ({
    type,
    title,
    prompt: text,
  }));
  const [table] = extractMarkdownTables(source);
  // Beside media a table is added only if the user asked for one; with no media, a table in the
  // source is enough.
  if (table && (actions.length === 0 || WANTS_TABLE.test(text))) {
    actions.push({ type: "table", title: "AI 表格", columns: table.columns, rows: table.rows });
  }
  if (actions.length === 0 && WANTS_TEXT.test(text)) {
    actions.push({ type: "text", title: "AI 文本", content: source });
  }
  return actions.slice(0, MOST_ACTIONS);
}

export function parseCanvasChatResponse(raw: string, userText: string): CanvasChatResponse {
  const text = raw.trim();
  const envelope = envelopeOf(text);
  const told = trimmedText(envelope.reply) || trimmedText(envelope.message);
  const reply = told || text || "模型没有返回正文";
  const named = actionsOf(envelope) ?? [];
  // An empty list of named actions is treated like none, so the user's words are consulted then
  // too.
  return { reply, actions: named.length > 0 ? named : inferCanvasActions(userText, reply) };
}
