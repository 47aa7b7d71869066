/*
 * Drives whole runs of a test studio with scripted answers and checks what a user's reply at a
 * stage card or a pause sets off: a plain yes, a refusal, or a wish that may come with a yes.
 * Cards are answered through `askQuestion`, and the model's steps come from `studio.prompter`;
 * where that gives undefined, the practice model works instead. Results are read from the canvas,
 * mostly as clip titles or prompts, and from what each run returns. Answers and steps are queues
 * that get shifted, so an empty one at the end proves that everything scripted was used.
 */
import { expect, test } from "vitest";
import { openStudio, type Studio } from "../../../tests/support/studio";
import { CLIP } from "../film.fixture";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };

/** The cards of this stage get these answers, every other its first option; after them nobody answers. */
const answering = (studio: Studio, stage: string, answers: string[], then = () => {}) =>
  studio.run({
    ...POXI,
    // The empty check comes first, so once the answers are used up, cards of other stages get null
    // as well. `then` runs just before the last answer is handed over, so a prompter that it swaps
    // in sees only what follows that answer.
    async askQuestion({ header, options }) {
      if (answers.length === 0) return null;
      if (!header.startsWith(stage)) return options[0]!.label;
      if (answers.length === 1) then();
      return answers.shift()!;
    },
  });

/** A film at the pause after its pictures. */
async function pausedFilm() {
  const studio = openStudio();
  const order = { ...POXI, stepByStep: true };
  // The first run stops at stage 4, before any picture, and resuming it leads to the pause with
  // stage 6 next. The runs that tests start from here therefore find pictures but no clips.
  await studio.resume(await studio.run(order));
  return { studio, order };
}

test.each([
  ["确认", true],
  ["确认分镜", true],
  ["可以，出图吧", true],
  ["没问题", true],
  ["一键直出", true],
  ["不满意", false],
  ["不可以", false],
  ["可以，但女主换一个", false],
  ["这样要多少钱？", false],
  ["需要调整分镜", false],
])("the storyboard's card is answered in the user's own words: %s", async (answer, confirms) => {
  const studio = openStudio();
  // From the last answer on the model only talks, so a third entry in `stageQuestions` can come
  // from the answer alone and not from later work.
  await answering(studio, "Stage 3", [answer], () => {
    studio.prompter = () => ({ reply: "好的。" });
  });
  const { stageQuestions, oneShotMode } = studio.runStore.list()[0]!.xijuGuard as Record<string, unknown>;
  // 「不满意」 must leave [[1, 2], false], 「可以，出图吧」 gives [[1, 2, 3], false], and 「一键直出」 both confirms
  // and switches the mode: [[1, 2, 3], true].
  expect([stageQuestions, oneShotMode]).toEqual([confirms ? [1, 2, 3] : [1, 2], answer === "一键直出"]);
});

const LINE = "这坛泡菜谁也别想端走";
/**
 * Goes into `studio.reading`. It differs from the plain change used further down only in `on`, the
 * part that says to carry on after the change.
 */
const AND_ON = { film: "A", wants: "change", on: true };
const titles = ({ canvas }: Studio, type: string) => canvas.of(type).map(({ title }) => title);

test.each([false, true])("a yes with a wish gets both, step by step: %s", async (stepByStep) => {
  const studio = openStudio();
  // One queue serves both modes: in one go the cards take the wishes, and step by step the loop
  // below sends them as messages of their own.
  const wishes = [`第一句改成「${LINE}」 然后继续`, "女主换件红裙子 然后继续"];
  const headers: string[] = [];
  async function askQuestion({ header, options }: { header: string; options: { label: string }[] }) {
    headers.push(header);
    return header.startsWith("Stage 2") ? options[0]!.label : wishes.shift()!;
  }
  const first = await studio.run({ ...POXI, stepByStep, askQuestion });
  const runs = [first];
  while (stepByStep && wishes.length > 0)
    runs.push(await studio.run({ ...POXI, message: wishes.shift()!, stepByStep, askQuestion }));
  // Step by step, the order pauses before stage 4, the changed line leads to the pause before 6,
  // and the red dress to the end, 0. A wish that lost its 「然后继续」 would show as a repeated number.
  expect(runs.map(({ nextStage }) => nextStage)).toEqual(stepByStep ? [4, 6, 0] : [0]);
  expect(runs.flatMap(({ refusals }) => refusals)).toEqual([]);
  expect(headers).toHaveLength(stepByStep ? 1 : 3);
  const clips = studio.canvas.of("video").map(({ prompt }) => prompt);
  // The new line belongs to the first clip alone, while the lead appears in both, so red has to
  // reach both prompts.
  expect(clips.map((prompt) => [prompt.includes(LINE), /female lead, (?:deep )?red/.test(prompt)])).toEqual([
    [true, true],
    [false, true],
  ]);
});

