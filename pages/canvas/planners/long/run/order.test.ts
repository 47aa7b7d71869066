// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { installOperations } from "../../../core/operations";
import { referenceTo } from "../../../generation/mentions/options";
import { installNodeTools } from "../../../operations/nodes";
import { longformGroupBarMarkup } from "../bar";
import { openBatchFrameDialog } from "../batch-frames";
import type { PlannedFilm } from "../film/draft";
import { bibleOf, laidFilm, layDrama, order, photosOf, speaks } from "../long.fixture";
import { adoptUsersPrompt } from "./changed-card";
import { compileLongfilmShotNodePrompt } from "./references";

test("a drama's second clip waits for the first, which is still being made; a third is refused meanwhile, unasked", async () => {
  const { canvas, films, toasts } = await laidFilm(speaks("甲"));
  // The clips are laid in the order 3, 2, 1, so the names are taken in that order, too. Which clip
  // waits for which must come from their segment numbers and not from when they were laid.
  const [third, second, first] = layDrama(canvas, 3, 2, 1);
  const dialogs = () => [...document.querySelectorAll("dialog")].map(({ textContent }) => textContent);
  // The document is shared by the tests of this file, and a dialog left over from an earlier one
  // would spoil the counts below.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  for (const clip of [first, second]) {
    // The promise is not awaited, because the second clip's would not settle before the first has
    // its film. The timers are faked, so time passes just as far as the test moves it.
    void canvas.submitGeneration(clip);
    await vi.advanceTimersByTimeAsync(100);
  }
  // One dialog for two submissions: the first clip goes out unasked, and the second asks whether
  // it shall wait.
  expect(dialogs()).toEqual([expect.stringMatching(/会先等它出片，再听一遍.*退出程序，这一段就不会下单/)]);
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await vi.advanceTimersByTimeAsync(100);
  void canvas.submitGeneration(third);
  await vi.advanceTimersByTimeAsync(100);
  // The number of dialogs has not grown, so the third clip was turned down by a toast without a
  // question.
  expect([dialogs().length, toasts.at(-1)]).toEqual([1, "这条视频还有任务在跑，等它结束再点"]);
  await vi.advanceTimersByTimeAsync(20_000);
  // Two films were sent in all. The second carries one audio, which it could have only after the
  // first was finished, and the third was never ordered.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
});

test("a segment that is rewritten on its card for another person is ordered with that one's photo", async () => {
  const names = ["林夏", "老周"];
  // The photos are called "林夏.png" and "老周.png" here, so a person has to be matched to a file name
  // that has an ending.
  const references = photosOf(...names).map((photo) => ({ ...photo, name: `${photo.name}.png` }));
  const wishes = { storyBible: bibleOf({ 林夏: "", 老周: "" }), keyframesFirst: true };
  const film = await laidFilm(speaks("林夏", "老周", "林夏", "老周"), wishes, { references });
  const { run, sent, shots } = film;
  // The plan has 林夏 in segment 3 and 老周 in segment 4. Both cards are rewritten for the other one,
  // the first to be ordered from its card and the second to be made by the run.
  shots()[2].prompt = shots()[2].prompt!.replace("画面2", "老周拿起木碗");
  shots()[3].prompt = shots()[3].prompt!.replace("画面3", "林夏在喝茶");
  await order(film, shots()[2].id);
  await run();
  // For the requests whose prompt has the text, lists whose photos went with them. Each segment
  // has two such requests, its first frame and its clip, hence the doubled entries below.
  const shown = (text: string) =>
    sent
      .filter(({ prompt }) => prompt?.includes(text))
      .map(({ refImages }) => names.filter((name) => JSON.stringify(refImages).includes(name)));
  expect([shown("老周拿起木碗"), shown("林夏在喝茶")]).toEqual([
    [["老周"], ["老周"]],
    [["林夏"], ["林夏"]],
  ]);
});

test("a segment of which only the line is left on its card says it once", async () => {
  const film = await laidFilm(speaks("林夏"), {
    storyBible: bibleOf({ 林夏: "短发" }),
    keyframesFirst: true,
  });
  const [shot] = film.shots();
  // Takes the description of the picture out and leaves the spoken line. What is left must neither
  // be repeated to fill the gap nor lose the looks of 林夏, so 短发 and 台词0 are each expected once.
  shot.prompt = shot.prompt!.replace("画面0", "");
  await order(film, shot.id);
  const [{ prompt, refImages }] = film.films();
  expect([prompt.match(/台词0|短发/g), refImages.length]).toEqual([["短发", "台词0"], 2]);
  expect(prompt).toMatch(/起幅严格对齐 <Subject 1>/);
});

