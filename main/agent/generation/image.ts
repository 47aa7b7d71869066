import { setTimeout as sleep } from "node:timers/promises";
import type { Gateway } from "../../gateway";
import type { ToolArgs, ToolContext, ToolResult } from "../types";
import { failed, underWay, unlessStopped } from "./failures";
import type { PaidPictures } from "./paid-pictures";
import { createPictureRequests, resultOf, type Wish, wishOf } from "./picture-request";
import { createPrices, dearerThanPlanned } from "./prices";
import { imageReferences, readReferenceNodes } from "./references";

export interface ImageToolOptions {
  gateway: Pick<Gateway, "generateImage" | "listModels" | "quoteVideo">;
  /** Brings what was paid for to the canvas. */
  paidPictures: Pick<PaidPictures, "land">;
  wait?(ms: number): Promise<unknown>;
}

const ATTEMPTS = 3;
/** How long a call waits for a canvas that does not answer. */
const LANDING_MS = 30_000;

/** Makes pictures and puts them on the canvas; a picture counts as made when a node shows it. */
export function createImageTool({ gateway, paidPictures, wait = sleep }: ImageToolOptions) {
  const { creditsForImage } = createPrices(gateway);
  const request = createPictureRequests(gateway, wait);

  /** Once the request has left nothing stops this: what is bought lands, whoever still waits for it. */
  async function buy(wish: Wish, context: ToolContext, workspace: string): Promise<ToolResult> {
    let bought: Parameters<PaidPictures["land"]>[2];
    try {
      bought = { generated: await request(wish, { ...context, attempts: ATTEMPTS }) };
    } catch (error: any) {
      if (!error?.recoveryId) return failed(error, "生成失败");
      bought = { recoveryId: error.recoveryId };
    }
    const delivery = paidPictures.land(wish.order, workspace, bought);
    const landed = await Promise.race([delivery, wait(LANDING_MS).then(() => null)]);
    if (!landed) return underWay("图片已生成并计费，画布暂时没有响应；恢复后会自动放上画布，不要重新生成");
    return landed.ok ? resultOf(wish, landed.generated, landed.node_ids) : underWay(landed.error);
  }

  return async (args: ToolArgs, context: ToolContext): Promise<ToolResult> => {
    // Another call of the run may switch the project meanwhile.
    const { canvas, workspace, signal } = context;
    const references = imageReferences(await readReferenceNodes(args.reference_node_ids, canvas));
    const price = await creditsForImage({ ...args, refCount: references.images.length });
    const dearer = dearerThanPlanned(price, context.plannedCredits);
    if (dearer) return dearer;
    return unlessStopped(buy(wishOf(args, references, price), context, workspace), signal, "图片");
  };
}
