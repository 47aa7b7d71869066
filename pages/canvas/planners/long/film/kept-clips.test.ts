// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { IdeaBeat } from "../../../../../common/planning/long/idea-rows";
import type { AudioSource } from "../../../../../common/planning/long/records";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { noteLastSeen } from "../../../commands/selection";
import type { CanvasNode } from "../../../core/types";
import { referenceTo } from "../../../generation/mentions/options";
import { edit, removeNodes } from "../../laying";
import type { LongNode } from "../group";
import { bibleOf, copyGroup, laidFilm, made, order, photosOf, plannedFilm, speaks } from "../long.fixture";
import { outdatedShots } from "../look";
import { replanLongfilm } from "../replan";
import { stitchLongform } from "../stitch";
import type { PlannedFilm } from "./draft";

/** Has a film planned anew, and takes the plan as its dialog shows it. */
async function plannedAnew({ canvas, settled }: Awaited<ReturnType<typeof laidFilm>>, group: LongNode) {
  // The first node with a plan is taken, so this tells the new film from the old one just by its
  // id. It is a function because the group is looked up again on every poll below.
  const laid = () => canvas.state.nodes.find(({ longform }) => longform?.plan) as LongNode;
  // An earlier dialog may still stand in the document, and `querySelector` would return that one
  // instead of the dialog that is opened next.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, group));
  const dialog = document.querySelector("dialog")!;
  // Read before the click, so that callers can compare what the dialog promised with what was then
  // laid.
  const told = dialog.textContent!;
  dialog.querySelector<HTMLElement>(".primary")!.click();
  // The click does not return the new film, so the canvas is polled until the planned group has
  // another id than the one that was handed in.
  await settled(vi.waitFor(() => expect(laid().id).not.toBe(group.id)));
  return { group: laid(), told };
}

// Clips are taken over by their place in time. The old film has segments at 0–10 and 10–20, the
// new plan at 0–10, 10–16 and 16–20, so one clip still fits and two are filmed: 2 + 2 = 4. The
// kept clip brings its old line 台词0 along, whatever the new row says.
test("a new plan takes over the finished clips with their words; a narration follows its lines", async () => {
  const { run, lay, group, shots, films, sent, toasts, canvas, settled, tools } = await laidFilm(
    speaks("甲", "乙"),
    { audioSource: "narration", keyframesFirst: false },
  );
  await run();
  const next = await lay(
    [10, 6, 4].map((seconds) => ({ seconds, prompt: "新画面", line: "新台词" })),
    { replacesGroupId: group.id, planVersion: 2 },
  );
  expect(toasts.at(-1)).toContain("复用了 1 段");
  expect(next.longform.planVersions?.map(({ version }) => version)).toEqual([1]);
  await run(next);
  expect(films()).toHaveLength(4);
  await settled(stitchLongform(canvas, next));
  // Unlocking the middle segment leaves it out of the next stitch. The narration must then be read
  // again without its line, which is why a third text with two lines is expected below.
  canvas.unlockLongformSegment!(shots(next)[1]);
  await settled(stitchLongform(canvas, next));
  expect(sent.filter(({ format }) => format).map(({ prompt }) => prompt)).toEqual([
    "台词0\n台词1",
    "台词0\n新台词\n新台词",
    "台词0\n新台词",
  ]);
  // Just the last stitch counts. Its clips are 10 and 4 seconds long because the unlocked one of 6
  // is gone, and the second line starts at 10, where the first clip ends, not at 16 as in the
  // plan.
  const { clips, trackLines } = tools.stitch.mock.lastCall![0];
  expect(clips.map(({ span, trackAt }: any) => [span, trackAt])).toEqual([
    [10, undefined],
    [4, undefined],
  ]);
  expect(trackLines).toEqual([
    { at: 0, text: "台词0" },
    { at: 10, text: "新台词" },
  ]);
});

// The columns are the name, the first film's audio source, what changes on the source node before
// the second plan, what the second plan itself brings, and how many of the two clips stay. In the
// row with `written`, the first entry reads 画面 and 台词 while the new shot says 画面0 and 台词0. That
// counts as a change by the user, so one clip is lost; the second entry equals its shot and keeps
// its clip.
test.each([
  ["as before", "narration", {}, {}, 2],
  ["whose people go on speaking", "segments", {}, {}, 2],
  ["that is read out now", "segments", {}, { audioSource: "narration" }, 2],
  ["whose people speak now", "narration", {}, { audioSource: "segments" }, 0],
  ["from an idea with another comma", "segments", { prompt: "创意。" }, {}, 2],
  ["from another idea", "segments", { prompt: "一只柯基在雪地里奔跑" }, {}, 0],
  ["from a text with another line", "narration", { prompt: "改了一句的文案" }, { source: "script" }, 1],
  ["in another shape", "segments", { videoRatio: "9:16", videoOrientation: "portrait" }, {}, 0],
  [
    "with a row that its user has changed",
    "segments",
    {},
    { written: ["", 1].map((at) => ({ prompt: `画面${at}`, line: `台词${at}` })) },
    1,
  ],
] as [string, AudioSource, Partial<CanvasNode>, Partial<PlannedFilm>, number][])(
  "a film that is planned anew %s takes over what still fits",
  async (_, audioSource, own, more, kept) => {
    const beats = speaks("甲", "乙");
    // The first shot of the old film has a speaker whom the new plan does not list. A clip must
    // not be dropped for that: the rows that expect 2 include it.
    Object.assign(beats[0], { line: "邻居：走吧。", characters: ["甲", "邻居"] });
    const { canvas, run, group, lay, shots, toasts } = await laidFilm(beats, { audioSource });
    await run();
    // Changed after the run, so that the clips were made under the old settings and the plan below
    // meets the new ones.
    Object.assign(canvas.nodeById(group.longform.sourceId)!, own);
    const next = await lay(speaks("甲", "乙"), { ...more, replacesGroupId: group.id });
    expect(shots(next).filter(({ src }) => src)).toHaveLength(kept);
    // The toast counts the clips that were left behind, so it has to add up with those that were
    // kept. When it says nothing of the kind, the count is taken as 0, which is what `2 - kept`
    // gives when both stay.
    expect(/(\d) 段成片没有沿用/.exec(toasts.at(-1)!)?.[1] ?? "0").toBe(String(2 - kept));
  },
);