test("a model that makes the clips itself after such a wish has them made once", async () => {
  const { studio, order } = await pausedFilm();
  studio.reading = AND_ON;
  // The practice model finds nothing to change there, and goes on.
  await studio.run({ ...order, message: "公公照这张来，开始吧" });
  // Comparing the whole list of titles also catches a second set of clips, which a check for
  // presence would miss.
  expect(titles(studio, "video")).toEqual(["Clip01", "Clip02"]);
});

const lead = {
  title: "角色_1_主角林晚",
  prompt: "28 岁女性林晚，穿红色风衣。纯白无缝背景（#FFFFFF）。",
  ratio: "9:16",
};
const DRAW = { tool: "generate_image", args: lead };
const asking = (question: string, ...labels: string[]) => ({
  kind: "question",
  header: "女主",
  question,
  options: labels.map((label) => ({ label })),
});
const WHICH = { reply: "想换成什么颜色的裙子？" };

test.each([
  [["女主换条裙子 然后继续"], [WHICH]],
  [
    ["女主换条红裙子 然后继续", "不行，换成蓝的"],
    [DRAW, asking("这条可以吗？", "可以"), DRAW, { reply: "换好了，你看看。" }],
  ],
])("no clip is made while such a wish is open: %j", async (answers, steps: object[]) => {
  const studio = openStudio();
  await studio.run({
    ...POXI,
    async askQuestion({ header, options }) {
      // The model's own card about the lead draws from the same answers as the Stage 5 card. In
      // the second case the wish goes to Stage 5 and 「不行，换成蓝的」 to the model's card, between the
      // two drawings.
      if (header !== "女主" && !header.startsWith("Stage 5")) return options[0]!.label;
      // Clips are compiled by requests of their own.
      studio.prompter = ({ system }) =>
        system.includes("<skill ") ? (steps.length > 1 ? steps.shift() : steps[0]) : undefined;
      return answers.shift() ?? null;
    },
  });
  // The last step is repeated and never shifted off, so a length of 1 means that all steps before
  // it were taken.
  expect([answers, steps.length, titles(studio, "video")]).toEqual([[], 1, []]);
});

test("nor at a pause, which then waits for an answer", async () => {
  const { studio, order } = await pausedFilm();
  studio.prompter = () => WHICH;
  const run = await studio.run({ ...order, message: "女主换条裙子 然后继续" });
  // `nextStage` stays at 6: the open question holds the film where it was and does not send it
  // back a stage.
  expect(run).toMatchObject({ nextStage: 6, waitsForWord: true });
  expect(titles(studio, "video")).toEqual([]);
});

test("who is asked what such a wish means, and tells it, gets the clips", async () => {
  const { studio, order } = await pausedFilm();
  studio.reading = AND_ON;
  const steps = speaking(studio, asking("换成什么颜色？", "红色", "蓝色"), DRAW);
  const askQuestion = async () => {
    // The answer to the card is read as a change without `on`. The clips can then come only from
    // the go-ahead in the first message, which has to outlast the question.
    studio.reading = { film: "A", wants: "change" };
    return "红色";
  };
  await studio.run({ ...order, message: "往下做吧 女主裙子换个颜色", askQuestion });
  expect([steps, isRed(studio)]).toEqual([[], [true, true]]);
});

test.each([
  ["xiju-daihuo", 5],
  ["duanju-daihuo", 6],
])(
  "a model of %s that only carries out such a wish leaves the next stage to its button",
  async (skillId, last) => {
    const studio = openStudio();
    const order = { ...POXI, skillId, stepByStep: true };
    const runs = [await studio.run(order)];
    for (const line of ["今天这碗面我请大家吃", LINE]) {
      // The rows are edited in a copy, so the canvas gets the new line only through the model's
      // own update call.
      const [{ id, rows }] = structuredClone(studio.canvas.of("table")) as [{ id: string; rows: string[][] }];
      rows[0] = rows[0]!.map((cell) => cell.replace(/「.*」/, `「${line}」`));
      speaking(studio, { tool: "canvas_update_node", args: { id, rows } }, { reply: "第一句改好了。" });
      runs.push(await studio.run({ ...order, message: `第一句改成「${line}」 然后继续` }));
      // Hands the work back to the practice model. Otherwise the scripted one would go on
      // answering 「好的。」 and the resumed run would get nothing done.
      studio.prompter = () => undefined;
      runs.push(await studio.resume(runs.at(-1)!));
    }
    // Each wish leaves the number as it was, and only the resume after it moves on: 4 stays 4,
    // then `last`, which stays too, then 0.
    expect(runs.map(({ nextStage }) => nextStage)).toEqual([4, 4, last, last, 0]);
    expect(runs.map(({ waitsForWord }) => waitsForWord)).not.toContain(true);
    expect(studio.canvas.of("video").map(({ prompt }) => prompt.includes(LINE))).toEqual([true, false]);
  },
);

