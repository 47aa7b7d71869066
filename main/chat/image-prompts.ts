/*
 * Has a vision model write a prompt from one picture: either a sentence of movement for a live
 * photo, or a text from which the picture could be made again. Both services describe their
 * differences in a Writing and leave the work to write, which reads the picture, asks through
 * askTwice and has each cleaned reply judged by the matching issue check. A missing or unreadable
 * picture fails before any model is called, so it costs nothing. The image errors, the timeout and
 * the model check are exported because the layer scan uses them too.
 */
import type { ImagePromptResult } from "../../common/chat";
import { isNoPicture } from "../../common/refusals";
import { asText } from "../../common/values";
import { MiraboError } from "../gateway/errors";
import { type Complete, imagePart } from "./completion";
import { LIVE_PROMPT_REINFORCE, LIVE_PROMPT_SYSTEM } from "./prompts/live-photo";
import { REVERSE_PROMPT_REINFORCE, REVERSE_PROMPT_SYSTEM } from "./prompts/reverse-prompt";
import { cleanOptimized } from "./text-rules";
import { askTwice } from "./two-tries";

const LIVE_PROMPT_MODEL = "gemini-4-hydrogen";
const REVERSE_PROMPT_MODEL = "gemini-4-hydrogen";
const REVERSE_PROMPT_ALLOWED = ["gemini-4-hydrogen", "grok-4.7-build-fast"];

/** The models' reasoning is paid out of this too: with less, texts came back cut off. */
const MAX_TOKENS = 6000;
/**
 * In milliseconds, for a single call; a second ask is given the same time again.
 */
export const VISION_TIMEOUT = 120_000;

/** Why a sentence will not do for a live photo; empty when it will. */
export function livePromptIssue(
  text: string,
): "" | "too-short" | "too-long" | "no-camera" | "jargon" | "multiline" {
  // Trimming comes first, so blank space around the text counts neither towards its length nor as
  // a line break. The checks then run in order, and the first that fails names the issue.
  const trimmed = text.trim();
  // Lengths are in UTF-16 units, one for each ordinary Chinese character: 19 is too short, 20 and
  // 160 pass, 161 is too long.
  if (trimmed.length < 20) return "too-short";
  if (trimmed.length > 160) return "too-long";
  if (!/推近|拉远|横移|手持|移动|推进|后退|平移/.test(trimmed)) return "no-camera";
  // "镜头一直推近" counts no shots.
  if (/参考图|首帧|尾帧|分镜|镜头一(?=[\s\p{P}])|镜头二/u.test(trimmed)) return "jargon";
  // After the trim, a line break can only stand inside the text.
  return trimmed.includes("\n") ? "multiline" : "";
}

/** Why a text is no prompt from which the picture could be made again; empty when it is one. */
export function reversePromptIssue(text: string): "" | "too-short" | "too-long" | "list" | "meta" {
  const trimmed = text.trim();
  if (trimmed.length < 30) return "too-short";
  if (trimmed.length > 900) return "too-long";
  // The m flag tests the start of every line, not just of the text. Whitespace must follow the
  // marker, so a line "2. 光线" makes a list while "2.5 米外" does not.
  if (/^\s*(?:[-*•]|\d+[.、)])\s/m.test(trimmed)) return "list";
  const isMeta = isNoPicture(trimmed) || /我无法|抱歉|根据这张图|作为(?:一个)?(?:AI|模型)/.test(trimmed);
  return isMeta ? "meta" : "";
}

export interface ImagePromptsOptions {
  complete: Complete;
  readImage(address: string): Promise<string | null>;
}

/**
 * What the two services do differently. The image is unknown because it comes unchecked from the
 * request; write checks it.
 */
interface Writing {
  image: unknown;
  model: string;
  system: string;
  instruction: string;
  reinforce: string;
  isFit(text: string): boolean;
  rejection(filtered: boolean): MiraboError;
  longest: number;
}

