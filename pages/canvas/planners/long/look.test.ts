// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { installNodeTools } from "../../operations/nodes";
import { type LongNode, longfilmAnchorNode, longformShots } from "./group";
import { bibleOf, copyGroup, laidFilm, order, speaks } from "./long.fixture";
import { oldBeginning, outdatedShots } from "./look";
import { replanLongfilm } from "./replan";
import { oldClips } from "./run/storyboard";

// The digits read as one string, a place per clip: "1224" means clips 1 and 2 begin from frames 1
// and 2, clip 3 from frame 2 and clip 4 from frame 4, all still drawn with the old lead. A dash
// means that nothing old is told of that clip.
test("a clip that would begin with the old lead is asked about before it is paid, and no other", async () => {
  // Only the third beat (index 2) continues. It begins where clip 2 ends, so its digit is 2 and
  // not 3.
  const beats = speaks("甲", "甲", "甲", "甲").map((beat, at) => ({
    ...beat,
    transitionType: at === 2 ? ("continue" as const) : ("hard_cut" as const),
  }));
  const wishes = {
    storyBible: bibleOf({ 甲: "短发" }, "旧书店"),
    keyframesFirst: true,
    mode: "hybrid",
  } as const;
  const film = await laidFilm(beats, wishes);
  const { canvas, run, shots, frames, films, fails, group } = film;
  const leadOf = (id: string) => canvas.groupChildren(id).find(({ longfilmAnchor }) => longfilmAnchor)!;
  /** Where each clip begins with the old lead, by the number on that card. */
  const old = (id = group.id) =>
    canvas
      .groupChildren(id)
      .filter(({ type }) => type === "video")
      .map((shot) => /从「第 (.)/.exec(oldBeginning(canvas, shot))?.[1] ?? "-")
      .join("");
  await run();
  const copy = `copy-${group.id}`;
  copyGroup(canvas, group);
  expect(old()).toBe("----");
  // A new picture on one film's lead must leave the copy at "----", since each group is measured
  // against its own lead.
  canvas.putMedium(leadOf(group.id), { src: "kelvo-media://media/new.png", imported: true });
  expect([old(), old(copy)]).toEqual(["1224", "----"]);
  canvas.putMedium(leadOf(copy), { src: "kelvo-media://media/other.png", imported: true });
  expect(old(copy)).toBe("1224");

  // Its user wants another beginning.
  const { references } = shots()[2];
  const { edges } = canvas.state;
  // Taking out the tail reference alone changes nothing. Only when the edge from the third frame
  // goes as well does clip 3 turn to a dash, and its neighbours keep their digits.
  shots()[2].references = references.filter(({ id }) => !id.includes("-tail-"));
  expect(old()).toBe("1224");
  canvas.state.edges = edges.filter(({ from }) => from !== frames()[2].id);
  expect(old()).toBe("12-4");
  // Both filters built new arrays, so putting the held ones back restores the film for the steps
  // below.
  shots()[2].references = references;
  canvas.state.edges = edges;

  // Dialogs left from earlier steps would be found first by the querySelector below.
  for (const shown of document.querySelectorAll("dialog")) shown.remove();
  // Not awaited, because the question has to be still open when it is read. The count of 4 films
  // is that of the first run, so nothing more was ordered before an answer.
  void canvas.submitGeneration(shots()[2]);
  await vi.advanceTimersByTimeAsync(1000);
  expect([document.querySelector("dialog")?.textContent, films().length]).toEqual([
    expect.stringMatching(/开头还是旧定妆：.*「第 2 段.*仍这样生成/),
    4,
  ]);
  expect(await order(film, shots()[3].id)).toContain("从「第 4 段起点帧」开始");
  expect(films().length).toBe(5);

  // A frame that fails keeps its picture, and the clip before has its end while it is made again.
  fails.image = () => ({ message: "画面违规" });
  await order(film, frames()[3].id);
  shots()[1].status = "queued";
  expect([frames()[3].status, old()]).toEqual(["error", "1224"]);
  shots()[1].status = "ready";
  // A first frame that is being made again no longer counts as old for clip 1, so "1224" becomes
  // "-224".
  frames()[0].status = "queued";
  expect(old()).toBe("-224");
  fails.image = () => undefined;
  // Frame 4 is still in error from the failed order above, so ordering its clip makes the frame
  // first. Once that succeeds, clip 4 turns to a dash too.
  expect(await order(film, shots()[3].id)).toMatch(
    /^它要用到的「第 4 段起点帧」还没有生成，会先生成这些。要是起点帧没画成，开头仍是旧定妆。/,
  );
  expect(old()).toBe("-22-");
  canvas.putMedium(frames()[0], { src: "kelvo-media://media/own.png", imported: true });
  expect(old()).toBe("-22-");
  // An empty string here means that clip 4 was ordered without a question.
  expect(await order(film, shots()[3].id)).toBe("");
});

