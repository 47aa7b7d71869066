import { expect, test } from "vitest";
import { REVISE, updateOf } from "../../../common/film-sentences";
import { openStudio, type Studio } from "../../../tests/support/studio";

/** Which film a message means that comes after one. The reading is played: what is tried here is what follows from it. */

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
const WHICH = "改现有的片子，还是另做一部";
const OUTLINES = "Stage 2 大纲 5选1";
const PAUSED = { ...POXI, stepByStep: true };
const count = ({ canvas }: Studio) => canvas.nodes.length;
/** How often it was asked which film is meant. */
const asked = ({ readings }: Studio) =>
  readings.filter(({ system }) => system.startsWith("只判断消息指什么")).length;
/** What a word brought about: questions, short calls, further nodes. */
async function say(studio: Studio, message: string, more = {}, answers: string[] = []) {
  const [nodes, readings] = [count(studio), asked(studio)];
  const run = await studio.run({ ...POXI, message, ...more }, answers);
  return { ...run, made: count(studio) - nodes, readings: asked(studio) - readings };
}

/** The user stops the run as soon as its model is asked. */
function stopAtFirstStep(studio: Studio): AbortSignal {
  const stop = new AbortController();
  studio.prompter = () => {
    stop.abort();
    return { reply: "" };
  };
  return stop.signal;
}

test.each([
  ["继续", 0],
  ["「继续阶段 2：生成三类图片资产」", 0],
  ["确认", 1],
  ["可以，这版分镜我很喜欢，往下走", 1],
])("at a pause consent does what the button does: %s", async (message, readings) => {
  const [studio, pressed] = [openStudio(), openStudio()];
  const button = await pressed.resume(await pressed.run(PAUSED));
  await studio.run(PAUSED);
  studio.reading = { film: 1, wants: "go_on" };
  const typed = await say(studio, message, { stepByStep: true });
  expect(typed).toMatchObject({ nextStage: 6, headers: [], refusals: [], readings });
  expect(typed.toolCalls.map(({ tool }) => tool)).toEqual(button.toolCalls.map(({ tool }) => tool));
  expect(studio.readings.every(({ text }) => text.includes("下一步是「阶段 2：生成三类图片资产」"))).toBe(
    true,
  );
});

test.each([false, true])(
  "thanks and questions buy nothing and ask nothing, at a pause: %s",
  async (stepByStep) => {
    const studio = openStudio();
    await studio.run({ ...POXI, stepByStep });
    studio.reading = { film: 1, wants: "other" };
    const pause = { nextStage: stepByStep ? 4 : 0, waitsForWord: stepByStep };
    const nothing = { headers: [], made: 0, readings: 1, refusals: [], ...pause };
    for (const message of ["完美！", "这条一共几个镜头？"])
      expect(await say(studio, message, { stepByStep })).toMatchObject(nothing);
  },
);

test("what is wanted beside a paused film runs like any other message, and the film waits as if there were none", async () => {
  const studio = openStudio();
  await studio.run(PAUSED);
  studio.reading = { film: 1, wants: "beside" };
  const stop = new AbortController();
  const steps = [
    { tool: "generate_image", args: { prompt: "一只猫", title: "猫" } },
    { reply: "海报在画布上。" },
  ];
  studio.prompter = () => {
    if (steps.length === 0) stop.abort();
    return steps.shift() ?? { reply: "" };
  };
  const message = "顺便帮我画一张猫的海报";
  const drawn = await say(studio, message, { stepByStep: true });
  expect(drawn).toMatchObject({ made: 1, refusals: [], nextStage: 4, waitsForWord: true, record: "" });
  // Nor is it lost when that is stopped and gone on with.
  const stopped = await say(studio, message, { stepByStep: true, signal: stop.signal });
  expect(stopped).toMatchObject({ stopReason: "cancelled", nextStage: 0 });
  studio.prompter = () => ({ reply: "猫已经画好了。" });
  expect(await studio.resume(stopped)).toMatchObject({ nextStage: 4, refusals: [], headers: [] });
  studio.prompter = () => undefined;
  const { refusals, nextStage } = await say(studio, "继续", { stepByStep: true });
  expect({ refusals, nextStage }).toEqual({ refusals: [], nextStage: 6 });
});

test.each([true, false])(
  "继续 straight after a picture beside the films that was stopped draws the picture, a film waiting: %s",
  async (waits) => {
    const studio = openStudio();
    if (waits) await studio.run(PAUSED);
    const before = count(studio);
    studio.reading = { film: 1, wants: "beside" };
    const message = "先画一朵莲花看看";
    await say(studio, message, { stepByStep: true, signal: stopAtFirstStep(studio) });
    const steps = [
      { tool: "generate_image", args: { prompt: "一朵莲花", title: "莲花" } },
      { reply: "好了。" },
    ];
    studio.prompter = () => steps.shift();
    studio.reading = { film: 1, wants: "go_on" };
    const history = [{ role: "user", content: message }];
    const drawn = await say(studio, "继续", { stepByStep: true, history });
    expect(drawn).toMatchObject({ headers: [], refusals: [], nextStage: waits ? 4 : 0 });
    expect(studio.canvas.nodes.slice(before).map(({ title }) => title)).toEqual(["莲花"]);
  },
);

test.each([
  ["is unsure", { film: 1, wants: "unsure" }],
  ["answers in words", "用户可能想改片子"],
])("only when the model %s the user is asked, and may just be talking", async (_, reading) => {
  const studio = openStudio();
  await studio.run(POXI);
  studio.reading = reading;
  const asked = await say(studio, "那个呢", {}, ["都不是，只是聊聊"]);
  expect(asked).toMatchObject({ headers: [WHICH], made: 0, refusals: [] });
  const attachments = [{ kind: "image", src: "x.png" }];
  expect((await say(studio, "", { attachments })).asked[0]!.question).toBe("发来的素材是给哪一部的？");
  expect((await say(studio, "那个呢", {}, ["都不是，另做一部新片"])).headers).toContain(OUTLINES);
});

