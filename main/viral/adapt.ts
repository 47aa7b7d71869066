/*
 * Rewrites a template into shots and video prompts for a user's own product with one chat request,
 * and asks once more if the first answer is unusable. The request becomes a list of parts, the
 * main video first and the following ones after it, and that order later pairs each part with its
 * segment of the answer. Pictures are gathered and read, and the product check made, before the
 * model is called, so those failures cost no call. The answer is parsed leniently, its shots are
 * renamed, normalized and fitted to the part's seconds, and the final prompt is compiled from
 * them.
 */
import { entryOf, inCamelCase, namesIn, numberIn, objectWithList, textIn } from "../../common/lenient-json";
import { fitShotsToDuration, workshopClipSeconds } from "../../common/planning/replicate/timing";
import { compileH3Prompt } from "../../common/planning/workshop/product-prompt";
import { promptFormatIssue } from "../../common/prompts/prompt-format";
import { spokenLine } from "../../common/prompts/turns";
import type { Adapted, AdaptedPart, AdaptRequest, ClipLook, PublishCopy } from "../../common/records/viral";
import { ALLOWED_ADAPT_MODELS, MULTIMODAL_ADAPT_MODELS } from "../../common/records/viral-names";
import { type Fields, failureOf, fieldsOf, listOf, trimmedText } from "../../common/values";
import { need } from "../video/bench";
import { ADAPT_SYSTEM, adaptMessage } from "./adapt-prompt";
import type { Chat } from "./enrich";
import { lookOf, normalizeShots } from "./template";

export interface AdaptOptions {
  chat: Chat;
  /** The picture behind an address as a data address; null when there is none. */
  readImage(address: string): Promise<string | null>;
}

const UNUSABLE = "模型没有给出可用的分镜，请重试或换个模型";
/**
 * Appended to the same message on the second attempt; the first answer itself is not sent back.
 */
const AGAIN = "上一次的回答不完整。这次只输出那个 JSON 对象，从头写完整。";

/**
 * Lists the pictures in a fixed order: up to four of the product, then the presenter, then the
 * background. The order matters because the same list gives both the attachments and the reference
 * pictures of the compiled prompt.
 */
function picturesOf({ productImages, presenterMode, presenterImage, backgroundImage }: AdaptRequest) {
  const pictures = [
    ...listOf(productImages)
      .slice(0, 4)
      .map((src) => ({ kind: "product" as const, title: "商品图", src })),
    { kind: "character" as const, title: "主播", src: presenterMode === "character" && presenterImage },
    { kind: "scene" as const, title: "背景", src: backgroundImage },
  ];
  // A missing address may be undefined, blank, or false when the presenter is not a character; all
  // of these drop out here, so later code can rely on a non-blank src.
  return pictures.flatMap(({ src, ...picture }) =>
    src && trimmedText(src) ? { ...picture, src: trimmedText(src) } : [],
  );
}

function copyOf(given: unknown): PublishCopy | null {
  const { title, caption, hashtags } = fieldsOf(given);
  // The hashtags may come as one string or as a list; wrapping and flattening brings both to a
  // list. Hashtags without a title or caption give null.
  const copy = {
    title: trimmedText(title),
    caption: trimmedText(caption),
    hashtags: [hashtags].flat().map(trimmedText).filter(Boolean),
  };
  return copy.title || copy.caption ? copy : null;
}

/** A shot as a template has it, however the model has called its parts. */
function asShot(given: unknown): Fields {
  const shot = entryOf(given, "visual");
  // The spread comes first so that the fields named below replace the model's own values, while
  // others such as camera pass through to normalizeShots.
  return {
    ...shot,
    sceneType: textIn(shot, "sceneType"),
    visual: textIn(shot, "visual", "description", "action", "prompt"),
    spoken: spokenLine(textIn(shot, "spoken", "line", "dialogue", "speech")),
    startSec: textIn(shot, "startSec", "start"),
    endSec: textIn(shot, "endSec", "end"),
    durationSec: numberIn(shot, "durationSec", "duration", "seconds"),
  };
}

