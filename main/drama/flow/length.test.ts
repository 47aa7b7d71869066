/*
 * Runs whole drama productions against a practice model and a canvas in memory, and checks that
 * the storyboard, the keyframes and the clips follow the length that a user asks for, changes or
 * declines. A test opens a studio of its own, starts a film with run, may go on from a pause with
 * resume, and then reads the canvas, the refusals, the reply or the turns that the model was sent.
 * Setting studio.prompter scripts the model: what it returns is the model's answer, and undefined
 * leaves the answer to the practice model. The canvas outlives each run, so a second run with the
 * same studio changes the film that the first one made, and the order of the runs is part of what
 * is tested.
 */
import { expect, test } from "vitest";
import { dramaAnswer } from "../../../practice/chat/drama";
import { COLUMNS, storyboardOf } from "../../../practice/chat/drama/story";
import { openStudio, type Studio } from "../../../tests/support/studio";
import type { ToolArgs } from "../../base/tools/record";

/**
 * Tests spread this order and replace what they need. Its 30 seconds carry many expected numbers
 * below, such as two clips of 15 seconds, or 27s once the last shot is gone.
 */
const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
/**
 * Reads the end of the film from the newest table: a last row whose time is "27–30s" gives "30s".
 * The unit stays on, so callers compare with a string.
 */
const lastTime = ({ canvas }: Studio) => canvas.of("table").at(-1)!.rows.at(-1)[0].split("–").at(-1);
const audit = (rows: string[][]) => ({ tool: "audit_dialogue", args: { columns: COLUMNS, rows } });
/**
 * It brings no rows of its own, so the scripts send it after an audit: the rows audited there are
 * the ones that land on the canvas.
 */
const WRITE = { tool: "canvas_write_table", args: { title: "分镜剧本 · 《母亲离家》", audited: true } };

test.each([
  ["整片加长到45秒，多一段", 45, 1],
  ["整片压到15秒", 15, 2],
  ["婆婆愣住那一下改成5秒", 30, 1],
])("the film takes the length that its user names at a pause: %s", async (message, seconds, pauses) => {
  const studio = openStudio();
  let last = await studio.run({ ...POXI, stepByStep: true });
  // The first run already stops at a pause, so 1 sends the message there and 2 resumes once before
  // it.
  for (let pause = 1; pause < pauses; pause += 1) last = await studio.resume(last);
  const steps = [audit(storyboardOf(seconds, "旋转拖把")), WRITE, { reply: "改好了。" }];
  studio.prompter = () => steps.shift();
  // An audited table that is a second or more away from the agreed length is refused. No refusal
  // therefore shows that the length in the message became the agreed one, and in the third case
  // that the 5 seconds of a single beat did not replace the film's 30.
  expect((await studio.run({ ...POXI, message, stepByStep: true })).refusals).toEqual([]);
  expect(lastTime(studio)).toBe(`${seconds}s`);
});

test("who declines keyframes of a longer film at a pause is not asked for others", async () => {
  const studio = openStudio();
  const order = { ...POXI, stepByStep: true };
  await studio.resume(await studio.run(order));
  const { refusals } = await studio.run({ ...order, message: "整片改成45秒", confirm: async () => false });
  // The map drops the titles, which only tell the reader what was asked: two refusals are
  // expected. A film of 45 seconds has four clips, so keyframes of the third and fourth would have
  // added more.
  expect(refusals).toEqual(["Clip02_KF1", "Clip02_KF2"].map(() => "generate_image: user_rejected"));
  expect(lastTime(studio)).toBe("45s");
});