test("a paid clip whose line has changed since is old, and one of which only the lead is new is told of once", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发", 乙: "长发" }), keyframesFirst: true };
  const { canvas, group, run, shots, settled } = await laidFilm(speaks("甲", "乙", "甲"), wishes);
  const told = () => [outdatedShots(canvas, group), oldClips(canvas, shots())];
  await run();
  expect(told()).toEqual(["", ""]);
  // The lines are numbered from zero, so 台词1 belongs to the second clip.
  shots()[1].prompt = shots()[1].prompt!.replace("台词1", "雨停了再走");
  expect(told()).toEqual(["", "第 2 段"]);
  const lead = longfilmAnchorNode(canvas, group)!;
  lead.prompt = "甲，红色风衣";
  await settled(canvas.submitGeneration(lead) as Promise<void>);
  // 甲 speaks in clips 1 and 3, so the new lead dates only those. They stay out of the second list,
  // which holds just the clip with the changed line.
  expect(told()).toEqual(["第 1、3 段", "第 2 段"]);
});

test("clips that an agent orders while another project is shown are of the lead as it is then", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发" }), keyframesFirst: true };
  const { canvas, frames, group, run, shots, settled } = await laidFilm(speaks("甲", "甲"), wishes);
  installNodeTools(canvas);
  await run();
  const lead = longfilmAnchorNode(canvas, group)!;
  lead.prompt = "甲，红色围巾";
  // The lead goes first so that the frames are drawn from its new picture, which leaves only the
  // clips outdated.
  for (const card of [lead, ...frames()]) await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(outdatedShots(canvas, group)).toBe("第 1、2 段");
  const [{ id }] = shots();
  const show = async (project: string) => {
    canvas.setProject(project);
    await settled(canvas.whenProjectLoaded());
  };
  await show("乙");
  // The three patches follow one order from start to finished clip, applied to 甲 while 乙 is on
  // show.
  for (const news of [
    { status: "generating", awaitingTask: true },
    { status: "queued", remoteTaskId: "t2", awaitingTask: false },
    { status: "ready", src: "kelvo-media://media/scarf.mp4" },
  ])
    await settled(canvas.workIn("甲", () => canvas.applyTool("canvas_patch_node", { id, ...news })));
  await show("甲");
  // The group is looked up again by id, as the project has been loaded anew since `group` was
  // taken.
  const old = () => outdatedShots(canvas, canvas.nodeById(group.id) as LongNode);
  expect(old()).toBe("第 2 段");
  // One undo is enough to make clip 1 outdated again, so the mark goes back together with the
  // clip.
  canvas.undo();
  expect(old()).toBe("第 1、2 段");
});

test("no paid clip is old when a film whose shots go on from each other is gone on with after a failure", async () => {
  const wishes = { mode: "chain" as const, storyBible: bibleOf({ 甲: "短发" }, "渔港") };
  const { canvas, fails, run, shots } = await laidFilm(speaks("甲", "甲", "甲"), wishes);
  // 画面2 is in the third shot's prompt, so the first run pays for two clips and the second run has
  // only the last to finish.
  fails.video = ({ prompt }) => prompt.includes("画面2") && new Error("太忙");
  await run();
  fails.video = () => undefined;
  await run();
  const told = () => oldClips(canvas, shots());
  expect([shots().map(({ status }) => status), told()]).toEqual([Array(3).fill("ready"), ""]);
  // So an earlier version has left them.
  for (const shot of shots()) shot.videoRefOrder = shot.videoRefOrder?.toReversed();
  // The order of the references alone doesn't make a clip old.
  expect(told()).toBe("");
});

test("a new plan knows which of its clips were changed since they were paid", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const film = await laidFilm(speaks("甲", "甲", "甲"), { storyBible, keyframesFirst: true });
  const { canvas, group, run, films, settled } = film;
  await run();
  const change = (of: LongNode, at: number) => {
    const shot = longformShots(canvas, of)[at];
    shot.prompt = shot.prompt!.replace(`画面${at}`, "窗外下雨").replace(`台词${at}`, "好大的雨");
  };
  change(group, 1);
  // The stubbed planner answers with the same beats, so any difference found later comes from the
  // edit to clip 2.
  const content = JSON.stringify({ ...storyBible, shots: speaks("甲", "甲", "甲") });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  canvas.ui.state.route = "canvas";
  for (const shown of document.querySelectorAll("dialog")) shown.remove();
  await settled(replanLongfilm(canvas, group));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  const next = canvas.state.nodes.findLast((node) => node.longform?.plan) as LongNode;
  const old = () => oldClips(canvas, longformShots(canvas, next));
  expect([next.id === group.id, old()]).toEqual([false, "第 2 段"]);
  change(next, 2);
  expect(old()).toBe("第 2、3 段");
  await order(film, longformShots(canvas, next)[1].id);
  // The edit made before the new plan reaches the order's prompt, and paying for clip 2 again
  // clears it while clip 3 stays old.
  expect([/窗外下雨.*好大的雨/.test(films().at(-1).prompt), old()]).toEqual([true, "第 3 段"]);
});
