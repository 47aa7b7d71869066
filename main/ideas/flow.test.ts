/*
 * Plays whole runs of the blessing and growth skills and judges them by what a user would see: the
 * headers of the questions, the cards offered, and the pictures and clips on the canvas. A test
 * scripts the model through studio.prompter and the understanding of a message through
 * studio.reading, where an Error stands for a reading that fails. Runs in one studio share its
 * canvas, saved films and idea files, so a second message can continue, change or follow the first
 * film. A new studio starts without any of these.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { QuestionCard } from "../../common/records/agent";
import type { Asked } from "../../practice/chat/asked";
import { ideaCards } from "../../practice/chat/idea-cards";
import { ideaAnswer } from "../../practice/chat/ideas";
import { openStudio, type Studio } from "../../tests/support/studio";
import type { AgentRunInput } from "../agent/run/state";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { KEEP_GROWTH_IDEA } from "./growth/messages";
import { USER_FIRST } from "./hosting";

/**
 * The 45 seconds are named in the order, so no question about the length comes before the cards,
 * and the film has three clips of 15 seconds.
 */
const BLESSING = { skillId: "caishen-laicai", message: "生成祝福视频。角色：财神。时长：45秒。" };
/**
 * Blessing prompts for new cards carry this key. Tests that script the model let such requests
 * pass with undefined, or a step meant for the film would be spent on writing cards.
 */
const isWriter = ({ text }: Asked) => text.includes("recentIdeasToAvoid");
/**
 * Finds the turns that tell the model which idea was chosen, so that tests can see whether there
 * is one, and only one.
 */
const contextsIn = ({ turns }: Asked) => turns.filter(({ text }) => text.startsWith("【本次选定的"));

// A blessing is cut into clips of 15 seconds, so 45 seconds give three, while a growth video of 30
// seconds stays one clip. Without a length in the message the blessing here gets 15 seconds.
test.each([
  ["fozu-qifu", "生成祝福视频", [15]],
  [BLESSING.skillId, BLESSING.message, [15, 15, 15]],
  ["mengwa-mengchong", "做一条 15 秒的", [15]],
  ["jingyan-fenxiang", "做一条 30 秒横屏的", [30]],
])("%s reaches its video nodes with a user and without one", async (skillId, message, seconds) => {
  const isBlessing = message.includes("祝福");
  // The second pass has nobody to press a button, and no way to ask; the film has to come out the
  // same.
  for (const who of [{}, { unattended: true, askQuestion: undefined }]) {
    const studio = openStudio();
    expect(await studio.run({ skillId, message, ...who })).toMatchObject({
      stopReason: "reply",
      refusals: [],
    });
    expect(studio.canvas.of("video").map((node) => node.seconds)).toEqual(seconds);
    expect(studio.canvas.of("image")).toHaveLength(1);
    // The history has to hold a card from the writer. A film made from a library card alone would
    // not show that the writer's answers pass their checks.
    expect(
      readFileSync(join(studio.folder, `${isBlessing ? "blessing" : "growth"}-ideas.json`), "utf8"),
    ).toContain('"source":"ai"');
  }
});