test("a card that is given to somebody else is ordered with the voice that they have in another clip", async () => {
  const { characters, ...bible } = bibleOf({ 小雅: "", 妈妈: "" });
  // Without a described voice or a sample line there is nothing to make a voice from, so the one
  // that is heard in an earlier clip is what remains.
  const unheard = characters.map((one) => ({ ...one, voiceDesc: "", sampleLine: "" }));
  const rows = speaks("小雅", "妈妈").map((row, at) => ({
    ...row,
    line: `${row.characters![0]}：台词${at}`,
  }));
  const film = await laidFilm(rows, { storyBible: { ...bible, characters: unheard } });
  const [first, second] = film.shots();
  await order(film, first.id);
  // Every mention is replaced, also the speaker's name before the line, so that the segment
  // belongs to 小雅 altogether.
  second.prompt = second.prompt!.replaceAll("妈妈", "小雅");
  // What `order` resolves to is the text shown about the order. It names segment 1 as the place
  // where the same person speaks, and the second film then carries one audio where the first had
  // none.
  expect(await order(film, second.id)).toContain("第 1 段里有同一个人说话");
  expect(film.films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
});

test.each([
  ["小雅端着饺子看雪", "小雅", ["小雅端", "妈妈端"], ["妈妈"], "妈妈端着饺子看雪"],
  ["两人碰杯，妈妈摇头", "小雅、妈妈", ["摇头", "点头"], ["小雅", "妈妈"], "妈妈点头"],
  ["@图2 在揉面，抬头微笑", "妈妈", ["抬头微笑", "小雅抱住她"], ["小雅", "妈妈"], "@图3 在揉面，小雅抱住她"],
  [
    "小雅喊：“下雪啦！”",
    "小雅",
    [/「下雪啦！」|dialogue: “下雪啦！”/, "「妈，快看！」"],
    ["小雅"],
    "“妈，快看！”",
  ],
  ["小雅看雪", "小雅", ["画面干净", "妈妈在远处，画面干净"], ["小雅", "妈妈"], "妈妈在远处，"],
] as const)(
  "%s is changed on its card after another was ordered, and is ordered as it reads now",
  async (prompt, cast, [from, to], seen, told) => {
    const names = ["小雅", "妈妈"];
    const references = photosOf(...names);
    const beats = [
      { ...speaks("妈妈")[0], characters: names },
      { ...speaks("")[0], prompt, line: "下雪啦！", characters: cast.split("、") },
    ];
    const wishes = { storyBible: bibleOf({ 小雅: "", 妈妈: "" }), keyframesFirst: true };
    const film = await laidFilm(beats, wishes, { references });
    const [first, second] = film.shots();
    // The first segment is ordered beforehand, so the change comes to a film that has already been
    // begun.
    await order(film, first.id);
    const before = film.sent.length;
    second.prompt = second.prompt!.replace(from, to);
    await order(film, second.id);
    // Leaves out what the first order sent. The first frame goes out before its clip, as the clip
    // begins with it.
    const [frame, clip] = film.sent.slice(before);
    const shown = [frame, clip].map(({ refImages }) =>
      names.filter((name) => JSON.stringify(refImages).includes(name)),
    );
    expect(shown).toEqual([seen, seen]);
    expect(clip.prompt).toContain(told);
    expect(clip.prompt).not.toMatch(/， 在揉面/);
    // The field names belong to the prompt of a clip; a picture gets the bare text.
    expect(frame.prompt).not.toContain("detailed_description");
  },
);

/**
 * A prompt written in fields. For a still picture "[Shot 1]" and the line between the d tags have
 * to go, which leaves "暖光。 <Subject 1> 坐在窗边。妈妈说", as the last row of the next test expects.
 */
const IN_FIELDS = `subject_definitions:
<Subject 1> 来自 @图1 的妈妈，提供长相。

detailed_description: 暖光。 [Shot 1] <Subject 1> 坐在窗边。妈妈说 <d>下雪啦！</d>`;
// Each row names the change, the one person to be seen afterwards, the paragraph that the first
// frame's prompt must have, and the function that makes the change on the card.
test.each([
  ["words at its end", "小雅", "小雅看雪 镜头慢慢推近", (text: string) => `${text} 镜头慢慢推近`],
  [
    "words at its end and somebody else",
    "妈妈",
    "妈妈看雪 镜头慢慢推近",
    (text: string) => `${text.replace("小雅看雪", "妈妈看雪")} 镜头慢慢推近`,
  ],
  ["a text in fields for somebody else", "妈妈", "暖光。 <Subject 1> 坐在窗边。妈妈说", () => IN_FIELDS],
])(
  "the first frame of an ordered film's segment that has got %s is a picture of %s",
  async (_, person, told, change) => {
    const names = ["小雅", "妈妈"];
    const beats = [speaks("妈妈")[0], { ...speaks("小雅")[0], prompt: "小雅看雪", line: "下雪啦！" }];
    const wishes = { storyBible: bibleOf({ 小雅: "", 妈妈: "" }), keyframesFirst: true };
    const film = await laidFilm(beats, wishes, { references: photosOf(...names) });
    const [first, second] = film.shots();
    await order(film, first.id);
    const before = film.sent.length;
    second.prompt = change(second.prompt!);
    await order(film, second.id);
    const [frame, clip] = film.sent.slice(before);
    // The blank lines on both sides make sure that the paragraph is exactly this text, with
    // nothing left before or after it.
    expect(frame.prompt).toContain(`\n\n${told}\n\n`);
    // Shot marks, audio marks and the spoken line make no sense in a still picture and could end
    // up drawn as writing.
    expect(frame.prompt).not.toMatch(/\[Shot|<Audio|台词一遍|下雪/);
    for (const { refImages } of [frame, clip])
      expect(names.filter((name) => JSON.stringify(refImages).includes(name))).toEqual([person]);
    // Compares just the piece after the last space, such as 镜头慢慢推近, since marks before it may be
    // written otherwise in a clip.
    expect(clip.prompt).toContain(told.split(" ").at(-1));
  },
);

test.each([
  ["words at its end", (text: string) => `${text} 镜头慢慢拉远`],
  ["a text in fields", () => IN_FIELDS.replace("坐在窗边", "坐在窗边看雪")],
])(
  "a segment that has got %s, and still begins as planned, keeps its planned first frame",
  async (_, change) => {
    const beat = { ...speaks("妈妈")[0], prompt: "妈妈看雪，转身倒茶", firstFramePrompt: "窗边，妈妈的背影" };
    const wishes = { storyBible: bibleOf({ 妈妈: "" }), keyframesFirst: true };
    const { canvas, frames, group, shots } = await laidFilm([beat], wishes, { references: photosOf("妈妈") });
    const [[shot], [{ prompt: planned }]] = [shots(), frames()];
    // An empty `first` in the reading means that the segment still begins as planned, so the first
    // round must leave the frame as it was. The second round brings another beginning.
    for (const first of ["", "深夜，妈妈的背影"]) {
      shot.prompt = change(shot.prompt!) + (first && "，深夜");
      // The reading is handed over directly, so no model is asked. It has to be adopted before the
      // prompts are compiled, because compiling is what writes the frame's prompt anew.
      adoptUsersPrompt(canvas, group, shot, { seen: ["妈妈"], says: [], renamed: {}, first });
      compileLongfilmShotNodePrompt(canvas, group, shot);
      // In the second round just the planned beginning is exchanged for the new one; everything
      // else in the frame's prompt stays word for word.
      expect(frames()[0].prompt).toBe(first ? planned!.replace(beat.firstFramePrompt, first) : planned);
    }
  },
);

test.each([
  ["a narrator", "妈妈", "窗边，妈妈的背影"],
  ["somebody who is taken out", "妈妈和邻居", "妈妈看雪，转身倒水"],
])("a segment with %s, and what its film's first frame shows", async (_, who, begins) => {
  // "妈妈和邻居" becomes 妈妈, 邻居 and 旁白. The narrator is in the cast of both cases without ever being in
  // the picture.
  const characters = [...who.split("和"), "旁白"];
  const [prompt, firstFramePrompt] = [`${who}看雪，转身倒茶`, `窗边，${who}的背影`];
  const storyBible = bibleOf({ 妈妈: "短发", 旁白: "" });
  const film = await laidFilm([{ ...speaks("")[0], prompt, firstFramePrompt, characters }], {
    storyBible,
    keyframesFirst: true,
  });
  const [{ id }] = film.shots();
  // Changes the card, lets the model answer with a fixed reading in which `seen` are the people in
  // the segment, and then orders it. The empty `first` says that the beginning has not changed.
  const orderWith = (from: string, to: string, seen = "妈妈") => {
    const shot = film.canvas.nodeById(id)!;
    shot.prompt = shot.prompt!.replace(from, to);
    const read = { segment: 1, seen: [seen], says: [], renamed: {}, first: "" };
    const content = JSON.stringify({ segments: [read] });
    Object.assign(film.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    return order(film, id);
  };
  // With 妈妈 alone the planned beginning still fits, and the narrator's absence from the text must
  // not count as somebody gone. Where 邻居 was planned, the planned beginning would still show them,
  // so the segment's new text takes its place.
  await orderWith(`${who}看雪，转身倒茶`, "妈妈看雪，转身倒水");
  expect(film.frames()[0].prompt).toContain(`\n\n${begins}\n\n`);
  // The people are the same as in the finished frame, so nothing is said. In the next order 小雅
  // stands in for 妈妈, and the frame that is there shows the wrong person.
  expect(await orderWith("倒水", "坐下")).toBe("");
  expect(await orderWith("妈妈看雪", "小雅看雪", "小雅")).toContain("那里是妈妈，没有小雅");
});

test("music that is written on a segment's card is for its clip, and not for its first frame", async () => {
  const { canvas, frames, group, shots } = await laidFilm(speaks("妈妈"), { keyframesFirst: true });
  const [[shot], [{ prompt: planned = "" }]] = [shots(), frames()];
  // The first round changes nothing and shows that compiling by itself leaves the frame alone. The
  // second fills the music field, whose N/A is replaced, and the third changes the picture text.
  for (const [from, to] of [
    ["", ""],
    ["N/A", "轻柔的钢琴"],
    ["画面0", "妈妈看雪"],
  ]) {
    shot.prompt = shot.prompt!.replace(from, to);
    compileLongfilmShotNodePrompt(canvas, group, shot);
  }
  // Of the three rounds just the picture text has reached the frame; the music is found at the end
  // of the clip's prompt instead.
  expect(frames()[0].prompt).toBe(planned.replace("画面0", "妈妈看雪"));
  expect(shot.prompt).toMatch(/妈妈看雪[\s\S]*non_diegetic_music: 轻柔的钢琴$/);
});

test("a shot that is ordered alone before the run is made as the run would make it", async () => {
  // The second shot goes on from the first, and the third begins with a cut, so the third needs no
  // film of another shot.
  const beats = speaks("甲", "甲", "甲").map((beat, at) => ({
    ...beat,
    transitionType: at === 1 ? ("continue" as const) : ("hard_cut" as const),
  }));
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(beats, { storyBible, keyframesFirst: true, mode: "hybrid" });
  const { sent, films, shots, frames, run, canvas, group } = film;
  // Spells the requests as one string in the order they were sent: a size makes it a picture, a
  // length in seconds a clip, and anything else a voice.
  const kinds = () => sent.map(({ size, seconds }) => (size ? "图" : seconds ? "片" : "声")).join("");
  // The frame is the third picture, as the two that it is drawn from have to be there first. It
  // then carries both of them.
  expect(await order(film, frames()[2].id)).toContain("「定妆参考」「场景空镜」");
  expect([kinds(), sent[2].refImages.length]).toEqual(["图图图", 2]);
  // The second goes on from the first, which is made with it.
  const told = await order(film, shots()[1].id);
  // Adds to the three earlier pictures the first shot's frame, the voice, the first clip and then
  // the second, so "图图图" grows to "图图图图声片片". The one video among the second clip's references is
  // what it goes on from.
  expect(told).toMatch(/「第 1 段起点帧」、角色音色、第 1 段还没有生成.*1 张图片/);
  expect(kinds()).toBe("图图图图声片片");
  const had = ({ refImages, refVideos, refAudios }: any) => [
    refImages.length,
    refVideos.length,
    refAudios.length,
  ];
  expect(films().map(had)).toEqual([
    [3, 0, 1],
    [3, 1, 1],
  ]);
  // Everything that the third shot needs has been made by now, so there is nothing to announce,
  // and no video goes with it.
  expect(await order(film, shots()[2].id)).toBe("");
  expect(had(films()[2])).toEqual([3, 0, 1]);
  const prompts = films().map(({ prompt }) => prompt);
  expect(prompts.every((prompt) => prompt.includes("subject_definitions"))).toBe(true);
  // The run finds all of it done and sends nothing more: the string has one 片 more than before,
  // and that is the third shot ordered above.
  await run();
  expect(kinds()).toBe("图图图图声片片片");
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");
  // What the user takes off a card stays off.
  const card = shots()[2];
  // One picture fewer goes with the next order, two instead of three, so an order must not put
  // back a reference that was removed from the card.
  card.references = card.references.filter(({ name }) => name !== "场景空镜");
  await order(film, card.id);
  expect(had(films()[3])).toEqual([2, 0, 1]);
});

test("a shot is not bought when the one that it goes on from, which is made for it, fails", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { mode: "chain", audioSource: "original" });
  const { fails, films, shots, toasts } = film;
  // Every clip that is asked for is refused. The one film that was sent is the first shot, and the
  // second, which would go on from it, is never sent.
  fails.video = () => ({ message: "画面违规" });
  expect(await order(film, shots()[1].id)).toContain("第 1 段还没有生成");
  expect([films().length, toasts.at(-1)]).toEqual([1, expect.stringContaining("第 2 段要等第 1 段出片后")]);
});

test.each([
  ["from an idea", { keyframesFirst: true }],
  ["that goes on from shot to shot", { keyframesFirst: true, mode: "chain" }],
  ["that follows a reference", { source: "ref", mode: "ref", audioSource: "original" }],
] as [string, Partial<PlannedFilm>][])(
  "a film %s has the same orders from its cards as from its run",
  async (_, wishes) => {
    const info = { duration: 20, width: 360, height: 640, hasAudio: true };
    const reference = wishes.source && { url: "kelvo-media://media/ref.mp4", info };
    const storyBible = wishes.source ? undefined : bibleOf({ 甲: "短发" }, "旧书店");
    const ordered = [];
    // Lays the same film twice, once to be made by its run and once card by card in the order of
    // its shots, so neither way can use what the other has made.
    for (const isRun of [true, false]) {
      const film = await laidFilm(speaks("甲", "甲"), {
        ...wishes,
        storyBible,
        reference,
      } as Partial<PlannedFilm>);
      if (isRun) await film.run();
      else for (const { id } of film.shots()) await order(film, id);
      // Compares the whole prompt, but the references by their numbers alone.
      const had = ({ prompt, refImages, refVideos, refAudios }: any) => [
        prompt,
        refImages.length,
        refVideos.length,
        refAudios.length,
      ];
      ordered.push(film.films().map(had));
    }
    expect(ordered[1]).toEqual(ordered[0]);
  },
);

test("an agent is told what a shot lacks, and then orders what its card would", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const film = await laidFilm(speaks("甲", "甲"), { storyBible, keyframesFirst: true, mode: "chain" });
  const { canvas, shots, frames, films } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const [first, second] = shots().map(({ id }) => id);
  // Reads a card as an agent does. `whyHeld` is empty when the clip can be ordered, and
  // `videoInput` is what would be sent for it.
  const read = (id: string): any => canvas.applyTool("canvas_get_node", { id, with_video_input: true });
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "甲擦着窗户");
  expect((await read(first)).data.whyHeld).toContain("「定妆参考」「第 1 段起点帧」还没有图");
  // Nothing has been ordered yet: reading the card was enough to bring its changed text into the
  // prompt of the first frame.
  expect(frames()[0].prompt).toContain("甲擦着窗户");
  await order(film, frames()[0].id);
  expect((await read(second)).data.whyHeld).toContain("先提交第 1 段");
  // Read before the order, so that the comparison after it shows that the agent was told exactly
  // the pictures that were then sent.
  const { whyHeld, videoInput } = (await read(first)).data;
  await order(film, first);
  expect([whyHeld, videoInput.refImages]).toEqual(["", films()[0].refImages]);
  const { data } = await read(second);
  await order(film, second);
  expect(data.videoInput).toMatchObject({ prompt: films()[1].prompt, refVideos: films()[1].refVideos });
  // In a chain the second clip gets the first one's film, so it has one video to go on from.
  expect(films()[1].refVideos).toHaveLength(1);

  const asked = { id: second, with_previous: true };
  expect((canvas.applyTool("canvas_get_node", asked) as any).data.previous).toBe(first);
  // While the first clip is being made again, its old film must not be built upon, so the second
  // is held until a new one is ready.
  canvas.applyTool("canvas_patch_node", { id: first, status: "generating", awaitingTask: true });
  expect((await read(second)).data.whyHeld).toContain("第 1 段正在重做");
  const anew = { id: first, status: "ready", src: "kelvo-media://media/anew.mp4" };
  canvas.applyTool("canvas_patch_node", anew);
  expect((await read(second)).data).toMatchObject({ whyHeld: "" });
  // The second clip has to point to the new film; with the old address it would go on from an
  // ending that is no longer there.
  expect(shots()[1].longform.tailOf).toBe(anew.src);
});

