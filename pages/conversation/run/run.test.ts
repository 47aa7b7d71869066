// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { frame, press } from "../../../tests/support/page";
import { list, openPane, settled, toast } from "../pane.fixture";

test("a message becomes one run, whose news and reply become the conversation", async () => {
  const { replica, page, runs, runAgent } = await openPane();
  const sent = replica.sendChatMessage!("画一只猫");
  // Sent in the same tick as the first. That one files its run before it waits for anything, so
  // this one finds the project busy.
  const again = replica.sendChatMessage!("画一只猫");
  expect(await again).toBe("queued");
  // Withdrawn, or the copy would go out as a second run when the first one ends.
  replica.cancelQueuedChat!();
  await settled();
  expect(runAgent).toHaveBeenCalledTimes(1);
  // Saved already: the program may not see the end of the run.
  expect(page.flushSaveFor).toHaveBeenCalledWith("甲", "chat");
  // Forgets the save made at the start, so the same expectation further down proves another save
  // at the end.
  page.flushSaveFor.mockClear();
  const [run] = runs;
  // The history is taken before the message joins the conversation, so a first message travels
  // with an empty one.
  expect(run.request).toMatchObject({ message: "画一只猫", workspace: "甲", stream: true, history: [] });

  const call = { id: "call-1-1", tool: "image_ai_tool", title: "去背景", step: 1 };
  run.tell({ type: "agent:tool_call", ...call, args: { title: "猫" }, thought: "先写提示词" });
  // One result that counts as new is what the line "已添加 1 个画布节点" reports below.
  const made = { node_id: "n1", countsAs: "new", credits: 0 };
  run.tell({ type: "agent:tool_result", ...call, ok: true, error: "", ...made });
  run.tell({ type: "agent:delta", id: "m", text: "猫已" });
  await frame();
  expect(list().querySelector(".is-streaming")!.textContent).toBe("猫已");
  await run.end({ reply: "猫已在画布上" });
  expect(await sent).toBe(true);
  expect(list().querySelector(".is-streaming")).toBeNull();
  expect(list().querySelector(".chat-assistant")!.textContent).toContain("猫已在画布上");
  expect(list().querySelector(".chat-result")!.textContent).toContain("已添加 1 个画布节点");
  expect(page.flushSaveFor).toHaveBeenCalledWith("甲", "chat");
  // Tool entries have a kind and spoken ones a role. What the pane showed as thinking or streaming
  // is not part of the export.
  expect(replica.exportChatHistory!("甲").map((entry: any) => entry.kind ?? entry.role)).toEqual([
    "user",
    "tool",
    "assistant",
  ]);
});

test("runs of two projects go on side by side, and the one out of sight is there on return", async () => {
  const { replica, page, runs, cancelAgent } = await openPane();
  void replica.sendChatMessage!("甲的");
  await settled();
  page.setProject("乙");
  void replica.sendChatMessage!("乙的");
  await settled();
  const [first, second] = runs;
  // News for 甲 while 乙 is in the pane: it must be kept without being painted into the wrong
  // conversation.
  first.tell({ type: "agent:delta", id: "m", text: "写到一半" });
  await frame();
  expect(list().textContent).not.toContain("写到一半");
  // The button has the focus when it is pressed, and the focus must move on to the input.
  document.querySelector<HTMLElement>("#chatStopButton")!.focus();
  press("#chatStopButton");
  expect(document.activeElement!.id).toBe("chatInput");
  // Two runs are live, and stop reaches the one of the open project.
  expect(cancelAgent.mock.calls).toEqual([[{ runId: second.request.runId }]]);

  page.setProject("甲");
  // No further piece has arrived since, so the switch itself must paint the text gathered so far.
  expect(list().querySelector(".is-streaming")!.textContent).toBe("写到一半");
  // The stop asked for in 乙 must not leave the shared button disabled for 甲.
  expect(document.querySelector<HTMLButtonElement>("#chatStopButton")!.disabled).toBe(false);
  page.setProject("乙");
  await first.end({ reply: "甲写完了" });
  expect(list().textContent).not.toContain("甲写完了");
  page.setProject("甲");
  expect(list().textContent).toContain("甲写完了");
  // Asking 乙 to stop does not end its run, and neither does the end of 甲, so the project is busy
  // until its own run reports back.
  expect(replica.isChatBusy!("乙")).toBe(true);
});