test("a run that goes on keeps its card and the length that was answered", async () => {
  const studio = openStudio();
  // Cards can still be written, so the run gets past its questions before the 402 error breaks it.
  studio.prompter = (asked) =>
    isWriter(asked) ? undefined : Promise.reject(Object.assign(new Error("额度不足"), { status: 402 }));
  const broke = await studio.run({ ...BLESSING, message: "生成祝福视频" }, ["30秒"]);
  // One question is for the length, which this message leaves open, and one for the cards. After
  // the break neither may come again, and 30 seconds give two clips.
  expect(broke.asked).toHaveLength(2);
  studio.prompter = () => undefined;
  expect(await studio.resume(broke)).toMatchObject({ stopReason: "reply", asked: [], refusals: [] });
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test("a film without its clips is half done, and goes on without a second picture", async () => {
  const studio = openStudio();
  const { call } = studio.canvas;
  // Only the creation of video nodes fails; all other calls reach the real canvas function, so the
  // first frame exists when the run ends half done.
  studio.canvas.call = async (tool, args = {}) =>
    args.kind === "video" ? { ok: false, error: "磁盘已满", node_id: undefined } : call(tool, args);
  const half = await studio.run(BLESSING);
  expect(half).toMatchObject({ stopReason: "reply", resumable: true });
  studio.canvas.call = call;
  expect(await studio.resume(half)).toMatchObject({ resumable: false, asked: [] });
  // One picture in all shows that the resumed run used the frame that was already there.
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([1, 3]);
});

test.each([
  [BLESSING, 3],
  [{ skillId: "lizhi-qingxing", message: "做一条" }, 1],
])(
  "an idea whose first frame could not be made is no finished film, and is not lost: %j",
  async (film, clips) => {
    const studio = openStudio();
    // Refuses the first frame, so the film has an idea but neither picture nor clips, and must
    // still count as resumable.
    studio.canvas.refuses = "@图1";
    const failed = await studio.run(film);
    expect(failed).toMatchObject({ stopReason: "reply", resumable: true });
    studio.canvas.refuses = "";
    const { headers } = await studio.resume(failed);
    // The growth film may ask about its first frame once that exists. Any other header would mean
    // that the idea was lost and cards were drawn again.
    expect(headers.filter((header) => !header.includes("第4步"))).toEqual([]);
    expect(studio.canvas.of("video")).toHaveLength(clips);
  },
);

/**
 * Headers are compared word for word in the tests below, and stopAt uses them to find its
 * question. The growth skill has one header for the first cards of a film and another for cards
 * that replace an idea.
 */
const CARDS = "抽一组祝福创意";
const GROWTH_CARDS = "第2步 | 选子标签与抽卡创意（4选1）";
const OTHER_CARDS = "换一套创意 | 重新抽卡（4选1）";
const STEP_4 = "第4步 | 确认首帧图 @图1 并生成视频";
const GROWTH = { skillId: "mengwa-mengchong", message: "做一条 30 秒横屏的" };
/**
 * Reduces the clips to length and ratio in canvas order, so one comparison covers number, form and
 * sequence.
 */
const clipsOf = ({ canvas }: Studio) => canvas.of("video").map(({ seconds, ratio }) => [seconds, ratio]);
/**
 * A blessing of 30 seconds is two of these, whereas a wide growth video of 30 seconds is the
 * single clip below.
 */
const CLIP = [15, "9:16"];
const WIDE_CLIP = [30, "16:9"];

/** The user presses stop at the question with this header. */
const labelsOf = ({ options }: QuestionCard) => options.map(({ label }) => label);

/** Answers also what there was to choose from. */
async function stopAt(studio: Studio, input: Partial<AgentRunInput>, header: string) {
  const stop = new AbortController();
  let shown: string[] = [];
  const { stopReason } = await studio.run({
    ...input,
    signal: stop.signal,
    // Each question overwrites what was shown, so after the stop it holds the labels of the
    // question that was stopped at. Earlier questions get their first option. An option is
    // returned even after the abort, so it is the signal and not a lack of answer that ends the
    // run.
    async askQuestion(card) {
      shown = labelsOf(card);
      if (card.header === header) stop.abort();
      return card.options[0].label;
    },
  });
  return { stopReason, shown };
}

/** The model's first step opens the skill. */
function openingSkill(studio: Studio, id: string) {
  // There is only one step. After it shift gives undefined, and the model's usual answers take
  // over, as they do at once for requests to the writer.
  const steps = [{ tool: "load_skill", args: { id } }];
  studio.prompter = (asked) => (isWriter(asked) ? undefined : steps.shift());
}
const IN_CHAT = {
  unattended: true,
  channelContext: { channel: "weixin" as const, targetKey: "a", peerId: "a", contextToken: "" },
  // The answer fits none of the options offered, so the run has to choose a card by itself instead
  // of matching a label.
  askQuestion: async () => "【系统自动答复】无法弹出交互按钮；请自行择优推进。",
};

// The first message names 30 seconds, which gives two clips. The others name no length: there the
// blessing gets 15 seconds, and the motivational video 30 in upright form.
test.each([
  ["guanyin-songyuan", "做一条观音祝福视频，30秒", [CLIP, CLIP]],
  ["fozu-qifu", "做一条佛祖祝福视频", [CLIP]],
  ["lizhi-qingxing", "做一条励志视频", [[30, "9:16"]]],
])(
  "a chat, where nobody can choose, gets its film from a card that is chosen for it: %s",
  async (id, message, clips) => {
    const studio = openStudio();
    openingSkill(studio, id);
    expect(await studio.run({ message, ...IN_CHAT })).toMatchObject({ stopReason: "reply", refusals: [] });
    expect(clipsOf(studio)).toEqual(clips);
    // There the skill is never chosen beforehand.
    openingSkill(studio, id);
    await studio.run({ message: "这条不喜欢，重新抽卡", ...IN_CHAT });
    // Asking for new cards makes a second film of the same form beside the first, so pictures and
    // clips are both doubled.
    expect([studio.canvas.of("image").length, clipsOf(studio)]).toEqual([2, [...clips, ...clips]]);
  },
);

// Both prices lie above the 10 credits that the message may cost. The last row differs in that the
// model marks its reply as not done; the run still has to end with it.
test.each([
  ["caishen-laicai", "做一条 30 秒的财神祝福视频", "共约 25 点", { reply: "超过了每条消息的积分上限。" }],
  ["lizhi-qingxing", "做一条励志视频", "共约 13 点", { reply: "超过了每条消息的积分上限。" }],
  ["lizhi-qingxing", "做一条励志视频", "共约 13 点", { reply: "点数不够，你调高后我再做。", done: false }],
])(
  "in a chat a film that is too dear for its message ends before its first frame: %s %s %s %j",
  async (id, message, price, said) => {
    const studio = openStudio();
    openingSkill(studio, id);
    // Keeps the prompter that opens the skill, because the one below replaces it and calls it for
    // requests that do not name the price.
    const { prompter } = studio;
    studio.prompter = (asked) => (asked.text.includes(price) ? said : prompter(asked));
    const { stopReason, reply } = await studio.run({ message, ...IN_CHAT, maxCredits: 10 });
    expect([stopReason, reply]).toEqual(["reply", said.reply]);
    // Not even the first frame may be there: the price has to reach the model before anything is
    // bought.
    expect(studio.canvas.nodes).toEqual([]);
  },
);

test.each([{}, IN_CHAT, { unattended: true }])(
  "a skill that the model has opened for a mere text asks nothing and makes nothing: %j",
  async (who) => {
    const studio = openStudio();
    openingSkill(studio, "guanyin-songyuan");
    // The skill is open, but the message is read as wanting something else. That has to prevent
    // cards and pictures, with a user, in a chat and in a task alike.
    studio.reading = { wants: "other" };
    const { asked } = await studio.run({ message: "写一段观音祝福的朋友圈文案", ...who });
    expect([asked, studio.canvas.nodes]).toEqual([[], []]);
  },
);

test.each([
  [{ ...BLESSING, message: "生成祝福视频。角色：财神。时长：30秒。" }, CARDS, [CLIP, CLIP]],
  [GROWTH, GROWTH_CARDS, [WIDE_CLIP]],
])(
  "who has stopped at the cards gets them again with 继续, for the same film: %j",
  async (film, cards, clips) => {
    // The second pass chooses no skill, so the film must be found again from the conversation and
    // from what was saved.
    for (const skillId of [film.skillId, ""]) {
      const studio = openStudio();
      const { stopReason, shown } = await stopAt(studio, film, cards);
      expect(stopReason).toBe("cancelled");
      const history = [{ role: "user" as const, content: film.message }];
      const { headers, asked } = await studio.run({ skillId, message: "继续", history });
      // Equal labels prove that the same cards came back and no new ones were drawn.
      expect([headers[0], labelsOf(asked[0]), clipsOf(studio)]).toEqual([cards, shown, clips]);
    }
  },
);

test.each([
  ["都不喜欢，换几个", "change", false],
  ["第一张不错", "go_on", true],
])(
  "what is said of the cards at which a film was stopped keeps its form: %s",
  async (message, wants, isSame) => {
    // Both films name their form only in the first order. The reading below gives an empty form,
    // so 30 seconds wide and 45 seconds upright have to come from the stopped film.
    for (const [film, cards, clips] of [
      [GROWTH, GROWTH_CARDS, [WIDE_CLIP]],
      [BLESSING, CARDS, [CLIP, CLIP, CLIP]],
    ] as const) {
      const studio = openStudio();
      const { shown } = await stopAt(studio, film, cards);
      studio.reading = { film: 1, wants, form: "" };
      // Even with other cards the growth film shows its first header again, as no idea had been
      // chosen that could be replaced.
      const { headers, asked } = await studio.run({ ...film, message });
      expect([headers[0], labelsOf(asked[0])[0] === shown[0], clipsOf(studio)]).toEqual([
        cards,
        isSame,
        clips,
      ]);
    }
  },
);

// A blessing card is written for a fixed number of segments. Going from 45 to 30 seconds takes it
// from three to two, so the old cards no longer fit; a wish for another ratio leaves them usable.
test.each([
  ["生成祝福视频，45 秒", "改成半分钟的", false, [CLIP, CLIP]],
  ["生成祝福视频，45 秒", "可以，15 秒的", false, [CLIP]],
  // A blessing is always upright.
  ["生成祝福视频，半分钟", "要横屏的", true, [CLIP, CLIP]],
])(
  "a blessing's length is read in any words, and only another one replaces its cards: %s, %s",
  async (order, message, isSame, clips) => {
    for (const skillId of [BLESSING.skillId, ""]) {
      const studio = openStudio();
      const { shown } = await stopAt(studio, { ...BLESSING, message: order }, CARDS);
      const { headers, asked } = await studio.run({ skillId, message });
      const isShown = labelsOf(asked[0])[0] === shown[0];
      // The cards have to be the only question: the length was understood from the message and is
      // not asked for.
      expect([headers, isShown, clipsOf(studio)]).toEqual([[CARDS], isSame, clips]);
    }
  },
);

test.each([
  ["能做一条 30 秒横屏纯音乐的萌宠视频吗？", GROWTH.skillId, GROWTH_CARDS, [WIDE_CLIP]],
  ["能做一条 45 秒的吗？送给奶奶", "fozu-qifu", CARDS, [CLIP, CLIP, CLIP]],
])(
  "who repeats a wish that could not be read gets what it has named: %s",
  async (content, skillId, cards, clips) => {
    for (const message of ["继续", "再试一次"]) {
      const studio = openStudio();
      // The first order is never understood here, yet the length and ratio it names must still
      // count when the user only says 继续 or 再试一次.
      studio.reading = new Error("没有回应");
      await studio.run({ skillId, message: content });
      studio.reading = undefined;
      const history = [{ role: "user" as const, content }];
      const { headers } = await studio.run({ skillId, message, history });
      expect([headers[0], clipsOf(studio)]).toEqual([cards, clips]);
    }
  },
);

test.each([BLESSING, GROWTH])(
  "who names another length and stops at the cards gets it with 继续: %j",
  async (film) => {
    const isBlessing = film === BLESSING;
    for (const header of isBlessing ? [CARDS] : [GROWTH_CARDS, OTHER_CARDS]) {
      const studio = openStudio();
      // The header for replacement cards only appears once a film has an idea, so in that case the
      // first film is made to its end before another is wished for.
      await (header === OTHER_CARDS ? studio.run(film) : stopAt(studio, film, header));
      // A finished first film already has clips. Cutting them off leaves only those of the film
      // with the new length.
      const before = clipsOf(studio).length;
      await stopAt(studio, { ...film, message: "换一批创意，15 秒的" }, header);
      await studio.run({ ...film, message: "继续" });
      // Only the length was changed by the message, so the growth video stays wide as it was first
      // ordered.
      expect(clipsOf(studio).slice(before)).toEqual([isBlessing ? CLIP : [15, "16:9"]]);
    }
  },
);

test.each([
  ["生成祝福视频", ["30秒"]],
  ["生成祝福视频，30 秒", []],
])(
  "cards that could not be drawn come with 继续, in the length that was said: %s",
  async (message, answers) => {
    const studio = openStudio();
    const history = join(studio.folder, "blessing-ideas.json");
    // This is not JSON, so reading the history throws and no cards can be drawn. Writing an empty
    // object below makes the next draw possible.
    writeFileSync(history, "坏");
    const film = { ...BLESSING, message };
    expect((await studio.run(film, answers)).reply).toContain("请重试");
    writeFileSync(history, "{}");
    // Cards are the only question. In the first row the length was given as an answer and not in
    // the message, and it must have been kept in spite of the failed draw.
    expect((await studio.run({ ...film, message: "继续" })).headers).toEqual([CARDS]);
    expect(clipsOf(studio)).toEqual([CLIP, CLIP]);
  },
);

test("cards whose writing was stopped say so", async () => {
  const studio = openStudio();
  const stop = new AbortController();
  // The first request to reach the model is the one for cards, so the stop falls into their
  // writing. With void the prompter returns undefined.
  studio.prompter = () => void stop.abort();
  const { refusals } = await studio.run({ ...BLESSING, signal: stop.signal });
  expect(refusals).toEqual(["blessing-ideas: 已停止"]);
});

test("what is made beside a blessing that waits has a form of its own", async () => {
  const studio = openStudio();
  // Declining leaves the blessing with an idea but without clips, so it is still waiting when the
  // next message comes.
  await studio.run({ ...BLESSING, confirm: async () => false });
  studio.reading = { film: 1, wants: "other" };
  // Neither 10 seconds nor 16:9 would suit a blessing. The values must reach the canvas unchanged,
  // as this clip does not belong to the waiting film.
  const args = { prompt: "海浪拍岸", title: "海浪", seconds: 10, ratio: "16:9" };
  const steps = [{ tool: "generate_video", args }];
  studio.prompter = () => steps.shift();
  await studio.run({ ...BLESSING, message: "顺便做个 10 秒横屏的海浪视频" });
  expect(clipsOf(studio)).toEqual([[10, "16:9"]]);
});

// A number of seconds is not always a length: 前 15 秒 and 最后 15 秒 speak of a part of the film and
// leave it as long as it was. A real change brings new cards for a blessing, whose lines are
// written for its segments, while the growth video goes straight back to its first frame.
test.each([
  [BLESSING, "改成 15 秒的", [CARDS], [CLIP]],
  [BLESSING, "改成半分钟的", [CARDS], [CLIP, CLIP]],
  [BLESSING, "可以，15 秒的", [CARDS], [CLIP]],
  [BLESSING, "首帧亮一点，前 15 秒拜财神", [], [CLIP, CLIP, CLIP]],
  [GROWTH, "最后 15 秒猫咪才醒", [STEP_4], [WIDE_CLIP]],
  // An idea for a growth video is of no length.
  [GROWTH, "改成 15 秒的", [STEP_4], [[15, "16:9"]]],
])("before it has clips, %j gets another length: %s", async (film, message, headers, clips) => {
  const studio = openStudio();
  await studio.run({ ...film, confirm: async () => false });
  expect((await studio.run({ ...film, message })).headers).toEqual(headers);
  expect(clipsOf(studio)).toEqual(clips);
});

test.each([
  ["做一条猫咪视频，不要横屏", "30秒，竖屏", [[30, "9:16"]]],
  ["做一条 15 秒横屏的", undefined, [[15, "16:9"]]],
  ["算了，点错了", undefined, []],
])("a first message is read before any idea is drawn: %s", async (message, form, clips) => {
  const studio = openStudio();
  // The first row has a form that was read for it. The second has none, so its 15 seconds and wide
  // ratio must come from the words of the message.
  studio.reading = { wants: clips.length > 0 ? "new" : "other", form };
  const { headers } = await studio.run({ ...GROWTH, message });
  // One reading per message is enough. A message that wants no film gets neither a question nor a
  // clip.
  expect([headers.length > 0, clipsOf(studio), studio.readings.length]).toEqual([clips.length > 0, clips, 1]);
});

// A task has nobody to ask, so a film is made even where the reading says other. The first two
// rows send the same words: a reading of 竖屏 gives an upright clip, and a failed one leaves the
// clip at 16:9.
test.each([
  [GROWTH, "做一条猫咪视频，不要横屏", { wants: "other", form: "竖屏" }, [[15, "9:16"]]],
  [GROWTH, "做一条猫咪视频，不要横屏", new Error("没有回应"), [[15, "16:9"]]],
  [BLESSING, "做一条半分钟的祝福", { wants: "new", form: "30秒" }, [CLIP, CLIP]],
])(
  "a task's film has the form that is read of its order: %j, %s, %j",
  async (film, message, reading, clips) => {
    const studio = openStudio();
    studio.reading = reading;
    await studio.run({ ...film, message, unattended: true });
    expect(clipsOf(studio)).toEqual(clips);
  },
);

test("before it has clips, a wide film becomes upright for whoever asks why it is wide", async () => {
  const studio = openStudio();
  await studio.run({ ...GROWTH, confirm: async () => false });
  studio.reading = { film: 1, wants: "change", form: "竖屏" };
  await studio.run({ ...GROWTH, message: "怎么是横屏的？我要竖屏" });
  // Only the ratio changes. The 30 seconds, which the second message does not repeat, are kept.
  expect(clipsOf(studio)).toEqual([[30, "9:16"]]);
});

// 换一套 occurs in both answers. Said of the cat's clothes it changes the picture and the same
// question returns; said of the whole idea it leads to other cards.
test("at the first frame a wish for it keeps the idea, and who dislikes that gets cards", async () => {
  const studio = openStudio();
  const { headers } = await studio.run(GROWTH, ["", "给猫换一套衣服", "这套不好看，换一套"]);
  expect(headers).toEqual([GROWTH_CARDS, STEP_4, STEP_4, OTHER_CARDS, STEP_4]);
  expect(studio.canvas.of("image")[1]!.prompt).toContain("换一套衣服");
});

test("other cards at the first frame come in the form that is wished for with them, or the old idea does", async () => {
  const film = { skillId: "lizhi-qingxing", message: "做一条30秒的涨粉视频" };
  const answers = ["", "换一套创意，要横屏的"];
  const studio = openStudio();
  await studio.run(film, [...answers]);
  // The first picture was drawn before the wish for a wide film, and the second one after it.
  expect(studio.canvas.of("image").map(({ ratio }) => ratio)).toEqual(["9:16", "16:9"]);
  expect(clipsOf(studio)).toEqual([WIDE_CLIP]);

  const other = openStudio();
  // Keeping the old idea does not undo the wish for a wide film: the clip is 16:9, and the model
  // is told to draw the frame again in that ratio only.
  await other.run(film, [...answers, KEEP_GROWTH_IDEA]);
  expect(clipsOf(other)).toEqual([WIDE_CLIP]);
  const said = other.requests.at(-1)!.turns.map(({ text }) => text);
  expect(said).toContainEqual(expect.stringContaining("@图1 只照 16:9 重画"));
});

test("who presses the option for other cards gets them, however the model has worded it", async () => {
  const studio = openStudio();
  const label = "不要这个，换别的创意";
  studio.prompter = (asked) => {
    const answer = ideaAnswer(asked) as { options?: object[] } | undefined;
    // Replaces the third option of each question that the model asks by one with other words.
    // Answers without options pass unchanged.
    answer?.options?.splice(2, 1, { label });
    return answer;
  };
  const { headers } = await studio.run(GROWTH, ["", label]);
  expect(headers).toEqual([GROWTH_CARDS, STEP_4, OTHER_CARDS, STEP_4]);
});

test("a wide film that becomes upright at its first frame, or when it is done, is narrated", async () => {
  const studio = openStudio();
  await studio.run(GROWTH, ["", "改成竖屏的"]);
  expect(studio.canvas.of("image").map(({ ratio }) => ratio)).toEqual(["16:9", "9:16"]);
  // The film was ordered wide and only became upright at its first frame, so the dialogue must
  // have been added on the way.
  expect(studio.canvas.of("video")).toMatchObject([{ ratio: "9:16", dialogue: expect.any(String) }]);

  await studio.run({ ...GROWTH, message: "再做一条 30 秒横屏的" });
  for (const message of ["竖屏的要另外收费吗？", "改成竖屏"]) {
    // Both readings name 竖屏. Only what is wanted differs, so a question about upright films must
    // not alter the wide clip, and the order that follows must.
    studio.reading = { wants: message.endsWith("？") ? "other" : "change", form: "竖屏" };
    await studio.run({ ...GROWTH, message });
    const { prompt } = studio.canvas.of("video").at(-1)!;
    expect(prompt.includes("speaks in Chinese")).toBe(message === "改成竖屏");
  }
});

test.each([BLESSING, GROWTH])("each of three films keeps a first frame of its own: %j", async (film) => {
  const studio = openStudio();
  const { asked } = await studio.run(film);
  for (const message of ["再做一条", "再来一条"]) await studio.run({ ...film, message });
  // The label of the first card offered is the title of the first film, as that card was chosen.
  // Naming it must reach this film although two newer ones exist.
  await studio.run({ ...film, message: `《${labelsOf(asked[0]!)[0]}》的首帧换成雨后的荷塘` });
  // On the canvas a picture takes the place of one with the same title.
  const [first, second, third, redrawn] = studio.canvas.of("image").map(({ title }) => title);
  // Three different titles show that no film has overwritten the frame of another. The redrawn
  // frame bears the first title again, so it replaces the right one.
  expect([new Set([first, second, third]).size, redrawn]).toEqual([3, first]);
});

test("a first frame that a model asks for twice in one step is bought once", async () => {
  const studio = openStudio();
  studio.prompter = (asked) => {
    const answer = ideaAnswer(asked) as { tool?: string } | undefined;
    // Puts the same call twice into one step. Checks that only look at finished pictures would not
    // see the first call yet.
    return answer?.tool === "generate_image" ? { tools: [answer, answer] } : answer;
  };
  await studio.run(BLESSING);
  expect(studio.canvas.of("image")).toHaveLength(1);
});

test("a first frame that has no film's name in its title is still replaced by its new version", async () => {
  const studio = openStudio();
  await studio.run(BLESSING);
  const { title } = studio.canvas.of("image")[0]!;
  // Replaces the title everywhere in the saved film by working on its text, so the keys under
  // which pictures are kept change along with the values.
  const film = JSON.stringify(studio.runStore.load("film-run-1")).replaceAll(title, "@图1_首帧");
  studio.runStore.save("film-run-1", JSON.parse(film));
  await studio.run({ ...BLESSING, message: "首帧换成雨后的荷塘" });
  // Adding the film's name now would give the new frame another title than the old one, and the
  // old one would stay in use.
  expect(studio.canvas.of("image").at(-1)!.title).toBe("@图1_首帧");
});

test("a picture that is wanted before any film is no part of one", async () => {
  const studio = openStudio();
  studio.reading = { wants: "other" };
  const steps = [{ tool: "generate_image", args: { prompt: "莲花", title: "莲花" } }];
  studio.prompter = () => steps.shift();
  const { asked, refusals } = await studio.run({ ...BLESSING, message: "能先画一朵莲花看看吗？" });
  // The picture is made without cards and without a refusal, although the skill is chosen and
  // would normally begin with an idea.
  expect([asked, refusals, studio.canvas.nodes.length]).toEqual([[], [], 1]);
});

test.each([
  ["要 30 秒的", { film: 1, wants: "change" }, [CARDS], [CLIP, CLIP, CLIP]],
  ["第一条的台词短一点", { film: 2, wants: "change" }, [], [CLIP]],
])(
  "after a stop at the cards of a second film a wish is for the one that it means: %s",
  async (message, reading, headers, clips) => {
    const studio = openStudio();
    const { skillId } = BLESSING;
    await studio.run({ skillId, message: "做一条 15 秒的" });
    // Now there are two films: a finished one with one clip, and a newer one that has no idea yet.
    await stopAt(studio, { skillId, message: "再做一条 15 秒的" }, CARDS);
    studio.reading = reading;
    expect((await studio.run({ skillId, message })).headers).toEqual(headers);
    // The newest film is listed first, so film 1 is the one stopped at its cards and film 2 the
    // finished one. Having no title yet, the new one goes by 新片.
    expect(studio.readings.map(({ text }) => text).join("\n")).toMatch(/A\. 新片.*\nB\. 《/);
    // In the first row the new film grows to 30 seconds, and its two clips join the one that was
    // there. In the second the finished film is changed, and no clip is added.
    expect(clipsOf(studio)).toEqual(clips);
  },
);

// The last two rows contain words that could be taken for a wish for cards: 换一套 is about clothes,
// and 重新抽卡 is negated. Neither may open them.
test.each([
  [BLESSING, "换一批创意", [CARDS], [CLIP, CLIP, CLIP]],
  [BLESSING, "这张不喜欢，重新抽卡，做 15 秒的", [CARDS], [CLIP]],
  [BLESSING, "换个故事", [CARDS], [CLIP, CLIP, CLIP]],
  [GROWTH, "换一套创意", [OTHER_CARDS, STEP_4], [WIDE_CLIP]],
  [GROWTH, "换一批", [OTHER_CARDS, STEP_4], [WIDE_CLIP]],
  [GROWTH, "换个创意，做 15 秒的", [OTHER_CARDS, STEP_4], [[15, "16:9"]]],
  [GROWTH, "宝宝换一套衣服", [], []],
  [GROWTH, "不要重新抽卡，首帧亮一点", [], []],
])(
  "for a film that is done, %j, other cards come when they are asked for: %s",
  async (film, message, headers, clips) => {
    const studio = openStudio();
    await studio.run(film);
    const before = clipsOf(studio);
    expect((await studio.run({ ...film, message })).headers).toEqual(headers);
    // The clips of the finished film stay where they are. Another idea makes a new film behind
    // them, in the old form unless the message names another length.
    expect(clipsOf(studio)).toEqual([...before, ...clips]);
  },
);

test("other cards come before the first frame is paid, and a film stays as it is when its user stops there", async () => {
  const studio = openStudio();
  await studio.run({ ...BLESSING, confirm: async () => false });
  const message = "换一批创意";
  expect((await studio.run({ ...BLESSING, message })).headers).toEqual([CARDS]);
  const made = () => [studio.canvas.of("image").length, clipsOf(studio).length];
  // The declined run left no picture behind. The one counted here belongs to the second idea.
  expect(made()).toEqual([1, 3]);
  // Twice the user stops at other cards and then asks for a new frame. Each time one picture is
  // added and no clip, so the finished film is still the one that is meant.
  for (const images of [2, 3]) {
    await stopAt(studio, { ...BLESSING, message }, CARDS);
    expect((await studio.run({ ...BLESSING, message: "首帧换成雨后的荷塘" })).headers).toEqual([]);
    expect(made()).toEqual([images, 3]);
  }
  // 第 15 秒 is a moment in the film and no length, so no cards may come.
  expect((await studio.run({ ...BLESSING, message: "第 15 秒的画面亮一点" })).headers).toEqual([]);
  expect(made()).toEqual([3, 3]);
});

test("another idea can also be had for a first frame that was redrawn in a film that is done", async () => {
  const studio = openStudio();
  await studio.run(GROWTH);
  const [first] = studio.canvas.of("video");
  let hasAsked = false;
  studio.prompter = ({ text }) => {
    // Waits until the model is told that the clips use the new picture, and then asks only once.
    // Without the flag the same words in the conversation would bring the question back at each
    // request.
    if (hasAsked || !text.includes("视频节点已改用新图")) return undefined;
    hasAsked = true;
    return {
      kind: "question",
      header: STEP_4,
      question: "满意吗？",
      options: ["满意", "换一套创意重出 @图1"],
    };
  };
  const message = "首帧换成雨后的荷塘";
  const { headers } = await studio.run({ ...GROWTH, message }, ["换一套创意重出 @图1"]);
  expect(headers).toEqual([STEP_4, OTHER_CARDS, STEP_4]);
  const [, redrawn, another] = studio.canvas.of("image");
  // The finished film keeps its clip, now with the redrawn frame, and the other idea gets a clip
  // and a picture of its own.
  expect(studio.canvas.of("video")).toMatchObject([
    { id: first.id, reference_node_ids: [redrawn.id] },
    { reference_node_ids: [another.id] },
  ]);
});

// The first three messages speak about the finished film and may not open cards. The others ask
// for a film, either in so many words or by naming someone new to send it to.
test.each([
  ["第二段的台词短一点", []],
  ["谢谢，很好", []],
  ["把两段拼起来", []],
  ["再做一条短一点的，15 秒", [CARDS]],
  ["送给改行开面馆的老王，15 秒", [CARDS]],
  ["照祝福 1 的样子帮我做一条，换个场景，15 秒", [CARDS]],
  ["生成祝福视频。角色：财神。时长：15秒。", [CARDS]],
])("the skill is still chosen when its film is done, and the user says: %s", async (message, asked) => {
  const studio = openStudio();
  await studio.run(BLESSING);
  const { length } = studio.canvas.nodes;
  const { headers } = await studio.run({ ...BLESSING, message });
  expect(headers).toEqual(asked);
  // Only a new film adds nodes; changes to the finished one leave their number as it was.
  expect(studio.canvas.nodes.length > length).toBe(asked.includes(CARDS));
});

test.each([
  [BLESSING, "", 3],
  [{ skillId: "lizhi-qingxing", message: "做一条" }, "lizhi-qingxing", 1],
])("whoever writes 继续 after a break gets the film that was begun: %j", async (film, skillId, clips) => {
  const studio = openStudio();
  // Breaks the run only after a turn shows that the first frame was asked for, so there is a
  // picture that would be bought twice if the film began anew.
  studio.prompter = ({ turns }) =>
    turns.some(({ text }) => text.startsWith("[tool:generate_image]"))
      ? Promise.reject(Object.assign(new Error("额度不足"), { status: 402 }))
      : undefined;
  expect(await studio.run(film)).toMatchObject({ stopReason: "error" });
  studio.prompter = () => undefined;
  const history = [{ role: "user" as const, content: film.message }];
  const { headers, credits } = await studio.run({ skillId, message: "继续", history });
  expect(headers.filter((header) => !header.includes("第4步"))).toEqual([]);
  // One picture in all and a cost of 0 for the second run show that the frame was taken over from
  // the first.
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length, credits]).toEqual([
    1,
    clips,
    0,
  ]);
});