test("an agent that orders a film in another shape first has that made anew in it which a clip begins with", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发" }), keyframesFirst: true, mode: "chain" } as const;
  const { canvas, frames, run, shots } = await laidFilm(speaks("甲", "甲"), wishes);
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const [first, second] = shots().map(({ id }) => id);
  // Asks for the film upright unless another shape is given. The word 竖屏 is answered with 9:16 in
  // the messages.
  const whyNot = async (id: string, ratio = "竖屏") =>
    ((await canvas.applyTool("canvas_get_node", { id, with_video_input: true, ratio })) as any).data.whyHeld;
  expect(await whyNot(first)).toContain("画幅 9:16");
  await run();
  const [{ title, prompt, src }] = frames();
  // The run has made everything in the film's own shape. Upright, the first clip lacks a fitting
  // frame and the second a fitting clip before it, while in 16:9 nothing is in the way.
  expect([await whyNot(first), await whyNot(second), await whyNot(first, "16:9")]).toEqual([
    expect.stringContaining(`「${title}」开始，那张图还不是 9:16 的`),
    expect.stringContaining("第 1 段演，那一段还没有 9:16 的成片"),
    "",
  ]);
  // A picture that the user brought is taken as it is, whatever its shape. The drawn one is then
  // put back, so that the next step starts from a frame that does not fit.
  canvas.putMedium(frames()[0], { src: "own.png", imported: true });
  expect(await whyNot(first)).toBe("");
  canvas.putMedium(frames()[0], { src });
  // The agent's upright picture carries the title and prompt of the frame, and that settles what
  // held the first clip.
  canvas.applyTool("canvas_write_node", { kind: "image", title, prompt, src: "upright.png", ratio: "9:16" });
  expect(await whyNot(first)).toBe("");
  // An upright clip that is merely queued is not enough for the second one, which has to wait
  // until it is ready.
  canvas.applyTool("canvas_patch_node", { id: first, status: "queued", task_id: "t", ratio: "9:16" });
  expect(await whyNot(second)).not.toBe("");
  canvas.applyTool("canvas_patch_node", { id: first, status: "ready", src: "upright.mp4" });
  expect(await whyNot(second)).toBe("");
});

