// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { press } from "../../../tests/support/page";
import { list, openPane, settled, toast } from "../pane.fixture";
import { CANVAS_META } from "../run/ending";

/**
 * The node's id serves as the entry's id too. With an empty one, as in "canvas_graph_op", the call
 * counts only through the ids in its `data`.
 */
const tool = (name: string, node_id: string, status = "done") =>
  ({ kind: "tool", id: node_id, tool: name, title: name, status, node_id }) as any;
/**
 * This `meta` has the line worked out from the history; any other is shown as it stands, less its
 * trailing points.
 */
const reply = (change = {}) => ({
  role: "assistant" as const,
  content: "好了",
  meta: CANVAS_META,
  ...change,
});

test("the newest reply tells what its own run did to the canvas", async () => {
  const { replica } = await openPane();
  const write = (id: string) => tool("canvas_write_node", id);
  const update = (id: string) => tool("canvas_update_node", id);
  // In the deletion case "a" and "draft" were added, "b" updated, and "draft", "b" and "c"
  // deleted. "draft" cancels out, which leaves one added and two deleted, and "b" no longer counts
  // as updated. In the last case "a" and "table" were named by the earlier reply, so making them
  // again is an update and only "b" is new.
  const cases: [any[], string][] = [
    [[write("a"), update("a"), update("b"), reply()], "已添加 1 个画布节点 · 已更新 1 个画布节点"],
    [[write("a"), reply(), { role: "user", content: "再来" }, reply({ model: "模型" })], "已回复 · 模型"],
    [[tool("canvas_write_node", "a", "failed"), reply()], "已回复"],
    [[reply({ model: "模型", record: "「画一张」没有成功" })], "已回复 · 模型 · 「画一张」没有成功"],
    [
      [{ ...tool("generate_image", "a"), data: { node_ids: ["a", "b"] } }, tool("image_info", "a"), reply()],
      "已添加 2 个画布节点",
    ],
    [
      [
        write("a"),
        write("draft"),
        update("b"),
        { ...tool("canvas_graph_op", ""), data: { deletedIds: ["draft", "b", "c"] } },
        reply(),
      ],
      "已添加 1 个画布节点 · 已删除 2 个画布节点",
    ],
    [[reply({ meta: "定时任务 · 耗时 3s · 工具积分 1,2.5" })], "定时任务 · 耗时 3s"],
    [[tool("submit_video_node", "film"), reply()], "已更新 1 个画布节点"],
    [
      [{ ...tool("video_stitch_clips", "film"), countsAs: "new", data: { reused: true } }, reply()],
      "已更新 1 个画布节点",
    ],
    [
      [
        { ...tool("canvas_graph_op", "a"), data: { createdIds: ["a", "b"] } },
        tool("submit_video_node", "a"),
        reply(),
      ],
      "已添加 2 个画布节点",
    ],
    [[write("a"), reply({ failed: true })], "已添加 1 个画布节点"],
    [[write("a"), reply({ nodes: [{ id: "photo", from: "file-1" }, { id: "a" }] })], "已添加 2 个画布节点"],
    [
      [
        reply({ nodes: [{ id: "photo", from: "file-1" }] }),
        { role: "user", content: "再来" },
        reply({ nodes: [{ id: "photo", from: "file-1" }] }),
      ],
      "已回复",
    ],
    [
      [
        reply({ nodes: [{ id: "a" }, { id: "table" }] }),
        { role: "user", content: "重画" },
        { ...tool("generate_image", "a"), data: { node_ids: ["a", "b"] } },
        tool("canvas_write_table", "table"),
        reply({ nodes: [{ id: "a" }, { id: "b" }, { id: "table" }] }),
      ],
      "已添加 1 个画布节点 · 已更新 2 个画布节点",
    ],
  ];
  // All histories go under one project, so each draw replaces the one before. Comparing the whole
  // array also shows that an older reply in the same history gets no line.
  for (const [history, line] of cases) {
    replica.state.chatSessions["甲"] = history;
    replica.renderChatSession!("甲");
    expect([...list().querySelectorAll(".chat-result")].map((element) => element.textContent)).toEqual([
      line,
    ]);
  }
  // Nothing was done and the run failed, so the label is blanked; with no model or record beside
  // it there is no line at all.
  replica.state.chatSessions["甲"] = [reply({ failed: true })];
  replica.renderChatSession!("甲");
  expect(list().querySelector(".chat-result")).toBeNull();
});

test("hostile texts are text, and a sent picture is still there when only its address was stored", async () => {
  const { replica } = await openPane();
  const hostile = "<img src=x onerror=alert(1)>";
  // Mention and attachment share an id, so the mention's address wins over the inline data.
  replica.restoreChatSession!("甲", [
    {
      role: "user",
      content: hostile,
      mentions: [{ id: "a", kind: "image", title: hostile, src: "kelvo-media://media/a.png" }],
      attachments: [{ id: "a", kind: "image", title: hostile, src: "data:image/png;base64,AA" }],
    },
  ]);
  replica.renderChatSession!("甲");
  // The child selector passes over the spans inside the attachment chips.
  expect(list().querySelector(".chat-user > span")!.textContent).toBe(hostile);
  const pictures = [...list().querySelectorAll("img")].map((image) => image.getAttribute("src"));
  // Exactly one picture: the title, hostile as well, has made none.
  expect(pictures).toEqual([expect.stringContaining("a.png")]);
});

test("a redraw leaves finished messages and their reader alone", async () => {
  const { replica, page } = await openPane();
  const target = list();
  // Sizes are set by hand, as no layout happens here. At a scrollTop of 100 the end is 1000 - 100
  // - 300 = 600 away, well over the 140 that still count as being at the end.
  Object.defineProperties(target, { scrollHeight: { value: 1000 }, clientHeight: { value: 300 } });
  replica.state.chatSessions["甲"] = [{ role: "user", content: "一" }, reply()];
  replica.renderChatSession!("甲");
  const drawn = [...target.querySelectorAll(".chat-user, .chat-assistant")];
  target.scrollTop = 100;
  replica.state.chatSessions["甲"].push({ role: "user", content: "二" });
  replica.renderChatSession!("甲");
  // This project isn't shown, so the call must neither redraw nor scroll.
  replica.renderChatSession!("乙");
  expect(target.scrollTop).toBe(100);
  expect([...target.querySelectorAll(".chat-user, .chat-assistant")].slice(0, 2)).toEqual(drawn);
  page.setProject("乙");
  page.setProject("甲");
  // Coming back counts as opening, which goes to the end in an animation frame, hence the polling.
  await expect.poll(() => target.scrollTop).toBe(1000);
});

test("a reply is copied as it is read, or its refusal is told", async () => {
  const { replica } = await openPane();
  replica.state.chatSessions["甲"] = [reply({ content: "**好了**" })];
  replica.renderChatSession!("甲");
  // Takes the place of the desktop clipboard and reports success.
  const write = vi.fn(async (_: any) => ({ ok: true }));
  Object.assign(window.kelvoDesktop!, { clipboard: { write } });
  press("[data-chat-copy]");
  await settled();
  // The asterisks are gone because the text comes from the rendered body, not from `content`.
  expect([write.mock.calls[0][0], toast()]).toEqual([{ text: "好了" }, "已复制这条回复"]);
});