test.each([
  [BLESSING, 3],
  [{ skillId: "lizhi-qingxing", message: "做一条" }, 1],
])("a first frame that arrives after the break is not bought again: %j", async (film, clips) => {
  // Both ways back are tried: resuming the broken run, and a new message that says 继续. Either has
  // to find the picture that landed after the break.
  for (const isResumed of [true, false]) {
    const studio = openStudio();
    studio.canvas.delays = "@图1";
    const broke = await studio.run(film);
    studio.canvas.delays = "";
    const history = [{ role: "user" as const, content: film.message }];
    const ended = await (isResumed
      ? studio.resume(broke)
      : studio.run({ skillId: film.skillId, message: "继续", history }));
    expect(ended).toMatchObject({ stopReason: "reply", refusals: [] });
    expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([1, clips]);
  }
});

test("who answers a model that asked in plain words goes on with the same film", async () => {
  const studio = openStudio();
  const film = { skillId: "lizhi-qingxing", message: "做一条" };
  // The model ends with a plain reply where a question card was expected. There are no clips yet,
  // so the film must still count as half done.
  studio.prompter = ({ turns }) =>
    turns.some(({ text }) => text.startsWith("[tool:generate_image]"))
      ? { reply: "首帧已经在画布上，满意吗？" }
      : undefined;
  expect(await studio.run(film)).toMatchObject({ stopReason: "reply", resumable: true });
  studio.prompter = () => undefined;
  const history = [{ role: "user" as const, content: film.message }];
  // No skill is chosen here, so the answer can only be tied to the film by what was saved and said
  // before.
  await studio.run({ message: "满意，生成视频吧", history });
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([1, 1]);
});

