/*
 * Turns a call for pictures into a purchase whose results end up as canvas nodes. References are
 * read first, then the price is worked out and compared with the agreed one; both can end the call
 * before anything is bought. Only then does the purchase issue a ticket, send the request under it
 * and bring the pictures to the canvas.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Gateway } from "../../gateway";
import { unlessStopped } from "../failures";
import { withHand } from "../hand";
import { withAdvice } from "./busy";
import { createPictureRequests, resultOf, wishOf } from "./picture-request";
import { createPrices, dearerThanPlanned } from "./prices";
import { createPurchases, type PurchaseOptions } from "./purchase";
import { pictureReferences } from "./references";

export interface ImageToolOptions extends PurchaseOptions {
  gateway: Pick<Gateway, "generateImage" | "listModels" | "quoteVideo">;
}

/**
 * The limit for a gateway that fails while the user is present; an unattended run may wait longer
 * for a busy one.
 */
const ATTEMPTS = 3;

/** Makes pictures and puts them on the canvas; a picture counts as made when a node shows it. */
export function createImageTool({ gateway, paidPictures, wait = sleep }: ImageToolOptions) {
  const { creditsForImage } = createPrices(gateway);
  const request = createPictureRequests(gateway, wait);
  const buy = createPurchases({ paidPictures, wait });

  return withHand("generate_image", "生成失败", async (args, hand, context) => {
    const { workspace, signal } = context;
    const references = await pictureReferences(args, { canvas: hand, mediaDir: context.mediaDir });
    if ("refused" in references) return references.refused;
    // Uses the references that will really be sent, so skipped or repeated nodes do not raise the
    // price.
    const price = await creditsForImage({ ...args, refCount: references.images.length });
    const dearer = dearerThanPlanned(price, context.plannedCredits);
    if (dearer) return dearer;
    const wish = wishOf(args, references, price);
    const purchase = buy({
      order: wish.order,
      workspace,
      canvas: context.canvas,
      runId: context.runId,
      callId: context.callId,
      request: (ticket) => request(wish, { ...context, ticket, attempts: ATTEMPTS }),
      answer(generated, ids) {
        const { length } = generated.files;
        // Compares pictures made with nodes written.
        const message = length > 1 ? `已将 ${ids.length}/${length} 张图片放到画布` : "图片已放到画布";
        context.emit({
          type: "tool_progress",
          id: context.callId,
          tool: "generate_image",
          phase: "done",
          message,
        });
        return resultOf(wish, generated, ids);
      },
    });
    return withAdvice(await unlessStopped(purchase, signal, "图片"));
  });
}
