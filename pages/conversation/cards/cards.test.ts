// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { SubtaskEntry, ToolEntry } from "../records";
import { firstLine } from "./brief";
import { subtaskCardElement } from "./subtask-card";
import { toolCardElement } from "./tool-card";

const tool = (fields: Partial<ToolEntry>): ToolEntry => ({
  kind: "tool",
  id: "call-1-1",
  tool: "generate_image",
  title: "生成图片",
  status: "done",
  ...fields,
});
const text = (card: Element, selector: string) => card.querySelector(selector)?.textContent;
/**
 * One array per section, label first and then the text of its block.
 */
const sections = (card: Element) =>
  [...card.querySelectorAll(".chat-tool-section")].map((one) =>
    [...one.children].map((part) => part.textContent),
  );
/**
 * The card builds its details in the toggle listener, so the event is sent by hand. A second
 * toggle does no harm, since the card builds them once.
 */
function open(card: HTMLDetailsElement) {
  card.open = true;
  card.dispatchEvent(new Event("toggle"));
}

// A note replaces the state only while the tool runs. Times round to seconds with a floor of one:
// 400 ms gives "1s", 1500 ms gives "2s", and 0 leaves the time out. A rejection is known by how
// the error begins, so extra words after it change nothing.
test.each([
  [{ status: "running", note: "正在提交" }, "正在提交", undefined],
  [{ status: "waiting", note: "正在提交", elapsedMs: 400 }, "等待确认", "1s"],
  [{ status: "failed", elapsedMs: 1500 }, "失败", "2s"],
  [{ status: "failed", error: "user_rejected" }, "未确认", undefined],
  [{ status: "failed", error: "user_rejected：连续 2 次" }, "未确认", undefined],
  [{ status: undefined, elapsedMs: 0 }, "完成", undefined],
] as const)("a tool card's head with %j", (fields, state, time) => {
  const card = toolCardElement(tool(fields as Partial<ToolEntry>));
  expect([text(card, ".chat-tool-state"), text(card, ".chat-tool-time")]).toEqual([state, time]);
});

test("details are made when the card is opened, without what the result says of prices", () => {
  const item = tool({
    args: { prompt: "<img src=x onerror=alert(1)>" },
    data: { url: "u", credits: 3, budget: 5, list: [{ credits: 1, budget: "少" }] },
    node_id: "node-1",
  });
  const card = toolCardElement(item);
  expect(sections(card)).toEqual([]);
  open(card);
  const shown = sections(card);
  expect(shown.map(([label]) => label)).toEqual(["参数", "结果"]);
  // The filter runs at every depth, so credits inside the list go too. A budget is dropped only
  // when it is a number: 5 goes, "少" stays.
  expect(JSON.parse(shown[1][1]!)).toEqual({ url: "u", list: [{ budget: "少" }] });
  expect(card.querySelector("img")).toBe(null);
  // The node line is in the card from the start; details are put before it, so it stays last.
  expect(card.querySelector(".chat-tool-body")!.lastElementChild!.textContent).toBe("已落到画布：node-1");
  // Drawn again, it is as the user left it.
  expect(toolCardElement(item).open).toBe(true);

  // An error takes the place of the data, and empty args make no section.
  const failed = toolCardElement(tool({ userOpened: true, args: {}, error: "超时", data: { a: 1 } }));
  expect(sections(failed)).toEqual([["错误", "超时"]]);
  // Quoted as JSON, 9000 characters become 9002. The preview keeps 1900 of them plus the note,
  // which stays below the 2000 at which the section would cut the note off.
  const [[, long]] = sections(toolCardElement(tool({ userOpened: true, data: "长".repeat(9000) })));
  expect(long!.length).toBeLessThanOrEqual(2000);
  expect(long).toContain("（共 9002 字");
});

test("a coding task shows its steps and files; one that a restart ended is closed", () => {
  const task: SubtaskEntry = {
    kind: "subtask",
    taskId: "t",
    agent: "",
    status: "running",
    brief: "写页面",
    steps: [{ tool: "", text: "读文件", ok: false }],
    result: { filesChanged: [{ rel: "a.html", created: true }, { rel: "b.css" }] },
  };
  const card = subtaskCardElement(task) as HTMLDetailsElement;
  expect(text(card, "summary")).toBe("Code Agent · code-agent执行中1 步");
  expect(card.open).toBe(true);
  // The steps are a list of their own and not a labelled section, so they are absent here.
  expect(sections(card)).toEqual([
    ["任务说明", "写页面"],
    ["改动文件", "· a.html（新建）\n· b.css"],
  ]);
  expect(text(card, "li.is-failed")).toBe("step 读文件");
  // The copy is a new object, so no remembered choice applies and the status alone decides that it
  // is closed.
  const restored = subtaskCardElement({ ...task, status: "interrupted" }) as HTMLDetailsElement;
  expect([restored.open, text(restored, ".chat-tool-state")]).toEqual([false, "已中断"]);
});

// "目标" is short enough to be skipped as a bare heading; the second heading has 13 characters, one
// over the limit, and is kept. Without any usable line the result is empty.
test.each([
  ["## 目标\n\n做一个网页", "做一个网页"],
  ["## 把分镜表做成可以打印的网页", "把分镜表做成可以打印的网页"],
  ["# 目标\n##", ""],
])("the first line of %j", (brief, line) => {
  expect(firstLine(brief)).toBe(line);
});