test("a damaged pool is empty; a damaged history stops the draw and is not written over", async () => {
  const studio = openStudio();
  // The pool is only a store of spare cards, so an unreadable one counts as empty and new cards
  // are written.
  writeFileSync(join(studio.folder, "blessing-ideas.pool.json"), "{");
  expect(await studio.run(BLESSING)).toMatchObject({ stopReason: "reply" });
  const history = join(studio.folder, "growth-ideas.json");
  const other = openStudio();
  const file = join(other.folder, "blessing-ideas.json");
  writeFileSync(file, '{"财神":[');
  expect(await other.run(BLESSING)).toMatchObject({
    reply: "暂时无法保存或读取抽卡记录。请重试。",
    asked: [],
  });
  // The file must be left exactly as it was. A draw that began with an empty history would
  // overwrite the picks it still contains.
  expect(readFileSync(file, "utf8")).toBe('{"财神":[');

  writeFileSync(history, "[");
  // Forgets the requests of the blessing, so that the check below sees only those of the growth
  // video.
  studio.requests.length = 0;
  await studio.run({ skillId: "lizhi-qingxing", message: "做一条" });
  // The skill's own flow takes over.
  expect(studio.requests.flatMap(contextsIn)).toEqual([]);
  expect(readFileSync(history, "utf8")).toBe("[");
});

