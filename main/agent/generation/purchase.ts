import { setTimeout as sleep } from "node:timers/promises";
import { failureOf } from "../../../common/values";
import type { RunCanvas, ToolResult } from "../../base/tools/record";
import { failed, underWay } from "../failures";
import type { PaidPictures } from "./paid-pictures";
import type { GeneratedImages, PictureOrder } from "./picture-nodes";

/** How long a call waits for a canvas that does not answer. */
const LANDING_MS = 30_000;

export interface PurchaseOptions {
  /** Brings what was paid for to the canvas. */
  paidPictures: Pick<PaidPictures, "expect">;
  wait?(ms: number): Promise<unknown>;
}

export interface Purchase {
  order: PictureOrder;
  workspace: string;
  /** The way to the window in which it was ordered. */
  canvas: RunCanvas;
  /** The node that waits for the picture; without one the pictures get nodes of their own. */
  nodeId?: string;
  /** The agent's run that orders it. */
  runId?: string;
  callId?: string;
  /** Sends the request, which must carry this ticket. */
  request(ticket: string): Promise<GeneratedImages>;
  /** What is answered once all of it stands on the canvas. */
  answer(generated: GeneratedImages, nodeIds: string[]): ToolResult;
}

/** Buys pictures. Once the request has left nothing stops this: what is bought lands, whoever still waits for it. */
export const createPurchases =
  ({ paidPictures, wait = sleep }: PurchaseOptions) =>
  async ({ order, workspace, canvas, request, answer, ...who }: Purchase): Promise<ToolResult> => {
    let expected: ReturnType<PaidPictures["expect"]>;
    try {
      expected = paidPictures.expect(order, workspace, who);
    } catch (error) {
      return { ...failed(error, "生成失败"), credits: 0 };
    }
    let bought: Parameters<typeof expected.land>[0];
    try {
      bought = { generated: await request(expected.ticket) };
    } catch (error) {
      const { recoveryId } = failureOf(error);
      if (!recoveryId) {
        expected.cancel();
        const failure = failed(error, "生成失败");
        // Stopped before it had left.
        return failure.code === "CANCELLED" ? { ...failure, credits: 0 } : failure;
      }
      // It exists, and only has to be fetched again.
      bought = { recoveryId };
    }
    if (workspace && !expected.project()) {
      expected.cancel();
      return underWay(`项目「${workspace}」已被删除，图片留在媒体库`, { code: "UNDELIVERED" });
    }
    const delivery = expected.land(bought, canvas);
    const landed = await Promise.race([delivery, wait(LANDING_MS).then(() => null)]);
    if (!landed) {
      const trouble = "recoveryId" in bought ? "暂时没能下载" : "画布暂时没有响应";
      return underWay(`图片已生成并计费，${trouble}；恢复后会自动放上画布，不要重新生成`);
    }
    return landed.ok
      ? answer(landed.generated, landed.node_ids)
      : underWay(landed.error, { code: "UNDELIVERED" });
  };
