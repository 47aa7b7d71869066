import type { MiraboImageResult } from "../../../common/gateway";
import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import { composePromptWithReferenceText, fitReferenceText } from "../../../common/models/reference-text";
import { trimmedText } from "../../../common/values";
import type { Gateway } from "../../gateway";
import { cancelled } from "../../gateway/errors";
import type { BillingScope } from "../../gateway/types";
import { withModelRetry } from "../model-retry";
import type { RunCanvas, ToolArgs, ToolProgress, ToolResult } from "../types";
import { imageReferences, NO_REFERENCES, readReferenceNodes, referenceIds } from "./references";

export const RATIO_TO_SIZE: Record<string, string> = {
  "1:1": "1024x1024",
  "3:2": "1536x1024",
  "16:9": "1536x864",
  "4:3": "1536x1152",
  "2:3": "1024x1536",
  "9:16": "864x1536",
  "3:4": "1152x1536",
};

/** What the gateway answered, as far as nodes are made from it. */
export interface GeneratedImages {
  files: Pick<MiraboImageResult["files"][number], "mediaUrl" | "filePath">[];
  credits: number | null;
}

export interface ImageOptions {
  canvas: RunCanvas;
  callId?: string;
  signal?: AbortSignal;
  /** What it will cost, when the caller knows better. */
  estimatedCredits?: number | null;
  /** Sends one request and no second one, whatever comes back. */
  singleAttempt?: boolean;
  /** Who pays, when it is not the user of the program. */
  billingScope?: BillingScope | null;
  /** Comes before every request; its failure ends the call. */
  beforeSubmit?(): unknown;
  /** The pictures exist and are paid for, and no node shows them yet. */
  onGenerated?(result: GeneratedImages): unknown;
  /** An earlier answer of the gateway: only the nodes are written. */
  generated?: GeneratedImages;
  /** One node that cannot be written fails the call. */
  requireAllWrites?: boolean;
}

export interface ImageToolOptions {
  gateway: Pick<Gateway, "generateImage" | "listModels">;
  /** Hears how a call goes on. */
  emit?(progress: ToolProgress): void;
  log?(line: string): void;
  wait?(ms: number): Promise<unknown>;
}

interface ImagePrice {
  unit: number;
  includedRefs: number;
  extraRefCredits: number;
}

const TIMEOUTS = [75_000, 150_000, 195_000];
const MAX_LINKS = 12;

export const countOf = (count: unknown) => Math.min(4, Math.max(1, Math.trunc(Number(count)) || 1));
const cents = (credits: number) => Math.round(credits * 100) / 100;

/** "No text" makes models wipe the brand off the product in the reference; only added captions are meant. */
const withBrands = (prompt: string) =>
  prompt.replace(
    /(?:画面干净)?(?:无|没有|不要)(?:任何)?(?:文字|字样)/g,
    "严格保留参考图主体原有的品牌标识与印刷字样清晰不变，画面无任何外加悬浮字幕",
  );

/** Each picture's part of the price; the first takes what the division leaves. */
function sharesOf(total: number, parts: number): number[] {
  const share = cents(total / parts);
  return Array.from({ length: parts }, (_, index) =>
    index === 0 ? Math.max(0, cents(total - share * (parts - 1))) : share,
  );
}