test("a card that was picked is not shown again, also when the history is damaged", async () => {
  const studio = openStudio();
  await studio.run(BLESSING);
  const file = (name: string) => join(studio.folder, name);
  const pool = () => readFileSync(file("blessing-ideas.pool.json"), "utf8");
  // Splitting gives one part more than there are matches, so more than 4 parts means at least four
  // cards that were never shown. That is a full showing, and the next draw needs neither the model
  // nor the history.
  await expect.poll(() => pool().split('"shown":0').length).toBeGreaterThan(4);
  writeFileSync(file("blessing-ideas.json"), "{");
  const { asked, stopReason } = await studio.run(BLESSING);
  // The first option was picked and has left the pool. The second was only shown, and stays for
  // another showing.
  const [picked, other] = asked[0].options.map(({ label }) => pool().includes(label));
  expect([stopReason, picked, other]).toEqual(["reply", false, true]);
  // Then there is no recipe either, and the card still gives way to whom the user has named.
  expect(contextsIn(studio.requests.at(-1)!)[0].text).toContain(USER_FIRST);
});

// The user turns down the first idea, keeps it after all, and turns it down again. The fifth
// question is therefore the second offer of other cards, and its first option is the one that is
// chosen.
test("another idea takes the place of the first in the conversation, and the user may keep the first", async () => {
  const studio = openStudio();
  const another = "换一套创意重出 @图1";
  const run = await studio.run({ skillId: "lizhi-qingxing", message: "做一条" }, [
    "",
    another,
    KEEP_GROWTH_IDEA,
    another,
  ]);
  expect(run.asked[0].question).toContain("这部做 30 秒");
  const [context, ...more] = contextsIn(studio.requests.findLast((asked) => !isWriter(asked))!);
  // The last request may hold just one chosen idea, since a model that still saw the old one
  // beside it could mix the two.
  expect([context.text, more]).toEqual([expect.stringContaining(run.asked[4].options[0].label), []]);
  // Keeping the first idea draws nothing, so there is one picture for each of the two ideas that
  // were used.
  expect(studio.canvas.of("image")).toHaveLength(2);
});

