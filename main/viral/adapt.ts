import { extractJsonObject } from "../../common/lenient-json";
import { spokenLine } from "../../common/planning/replicate/dialogue";
import { fitShotsToDuration, workshopClipSeconds } from "../../common/planning/replicate/timing";
import { compileH3Prompt } from "../../common/planning/workshop/product-prompt";
import { promptFormatIssue } from "../../common/prompts/prompt-format";
import type { Adapted, AdaptRequest, PublishCopy } from "../../common/records/viral";
import { ALLOWED_ADAPT_MODELS, MULTIMODAL_ADAPT_MODELS } from "../../common/records/viral-names";
import { fieldsOf, listOf } from "../../common/values";
import { need } from "../video/bench";
import { ADAPT_SYSTEM, adaptMessage } from "./adapt-prompt";
import type { Chat } from "./enrich";
import { lookOf, normalizeShots, textOf } from "./template";

export interface AdaptOptions {
  chat: Chat;
  /** The picture behind an address as a data address; null when there is none. */
  readImage(address: string): Promise<string | null>;
}

function picturesOf({ productImages, presenterMode, presenterImage, backgroundImage }: AdaptRequest) {
  const pictures = [
    ...listOf(productImages)
      .slice(0, 4)
      .map((src) => ({ kind: "product" as const, title: "商品图", src })),
    { kind: "character" as const, title: "主播", src: presenterMode === "character" && presenterImage },
    { kind: "scene" as const, title: "背景", src: backgroundImage },
  ];
  return pictures.flatMap(({ src, ...picture }) =>
    src && textOf(src) ? { ...picture, src: textOf(src) } : [],
  );
}

function copyOf(given: unknown): PublishCopy | null {
  const { title, caption, hashtags } = fieldsOf(given);
  const copy = {
    title: textOf(title),
    caption: textOf(caption),
    hashtags: [hashtags].flat().map(textOf).filter(Boolean),
  };
  return copy.title || copy.caption ? copy : null;
}

/** A template written anew for the user's own product, market and language. */
export async function adaptPromptWithAi(
  request: AdaptRequest,
  { chat, readImage }: AdaptOptions,
): Promise<Adapted> {
  const model = ALLOWED_ADAPT_MODELS.find((id) => id === request.modelId) ?? ALLOWED_ADAPT_MODELS[0];
  const seconds = workshopClipSeconds(request.durationSec);
  const pictures = picturesOf(request);
  const attachments = [];
  for (const { src, title } of MULTIMODAL_ADAPT_MODELS.includes(model) ? pictures : []) {
    const image = await readImage(src).catch(() => null);
    need(image, `读不出${title}，请重新选择`, "NO_IMAGE");
    attachments.push({ kind: "image" as const, title, src: image });
  }
  const productName = textOf(request.productName);
  const isKnown =
    productName || textOf(request.sellingPoints) || attachments.some(({ title }) => title === "商品图");
  need(isKnown, "请填写商品名称或卖点，或者换一个能看商品图的模型", "NO_PRODUCT");

  const message = adaptMessage(
    request,
    seconds,
    attachments.map(({ title }) => title),
  );
  const reply = await chat({ model, system: ADAPT_SYSTEM, message, attachments, maxTokens: 4000 });
  const told = extractJsonObject(reply.content) ?? {};
  const written = normalizeShots(told.shots).map((shot) => ({ ...shot, spoken: spokenLine(shot.spoken) }));
  const shots = fitShotsToDuration(written, seconds);
  const prompt = textOf(told.h3VideoPrompt);
  const isUsable = shots.length > 0 || !promptFormatIssue(prompt);
  need(isUsable, "模型没有给出可用的分镜，请重试或换个模型", "ADAPT_UNUSABLE");
  const look = lookOf(told);
  const refImages = pictures.map(({ kind }) => ({ kind }));
  return {
    ...look,
    shots,
    h3VideoPrompt:
      shots.length > 0 ? compileH3Prompt({ ...look, shots, seconds, productName, refImages }) : prompt,
    keyframePrompt: textOf(told.keyframePrompt),
    title: textOf(told.title),
    publishCopy: copyOf(told.publishCopy),
    model: reply.model || model,
  };
}