test("of several films with a picture of that name the one is meant that was spoken of last", async () => {
  const studio = openStudio();
  const draw = async (message: string) => {
    expect(await say(studio, message)).toMatchObject({ headers: [], made: 1 });
    const { id } = studio.canvas.nodes.at(-1)!;
    return usedBy(studio).findIndex((ids) => ids.includes(id));
  };
  await studio.run(POXI);
  await studio.run({ ...POXI, message: "目标时长：15秒。产品：保温杯" });
  expect(await draw("请重绘 Clip01_KF1")).toBe(2);
  expect(await draw("第一部的 Clip01_KF1 请重绘")).toBe(0);
  expect(await draw("Clip01_KF1 再重画一次")).toBe(0);
});

test.each(["第一部的女主换成穿红色大衣", "拖把那部的女主换成穿红色大衣"])(
  "of two films of one name the one is changed that is meant: %s",
  async (message) => {
    const studio = openStudio();
    await studio.run(POXI);
    await studio.run({ ...POXI, message: "目标时长：30秒。产品：保温杯" });
    const changed = () =>
      studio.canvas.of("video").map(({ prompt }) => prompt.includes("(female lead, red)"));
    await say(studio, message);
    expect(changed()).toEqual([true, true, false, false]);
    // It is no newer for that.
    await say(studio, "谢谢");
    expect(studio.readings.at(-1)!.text).toMatch(/第 1 部，照「.*拖把」.*\n.*第 2 部，照「.*保温杯」/);
  },
);

const PETS = { skillId: "mengwa-mengchong", message: "做一条萌娃萌宠短视频，15秒" };
const usedBy = (studio: Studio) =>
  studio.canvas.of("video").map(({ reference_node_ids: ids }) => ids as string[]);
/** The model draws a picture anew, and nothing else. */
function drawsAnew(studio: Studio, { id, title }: Record<string, string>) {
  const args = { title, prompt: "背景是海边", reference_node_ids: [id] };
  const steps = [{ tool: "generate_image", args }, { reply: "换好了。" }];
  studio.prompter = () => steps.shift();
}

test("a frame that is pressed or attached belongs to its own film, also when another has been made since", async () => {
  for (const point of [
    (id: string) => ({ pressed: [id] }),
    (id: string) => ({
      attachments: [{ id, kind: "image", title: "首帧", src: "kelvo-media://media/0.png" }],
    }),
  ]) {
    const studio = openStudio();
    await studio.run(PETS);
    await studio.run({ ...PETS, message: "再做一条，15秒" });
    const [frame, other] = studio.canvas.of("image");
    studio.reading = { film: 1, wants: "change" };
    drawsAnew(studio, frame);
    await studio.run({ ...PETS, message: "把这张的背景换成海边", ...point(frame.id) });
    expect(usedBy(studio)).toEqual([[studio.canvas.nodes.at(-1)!.id], [other.id]]);
    expect(studio.requests.at(-1)!.turns.some(({ text }) => text.includes(`（画布节点 ${frame.id}）`))).toBe(
      true,
    );
  }
});

test.each([PETS, POXI])(
  "a photo of the user's that is pressed is changed beside the film of %j",
  async (film) => {
    const studio = openStudio();
    await studio.run(film);
    const used = usedBy(studio);
    await studio.canvas.call("canvas_write_node", {
      kind: "image",
      title: "@图1",
      src: "kelvo-media://media/shop.png",
      status: "ready",
    });
    const photo = studio.canvas.nodes.at(-1)!;
    studio.reading = { film: 1, wants: "beside" };
    drawsAnew(studio, photo);
    const changed = await say(studio, "把这张的背景换成海边", {
      ...film,
      message: "把这张的背景换成海边",
      pressed: [photo.id],
    });
    expect(changed).toMatchObject({ made: 1, refusals: [], headers: [] });
    // Nothing is pressed by then, and a text that was written for it is no picture.
    await studio.canvas.call("canvas_write_node", { kind: "text", title: "文案" });
    const [beach, text] = studio.canvas.nodes.slice(-2);
    const history = [
      { role: "user", content: "把这张的背景换成海边", pressed: [photo.id] },
      { role: "assistant", content: "换好了。", nodes: [{ id: beach.id }] },
      { role: "assistant", content: "写好了。", nodes: [{ id: text.id }] },
    ];
    drawsAnew(studio, beach);
    expect(await say(studio, "再亮一点", { ...film, message: "再亮一点", history })).toMatchObject({
      made: 1,
    });
    expect(studio.readings.at(-1)!.text).toContain("A. 「把这张的背景换成海边」\n");
    expect(usedBy(studio)).toEqual(used);
  },
);

test.each([
  ["谢谢，辛苦了", 1],
  ["那部长片的第二句改短一点", 2],
])(
  "beside a film that the canvas has planned a reply is only judged where something was wanted: %s",
  async (message, calls) => {
    const studio = openStudio();
    await studio.run(POXI);
    studio.canvas.nodes.push({ id: "long", type: "group", note: "这个编组是一部长片" });
    const before = studio.readings.length;
    studio.prompter = () => ({ reply: "好的。" });
    await studio.run({ message });
    expect(studio.readings.length - before).toBe(calls);
  },
);

test("every film that is there can be meant, whichever skill is chosen; a title never means another one", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, skillId: "duanju-dushi" });
  await studio.run(POXI);
  const used = usedBy(studio);
  const changed = () => usedBy(studio).map((ids, clip) => ids.join() !== used[clip]!.join());
  await say(studio, "第一部的女主换成穿红色风衣");
  expect(changed()).toEqual([true, true, false, false]);
  studio.reading = { film: 1, wants: "beside" };
  studio.prompter = () => ({ reply: "画布上没有这部片子。" });
  await say(studio, "《雨夜》的 Clip01_KF1 太暗了，重画");
  expect(changed()).toEqual([true, true, false, false]);
});

