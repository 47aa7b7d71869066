// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { edit } from "../../laying";
import { openBatchFrameDialog } from "../batch-frames";
import type { LongNode } from "../group";
import { bibleOf, laidFilm, order, photosOf } from "../long.fixture";
import { adoptUsersPrompt } from "./changed-card";
import { followPhotos } from "./first-frame";

const NAMES = ["林夏", "老周"];

/** 林夏看报, of which a model reads how it begins by now; nothing when it does not answer. */
async function filmOf(...photos: string[]) {
  const film = await laidFilm(
    [{ seconds: 10, prompt: "林夏看报", characters: ["林夏"] }],
    { keyframesFirst: true, storyBible: bibleOf({ 林夏: "短发", 老周: "白发" }) },
    { references: photosOf(...photos) },
  );
  const { canvas, frames, sent, shots } = film;
  return {
    ...film,
    // Gives what is told when the video is ordered: an empty text where the first frame still fits
    // its segment, else a note that the picture is old.
    clip: () => order(film, shots()[0].id),
    /** Answers what the first frame is drawn from now. */
    async draw() {
      await order(film, frames()[0].id);
      // Among all that was sent, the requests with a size are those for pictures; the last one is
      // the frame that was just ordered.
      return sent.findLast(({ size }) => size)!;
    },
    change(from: string, to: string, first?: string) {
      edit(canvas, () => void (shots()[0].prompt = shots()[0].prompt!.replace(from, to)));
      // Names count as seen only directly before "看": "老周看报" gives 老周, "林夏弹琴" gives nobody.
      const seen = NAMES.filter((name) => shots()[0].prompt!.includes(`${name}看`));
      // The two kinds of nothing differ: without `first` the model gives no answer, while an empty
      // one answers that the segment begins as before.
      const content = first === undefined ? "" : JSON.stringify({ segments: [{ segment: 1, seen, first }] });
      Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    },
  };
}

test("a picture is old when its segment has changed while it was drawn, also where that was read meanwhile", async () => {
  const { canvas, change, clip, draw, group, run, shots } = await filmOf();
  await run();
  const { mirabo } = canvas.bridge!;
  const { image } = mirabo;
  // The segment changes inside the request, after its words were sent and before the picture is
  // back. So the picture shows 看报 while the card already tells of 弹琴.
  mirabo.image = (request) => {
    change("看报", "弹琴");
    adoptUsersPrompt(canvas, canvas.nodeById(group.id) as LongNode, shots()[0]);
    return image(request);
  };
  expect((await draw()).prompt).toContain("林夏看报");
  // Put back, or the next drawing would change the segment once more.
  mirabo.image = image;
  expect(await clip()).toContain("开头还是原来的画面");
  expect((await draw()).prompt).toContain("林夏弹琴");
  expect(await clip()).toBe("");
});

test.each([
  ["ends otherwise", "看报", "看报，站起来", "", "逆光里，林夏看报"],
  ["ends otherwise, and nobody answers", "看报", "看报，站起来", undefined, "逆光里，林夏看报"],
  ["begins otherwise", "看报", "看海", "逆光里，林夏看海", "逆光里，林夏看海"],
  ["begins otherwise, and nobody answers", "看报", "看海", undefined, "逆光里，林夏看海"],
  ["has somebody else, and nobody answers", "林夏看报", "老周看报", undefined, "老周看报"],
])(
  "words that were typed on a first frame are drawn where its segment %s",
  async (_, from, to, first, drawn) => {
    const { canvas, change, clip, draw, frames, run } = await filmOf();
    await run();
    const [frame] = frames();
    // The user's words stand before those of the film, so it can be seen whether they are kept
    // when the film's part changes from 看报 to 看海.
    edit(canvas, () => void (frame.prompt = frame.prompt!.replace("林夏看报", "逆光里，林夏看报")));
    change(from, to, first);
    // The picture stays good just where the first clause does: "看报，站起来" still begins with 看报,
    // while 看海 and 老周看报 do not.
    expect((await clip()) === "").toBe(to.startsWith("看报"));
    // The blank lines on both sides make this the whole paragraph. In the last row the typed words
    // are dropped, because they tell of 林夏, who is no longer in the segment.
    expect((await draw()).prompt).toContain(`\n\n${drawn}\n\n`);
    expect(await clip()).toBe("");
  },
);

