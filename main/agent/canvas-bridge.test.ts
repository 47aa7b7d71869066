/*
 * Drives the canvas bridge with a fake channel: requests land in one list, and the captured
 * listener plays the page's answers back. Time is faked too, so timeouts pass without waiting.
 * Each test starts with one open page and a new bridge.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { topLevel } from "../../common/channels";
import type { Page } from "../channels";
import { type CanvasBridge, createCanvasBridge } from "./canvas-bridge";

interface FakePage extends Partial<Page> {
  gone: boolean;
}
/**
 * Makes a new object each time, because the bridge tells pages apart by identity, not by content.
 */
const page = (): FakePage => ({ gone: false });

let shown: FakePage[];
let sent: { page: FakePage; request: any }[];
let reply: (message: any, from: FakePage) => void;
let bridge: CanvasBridge;

beforeEach(() => {
  vi.useFakeTimers();
  shown = [page()];
  sent = [];
  bridge = createCanvasBridge({
    channels: {
      // The bridge also listens for the project a page shows; only the listener for results is
      // kept.
      listen: (member: unknown, listener: any) => {
        if (member === topLevel.sendCanvasToolResult) reply = listener;
      },
      sendTo: (to: any, _: unknown, request: any) => void sent.push({ page: to, request }),
    } as any,
  });
  // A function rather than a list, so that a test can replace the shown pages after binding.
  bridge.bindWindow({ closed: false, pages: () => shown as Page[] });
});

test("an answer reaches its caller once, from the page that was asked", async () => {
  const first = bridge.call(" canvas_list_nodes ");
  const second = bridge.call("canvas_write_node", { kind: "text" }, { workspace: " 湖 " });
  const [one, two] = sent.map(({ request }) => request);
  expect(two).toMatchObject({ tool: "canvas_write_node", args: { kind: "text" }, workspace: "湖" });
  expect(one.requestId).not.toBe(two.requestId);

  // This page was never asked, so its answer is ignored and the request stays open for the next
  // line.
  reply({ requestId: two.requestId, ok: true, node_id: "other" }, page());
  // Without an ok field an answer counts as a success; only an explicit false is a failure.
  reply({ requestId: two.requestId, node_id: "n1" }, shown[0]);
  reply({ requestId: two.requestId, ok: false, error: "迟到" }, shown[0]);
  expect(await second).toMatchObject({ ok: true, node_id: "n1", error: "" });
  bridge.rejectAll();
  expect(await first).toEqual({ ok: false, error: "画布连接已关闭" });
  expect(bridge.pendingCount()).toBe(0);
});

test("what a run has made is told before its caller goes on, and what it only read or changed is not", async () => {
  const made: object[] = [];
  bridge.onMade((node) => made.push(node));
  const runs = ["canvas_get_node", "canvas_write_node", "canvas_patch_node"].map((tool) => [tool, "run-1"]);
  // Of the four calls only the second both makes a node and belongs to a run, which is why "n2"
  // alone is told.
  for (const [tool, runId] of [...runs, ["canvas_write_node", undefined]]) {
    const answer = bridge.call(tool!, {}, { runId, workspace: "湖" });
    const { requestId } = sent.at(-1)!.request;
    reply({ requestId, node_id: `n${sent.length}` }, shown[0]);
    await answer;
  }
  expect(made).toEqual([{ runId: "run-1", nodeId: "n2", workspace: "湖" }]);
});

test("what cannot be asked is refused, and what is not answered ends", async () => {
  const refusal = async (answer: Promise<{ error: string }>) => (await answer).error;
  expect(await refusal(bridge.call("canvas_drop_all"))).toBe("未知画布操作 canvas_drop_all");
  const late = bridge.call("canvas_get_node", {}, { timeoutMs: 12_000 });
  // Moves the clock as well as the timers: the page had 80% of the time to begin, 9600 ms, so its
  // deadline is now 2400 ms past.
  vi.advanceTimersByTime(12_000);
  expect(await refusal(late)).toBe("画布响应超时（12000ms）");
  // By now the page must not begin with it any more.
  expect(sent[0].request.deadline).toBeLessThan(Date.now());
  shown = [{ gone: true }];
  expect(await refusal(bridge.call("canvas_get_node"))).toBe("画布窗口不可用");
  // The one request is the late one; the unknown operation and the missing window were refused
  // before sending.
  expect(sent).toHaveLength(1);
});

test.each([
  [
    { workspaceId: "  ", durable: true, mutationKey: "k" },
    { durable: true, mutationKey: "k" },
  ],
  [{}, {}],
  [{ workspaceId: " p1 " }, { workspaceId: "p1", durable: false }],
  [
    { workspaceId: "p1", durable: true, mutationKey: "k", mutationFingerprint: "f" },
    { workspaceId: "p1", durable: true, mutationKey: "k", mutationFingerprint: "f" },
  ],
])("a request with %j carries %j", (options, marks) => {
  // Nothing answers this call, so it is not awaited; the request is sent before call returns.
  void bridge.call("canvas_write_node", {}, options);
  const { requestId, tool, args, deadline, ...rest } = sent[0].request;
  // toEqual overlooks undefined fields, so the first case passes although its mutationFingerprint
  // is present without a value.
  expect(rest).toEqual(marks);
});