test("a message speaks of what was selected when it was written, also one that has to wait, and only once", async () => {
  // The selection is read from this variable at the time of each send, so assigning to it plays
  // the user selecting something else.
  let pressed = ["dog"];
  const { replica, runs } = await openPane({ canvas: { selection: () => ({ pressed, newest: "bird" }) } });
  void replica.sendChatMessage!("把这张改成黑白");
  pressed = ["cat"];
  void replica.sendChatMessage!("这张也改");
  void replica.sendChatMessage!("把它放大");
  await settled();
  // Changed after the writing was done: a queued message that read the selection when it goes out
  // would wrongly speak of the bird.
  pressed = ["bird"];
  for (const count of [1, 2]) {
    await runs[count - 1].end();
    await vi.waitFor(() => expect(runs).toHaveLength(count + 1));
  }
  // The second and third messages noted the very same array. By the time the third goes out, the
  // second stands in the history with it, so the selection is not told again.
  expect(runs.map(({ request }) => request.pressed)).toEqual([["dog"], ["cat"], undefined]);
  const told = runs[2].request.history!.filter(({ role }) => role === "user");
  expect(told).toMatchObject([{ pressed: ["dog"], newest: "bird" }, { pressed: ["cat"] }]);
});

test("a run is told of another canvas by the name that it has now", async () => {
  // Stands for a canvas that was renamed from 海报 to 月饼 after the run had worked on it.
  const resolveProjectName = (name: string) => (name === "海报" ? "月饼" : name);
  const { replica, runs } = await openPane({ canvas: { resolveProjectName } });
  void replica.sendChatMessage!("在新画布上画一张海报");
  await settled();
  // The reply is stored with the name that the run knew. The next send brings it up to date before
  // it builds the history.
  await runs[0].end({ reply: "画好了", nodes: [{ id: "n1" }], workspace: "海报" });
  void replica.sendChatMessage!("再亮一点");
  await settled();
  expect(runs[1].request.history!.at(-1)).toMatchObject({ content: "画好了", workspace: "月饼" });
});

test("a run is told of the whole conversation; of old pictures it gets the address, not the copy", async () => {
  const { replica, runs } = await openPane();
  const sent = {
    id: "file-a",
    kind: "image",
    src: "data:image/png;base64,AA",
    original: "kelvo-media://media/a.png",
  };
  // Makes a fresh entry at each call. The entries that keep their copies are told apart by
  // identity, so one object used twice would spoil the check.
  const photo = () => ({ role: "user" as const, content: "我的杯子", attachments: [{ ...sent }] });
  const talk = Array.from({ length: 15 }, () => ({ role: "assistant" as const, content: "59 元。" }));
  // Two photos and 15 replies make 17 entries. Copies go with the latest 16, so the first photo
  // falls back to its address and the second still has its inline copy.
  replica.state.chatSessions["甲"] = [photo(), photo(), ...talk] as any;
  void replica.sendChatMessage!("那先做第一张");
  await settled();
  const history = runs[0].request.history!;
  expect(history).toHaveLength(17);
  expect(history.slice(0, 2).map(({ attachments }) => attachments![0]!.src)).toEqual([
    sent.original,
    sent.src,
  ]);
});

test("a call that the user stopped has not failed", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("一");
  await settled();
  const call = { id: "call-1-1", tool: "video_probe", title: "探测", step: 1 };
  runs[0].tell({ type: "agent:tool_call", ...call, args: {} });
  // Stop is pressed between the call and its result, so the failed result that follows is shown as
  // interrupted.
  press("#chatStopButton");
  runs[0].tell({ type: "agent:tool_result", ...call, ok: false, error: "已停止" });
  expect(list().querySelector(".chat-tool-state")!.textContent).toBe("已中断");
});