test("of several films with a picture of that name the one counts whose title is said", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const older = studio.canvas.of("video").map(({ id }) => id);
  const outline = ["B《婆媳同护》"];
  await studio.run({ ...POXI, message: "目标时长：30秒。产品：保温杯" }, outline);
  await say(studio, "请重绘 Clip01_KF1");
  expect((await say(studio, "母亲离家那部的Clip02_KF1换个角度")).headers).toEqual([]);
  const { id } = studio.canvas.of("image").at(-1)!;
  const using = studio.canvas.of("video").filter(({ reference_node_ids: ids }) => ids.includes(id));
  expect(using.map((clip) => clip.id)).toEqual([older[1]]);
});

test("a film that is done is changed when its skill is no longer chosen", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const without = { skillId: "" };
  const update = updateOf("母亲离家", "分镜表");
  expect(await say(studio, update, without)).toMatchObject({
    headers: [],
    readings: 0,
    reply: expect.stringContaining("单独改"),
  });
  for (const message of ["请重绘 Clip01_KF1", "《母亲离家》的 Clip01_KF1 请重绘"]) {
    expect(await say(studio, message, without)).toMatchObject({ headers: [], made: 1, readings: 1 });
    expect(studio.canvas.of("video")[0].reference_node_ids).toContain(studio.canvas.nodes.at(-1)!.id);
  }
  await say(studio, "女主换成穿红裙子", without);
  expect(studio.canvas.of("video").every(({ prompt }) => prompt.includes("(female lead, red)"))).toBe(true);
  expect(await say(studio, "你好", without)).toMatchObject({ headers: [], made: 0, readings: 1 });
});

test("with another skill chosen a word about the film that is there begins no other", async () => {
  const skillId = "caishen-laicai";
  const studio = openStudio();
  await studio.run(POXI);
  const update = updateOf("母亲离家", "分镜表");
  expect(await say(studio, update, { skillId })).toMatchObject({ headers: [], readings: 0, made: 0 });
  expect(await say(studio, "请重绘 Clip01_KF1", { skillId })).toMatchObject({ headers: [], made: 1 });
  studio.reading = { film: 1, wants: "change" };
  expect(await say(studio, "第二段太长", { skillId })).toMatchObject({ headers: [], made: 0 });
  studio.reading = { film: 1, wants: "new" };
  const begun = await say(studio, "送给改行开面馆的老王，喜庆一点", { skillId });
  expect([begun.headers.includes(WHICH), begun.made > 0]).toEqual([false, true]);
});

test("beside the films a skill that makes films is silent, and any other keeps its say", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  studio.reading = { film: 1, wants: "beside" };
  studio.prompter = () => ({ reply: "好的。" });
  const skillIn = async (skillId: string) => {
    await say(studio, "画一张保温杯的主图", { skillId });
    return studio.requests.at(-1)!.system.match(/<skill name="([\w-]+)">/)?.[1];
  };
  expect([await skillIn("duanju-poxi"), await skillIn("product-pictures")]).toEqual([
    undefined,
    "product-pictures",
  ]);
});

test("a film at a pause goes on with its own skill, whichever is chosen by then", async () => {
  const studio = openStudio();
  await studio.run(PAUSED);
  const skillId = "caishen-laicai";
  await say(studio, "生成祝福视频。角色：财神。时长：15秒。", { skillId });
  const message = `${REVISE.storyboard}结尾短一点`;
  expect(await say(studio, message, { skillId, stepByStep: true })).toMatchObject({ made: 0, nextStage: 4 });
  const drawn = await say(studio, "「继续阶段 2：生成三类图片资产」", { skillId, stepByStep: true });
  expect([drawn.nextStage, drawn.refusals]).toEqual([6, []]);
  // The page only knows which skill was chosen.
  const resume = studio.runStore.load(drawn.runId)!;
  await studio.run({ runId: drawn.runId, resume, message: resume.message, skillId, stepByStep: true });
  expect(studio.canvas.of("video")).toHaveLength(3);
});

test.each(["caishen-laicai", "duanju-poxi", "xiju-daihuo"])(
  "with %s chosen questions and other wishes are met before any film is begun, and what follows begins one",
  async (skillId) => {
    const studio = openStudio();
    const answer = "做好的视频在画布上。把指针移到它的上面，再点右上角的下载，就会存到你选的文件夹里。";
    studio.prompter = () => ({ reply: answer });
    const asked = await say(studio, "怎么下载做好的视频？", { skillId });
    expect(asked).toMatchObject({ reply: answer, headers: [], made: 0, steps: 1, readings: 1 });
    studio.reading = { film: 1, wants: "other" };
    for (const message of ["你好", "这个怎么收费", "能做多长的"])
      expect(await say(studio, message, { skillId })).toMatchObject({ headers: [], made: 0, readings: 1 });
    studio.reading = { film: 1, wants: "beside" };
    const steps = [
      { tool: "generate_image", args: { prompt: "一朵莲花", title: "莲花" } },
      { reply: answer },
    ];
    studio.prompter = () => steps.shift();
    const drawn = await say(studio, "先画一朵莲花看看", { skillId });
    expect(drawn).toMatchObject({ headers: [], made: 1, refusals: [] });
    studio.prompter = () => undefined;
    studio.reading = undefined;
    const { headers, readings } = await say(studio, "产品：旋转拖把，15秒", { skillId });
    expect([headers.length > 0, readings]).toEqual([true, 1]);
  },
);

test("who only praises a picture changes nothing, and who wants another film like it gets one", async () => {
  const studio = openStudio();
  await studio.resume(await studio.run(PAUSED));
  studio.reading = { film: 1, wants: "go_on" };
  await say(studio, "Clip01_KF1 很好不用改，继续做视频", { stepByStep: true });
  expect(studio.canvas.of("video")).toHaveLength(2);
  await studio.run({ ...POXI, message: "目标时长：15秒。产品：雨伞" });
  studio.reading = { film: 1, wants: "new" };
  for (const message of ["照 Clip01_KF1 的风格再做一条，卖保温杯", "再做一条，产品1是保温杯"])
    expect((await say(studio, message)).headers[0]).toBe(OUTLINES);
});