// The photo is 90 by 160, so a shape that followed the connected picture would be upright. It is
// wired to the second segment before the run and to the source node after it, which covers the
// segment's order as well as the next plan. Both clips must stay, since a turned film would fit
// neither of them.
test("a photo from a phone, connected to a segment of a wide film and to the film's own card, turns neither upright", async () => {
  const film = await laidFilm(speaks("甲", "乙"));
  const { canvas, group, run, lay, shots, films } = film;
  const photo = { title: "IMG_1.jpg", src: "phone.png", status: "ready", width: 90, height: 160 } as const;
  const { id } = canvas.addNode("image", photo)!;
  canvas.connectNodes(id, shots()[1].id);
  await run();
  canvas.connectNodes(id, group.longform.sourceId);
  expect(films().map(({ ratio }) => ratio)).toEqual(["16:9", "16:9"]);
  const next = await lay(speaks("甲", "乙"), { replacesGroupId: group.id });
  expect(shots(next).map(({ src }) => Boolean(src))).toEqual([true, true]);
  // The segment in the new group is another node, so the wire to the old one does not help by
  // itself; the photo has to be reachable from the new card, too.
  expect(canvas.referenceImagesFor(shots(next)[1]).map(({ src }) => src)).toContain(photo.src);
});

// Where all segments were ordered again in 9:16, the film counts as upright and the next plan
// follows its clips, although the source node was never changed. A shape that the user has chosen
// on the source node goes before that: with 1:1 no clip fits, so none is kept.
test.each([
  ["is upright, too, and keeps them", {}, "9:16", 2],
  ["has the shape that was chosen for it meanwhile", { videoRatio: "1:1", videoShapeChosen: true }, "1:1", 0],
])("the next plan of a film whose segments were all made anew upright %s", async (_, own, ratio, kept) => {
  const film = await laidFilm(speaks("甲", "乙"));
  const { canvas, run, group, lay, shots } = film;
  await run();
  Object.assign(canvas.nodeById(group.longform.sourceId)!, own);
  // The list is read once, but the node is looked up by id for each edit and each order. Both
  // segments have to be done: the shape is expected to change for a film whose clips are all
  // upright.
  for (const { id } of shots()) {
    edit(canvas, () => Object.assign(canvas.nodeById(id)!, { videoRatio: "9:16" }));
    await order(film, id);
  }
  const next = await lay(speaks("甲", "乙"), { replacesGroupId: group.id });
  expect([next.longform.ratio, shots(next).filter(({ src }) => src).length]).toEqual([ratio, kept]);
});

// In the first case the upright clips belong to the original, while its copy, made before that, is
// what gets replaced; the copy's own clips are still wide. In the second case the cards are set to
// 9:16 but nothing is ordered, so the finished clips stay wide whatever the cards say.
test.each([
  ["whose original was made anew upright", true],
  ["on whose cards an upright shape was only tried", false],
])("the next plan of a wide film %s is wide", async (_, isCopied) => {
  const film = await laidFilm(speaks("甲", "乙"));
  const { canvas, run, group, lay, shots } = film;
  await run();
  // `copyGroup` gives a map from the old ids to the new nodes, from which the copied group itself
  // is taken. `shots()` without an argument still means the segments of the original.
  const replaced = isCopied ? copyGroup(canvas, group).get(group.id)! : group;
  const choose = (id: string, videoRatio: string) =>
    edit(canvas, () => Object.assign(canvas.nodeById(id)!, { videoRatio }));
  for (const { id } of shots()) {
    choose(id, "9:16");
    if (isCopied) await order(film, id);
  }
  // One card goes back to 16:9 while the other stays at 9:16, so the cards disagree and a plan
  // that went by them could not be right for both.
  if (!isCopied) choose(shots()[0].id, "16:9");
  const next = await lay(speaks("甲", "乙"), { replacesGroupId: replaced.id });
  expect([next.longform.ratio, Boolean(shots(next)[0].src)]).toEqual(["16:9", true]);
});

// The photo is wired to the second segment alone. The third has both people in it, so it gets the
// photo just when the director says that it shows 小雅 and the film has her lead's photo from the
// user. A photo of 外婆, who has one already, is not passed on, nor is a cake's.
test.each([
  ["whose first photo it is", ["外婆"], "小雅", true],
  ["who has another in the film", ["外婆"], "外婆", false],
  ["where the lead was drawn", [], "小雅", false],
  ["if it shows a cake", ["外婆"], undefined, false],
])(
  "a photo that came to one segment is in another one of the next plan for somebody %s",
  async (_, photos, person, isThere) => {
    const cast = ["外婆", "小雅", "外婆、小雅"];
    // The fixture puts a whole string into `characters`, so the third entry 外婆、小雅 has to be split
    // into two people.
    const beats = speaks(...cast).map((beat) => ({ ...beat, characters: beat.characters![0].split("、") }));
    const storyBible = bibleOf({ 外婆: "", 小雅: "" });
    const film = await laidFilm(beats, { storyBible }, { references: photosOf(...photos) });
    const { canvas, group, shots } = film;
    const photo = canvas.addNode("image", { title: "IMG_1.jpg", src: "photo.png", status: "ready" })!;
    const [, second] = shots();
    const mark = promptMarker(photo.id);
    // The director names the photo by its prompt marker. For the cake `person` is undefined, and
    // `JSON.stringify` leaves such a key out, so the answer then says nothing at all about the
    // photo.
    const read = { segments: [{ segment: 1, seen: ["小雅"] }], photos: person && { [mark]: person } };
    const content = JSON.stringify({ ...read, ...storyBible, shots: beats });
    Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    edit(canvas, () => {
      canvas.state.edges.push({ id: "wire", from: photo.id, to: second.id });
      second.prompt = second.prompt!.replace("画面1", `画面1，照${mark}拍`);
    });
    // The second clip is made with the photo before the film is planned again; the photo therefore
    // belongs to that clip in each case, and the middle value below stays true.
    await order(film, second.id);
    const next = await plannedAnew(film, group);
    const has = shots(next.group).map((shot) =>
      canvas.referenceImagesFor(shot).some(({ src }) => src === photo.src),
    );
    expect(has).toEqual([false, true, isThere]);
  },
);

test("a photo in a segment leaves a new plan its typed rows, and is not in one of another idea", async () => {
  const storyBible = bibleOf({ 外婆: "", 小雅: "" });
  const beats = speaks("外婆", "小雅");
  const film = await laidFilm(beats, { storyBible }, { references: photosOf("外婆") });
  const { canvas, group, settled, shots } = film;
  canvas.ui.state.route = "canvas";
  const content = JSON.stringify({ ...storyBible, shots: beats });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  // Opens the dialog afresh and gives its first row. It does not accept the plan, so the same
  // group can be planned again and again.
  async function firstRow() {
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(replanLongfilm(canvas, group));
    return document.querySelector<HTMLTextAreaElement>("dialog textarea")!;
  }
  const row = await firstRow();
  row.value = "外婆牵着狗";
  // Setting `value` from a script fires no event, so without this the dialog would not hear that
  // its user has typed.
  row.dispatchEvent(new Event("input", { bubbles: true }));
  const photo = canvas.addNode("image", { title: "小雅", src: "photo.png", status: "ready" })!;
  edit(canvas, () => canvas.state.edges.push({ id: "wire", from: photo.id, to: shots()[1].id }));
  // A wire to a segment alters the film's cards but not its idea, so the typed row has to outlive
  // the reopening.
  expect((await firstRow()).value).toBe("外婆牵着狗");
  const node = canvas.nodeById(group.longform.sourceId)!;
  node.prompt = "一只柯基在雪地里奔跑";
  await firstRow();
  // The photo came to a segment, not to the source node. Planning another idea must not leave it
  // among that node's references, where just the user's own 外婆 stood.
  expect(node.references.map(({ name }) => name)).toEqual(["外婆"]);
});

