/*
 * Lets a language model write the title, body and topics of a post. The chosen media are turned
 * into a line of text, with the prompt of each or, for a joined film, what its shots tell. The
 * model's reply is read leniently, and only the fields it supplied are written into the draft.
 */
import type { KelvoDesktop } from "../../../common/channels";
import { namesIn, outermostObject, textIn } from "../../../common/lenient-json";
import { shotsOfFilm } from "../../../common/planning/joined-films";
import { normalizeTagTokenList, PLATFORM_CONFIG } from "../../../common/platforms";
import { cutTo } from "../../../common/values";
import { KIND_NAMES } from "../parts";
import { assetsOf, type PublishDraft } from "./draft";

const brief = (name: string, limit: number) => `你是${name}平台的资深新媒体运营专家。
只输出严格合法的 JSON，不要任何解释，也不要在代码块之外写任何文字。格式：{"title":"标题","content":"正文","tags":["话题"]}
- title：不超过 ${limit} 个汉字；
- content：自然、抓人、带互动引导的正文，100 到 220 字；
- tags：3 到 5 个高度相关的话题词，不带 #。`;

const PROMPT_LENGTH = 240;

/** What a joined film shows: it has no prompt, but its shots do, or lines. Each has its share of the room. */
function shotsText(filmId: string): string {
  const shots = shotsOfFilm(window.canvasDemo?.getState().nodes ?? [], filmId);
  // A prompt comes first, then `longform` dialogue, then that of `plevikShot`.
  const told = shots.map((shot) => shot.prompt || (shot.longform ?? shot.plevikShot)?.dialogue || "");
  const texts = [...new Set(told)].filter(Boolean);
  // The 1 leaves room for the separator: two texts get 119 characters each. Twenty would get 11,
  // so the floor of 24 applies and `materialOf` cuts the excess.
  const share = Math.max(24, Math.floor(PROMPT_LENGTH / texts.length) - 1);
  return texts.map((text) => cutTo(text, share)).join("；");
}

function materialOf(draft: PublishDraft): string {
  const pieces = assetsOf(draft)
    .filter(({ src }) => draft.selectedSrcs.has(src))
    .map(({ id, kind, title, prompt }) => {
      const shown = cutTo(prompt || shotsText(id), PROMPT_LENGTH);
      return `${KIND_NAMES[kind]}《${title}》${shown && `（画面描述：${shown}）`}`;
    });
  // With nothing chosen, the draft's own words or stock phrases stand in.
  return (
    pieces.join("；") || `标题草稿：${draft.title || "创作作品"}；描述：${draft.content || "精彩内容分享"}`
  );
}

/** Has a model write title, body and topics; a failure leaves the draft as it was. */
export async function writeCopy(draft: PublishDraft, chat: KelvoDesktop["mirabo"]["chat"]) {
  const { name, titleLimit } = PLATFORM_CONFIG[draft.platform];
  const type = draft.postType === "video" ? "短视频" : "图文笔记";
  const { content: reply } = await chat({
    model: "gemini-4-neon",
    system: brief(name, titleLimit),
    message: `请为一条${name}${type}生成发布标题、正文文案和话题标签。作品素材信息：${materialOf(draft)}`,
  });
  const copy = outermostObject(reply) ?? {};
  const [title, content] = [textIn(copy, "title"), textIn(copy, "content", "text", "body")];
  const tags = normalizeTagTokenList(namesIn(copy.tags));
  // Thrown before the first assignment, so a useless reply leaves the draft whole.
  if (!title && !content && tags.length === 0) throw new Error();
  if (title) draft.title = cutTo(title, titleLimit);
  if (content) draft.content = content;
  if (tags.length > 0) draft.tags = tags;
}