test("what cannot start leaves the message with the user", async () => {
  const { replica, runs } = await openPane();
  // The mention lies in the composer and is taken out when the message is ready to go, so a
  // refusal has to bring it back.
  replica.addChatMention({ id: "a", kind: "text", title: "说明", text: "字" }, "chat");
  const sent = replica.sendChatMessage!("继续");
  await settled();
  await runs[0].refuse("busy", "「甲」上一条指令还在执行，请稍候");
  expect(await sent).toBe(false);
  expect(toast()).toBe("「甲」上一条指令还在执行，请稍候");
  // The user's message and the entry opened for the live run are both gone again.
  expect(replica.state.chatSessions["甲"]).toEqual([]);
  expect(replica.state.chatMentions.map(({ id }) => id)).toEqual(["a"]);
  expect(replica.isChatBusy!("甲")).toBe(false);

  // Here the send fails at the login check, before the program is asked for a run.
  const signedOut = await openPane({ signedOut: true });
  expect(await signedOut.replica.sendChatMessage!("你好")).toBe(false);
  expect(signedOut.runAgent).not.toHaveBeenCalled();
});

test("a streamed reply rests between its paints, and its last piece is painted", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("一");
  await settled();
  const shown = () => document.querySelector(".is-streaming")?.textContent;
  // The clock and the animation frames are faked together with the timeouts, so the spacing of the
  // paints follows the test's own steps.
  vi.useFakeTimers({ toFake: ["setTimeout", "performance", "requestAnimationFrame"] });
  onTestFinished(() => void vi.useRealTimers());
  const seen = new Set();
  // 60 pieces at 10 ms make 600 ms. At most 11 different texts may be seen in that time, so paints
  // cannot follow the pace of the pieces.
  for (let piece = 1; piece <= 60; piece += 1) {
    runs[0].tell({ type: "agent:delta", id: "m", text: `第 ${piece} 段` });
    vi.advanceTimersByTime(10);
    seen.add(shown());
  }
  expect(seen.size).toBeLessThanOrEqual(11);
  // No piece comes any more, yet the one that arrived during the rest must still be shown.
  vi.advanceTimersByTime(100);
  expect(shown()).toBe("第 60 段");
});

test("the next run is told what was given, agreed and made, also after a restart", async () => {
  const { replica, runs } = await openPane();
  const photo = { id: "file-a", kind: "image", title: "猫.png", src: "https://a.example/cat.png" };
  replica.addChatMention(photo, "chat");
  void replica.sendChatMessage!("裁一下");
  await settled();
  const ask = { header: "", options: [], multiple: false, allowCustom: true, skillId: "", step: 1 };
  // The same question twice: the first gets no answer and a later question follows it, so it is
  // missing from the history expected below; the second is kept with its answer.
  for (const [id, answer] of [
    ["q-1", null],
    ["q-2", "竖屏"],
  ]) {
    runs[0].tell({ type: "agent:question", id, question: "横屏还是竖屏？", ...ask });
    runs[0].tell({ type: "agent:question_answered", id, answer });
  }
  const nodes = [{ id: "n1", from: "file-a" }, { id: "n2" }];
  await runs[0].end({ reply: "裁好了", nodes, skillId: "crop" });
  // The round trip through JSON leaves what a saved conversation would hold.
  const saved = JSON.parse(JSON.stringify(replica.exportChatHistory!("甲")));
  // As they are when the picture was sent as a copy, which is not saved.
  delete saved[0].attachments[0].src;
  // Emptied and filled from the saved copy, which plays the restart.
  replica.state.chatSessions["甲"] = [];
  replica.restoreChatSession!("甲", saved);
  void replica.sendChatMessage!("再裁");
  await settled();
  // The address of the picture is back although the attachment lost it: it comes from the mention
  // with the same id.
  expect(runs[1].request.history).toMatchObject([
    { role: "user", content: "裁一下", attachments: [photo] },
    { kind: "question", content: "横屏还是竖屏？", answer: "竖屏" },
    { role: "assistant", content: "裁好了", nodes, skillId: "crop" },
  ]);

  runs[1].tell({ type: "agent:question", id: "q-3", question: "裁成几比几？", ...ask });
  // Nobody answered, but no question or user message came after it. So it stays in the history
  // with an empty answer, and the agent can relate "二比一" to it.
  runs[1].tell({ type: "agent:question_timeout", id: "q-3", timeoutMs: 1 });
  await runs[1].end({ reply: "等你的回答超时了。" });
  void replica.sendChatMessage!("二比一");
  await settled();
  expect(runs[2].request.history!.slice(-2)).toMatchObject([
    { kind: "question", content: "裁成几比几？", answer: "" },
    { role: "assistant", content: "等你的回答超时了。" },
  ]);
});