// Three ways in which a picture can belong to a clip are set side by side: a file in its
// references, a reference to a canvas node, and a wire. All three have to survive the new plan,
// while the lead's card, which the film drew itself and which was then deleted, must not come
// back.
test("a clip that a new plan keeps has the photos that its user has put on its card, and no deleted card of the film", async () => {
  const { canvas, run, group, lay, shots } = await laidFilm(speaks("甲", "乙"), {
    storyBible: bibleOf({ 甲: "短发" }),
    keyframesFirst: true,
  });
  await run();
  const [clip] = shots();
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const cake = canvas.addNode("image", { title: "蛋糕", src: "cake.png", status: "ready" })!;
  const vase = canvas.addNode("image", { title: "花瓶", src: "vase.png", status: "ready" })!;
  const own = [{ ...photosOf("门.jpg")[0], id: "reference-1-a" }, referenceTo(cake)];
  edit(canvas, () => {
    canvas.state.edges.push({ id: "wire", from: vase.id, to: clip.id });
    // Noted before the removal, while the card is still on the canvas; afterwards there would be
    // nothing left to note.
    noteLastSeen(canvas, new Set([lead.id]));
    removeNodes(canvas, [lead]);
    clip.references.push(...own);
    clip.prompt += own.map(({ id }) => promptMarker(id)).join("和");
  });
  const [kept] = shots(await lay(speaks("甲", "乙"), { replacesGroupId: group.id }));
  // Compared as a whole list, so that an extra entry for the deleted lead would fail it as well as
  // a missing one. The vase is looked for separately below because it came by a wire and stands in
  // no reference.
  expect([kept.src, kept.references.map(({ id }) => id)]).toEqual([clip.src, own.map(({ id }) => id)]);
  expect(canvas.referenceImagesFor(kept).map(({ src }) => src)).toContain("vase.png");
});

// The director answers with another person and other words, but with the same three spans. Where
// start and end are unchanged the table has to show what the finished clips say, or the user would
// approve rows that are not in the film.
test("the table of a new plan tells what its finished clips show; words that are changed there are filmed", async () => {
  const storyBible = bibleOf({ 老周: "白发" });
  const { canvas, group, settled, run, shots, films } = await laidFilm(speaks("老周", "老周", "老周"), {
    storyBible,
  });
  await run();
  canvas.ui.state.route = "canvas";
  const story = speaks("小杰", "小杰", "小杰").map((beat) => ({
    ...beat,
    prompt: "小杰在海边",
    line: "海。",
  }));
  const content = JSON.stringify({ characters: [{ name: "小杰", appearance: "少年" }], shots: story });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, group));
  const dialog = document.querySelector("dialog")!;
  const rows = [...dialog.querySelectorAll<HTMLTextAreaElement>("textarea")];
  const lines = [...dialog.querySelectorAll<HTMLInputElement>("[data-film-line]")];
  // The picture and the spoken line of a row are separate fields; they are joined here so that
  // both must come from the same old segment.
  expect(rows.map(({ value }, at) => value + lines[at].value)).toEqual([
    "画面0台词0",
    "画面1台词1",
    "画面2台词2",
  ]);
  expect(dialog.textContent).toContain("每一段的起止时间都没变，沿用已出的成片");
  rows[1].value = "老周牵着狗";
  rows[1].dispatchEvent(new Event("input", { bubbles: true }));
  dialog.querySelector<HTMLElement>(".primary")!.click();
  const next = () => canvas.state.nodes.find(({ longform }) => longform?.plan) as LongNode;
  await settled(vi.waitFor(() => expect(next().id).not.toBe(group.id)));
  // The middle row was retyped, so its clip no longer shows what the row says. Three clips were
  // made first and one is made again, hence the four below.
  expect(shots(next()).map(({ src }) => Boolean(src))).toEqual([true, false, true]);
  await run(next());
  expect(films().at(-1).prompt).toContain("老周牵着狗");
  expect(films()).toHaveLength(4);
});

// A row can come from two places when the table is reopened: from what the user typed there, or
// from the clip as it was last ordered. The second row was typed; the first was changed on its
// card and filmed. Both must show, and the third stays as it was.
test("a table that is opened again has its user's rows, and in the others what their clips say by now", async () => {
  const film = await laidFilm(speaks("老周", "老周", "老周"));
  const { canvas, group, settled, run, shots } = film;
  await run();
  canvas.ui.state.route = "canvas";
  const content = JSON.stringify({ characters: [], shots: speaks("小杰", "小杰", "小杰") });
  const planChat = vi.fn(async () => ({ content }));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  async function rows() {
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(replanLongfilm(canvas, group));
    return [...document.querySelectorAll<HTMLTextAreaElement>("dialog textarea")];
  }
  const [, second] = await rows();
  second.value = "老周牵着狗";
  second.dispatchEvent(new Event("input", { bubbles: true }));
  const [first] = shots();
  first.prompt = first.prompt!.replace("画面0", "老周收伞");
  await order(film, first.id);
  // The first opening may have asked the director. From here on calls count anew, to show that
  // reopening needs none.
  planChat.mockClear();
  expect((await rows()).map(({ value }) => value)).toEqual(["老周收伞", "老周牵着狗", "画面2"]);
  expect(planChat).not.toHaveBeenCalled();
  // The second segment is missing from the note because its row was typed and its clip will not be
  // used.
  expect(document.querySelector("dialog .plan-note")!.textContent).toContain("第 1、3 段的起止时间都没变");
});

