/*
 * Drives whole drama runs and checks where they pause, which questions they put and what they
 * leave on the canvas. The prompter hook supplies the model's next step, studio.reading sets the
 * answer of the short reading call, and studio.readings records those calls. Runs in one studio
 * share its canvas and run store, so a second run meets the film that the first one left, and the
 * order of the calls is part of the case.
 */
import { expect, test } from "vitest";
import { openStudio } from "../../../tests/support/studio";
import { bringStoryboard } from "./given.fixture";

/**
 * The label 产品： is matched by NAMES_PRODUCT, so with no saved guard this message by itself marks a
 * new film, and saidBefore then looks no further back.
 */
const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };

test.each(["duanju-poxi", "duanju-daihuo"])(
  "who goes on with %s may do without further pauses",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ ...POXI, skillId, stepByStep: true });
    const message = "继续，剩下的一键直出";
    const { refusals, isStagePause } = await studio.run({ skillId, message, stepByStep: true });
    expect([refusals, isStagePause, studio.canvas.of("video").length]).toEqual([[], false, 2]);
  },
);

// The wish stands in the order or comes as an answer. The second and fourth rows also have words
// beside 一键直出, but these ask to see nothing, so they must not bring the storyboard question back.
test.each([
  ["分镜没问题的话，一键直出", [], true],
  ["不用问我，一键直出", [], false],
  ["", ["分镜先给我看一眼，一键直出"], true],
  ["", ["就选第一个，后面一键直出"], false],
])(
  "whoever wants to see the storyboard before the rest is made is shown it: %s %j",
  async (wish, answers, isShown) => {
    const studio = openStudio();
    const { headers } = await studio.run({ ...POXI, message: `${POXI.message}。${wish}` }, [...answers]);
    expect(headers.includes("Stage 3 分镜确认")).toBe(isShown);
    expect(studio.readings).toHaveLength(1);
  },
);

// None of these is a usable verdict: an empty text, prose, two choices joined in one value, bare
// words, a failed call. Without a true or false, settlePace returns early and oneShotMode stays
// on.
test.each(["", "用户想要一键直出", '{"wants":"all|look"}', "look|all", new Error("busy")])(
  "一键直出 has no pauses where no model can say that something is to be seen first: %s",
  async (reading) => {
    const studio = openStudio();
    studio.reading = reading;
    const message = `${POXI.message}。分镜没问题的话，一键直出`;
    const { headers, isStagePause } = await studio.run({ ...POXI, message, stepByStep: true });
    expect([headers.includes("Stage 3 分镜确认"), isStagePause]).toEqual([false, false]);
    // Without this the case would also pass if the model had never been asked.
    expect(studio.readings.length).toBeGreaterThan(0);
    expect(studio.canvas.of("video")).toHaveLength(2);
  },
);

test.each([
  ["给泡菜坛子拍一条短剧 别问我 做完给我就行", []],
  [POXI.message, ["你看着办，做好直接给我"]],
])("whoever says it in other words is asked nothing more, either: %s %j", async (message, answers) => {
  for (const skillId of ["duanju-poxi", "duanju-daihuo"]) {
    const studio = openStudio();
    const run = await studio.run({ skillId, message, stepByStep: true }, [...answers]);
    expect([run.refusals, run.headers.length, run.isStagePause]).toEqual([[], answers.length, false]);
    expect(studio.canvas.of("video")).toHaveLength(2);
    expect(studio.readings).toHaveLength(1);
  }
});

test("who only asks what 一键直出 is has not wished for it", async () => {
  const studio = openStudio();
  studio.reading = { wants: "none" };
  expect((await studio.run(POXI, ["一键直出 是什么意思"])).headers).toContain("Stage 3 分镜确认");
});

test("whoever says at a pause that the rest needs no question is asked none", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, stepByStep: true });
  const message = "女主换件红裙子，剩下的别问我";
  const { refusals, isStagePause } = await studio.run({ ...POXI, message, stepByStep: true });
  expect([refusals, isStagePause, studio.canvas.of("video").length]).toEqual([[], false, 2]);
});