test.each([
  ["how she looks", "短发", "盘发", /林夏：盘发。.*逆光里，林夏看着「平安」/s],
  ["a sign", "平安", "福到", /逆光里，林夏看着「福到」/],
])(
  "a first frame with words of its user has %s as the segment tells it by now, and is not old",
  async (_, from, to, drawn) => {
    const { canvas, change, clip, draw, frames, run } = await filmOf();
    change("看报", "看着「平安」", "林夏看着「平安」");
    await run();
    const [frame] = frames();
    edit(canvas, () => void (frame.prompt = frame.prompt!.replace("林夏看", "逆光里，林夏看")));
    // Drawn with the user's words before the change, so that the picture's own record has to
    // follow the new looks or sign as well.
    await draw();
    change(from, to);
    // Looks and signs are replaced both in what the card tells and in what the picture was drawn
    // from, so the two still agree and no note appears.
    expect(await clip()).toBe("");
    expect((await draw()).prompt).toMatch(drawn);
  },
);

test("a first frame that was planned in words of its own is drawn so after a comma was corrected", async () => {
  const beat = { seconds: 10, prompt: "林夏看报，翻过一页", firstFramePrompt: "林夏坐下" };
  const { canvas, frames, run, sent, shots } = await laidFilm([beat], { keyframesFirst: true });
  expect(frames()[0].prompt).toContain(beat.firstFramePrompt);
  // Only a mark between the clauses changes, which cannot be seen in a picture. If it counted as a
  // new beginning, the planned 林夏坐下 would give way to 林夏看报.
  edit(canvas, () => void (shots()[0].prompt = shots()[0].prompt!.replace("看报，", "看报、")));
  await run();
  expect(sent.some(({ prompt, size }) => size && prompt.includes(beat.firstFramePrompt))).toBe(true);
});

test("an English segment whose second sentence was changed begins as before, though nobody has read it", async () => {
  const prompt = "Lin reads a paper. She turns a page.";
  const film = await laidFilm([{ seconds: 10, prompt, characters: ["Lin"] }], { keyframesFirst: true });
  await film.run();
  const [shot] = film.shots();
  // The first clause ends at the full stop, so "Lin reads a paper" is compared with itself and the
  // second sentence does not matter.
  edit(film.canvas, () => void (shot.prompt = shot.prompt!.replace("turns a page", "stands up")));
  expect(await order(film, shot.id)).toBe("");
});

test("a first frame that was drawn with all others shows its segment again once a change is taken back", async () => {
  const { canvas, change, clip, frames, group, run, settled } = await filmOf();
  await run();
  const { src } = frames()[0];
  openBatchFrameDialog(canvas, group);
  // The last one in the document, since dialogs opened earlier may still be there.
  [...document.querySelectorAll<HTMLElement>("dialog .primary")].at(-1)!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  // Makes sure that the batch has really drawn anew; otherwise the rest would only tell of the
  // picture from the run.
  expect(frames()[0].src).not.toBe(src);
  change("看报", "弹琴");
  expect(await clip()).toContain("开头还是原来的画面");
  change("弹琴", "看报");
  // What the picture was drawn from is kept through the change, so the old words match it again
  // without another drawing.
  expect(await clip()).toBe("");
});

test("who takes somebody's place in a segment is drawn with their own photo, also where a first frame had told of them before", async () => {
  const { canvas, change, draw, frames, run } = await filmOf(...NAMES);
  await run();
  const [frame] = frames();
  // The card tells of 老周 while the segment still shows 林夏, so the later change brings nobody new
  // to the card's words, and the photo has to follow the segment's people.
  edit(canvas, () => void (frame.prompt = "老周坐着，特写"));
  change("林夏看报", "老周看报", "");
  const { prompt, refImages } = await draw();
  // The typed words go out unchanged, with one photo: that of 林夏 must be gone, not merely joined
  // by the other.
  expect([prompt, refImages.length, refImages[0]]).toEqual([
    "老周坐着，特写",
    1,
    expect.stringMatching(/老周$/),
  ]);
});