test.each([
  ["caishen-laicai", [CARDS]],
  ["mengwa-mengchong", [GROWTH_CARDS, OTHER_CARDS]],
])(
  "whoever has named their own cat reads beside the cards that it is filmed all the same: %s",
  async (skillId, walls) => {
    const studio = openStudio();
    const message = "送给我家橘猫豆包，15 秒";
    const { asked } = await studio.run({ skillId, message }, ["", "换一套创意重出 @图1"]);
    // The promise has to stand beside each offer of cards and nowhere else. The blessing makes
    // only one offer, so its second scripted answer is not needed.
    const told = asked.filter(({ question }) => question.includes("照你说的拍"));
    expect(told.map(({ header }) => header)).toEqual(walls);
    const { turns } = studio.requests.findLast((request) => !isWriter(request))!;
    expect(turns.map(({ text }) => text)).toEqual(
      expect.arrayContaining([expect.stringContaining(message), expect.stringContaining(USER_FIRST)]),
    );
  },
);

test("whoever wants other cards while more are being written is told of the wait, once", async () => {
  const deck = createBlessingIdeaDeck();
  const selection = { role: "佛", seconds: 15 };
  // Holds an empty function until the promise below puts its own resolve here. Calling it then
  // lets the held background batch finish.
  let write = () => {};
  const later = new Promise<void>((resolve) => (write = resolve));
  async function chat(_system: string, user: string) {
    // In the background more are written at once.
    if (JSON.parse(user).seeds.length > 4) await later;
    return { text: JSON.stringify(ideaCards(user)), model: "" };
  }
  await deck.drawFresh(selection, { chat });
  const onProgress = vi.fn();
  // Not awaited, because the draw cannot end before the background batch does. The call to
  // onProgress must already have happened when the next line runs.
  const drawn = deck.drawFresh(selection, { chat, onProgress });
  expect(onProgress).toHaveBeenCalledTimes(1);
  write();
  expect(await drawn).toHaveLength(4);
  // The wait for the running batch was announced once. Whatever follows in the same draw may not
  // announce it again.
  expect(onProgress).toHaveBeenCalledTimes(1);
});