test("a title tells which film is spoken of, and not that it is to be changed", async () => {
  const studio = openStudio();
  await studio.run(PAUSED);
  studio.reading = { film: 1, wants: "go_on" };
  const agreed = await say(studio, "《母亲离家》这版可以，往下做", { stepByStep: true });
  expect(agreed).toMatchObject({ nextStage: 6, refusals: [], readings: 1 });
  studio.reading = { film: 1, wants: "new" };
  const another = await say(studio, "照《母亲离家》再做一部，产品是保温杯");
  expect([another.headers[0], studio.canvas.of("table").length]).toEqual([OUTLINES, 2]);
});

test("a film that a scheduled task has made is changed at the window and from a chat, but not by the next task", async () => {
  const studio = openStudio();
  const alone = { unattended: true };
  await studio.run({ ...POXI, ...alone });
  const chat = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  for (const more of [{}, { skillId: "" }, { ...alone, skillId: "", channelContext: chat }])
    expect(await say(studio, "请重绘 Clip01_KF1", more)).toMatchObject({ headers: [], made: 1 });
  expect((await say(studio, "请重绘 Clip01_KF1", alone)).made).toBeGreaterThan(1);
});

test("a skill that was named in a chat is not begun again by thanks for its film", async () => {
  const studio = openStudio();
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  const chat = { unattended: true, channelContext, skillId: "" };
  const message = `/duanju-poxi ${POXI.message}`;
  const { reply } = await studio.run({ ...chat, message });
  expect(studio.canvas.of("video")).toHaveLength(2);
  const history = [
    { role: "user", content: message },
    { role: "assistant", content: reply },
  ];
  expect(await say(studio, "好看！谢谢", { ...chat, history })).toMatchObject({ made: 0, headers: [] });
});

test.each([
  ['{"reply":"改到几秒？"}', true],
  ["", false],
])(
  "at a pause the next stage waits for a word as long as a wanted change is not made: %s",
  async (said, waitsForWord) => {
    const studio = openStudio();
    await studio.resume(await studio.run(PAUSED));
    studio.reading = { film: 1, wants: "change" };
    studio.prompter = () => said || undefined;
    const run = await say(studio, "Clip01_KF1 太暗了，重画", { stepByStep: true });
    expect(run).toMatchObject({ isStagePause: true, made: said ? 0 : 1, waitsForWord });
  },
);

test("films that a schedule makes meanwhile take neither 继续 nor a film from its user", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const paused = await studio.run({ ...PAUSED, message: "目标时长：30秒。产品：保温杯" });
  for (let made = 0; made < 2; made += 1) await studio.run({ ...POXI, unattended: true });
  expect(studio.runStore.load("film-run-1")).not.toBeNull();
  expect([paused.nextStage, (await say(studio, "继续", { stepByStep: true })).nextStage]).toEqual([4, 6]);
});

