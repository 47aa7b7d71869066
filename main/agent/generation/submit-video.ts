import type { GenerationClient, VideoOrder } from "../../../common/gateway";
import { canvasVideoModelId } from "../../../common/models/catalogue-rules";
import type { NodeView } from "../../../common/records/node-view";
import { asText, trimmedText } from "../../../common/values";
import type { RunCanvas, ToolArgs, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { BillingScope } from "../../gateway/types";
import { failed } from "../failures";
import type { AgentContext } from "../types";
import { prepareSubmission } from "./video-request";

export interface SubmitVideoOptions extends Partial<Pick<AgentContext, "callId" | "emit" | "signal">> {
  canvas: RunCanvas;
  /** The model chosen for the run, when neither the call nor the node names one. */
  videoModelId?: string;
  /** Who follows the task: the generation ledger notes it down. */
  generationClient?: GenerationClient;
  billingScope?: BillingScope | null;
  /** The last moment in which nothing has been sent; its failure passes to the caller. */
  beforeSubmit?(submission: { node: NodeView; request: VideoOrder }): unknown;
  /** The gateway has taken the task, and nothing else has happened since. */
  onSubmitted?(task: { taskId: string; credits: number }): unknown;
}

/** Sends a video node to the gateway with all that is connected to it, and answers as soon as there is a task. */
export function createVideoSubmission({ gateway }: { gateway: Pick<Gateway, "submitVideo"> }) {
  return async (args: ToolArgs, options: SubmitVideoOptions): Promise<ToolResult> => {
    const { canvas, callId: id = "", generationClient: client } = options;
    const prepared = await prepareSubmission(args, options);
    if ("error" in prepared) return { ok: false, error: prepared.error };
    const { node, request, notice, newLength } = prepared;
    const node_id = String(node.id);
    await options.beforeSubmit?.(prepared);
    try {
      const message = "正在向云端提交视频生成任务…";
      options.emit?.({ type: "tool_progress", id, tool: "submit_video_node", phase: "running", message });
      const { taskId, reserved } = await gateway.submitVideo(
        { ...request, signal: options.signal, ...(client && { client }) },
        options.billingScope,
      );
      const credits = reserved ?? 0;
      await options.onSubmitted?.({ taskId, credits });
      // The page can only ask for tasks of the user's own account.
      const follow = !options.billingScope;
      // The card tells what its film is made from, and orders the same again.
      const named = {
        prompt: trimmedText(args.prompt) || undefined,
        modelId: canvasVideoModelId(asText(args.model)),
        seconds: node.span ? newLength : args.seconds && request.seconds,
        ratio: args.ratio,
        resolution: args.resolution,
        videoSubjectToReplace: args.video_subject_to_replace,
      };
      const queued = { id: node_id, status: "queued", task_id: taskId, credits, follow, ...named };
      // The task exists and is paid for, whether or not the canvas can show it now.
      await canvas
        .call("canvas_patch_node", { ...queued, ...(client && { remoteTaskId: taskId }) })
        .catch(() => undefined);
      const { model, seconds, resolution } = request;
      const task = { started: true, node_id, task_id: taskId, model, seconds, resolution, credits };
      const data = notice ? { ...task, notice } : task;
      return { ok: true, node_id, task_id: taskId, credits, data };
    } catch (error) {
      const failure = failed(error, "视频生成失败");
      await canvas
        .call("canvas_patch_node", { id: node_id, status: "error", error: failure.error })
        .catch(() => undefined);
      return { ...failure, node_id };
    }
  };
}