test("one that has gone on to the clip without its paper is not sent there again", async () => {
  const studio = openStudio();
  const order = { skillId: "baokuan-zhuanfen", message: "做一条涨粉视频", stepByStep: true };
  await studio.run(order);
  const [{ id, title, prompt }] = studio.canvas.of("image") as [Record<string, string>];
  // The clip gets a single reference picture, so every picture mark in the fixture's prompt has to
  // point at the first.
  const clip = { ...CLIP, prompt: CLIP.prompt.replace(/@图\d/g, "@图1"), reference_node_ids: [id] };
  speaking(
    studio,
    { tool: "generate_image", args: { title, prompt: `${prompt}，橘猫` } },
    { tool: "generate_video", args: clip },
  );
  const run = await studio.run({ ...order, message: "猫换成橘猫 然后继续" });
  expect([run.refusals, run.isStagePause, titles(studio, "video")]).toEqual([[], false, ["Clip01"]]);
});

test("what the program itself answers on a phone is no wish of its user's", async () => {
  const studio = openStudio();
  const channelContext = { channel: "weixin", targetKey: "w1", peerId: "w1", contextToken: "" } as const;
  const askQuestion = async () => "无法弹出按钮；请自行择优推进";
  await studio.run({ ...POXI, unattended: true, channelContext, askQuestion });
  // `readings` stays empty only if the automatic answer was never passed on to be interpreted as a
  // user's words.
  expect(studio.readings).toEqual([]);
});