test("who has another photo in a segment has it in the first frame, which is told whose it is, until that is taken off", async () => {
  const { canvas, change, draw, frames, shots } = await filmOf(...NAMES);
  change("林夏看报", "老周看报", "老周看报");
  const drawnFrom = async () => {
    const { prompt, refImages } = await draw();
    return [/@图\d 是老周。/.test(prompt), refImages.map((src: string) => src.split("/").at(-1))];
  };
  expect(await drawnFrom()).toEqual([true, ["老周"]]);
  const [shot] = shots();
  const [{ id }] = shot.references;
  const coat = canvas.addNode("image", { title: "IMG_7.jpg", src: "coat.png", status: "ready" })!;
  shot.references = [];
  canvas.state.edges.push({ id: "coat", from: coat.id, to: shot.id });
  // Says that the coat stands in the place of the photo that left, so the marker in the frame's
  // words is renamed and "是老周" stays true of the new picture.
  followPhotos(canvas, shot, new Map([[id, coat.id]]));
  expect(await drawnFrom()).toEqual([true, ["coat.png"]]);
  canvas.state.edges = canvas.state.edges.filter((edge) => edge.id !== "coat");
  // No heir this time: the marker goes from the words together with the sentence on whose picture
  // it is, and no photo is sent.
  followPhotos(canvas, shot, new Map([[coat.id, undefined]]));
  expect(await drawnFrom()).toEqual([false, []]);
  expect(frames()[0].prompt).not.toContain(promptMarker(coat.id));
});

/**
 * A mark without what the card tells and what its picture was drawn from; each row adds what such
 * a project may have kept.
 */
const OLDER = { groupId: "", index: 0, isTailBridge: false };
test.each([
  ["was not changed", {}, ""],
  ["shows somebody else", { shows: ["老周", "旁白"] }, "那里是老周，没有林夏"],
  ["began otherwise", { begins: "深夜，林夏看报" }, "那里还是改之前的样子"],
  ["began otherwise until that was taken back", { begins: "林夏看报" }, ""],
  ["was drawn in other words", { drawn: "林夏坐在窗边" }, ""],
  [
    "brings somebody in later",
    { told: { characters: [], people: ["林夏"], looks: "", text: "林夏看报" } },
    "",
  ],
])("an older project knows of a first frame that it %s", async (_, mark, told) => {
  const { canvas, clip, frames, run } = await filmOf();
  await run();
  const [frame] = frames();
  Object.assign(frame, { longfilmFrame: { ...OLDER, ...mark, groupId: frame.parentId } });
  // Without this record, the words on the card cannot be compared with what the film has written
  // there.
  delete frame.longfilmWritten;
  // Opened twice, as what the first opening fills in must not be taken for something else by the
  // second.
  for (const _ of "ab") canvas.hooks.opening.run(canvas.state.nodes);
  // An empty expectation stays an empty text and is compared exactly; the others need only be part
  // of the note.
  expect(await clip()).toEqual(told && expect.stringContaining(told));
});

test("an older project knows whoever came to a segment that goes on from another, and misses them at no end", async () => {
  const beats = ["林夏看报", "林夏浇花，老周进来"].map((prompt, at) => ({
    seconds: 10,
    prompt,
    characters: NAMES.filter((name) => prompt.includes(name)),
    transitionType: at ? ("continue" as const) : ("hard_cut" as const),
  }));
  const storyBible = bibleOf({ 林夏: "短发", 老周: "白发" });
  const film = await laidFilm(beats, { mode: "hybrid", keyframesFirst: true, storyBible });
  await film.run();
  const [, frame] = film.frames();
  // The frame shows the end of the first segment, with 林夏 alone, while 老周 comes in during the
  // second. That he is missing there must not make the picture old.
  const mark = { ...OLDER, groupId: frame.parentId, index: 1, isTailBridge: true, shows: ["林夏"] };
  Object.assign(frame, { longfilmFrame: mark });
  film.canvas.hooks.opening.run(film.canvas.state.nodes);
  expect(await order(film, film.shots()[1].id)).toBe("");
});