test("thanks for a film that was left half way neither go on with it nor lose it", async () => {
  const studio = openStudio();
  studio.canvas.refuses = "Clip01_KF2";
  await studio.run(POXI);
  studio.canvas.refuses = "";
  studio.reading = { film: 1, wants: "other" };
  const record = "没有新增或修改内容";
  expect(await say(studio, "好吧，谢谢")).toMatchObject({ made: 0, resumable: true, headers: [], record });
  await studio.run({ ...POXI, message: "继续" });
  expect(studio.canvas.of("image").filter(({ title }) => title === "Clip01_KF2")).toHaveLength(1);
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test("a model that cannot be asked what is meant ends the run, which then asks again", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  const { of } = studio.canvas;
  studio.reading = Object.assign(new Error("额度不足"), { status: 402 });
  const broke = await say(studio, "开头再抓人一点");
  expect(broke).toMatchObject({
    stopReason: "error",
    resumable: true,
    error: expect.stringContaining("额度不足"),
  });
  studio.reading = { film: 1, wants: "change" };
  expect(await studio.resume(broke)).toMatchObject({ stopReason: "reply", headers: [] });
  expect([of("table").length, asked(studio)]).toEqual([1, 2]);
});

test.each(["error", "stop", "no answer"])(
  "after a change that ended unread by %s, 继续 speaks of the change and buys no further stage",
  async (how) => {
    const studio = openStudio();
    await studio.run(PAUSED);
    const stop = new AbortController();
    const message = "第二段太长，改短";
    studio.reading = how === "error" ? new Error("断线") : { film: 1, wants: "unsure" };
    async function askQuestion() {
      if (how === "stop") stop.abort();
      return null;
    }
    const unread = await say(studio, message, { stepByStep: true, signal: stop.signal, askQuestion });
    expect(unread).toMatchObject({ resumable: true, made: 0 });
    studio.reading = { film: 1, wants: "change" };
    const history = [{ role: "user", content: message }];
    const { made, readings } = await say(studio, "继续", { stepByStep: true, history });
    expect({ made, readings }).toEqual({ made: 0, readings: 1 });
    expect(studio.readings.at(-1)!.text).toContain(`${message}\n继续`);
    expect(JSON.stringify(studio.requests.at(-1)!.turns)).toContain(message);
    expect(studio.runStore.load(unread.runId)).toBeNull();
  },
);

test("a change that its user has stopped is not made after thanks", async () => {
  const studio = openStudio();
  await studio.run(PAUSED);
  const stop = new AbortController();
  const message = "把分镜全部重写";
  studio.reading = { film: 1, wants: "unsure" };
  await say(studio, message, {
    ...PAUSED,
    message,
    signal: stop.signal,
    askQuestion: async () => void stop.abort(),
  });
  studio.reading = { film: 1, wants: "other" };
  const history = [{ role: "user" as const, content: message }];
  const thanked = await say(studio, "算了，谢谢", { stepByStep: true, history });
  expect(thanked).toMatchObject({ made: 0, nextStage: 4, refusals: [] });
  expect(studio.readings.at(-1)!.text).not.toContain(message);
});

test.each([
  ["its user has stopped is not redrawn", "算了，谢谢", []],
  ["an error has stopped is redrawn", "怎么了？", ["Clip01_KF1"]],
])("a picture whose redrawing %s when they go on after %s", async (how, word, redrawn) => {
  const studio = openStudio();
  await studio.resume(await studio.run(PAUSED));
  const stop = new AbortController();
  studio.prompter = () => {
    if (how.startsWith("an error")) throw new Error("断线");
    stop.abort();
    return { reply: "" };
  };
  const message = "Clip01_KF1 太暗了，重画";
  const stepByStep = true;
  await say(studio, message, { stepByStep, signal: stop.signal });
  studio.prompter = () => ({ reply: "好的。" });
  const history = [{ role: "user", content: message }];
  studio.reading = { film: 1, wants: "other" };
  expect(await say(studio, word, { stepByStep, history })).toMatchObject({ made: 0, resumable: true });
  studio.prompter = () => undefined;
  studio.reading = { film: 1, wants: "go_on" };
  history.push({ role: "user", content: word });
  const before = count(studio);
  expect(await say(studio, "继续", { stepByStep, history })).toMatchObject({ nextStage: 6 });
  expect(studio.canvas.nodes.slice(before).map(({ title }) => title)).toEqual(redrawn);
});

test.each([PAUSED, POXI])("a change may answer what was said beside the film of %j", async (film) => {
  const studio = openStudio();
  const { reply } = await studio.run(film);
  const history: object[] = [
    { role: "user", content: film.message },
    // Its film knows that already.
    { kind: "question", content: "选哪一套大纲？", answer: "A 套" },
    { role: "assistant", content: reply, skillId: film.skillId },
  ];
  async function hear(message: string, wants: string, answer: string, meant = "A") {
    studio.reading = { film: meant, wants };
    studio.prompter = () => ({ reply: answer });
    await say(studio, message, { ...film, message, history: [...history] });
    history.push({ role: "user", content: message }, { role: "assistant", content: answer });
    return studio.requests.at(-1)!.turns.map(({ text }) => text);
  }
  await hear("写两句广告语", "beside", "一拖即净。转出好心情。");
  expect(await hear("第二句好在哪里？", "other", "它说的是心情。")).toContain("一拖即净。转出好心情。");
  const heard = await hear("那就放到片尾", "change", "放好了。", "《母亲离家》");
  expect(heard.filter((text) => text === "一拖即净。转出好心情。")).toHaveLength(1);
  expect(heard).toContain("它说的是心情。");
  expect(heard).not.toContain("选哪一套大纲？");
});

test("another film that went unread is the one that 继续 makes, also after a second failure", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  studio.reading = new Error("断线");
  const message = "再来一条 45 秒的，卖保温杯";
  const first = await say(studio, message);
  const second = await say(studio, "继续", { history: [{ role: "user", content: message }] });
  studio.reading = { film: 1, wants: "new" };
  await studio.resume(second);
  const [, table] = studio.canvas.of("table");
  expect(table.rows.at(-1)[0]).toContain("45s");
  expect(JSON.stringify(table.rows)).toContain("保温杯");
  expect([first, second].map(({ runId }) => studio.runStore.load(runId))).toEqual([null, null]);
});

test("a change that went unread is not made once its conversation was cleared", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  studio.reading = new Error("断线");
  const message = "第二段太长，改短";
  await say(studio, message);
  studio.reading = { film: 1, wants: "other" };
  await say(studio, "你好", { history: [] });
  expect(studio.readings.at(-1)!.text).not.toContain(message);
});

test.each([
  ["its button", PAUSED],
  ["继续", PAUSED],
  ["继续", POXI],
  ["继续", { ...POXI, skillId: "" }],
  ["继续", { ...POXI, skillId: "caishen-laicai" }],
])("a picture that was to be redrawn when the run was stopped is redrawn by %s, in %j", async (by, how) => {
  const studio = openStudio();
  const film = await studio.run({ ...how, ...POXI });
  if (film.isStagePause) await studio.resume(film);
  studio.reading = { film: 1, wants: "change" };
  const message = "Clip01_KF1 太暗了，重画";
  const stopped = await say(studio, message, { ...how, message, signal: stopAtFirstStep(studio) });
  studio.prompter = () => undefined;
  const before = count(studio);
  const history = [{ role: "user", content: message }];
  await (by === "继续" ? say(studio, by, { ...how, message: by, history }) : studio.resume(stopped));
  expect(studio.canvas.nodes.slice(before).map(({ title }) => title)).toEqual(["Clip01_KF1"]);
});

/** Speaks as somebody at the window does, who has chosen no skill: each run gets what was said before it. */
function speaking(studio: Studio, always = {}) {
  const history: object[] = [];
  function play(steps?: unknown[]) {
    const left = steps && [...steps];
    studio.prompter = () => {
      const step = left && (left.shift() ?? { reply: "好的。" });
      return typeof step === "function" ? step() : step;
    };
  }
  const hear = ({ reply: content, nodes, skillId, record }: Awaited<ReturnType<Studio["run"]>>) =>
    history.push({ role: "assistant", content, nodes, skillId, record });
  async function say(message: string, reading?: object, steps?: unknown[], more = {}) {
    const [nodes, readings] = [count(studio), studio.readings.length];
    studio.reading = reading;
    play(steps);
    const input: Parameters<Studio["run"]>[0] = { skillId: "", message, ...always, ...more };
    const run = await studio.run({ ...input, history: [...history] });
    history.push({ role: "user", content: message, attachments: input.attachments });
    hear(run);
    const read = studio.readings
      .slice(readings)
      .flatMap(({ system, text }) => (system.startsWith("只判断消息") ? text : []));
    return { ...run, made: studio.canvas.nodes.slice(nodes).map(({ title }) => title), read };
  }
  /** The button of a run leaves no message. */
  async function press({ runId }: { runId: string }, steps?: unknown[], more = {}) {
    play(steps);
    const resume = studio.runStore.load(runId)!;
    const { message, skillId } = resume;
    hear(await studio.run({ ...always, runId, resume, message, skillId, ...more }));
  }
  return Object.assign(say, { press });
}

