import type { ToolCallRecord } from "../../common/records/agent";
import type { ScheduledTask } from "../../common/records/schedules";
import { fieldsOf } from "../../common/values";
import type { ToolServices } from "../agent/tools/built-in";
import type { AgentContext, AgentTool, AskConfirm, ToolRegistry } from "../agent/types";
import type { RunCanvas, ToolArgs, ToolResult } from "../base/tools/record";

export interface FilmOptions {
  registry: Pick<ToolRegistry, "get">;
  canvas: RunCanvas;
  /** What the tools work with beyond the canvas. */
  services: Pick<ToolServices, "generation" | "videoOps"> & { mediaDir(): string };
  log(line: string): void;
}

interface FilmOrder {
  runId: string;
  workspace: string;
  signal: AbortSignal;
  confirm: AskConfirm;
  /** Credits that the run may still spend. */
  left: number;
}

export interface Films {
  credits: number;
  /** For the user; empty when there was nothing to make. */
  report: string;
  error: string;
}

export type MakeFilms = (task: ScheduledTask, calls: ToolCallRecord[], order: FilmOrder) => Promise<Films>;

interface Shot {
  args: { node_id: string; resolution?: string; wait: true };
  price: number | null;
  error: string;
}

/** Has the shots made that a run has planned, and joins them: the last steps, which the agent leaves to the user. */
export function createFilmMaker({ registry, canvas, services, log }: FilmOptions): MakeFilms {
  /** Only nodes of this run: what else waits on the canvas is the user's own. */
  async function plannedShots(calls: ToolCallRecord[], workspace: string): Promise<string[]> {
    const made = new Set(calls.flatMap(({ ok, node_id, node_ids }) => (ok && (node_ids ?? node_id)) || []));
    const shots: string[] = [];
    for (const id of made) {
      const { data: node } = await canvas.call("canvas_get_node", { id }, { workspace });
      if (node?.type === "video" && !node.src && (!node.status || node.status === "empty")) shots.push(id);
    }
    return shots;
  }

  return async (task, calls, { runId, workspace, signal, confirm, left }) => {
    const nothing = { credits: 0, report: "", error: "" };
    const ids = workspace ? await plannedShots(calls, workspace) : [];
    if (ids.length === 0) return nothing;
    const submit = registry.get("submit_video_node");
    if (!submit) return { ...nothing, error: "视频节点已建好，但现在不能提交生成" };

    const context = {
      ...{ ...services, mediaDir: services.mediaDir() },
      ...{ canvas, workspace, signal, runId, log, unattended: true, emit() {} },
      videoModelId: task.videoModelId,
    } as unknown as AgentContext;
    const call = (tool: AgentTool, args: ToolArgs, callId: string, plannedCredits: number | null = null) =>
      tool
        .run(args, { ...context, callId, plannedCredits })
        .catch((error): ToolResult => ({ ok: false, error: error?.message || "没有完成" }));

    // All are priced before the first is sent: half a film is of no use to anybody.
    const { videoResolution: resolution } = task.pipeline;
    const shots: Shot[] = [];
    for (const node_id of ids) {
      const args = { node_id, ...(resolution && { resolution }), wait: true as const };
      const price = (await submit.estimateCredits?.(args, context)) ?? null;
      shots.push({ args, price, error: "" });
    }
    const total = shots.reduce((sum, { price }) => sum + (price ?? Number.POSITIVE_INFINITY), 0);
    if (total > left) {
      const needed = Number.isFinite(total)
        ? `需要约 ${total} 积分，这次只剩 ${Math.max(0, left)}`
        : "价格未知";
      return {
        ...nothing,
        error: `${ids.length} 段视频没有提交生成：${needed}。可以提高任务的积分上限，或在画布上手动生成`,
      };
    }
    for (const [index, { args, price }] of shots.entries()) {
      const { name: tool, title, sideEffect } = submit;
      const id = `film-${index + 1}`;
      const request = { id, runId, tool, title, args, editableFields: [], sideEffect, credits: price };
      if ((await confirm(request)) !== true) return { ...nothing, error: "视频没有提交生成：没有得到同意" };
    }

    const results = await Promise.all(
      shots.map(({ args, price }, index) => call(submit, args, `film-${index + 1}`, price)),
    );
    const credits = results.reduce((sum, result, index) => {
      const isPaid = result.ok || result.noRetrySameRequest;
      return sum + (isPaid ? (result.credits ?? shots[index]!.price ?? 0) : 0);
    }, 0);
    const failed = results.filter(({ ok, data }) => !ok || !fieldsOf(data).mediaUrl);
    if (failed.length > 0) {
      const reason = failed[0]!.error || "还在生成，完成后会自动出现在画布上";
      return {
        credits,
        report: "",
        error: `${ids.length} 段视频中有 ${failed.length} 段没有完成：${reason}`,
      };
    }
    const report = `${ids.length} 段视频已生成。`;
    const stitch = registry.get("video_stitch_clips");
    if (!task.pipeline.autoStitchVideo || ids.length < 2 || !stitch) return { credits, report, error: "" };
    const film = await call(stitch, { node_ids: ids, title: task.name }, "film-whole");
    if (!film.ok) return { credits, report, error: `${report}拼成一部时失败：${film.error}` };
    return { credits, report: `${ids.length} 段视频已生成，并拼成了一部。`, error: "" };
  };
}
