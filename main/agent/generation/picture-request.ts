import { setTimeout as sleep } from "node:timers/promises";
import { isVideoRateLimitError } from "../../../common/busy-gateway";
import type { MiraboImageRequest } from "../../../common/gateway";
import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import { composePromptWithReferenceText, fitReferenceText } from "../../../common/prompts/reference-text";
import { asText, failureOf, trimmedText } from "../../../common/values";
import { withModelRetry } from "../../base/model-retry";
import type { ToolArgs, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { BillingScope } from "../../gateway/types";
import { RATIO_TO_SIZE } from "../agreed";
import { isUnclear } from "../failures";
import type { AgentContext } from "../types";
import { whenFree } from "./busy";
import { type GeneratedImages, nodesFor, type PictureOrder } from "./picture-nodes";
import { countOf } from "./prices";
import { type ImageReferences, MAX_LINKS, referenceIds, withSentNumbers } from "./references";

/** A picture as a tool was asked for it. */
export interface Wish {
  order: PictureOrder;
  references: ImageReferences;
  count: number;
  size: string;
}

/** Who orders a picture. With nobody at the window a busy gateway is waited for: nobody is there to press again. */
type Orderer = Partial<Pick<AgentContext, "callId" | "signal" | "unattended" | "hearNews">>;

export interface PictureRequest extends Orderer, Partial<Pick<AgentContext, "emit">> {
  /** Only what has surely not been carried out is sent again. */
  attempts: number;
  ticket?: string;
  /** Who pays, when it is not the user of the program. */
  billingScope?: BillingScope | null;
}

/** "No text" makes models wipe the brand off the product in the reference; only added captions are meant. */
const withBrands = (prompt: string) =>
  prompt.replace(
    /(?:画面干净)?(?:无|没有|不要)(?:任何)?(?:文字|字样)/g,
    "严格保留参考图主体原有的品牌标识与印刷字样清晰不变，画面无任何外加悬浮字幕",
  );

export function wishOf(args: ToolArgs, references: ImageReferences, estimate: number | null): Wish {
  const ratio = Object.hasOwn(RATIO_TO_SIZE, asText(args.ratio)) ? String(args.ratio) : "1:1";
  const order = {
    title: trimmedText(args.title) || "AI 图片",
    prompt: trimmedText(args.prompt),
    ratio,
    modelId: trimmedText(args.model) || DEFAULT_IMAGE_MODEL,
    reference_node_ids: referenceIds(args.reference_node_ids).slice(0, MAX_LINKS),
    estimate,
  };
  return { order, references, count: countOf(args.count), size: RATIO_TO_SIZE[ratio] };
}

/** What the model is told: the node that shows a picture is the proof that it was made. */
export function resultOf(
  { order, references, size }: Wish,
  generated: GeneratedImages,
  ids: string[],
): ToolResult {
  const nodes = nodesFor(order, generated);
  const files = ids.map((node_id, index) => {
    const { title, path, src: url } = nodes[index];
    return { node_id, title, path, url };
  });
  const { title, path, url, node_id } = files[0];
  return {
    ok: true,
    title,
    node_id,
    node_ids: ids,
    credits: generated.credits ?? order.estimate ?? undefined,
    data: {
      title,
      path,
      url,
      count: nodes.length,
      written_count: files.length,
      node_ids: ids,
      files,
      size,
      ratio: order.ratio,
      model: order.modelId,
      references: {
        textChars: references.texts.join("\n\n").length,
        images: references.images.length,
        skipped: references.skipped,
      },
    },
  };
}

type Pause = (ms: number) => Promise<unknown>;

/** Sends a request, and sends it again only when it has surely not been carried out. */
export const createPictureSender =
  (gateway: Pick<Gateway, "generateImage">, pause: Pause = sleep) =>
  (
    request: MiraboImageRequest,
    { attempts, billingScope, ...orderer }: Pick<PictureRequest, "attempts" | "billingScope"> & Orderer,
    tell: (phase: string, message: string) => void,
  ): Promise<GeneratedImages> => {
    const { callId = "", unattended, hearNews } = orderer;
    const { signal } = request;
    const send = () =>
      withModelRetry(() => gateway.generateImage(request, billingScope), {
        attempts,
        wait: (ms) => pause(Math.min(2000, Math.max(1000, ms))),
        shouldRetry: ({ error }) =>
          !signal?.aborted &&
          !isUnclear(error) &&
          !isRefused(failureOf(error)) &&
          !(unattended && isVideoRateLimitError(error)),
        onRetry: ({ attempt, nextAttempt, error }) =>
          tell(
            "retrying",
            `生图网络/瞬态异常（${failureOf(error).message || "请稍候"}），正在第 ${nextAttempt}/${attempts} 次自动重试… (第 ${attempt} 次失败)`,
          ),
      });
    if (!unattended) return send();
    const busy = () => tell("retrying", "生图并发或速率受限，正在排队等待空位…");
    return whenFree(send, { signal, callId, hearNews }, { wait: pause, busy });
  };

/** Asks the gateway for pictures. */
export function createPictureRequests(gateway: Pick<Gateway, "generateImage">, pause?: Pause) {
  const send = createPictureSender(gateway, pause);
  return ({ order, references, count, size }: Wish, options: PictureRequest): Promise<GeneratedImages> => {
    const { signal, callId: id = "", emit } = options;
    const tell = (phase: string, message: string) =>
      emit?.({ type: "tool_progress", id, tool: "generate_image", phase, message });
    const told = withSentNumbers(order.prompt, references);
    const prompt = references.images.length > 0 ? withBrands(told) : told;
    const request = {
      prompt: composePromptWithReferenceText(fitReferenceText(references.texts, prompt), prompt),
      refImages: references.images,
      size,
      quality: "medium",
      n: count,
      model: order.modelId,
      ticket: options.ticket,
      signal,
    };
    tell("submitting", "正在生成图片");
    return send(request, options, tell);
  };
}

const isRefused = ({ status }: { status?: number }) =>
  !!status && status >= 400 && status < 500 && status !== 429;