test("the practice model takes another length and the lead's own photo at a pause, too", async () => {
  const studio = openStudio();
  const photo = { id: "file-a1", kind: "image", title: "小雅.jpg", src: "kelvo-media://media/xy.jpg" };
  await studio.run({ ...POXI, stepByStep: true });
  const message = "女主用这张照片，改成45秒";
  let last = await studio.run({ ...POXI, message, attachments: [photo], stepByStep: true });
  expect([last.refusals, lastTime(studio)]).toEqual([[], "45s"]);
  // The run above stopped after the new storyboard. One resume is for the pictures and one for the
  // clips; the names in the list serve only as labels.
  for (const _ of ["pictures", "clips"]) last = await studio.resume(last);
  const seconds = studio.canvas.of("video").map((clip) => clip.seconds);
  expect(seconds.reduce((one, other) => one + other)).toBe(45);
  const lead = studio.canvas.of("image").find(({ title }) => title.startsWith("角色_1"))!;
  const shown = studio.canvas.nodes.filter(({ id }) => lead.reference_node_ids.includes(id));
  // The photo has to be the one node on the canvas that the lead's picture refers to. An older
  // portrait beside it would make this list longer.
  expect(shown.map(({ title }) => title)).toEqual(["小雅.jpg"]);
});

test.each([
  ["in the finished film", 30, 45, [12, 11, 11, 11]],
  ["in the finished film", 60, 15, [8, 7]],
  ["at the pause after its pictures", 30, 45, [12, 11, 11, 11]],
])(
  "a film of another length has other clips, each with a keyframe: %s, %d to %d",
  async (place, from, to, seconds) => {
    const studio = openStudio();
    // The wording of the case picks the mode: "at the pause" works step by step, "in the finished
    // film" goes through in one run.
    const isPaused = place.startsWith("at");
    const order = { ...POXI, message: `目标时长：${from}秒。产品：旋转拖把`, stepByStep: isPaused };
    const first = await studio.run(order);
    // Leaves the storyboard's pause for the one after the pictures, so that keyframes of the old
    // length exist when the change comes.
    if (isPaused) await studio.resume(first);
    let last = await studio.run({ ...order, message: `整片改成${to}秒` });
    // The change stops at a pause as well, before the clips are laid, and without this resume
    // there would be none to measure.
    if (isPaused) last = await studio.resume(last);
    const clips = studio.canvas.of("video");
    const frames = studio.canvas.of("image").filter(({ title }) => title.includes("KF"));
    expect(last.refusals).toEqual([]);
    expect(clips.map((clip) => clip.seconds)).toEqual(seconds);
    // One matching keyframe is enough for each clip. Clips that are new in the longer film would
    // fail here if they had been laid without pictures.
    for (const { reference_node_ids } of clips)
      expect(frames.some(({ id }) => reference_node_ids.includes(id))).toBe(true);
  },
);

test.each(["duanju-daihuo", "shitidian-yinliu"])(
  "where the model writes the clips they follow each storyboard, too: %s",
  async (skillId) => {
    const studio = openStudio();
    const secondsAfter = async (message: string) => {
      await studio.run({ skillId, message });
      return studio.canvas.of("video").map(({ seconds }) => seconds);
    };
    expect(await secondsAfter("给旋转拖把拍个30秒的短剧")).toEqual([15, 15]);
    expect(await secondsAfter("整片改成45秒")).toEqual([12, 11, 11, 11]);
    // Changed between two lengths on purpose: the shorter film has to be made from the storyboard
    // as it now stands, so its first clip must still speak this line.
    await secondsAfter("第一句改成「今天谁也别想走出这门」");
    expect(await secondsAfter("整片改成15秒")).toEqual([8, 7]);
    expect(studio.canvas.of("video")[0]!.prompt).toContain("今天谁也别想走出这门");
  },
);

test.each(["duanju-daihuo", "duanju-poxi"])(
  "a model that calls a film of %s done when only its storyboard is new is not taken at its word",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ skillId, message: POXI.message });
    const steps = [audit(storyboardOf(45, "旋转拖把")), WRITE];
    // Once the two steps are used up, the model insists that it is done however often it is asked,
    // so the run has to end with the clips still old.
    studio.prompter = () => steps.shift() ?? { reply: "已经改成45秒了。" };
    const { record } = await studio.run({ skillId, message: "整片改成45秒" });
    // The record says that the video nodes are not updated yet, whatever the model's last reply
    // claims.
    expect(record).toBe("片子的视频节点还没有照新分镜更新");
    studio.prompter = () => ({ reply: "好的。" });
    await studio.run({ skillId, message: "片子怎么样了" });
    // The gap outlives the run: even a plain question about the film puts it before the model. A
    // film of 30 seconds has two clips and one of 45 has four, hence the third and the fourth.
    expect(JSON.stringify(studio.requests.at(-1)!.turns)).toContain("分镜里的 Clip03、Clip04 还没有");
  },
);

