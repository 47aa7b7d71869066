// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { frame, press } from "../../../tests/support/page";
import { list, openPane, settled, summary, toast } from "../pane.fixture";

const hint = () => document.querySelector("#chatQueueHint")!.textContent;
const chip = { id: "a", kind: "video", title: "片", src: "kelvo-media://media/a.mp4" } as any;

test("messages wait for their project's run and for its user, each with its own attachments", async () => {
  const { replica, page, runs } = await openPane();
  // Not awaited: this promise settles when the run ends, and the test itself ends that run further
  // down.
  void replica.sendChatMessage!("一");
  await settled();
  // The project is busy by now, so this send answers "queued" at once and can be awaited.
  await replica.sendChatMessage!("二", { mentions: [chip] });
  expect(toast()).toBe("已排队 1 条 · 等当前任务结束后自动发送");
  await replica.sendChatMessage!("三");
  expect(hint()).toContain("2 条消息排队中");

  // The hint shows the count of the open project. 乙 has nothing queued, so the text goes while the
  // messages of 甲 stay in their record.
  page.setProject("乙");
  expect(hint()).toBe("");
  // 甲 becomes idle while 乙 is open. Dispatching looks at the open project, finds nothing to send
  // there, and the count of runs stays at 1.
  await runs[0].end();
  await frame();
  expect(runs).toHaveLength(1);
  // Coming back is what lets the head of the queue go out: "二" becomes the second run, with the
  // chip it was written with.
  page.setProject("甲");
  await settled();
  expect(runs).toHaveLength(2);
  expect(runs[1].request.message).toBe("二");
  expect(replica.state.chatSessions["甲"].findLast((entry) => !entry.kind)).toMatchObject({
    content: "二",
    mentions: [{ id: "a" }],
  });
  // "二" left the queue when it was sent, so "三" is the one message withdrawn. With the queue
  // empty, the end of the second run starts nothing.
  press("[data-cancel-queue]");
  expect(toast()).toBe("已撤销 1 条排队消息");
  await runs[1].end();
  await frame();
  expect(runs).toHaveLength(2);
});

test("what waits when the page goes is kept for the next start", async () => {
  const keepUnsent = vi.fn();
  const { replica } = await openPane({ canvas: { keepUnsent } });
  void replica.sendChatMessage!("一");
  await settled();
  await replica.sendChatMessage!("二", { mentions: [chip] });
  await replica.sendChatMessage!("三");
  // "一" is in flight and no longer queued, so it is not handed over. The two waiting texts are
  // joined by a line break, and their mentions become one list, to which "三" adds nothing.
  window.dispatchEvent(new Event("pagehide"));
  expect(keepUnsent).toHaveBeenCalledWith("甲", { text: "二\n三", mentions: [chip] });
});

/** "二" waited for the end of "一" and is on its way now. */
async function secondRunFromQueue() {
  const pane = await openPane();
  void pane.replica.sendChatMessage!("一");
  await settled();
  await pane.replica.sendChatMessage!("二");
  await pane.runs[0].end();
  await frame();
  await settled();
  // At this point runs[1] is recorded and still open, so a caller can refuse it or end it.
  return pane;
}

test("a queued message that cannot start is handed back", async () => {
  const { page, runs } = await secondRunFromQueue();
  // This code counts as a refusal: the send takes its entries out of the conversation and answers
  // false, upon which the queue puts the text into the draft.
  await runs[1].refuse("workspace_denied", "工作区未授权：已移走");
  expect(page.setDraft).toHaveBeenCalledWith("二");
  await frame();
  // The message now lies in the composer and not in the queue, so the idle project has nothing to
  // send by itself.
  expect(runs).toHaveLength(2);
});

test("a queued message that cannot start while its user is elsewhere waits once", async () => {
  const { page, runs } = await secondRunFromQueue();
  // The switch comes before the refusal, so the draft belongs to another project and "二" has to go
  // back into the queue of 甲.
  page.setProject("乙");
  await runs[1].refuse("busy", "「甲」上一条指令还在执行，请稍候");
  page.setProject("甲");
  await settled();
  await runs[2].end();
  await frame();
  await settled();
  // Both the send and the queue have a way to put a refused message back. If both did so here,
  // ending runs[2] would start a fourth run with "二" once more.
  expect(runs.map(({ request }) => request.message)).toEqual(["一", "二", "二"]);
});

test("a stop that is not heeded can be pressed again; an old line stops nobody else", async () => {
  const { replica, page, cancelAgent, runs } = await openPane();
  void replica.sendChatMessage!("一");
  await settled();
  const button = document.querySelector<HTMLButtonElement>("#chatStopButton")!;
  // Just the two timeout functions are faked, which lets the test jump over the three seconds
  // after which the button comes back.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  press("#chatStopButton");
  // The second click falls on a disabled button, so the program is still asked once.
  button.click();
  expect(cancelAgent).toHaveBeenCalledTimes(1);
  expect([button.disabled, button.title]).toEqual([true, "正在停止…"]);
  vi.advanceTimersByTime(3000);
  expect([button.disabled, button.title]).toEqual([false, "再点一次停止"]);
  button.click();
  expect(cancelAgent).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
  await runs[0].end({ stopReason: "cancelled", reply: "已按你的要求停止。", resumable: true });
  expect([button.hidden, page.name]).toEqual([true, "甲"]);

  void replica.sendChatMessage!("二");
  await settled();
  // A button that carries the id of the finished run, while "二" is at work in the same project.
  // The count must stay at 2: the press goes by the run's id, not by whatever the project is doing
  // now.
  const line = `<button data-agent-cancel="${runs[0].request.runId}"></button>`;
  list().insertAdjacentHTML("beforeend", line);
  press(`[data-agent-cancel="${runs[0].request.runId}"]`);
  expect(cancelAgent).toHaveBeenCalledTimes(2);
});