// The looks of the people are part of the request just when there are finished clips that show
// them. Before the run the sentence must be absent, afterwards it must hold the name with the
// appearance from the film's bible, here 小海 with her short hair and yellow swimsuit.
test.each([
  ["an idea", "创意"],
  ["written shots", "[Shot 1] 小海抱着冲浪板跑向大海。[Shot 2] At 00:10.000, 小海站上冲浪板。"],
])("who plans %s anew hears of the people in its finished clips", async (_, prompt) => {
  const storyBible = bibleOf({ 小海: "短发，黄色泳衣" });
  const { canvas, group, settled, run } = await laidFilm(speaks("小海", "小海"), { storyBible }, { prompt });
  canvas.ui.state.route = "canvas";
  const planChat = vi.fn(async (_: { message: string }) => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  // Asks for a plan, throws the dialog away unaccepted and looks at what was sent. The mock is
  // cleared first, so that the second round is not judged by the messages of the first.
  const isTold = async () => {
    planChat.mockClear();
    await settled(replanLongfilm(canvas, group));
    for (const old of document.querySelectorAll("dialog")) old.remove();
    const told = "长相都不变：小海（短发，黄色泳衣）。";
    return planChat.mock.calls.every(([{ message }]) => message.includes(told));
  };
  const before = await isTold();
  await run();
  canvas.nodeById(group.longform.sourceId)!.videoSeconds = 30;
  expect([before, await isTold()]).toEqual([false, true]);
});

// The last columns are the length of each of the three old segments and the number of clips that
// stay. Unless something changes that lets the director choose anew, the request fixes the old
// lengths, and all three clips fit.
test.each([
  ["keeps its clips, whatever lengths its director would like better", {}, 10, 3],
  ["for another length has the segments that its director likes", { videoSeconds: 40 }, 10, 1],
  ["with another product has them, too", { references: photosOf("外婆", "蜂蜜") }, 10, 1],
  ["for a model that cannot make such long clips has them, too", { modelId: "video-fast" }, 20, 0],
])("a finished film that is planned anew %s", async (_, change, seconds, kept) => {
  const beats = speaks("甲", "乙", "甲").map((beat) => ({ ...beat, seconds }));
  const own = { modelId: "video-value", videoTier: "768p", references: photosOf("外婆") };
  const film = await laidFilm(beats, {}, own);
  const { canvas, group, run, shots } = film;
  await run();
  canvas.ui.state.route = "canvas";
  Object.assign(canvas.nodeById(group.longform.sourceId)!, change);
  // Stands in for a director with wishes of its own. If the message lists fixed segments with
  // their seconds, those are returned; otherwise it cuts 9, 11, 10 and so on, one segment for
  // every ten seconds of the total. For 40 seconds that is 0–9, 9–20, 20–30 and 30–40, of which
  // just 20–30 matches an old clip of ten seconds: one is kept.
  const planChat = async ({ message }: { message: string }) => {
    const told = [...message.matchAll(/^\d+–\d+ 秒（seconds 写 (\d+)）：画面/gm)].map(([, seconds]) =>
      Number(seconds),
    );
    const [, total] = /总时长：(\d+)/.exec(message)!;
    const lengths = told.length > 0 ? told : [9, 11, 10, 10, 10, 10].slice(0, Number(total) / 10);
    const story = lengths.map((seconds) => ({
      seconds,
      prompt: "新画面",
      line: "新台词",
      characters: ["甲"],
    }));
    return { content: JSON.stringify({ characters: [{ name: "甲" }], shots: story }) };
  };
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const next = await plannedAnew(film, group);
  expect(shots(next.group).filter(({ src }) => src)).toHaveLength(kept);
  expect(shots(next.group).map(({ longform }) => longform.rawPrompt)).not.toContain("创意");
});

// The text has 6900 characters before its last words, and the rows of the film are long as well.
// The ending has to get through to the director all the same, and the note on the segments that
// are already shot has to come after it, which is the order the pattern checks.
test("whoever plans a finished film anew reads the end of a long text that is wired in", async () => {
  const film = await laidFilm(speaks("甲", "乙"));
  const { canvas, group, lay, run, settled } = film;
  const text = canvas.addNode("text", { text: `${"雨".repeat(6900)}她回家了` })!;
  canvas.state.edges.push({ id: "text", from: text.id, to: group.longform.sourceId! });
  const next = await lay(
    speaks("甲", "乙").map((beat) => ({ ...beat, prompt: "巷口的路灯亮了".repeat(10) })),
    { replacesGroupId: group.id },
  );
  await run(next);
  canvas.ui.state.route = "canvas";
  const planChat = vi.fn(async (_: { message: string }) => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  await settled(replanLongfilm(canvas, next));
  expect(planChat.mock.calls[0][0].message).toMatch(/她回家了[\s\S]*片里已拍好的分段照旧/);
});

// The new bible leaves 老周 out and the fourth row lists just 小雨, yet its prompt names him. His look
// has to come from the earlier film. `written` holds the old rows, so the fourth differs from its
// entry and is filmed again: four clips before, five after.
test("a fourth person whom the next director does not describe looks as before in a clip that is made again", async () => {
  const looks = { 小雨: "马尾辫", 妈妈: "米色衬衫", 婆婆: "银发" };
  const beats = speaks("小雨", "妈妈", "婆婆", "老周");
  const film = await laidFilm(beats, { storyBible: bibleOf({ ...looks, 老周: "戴老花镜" }) });
  const { run, group, lay, films } = film;
  await run();
  const next = await lay(
    [...beats.slice(0, 3), { seconds: 10, prompt: "老周端来一盆水", characters: ["小雨"] }],
    {
      storyBible: bibleOf(looks),
      written: beats.map(({ prompt = "", line = "" }) => ({ prompt, line })),
      replacesGroupId: group.id,
    },
  );
  await run(next);
  expect(films()).toHaveLength(5);
  expect(films().at(-1).prompt).toContain("老周：戴老花镜");
});

// Both groups stem from the same source node, so that node alone cannot tell which film is meant;
// `replacesGroupId` does. The copy goes, the original stays with its one segment. Without that id
// a second film from the same node is refused, and `lay` gives nothing back.
test("of a film and its copy the one is planned anew for which it was asked", async () => {
  const { canvas, group, lay, shots, toasts } = await laidFilm(speaks("甲"));
  const copy = copyGroup(canvas, group).get(group.id)!;
  const next = await lay(speaks("甲", "乙"), { replacesGroupId: copy.id });
  expect([group.id, copy.id, next.id].map((id) => Boolean(canvas.nodeById(id)))).toEqual([true, false, true]);
  expect([shots().length, shots(next).length]).toEqual([1, 2]);
  expect(await lay(speaks("甲"))).toBeUndefined();
  expect(toasts.at(-1)).toContain("已经展开过长片分镜");
});

// Accepting the first dialog leads on to another one, for the film that was probed at 42 seconds.
// Until that one is accepted as well, the old group must stay on the canvas, or whoever cancels
// there would lose the film.
test("a film that was shot anew keeps its segments while the user is asked for another plan", async () => {
  const { canvas, group, tools, settled } = await laidFilm(
    speaks("甲"),
    {},
    { src: "kelvo-media://media/s.mp4" },
  );
  tools.probe.mockResolvedValue({
    ok: true,
    data: { durationSec: 42, width: 64, height: 36, hasAudio: true },
  });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  group.longform.kind = undefined;
  copyGroup(canvas, group);
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, group));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  // The probing and the next dialog come some time after the click, so the test waits for a
  // second. The newest dialog is then the last in the document.
  await settled(new Promise((resolve) => setTimeout(resolve, 1000)));
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain("原片 0:42");
  expect(canvas.nodeById(group.id)).toBeDefined();
});