test.each([{ status: "generating" }, { isReworded: true }])(
  "a clip that its user takes up while the shorter film is written stays: %j",
  async (taken) => {
    const studio = openStudio();
    await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
    const last = studio.canvas.of("video").at(-1)!;
    // Used as a hook and not as a script: void makes it return undefined, so the practice model
    // goes on answering. The clip is taken only once the table reads 15s, which is after the
    // storyboard is new and while the run is still at work on the clips.
    studio.prompter = () => void (lastTime(studio) === "15s" && Object.assign(last, taken));
    await studio.run({ ...POXI, message: "整片改成15秒" });
    // Of the four clips of 60 seconds the new film needs two. The third, which nobody touched, is
    // gone, while the fourth stays because its user is busy with it.
    expect(studio.canvas.of("video").map(({ segment_index }) => segment_index)).toEqual([1, 2, 4]);
  },
);

test("a shorter film draws nothing anew for the clips that it has lost", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  await studio.run({ ...POXI, message: "整片改成15秒" });
  const { length } = studio.canvas.of("image");
  await studio.run({ ...POXI, message: "给女主换件红裙子" });
  // New pictures are added behind the old ones, so what lies past the earlier count is what this
  // run drew. Keyframes of the third and fourth clip may still be on the canvas but must not be
  // renewed with the lead's dress.
  const drawn = studio.canvas.of("image").slice(length);
  expect(drawn.map(({ title }) => title)).toEqual([
    "角色_1_主角林晚",
    "Clip01_KF1",
    "Clip01_KF2",
    "Clip02_KF1",
    "Clip02_KF2",
  ]);
});

test("whoever makes a film shorter at its pause pays for the keyframes that it shows, and for no others", async () => {
  const studio = openStudio();
  const order = { ...POXI, message: "目标时长：60秒。产品：旋转拖把", stepByStep: true };
  // The argument is a run that has already begun, and the count is taken before anything is
  // awaited here. An image that comes later has an index of at least that count, and only such
  // titles are kept.
  const drawnBy = async (run: Promise<unknown>) => {
    const { length } = studio.canvas.of("image");
    await run;
    return studio.canvas.of("image").flatMap(({ title }, at) => (at < length ? [] : title));
  };
  await studio.resume(await studio.run(order));
  // Kept as a promise without awaiting it, because both its new pictures and its reply are wanted
  // from this same run.
  const shorter = studio.run({ ...order, message: "整片改成30秒" });
  expect(await drawnBy(shorter)).toEqual(["Clip02_KF1", "Clip02_KF2"]);
  const { reply } = await shorter;
  // What the pause shows to its user must not mention a clip that the shorter film has lost.
  expect([reply.includes("（共 8 张资产）"), reply.includes("Clip03")]).toEqual([true, false]);
  await studio.resume(await shorter);
  expect(studio.canvas.of("video")).toHaveLength(2);
  const drawn = await drawnBy(studio.run({ ...order, message: "给女主换件红裙子" }));
  expect(drawn.filter((title) => /Clip0[34]/.test(title))).toEqual([]);
  // The lead and two keyframes for each of the two clips make five.
  expect(drawn).toHaveLength(5);
});

test("whoever shortens the storyboard by hand at the pause hears which keyframes no longer fit", async () => {
  const studio = openStudio();
  const order = { ...POXI, message: "目标时长：60秒。产品：旋转拖把", stepByStep: true };
  const pause = await studio.resume(await studio.run(order));
  // Stands for the user's own edit on the canvas. No message names a length, so the new one can be
  // learnt only by comparing this table with the one known before.
  studio.canvas.of("table")[0]!.rows = storyboardOf(30, "旋转拖把");
  expect((await studio.resume(pause)).reply).toContain(
    "关键帧「Clip02_KF1」「Clip02_KF2」是照原来的分镜画的",
  );
});

