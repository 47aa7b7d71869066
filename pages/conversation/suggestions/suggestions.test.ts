// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { press, type } from "../../../tests/support/page";
import { openPane, settled, toast } from "../pane.fixture";
import { nextSteps } from "./rules";

const area = () => document.querySelector<HTMLElement>("#chatSuggestion")!;
const bars = () => [...area().querySelectorAll("[data-suggestion]")].map((bar) => bar.textContent);
const said = (content: string) => ({ role: "user" as const, content });
const reply = (content: string) => ({ role: "assistant" as const, content });

// Each row holds a name, the history, the kinds of media on the canvas and the label of the first
// bar. In the first row the words match both 分镜 and 配色; the 分镜 topic stands earlier in the table
// and wins.
test.each<[string, any[], string[], string]>([
  ["the first topic wins", [said("做分镜"), reply("配色好了")], [], "细化分镜"],
  ["a tool's title counts", [said("再来"), { kind: "tool", title: "生成配音" }], [], "检查口播停顿"],
  ["no topic", [said("你好"), reply("在")], [], "拆分下一步"],
  ["a canvas with works", [], ["image", "video"], "梳理现有视频"],
  ["nothing yet", [], [], "梳理创作需求"],
])("next steps: %s", (_, history, kinds, label) => {
  expect(
    nextSteps(
      history,
      kinds.map((kind) => ({ kind })),
    )[0].label,
  ).toBe(label);
});

test("a failed run goes on once, with the model of the pressed bar", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("画一只猫");
  await settled();
  // No bars while the run is still busy.
  expect(bars()).toEqual([]);
  const broken = { ok: false, error: "断开", stopReason: "error", resumable: true, steps: 2 } as const;
  await runs[0].end({
    ...broken,
    checkpointId: "run-1",
    model: "gpt-6.2-sol",
    requestedModel: "gpt-6.2-sol",
  });
  expect(bars()).toEqual([
    "从断点继续刚才那一步（不重读画布）",
    "换 Kimi K3.1 Pro 继续（更稳、不空正文）",
    "只回答，先不要动画布",
  ]);
  press("[data-suggestion='1']");
  // Accepts the same bar again before the press has settled; the expectation below allows one
  // resumed run, not two.
  replica.acceptChatSuggestion!(1);
  await settled();
  expect(runs.slice(1).map(({ request }) => [request.resumeRunId, request.model])).toEqual([
    ["run-1", "kimi-k3.1-pro"],
  ]);
  // The other model failed too: the user's own is offered again.
  await runs[1].end({
    ...broken,
    checkpointId: "run-1",
    model: "kimi-k3.1-pro",
    requestedModel: "gpt-6.2-sol",
  });
  expect(bars()[1]).toBe("换回 GPT-6.2 Sol 继续");
  expect(document.querySelector("[data-chat-resume-model]")!.textContent).toBe("换回 GPT-6.2 Sol");
});

test("the bars give way to what is typed, and stay away once they are closed", async () => {
  // The video comes first here, yet the line counts images first, while the bars are chosen for
  // video before image. Each follows its own table, not the order of the assets.
  const assets = ["video", "image", "image"].map((kind) => ({ kind }));
  const { replica, page } = await openPane({ canvas: { projectAssets: () => assets } });
  page.setProject("甲");
  expect(document.querySelector("#chatMessages")!.textContent).toBe("画布素材 · 2 张图片 · 1 段视频");
  expect(bars()).toEqual(["梳理现有视频", "列剪辑顺序"]);
  const list = document.querySelector("#chatMessages")!;
  // The test page has no layout, so the sizes are set by hand: the end lies at 1000 - 300 = 700,
  // and 640 is 60 above it.
  Object.defineProperties(list, { scrollHeight: { value: 1000 }, clientHeight: { value: 300 } });
  list.scrollTop = 640;
  type("#chatInput", "猫");
  // Accepting without an index would mean the first bar, but the hidden area refuses it.
  expect([bars(), replica.acceptChatSuggestion!()]).toEqual([[], false]);
  // Whoever reads a little above the end keeps their line.
  expect(list.scrollTop).toBe(640);
  type("#chatInput", "");
  press("[data-suggestion='1']");
  expect(page.setDraft).toHaveBeenCalledWith("按开场、主体和结尾，为画布里的视频素材排一个剪辑顺序。");
  press("[data-suggestions-close]");
  expect([bars(), localStorage.getItem("kelvo-chat-suggestions-hidden")]).toEqual([[], "1"]);
  expect(toast()).toContain("已关闭推荐栏");
  // Opening the bars again brings them back at once, without a new message.
  replica.setChatSuggestionsDismissed!(false);
  expect(bars()).toHaveLength(2);
});