// The film's own length is set to 16 while its node still says 20 as at the start. As long as the
// node is untouched the film's length goes first; once the node says 60, that newer wish does.
test("a film is planned anew in the length that its node asks for since", async () => {
  const { canvas, group, settled } = await laidFilm(speaks("甲", "甲"), {}, { videoSeconds: 20 });
  canvas.ui.state.route = "canvas";
  const planned = async () => {
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(replanLongfilm(canvas, group));
    return /合计 (\S+)/.exec(document.querySelector("dialog")!.textContent!)?.[1];
  };
  group.longform.targetSeconds = 16;
  const seen = [await planned()];
  canvas.nodeById(group.longform.sourceId)!.videoSeconds = 60;
  seen.push(await planned());
  expect(seen).toEqual(["0:16", "1:00"]);
});

// The spans go from 10, 10, 10, 10 to 10, 10, 12, 8, so the first two clips stay and the last two
// are bought. The people in the new clips must look and sound as in the kept ones, even though the
// new bible reverses their order, lengthens one name and describes both differently.
test("a new plan that keeps shots keeps their people's looks and voices, and the scene", async () => {
  const retimed = (...seconds: number[]) =>
    speaks("甲", "乙", "甲", "乙").map((beat, at) => ({ ...beat, seconds: seconds[at] }));
  const wishes = { storyBible: bibleOf({ 甲: "短发", 乙: "高个" }, "书店"), keyframesFirst: true };
  const { run, lay, group, sent, canvas, shots } = await laidFilm(retimed(10, 10, 10, 10), wishes);
  await run();
  const voices = () => canvas.state.nodes.filter((node) => node.longfilmVoiceAnchor);
  // Taken before the second plan: `paid` splits the requests into old and new ones, and the
  // sources of the voices show later that none was made again.
  const [paid, before] = [sent.length, voices().map(({ src }) => src)];
  // The director names them in another order and with more words, and sees them otherwise.
  const next = await lay(retimed(10, 10, 12, 8), {
    storyBible: bibleOf({ 乙: "矮个", "甲（长发）": "长发" }, "书店"),
    replacesGroupId: group.id,
  });
  await run(next);
  const bought = sent.slice(paid);
  // Four requests for two segments: first both opening frames are drawn, then both clips are
  // filmed from them.
  expect(bought.map(({ prompt }) => /画面\d/.exec(prompt)?.[0])).toEqual([
    "画面2",
    "画面3",
    "画面2",
    "画面3",
  ]);
  // The new bible says 长发 and 矮个. The old looks have to win in the frames and in the clips alike,
  // since the kept segments already show them.
  expect(bought.map(({ prompt }) => /短发|高个|长发|矮个/.exec(prompt)?.[0])).toEqual([
    "短发",
    "高个",
    "短发",
    "高个",
  ]);
  expect(bought.slice(2).map(({ refImages, refAudios }) => [refImages.length, refAudios.length])).toEqual([
    [3, 1],
    [2, 1],
  ]);
  // The same recordings now hang in the new group: they were moved over, not bought again.
  expect(voices().map(({ src, parentId }) => [src, parentId])).toEqual(before.map((src) => [src, next.id]));

  // In this third plan 甲 alone is in the shots and the scene is another one. Again the first two
  // spans are unchanged, so those clips stay with their opening frames.
  const without = retimed(10, 10, 11, 9).map((beat) => ({ ...beat, characters: ["甲"] }));
  const other = await lay(without, {
    storyBible: bibleOf({ 丙: "光头", 甲: "短发" }, "车站"),
    replacesGroupId: next.id,
  });
  const stayed = canvas.groupChildren(other.id).filter(({ src, longform }) => src && !longform);
  // What is left of the cards follows from who is still needed: the lead's card, the voice of 甲
  // and the two frames of the kept clips. The voice of 乙 and the picture of the old scene are
  // gone.
  expect(stayed.map(({ title }) => title)).toEqual([
    "定妆参考",
    "角色音色 · 甲",
    "第 1 段起点帧",
    "第 2 段起点帧",
  ]);
  // Laying the third film is one step to undo, after which the second stands there again with all
  // four clips.
  canvas.undo();
  expect(shots(next).filter(({ src }) => src)).toHaveLength(4);
});

// The opening frame was drawn with 甲. When the words of that segment turn to 乙, the request has to
// say that the film still opens on 甲. This knowledge belongs to the frame and must move with it
// into the new plan, where the same order has to give the same sentence.
test("a new plan knows of a kept first frame that it shows whoever was there before", async () => {
  const storyBible = bibleOf({ 甲: "短发", 乙: "长发" });
  const film = await laidFilm(speaks("甲", "乙"), { storyBible, keyframesFirst: true });
  await film.run();
  const [shot] = film.shots();
  shot.prompt = shot.prompt!.replace("画面0", "乙在看雪");
  const told = /开头还是原来的人.*那里是甲/;
  expect(await order(film, shot.id)).toMatch(told);
  const content = JSON.stringify({ ...storyBible, shots: speaks("甲", "乙") });
  Object.assign(film.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  film.canvas.ui.state.route = "canvas";
  const { group } = await plannedAnew(film, film.group);
  expect(await order(film, film.shots(group)[0].id)).toMatch(told);
});

// One recording holds the whole script. While its words match the shots, it is laid as one piece
// and no line gets a time of its own. As soon as it says something else, the lines are placed at
// the cuts, with the text of the segments: 台词0 at 0 and 台词1 at 10.
test("a script that is read anew has each line at its cut; a longer voice is told to plan anew", async () => {
  const { canvas, group, run, toasts, tools, settled } = await laidFilm(speaks("", ""), {
    source: "script",
    audioSource: "narration",
    keyframesFirst: false,
  });
  const src = "kelvo-media://media/first.wav";
  const reading = canvas.addNode("audio", { src, status: "ready", prompt: "台词0，台词1。" })!;
  Object.assign(reading, { parentId: group.id, longfilmScriptAudio: { sourceId: "s" } });
  reading.longfilmNarration = { groupId: group.id };
  const placed = () => tools.stitch.mock.lastCall![0].trackLines;
  await run();
  expect(placed()).toBe(undefined);
  // Neither an imported recording nor one that runs slightly over the 20 seconds of the film is
  // split. The file is named after the key that is being tried, so each round brings another
  // source.
  for (const whole of [{ imported: true }, { durationSec: 20.6 }]) {
    canvas.putMedium(reading, { src: `kelvo-media://media/${Object.keys(whole)}.wav`, ...whole });
    await settled(stitchLongform(canvas, group));
    expect(placed()).toBe(undefined);
  }
  canvas.putMedium(reading, { src: "kelvo-media://media/long.wav", prompt: "台词0，新台词1。" });
  // The sound is 33 seconds long and the film 20, which gives the 13 seconds in the toast below.
  tools.stitch.mockResolvedValue({
    ok: true,
    data: { ...made("film.mp4").data, durationSec: 20, audioSec: 33 },
  } as any);
  await settled(stitchLongform(canvas, group));
  expect(placed()).toEqual([
    { at: 0, text: "台词0" },
    { at: 10, text: "台词1" },
  ]);
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  expect(toasts.at(-1)).toContain("旁白比成片长 13 秒，念白尾巴被截了：点「重新规划」，让画面跟上新的旁白");
});

// The first clip is filmed without a voice, the next two with the one that was cut from it: 0, 1,
// 1. With spans of 10, 12 and 8 the first clip stays and two are made, each with the same voice,
// so the list grows by 1, 1 and the extraction runs once in all.
test("voices that were cut from shots that stay are wired into the new ones, and nobody listens again", async () => {
  const { run, lay, group, films, tools } = await laidFilm(speaks("甲", "甲", "甲"));
  await run();
  const next = await lay(
    speaks("甲", "甲", "甲").map((beat, at) => ({ ...beat, seconds: [10, 12, 8][at] })),
    { replacesGroupId: group.id },
  );
  await run(next);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1, 1, 1]);
  expect(tools.extractVoices).toHaveBeenCalledOnce();
});