// The last column tells whether the old keyframes can serve again. A new dress between the two
// changes makes them outdated, so then others have to be drawn.
test.each([
  ["duanju-poxi", "", true],
  ["duanju-daihuo", "", true],
  ["duanju-poxi", "给女主换件红裙子", false],
])(
  "a film that gets its length back has the keyframes that still fit: %s %s",
  async (skillId, wish, fits) => {
    const studio = openStudio();
    const run = (message: string) => studio.run({ skillId, message });
    const framesOfLast = () => studio.canvas.of("video").at(-1)!.reference_node_ids;
    await run("目标时长：60秒。产品：旋转拖把");
    // Noted while the film has its first 60 seconds, because the last clip is another one after
    // the cut to 30.
    const before = framesOfLast();
    await run("太长了，改成30秒");
    if (wish) await run(wish);
    const { length } = studio.canvas.of("image");
    const { reply } = await run("还是改回60秒");
    // An equal count means that nothing was bought for the way back; with the new dress the count
    // has to differ.
    expect(studio.canvas.of("image").length === length).toBe(fits);
    if (!fits) return;
    expect(framesOfLast()).toEqual(before);
    expect(reply).not.toContain("照原来的分镜画的");
    // Another story may be told there by now, and only the model can know.
    expect(JSON.stringify(studio.requests.at(-1)!.turns)).toContain("用回以前画好的关键帧：Clip03_KF1(");
  },
);

test.each(["duanju-poxi", "duanju-daihuo"])(
  "who declines the keyframes of a longer film of %s is not asked again, and gets what is wanted next",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ ...POXI, skillId });
    const asked: unknown[] = [];
    // Notes the title and declines in one go: push returns the new length, which is at least 1, so
    // its negation is false.
    const confirm = async ({ args }: { args: ToolArgs }) => !asked.push(args.title);
    const say = (message: string) => studio.run({ skillId, message, confirm });
    await say("整片改成45秒");
    // One question for each new clip: after the no to its first keyframe, the second is not asked
    // for.
    expect(asked).toEqual(["Clip03_KF1", "Clip04_KF1"]);
    await say("谢谢");
    await say("第一句改成「你给我站住」");
    const clips = () =>
      studio.canvas.of("video").map(({ seconds, prompt }) => [seconds, prompt.includes("你给我站住")]);
    // The refused length leaves two clips of 15 seconds, and the changed line still reaches the
    // first of them. An open wish for a longer film must not block later ones.
    expect(clips()).toEqual([
      [15, true],
      [15, false],
    ]);
    await say("算了，还是改回30秒");
    // Still two questions, so neither the thanks, nor the new line, nor the way back to 30 seconds
    // asked for a picture again.
    expect([lastTime(studio), clips(), asked.length]).toEqual([
      "30s",
      [
        [15, true],
        [15, false],
      ],
      2,
    ]);
    // Who wants a longer film again is asked again.
    await say("整片改成60秒");
    expect(asked).toHaveLength(4);
  },
);

test("in a new film, too, a no to some keyframes is taken, until its user has it go on", async () => {
  const studio = openStudio();
  const asked: unknown[] = [];
  // Agrees to whatever does not belong to the second clip. For that clip it notes the title and
  // returns false.
  const confirm = async ({ args }: { args: ToolArgs }) =>
    !String(args.title).startsWith("Clip02") || !asked.push(args.title);
  const { isStagePause } = await studio.run({ ...POXI, confirm });
  await studio.run({ ...POXI, message: "第一句改成「你给我站住」", confirm });
  // Checked after the second run, whose confirm writes to the same list: two entries mean that the
  // changed line brought no new question.
  expect([isStagePause, asked]).toEqual([false, ["Clip02_KF1", "Clip02_KF2"]]);
  // No confirm is passed here. The plain wish to go on lifts the earlier no, and the film gets its
  // second clip.
  await studio.run({ ...POXI, message: "继续" });
  expect(studio.canvas.of("video")).toHaveLength(2);
});