test("an agent draws the lead before a first frame, and may draw everything else", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(speaks("甲"), { storyBible, keyframesFirst: true });
  const { canvas, frames, settled, lay } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  // Asks about a picture that is yet to be drawn, known by its title and by the nodes that it
  // refers to.
  const lacks = (title: string, references: string[] = []) =>
    (canvas.applyTool("canvas_get_node", { card_titled: title, reference_node_ids: references }) as any).data
      .whyHeld;
  const [frame] = frames();
  // The frame alone waits for the lead. The lead itself, the scene, a title that merely resembles
  // the frame's and a title the film does not know may all be drawn at once.
  const titles = [frame.title, "定妆参考", "场景空镜", `${frame.title} 2`, "海边"];
  expect(titles.map((title) => lacks(title))).toEqual([
    expect.stringContaining("「定妆参考」还没有图"),
    ...["", "", "", ""],
  ]);
  // Of two films only a reference tells which is meant.
  await lay(speaks("甲"), { storyBible, keyframesFirst: true, node: canvas.addNode("video", {})! });
  const [lead, other] = canvas.state.nodes.filter(({ longfilmAnchor }) => longfilmAnchor);
  // With two films of the same titles, no reference and references to both leads leave it open
  // which is meant, so nothing is held. The frame, one lead, or the lead's id behind "lf-ref-"
  // each point to one film.
  const references = [[], [lead.id, other.id], [frame.id], [lead.id], [`lf-ref-${lead.id}`]];
  expect(references.map((ids) => lacks(frame.title, ids))).toEqual([
    ...["", ""],
    ...references.slice(2).map(() => expect.stringContaining("「定妆参考」还没有图")),
  ]);
  // With the lead drawn the frame is free, although the scene has no picture yet.
  await settled(canvas.submitGeneration(lead) as Promise<void>);
  // It can do without its scene.
  expect(lacks(frame.title, [frame.id])).toBe("");
});