/** A template written anew for the user's own product, market and language. */
export async function adaptPromptWithAi(
  request: AdaptRequest,
  { chat, readImage }: AdaptOptions,
): Promise<Adapted> {
  // An id that is not on the list falls back to the first allowed model instead of failing.
  const model = ALLOWED_ADAPT_MODELS.find((id) => id === request.modelId) ?? ALLOWED_ADAPT_MODELS[0];
  const { template, durationSec, extraDirection, following = [] } = request;
  // The main video is brought to the same form as the following ones, so one video and several run
  // through the same code. The adjusted seconds are used both in the message and when the shots
  // are fitted.
  const parts = [{ shots: template?.shots ?? [], durationSec, extraDirection }, ...following].map((part) => ({
    ...part,
    durationSec: workshopClipSeconds(part.durationSec),
  }));
  const pictures = picturesOf(request);
  const attachments: { kind: "image"; title: string; src: string }[] = [];
  // A model outside the multimodal list gets no attachments, yet its pictures still count in
  // refImages below. A read that throws is treated like one that gives null, and either ends the
  // whole request.
  for (const { src, title } of MULTIMODAL_ADAPT_MODELS.includes(model) ? pictures : []) {
    const image = await readImage(src).catch(() => null);
    need(image, `读不出${title}，请重新选择`, "NO_IMAGE");
    attachments.push({ kind: "image" as const, title, src: image });
  }
  const productName = trimmedText(request.productName);
  // A product picture counts only once it is attached. With no name and no selling points, the
  // same picture is enough for a multimodal model but gives NO_PRODUCT for a text model.
  const isKnown =
    productName || trimmedText(request.sellingPoints) || attachments.some(({ title }) => title === "商品图");
  need(isKnown, "请填写商品名称或卖点，或者换一个能看商品图的模型", "NO_PRODUCT");

  const message = adaptMessage(
    request,
    parts,
    attachments.map(({ title }) => title),
  );
  // The allowance grows with the script: 4000 tokens for one video, 6000 for two.
  const maxTokens = 2000 + 2000 * parts.length;
  const refImages = pictures.map(({ kind }) => ({ kind }));

  // Shots take precedence: when there are any, the prompt is compiled from them and the model's
  // own h3VideoPrompt is ignored. That prompt is used only when no shot is left and it has no
  // format issue; otherwise the part is unusable.
  function partOf(given: Fields, seconds: number, look: ClipLook & { speakers: string[] }): AdaptedPart {
    const shots = fitShotsToDuration(normalizeShots(listOf(given.shots).map(asShot)), seconds);
    const prompt = trimmedText(given.h3VideoPrompt);
    const isUsable = shots.length > 0 || !promptFormatIssue(prompt);
    need(isUsable, UNUSABLE, "ADAPT_UNUSABLE");
    return {
      shots,
      h3VideoPrompt:
        shots.length > 0 ? compileH3Prompt({ ...look, shots, seconds, productName, refImages }) : prompt,
      keyframePrompt: trimmedText(given.keyframePrompt),
    };
  }

  async function ask(...stricter: string[]): Promise<Adapted> {
    const asked = [message, ...stricter].join("\n\n");
    const reply = await chat({ model, system: ADAPT_SYSTEM, message: asked, attachments, maxTokens });
    const told = fieldsOf(
      inCamelCase(objectWithList(reply.content, parts.length > 1 ? "segments" : "shots")),
    );
    // Look and speakers are read once from the top of the answer and shared, so the parts of one
    // script keep the same style and voices.
    const look = { ...lookOf(told), speakers: namesIn(told.speakers) };
    const answers = parts.length > 1 ? listOf(told.segments) : [told];
    // A part too many would be the script's end.
    need(answers.length === parts.length, UNUSABLE, "ADAPT_UNUSABLE");
    const [first, ...others] = parts.map((part, at) => partOf(fieldsOf(answers[at]), part.durationSec, look));
    return {
      ...look,
      ...first,
      title: trimmedText(told.title),
      publishCopy: copyOf(told.publishCopy),
      model: reply.model || model,
      ...(others.length > 0 && { following: others }),
    };
  }
  // Only an unusable answer is worth a second call; a failed chat is passed on at once. The second
  // attempt has no catch of its own, so its failure reaches the caller after two calls at most.
  return ask().catch((error) => {
    if (failureOf(error).code !== "ADAPT_UNUSABLE") throw error;
    return ask(parts.length > 1 ? `${AGAIN}segments 里正好 ${parts.length} 段，每段都有 shots。` : AGAIN);
  });
}