test("nor is one drawn anew because its shots are told in other words", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  await studio.run({ ...POXI, message: "太长了，改成30秒" });
  const { length } = studio.canvas.of("image");
  // with copies the row, so the same storyboard returns with just its third cell reworded.
  // Keyframes have to be matched by something that survives such rewording.
  const rows = storyboardOf(60, "旋转拖把").map((row) => row.with(2, `${row[2]}，中近景`));
  const steps = [audit(rows), WRITE];
  // Scripts only the calls whose system prompt holds a skill. The others, and those after the
  // second step, go to the practice model, which lays the clips.
  studio.prompter = ({ system }) => (system.includes("<skill ") ? steps.shift() : undefined);
  await studio.run({ ...POXI, message: "还是改回60秒" });
  expect([studio.canvas.of("image").length, studio.canvas.of("video").length]).toEqual([length, 4]);
});

test("who has only written another storyboard for a finished film is told what it lacks", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  // The script ends with a false claim to be done. When the run goes on after it, the practice
  // model answers and can lay the two clips that are lacking.
  const steps = [audit(storyboardOf(45, "旋转拖把")), WRITE, { reply: "已经改成45秒了。" }];
  studio.prompter = () => steps.shift();
  await studio.run({ ...POXI, message: "整片改成45秒" });
  expect(studio.canvas.of("video")).toHaveLength(4);
});

test("a film that is paid for keeps its clips, and the model hears which ones are to come", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  // The status stands for a clip that has been generated, and so paid for.
  for (const clip of studio.canvas.of("video")) clip.status = "ready";
  await studio.run({ ...POXI, message: "整片改成45秒" });
  expect(JSON.stringify(studio.requests.at(-1)!.turns)).toContain("Clip03、Clip04 还没有视频节点");
  // The first two keep their status, which shows that they were not replaced; the new ones wait to
  // be generated.
  expect(studio.canvas.of("video").map(({ status }) => status)).toEqual(["ready", "ready", "empty", "empty"]);
});

test("a clip that was paid for before its film became shorter stays, as its user hears, and is not laid again", async () => {
  const studio = openStudio();
  // Returns what the model read in the last request of the run, as one text, since notes of the
  // system are spread over its turns.
  const heardAfter = async (message: string) => {
    await studio.run({ ...POXI, message });
    const turns = studio.requests.at(-1)!.turns.map(({ text }) => text);
    return turns.join("\n");
  };
  await heardAfter("目标时长：60秒。产品：旋转拖把");
  for (const clip of studio.canvas.of("video")) clip.status = "ready";
  // The fourth was dragged out of the film's frame.
  for (const clip of studio.canvas.of("video").slice(0, 3)) clip.parentId = "frame";
  // Title and id are taken before the film changes, so the notes below match only if they speak of
  // the very same nodes.
  const [, , third, fourth] = studio.canvas.of("video").map(({ title, id }) => `「${title}」(${id})`);
  expect(await heardAfter("太长了，改成30秒")).toContain(`分镜里已经没有${third}，但`);
  const told = await heardAfter("还是改回60秒");
  expect(told).toContain(`\n[system] ${fourth}在片子的分组框外面`);
  expect(told).toMatch(/、Shot 7｜.* 的其他改动还没有写进视频节点/);
  // Both old clips are still there, one of them outside the frame, so neither may be reported as
  // lacking: the model would lay it a second time.
  expect(told).not.toContain("还没有视频节点");
});