test("a late clip that was changed is made anew, too, when the one that goes on from it is ordered alone", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { mode: "chain", audioSource: "original" });
  const { run, films, fails, shots } = film;
  // The clip cannot be fetched, so the run stops after the first one and the second is not sent.
  fails.task = () => ({ message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" });
  await run();
  fails.task = () => undefined;
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "窗外下雨");
  await order(film, shots()[1].id);
  // The three films are the first clip from the run, the same clip with its changed text, and then
  // the second. Fetching the late film instead of making it anew would give one that lacks the
  // rain.
  expect(films().map(({ prompt }) => prompt.includes("窗外下雨"))).toEqual([false, true, false]);
});

test.each(["its card", "its film", "all first frames"])(
  "a photo that was connected to a segment is in its first frame when %s is ordered, until it is taken off",
  async (way) => {
    const wishes = { storyBible: bibleOf({ 阿梅: "短发" }), keyframesFirst: true };
    const film = await laidFilm(speaks("阿梅", "阿梅"), wishes);
    const { canvas, group, settled } = film;
    const [, second] = film.shots();
    const [, frame] = film.frames();
    const photo = canvas.addNode("image", { title: "IMG_7.jpg", src: "photo.png", status: "ready" })!;
    const own = canvas.addNode("image", { title: "构图.png", src: "own.png", status: "ready" })!;
    // The photo belongs to the segment and the other picture to its first frame, so each takes its
    // own way into the drawing.
    canvas.state.edges.push(
      { id: "a", from: photo.id, to: second.id },
      { id: "b", from: own.id, to: frame.id },
    );
    // Also where its text names what only comes later.
    const mark = promptMarker(photo.id);
    // The text speaks of the photo at the end of the segment. Being connected still counts for the
    // first frame, whatever the place of the mark.
    second.prompt += ` 最后拿起${mark}`;
    const read = { segment: 1, seen: ["阿梅"], first: "" };
    const content = JSON.stringify({ segments: [read] });
    Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    // Finds the latest picture request for the second segment by its text 画面1; clips are passed
    // over, as they have no size.
    const drawn = () => film.sent.findLast(({ prompt, size }) => size && prompt.includes("画面1"))!.refImages;
    if (way === "its card") await order(film, second.id);
    if (way === "its film") await film.run();
    if (way === "all first frames") {
      openBatchFrameDialog(canvas, group);
      // The dialog just opened is the last in the document, which may still have others from
      // before.
      [...document.querySelectorAll<HTMLElement>("dialog .primary")].at(-1)!.click();
      await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
    }
    expect(drawn()).toEqual(expect.arrayContaining(["photo.png", "own.png"]));
    // The photo's edge alone is cut, so in the new drawing the frame's own picture must remain and
    // the photo must be gone.
    canvas.state.edges = canvas.state.edges.filter(({ id }) => id !== "a");
    await order(film, frame.id);
    expect(drawn()).toContain("own.png");
    expect(drawn()).not.toContain("photo.png");
  },
);