const CLIPS = "帮我做两段视频：第一段猫看见雪，第二段猫踩雪";
const clip = (title: string) => ({ tool: "generate_video", args: { title, prompt: "猫和雪", seconds: 5 } });
const MADE = [{ tools: [clip("猫 1"), clip("猫 2")] }, { reply: "好了。需要我再出一版横版的吗？" }];

test.each([
  [PAUSED, 4],
  [POXI, 0],
])(
  "what names nothing is about what was made last, and the film of %j stays as it is",
  async (film, nextStage) => {
    const studio = openStudio();
    const say = speaking(studio, { stepByStep: film === PAUSED });
    await say(film.message, undefined, undefined, film);
    const beside = { skillId: "", nextStage, headers: [], refusals: [] };
    const first = await say(CLIPS, { film: "A", wants: "new" }, MADE);
    expect(first).toMatchObject({ ...beside, made: ["猫 1", "猫 2"] });
    for (const [message, wants] of [
      ["第二段太长了", "change"],
      ["好的", "go_on"],
      ["第二段几秒？", "other"],
    ]) {
      const run = await say(message, { film: "A", wants }, []);
      expect(run).toMatchObject({ ...beside, made: [] });
      expect(run.read[0]).toContain(`A. 「${CLIPS}」`);
    }
    // Nor does a question about the film make that the last thing.
    await say("短剧一共几个镜头？", { film: "B", wants: "other" }, []);
    const { read } = await say("再短一点", { film: "A", wants: "change" }, []);
    expect(read[0]).toMatch(/^A\. 「第二段太长了」「好的」「第二段几秒？」\nB\. 《母亲离家》/m);
    expect(await say("女主换成穿红裙子", { film: "B", wants: "change" })).toMatchObject({
      skillId: POXI.skillId,
    });
  },
);

test.each(["an error", "a stop", "the last step"])(
  "继续 goes on unread with what %s has broken off beside a paused film, and then reaches the film",
  async (how) => {
    const studio = openStudio();
    const say = speaking(studio, { stepByStep: true });
    await say(PAUSED.message, undefined, undefined, PAUSED);
    const stop = new AbortController();
    const end = () => {
      if (how === "an error") throw new Error("断线");
      stop.abort();
    };
    // A call that fails is made again.
    const steps = [clip("雨伞 1"), ...Array(9).fill(end)];
    const limit = how === "the last step" && { maxSteps: 1 };
    await say("帮我做三段雨伞的视频", { wants: "new" }, steps, { signal: stop.signal, ...limit });
    const next = await say("继续", { wants: "go_on" }, [clip("雨伞 2")]);
    expect(next).toMatchObject({ made: ["雨伞 2"], read: [], nextStage: 4 });
    // Its reply may have asked for that word.
    const film = await say("继续", { film: "B", wants: "go_on" });
    expect([film.read.length, film.nextStage]).toEqual([1, 6]);
  },
);

test("a word that a film was agreed to with is no word of the film when it is said to a picture", async () => {
  const studio = openStudio();
  const say = speaking(studio, { stepByStep: true });
  await say(PAUSED.message, undefined, undefined, PAUSED);
  await say("好的", { film: "A", wants: "go_on" });
  await say("画两张猫", { wants: "beside" }, []);
  await say("好的", { film: "A", wants: "go_on" }, []);
  const { read } = await say("第二张太暗了", { film: "A", wants: "change" }, []);
  expect(read[0]).toContain("A. 「画两张猫」「好的」\n");
});

test("beside a paused film a skill that makes none keeps its text and its checks, and its message is read once", async () => {
  const studio = openStudio();
  const say = speaking(studio, { stepByStep: true });
  await say(PAUSED.message, undefined, undefined, PAUSED);
  const drawing = [{ tool: "generate_image", args: { title: "@图1", prompt: "猫" } }];
  const recreation = "reference-video-recreation-workflow";
  const loading = [{ tool: "load_skill", args: { id: recreation } }, ...drawing];
  for (const [steps, skillId] of [
    [drawing, recreation],
    [loading, ""],
  ] as const) {
    const run = await say("复刻这条视频", { wants: "new" }, steps as unknown[], { skillId });
    expect(run).toMatchObject({ skillId: recreation, made: [], nextStage: 4 });
    expect([run.refusals[0], run.read.length]).toEqual([expect.stringContaining("禁止以 @ 开头"), 1]);
  }
  // With the film's own skill chosen a clip may be wanted, too.
  await say("让它动起来", { film: "A", wants: "change" }, [], { skillId: POXI.skillId });
  const notes = studio.requests.flatMap(({ turns }) => turns.map(({ text }) => text));
  expect(notes.filter((text) => text.includes("不要你做片子"))).toEqual([]);
});

test("what is selected is meant: a text is none of the film's, and a frame stands for what lies in it", async () => {
  const studio = openStudio();
  const say = speaking(studio);
  await say(POXI.message, undefined, undefined, POXI);
  await say("写三句广告语", { wants: "beside" }, []);
  const { canvas } = studio;
  await canvas.call("canvas_write_node", { kind: "text", title: "文案" });
  await canvas.call("canvas_write_node", { kind: "group", title: "《母亲离家》" });
  const [text, group] = canvas.nodes.slice(-2);
  canvas.of("video")[0].parentId = group.id;
  const [onText, onGroup] = [
    await say("改短一点", { wants: "beside" }, [], { pressed: [text.id] }),
    await say("改短一点", { wants: "change" }, [], { pressed: [group.id] }),
  ];
  expect(onText.read[0]).toContain("指片子以外的一个素材");
  expect(onGroup.read[0]).toMatch(/^A\. 《母亲离家》/m);
  expect([onText.skillId, onGroup.skillId]).toEqual(["", POXI.skillId]);
});