test("a film that was to be seen first goes on stopping, whatever is said next", async () => {
  const studio = openStudio();
  const message = `${POXI.message}。分镜没问题的话，一键直出`;
  expect((await studio.run({ ...POXI, message, stepByStep: true })).isStagePause).toBe(true);
  // Even a reading of go_on does not end the pauses: the first run left oneShotMode off, and
  // openProduction takes it from the checkpoint unless the new message itself says 一键直出.
  studio.reading = { film: 1, wants: "go_on" };
  const next = await studio.run({ ...POXI, message: "可以，往下做", stepByStep: true });
  expect([next.isStagePause, studio.canvas.of("video").length]).toEqual([true, 0]);
});

test("who says 一键直出 after the storyboard has seen it", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, stepByStep: true });
  studio.reading = { film: 1, wants: "go_on" };
  // Here the message does say 一键直出, so the saved pace is not restored. Once wroteStoryboard is
  // set, unclearPace returns an empty string, and the words about the storyboard need no reading.
  const message = "分镜没问题，一键直出";
  expect((await studio.run({ ...POXI, message, stepByStep: true })).isStagePause).toBe(false);
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test.each([
  ["目标时长：45秒。产品：旋转拖把", "选A，女主叫苏念"],
  ["目标时长：45秒。产品：旋转拖把", "继续"],
  ["拍一条45秒的，卖旋转拖把", "第一套"],
])("who answers a question late gets the film that was ordered: %s … %s", async (order, message) => {
  const studio = openStudio();
  const left = await studio.run({ ...POXI, message: order, askQuestion: async () => null });
  const history = [
    { role: "user", content: "今天天气怎么样" },
    { role: "assistant", content: "晴。" },
    { role: "user", content: order },
    { role: "assistant", content: left.reply, skillId: POXI.skillId },
  ];
  const { reply, skillId } = await studio.run({ ...POXI, message, history, stepByStep: true });
  const { xijuGuard } = studio.runStore.list()[0]!;
  // Traced through saidBefore: the weather talk is answered by an entry without a skillId, so it
  // is no order; the next user text is followed by an entry of this skill and begins the film. Its
  // 45 seconds are heard from there, also in the third row, which has no 产品： label.
  expect(xijuGuard).toMatchObject({ saidBefore: [order], filmSeconds: expect.arrayContaining([45]) });
  history.push({ role: "user", content: message }, { role: "assistant", content: reply, skillId });
  const another = "再做一条，卖保温杯";
  await studio.run({ ...POXI, message: another, history, stepByStep: true });
  // The first film's order and its 45 seconds must not leak into the next one.
  expect(studio.runStore.list()[1]!.xijuGuard).toMatchObject({ saidBefore: [], filmSeconds: [] });
});

test("the stage that draws hears what its user has changed at the pause", async () => {
  const studio = openStudio();
  const { reply } = await studio.run({ ...POXI, stepByStep: true });
  expect(reply).toContain("9:16 竖屏");
  const message = "产品换成保温杯，第一句改成「今天谁也别想走出这门」";
  const { runId } = await studio.run({ ...POXI, message, stepByStep: true });
  const [brief] = studio.runStore.load(runId)!.conversation;
  expect(brief!.content).toContain(`以它们为准：${message}`);
});

test.each([
  ["duanju-poxi", "C《遗产条件》 改编自"],
  ["riju-guanggao", "借走不还的东西"],
])("who comes too late for the clock can have another outline of %s at the pause", async (skillId, third) => {
  const studio = openStudio();
  const order = { ...POXI, skillId, stepByStep: true };
  await studio.run(order);
  studio.prompter = () => ({ reply: "哪里要改？" });
  // Asked twice, since the first such run must not put the outlines that were not taken out of
  // reach of the next.
  for (const message of ["刚才没来得及选，我要第三个", "第三个，别的都不变"]) {
    await studio.run({ ...order, message });
    expect(
      studio.requests
        .at(-1)!
        .turns.map(({ text }) => text)
        .join(),
    ).toContain(third);
  }
});