const SHOWN = {
  prompt: "妈妈捧着保温杯看雪，转身倒茶",
  firstFramePrompt: "窗边，妈妈的背影，手里捧着保温杯",
};
/**
 * The cake comes in at the end of the segment, so its photo is needed in the clip but must stay
 * out of the first frame. In these rows "@" stands for the place where `write` puts the photo's
 * mark.
 */
const CAKE = ["倒茶", "倒茶，最后端出蛋糕@", ""] as const;
// Each row gives the way the photo is named, the planned texts, the changes in turn, and whether
// the first frame shows it. A change consists of what is replaced, by what, and the beginning that
// the model then reads, empty where it is as planned.
test.each([
  ["我妈@ 看雪", SHOWN, [["妈妈捧", "我妈@ 捧", "窗边，妈妈@ 的背影"]], true],
  ["保温杯（@）", SHOWN, [["保温杯", "保温杯（@）", "妈妈捧着保温杯@"]], true],
  [
    "<Subject 1> 来自 @ 的我妈",
    SHOWN,
    [[/.+/s, IN_FIELDS.replace("@图1 的妈妈", "@ 的我妈"), "妈妈@ 坐着"]],
    true,
  ],
  ["最后端出蛋糕@", SHOWN, [CAKE], false],
  ["最后端出蛋糕@, without a planned first frame", { prompt: SHOWN.prompt }, [CAKE], false],
  ["最后端出蛋糕@, where 小雅 has joined before", SHOWN, [["倒茶", "倒茶，小雅走来", ""], CAKE], false],
] as const)(
  "a photo that is put into a segment's text as %s is in its clip, and in the first frame that shows it",
  async (_, told, changes, isShown) => {
    const wishes = { storyBible: bibleOf({ 妈妈: "", 小雅: "" }), keyframesFirst: true };
    const film = await laidFilm([{ ...speaks("妈妈")[0], ...told }], wishes);
    const { canvas, films, sent } = film;
    const [id, frame] = [film.shots()[0].id, film.frames()[0].id];
    const photo = canvas.addNode("image", { title: "IMG_1.jpg", src: "photo.png", status: "ready" })!;
    const mark = promptMarker(photo.id);
    const write = (from: string | RegExp, to: string, first: string) => {
      const [shot] = film.shots();
      // A mark in the text goes with a reference on the card, so both are added together.
      if (to.includes("@")) shot.references = [...shot.references, referenceTo(photo)];
      shot.prompt = shot.prompt!.replace(from, to.replace("@", mark));
      // 妈妈 is always counted as seen, since a text may call her 我妈, and 小雅 once the text names
      // her.
      const seen = ["妈妈", "小雅"].filter((name) => name === "妈妈" || shot.prompt!.includes(name));
      const read = { segment: 1, seen, says: [], renamed: {}, first: first.replace("@", mark) };
      const content = JSON.stringify({ segments: [read] });
      Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    };
    const drawn = () => sent.findLast(({ size }) => size).refImages.includes(photo.src);
    // Each change is ordered before the next is made, so a later one meets a segment that has
    // already been adopted and sent.
    for (const [from, to, first] of changes) {
      write(from, to, first);
      await order(film, id);
    }
    // The clip has the photo in every case; the first frame has it just where the photo belongs to
    // the beginning.
    expect([drawn(), films().at(-1)!.refImages.includes(photo.src)]).toEqual([isShown, true]);
    // It also stays where it is when the segment begins otherwise.
    write(/捧|暖光/, "在深夜$&", `在深夜，${changes.at(-1)![2] || "妈妈捧着保温杯"}`);
    // The clip goes first and the frame after it, so the last request is the frame's, and its
    // prompt must have the new beginning.
    await order(film, id);
    await order(film, frame);
    expect([sent.at(-1).prompt.includes("在深夜"), drawn()]).toEqual([true, isShown]);
  },
);