test("the button of a message that ended unread still knows what was said before it", async () => {
  const studio = openStudio();
  const say = speaking(studio);
  await say(POXI.message, undefined, undefined, POXI);
  await say(CLIPS, { wants: "new" }, MADE);
  const unread = await say("第二段太长了", new Error("断线"));
  studio.reading = { film: "A", wants: "change" };
  studio.prompter = () => ({ reply: "改短了。" });
  expect(await studio.resume(unread)).toMatchObject({ reply: "改短了。", skillId: "" });
  const { text } = studio.readings.at(-1)!;
  expect(text).toContain(`A. 「${CLIPS}」\n`);
  expect(text).toContain("需要我再出一版横版的吗？");
});

test("a change of a film that is done knows what was said of a photo that came without words", async () => {
  const studio = openStudio();
  const say = speaking(studio);
  await say(POXI.message, undefined, undefined, POXI);
  const attachments = [
    { id: "attachment-1", kind: "image", title: "大衣", src: "kelvo-media://media/coat.png" },
  ];
  const offer = "要让女主换上这件红大衣吗？";
  await say("", { wants: "beside" }, [{ reply: offer }], { attachments });
  await say("那就换吧", { film: "B", wants: "change" }, []);
  expect(studio.requests.at(-1)!.turns.some(({ text }) => text === offer)).toBe(true);
});

test("in a chat a reply beside a paused film is an answer, and no pause", async () => {
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  const say = speaking(openStudio(), { stepByStep: true, unattended: true, channelContext });
  await say(PAUSED.message, undefined, undefined, PAUSED);
  const { stopReason, reply } = await say("写一句广告语", { wants: "beside" }, [{ reply: "一拖即净。" }]);
  expect([stopReason, reply]).toEqual(["reply", "一拖即净。"]);
});

test("a message that is sent again after it ended unread is no part of the next one", async () => {
  const studio = openStudio();
  const say = speaking(studio, { stepByStep: true });
  await say(PAUSED.message, undefined, undefined, PAUSED);
  await say("画一只猫", new Error("断线"));
  await say("画一只猫", { wants: "beside" }, []);
  const { read } = await say("再胖一点", { wants: "change" }, []);
  expect(read[0]).toContain("A. 「画一只猫」\n");
  expect(read[0]).toContain("用户的消息：\n再胖一点");
});

test("a change that ended unread is still made by its button after something else was drawn", async () => {
  const studio = openStudio();
  const say = speaking(studio);
  await say(POXI.message, undefined, undefined, POXI);
  const unread = await say("女主换成穿红裙子", new Error("断线"));
  await say("画一只猫", { wants: "beside" }, []);
  studio.reading = { film: "《母亲离家》", wants: "change" };
  studio.prompter = () => undefined;
  await studio.resume(unread);
  expect(studio.canvas.of("video").every(({ prompt }) => prompt.includes("(female lead, red)"))).toBe(true);
});

test("whoever answers what a skill has asked about its next film gets that film, and 好的 after an answer begins none", async () => {
  const skillId = "xiju-daihuo";
  const say = speaking(openStudio(), { skillId });
  await say(POXI.message, { wants: "new" });
  const asks = { reply: "要推广什么产品？手上有照片吗？" };
  await say("我想再做个带货短片", { wants: "new" }, [asks, asks]);
  expect(await say("折叠伞，没有照片", { film: "A", wants: "change" }, [])).toMatchObject({ skillId });
  await say("画一只猫", { wants: "beside" }, []);
  expect(await say("怎么下载视频？", { film: "B", wants: "other" }, [])).toMatchObject({ skillId });
  expect(await say("好的", { film: "A", wants: "go_on" }, [])).toMatchObject({ skillId: "" });
});

const BREAKS = Array(9).fill(() => {
  throw new Error("断线");
});
const DRAWS = { tool: "generate_image", args: { prompt: "海报", title: "海报" } };
const ASKS = Array(3).fill({ reply: "手上有照片吗？" });
type Said = Parameters<ReturnType<typeof speaking>>;
const UMBRELLA: Said = ["想给折叠伞拍条45秒的片子", { wants: "new" }, ASKS];
const UNREAD: Said = ["没有照片", new Error("断线")];
const BROKEN: Said = ["第一镜太长了", { wants: "change" }, BREAKS];
const SPEAKER: Said = ["再来一条，卖音箱", { wants: "new" }];
const stopped = (message: string): Said => [message, undefined, [], { signal: AbortSignal.abort() }];
const POSTER: Said = ["先画张海报", { wants: "beside" }, []];
const ANSWER: Said = ["没有照片", { wants: "new" }];
const UNANSWERED: Said = [
  "目标时长：45秒。产品：折叠伞",
  undefined,
  undefined,
  { askQuestion: async () => null },
];
test.each<[string, number, ...Said[]]>([
  ["the order before its skill's question", 45, UMBRELLA, ["没有照片", { wants: "change" }]],
  ["the order whose outlines nobody has chosen from", 45, UNANSWERED, ["继续", { wants: "go_on" }]],
  ["the order whose answer went unread", 45, UMBRELLA, UNREAD, ["没有，直接做吧", { wants: "new" }]],
  ["the order after a change that broke off", 45, BROKEN, UMBRELLA, ["没有照片", { wants: "change" }]],
  ["another order in place of an answer", 15, UMBRELLA, ["再来一条，卖音箱，15秒", { wants: "new" }]],
  ["no order that was given up for a poster", 30, UMBRELLA, POSTER, SPEAKER],
  ["no change that was stopped unread", 30, stopped("整片改成60秒"), SPEAKER],
  [
    "the order that was stopped unread and taken up",
    45,
    stopped(UMBRELLA[0]),
    ["继续", { wants: "new" }, ASKS],
    ANSWER,
  ],
  [
    "the order that was sent again after a stop and a poster",
    45,
    stopped(UMBRELLA[0]),
    POSTER,
    UMBRELLA,
    ANSWER,
  ],
  ["no question about a price", 30, ["做一条60秒的要多少积分？", { wants: "other" }, []], SPEAKER],
])("how long the next film lasts is told by %s", async (_, seconds, ...said) => {
  for (const stepByStep of [false, true]) {
    const studio = openStudio();
    const say = speaking(studio, { skillId: POXI.skillId, stepByStep });
    await say(POXI.message);
    for (const one of said) await say(...one);
    const ends = studio.canvas.of("table").map(({ rows }) => rows.at(-1)[0]);
    expect(ends).toEqual([expect.stringContaining("–30s"), expect.stringContaining(`–${seconds}s`)]);
  }
});

