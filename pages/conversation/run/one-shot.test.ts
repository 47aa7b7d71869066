// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { list, openPane, settled, toast } from "../pane.fixture";
import { inferCanvasActions, parseCanvasChatResponse } from "./one-shot-reply";

const action = { type: "image", title: "猫", prompt: "雨中的猫" };
/**
 * The braces within the reply's string check that the search for objects does not mistake them for
 * structure.
 */
const envelope = JSON.stringify({ reply: "用 {花括号} 也行", canvas_actions: [action] });

// The same envelope is wrapped in different ways and must come out unchanged. The last case leaves
// a comma before the closing bracket, which strict JSON would reject.
test.each([
  ["bare", envelope],
  ["fenced", `好的：\n\`\`\`json\n${envelope}\n\`\`\``],
  ["after a broken block", `\`\`\`\n{坏的\n\`\`\` ${envelope} 完`.replace("{坏的", "坏的")],
  ["after prose", `结果如下 ${envelope} 以上。`],
  ["after other data", `参数 {"尺寸": 1} ${envelope}`],
  ["with usual slips", envelope.replace("也行", "也\n行").replace("}]}", "},]}").replace("也\n行", "也行")],
])("a reply's envelope is found: %s", (_, raw) => {
  expect(parseCanvasChatResponse(raw, "")).toEqual({ reply: "用 {花括号} 也行", actions: [action] });
});

test("what is no envelope is the reply itself", () => {
  // Each of these holds data that resembles an envelope: an array of replies, an object in prose,
  // a fenced setting and a piece of code. The user must see them whole.
  const quoted = [
    '[{"reply": "甲"}, {"reply": "乙"}]',
    '接口返回 {"message": "ok"}，说明成功了。',
    '配置：\n```json\n{"message": "你好"}\n```\n放进设置即可。',
    "这样自动回复：\n```js\nserve((call) => call.json({ reply: '收到' }));\n```\n保存后重启。",
  ];
  for (const raw of ["[1, 2]", "42", "先 {这样} 再那样", '{"a": 1}', ...quoted]) {
    expect(parseCanvasChatResponse(raw, "")).toEqual({ reply: raw, actions: [] });
  }
  expect(parseCanvasChatResponse("  ", "").reply).toBe("模型没有返回正文");
});

// The expected order is that of the media list, not of the sentence: pictures, videos and music
// come out as audio, video, image.
test.each([
  ["生成一张猫的海报", ["image"]],
  ["不要再生成海报", []],
  ["怎么生成海报", []],
  ["海报", []],
  ["生成图片、视频和配乐", ["audio", "video", "image"]],
  ["来一份文案", ["text"]],
  ["做一份预算", ["table"]],
  ["生成视频和分镜表", ["video", "table"]],
  ["生成视频", ["video"]],
])("%s asks for %j", (text, types) => {
  const source = "| 镜 | 画面 |\n| --- | --- |\n| 1 | 猫 |";
  // The case for a text must have no table in its source, because without media a table would be
  // taken first and no text action would follow.
  const without = text.includes("文案") ? text : source;
  expect(inferCanvasActions(text, without).map(({ type }) => type)).toEqual(types);
});

test("a text that was ordered is what was written, not the order", () => {
  // The reply is passed on as the source of the inferred action, so the written copy becomes its
  // content while the order merely triggers it.
  const { actions } = parseCanvasChatResponse("春天来了，去喝一杯。", "帮我生成一段小红书文案");
  expect(actions).toEqual([{ type: "text", title: "AI 文本", content: "春天来了，去喝一杯。" }]);
});

test("without tools a message gets one reply, whose nodes land in the project that asked", async () => {
  // Keeps the promise's resolver, so the test decides when the reply arrives and can look at the
  // state in between.
  let answer = (_: object) => {};
  const chat = vi.fn((_: any) => new Promise((resolve) => (answer = resolve)));
  const addChatActions = vi.fn(async () => [{ id: "n", type: "image" }]);
  const { replica, page, runAgent } = await openPane({ mirabo: { chat }, canvas: { addChatActions } });
  replica.setAgentToolsMode!("off");
  // With the new message there are 46 entries. The last 40 without the message itself make the 39
  // expected below, while the history keeps all 46.
  const old = Array.from({ length: 45 }, (_, index) => ({ role: "user" as const, content: `${index}` }));
  replica.state.chatSessions["甲"] = old;
  const sent = replica.sendChatMessage!("生成一张海报");
  await settled();
  expect(document.querySelector<HTMLElement>("#chatStopButton")!.hidden).toBe(true);
  expect(list().textContent).toContain("正在通过 https://gateway.example/v1 生成…");
  expect(chat.mock.calls[0][0]).toMatchObject({ message: "生成一张海报" });
  expect(chat.mock.calls[0][0].messages).toHaveLength(39);
  expect(replica.exportChatHistory!("甲")).toHaveLength(46);
  // The first reply is still open, so a second message waits in the queue and is not sent at once.
  expect(await replica.sendChatMessage!("下一条")).toBe("queued");

  // The project changes before the answer comes. The nodes, the toast and the reply must still
  // belong to 甲, and the list of 乙 must stay empty.
  page.setProject("乙");
  answer({ content: envelope, model: "m", notice: "" });
  expect(await sent).toBe(true);
  expect(addChatActions).toHaveBeenCalledWith([action], expect.objectContaining({ projectName: "甲" }));
  expect(toast()).toBe("已在「甲」画布添加 1 个节点");
  expect(replica.state.chatSessions["甲"].at(-1)).toMatchObject({ role: "assistant", model: "m" });
  expect(list().textContent).toBe("");
  expect(runAgent).not.toHaveBeenCalled();

  page.setProject("甲");
  await settled();
  // Back in 甲, the queued message has gone out as the latest call.
  expect(chat.mock.lastCall![0]).toMatchObject({ message: "下一条" });
});

test("a failed reply is told and leaves the message with the user", async () => {
  // Rejects with a plain object, not an Error, and its message must still reach the conversation.
  const chat = vi.fn().mockRejectedValue({ message: "上游超时" });
  const { replica } = await openPane({ mirabo: { chat } });
  replica.setAgentToolsMode!("off");
  expect(await replica.sendChatMessage!("你好")).toBe(false);
  expect(list().querySelector(".is-failed")!.textContent).toContain("调用失败：上游超时");
  expect(replica.isChatBusy!()).toBe(false);
  // A failure must not lead to a second call by itself.
  expect(chat).toHaveBeenCalledTimes(1);
});