test("plain approval of the pictures brings the clips", async () => {
  const studio = openStudio();
  expect((await answering(studio, "Stage 5", ["可以，做视频吧"])).refusals).toEqual([]);
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test("what else a refusal asks for is heard, too", async () => {
  const studio = openStudio();
  const record = { tool: "generate_audio", args: { prompt: "你好", voiceDesc: "沙哑" } };
  const steps: object[] = [record, { reply: "好的。" }];
  const { refusals } = await answering(studio, "Stage 3", ["女主换一个，先给婆婆配音"], () => {
    studio.prompter = () => steps.shift();
  });
  // The storyboard is still unconfirmed here, yet the recording that the user asked for in the
  // same breath must not be blocked.
  expect(refusals.join()).not.toContain("拦截");
});

test("after a refusal the model's own card confirms, too", async () => {
  const studio = openStudio();
  const card = { kind: "question", header: "分镜确认", question: "分镜这样可以了吗？" };
  const asking = { ...card, options: [{ label: "可以，开始出图" }, { label: "还要改" }] };
  const answers = ["不满意", "可以，开始出图"];
  const steps = [asking];
  const { refusals } = await studio.run({
    ...POXI,
    async askQuestion({ header, options }) {
      // Matches the stage's card as well as the model's own. The first takes 「不满意」, and only then
      // is the model given its card, which takes the approval.
      if (!header.includes("分镜确认")) return options[0]!.label;
      studio.prompter = () => steps.shift();
      return answers.shift()!;
    },
  });
  expect(refusals).toEqual([]);
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test.each([
  ["xiju-daihuo", "分镜确认", "第一句台词改成「今天这碗面我请大家吃」", "table"],
  ["shitidian-yinliu", "图片确认", "给女主换件红裙子", "image"],
])("%s asks again when its card %s was answered with a wish", async (skillId, header, wish, type) => {
  const studio = openStudio();
  const answers = [wish, ""];
  const { refusals } = await studio.run({
    ...POXI,
    skillId,
    // Other cards get their first option, and one without options gets a length. Both entries of
    // `answers` are gone only if the card in question was put twice.
    askQuestion: async (card) =>
      (card.header === header && answers.shift()) || (card.options[0]?.label ?? "30秒"),
  });
  expect([refusals, answers]).toEqual([[], []]);
  // Takes the words between the brackets without the brackets themselves, or else the dress: the
  // part of the wish that must show up on the canvas.
  const [shown] = wish.match(/(?<=「).*(?=」)|红裙子/)!;
  expect(JSON.stringify(studio.canvas.of(type))).toContain(shown);
});

test("a wish at a pause that the practice model does not understand is asked about, not answered with a refusal", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, stepByStep: true });
  const { reply } = await studio.run({ ...POXI, message: "老公也要出场", stepByStep: true });
  expect(reply).toContain("你想先改哪一处");
});

/** The host writes the clips with calls of its own. */
const speaking = (studio: Studio, ...steps: object[]) => {
  // Requests without a skill in their system text fall through to the practice model, so clips are
  // still written while the steps are scripted. Once the steps run out, the model just replies.
  studio.prompter = ({ system }) =>
    system.includes("<skill ") ? (steps.shift() ?? { reply: "好的。" }) : undefined;
  // This is the same array that the prompter shifts from, so a test can check afterwards that no
  // step is left.
  return steps;
};
/**
 * Gives one entry per clip: [] means that no clip exists yet, [false, false] that both were
 * written with the old look.
 */
const isRed = ({ canvas }: Studio) =>
  canvas.of("video").map(({ prompt }) => /female lead, (?:deep )?red/.test(prompt));

test("who has a picture that failed tried again has not agreed to clips with the old one", async () => {
  const { studio, order } = await pausedFilm();
  studio.canvas.refuses = lead.title;
  const steps = speaking(studio, DRAW, asking("要再试一次吗？", "再试一次", "先不改"), DRAW);
  const askQuestion = async () => {
    // The refusal is lifted while the card is being answered, so the first drawing fails and the
    // second succeeds.
    studio.canvas.refuses = "";
    return "再试一次";
  };
  const pause = await studio.run({ ...order, message: "女主换成穿红色风衣的", askQuestion });
  expect([steps.length, pause.isStagePause, isRed(studio)]).toEqual([0, true, []]);
  await studio.resume(pause);
  expect(isRed(studio)).toEqual([true, true]);
});

test("who does without another version that has failed goes on from the pause, and it is not drawn again", async () => {
  const { studio, order } = await pausedFilm();
  studio.canvas.refuses = lead.title;
  speaking(studio, DRAW, asking("要再试一次吗？", "再试一次", "就用原来的图"));
  const askQuestion = async () => "就用原来的图";
  const pause = await studio.run({ ...order, message: "女主换成穿红色风衣的", askQuestion });
  // The new version was declined, so the pause offers the old picture. The refusal stays in force,
  // and the resumed run must still get through to both clips.
  expect([pause.isStagePause, isRed(studio)]).toEqual([true, []]);
  await studio.resume(pause);
  expect(isRed(studio)).toEqual([false, false]);
});

test.each([
  [asking("换成什么样？", "红色风衣", "短发"), undefined],
  // What a yes means depends on the question.
  [asking("换成红色风衣可以吗？", "好的"), { film: "A", wants: "change" }],
])("nor has who only tells the model what to draw: %j", async (card, reading) => {
  const studio = openStudio();
  await studio.run({
    ...POXI,
    askQuestion: async ({ header, options }) => (header.startsWith("Stage 5") ? null : options[0]!.label),
  });
  const steps = speaking(studio, card, DRAW);
  const { headers } = await studio.run({
    ...POXI,
    message: "女主换一个",
    async askQuestion({ options }) {
      // Set only when the card is answered, so that the first message is not read this way.
      studio.reading = reading;
      return options[0]!.label;
    },
  });
  expect([steps, isRed(studio)]).toEqual([[], [true, true]]);
  expect(headers).toEqual([]);
});

test.each(["继续", "可以，往下做", "确认，生成视频节点"])(
  "who does not pay for another version of a picture goes on with what is there: %s",
  async (message) => {
    const { studio, order } = await pausedFilm();
    // Refusing the cost means that no new picture is made, and the run has to come back to its
    // pause and not hang on the unmet wish.
    const wish = { ...order, message: "给女主换件红裙子", confirm: async () => false };
    expect((await studio.run(wish)).isStagePause).toBe(true);
    await studio.run({ ...order, message });
    expect(isRed(studio)).toEqual([false, false]);
  },
);

test("another version that fails is tried once more, and then the pause comes with what is there", async () => {
  const { studio, order } = await pausedFilm();
  studio.canvas.refuses = lead.title;
  const pauses: unknown[] = [];
  for (const message of ["女主换成穿红色风衣的", "继续"]) {
    speaking(studio, DRAW, { reply: "没有画成。" });
    pauses.push((await studio.run({ ...order, message })).isStagePause);
  }
  // The canvas refuses the picture throughout. After the first failure the run is no stage pause,
  // after the second it is, and the third message then makes the clips with the old look.
  expect(pauses).toEqual([false, true]);
  await studio.run({ ...order, message: "继续" });
  expect(isRed(studio)).toEqual([false, false]);
});