// The third segment went on from the second. With that one deleted there is nothing to go on from,
// so its join becomes a hard cut, and undoing the removal must bring back the old join as well as
// the segment.
test("after a deleted segment the next one begins its scene, and a new plan finds each finished clip in its place", async () => {
  const joins = ["hard_cut", "hard_cut", "continue", "hard_cut"] as const;
  const beats = speaks("甲", "甲", "甲", "甲").map((beat, at) => ({ ...beat, transitionType: joins[at] }));
  const { canvas, shots, run, lay, group } = await laidFilm(beats, { mode: "hybrid" });
  await run();
  const told = () => shots().map(({ longform }) => longform.transitionType);
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  expect(told()).toEqual(["hard_cut", "hard_cut", "hard_cut"]);
  canvas.undo();
  expect(told()).toEqual(joins);
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  // After the removal the clips have moved up, 画面2 now standing where 画面1 was. The three rows must
  // find the clips in these new places, not in those of the first plan.
  const next = await lay(speaks("甲", "甲", "甲"), { replacesGroupId: group.id });
  expect(shots(next).map(({ src, longform }) => src && longform.rawPrompt)).toEqual([
    "画面0",
    "画面2",
    "画面3",
  ]);
});

// The third clip was once filmed on from the end of the second, which is then deleted. If the kept
// clip still counted on such a frame, the next picture to arrive could slip into its role; the cat
// must go along as a picture of a subject and as the single one.
test("a photo that is connected to a kept clip is not taken for the frame from which it once went on", async () => {
  const joins = ["hard_cut", "hard_cut", "continue"] as const;
  const beats = speaks("甲", "甲", "甲").map((beat, at) => ({ ...beat, transitionType: joins[at] }));
  const film = await laidFilm(beats, { mode: "hybrid" });
  const { canvas, shots, group } = film;
  await film.run();
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  const [, clip] = shots(await film.lay(speaks("甲", "甲"), { replacesGroupId: group.id }));
  const cat = canvas.addNode("image", { title: "橘猫.jpg", src: "cat.png", status: "ready" })!;
  canvas.connectNodes(cat.id, clip.id);
  await order(film, clip.id);
  const { prompt, refImages } = film.films().at(-1)!;
  expect(refImages).toEqual(["cat.png"]);
  expect(prompt).toContain("@图1 的主体形象参考（橘猫.jpg）");
});

const BREAKFAST = `[Shot 1] 清晨的小镇早点铺，蒸汽升起，母亲在案板前揉面。
[Shot 2] 林小禾背着书包走进来，低头放下一张成绩单。
[Shot 3] 母亲擦了擦手，拿起成绩单看了很久，说：「没关系，先吃早饭。」
[Shot 4] 林小禾坐在窗边，眼泪掉进碗里。
[Shot 5] 母亲给她添了一勺豆浆，说：「你爸当年考了三回，街坊都笑他，他还是去了。」
[Shot 6] 墙上的老照片，父亲站在大学门口。
[Shot 7] 林小禾抬起头，说：「妈，明年我再考一次。」
[Shot 8] 母亲笑着点头，阳光照进铺子。`;

/** With a cut every five seconds. */
const CLOCKED = BREAKFAST.replace(
  /\[Shot (\d)\]/g,
  (mark, shot) => `${mark} At 00:${shot * 5 - 5}.0,`,
).replace(/:(?=\d\.)/g, ":0");

// A change in the text costs just the segment in which it lies. Moving the cut from 5 to 7 seconds
// stays inside the first ten seconds of a film of 40, so the other three segments of ten keep
// their clips. A corrected line likewise leaves three of four.
test.each([
  ["one line is corrected", BREAKFAST, 48, "明年我再考一次", "我想留下来帮你开店", [10, 10, 13]],
  ["a cut is moved by seconds", CLOCKED, 40, "At 00:05.0", "At 00:07.0", [10, 10, 10]],
])(
  "of written shots in which %s, only the segment that has changed is bought again",
  async (_, prompt, target, from, to, kept) => {
    const film = await laidFilm([]);
    const { canvas, run, shots } = film;
    // The fixture lays a film of its own; it is removed so that the written shots can be planned
    // from the same node.
    removeNodes(canvas, [film.group]);
    const group = await plannedFilm(film, { prompt, target }, []);
    await run(group);
    const node = canvas.nodeById(group.longform.sourceId)!;
    node.prompt = prompt.replace(from, to);
    const next = await plannedAnew(film, group);
    const clips = shots(next.group).filter(({ src }) => src);
    expect([clips.map(({ longform }) => longform.span), shots(next.group).length]).toEqual([kept, 4]);
  },
);

