/*
 * Runs whole films in a studio, from a skill and a message to image and video nodes, and breaks
 * them on the way with refused payments, failing tools, late frames, damaged files or a stop. A
 * typical test sets the studio's prompter or canvas to fail, runs a film, puts the setting back
 * and then resumes the run or starts a new one in the same studio. The node counts then show
 * whether anything was made twice, and the headers or asked questions show whether the user was
 * bothered again. One test works on the blessing deck alone, without a studio.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createBlessingIdeaDeck } from "../main/ideas/blessing/deck";
import { KEEP_GROWTH_IDEA } from "../main/ideas/growth/messages";
import type { Asked } from "../practice/chat/asked";
import { ideaCards } from "../practice/chat/idea-cards";
import { openStudio } from "./support/studio";

const BLESSING = { skillId: "caishen-laicai", message: "生成祝福视频。角色：财神。时长：45秒。" };
/**
 * Tells the requests that write ideas from those of the film's own conversation, by a field name
 * in their text.
 */
const isWriter = ({ text }: Asked) => text.includes("recentIdeasToAvoid");
const contextsIn = ({ turns }: Asked) => turns.filter(({ text }) => text.startsWith("【本次选定的"));

test.each([
  ["fozu-qifu", "生成祝福视频", [15]],
  [BLESSING.skillId, BLESSING.message, [15, 15, 15]],
  ["mengwa-mengchong", "做一条 15 秒的", [15]],
  ["jingyan-fenxiang", "做一条 30 秒横屏的", [30]],
])("%s reaches its video nodes with a user and without one", async (skillId, message, seconds) => {
  // The message decides this, not the skill: it picks the history file to read and whether
  // askQuestion is taken away below.
  const isBlessing = message.includes("祝福");
  // The first run has a user. The second is unattended, and for a blessing it also loses
  // askQuestion, since the spread overrides it with undefined.
  for (const who of [{}, { unattended: true, ...(isBlessing && { askQuestion: undefined }) }]) {
    const studio = openStudio();
    expect(await studio.run({ skillId, message, ...who })).toMatchObject({
      stopReason: "reply",
      refusals: [],
    });
    // A blessing is cut into clips of 15 seconds, so 45 seconds become three nodes, while the
    // growth film of 30 seconds stays one.
    expect(studio.canvas.of("video").map((node) => node.seconds)).toEqual(seconds);
    // One first frame serves the whole film, however many clips it has.
    expect(studio.canvas.of("image")).toHaveLength(1);
    expect(
      readFileSync(join(studio.folder, `${isBlessing ? "blessing" : "growth"}-ideas.json`), "utf8"),
    ).toContain('"source":"ai"');
  }
});

