import { failureOf } from "../../../common/values";
import { friendlyMessage } from "../../friendly-message";
import { html } from "../../html";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { runImageGeneration } from "./image-run";
import { inner } from "./inner";

declare module "../core/canvas" {
  interface Canvas {
    /** Fetches a picture again that was paid for and could not be saved. Nothing is generated or charged. */
    recoverFailedImageNode(node: CanvasNode): Promise<void>;
  }
}

/**
 * The id under which the gateway client keeps a paid picture that it could not save. It stays with the node, so that a
 * reload does not cost the picture.
 */
export const recoveryIdOf = (error: unknown): string =>
  failureOf(error).code === "IMAGE_RESULT_SAVE_FAILED" ? String(failureOf(error).recoveryId ?? "") : "";

export function installImageRecovery(canvas: Canvas) {
  const { state } = canvas;

  async function recoverFailedImageNode(node: CanvasNode) {
    const { recoveryId } = node;
    if (node.type !== "image" || canvas.generationTasks.has(node.id)) return;
    if (!recoveryId || !canvas.bridge?.mirabo) {
      setFields(node, { status: "empty", progress: 0, recoveryId: "" });
      state.selected = new Set([node.id]);
      state.generationClosedFor = null;
      canvas.renderAll();
      return;
    }
    const run = inner(canvas).startRun("recover-image", node.id, canvas.ownerProject());
    run.show({ taskId: run.id, error: "" });
    try {
      await runImageGeneration(canvas, run, recoveryId);
    } catch (error) {
      const message = friendlyMessage(error);
      await run
        .land("generation-error", (failed) =>
          setFields(failed, {
            status: "error",
            progress: 0,
            error: message,
            recoveryId: recoveryIdOf(error),
          }),
        )
        .catch(console.error);
      canvas.toast(message, "alert");
    } finally {
      run.end();
    }
  }

  extend(canvas, { recoverFailedImageNode });

  canvas.hooks.errorActions.add((node) => {
    if (node.type !== "image" || !node.recoveryId) return undefined;
    const { id } = node;
    return html`<button type="button" class="button small primary" data-recover-image-node="${id}">重新下载（不扣费）</button><button type="button" class="button small" data-retry-node="${id}">重新生成</button>`;
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-recover-image-node",
    stop: true,
    run: ({ node }) => void (node && recoverFailedImageNode(node)),
  });
}