/**
 * Works in two steps: the code and texts are fixed when a service builds its request, and whether
 * the filter struck is filled in once the asking has failed. It returns the error and does not
 * throw it.
 */
const rejectedAs = (code: string, filtered: string, unfit: string, hint: string) => (wasFiltered: boolean) =>
  new MiraboError(wasFiltered ? filtered : unfit, { code, hint });

export const missingImage = () => new MiraboError("缺少源图", { code: "BAD_REQUEST" });
export const unreadableImage = () => new MiraboError("读不到这张图", { code: "BAD_IMAGE" });

/** Prompts that a model writes after looking at one picture. */
export function createImagePrompts({ complete, readImage }: ImagePromptsOptions) {
  async function write(writing: Writing): Promise<ImagePromptResult> {
    const { model, system, instruction, reinforce, isFit, rejection, longest } = writing;
    const address = asText(writing.image).trim();
    if (!address) throw missingImage();
    const image = await readImage(address);
    if (!image) throw unreadableImage();

    // Built once and used by both asks, so the picture is read a single time.
    const question = [{ type: "text" as const, text: instruction }, imagePart(image)];
    const { value, credits } = await askTwice(
      async (stricter) => {
        // The reminder follows the unchanged question as a user message of its own.
        const user = stricter ? [question, reinforce] : [question];
        const answer = await complete({
          model,
          system,
          user,
          maxTokens: MAX_TOKENS,
          timeout: VISION_TIMEOUT,
        });
        // Cleaned before isFit sees it, so a good sentence wrapped in a code fence and quotation
        // marks passes at the first ask. The other fields of the answer travel along for askTwice.
        return { ...answer, value: cleanOptimized(answer.text) };
      },
      isFit,
      rejection,
    );
    return { prompt: value.slice(0, longest), credits, model };
  }

  return {
    /** One sentence of small movement that brings a photo to life. */
    optimizeLivePrompt(request: { image: string; prompt?: string }): Promise<ImagePromptResult> {
      const wish = asText(request?.prompt).trim();
      // The wish is trimmed first, so " 微笑 " becomes "用户想要的效果：微笑", and a blank wish counts as
      // none.
      const lead = wish ? `用户想要的效果：${wish}` : "用户没有指定效果，按画面自己判断最自然的一种。";
      return write({
        image: request?.image,
        model: LIVE_PROMPT_MODEL,
        system: LIVE_PROMPT_SYSTEM,
        instruction: `${lead}\n按规则写那一句话。`,
        reinforce: LIVE_PROMPT_REINFORCE,
        isFit: (text) => livePromptIssue(text) === "",
        rejection: rejectedAs(
          "LIVE_PROMPT_REJECTED",
          "这次改写被模型的内容策略拦下了",
          "模型这次没写出合格的一句话",
          "已保留预设运镜，可以直接生成",
        ),
        longest: 160,
      });
    },

    /** The prompt from which a picture could have been made. */
    reverseImagePrompt(request: { image: string; model?: string }): Promise<ImagePromptResult> {
      return write({
        image: request?.image,
        model: allowedVisionModel(request?.model) ?? REVERSE_PROMPT_MODEL,
        system: REVERSE_PROMPT_SYSTEM,
        instruction: "倒推这张图的生成提示词，按规则只输出那一段。",
        reinforce: REVERSE_PROMPT_REINFORCE,
        isFit: (text) => reversePromptIssue(text) === "",
        rejection: rejectedAs(
          "REVERSE_PROMPT_REJECTED",
          "这次逆推被模型的内容策略拦下了",
          "模型这次没写出合格的提示词",
          "换一张图，或等一会儿再试",
        ),
        longest: 4000,
      });
    },
  };
}

/**
 * Gives back the model when it is on the list and undefined otherwise, so callers add their
 * default with ??. It takes any value: "claude-opus-5-5", null and undefined all lead to the
 * default.
 */
export const allowedVisionModel = (model: unknown) =>
  REVERSE_PROMPT_ALLOWED.find((allowed) => allowed === model);
