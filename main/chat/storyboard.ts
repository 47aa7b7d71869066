/*
 * Turns a story, pictures or both into nine shot descriptions by asking a chat model. The request
 * is reduced to trimmed text, the pictures are read one by one, and both go into one question. The
 * answer is parsed leniently, cut to nine and then checked; askTwice decides on that check whether
 * the stricter second request is needed. Parsing never reports what is wrong with an answer, it
 * just yields fewer shots, so the check has to follow it.
 */
import type { StoryboardRequest, StoryboardResult } from "../../common/chat";
import { entryOf, objectWithList, textIn, withoutFence } from "../../common/lenient-json";
import { asText, listOf } from "../../common/values";
import { MiraboError } from "../gateway/errors";
import { type Complete, imagePart } from "./completion";
import { unreadableImage, VISION_TIMEOUT } from "./image-prompts";
import { STORYBOARD_SHEET_SYSTEM } from "./prompts";
import { askTwice } from "./two-tries";

const STORYBOARD_SHEET_MODEL = "gemini-4-hydrogen";

const CELLS = 9;
const IMAGES_MAX = 4;
const MAX_TOKENS = 6000;
/**
 * The first one stands in for a ratio that is missing or not listed.
 */
const RATIOS = ["16:9", "9:16", "1:1"];

/**
 * It asks for 18 to 40 characters, while the check accepts 8 to 90, so a shot slightly off the
 * wish does not cost the whole sheet.
 */
const REINFORCE = `上一次的回答没有给出九条，或者格式不对。只输出 {"shots":[...]}，里面正好九个字符串，每个 18 到 40 个字，一格一个动作，不加解释。`;

/** Marks of what is said in a shot stay: 对店员说「一杯拿铁」. */
const QUOTED_WHOLE = /^(?:"([^"]*)"|'([^']*)'|「([^「」]*)」|『([^『』]*)』)$/;
const PLACE = /^\s*(\d{1,2})\s*[：:.、]\s*/;
/** 7:30 and 1.5米 number nothing. */
const NUMBERING =
  /^\s*(?:(?:镜头|第)\s*\d{1,2}\s*[格镜]?\s*[：:.、]|\d{1,2}\s*(?:[格镜]\s*[：:.、]|[：:](?!\d\d(?!\d))|\.(?!\d)|、))\s*/;

/** The descriptions in a model's answer, as a JSON list or as numbered lines. */
export function parseStoryboardShots(answer: string): string[] {
  const text = withoutFence(answer);
  // The name is a preference: a list under another key, such as panels, is found too. Numbered or
  // dashed lines are tried when this yields nothing.
  let entries = listOf(objectWithList(text, "shots")?.shots);
  if (entries.length === 0) {
    entries = [...text.matchAll(/^\s*(?:\d{1,2}[.、)．]|-\s)(.*)$/gm)].map(([, rest]) => rest);
  }
  const shots = entries
    .map((entry) => textIn(entryOf(entry, "shot"), "shot", "text", "description", "prompt", "content"))
    .map((shot) => shot.replace(QUOTED_WHOLE, "$1$2$3$4"));
  // Where each begins with its place, "1：30岁的女人" tells no time.
  const areNumbered = shots.every((shot, at) => PLACE.exec(shot)?.[1] === String(at + 1));
  // The looser pattern is used only if every entry carries its own place. "2.3个女孩在跑" in second
  // place then becomes "3个女孩在跑", which NUMBERING would leave alone as a decimal. Blank entries are
  // dropped last, because they count as places until then.
  return shots.map((shot) => shot.replace(areNumbered ? PLACE : NUMBERING, "").trim()).filter(Boolean);
}

/** Why shots do not fill the sheet; empty when they do. */
export function storyboardShotsIssue(shots: string[]): "" | "count" | "length" | "meta" {
  // The count comes first, so an empty list is "count" and never passes the checks below as a list
  // without faults.
  if (shots.length !== CELLS) return "count";
  if (shots.some(({ length }) => length < 8 || length > 90)) return "length";
  return /我无法|抱歉|请提供|作为(?:一个)?(?:AI|模型)/.test(shots.join("")) ? "meta" : "";
}

