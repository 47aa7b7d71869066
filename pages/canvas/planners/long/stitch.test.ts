// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { edit } from "../laying";
import { longformGroupBarMarkup } from "./bar";
import { retimeShot } from "./count";
import { type LongNode, longfilmNarrationNode } from "./group";
import { laidFilm, made, order, speaks } from "./long.fixture";
import { stitchLongform } from "./stitch";

test("whoever has put a clip into a film's frame hears that it is not joined; a source and a joined film are none", async () => {
  const { canvas, group, shots, run, settled, toasts } = await laidFilm(speaks("甲", "乙"));
  await run();
  const put = (title: string, more = {}) =>
    canvas.addNode("video", {
      title,
      src: `kelvo-media://media/${title}`,
      status: "ready",
      parentId: group.id,
      ...more,
    })!;
  async function told() {
    await settled(stitchLongform(canvas, group));
    return toasts.findLast((toast) => toast.startsWith("已缝合"));
  }
  const { id } = put("原片", { imported: true });
  canvas.state.edges.push({ id, from: id, to: group.id, lineage: true });
  put("拼接成片", { joinedFrom: shots().map((shot) => shot.id) });
  put("还没出片", { src: "", status: "empty" });
  canvas.nodeById(group.longform.masterId)!.parentId = group.id;
  expect(await told()).toMatch(/分段无可用音轨，只出画面$/);
  put("第 1 段 · 0:00.0→0:10.0 副本");
  put("海边空镜");
  expect(await told()).toMatch(/ · 「第 1 段 · 0:00.0→0:10.0 副本」「海边空镜」不是分段，没有拼进去$/);
});

test("the bar tells that a joined film is old from when a clip, its length, the narration or the music changes until it is joined anew", async () => {
  const film = await laidFilm(speaks("", "", ""), { audioSource: "narration" });
  const { canvas, group, shots, run, settled, tools } = film;
  const isOld = () =>
    longformGroupBarMarkup(canvas, canvas.nodeById(group.id) as LongNode).includes("成片是旧内容");
  const master = () => canvas.nodeById(group.longform.masterId)!;
  let count = 0;
  tools.stitch.mockImplementation(async () => made(`film${++count}.mp4`));
  const stitch = () => settled(stitchLongform(canvas, canvas.nodeById(group.id) as LongNode));
  const changed = (change: () => void) => {
    edit(canvas, change);
    return isOld();
  };
  expect(isOld()).toBe(false);
  await run();
  expect(isOld()).toBe(false);
  // This takes back no first film.
  canvas.undo();
  expect(isOld()).toBe(false);

  await order(film, shots()[1].id);
  expect(isOld()).toBe(true);
  canvas.undo();
  expect(isOld()).toBe(false);
  canvas.redo();
  await stitch();
  expect(isOld()).toBe(false);
  canvas.undo();
  expect(isOld()).toBe(true);
  canvas.redo();
  expect(isOld()).toBe(false);

  const [, { id }] = shots();
  expect(changed(() => (canvas.nodeById(id)!.parentId = null))).toBe(true);
  expect(changed(() => (canvas.nodeById(id)!.parentId = group.id))).toBe(false);
  expect(changed(() => retimeShot(canvas, shots()[1], 6))).toBe(true);
  await stitch();
  expect(isOld()).toBe(false);
  await order(film, longfilmNarrationNode(canvas, group)!.id);
  expect(isOld()).toBe(true);

  const { longform } = canvas.nodeById(group.id)!;
  await stitch();
  expect(changed(() => (longform!.bgmUrl = "kelvo-media://media/song.mp3"))).toBe(true);
  await stitch();
  expect(changed(() => (longform!.bgmVolume = 0.4))).toBe(true);
  // An earlier version has noted the parts without the music.
  const { longformMaster } = master();
  longformMaster!.parts = JSON.stringify(JSON.parse(longformMaster!.parts!).slice(0, 2));
  expect(isOld()).toBe(false);
  expect(changed(() => retimeShot(canvas, shots()[1], 7))).toBe(true);

  // Of a film of the user's own, as of one that an earlier version has joined, nothing is noted.
  canvas.putMedium(master(), { src: "kelvo-media://media/own.mp4", imported: true });
  expect(isOld()).toBe(false);
});

const OTHER = "another text";
test.each([
  ["its film's lines", 0.29, "nothing"],
  ["its film's lines", 0.3, "1 s"],
  ["its film's lines", 2.6, "3 s"],
  [OTHER, 1, "nothing"],
  [OTHER, 1.6, "2 s"],
])("whose narration reads %s and is cut off by %s s hears of %s", async (reads, excess, told) => {
  const film = await laidFilm(speaks("", ""), { audioSource: "narration" });
  const { canvas, group, run, settled, toasts, tools } = film;
  await run();
  if (reads === OTHER) {
    const card = longfilmNarrationNode(canvas, group)!;
    card.prompt = "这条街上的面包房开了四十年。";
    await order(film, card.id);
  }
  const data = { ...made("film.mp4").data, durationSec: 20, audioSec: 20 + excess };
  tools.stitch.mockResolvedValue({ ok: true, data } as any);
  await settled(stitchLongform(canvas, group));
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  const [, seconds] = /^旁白比成片长 (\d+) 秒，念白尾巴被截了/.exec(toasts.at(-1)!) ?? [];
  expect(seconds ? `${seconds} s` : "nothing").toBe(told);
});