// The correction is made on the card, so the source text still has the old words. The next table
// must follow the clip, and the corrected clip must come back at its place, index 1.
test("a line that is corrected on the card of a written segment stands in the next table, and its clip stays", async () => {
  const film = await laidFilm([]);
  const { canvas, run, shots, films } = film;
  removeNodes(canvas, [film.group]);
  let group = await plannedFilm(film, { prompt: BREAKFAST, target: 48 }, []);
  await run(group);
  const [, { id }] = shots(group);
  canvas.nodeById(id)!.prompt = canvas.nodeById(id)!.prompt!.replace("先吃早饭", "先喝口热汤");
  await order(film, id);
  const corrected = canvas.nodeById(id)!.src;
  const kept = [];
  // The first round puts back the line that is there already, so nothing changes and all four
  // clips stay. The second really alters one shot and leaves three. Each round replaces the group
  // of the one before, so the correction has to last through two plans.
  for (const line of ["明年我再考一次", "我想留下来帮你开店"]) {
    const node = canvas.nodeById(group.longform.sourceId)!;
    node.prompt = BREAKFAST.replace("明年我再考一次", line);
    const next = await plannedAnew(film, group);
    ({ group } = next);
    const clips = shots(group).map(({ src }) => src);
    kept.push([
      next.told.includes("没关系，先喝口热汤。」"),
      clips.indexOf(corrected),
      clips.filter(Boolean).length,
    ]);
  }
  // Five films were made in all: four by the run and one by the order on the card. Planning again
  // has filmed nothing.
  expect([kept, films().length]).toEqual([
    [
      [true, 1, 4],
      [true, 1, 3],
    ],
    5,
  ]);
});

// The second plan uses the same photo as the first and shows that the clips do stay in that case.
// Without it, the 0 at the end could have any other cause.
test("a film that is planned anew with another photo keeps no clip that shows the old one", async () => {
  const { canvas, group, run, lay, shots } = await laidFilm(speaks("甲", "甲"));
  const node = canvas.nodeById(group.longform.sourceId)!;
  node.references = photosOf("保温杯.jpg");
  const first = await lay(speaks("甲", "甲"), { replacesGroupId: group.id });
  await run(first);
  const second = await lay(speaks("甲", "甲"), { replacesGroupId: first.id });
  const kept = (film: LongNode) => shots(film).filter(({ src }) => src).length;
  expect(kept(second)).toBe(2);
  node.references = photosOf("雨伞.jpg");
  const third = await lay(speaks("甲", "甲"), { replacesGroupId: second.id });
  expect(kept(third)).toBe(0);
});

// Keeping a clip must also keep what it was made from. The first two segments are ordered again in
// the new group, and their words and pictures have to equal those of the first run, although a
// third shot has joined the film.
test.each([
  ["written shots", "[Shot 1] "],
  ["an idea", ""],
])("a clip of %s that a new plan has kept is made again with what it was made from", async (_, mark) => {
  const names = ["小林", "阿远"];
  const references = photosOf(...names);
  const beats = [...names, "小林"].map((name): IdeaBeat => {
    const prompt = `${mark}@<ref:${encodeURIComponent(name)}> 的${name}在书店里`;
    return { seconds: 10, prompt, characters: [name] };
  });
  const wishes = { storyBible: bibleOf({ 小林: "", 阿远: "" }), keyframesFirst: !mark };
  const film = await laidFilm(beats.slice(0, 2), wishes, { references, prompt: `${mark}书店` });
  const { run, lay, shots, films, group } = film;
  await run();
  const next = await lay(beats, { replacesGroupId: group.id });
  const before = films();
  for (const { id } of shots(next).slice(0, 2)) await order(film, id);
  const again = films().slice(before.length);
  const madeFrom = (given: any[]) => given.map(({ prompt, refImages }) => [prompt, refImages]);
  expect(madeFrom(again)).toEqual(madeFrom(before));
});

// Whether clips stay depends on the quality in which they were first made, not on the plan just
// before. From 480p over 1088p to 768p none stays, for 768p still beats 480p; back at 480p both
// return, even though the plan in between did not use them.
test.each([
  ["a better quality makes the same clips again", "480p", ["1088p"], 0],
  ["a better quality does so when another was chosen first", "480p", ["1088p", "768p"], 0],
  ["a lower quality keeps them, also when the first is chosen again", "768p", ["480p", "768p"], 2],
  [
    "the first quality keeps them, also when a better one was chosen meanwhile",
    "480p",
    ["1088p", "768p", "480p"],
    2,
  ],
  [
    "another model's name for the same quality keeps them",
    { modelId: "video-value", videoTier: "1080p" },
    [{ modelId: "video-film", videoTier: "1088p" }],
    2,
  ],
  [
    "a model with a better usual quality keeps them",
    "480p",
    [{ modelId: "video-short", videoTier: "768p" }],
    2,
  ],
])("to plan a film anew in %s", async (_, first, chosen, kept) => {
  const settingsOf = (given: Partial<CanvasNode> | string) =>
    typeof given === "string" ? { videoTier: given } : given;
  const storyBible = bibleOf({ 甲: "短发", 乙: "高个" });
  const film = await laidFilm(
    speaks("甲", "乙"),
    { storyBible, keyframesFirst: true },
    { modelId: "video-film", ...settingsOf(first) },
  );
  const { canvas, run, shots, films, sent } = film;
  await run();
  const [before, paid] = [films(), sent.length];
  canvas.ui.state.route = "canvas";
  const content = JSON.stringify({
    characters: [{ name: "丙", appearance: "光头" }],
    shots: speaks("丙", "丙"),
  });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  // Every choice is planned from the group that the previous one has left, and `told` ends up with
  // the text of the last dialog.
  let [{ group }, told] = [film, ""];
  for (const settings of chosen) {
    Object.assign(canvas.nodeById(group.longform.sourceId)!, settingsOf(settings));
    ({ group, told } = await plannedAnew(film, group));
  }
  expect([told.includes("沿用已出的成片"), shots(group).filter(({ src }) => src).length]).toEqual([
    kept > 0,
    kept,
  ]);
  await run(group);
  const madeFrom = (given: any[]) =>
    given.map(({ prompt, refImages, refAudios }) => [prompt, refImages, refAudios]);
  // In a better quality the two clips are filmed again with the same words, pictures and voices as
  // before, although the director now answers with 丙. Nothing else may be sent, so the frames and
  // voices are not bought twice. Where the clips are kept, nothing is sent at all.
  expect(madeFrom(sent.slice(paid))).toEqual(madeFrom(kept > 0 ? [] : before));
});

