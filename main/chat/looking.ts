/*
 * Puts pictures and a text to a model in a single user message and returns what it says. One
 * service describes a run of frames, the other answers a message that may come with labelled
 * pictures. Both read pictures through the same helper, which turns a failed read into null, so
 * one bad picture is left out instead of ending the request. Frames need at least one readable
 * picture, whereas a plan goes ahead with its message alone.
 */
import type { ChatPart, PlanChatRequest, PlanChatResult } from "../../common/chat";
import { asText, isBlank } from "../../common/values";
import { MiraboError } from "../gateway/errors";
import { type Complete, imagePart } from "./completion";

/** The small model that tells others what a picture shows. */
export const UNDERSTAND_MODEL = "qwen3.8-omni-flash";

/**
 * Counts addresses before they are read, so an unreadable one still uses up a place.
 */
const FRAMES_MAX = 12;

export interface DescribeFramesRequest {
  /** Addresses of any form. */
  images?: string[];
  prompt?: string;
  system?: string;
  timeout?: number;
  maxTokens?: number;
  model?: string;
}

export interface LookingOptions {
  complete: Complete;
  /** The picture behind an address as a data address; null when there is none. */
  readImage(address: string): Promise<string | null>;
}

/** Questions about pictures, and plans, for other services of the program. */
export function createLooking({ complete, readImage }: LookingOptions) {
  // A data address is returned as it is, without a read. The result may be a plain value or a
  // promise, so callers must await it.
  const seen = (address: string) =>
    /^data:image\//i.test(address) ? address : readImage(address).catch(() => null);

  async function describeFrames(request: DescribeFramesRequest) {
    const { images, prompt, system, timeout, maxTokens, model } = request;
    // Anything but an array counts as no pictures. Blank addresses go before the cut and so take
    // no place.
    const wanted = (Array.isArray(images) ? images : []).filter((one) => !isBlank(one)).slice(0, FRAMES_MAX);
    if (wanted.length === 0) throw new MiraboError("没有可看的画面", { code: "NO_IMAGE" });

    const frames: string[] = [];
    // Read one after another, which keeps the frames in the order they were given.
    for (const address of wanted) {
      const image = await seen(address);
      if (image) frames.push(image);
    }
    if (frames.length === 0) throw new MiraboError("读不出这些画面", { code: "NO_IMAGE" });

    const asked = asText(model).trim() || UNDERSTAND_MODEL;
    // For the limits, Number(...) || default treats 0, a missing value and text that is no number
    // alike: the default applies.
    const { text, credits } = await complete({
      model: asked,
      system: asText(system).trim(),
      user: [[{ type: "text", text: prompt || "客观描述这些画面" }, ...frames.map(imagePart)]],
      maxTokens: Number(maxTokens) || 1200,
      timeout: Number(timeout) || 90_000,
    });
    if (!text) throw new MiraboError("模型没有返回内容", { code: "EMPTY_RESULT" });
    return { text, model: asked, screenshotCount: frames.length, credits };
  }

  async function planChat(request: PlanChatRequest): Promise<PlanChatResult> {
    const message = asText(request?.message).trim();
    if (!message) throw new MiraboError("没有要规划的内容", { code: "BAD_REQUEST" });
    const pictures: ChatPart[] = [];
    for (const { label, src } of (request.pictures ?? []).slice(0, FRAMES_MAX)) {
      const image = await seen(src);
      // Label and picture are added together, so no label can end up in front of somebody else's
      // picture.
      if (image) pictures.push({ type: "text", text: `@${label}：` }, imagePart(image));
    }
    // Without pictures the message goes out as plain text, not as a list of parts. The model in
    // the result is the one the completion reports, whereas describeFrames returns the name it
    // asked for.
    const { text, model, credits } = await complete({
      model: request.model || "gemini-4-hydrogen",
      system: asText(request.system).trim(),
      user: [pictures.length > 0 ? [...pictures, { type: "text", text: message }] : message],
      maxTokens: Number(request.maxTokens) || 2400,
      timeout: Number(request.timeout) || 180_000,
    });
    if (!text) throw new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT" });
    return { content: text, model, credits };
  }

  return { describeFrames, planChat };
}