test("a run stopped before it went out costs nothing", async () => {
  let ready = (_: any) => {};
  const { replica, runAgent } = await openPane();
  // The test holds the promise that the preparation waits for, which keeps the run filed as busy
  // but not yet sent when stop is pressed.
  Object.assign(replica, { prepareChatAttachments: () => new Promise((resolve) => (ready = resolve)) });
  const sent = replica.sendChatMessage!("一");
  await settled();
  press("#chatStopButton");
  // Preparation goes on from here, sees that the run was cancelled meanwhile, and rejects without
  // words, so the send answers false.
  ready([]);
  expect(await sent).toBe(false);
  expect(runAgent).not.toHaveBeenCalled();
});

test("a stopped run is resumed once from its entry, and again only when that did not start", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("一");
  await settled();
  const { runId } = runs[0].request;
  await runs[0].end({ stopReason: "max_steps", resumable: true, checkpointId: runId, steps: 16 });
  press("[data-chat-resume]");
  await settled();
  // The entry is marked as used before the resumed run is sent, so the button is gone while that
  // run is still open.
  expect(document.querySelector("[data-chat-resume]")).toBeNull();
  // Nobody has chosen the composer's model for it.
  expect(runs[1].request).toMatchObject({ resumeRunId: runId, workspace: "甲", model: "" });
  // A resumed run is named by its checkpoint alone; neither message nor history goes along.
  expect(runs[1].request.message).toBeUndefined();
  // The refusal gives the entry its old marks back, which is why the same button can be pressed
  // again below.
  await runs[1].refuse("no_checkpoint", "断点已过期（只保留最近 20 条 / 7 天），请重新发起这条指令");
  replica.openComposerPicker("model");
  // Now a model has been picked by hand, so the resumed run no longer keeps its own and the
  // request names the chosen one.
  press("[data-v3-model-index='kimi-k3.1-pro']");
  press("[data-chat-resume]");
  await settled();
  expect(runs[2].request.model).toBe("kimi-k3.1-pro");
  runs[2].tell({ type: "agent:delta", id: "m", text: "接着" });
  await runs[2].end({ reply: "做完了" });
  // Resuming adds no user message. The two replies belong to the first run and the last one; the
  // refused attempt has left nothing behind.
  expect(replica.state.chatSessions["甲"].filter((entry) => !entry.kind).map((entry) => entry.role)).toEqual([
    "user",
    "assistant",
    "assistant",
  ]);
});

test("a run whose page lost the program is looked up, never sent again", async () => {
  // The faked clock moves on by itself in steps of 500 ms, so code that waits on a timeout
  // continues without the test advancing it.
  vi.useFakeTimers({
    toFake: ["setTimeout", "clearTimeout"],
    shouldAdvanceTime: true,
    advanceTimeDelta: 500,
  });
  const runAgent = vi.fn().mockRejectedValue(new Error("与主程序的连接已断开，请重新打开应用"));
  // missedRuns reads this variable anew at each call: the lookup finds nothing until the test
  // fills in the ending below.
  let ending: any[] = [];
  const { replica } = await openPane({ mirabo: { runAgent, missedRuns: async () => ending } });
  const sent = replica.sendChatMessage!("一");
  await settled();
  // The id is made inside the send, so it has to be taken from the request that was recorded.
  ending = [summary({ runId: runAgent.mock.calls[0][0].runId, reply: "其实做完了" })];
  expect(await sent).toBe(true);
  vi.useRealTimers();
  expect(list().textContent).toContain("其实做完了");
  expect(runAgent).toHaveBeenCalledTimes(1);
});

test("queued messages that cannot start come back in their order", async () => {
  const { replica, page, runs } = await secondRunFromQueue();
  const input = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
  // Handing back reads the text of the input to place the next message, so the mock has to write
  // the draft there as the page would.
  page.setDraft.mockImplementation((text: string) => void (input.value = text));
  await replica.sendChatMessage!("三");
  input.value = "四";
  // "二" comes back first and makes the draft "二\n四". Then "三" is sent and refused, and goes behind
  // "二" but before "四", which the user wrote meanwhile.
  for (const index of [1, 2]) {
    await vi.waitFor(() => expect(runs).toHaveLength(index + 1));
    await runs[index].refuse("workspace_denied", "工作区未授权：已移走");
  }
  expect(input.value).toBe("二\n三\n四");
});

test("what is said next may be about a photo that came without words", async () => {
  const { replica, runs } = await openPane();
  const photo = { id: "file-a1", kind: "image", title: "猫", src: "data:image/png;base64,AA==" };
  // The text is empty, yet the entry stays in the history of the next run because it has
  // attachments.
  void replica.sendChatMessage!("", { mentions: [photo as any] });
  await settled();
  await runs[0].end({ reply: "想怎么改？" });
  void replica.sendChatMessage!("天空换成星空");
  await settled();
  // The history is built before the new message is added, so it ends with the reply; "天空换成星空"
  // travels as the message itself.
  expect(runs[1].request.history).toMatchObject([
    { attachments: [{ id: "file-a1" }] },
    { content: "想怎么改？" },
  ]);
});
