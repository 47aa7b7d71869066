import type { RunCanvas, ToolArgs, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { BillingScope } from "../../gateway/types";
import { type GeneratedImages, nodesFor } from "./picture-nodes";
import { createPictureRequests, resultOf, wishOf } from "./picture-request";
import { imageReferences, NO_REFERENCES, readReferenceNodes } from "./references";

export interface ImageJobOptions {
  canvas: RunCanvas;
  callId?: string;
  /** Under which the gateway keeps what is paid for, until it is told that it has landed. */
  ticket?: string;
  /** What it will cost. */
  estimatedCredits?: number | null;
  /** Who pays, when it is not the user of the program. */
  billingScope?: BillingScope | null;
  /** The last moment in which nothing has been sent; its failure ends the call. */
  beforeSubmit?(): unknown;
  /** The pictures exist and are paid for, and no node shows them yet. */
  onGenerated?(result: GeneratedImages): unknown;
  /** What `onGenerated` was given by an earlier try: only the nodes are written. */
  generated?: GeneratedImages;
}

/**
 * Pictures for callers that keep an account of what is paid for and written: one request and no second one, and every
 * node or a failure.
 */
export function createImageJob({ gateway }: { gateway: Pick<Gateway, "generateImage"> }) {
  const request = createPictureRequests(gateway);
  return async (args: ToolArgs, options: ImageJobOptions): Promise<ToolResult> => {
    const { canvas, estimatedCredits = null } = options;
    let { generated } = options;
    const references = generated
      ? NO_REFERENCES
      : imageReferences(await readReferenceNodes(args.reference_node_ids, canvas));
    const wish = wishOf(args, references, estimatedCredits);
    if (!generated) {
      await options.beforeSubmit?.();
      generated = await request(wish, { ...options, attempts: 1 });
      await options.onGenerated?.(generated);
    }
    const ids: string[] = [];
    for (const node of nodesFor(wish.order, generated)) {
      const answer = await canvas.call("canvas_write_node", node);
      if (!answer.ok || !answer.node_id) {
        return { ok: false, error: answer.error || "图片已生成但写入画布失败" };
      }
      ids.push(answer.node_id);
    }
    return resultOf(wish, generated, ids);
  };
}