// True wherever the table itself is to be filmed, whether named by title, by place or as an
// attachment. 分镜 as a mere word of style and a table lent for its rhythm do not count.
test.each([
  ["产品：吸水巾。照画布上的分镜表《旧账本》拍成片", true],
  ["产品：吸水巾。旧账本那张表拍成片", true],
  ["产品：吸水巾。照画布上的分镜拍", true],
  ["产品：吸水巾。用电影感的分镜拍", false],
  ["产品：吸水巾", false],
  ["产品：吸水巾。把附上的表拍成片", true],
  ["产品：吸水巾。参考附上的这张爆款拆解的节奏，另写一个故事", false],
])(
  "a storyboard on the canvas is the new film's own when its message means it: %s",
  async (message, isMeant) => {
    const studio = openStudio();
    const { card, reading } = await bringStoryboard(studio);
    const steps = [
      reading,
      { kind: "question", header: "分镜确认", question: "请确认分镜。", options: [{ label: "确认分镜" }] },
      { reply: "好的。" },
    ];
    // The steps are handed out one at a time; the 分镜确认 question is expected to get through only
    // where the table counts as this film's storyboard.
    studio.prompter = () => steps.shift();
    const attachments = message.includes("附上") ? [card] : [];
    const { headers } = await studio.run({ skillId: "duanju-poxi", message, attachments });
    expect(headers.includes("分镜确认")).toBe(isMeant);
  },
);

test("a storyboard that is only an example stays as it is, and its film has outlines to choose from", async () => {
  const studio = openStudio();
  const { card, reading } = await bringStoryboard(studio, "爆款拆解 · 分镜表");
  const steps = [reading];
  studio.prompter = () => steps.shift();
  const message = "目标时长：30秒。产品：保温杯。参考附上的这张爆款拆解的节奏，另写一个故事";
  const order = { ...POXI, message, attachments: [card], stepByStep: true };
  const { headers, isStagePause } = await studio.run(order);
  expect([headers, isStagePause]).toEqual([["Stage 2 大纲 5选1"], true]);
  expect(studio.canvas.of("table").map(({ title }) => title)).toEqual([
    card.title,
    expect.stringContaining("《"),
  ]);
});

test("a film that is to be like another one gets a storyboard of its own, and its user sees it first", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  // Reading the old film's table must not pass for having a storyboard, or the new film would skip
  // its confirmation.
  const steps = [{ tool: "canvas_get_node", args: { id: studio.canvas.of("table")[0]!.id } }];
  studio.prompter = () => steps.shift();
  studio.reading = { film: 1, wants: "new" };
  const { headers } = await studio.run({ ...POXI, message: "像《母亲离家》那样再拍一条，产品：保温杯" });
  expect(headers).toContain("Stage 3 分镜确认");
});

test("what is read of a film's photo and of its pace is asked at the same time", async () => {
  const studio = openStudio();
  let open: (() => void) | undefined;
  // The executor runs at once, so open is set before the hook can call it. If the two were asked
  // one after the other, the first reading would never end and the run would hang until the test
  // times out.
  const first = new Promise<void>((resolve) => {
    open = resolve;
  });
  // The first answer waits for the second question.
  studio.beforeReading = async () => {
    if (studio.readings.length > 1) open!();
    await first;
  };
  const attachments = [{ kind: "image", title: "杯子", src: "kelvo-media://media/cup.png" }];
  const message = `${POXI.message}。分镜没问题的话，一键直出`;
  expect((await studio.run({ ...POXI, message, attachments, stepByStep: true })).isStagePause).toBe(true);
  expect(studio.readings).toHaveLength(2);
});

test("whoever re-creates a film reads its shots as they are, and no model is asked whose they are", async () => {
  const studio = openStudio();
  const { reading } = await bringStoryboard(studio);
  const steps = [reading, { reply: "好的。" }];
  studio.prompter = () => steps.shift();
  await studio.run({ skillId: "reference-video-recreation-workflow", message: "照这张拆解表复刻" });
  // An empty steps list shows that both planned steps were taken, so the run did not end early.
  expect([steps, studio.readings.filter(({ system }) => system.includes("分镜表"))]).toEqual([[], []]);
});