/** Makes pictures and puts them on the canvas; a picture counts as made when a node shows it. */
export function createImageTool({ gateway, emit, log = () => {}, wait }: ImageToolOptions) {
  const prices = new Map<string, ImagePrice>();
  let catalogue: ReturnType<Gateway["listModels"]> | undefined;

  async function priceOf(model: string): Promise<ImagePrice> {
    const known = prices.get(model);
    if (known) return known;
    catalogue ??= gateway.listModels().finally(() => (catalogue = undefined));
    const models = await catalogue.catch(() => undefined);
    const pricing = models?.image.find(({ id }) => id === model)?.pricing;
    const unit = Number(pricing?.credits_per_image);
    const price =
      unit > 0 && Number.isFinite(unit)
        ? {
            unit,
            includedRefs: Number(pricing?.included_ref_images) || 0,
            extraRefCredits: Number(pricing?.extra_ref_credits) || 0,
          }
        : { unit: 1, includedRefs: 0, extraRefCredits: 0 };
    if (model) prices.set(model, price);
    return price;
  }

  /** Never fails: a confirmation always gets a figure. */
  async function creditsForImage(args: ToolArgs, canvas?: RunCanvas): Promise<number> {
    const { unit, includedRefs, extraRefCredits } = await priceOf(trimmedText(args.model));
    let pictures = Number(args.refCount) || 0;
    const ids = referenceIds(args.reference_node_ids);
    if (!pictures && canvas && extraRefCredits > 0 && ids.length > includedRefs) {
      pictures = imageReferences(await readReferenceNodes(ids, canvas)).images.length;
    }
    const extra = Math.max(0, pictures - includedRefs) * Math.max(0, extraRefCredits);
    return cents((unit + extra) * countOf(args.count));
  }

  async function image(args: ToolArgs, options: ImageOptions): Promise<ToolResult> {
    const { canvas, signal, callId: id = "" } = options;
    const prompt = trimmedText(args.prompt);
    const title = trimmedText(args.title) || "AI 图片";
    const model = trimmedText(args.model) || DEFAULT_IMAGE_MODEL;
    const ratio = Object.hasOwn(RATIO_TO_SIZE, args.ratio) ? String(args.ratio) : "1:1";
    const size = RATIO_TO_SIZE[ratio];
    const n = countOf(args.count);
    const tell = (phase: ToolProgress["phase"], message: string) =>
      emit?.({ id, tool: "generate_image", phase, message });

    const estimate = options.estimatedCredits ?? (await creditsForImage({ ...args, model }, canvas));
    const references = options.generated
      ? NO_REFERENCES
      : imageReferences(await readReferenceNodes(args.reference_node_ids, canvas));

    async function submit(): Promise<GeneratedImages> {
      const wish = references.images.length > 0 ? withBrands(prompt) : prompt;
      const text = fitReferenceText(references.text, wish);
      tell("submitting", "正在生成图片");
      const attempts = options.singleAttempt ? 1 : TIMEOUTS.length;
      const result = await withModelRetry(
        async ({ attempt }) => {
          if (signal?.aborted) throw cancelled();
          await options.beforeSubmit?.();
          return gateway.generateImage(
            {
              prompt: composePromptWithReferenceText(text, wish),
              refImages: references.images,
              size,
              quality: "medium",
              n,
              timeout: TIMEOUTS[attempt - 1],
              model,
              singleAttempt: true,
              signal,
            },
            options.billingScope,
          );
        },
        {
          attempts,
          wait,
          shouldRetry: ({ error: { status } }) =>
            !signal?.aborted && !(status >= 400 && status < 500 && status !== 408 && status !== 429),
          onRetry: ({ attempt, nextAttempt, error }) =>
            tell(
              "retrying",
              `生图网络/瞬态异常（${error?.message || "请稍候"}），正在第 ${nextAttempt}/${attempts} 次自动重试… (第 ${attempt} 次失败)`,
            ),
        },
      );
      await options.onGenerated?.(result);
      return result;
    }

    const { files, credits } = options.generated ?? (await submit());
    if (!files?.length) return { ok: false, error: "服务端没有返回图片" };
    const total = credits ?? estimate;
    const shares = sharesOf(total, files.length);
    const written: { node_id: string; title: string; path: string; url: string }[] = [];
    for (const [index, file] of files.entries()) {
      const name = files.length > 1 ? `${title}（${index + 1}/${files.length}）` : title;
      const answer = await canvas.call("canvas_write_node", {
        kind: "image",
        title: name,
        prompt,
        src: file.mediaUrl,
        status: "ready",
        credits: shares[index],
        path: file.filePath,
        ratio,
        modelId: model,
        reference_node_ids: referenceIds(args.reference_node_ids).slice(0, MAX_LINKS),
      });
      if (answer.ok && answer.node_id) {
        written.push({ node_id: answer.node_id, title: name, path: file.filePath, url: file.mediaUrl });
      } else if (index === 0 || options.requireAllWrites) {
        const error = answer.error || "图片已生成但写入画布失败";
        return { ok: false, error, ...(!options.requireAllWrites && { data: { path: file.filePath } }) };
      } else {
        log(
          `[generation] extra image write failed (${index + 1}/${files.length}): ${answer.error || "unknown"}`,
        );
      }
    }
    tell(
      "done",
      files.length === 1 ? "图片已放到画布" : `已将 ${written.length}/${files.length} 张图片放到画布`,
    );
    const [first] = written;
    return {
      ok: true,
      title: first.title,
      node_id: first.node_id,
      credits: total,
      data: {
        title: first.title,
        path: first.path,
        url: first.url,
        count: files.length,
        written_count: written.length,
        node_ids: written.map(({ node_id }) => node_id),
        files: written,
        size,
        ratio,
        model,
        references: {
          textChars: references.text.length,
          images: references.images.length,
          skipped: references.skipped,
        },
      },
    };
  }

  return { image, creditsForImage };
}
