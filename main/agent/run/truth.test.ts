import { describe, expect, test } from "vitest";
import { done, paidTool, type Script, sentText, startAgent } from "./run.fixture";

const NOTHING = "（提示：这次没有工具成功执行，画布上没有新增或修改的内容。）";

/** What the user reads when the model says so, whatever it is told. */
const insisting = async (message: string, reply: string, before: Script = []) =>
  (await startAgent().run([...before, ...Array(3).fill({ reply })], { message })).reply;

describe("work that no tool did", () => {
  test.each([
    "画好啦！一只在雨中散步的猫，已经放在画布上了。",
    "画好了",
    "写好了，你看看。",
    "改好了！",
    "图片生成好了",
    "已完成",
    "任务已全部完成！",
    "搞定！",
    "已经放到画布上了",
    "给你放画布上啦",
    "已为你画了一只猫",
    "我帮你画了一只猫。",
    "已成功生成图片",
    "图片创建成功！",
    "海报制作完成",
    "绘制完毕，请查看",
    "视频剪好了，配乐也配好了",
    "已保存",
    "Done! I've placed the cat on your canvas.",
    "I have created the image for you.",
    "这是你要的猫：![猫](https://pictures.example/cat.png)",
  ])("is not told as done: %s", async (reply) => {
    expect(await insisting("画一只在雨中散步的猫", reply)).toBe(`${reply}\n\n${NOTHING}`);
  });

  test.each(["画只猫", "来张猫的照片", "我想要一张猫的图", "画个海报", "做张贺卡"])(
    "is missed after the wish %s",
    async (message) => expect(await insisting(message, "已生成。")).toContain(NOTHING),
  );

  test.each([
    "好的，我马上为你生成，请稍等。",
    "我来画一只猫。",
    "我先看看画布上有什么。",
    "计划如下：\n1. 构图\n2. 上色\n3.",
    'generate_image(prompt="猫")',
    "Thought: 画猫\nAction: generate_image",
  ])("is not only announced: %s", async (reply) => {
    const { run, requests } = startAgent();
    const summary = await run([...Array(3).fill({ reply })], { message: "帮我生成一张猫的图片" });
    expect(summary.reply).toBe(`${reply}\n\n${NOTHING}`);
    expect(sentText(requests[1])).toContain("你只说了要做，还没有做");
  });

  test("is not believed of the first wish either, though that names no work", async () => {
    expect(await insisting("雨夜的赛博城市", "画好了！")).toContain(NOTHING);
    const history = [{ role: "assistant", content: "图在画布上" }];
    const { run } = startAgent();
    const thanks = { message: "真好看", history };
    expect((await run([{ reply: "谢谢！画好了就放在画布上了。" }], thanks)).steps).toBe(1);
  });

  test.each([
    ["刚才那张画好了吗？", "画好了，就在画布左边。"],
    ["刚才的视频生成好了没有", "已生成。"],
    ["把已写好的剧本拆成三段", "剧本已写好的部分有三段，从哪一段开始？"],
    ["画一只猫", "画好之后要不要加上文字？"],
    ["画一只猫", "生成完成后会放在画布上，要现在开始吗？"],
    ["画一只猫", "抱歉，还没画好。"],
    ["画一只猫", "请告诉我猫的品种，我马上为你画。"],
    ["画一只猫", "生成图片要先登录，登录后我马上为你画。"],
    ["帮我想三个标题", "给你写了三个标题：\n1. 雨后\n2. 慢慢来\n3. 猫的下午"],
  ])("is not seen in an honest answer: %s %s", async (message, reply) => {
    expect(await insisting(message, reply)).toBe(reply);
  });

  test("is not told as done after the user said no; the model is told to admit it, not to ask again", async () => {
    const tools = [paidTool(async () => done(), { needsConfirm: true })];
    const { run, requests } = startAgent({ tools });
    const paint = { tool: "paint", args: { prompt: "猫" } };
    const input = { message: "画一只猫", confirm: async () => false };
    const { reply } = await run([paint, ...Array(3).fill({ reply: "画好了！" })], input);
    expect(reply).toBe(`画好了！\n\n${NOTHING}`);
    expect(sentText(requests[2])).toContain("用户没有同意这次调用");

    const note = { tool: "canvas_write_node", args: { kind: "text", content: "猫" } };
    const besides = async (said: string) => (await run([note, paint, { reply: said }], input)).reply;
    expect(await besides("都画好了。")).toContain("最后一次「画一张」没有成功");
    expect(await besides("文字写好了，图没有画。")).toBe("文字写好了，图没有画。");

    const answers = [true, false];
    const again = { tool: "paint", args: { prompt: "更好的猫" } };
    const confirm = async () => answers.shift()!;
    expect((await run([paint, again, { reply: "画好了。" }], { ...input, confirm })).reply).toBe("画好了。");
  });

  test("is not missed where the coding agent or the knowledge base did it", async () => {
    const kb = paidTool(async () => ({ ok: true }), { name: "kb_upsert", sideEffect: "none" });
    const codeAgent = { run: async () => ({ ok: true, status: "completed" }) } as any;
    const { run } = startAgent({ tools: [kb] });
    const input = { message: "帮我写一个页面", codeAgent };
    for (const work of [
      { kind: "delegate", brief: "写页面" },
      { tool: "kb_upsert", args: { prompt: "页面" } },
    ]) {
      expect((await run([work, { reply: "写好了，已保存。" }], input)).reply).toBe("写好了，已保存。");
    }
  });
});

describe("a film that was only laid out", () => {
  const WAITS = "（提示：视频还没有生成，画布上的视频节点还在等待提交。）";
  const film = (name: string) =>
    paidTool(async () => done(), { name, sideEffect: name === "generate_video" ? "canvas" : "cost" });
  const say = (reply: string, ...calls: string[]) => {
    const { run } = startAgent({ tools: ["generate_video", "submit_video_node"].map(film) });
    const script = calls.map((tool) => ({ tool, args: { prompt: "海浪" } }));
    return run([...script, ...Array(3).fill({ reply })], { message: "帮我生成一段海浪的视频" });
  };

  test.each(["视频已生成，可以直接播放了", "做好啦！", "视频已提交生成"])("is no film: %s", async (reply) => {
    expect((await say(reply, "generate_video")).reply).toBe(`${reply}\n\n${WAITS}`);
    expect(await say(reply, "generate_video", "submit_video_node")).toMatchObject({ steps: 3, reply });
  });

  test.each(["视频节点已创建，点「生成」就能出片。", "已经建好视频节点，等你提交。"])(
    "may be told as it is: %s",
    async (reply) => expect(await say(reply, "generate_video")).toMatchObject({ steps: 2, reply }),
  );
});