test("a song that is connected before a new plan lies under the film, until its user takes it out", async () => {
  const film = await laidFilm(speaks("甲", "乙"), { storyBible: bibleOf({ 甲: "", 乙: "" }) });
  const { canvas, run } = film;
  await run();
  canvas.ui.state.route = "canvas";
  const content = JSON.stringify({ materials: { 音1: "music" }, shots: speaks("甲", "乙") });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const song = canvas.addNode("audio", { title: "片尾的歌", src: "song.mp3", status: "ready" })!;
  canvas.state.edges.push({ id: "song", from: song.id, to: film.group.longform.sourceId! });
  const { group } = await plannedAnew(film, film.group);
  // Read out before the next line overwrites it. The song stays wired to the source node, so the
  // last plan has to follow what the film itself says by then and not lay the connected song once
  // more.
  const { bgmTitle } = group.longform;
  Object.assign(group.longform, { bgmUrl: "", bgmTitle: "" });
  const next = await plannedAnew(film, group);
  expect([bgmTitle, next.group.longform.bgmTitle]).toEqual(["片尾的歌", ""]);
});

// 小雅 is in the first and third shot, 老周 in the second. Whose photo is exchanged decides which
// segments are named.
test.each([
  ["the lead's", "小雅", "第 1、3 段"],
  ["another's", "老周", "第 2 段"],
])(
  "first frames that still show %s old photo are told of before a better quality is paid",
  async (_, who, told) => {
    const names = ["小雅", "老周"];
    const { canvas, group, run, lay } = await laidFilm(
      speaks("小雅"),
      {},
      { modelId: "video-film", videoTier: "480p" },
    );
    const node = canvas.nodeById(group.longform.sourceId)!;
    const cards = names.map(
      (title) => canvas.addNode("image", { title, src: `${title}.png`, status: "ready" })!,
    );
    for (const { id } of cards) canvas.state.edges.push({ id, from: id, to: node.id });
    const film = { storyBible: bibleOf({ 小雅: "", 老周: "" }), keyframesFirst: true };
    const first = await lay(speaks("小雅", "老周", "小雅"), { ...film, replacesGroupId: group.id });
    await run(first);
    // The opening frames were drawn from the old photo and are taken over. The better quality
    // means new clips, which would be filmed from those frames, so the user has to hear of it
    // before paying.
    edit(canvas, () => canvas.putMedium(cards[names.indexOf(who)], { src: "new.png" }));
    node.videoTier = "1088p";
    const next = await lay(speaks("小雅", "老周", "小雅"), { ...film, replacesGroupId: first.id });
    expect(outdatedShots(canvas, next)).toBe(told);
  },
);

// In the first case both people get new names for the same photos. In the second the names stay,
// but the director assigns each to the other's photo. Either way a face belongs to whoever had it
// in the first film.
test.each([
  ["calls otherwise", ["外公", "朵朵"], ["外公", "朵朵"]],
  ["takes for each other on their photos", ["爷爷", "孙女"], ["孙女", "爷爷"]],
])(
  "people whom the next director %s keep their faces and voices, also in a clip that is made again",
  async (_, [one, other], shown) => {
    const photos = ["IMG_1.jpg", "IMG_2.jpg"];
    // The order of the names decides whose photo is whose: the first name goes to IMG_1.jpg, the
    // second to IMG_2.jpg.
    const told = (...names: string[]) => ({
      storyBible: {
        ...bibleOf(Object.fromEntries(names.map((name) => [name, ""]))),
        materials: Object.fromEntries(names.map((name, at) => [photos[at], name])),
      },
      keyframesFirst: true,
    });
    const shotsOf = (one: string, other: string, ...seconds: number[]): IdeaBeat[] =>
      [one, other, one].map((name, at) => ({
        seconds: seconds[at],
        prompt: `${name}走来`,
        line: `${name}：${one}和${other}到了。`,
        characters: [name],
      }));
    const references = photosOf(...photos);
    const film = await laidFilm(shotsOf("爷爷", "孙女", 10, 10, 10), told("爷爷", "孙女"), { references });
    await film.run();
    const voices = () =>
      film.canvas.state.nodes.filter(({ longfilmVoiceAnchor }) => longfilmVoiceAnchor).length;
    const [before, paid] = [voices(), film.films().length];
    const next = await film.lay(shotsOf(one, other, 10, 12, 8), {
      ...told(...shown),
      replacesGroupId: film.group.id,
    });
    await film.run(next);
    await order(film, film.shots(next)[0].id);
    expect(voices()).toBe(before);
    const made = film.films().slice(paid);
    // Spans of 10, 12 and 8 leave the first clip and film the other two; then the kept one is
    // ordered again. The people are thus the second, the first and the first, which gives the
    // photos 1, 0, 0, with one voice each.
    expect(made.map(({ refImages, refAudios }) => [refImages.at(-1), refAudios.length])).toEqual(
      [1, 0, 0].map((at) => [references[at].src, 1]),
    );
    // The action uses the name by which the film first knew her, while the spoken line keeps the
    // words of the new plan, names included.
    expect(made[0].prompt).toMatch(new RegExp(`孙女走来 孙女按.*「${one}和${other}到了。」`));
  },
);

// The director shortens a name that the shots still use in full. In the second case the person is
// on a photo together with 宝宝, so the face has to be found through a picture of two people.
test.each([
  ["陈师傅", "师傅", []],
  ["年轻妈妈", "妈妈", ["合照.jpg"]],
])(
  "%s, whom the next director lists as %s, has the same face and voice in a longer film",
  async (name, short, photos) => {
    const told = (who: string) => ({
      storyBible: {
        ...bibleOf({ [who]: "", 宝宝: "" }),
        materials: Object.fromEntries(photos.map((id) => [id, `${who}、宝宝`])),
      },
      keyframesFirst: true,
    });
    const film = await laidFilm(speaks(name, "宝宝"), told(name), { references: photosOf(...photos) });
    await film.run();
    const [paid, [first]] = [film.sent.length, film.films()];
    const next = { ...told(short), replacesGroupId: film.group.id };
    // Another person whose name also contains the short one. The short name must still lead to the
    // person of the first film and not to this newcomer.
    next.storyBible.characters.push({ name: `新${short}`, appearance: "", voiceDesc: "", sampleLine: "" });
    await film.run(await film.lay(speaks(name, "宝宝", short), next));
    // The first two segments stay, so the longer film costs two requests: the opening frame of the
    // third and its clip. `others` must be empty, or something was bought again.
    const [frame, clip, ...others] = film.sent.slice(paid);
    expect([frame.prompt, others]).toEqual([expect.stringContaining("画面2"), []]);
    // The pictures are compared from the second on; these and the voice must be the same as in the
    // first clip of the first film.
    expect([clip.refImages.slice(1), clip.refAudios]).toEqual([first.refImages.slice(1), first.refAudios]);
    // Takes the whole phrase that says whom the reference picture shows, in either of its two
    // wordings, so that the new clip has to name the person just as the first one did.
    const shown = ({ prompt }: any) => /主体形象参考（(.*?)）|参考图（(.*?)）/.exec(prompt)?.[0];
    expect(shown(clip)).toBe(shown(first));
    expect(clip.prompt).toContain("人物按 <Audio 1>");
  },
);