test.each([
  ["duanju-daihuo", 0],
  ["duanju-poxi", 1],
])(
  "a model that rewrites one clip a step leaves each with its new length and all its shots: %s, %i paid",
  async (skillId, paid) => {
    const studio = openStudio();
    await studio.run({ skillId, message: "目标时长：45秒。产品：旋转拖把" });
    for (const clip of studio.canvas.of("video").slice(0, paid)) clip.status = "ready";
    const updates: object[] = [];
    // Turns an answer with several updates into one update a step: the first goes out, the others
    // wait in the queue and are sent before the practice model is asked again. In between, the
    // film is half old and half new.
    studio.prompter = (asked) => {
      const next = updates.shift() ?? dramaAnswer(asked);
      const { tools = [] } = next as { tools?: { tool: string }[] };
      if (tools[0]?.tool !== "canvas_update_node") return next;
      updates.push(...tools.slice(1));
      return tools[0];
    };
    const { record } = await studio.run({ skillId, message: "整片改成60秒" });
    const clips = studio.canvas.of("video");
    expect(clips.map(({ seconds }) => seconds)).toEqual([15, 15, 15, 15]);
    // Times in a prompt count from the start of the clip. One of 15 or more would place a shot
    // behind the clip's end.
    for (const { prompt } of clips)
      expect(Math.max(...[...prompt.matchAll(/At 00:([\d.]+)/g)].map(([, at]) => Number(at)))).toBeLessThan(
        15,
      );
    const { filmed, rows } = studio.canvas.of("table")[0]!;
    // The table counts as filmed only when its rows equal those that the clips were made from. A
    // clip that was paid for has been rewritten too, and the record says that it still needs
    // generating.
    expect([filmed.rows, record]).toEqual([rows, paid > 0 ? `${paid} 个节点改过，还没有重新生成` : ""]);
  },
);

test("the length that is typed on the storyboard's card holds for the tables after it", async () => {
  const studio = openStudio();
  const rows = storyboardOf(45, "旋转拖把");
  // The order matters: 60 comes first to be refused, being 30 and 15 seconds away from the two
  // agreed lengths, then 45 passes and is written.
  const steps = [audit(storyboardOf(60, "旋转拖把")), audit(rows), WRITE];
  const { refusals } = await studio.run({
    ...POXI,
    async askQuestion({ header, options }) {
      if (!header.startsWith("Stage 3")) return options[0]!.label;
      // The script is used up when the card for the new storyboard comes, and null leaves that one
      // unanswered.
      if (steps.length === 0) return null;
      studio.prompter = () => steps.shift();
      return "改成45秒";
    },
  });
  expect(refusals).toEqual([expect.stringContaining("约定的成片是 30s 或 45s")]);
  expect(lastTime(studio)).toBe("45s");
});

test("a storyboard that its user wants without a shot may be shorter, and is no forgotten ending", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, stepByStep: true });
  const { rows } = studio.canvas.of("table")[0]!;
  const shorter = audit(rows.slice(0, -1));
  // The same table goes in twice: 27 seconds are 3 away from the agreed 30, so the first is
  // refused with the hint to submit it unchanged. The second is taken as meant and adds 27 to the
  // agreed lengths, which lets the write pass.
  const steps = [shorter, shorter, WRITE, { reply: "去掉了。" }];
  studio.prompter = () => steps.shift();
  const { refusals } = await studio.run({ ...POXI, message: "去掉最后一镜", stepByStep: true });
  expect(refusals).toEqual([expect.stringContaining("原样再提交一次")]);
  expect(lastTime(studio)).toBe("27s");
});

test.each([
  ["给这款护手霜拍一条30秒的广告", 100],
  ["给这款护手霜拍广告，前15秒讲故事", 30],
])("the slider decides, whatever numbers are in: %s", async (message, seconds) => {
  const studio = openStudio();
  const rows = storyboardOf(Math.min(seconds, 90), "护手霜");
  // The builder is asked for at most 90 seconds, so for 100 the end of the last row is stretched
  // by hand. For 30 this changes nothing.
  rows.at(-1)![0] = rows.at(-1)![0]!.replace(/–[\d.]+s/, `–${seconds}s`);
  studio.prompter = (asked) => {
    const answer = dramaAnswer(asked) as { tool?: string; args?: object } | undefined;
    // Only the rows of the table are exchanged; every other answer of the practice model passes as
    // it is.
    return answer?.tool === WRITE.tool ? { ...answer, args: { ...answer.args, rows } } : answer;
  };
  const { refusals } = await studio.run({
    skillId: "riju-guanggao",
    message,
    async askQuestion({ slider, options }) {
      return slider ? `${seconds}秒` : options[0]!.label;
    },
  });
  expect(refusals.join()).not.toContain("拦截（时长）");
  expect(lastTime(studio)).toBe(`${seconds}s`);
});