test("a photo that a segment's text has lost again is neither in its clip nor in its first frame, unless that is taken back first", async () => {
  const film = await laidFilm([{ ...speaks("妈妈")[0], ...SHOWN }], {
    storyBible: bibleOf({ 妈妈: "" }),
    keyframesFirst: true,
  });
  const { canvas, group, sent } = film;
  const [{ id }] = film.shots();
  const photo = canvas.addNode("image", { title: "IMG_1.jpg", src: "photo.png", status: "ready" })!;
  const mark = promptMarker(photo.id);
  const write = (from: string, to: string) => {
    const [shot] = film.shots();
    shot.prompt = shot.prompt!.replace(from, to);
    return shot;
  };
  // Orders the clip and then draws its frame again, so the last two requests are the clip and the
  // frame, in that order.
  async function drawnFrom() {
    await order(film, id);
    await order(film, film.frames()[0].id);
    return sent.slice(-2).map(({ refImages }) => refImages.includes(photo.src));
  }
  write("妈妈捧", `妈妈${mark}捧`).references.push(referenceTo(photo));
  expect(await drawnFrom()).toEqual([true, true]);
  // As when its price is asked.
  adoptUsersPrompt(canvas, group, write(`${mark}捧`, "捧"));
  write("妈妈捧", `妈妈${mark}捧`);
  // The mark was taken out and put back without an order between, and no reference was added a
  // second time, yet the photo is in both. Adopting a text without the mark must therefore not
  // lose the photo for good.
  expect(await drawnFrom()).toEqual([true, true]);
  write(`${mark}捧`, "捧");
  // This time the text is ordered without the mark, and the photo is gone from both.
  expect(await drawnFrom()).toEqual([false, false]);
});