test("a run that goes on keeps its card and the length that was answered", async () => {
  const studio = openStudio();
  // The idea writer is let through and every other request fails with 402, so the run breaks after
  // the cards are written.
  studio.prompter = (asked) =>
    isWriter(asked) ? undefined : Promise.reject(Object.assign(new Error("额度不足"), { status: 402 }));
  // This message names neither role nor length, so two questions come up before the break.
  const broke = await studio.run({ ...BLESSING, message: "生成祝福视频" }, ["30秒"]);
  expect(broke.asked).toHaveLength(2);
  studio.prompter = () => undefined;
  expect(await studio.resume(broke)).toMatchObject({ stopReason: "reply", asked: [], refusals: [] });
  // The 30 seconds answered before the break still hold after it: two clips of 15.
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test("a film without its clips is half done, and goes on without a second picture", async () => {
  const studio = openStudio();
  // The real call is kept so that tools other than video pass through it, and so that it can be
  // put back before the resume.
  const { call } = studio.canvas;
  studio.canvas.call = async (tool, args = {}) =>
    args.kind === "video" ? { ok: false, error: "磁盘已满", node_id: undefined } : call(tool, args);
  const half = await studio.run(BLESSING);
  // The run ends with a normal reply, so stopReason alone does not show that clips are missing;
  // resumable does.
  expect(half).toMatchObject({ stopReason: "reply", resumable: true });
  studio.canvas.call = call;
  expect(await studio.resume(half)).toMatchObject({ resumable: false, asked: [] });
  // The picture from the first run is used again, and the three clips of the 45 seconds are added
  // to it.
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([1, 3]);
});

test.each([
  [BLESSING, 3],
  [{ skillId: "lizhi-qingxing", message: "做一条" }, 1],
])(
  "an idea whose first frame could not be made is no finished film, and is not lost: %j",
  async (film, clips) => {
    const studio = openStudio();
    studio.canvas.refuses = "@图1";
    const failed = await studio.run(film);
    expect(failed).toMatchObject({ stopReason: "reply", resumable: true });
    studio.canvas.refuses = "";
    const { headers } = await studio.resume(failed);
    // The step that failed may ask its question again, but nothing before it, such as the choice
    // of cards, may come back.
    expect(headers.filter((header) => !header.includes("第4步"))).toEqual([]);
    expect(studio.canvas.of("video")).toHaveLength(clips);
  },
);

const CARDS = "抽一组祝福创意";
// The first three messages concern the finished film or just close the talk, so no cards are
// drawn. The last three ask for another film and get a new draw.
test.each([
  ["第二段的台词短一点", []],
  ["谢谢，很好", []],
  ["把两段拼起来", []],
  ["再做一条短一点的，15 秒", [CARDS]],
  ["送给改行开面馆的老王，15 秒", [CARDS]],
  ["生成祝福视频。角色：财神。时长：15秒。", [CARDS]],
])("the skill is still chosen when its film is done, and the user says: %s", async (message, asked) => {
  const studio = openStudio();
  await studio.run(BLESSING);
  const { length } = studio.canvas.nodes;
  const { headers } = await studio.run({ ...BLESSING, message });
  expect(headers).toEqual(asked);
  // Both sides must agree: nodes are added exactly when cards were asked for, so a remark about
  // the old film leaves the canvas as long as it was.
  expect(studio.canvas.nodes.length > length).toBe(asked.includes(CARDS));
});

test.each([
  [BLESSING, "", 3],
  [{ skillId: "lizhi-qingxing", message: "做一条" }, "lizhi-qingxing", 1],
])("whoever writes 继续 after a break gets the film that was begun: %j", async (film, skillId, clips) => {
  const studio = openStudio();
  // The refusal waits until the conversation holds a result of generate_image, so the break falls
  // between the first frame and the clips.
  studio.prompter = ({ turns }) =>
    turns.some(({ text }) => text.startsWith("[tool:generate_image]"))
      ? Promise.reject(Object.assign(new Error("额度不足"), { status: 402 }))
      : undefined;
  expect(await studio.run(film)).toMatchObject({ stopReason: "error" });
  studio.prompter = () => undefined;
  const history = [{ role: "user" as const, content: film.message }];
  // This is a new run and not a resume: the begun film has to be found again from what the studio
  // kept and the user's earlier message.
  const { headers, credits } = await studio.run({ skillId, message: "继续", history });
  expect(headers.filter((header) => !header.includes("第4步"))).toEqual([]);
  // One image and zero credits show that the frame bought before the break was neither made nor
  // paid again.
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
  // The two ways to go on are a resume and a fresh run that says 继续. Each gets its own studio, so
  // the counts start from nothing.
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
  // Once the picture is there the model answers with words and calls no tool, which ends the run
  // as a reply with the film still unfinished.
  studio.prompter = ({ turns }) =>
    turns.some(({ text }) => text.startsWith("[tool:generate_image]"))
      ? { reply: "首帧已经在画布上，满意吗？" }
      : undefined;
  expect(await studio.run(film)).toMatchObject({ stopReason: "reply", resumable: true });
  studio.prompter = () => undefined;
  const history = [{ role: "user" as const, content: film.message }];
  // No skill is named here, so the film has to be recognised from the history and the studio's own
  // records.
  await studio.run({ message: "满意，生成视频吧", history });
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([1, 1]);
});

test("a damaged pool is empty; a damaged history stops the draw and is not written over", async () => {
  const studio = openStudio();
  // A single brace is not valid JSON, so reading the pool fails, and the run must carry on as if
  // no cards were stored.
  writeFileSync(join(studio.folder, "blessing-ideas.pool.json"), "{");
  expect(await studio.run(BLESSING)).toMatchObject({ stopReason: "reply" });
  const history = join(studio.folder, "growth-ideas.json");
  // A second studio has its own folder, so the broken history does not touch the one that the run
  // above has used.
  const other = openStudio();
  const file = join(other.folder, "blessing-ideas.json");
  writeFileSync(file, '{"财神":[');
  expect(await other.run(BLESSING)).toMatchObject({
    reply: "暂时无法保存或读取抽卡记录。请重试。",
    asked: [],
  });
  // The broken text must survive unchanged, because writing a new history over it would lose the
  // records it still holds.
  expect(readFileSync(file, "utf8")).toBe('{"财神":[');

  writeFileSync(history, "[");
  // The earlier blessing run left its requests here; without this the check below would see them
  // too.
  studio.requests.length = 0;
  await studio.run({ skillId: "lizhi-qingxing", message: "做一条" });
  // The skill's own flow takes over.
  expect(studio.requests.flatMap(contextsIn)).toEqual([]);
  expect(readFileSync(history, "utf8")).toBe("[");
});

test("another idea takes the place of the first in the conversation, and the user may keep the first", async () => {
  const studio = openStudio();
  const another = "换一套创意重出 @图1";
  // Question by question, the second answer asks for other cards, the third keeps the first idea
  // and the fourth asks again. Nothing is scripted for the fifth question, and its first option is
  // the idea expected below.
  const run = await studio.run({ skillId: "lizhi-qingxing", message: "做一条" }, [
    "",
    another,
    KEEP_GROWTH_IDEA,
    another,
  ]);
  expect(run.asked[0].question).toContain("这部做 30 秒");
  // The last request of the conversation must hold a single context, that of the newest idea; more
  // would catch older ones left beside it.
  const [context, ...more] = contextsIn(studio.requests.findLast((asked) => !isWriter(asked))!);
  expect([context.text, more]).toEqual([expect.stringContaining(run.asked[4].options[0].label), []]);
  // Two ideas were filmed, so there are two frames; keeping the first idea bought none.
  expect(studio.canvas.of("image")).toHaveLength(2);
});

test("whoever wants other cards while more are being written is told of the wait, once", async () => {
  const deck = createBlessingIdeaDeck();
  const selection = { role: "佛", seconds: 15 };
  // The promise below puts its own resolve in here at once, so calling write lets the waiting
  // writers finish.
  let write = () => {};
  const later = new Promise<void>((resolve) => (write = resolve));
  async function chat(_system: string, user: string) {
    // In the background more are written at once.
    if (JSON.parse(user).seeds.length > 4) await later;
    return { text: JSON.stringify(ideaCards(user)), model: "" };
  }
  // This draw can end while the larger background request still hangs on the promise, which sets
  // up the wait for the next draw.
  await deck.drawFresh(selection, { chat });
  const onProgress = vi.fn();
  // It is not awaited yet, because the notice must be checked while the cards are still missing.
  const drawn = deck.drawFresh(selection, { chat, onProgress });
  expect(onProgress).toHaveBeenCalledTimes(1);
  write();
  expect(await drawn).toHaveLength(4);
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
      // The third question finds the answers used up and stops the run, so it is cancelled with
      // the redrawn cards on the table.
      if (answer === undefined) stop.abort();
      return answer || options[0].label;
    },
  });
  expect(stopped.stopReason).toBe("cancelled");
  const { headers } = await studio.resume(stopped);
  // The resume shows the waiting cards first and then asks about the new frame; the opening
  // question does not return.
  expect(headers).toEqual([expect.stringContaining("换一套创意"), expect.stringContaining("第4步")]);
  expect(studio.canvas.of("image")).toHaveLength(2);
});

test("another first frame reaches the clips with its name and in their words", async () => {
  const studio = openStudio();
  await studio.run(BLESSING);
  const { length } = studio.canvas.of("image");
  const { refusals } = await studio.run({ ...BLESSING, message: "首帧换成雨后的荷塘" });
  // Pictures made before this run are cut off by the old length, which leaves the new frame.
  const [frame] = studio.canvas.of("image").slice(length);
  expect([refusals, frame.prompt]).toEqual([[], expect.stringContaining("雨后的荷塘")]);
  const clip = { reference_node_ids: [frame.id], prompt: expect.stringContaining("<Subject 1>: 雨后的荷塘") };
  // Matching an array also fixes its length, so the three clips point at the new frame and no
  // older clips remain beside them.
  expect(studio.canvas.of("video")).toMatchObject([clip, clip, clip]);
});