test("a redraw that was stopped goes on with its cards", async () => {
  const studio = openStudio();
  const stop = new AbortController();
  const answers = ["", "换一套创意重出 @图1"];
  const stopped = await studio.run({
    skillId: "lizhi-qingxing",
    message: "做一条",
    signal: stop.signal,
    async askQuestion({ options }) {
      const answer = answers.shift();
      // After two answers the list is empty and shift gives undefined, which stops the run at the
      // cards for another idea. The empty first answer is no stop; it falls through to the first
      // option.
      if (answer === undefined) stop.abort();
      return answer || options[0].label;
    },
  });
  expect(stopped.stopReason).toBe("cancelled");
  const { headers } = await studio.resume(stopped);
  // The resumed run begins at the offer of other cards. Going back to the first cards or to the
  // old frame would lose the user's wish.
  expect(headers).toEqual([expect.stringContaining("换一套创意"), expect.stringContaining("第4步")]);
  expect(studio.canvas.of("image")).toHaveLength(2);
});

test("another first frame reaches the clips with its name and in their words", async () => {
  const studio = openStudio();
  await studio.run(BLESSING);
  // Counts the pictures before the change, so that only the new frame is picked out below.
  const { length } = studio.canvas.of("image");
  const { refusals } = await studio.run({ ...BLESSING, message: "首帧换成雨后的荷塘" });
  const [frame] = studio.canvas.of("image").slice(length);
  expect([refusals, frame.prompt]).toEqual([[], expect.stringContaining("雨后的荷塘")]);
  // It is not enough that the clips point at the new picture. Their prompts describe it too, and
  // must name the new subject in all three.
  const clip = { reference_node_ids: [frame.id], prompt: expect.stringContaining("<Subject 1>: 雨后的荷塘") };
  expect(studio.canvas.of("video")).toMatchObject([clip, clip, clip]);
});