test("the first film is made as it was ordered, also after something else was drawn", async () => {
  const studio = openStudio();
  const say = speaking(studio, { skillId: POXI.skillId, stepByStep: true });
  await say(...UMBRELLA);
  await say(...POSTER);
  await say("没有照片，开始吧", { wants: "new" });
  expect(studio.canvas.of("table")[0].rows.at(-1)[0]).toContain("–45s");
});

test.each([UMBRELLA[0], "继续"])(
  "the next film's order that went unread is told once after %s",
  async (again) => {
    const studio = openStudio();
    const say = speaking(studio, { skillId: POXI.skillId, stepByStep: true });
    await say(POXI.message);
    await say(UMBRELLA[0], new Error("断线"));
    await say(again, { wants: "new" });
    expect(studio.runStore.list().at(-1)).toMatchObject({
      userGoal: UMBRELLA[0],
      xijuGuard: { saidBefore: [] },
    });
  },
);

const DECLINES = { confirm: async () => false };

test.each(["done", "waiting", "left when its price was declined"])(
  "who answers the next film's question after its order was gone on with by its button gets it, the first one %s",
  async (first) => {
    const studio = openStudio();
    const say = speaking(studio, { skillId: POXI.skillId, stepByStep: first !== "done" });
    const film = await say(POXI.message);
    if (first.startsWith("left")) await say.press(film, undefined, DECLINES);
    else await say("第一镜太长了", { wants: "change" }, []);
    const broken = await say(UMBRELLA[0], { wants: "new" }, BREAKS);
    await say.press(broken, ASKS);
    await say("没有照片", { film: "A", wants: "change" });
    expect(studio.canvas.of("table")).toHaveLength(2);
  },
);

test.each(["a change of the film", "the picture"])(
  "what names nothing is about the picture that was wanted last, also after the button of %s",
  async (pressed) => {
    const isOwn = pressed === "the picture";
    const say = speaking(openStudio(), { skillId: POXI.skillId, stepByStep: isOwn });
    const film = await say(POXI.message);
    if (isOwn) await say.press(film, BREAKS);
    const change = !isOwn && (await say("女主换成穿红裙子", { wants: "change" }, BREAKS));
    const picture = await say("画一张海报", { wants: "beside" }, BREAKS);
    await say.press(change || picture, isOwn ? [DRAWS] : []);
    const { read, skillId } = await say("字再大一点", { film: "A", wants: "change" }, []);
    expect(read[0]).toContain("A. 「画一张海报」\n");
    expect(skillId).toBe("");
  },
);

test("what names nothing is about what was made last, also when a model has looked at the film's photo", async () => {
  const studio = openStudio();
  const say = speaking(studio);
  const attachments = [
    { id: "attachment-1", kind: "image", title: "拖把", src: "kelvo-media://media/mop.png" },
  ];
  await say(POXI.message, undefined, undefined, { ...POXI, attachments });
  const { id } = studio.canvas.nodes.find(({ imported }) => imported)!;
  await say("女主换成穿红裙子", { wants: "change" }, [{ tool: "canvas_get_node", args: { id } }]);
  await say("画一张海报", { wants: "beside" }, []);
  const { read } = await say("字再大一点", { film: "A", wants: "change" }, []);
  expect(read[0]).toContain("A. 「画一张海报」\n");
});

test.each([
  ["画一张海报", { wants: "beside" }],
  ["这一步大概要花多少？", { wants: "other" }],
])(
  "a film's button is about the film, also when nothing was made by it after %s",
  async (message, reading) => {
    for (const end of [DECLINES, undefined]) {
      const say = speaking(openStudio(), { skillId: POXI.skillId, stepByStep: true });
      const film = await say(POXI.message);
      await say(message, reading, []);
      await say.press(film, end ? undefined : BREAKS, end);
      const { read, skillId } = await say("太贵了，少画几张", { film: "A", wants: "change" }, []);
      expect(read[0]).toMatch(/^A\. 《母亲离家》/m);
      expect(skillId).toBe(POXI.skillId);
    }
  },
);

test.each(["帮我做两段小猫的视频", "继续"])(
  "继续 reaches the film after clips beside it that had broken off were made by %s",
  async (again) => {
    const studio = openStudio();
    const say = speaking(studio, { stepByStep: true });
    await say(PAUSED.message, undefined, undefined, PAUSED);
    const broken = [
      await say("帮我做两段小猫的视频", { wants: "new" }, BREAKS),
      await say(again, { wants: "new" }, BREAKS),
    ];
    expect(await say(again, { wants: "new" }, [clip("小猫")])).toMatchObject({
      made: ["小猫"],
      nextStage: 4,
    });
    expect(await say("继续", { film: "B", wants: "go_on" })).toMatchObject({ nextStage: 6 });
    expect(broken.map(({ runId }) => studio.runStore.load(runId))).toEqual([null, null]);
  },
);

test("what broke off beside a film is still made by its button after something else was wanted", async () => {
  const studio = openStudio();
  const say = speaking(studio, { stepByStep: true });
  await say(PAUSED.message, undefined, undefined, PAUSED);
  const broken = await say("帮我做两段小猫的视频", { wants: "new" }, BREAKS);
  await say("写一句广告语", { wants: "beside" }, []);
  await say.press(broken, [clip("小猫")]);
  expect(studio.canvas.of("video").map(({ title }) => title)).toEqual(["小猫"]);
});
