import { expect, it, vi } from "vitest";
import type { ToolCallRecord } from "../../common/records/agent";
import type { Fields } from "../../common/values";
import type { ToolDefinition, ToolResult } from "../base/tools/record";
import { createFilmMaker } from "./films";
import { buildTask } from "./tasks";

const call = (node_id: string) => ({ tool: "generate_video", ok: true, node_id }) as ToolCallRecord;
const film: ToolResult = { ok: true, credits: 4, data: { mediaUrl: "kelvo-media://media/a.mp4" } };

function rig() {
  const nodes: Record<string, object> = {
    one: { type: "video", status: "empty" },
    two: { type: "video", status: "empty" },
    done: { type: "video", status: "ready", src: "kelvo-media://media/b.mp4" },
    text: { type: "text" },
  };
  const submit = vi.fn(async (): Promise<ToolResult> => film);
  const stitch = vi.fn(async (): Promise<ToolResult> => ({ ok: true }));
  const tools: Record<string, Partial<ToolDefinition>> = {
    submit_video_node: { name: "submit_video_node", run: submit, estimateCredits: async () => 4 },
    video_stitch_clips: { name: "video_stitch_clips", run: stitch },
  };
  const makeFilms = createFilmMaker({
    registry: { get: (name) => (tools[name] as ToolDefinition) ?? null },
    canvas: { call: async (_, args) => ({ ok: true, error: "", data: nodes[String(args!.id)] as Fields }) },
    services: { mediaDir: () => "" },
    log: () => {},
  });
  const built = buildTask(
    { name: "短片", prompt: "做短片", pipeline: { autoRenderVideo: true } },
    { now: Date.now(), defaultMaxCredits: 10 },
  );
  if ("error" in built) throw new Error(built.error);
  const start = (left: number) =>
    makeFilms(
      built.task,
      [...["text", "one"].map(call), { ...call("done"), node_ids: ["done", "two", "one"] }],
      {
        runId: "run",
        workspace: "短片",
        signal: new AbortController().signal,
        confirm: async () => true,
        left,
      },
    );
  return { start, submit, stitch };
}

it("makes the shots that the run has planned, once each, and joins them", async () => {
  const { start, submit, stitch } = rig();
  expect(await start(8)).toEqual({ credits: 8, report: "2 段视频已生成，并拼成了一部。", error: "" });
  expect(submit.mock.calls.map(([args]: any) => args.node_id)).toEqual(["one", "two"]);
  expect(stitch).toHaveBeenCalledWith({ node_ids: ["one", "two"], title: "短片" }, expect.anything());
});

it("buys no part of a film that the task cannot pay for", async () => {
  const { start, submit } = rig();
  expect(await start(7)).toMatchObject({
    credits: 0,
    error: expect.stringContaining("需要约 8 积分，这次只剩 7"),
  });
  expect(submit).not.toHaveBeenCalled();
});

it("a shot that failed is told, and what the others cost", async () => {
  const { start, submit, stitch } = rig();
  submit.mockResolvedValueOnce({ ok: false, error: "画面违规" });
  expect(await start(8)).toEqual({ credits: 4, report: "", error: "2 段视频中有 1 段没有完成：画面违规" });
  expect(stitch).not.toHaveBeenCalled();
});