/**
 * Blank entries stay in the list, since roles are looked up by position; callers that want none
 * filter them out.
 */
const texts = (list: unknown) => (Array.isArray(list) ? list : []).map((one) => asText(one).trim());

interface Picture {
  url: string;
  role: string;
}

function instructionFor(request: StoryboardRequest, story: string, pictures: Picture[]): string {
  // Beats are used as a full set of nine or not at all; further ones are cut off.
  const beats = texts(request.beats).filter(Boolean).slice(0, CELLS);
  const style = asText(request.style).trim();
  const ratio = RATIOS.find((one) => one === request.ratio) ?? RATIOS[0];
  // Numbers follow the pictures that could be read, so 图2 is the second image the model receives,
  // whatever its place in the request.
  const order = pictures.map(({ role }, index) => `图${index + 1}${role && ` = ${role}`}`).join("；");
  return [
    `分镜结构：${asText(request.scheme).trim() || "剧情推进"}`,
    beats.length === CELLS &&
      `用户当前的九格（保持每格的叙事角色，把它改写成具体镜头）：\n${beats.map((beat, index) => `${index + 1}. ${beat}`).join("\n")}`,
    order &&
      `参考图顺序：${order}。镜头里用「人物A」「人物B」「产品」这样的名字称呼人和物，不用「一个女人」「某件商品」这类泛称。`,
    story ? `故事：${story}` : "没有给故事：从参考图里的人和物出发，编一个动作幅度不大、正好九拍的小故事。",
    style && `画面风格：${style}`,
    `整张画幅：${ratio}`,
    "按规则只输出 JSON。",
  ]
    .filter(Boolean)
    .join("\n\n");
}

export interface StoryboardOptions {
  complete: Complete;
  readImage(address: string): Promise<string | null>;
}

/** Nine shots for a sheet of three by three, from a story, pictures or both. */
export function createStoryboard({ complete, readImage }: StoryboardOptions) {
  return async function optimizeStoryboardShots(request: StoryboardRequest): Promise<StoryboardResult> {
    // A missing request yields no story and no pictures and ends in BAD_REQUEST below; after that
    // check the request is known to exist.
    const story = asText(request?.story).trim();
    const listed = texts(request?.images).filter(Boolean);
    const given = listed.length > 0 ? listed : texts([request?.image]).filter(Boolean);
    if (!story && given.length === 0) {
      throw new MiraboError("缺少故事", {
        code: "BAD_REQUEST",
        hint: "先写一句剧情，或让节点上有一张参考图",
      });
    }
    const roles = texts(request.roles);
    const pictures: Picture[] = [];
    // The index is that of the address, not of the pictures kept, so a failed read does not shift
    // the later roles.
    for (const [index, address] of given.slice(0, IMAGES_MAX).entries()) {
      const url = await readImage(address).catch(() => null);
      if (url) pictures.push({ url, role: roles[index] ?? "" });
    }
    // One readable picture is enough, but when none can be read the request fails even if it has a
    // story.
    if (given.length > 0 && pictures.length === 0) throw unreadableImage();

    const question = [
      { type: "text" as const, text: instructionFor(request, story, pictures) },
      ...pictures.map(({ url }) => imagePart(url)),
    ];
    const { value, credits } = await askTwice(
      async (stricter) => {
        const answer = await complete({
          model: STORYBOARD_SHEET_MODEL,
          system: STORYBOARD_SHEET_SYSTEM,
          user: stricter ? [question, REINFORCE] : [question],
          maxTokens: MAX_TOKENS,
          timeout: VISION_TIMEOUT,
        });
        // Cutting comes before the check: ten shots pass as nine, eight still fail.
        return { ...answer, value: parseStoryboardShots(answer.text).slice(0, CELLS) };
      },
      (shots) => storyboardShotsIssue(shots) === "",
      (filtered) =>
        new MiraboError(filtered ? "这次拆镜被模型的内容策略拦下了" : "模型这次没写满九格", {
          code: "STORYBOARD_REJECTED",
          hint: "再点一次，或先把故事写具体一点",
        }),
    );
    return { shots: value, credits, model: STORYBOARD_SHEET_MODEL, usedImage: pictures.length > 0 };
  };
}