test.each(["IMG_1.jpg", "保温杯"])(
  "a photo %s that comes to a finished segment is named before its clip is paid until its first frame is drawn anew, also when its line speaks of that",
  async (title) => {
    const wishes = { storyBible: bibleOf({ 阿梅: "短发" }), keyframesFirst: true };
    const [first, second] = speaks("阿梅", "阿梅");
    // The spoken line names 保温杯, which is also the title of the second photo. That somebody speaks
    // of a thing does not mean that the finished frame shows it, so the notice must come in both
    // cases.
    const film = await laidFilm([first, { ...second, line: "这个保温杯真好用。" }], wishes);
    const { canvas, frames, run, shots } = film;
    await run();
    const photo = canvas.addNode("image", { title, src: "photo.png", status: "ready" })!;
    canvas.state.edges.push({ id: "a", from: photo.id, to: shots()[1].id });
    // Takes from the notice the sentence that begins with 那里, up to its full stop, and gives
    // nothing when there is none.
    const told = async () => /那里.*?。/.exec(await order(film, shots()[1].id))?.[0];
    // The photo is connected to the second segment alone, so the first is ordered without a
    // notice.
    expect([await told(), await order(film, shots()[0].id)]).toEqual([`那里没有「${title}」。`, ""]);
    // The frame is drawn again with the photo connected, and after that the finished picture no
    // longer lacks it.
    await order(film, frames()[1].id);
    expect(await told()).toBeUndefined();
    // A picture of one's own may show it.
    canvas.putMedium(frames()[1], { src: "own.png" });
    expect(await told()).toBeUndefined();
  },
);

test("a photo that is still being made and was connected to a segment does not cost its clip the first frame", async () => {
  const { canvas, films, frames, run, shots } = await laidFilm(speaks("阿梅", "阿梅"), {
    keyframesFirst: true,
  });
  // The photo has no picture yet and so cannot be sent. The frame has to be drawn without it, and
  // the clip still has to begin with that frame.
  const photo = canvas.addNode("image", { title: "换装照", status: "generating" })!;
  canvas.state.edges.push({ id: "a", from: photo.id, to: shots()[1].id });
  await run();
  const [, frame] = frames();
  expect(frame.src).toBeTruthy();
  expect(films().at(-1)!.refImages).toContain(frame.src);
});