// A length in the user's own words goes before the one in the form, but a time that describes the
// product, such as how fast a kettle boils, is not the film's.
test.each([
  ["帮我拍个一分钟的短剧，卖蓝牙耳机", 60],
  ["目标时长：30秒。产品：蓝牙耳机，拍个四十五秒的", 45],
  ["目标时长：45秒。产品：30秒速热的毯子", 45],
  ["目标时长：30秒。产品：电水壶，60秒烧开", 30],
  ["给60秒烧开的电水壶拍个短剧", 30],
  ["目标时长：30秒。产品：蓝牙耳机，最长20秒", 20],
  ["目标时长：30秒。产品：蓝牙耳机，能不能做到45秒", 45],
])("a drama lasts as long as its user says: %s", async (message, seconds) => {
  const studio = openStudio();
  expect((await studio.run({ ...POXI, message, stepByStep: true })).refusals).toEqual([]);
  expect(lastTime(studio)).toBe(`${seconds}s`);
});

test.each([
  [`${POXI.message}，把婆婆那段压缩到15秒`, "30、15"],
  ["给一分钟速热的暖手宝拍个短剧", "30、60"],
])("a time that may be no film's own is for the model to judge: %s", async (message, named) => {
  const studio = openStudio();
  // The practice model settles on 30 only if it was told of these very times. Otherwise undefined
  // leaves the request as it came, and the choice is not made here.
  studio.prompter = (asked) =>
    asked.text.includes(`说过 ${named} 秒`)
      ? dramaAnswer({ ...asked, text: asked.text.replace(/"duration":\d+/, '"duration":30') })
      : undefined;
  expect((await studio.run({ ...POXI, message, stepByStep: true })).refusals).toEqual([]);
  expect(lastTime(studio)).toBe("30s");
});

test("a time that stands by itself is the film's, and no model has to judge it", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "卖蓝牙耳机 45秒 竖屏", stepByStep: true });
  // A single entry is what spares the model the choice: with several, the wanted length is 0 and
  // the model has to pick.
  expect(studio.runStore.list()[0]!.xijuGuard).toMatchObject({ filmSeconds: [45] });
});

test("the breakdown of a source is as long as the source, whatever film is made from it", async () => {
  const studio = openStudio();
  const columns = ["镜号", "时间", "景别与动作", "台词"];
  // Three shots of 15 seconds, 0–15s to 30–45s, make a breakdown of 45 seconds while the user
  // orders a film of 15. Held to the film's length, it would be refused.
  const rows = [1, 2, 3].map((shot) => [
    `${shot}`,
    `${shot * 15 - 15}–${shot * 15}s`,
    "近景，她抬头",
    "无台词",
  ]);
  const table = { tool: "canvas_write_table", args: { title: "参考片拆解", columns, rows } };
  const steps = [table, { reply: "拆好了。" }];
  studio.prompter = () => steps.shift();
  const { refusals } = await studio.run({
    skillId: "reference-video-recreation-workflow",
    message: "按这条参考视频的镜头，换成我的产品重做一条15秒的",
  });
  expect([refusals, studio.canvas.of("table").length]).toEqual([[], 1]);
});

test("who makes a film shorter hears which keyframes are from before its product came so early", async () => {
  const studio = openStudio();
  await studio.run({ ...POXI, message: "目标时长：60秒。产品：旋转拖把" });
  const { reply } = await studio.run({ ...POXI, message: "太长了，改成30秒" });
  // The shorter film only reports these keyframes; they are drawn again when the user agrees, as
  // the next run shows.
  expect(reply).toContain("关键帧「Clip02_KF1」「Clip02_KF2」是照原来的分镜画的");
  const { length } = studio.canvas.of("image");
  await studio.run({ ...POXI, message: "好，重画吧" });
  const drawn = studio.canvas.of("image").slice(length);
  expect(drawn.map(({ title }) => title)).toEqual(["Clip02_KF1", "Clip02_KF2"]);
  const again = await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
  // Once they are redrawn, the hint must not come back with the next change.
  expect(again.reply).not.toContain("原来的分镜");
});
