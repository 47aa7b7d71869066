// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { shortHash } from "../../../../../common/planning/replicate/hashes";
import type { Fields } from "../../../../../common/values";
import { installOperations } from "../../../core/operations";
import { installNodeTools } from "../../../operations/nodes";
import { edit, removeNodes } from "../../laying";
import type { LongNode } from "../group";
import { bibleOf, laidFilm, layDrama, speaks } from "../long.fixture";
import { stitchLongform } from "../stitch";
import { runLongformGroup } from "./confirm";

// runChain takes a shot out of `due` before it sends it, so a refusal does not bring it back
// within the same run. When 画面0 is refused, seedVoices turns to the next speaking shot for the
// voice.
test("a first speaking shot that is refused is not ordered again by itself", async () => {
  const { run, fails, films } = await laidFilm(speaks("甲", "甲", "甲"));
  // The matcher answers false for the other prompts, so the refusal hits the first shot alone.
  fails.video = ({ prompt }) => prompt.includes("画面0") && new Error("拒收");
  await run();
  // The refused request counts among films(), so three entries mean that 画面0 was sent once.
  // Sorting leaves the order of sending out of the comparison.
  expect(
    films()
      .map(({ prompt }) => /画面\d/.exec(prompt)![0])
      .sort(),
  ).toEqual(["画面0", "画面1", "画面2"]);
});

// `from` maps the number of a clip to the number of the clip that it is made from, both counted
// from 1. `{ 3: 2, 4: 2 }` leaves clips 1 and 2 without a source and makes both 3 and 4 from clip
// 2.
test.each<[string, Record<number, number>, string[], number[]]>([
  ["in a line", { 2: 1, 3: 2, 4: 3 }, [], [1, 2, 3, 4]],
  ["in a line, the first one silent", { 2: 1, 3: 2, 4: 3 }, ["第1句"], [1, 2, 3, 4]],
  ["to one of them", { 3: 2, 4: 2 }, [], [1, 2, 3, 4]],
])("a run makes clips that are connected %s each with the one before it", async (_, from, silent, order) => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const clips = layDrama(canvas, 1, 2, 3, 4);
  // Without the speech markup the clip has no voice to lend, so the voice has to come from a later
  // one. That one has a source itself, and wayTo must put the source's chain before it.
  for (const clip of clips)
    if (silent.some((line) => clip.prompt!.includes(line)))
      clip.prompt = clip.prompt!.replace(/林夏说 <d>(.*)<\/d>/, "$1，无人说话");
  // Object.entries gives the keys as strings, hence Number(to); both ends lose 1 to become indexes
  // into `clips`.
  for (const [to, source] of Object.entries(from))
    canvas.state.edges.push({ id: to, from: clips[source - 1].id, to: clips[Number(to) - 1].id });
  // The drama clips lie in a group of their own, which is what is run here instead of the film
  // that laidFilm has laid.
  await run(canvas.nodeById(clips[0].parentId) as LongNode);
  // A clip with an entry in `from` must carry one reference video, the others none. For `{ 3: 2,
  // 4: 2 }` that is [1, 0], [2, 0], [3, 1], [4, 1], in the order of sending.
  expect(
    films().map(({ prompt, refVideos }) => [Number(/第(\d)句/.exec(prompt)?.[1]), refVideos.length]),
  ).toEqual(order.map((clip) => [clip, from[clip] ? 1 : 0]));
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test("a run whose clips are made from one that was ordered before waits for it, and hears its voice", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [first, ...others] = layDrama(canvas, 1, 2, 3);
  for (const { id } of others) canvas.state.edges.push({ id, from: first.id, to: id });
  // Not awaited: the run has to find this order still under way. The 100 ms on the fake clock let
  // it get started first.
  void canvas.submitGeneration(first);
  await vi.advanceTimersByTimeAsync(100);
  await run(canvas.nodeById(first.parentId) as LongNode);
  // The first entry is the order by hand. The run adds two and not three: awaitEarlierOrders waits
  // for the first clip, then hearFinished takes its voice, so both others carry its film and its
  // sound.
  expect(films().map(({ refVideos, refAudios }) => [refVideos.length, refAudios.length])).toEqual([
    [0, 0],
    [1, 1],
    [1, 1],
  ]);
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test.each([
  ["arrives", false],
  ["fails", true],
])(
  "a run waits for a clip that is ordered by hand meanwhile, and buys no other when that %s",
  async (_, isRefused) => {
    const { run, canvas, films, fails, shots, tools } = await laidFilm(speaks("甲", "乙", "丙"));
    const { mirabo } = canvas.bridge!;
    // The original function has to be kept before it is replaced, or the wrapper below would call
    // itself.
    const { video } = mirabo;
    mirabo.video = async (request) => {
      // Sending the first shot sets off an order by hand for the second, which the run still has
      // in `due` at that moment.
      if (request.prompt?.includes("画面0")) void canvas.submitGeneration(shots()[1]);
      // The minute's delay keeps the second shot in the making when the run comes to it, so
      // whileRunning has something to wait for and runChain drops the shot from `due`.
      if (request.prompt?.includes("画面1")) await new Promise((resolve) => setTimeout(resolve, 60_000));
      return video(request);
    };
    fails.video = ({ prompt }) => isRefused && prompt.includes("画面1") && new Error("拒收");
    await run();
    // Three requests in both cases: two from the run and one by hand. If the one by hand is
    // refused, its shot is not ready at the end, and the run reports it as missing instead of
    // stitching.
    expect([films().length, tools.stitch.mock.calls.length]).toEqual([3, isRefused ? 0 : 1]);
  },
);

test("the clips that the agent has written run in their order, in the first one's voice, and are stitched", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  // Laid in the wrong order on purpose: clips[0] is the second clip of the film and clips[1] the
  // first.
  const clips = layDrama(canvas, 2, 1);
  // What only its prompt quotes may stand on a sign.
  clips[0].dialogue = "";
  const group = canvas.nodeById(clips[0].parentId) as LongNode;
  runLongformGroup(canvas, group);
  // Dialogs of earlier tests may still be in the document, so the last one is taken.
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain("会听一遍");
  await run(group);
  expect(
    films().map(({ seconds, prompt }) => [seconds, prompt.includes("短发; locked voice reference: @音1")]),
  ).toEqual([
    [6, false],
    [7, true],
  ]);
  // Film order again, not the order in the array. toEqual passes over undefined properties, so the
  // second entry matches as long as its isSpoken is absent or undefined; its dialogue was emptied
  // above.
  expect(tools.stitch.mock.lastCall![0].clips).toEqual([
    { url: clips[1].src, span: 6, isSpoken: true },
    { url: clips[0].src, span: 7 },
  ]);
  expect(canvas.nodeById(group.longform.masterId)).toMatchObject({
    status: "ready",
    src: expect.stringContaining("film.mp4"),
  });
});

test("a shot that is made anew in another length fills that much of its film, once it is there", async () => {
  const { run, canvas, group, shots, tools, settled } = await laidFilm(speaks("甲", "甲", "甲"));
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const call = (name: string, args: Fields) => canvas.applyTool(name, args) as any;
  await run();
  const spans = () => tools.stitch.mock.lastCall![0].clips.map(({ span }: any) => span);
  // The source of the first take is kept as the mark by which the undo loop below knows that it
  // has gone back far enough.
  const { id, src: old } = shots()[1];
  expect(call("canvas_get_node", { id, with_video_input: true }).data).toMatchObject({
    span: 10,
    lengthLock: "",
  });
  canvas.pushHistory();
  // The planned length follows the new order at once, while the film's total still counts the take
  // that is in place: 10 + 10 + 10 = 30.
  call("canvas_patch_node", { id, status: "queued", task_id: "t2", seconds: 6 });
  expect(canvas.videoPlannedSeconds(shots()[1])).toBe(6);
  // The take that is there keeps its place until the new one has come.
  expect(group.longform.total).toBe(30);
  // A medium that arrives while the new take is still queued does not change the total either.
  canvas.putMedium(shots()[1], { src: "kelvo-media://media/own.mp4", imported: true });
  expect(group.longform.total).toBe(30);
  call("canvas_patch_node", { id, status: "ready", src: "kelvo-media://media/short.mp4" });
  // Now that the 6-second take is ready, the stitch moves what follows it: the second shot runs
  // from 10 to 16, the third from 16 to 26, and both totals become 26.
  await settled(stitchLongform(canvas, group));
  expect(spans()).toEqual([10, 6, 10]);
  expect(shots().map(({ longform }) => [longform.start, longform.end])).toEqual([
    [0, 10],
    [10, 16],
    [16, 26],
  ]);
  expect(group.longform).toMatchObject({ total: 26, plan: { total: 26 } });
  // Goes by the result and not by a number of steps, since the patches and the import may each
  // have left their own.
  while (shots()[1].src !== old) canvas.undo();
  expect(canvas.videoPlannedSeconds(shots()[1])).toBe(10);
  expect(canvas.nodeById(group.id)!.longform).toMatchObject({ total: 30 });

  // With narration as its sound, the same shot that reported an empty lengthLock above now gives a
  // reason why its length is fixed.
  canvas.nodeById(group.id)!.longform!.audioSource = "narration";
  expect(call("canvas_get_node", { id, with_video_input: true }).data.lengthLock).toContain("改成可调");
});

test("a long take keeps its seconds and gets no voice; one that cannot be made is refused unpaid", async () => {
  const storyBible = bibleOf({ 甲: "" });
  // Seconds of 25, 10 and 25 put a long take on both sides of one of ordinary length.
  const beats = [25, 10, 25].map((seconds, at) => ({ ...speaks("甲", "甲", "甲")[at], seconds }));
  const { run, films, sent, shots, canvas } = await laidFilm(
    beats,
    { storyBible, keyframesFirst: true },
    { modelId: "video-prism" },
  );
  for (const shot of shots()) canvas.ensureGeneration(shot);
  // The last shot gets a model that, by the error expected below, makes at most 15 seconds, so its
  // 25 cannot be ordered.
  shots()[2].modelId = "video-fast";
  await run();
  // Two requests for three shots: the third is refused before anything is sent. The 25-second take
  // goes without a voice, the 10-second one with it.
  expect(films().map(({ seconds, refAudios }) => [seconds, refAudios.length])).toEqual([
    [25, 0],
    [10, 1],
  ]);
  expect(sent.filter(({ voiceDesc }) => voiceDesc === "甲的声音")).toHaveLength(1);
  expect(shots()[2].error).toContain("最多出 15 秒");
});

test("a run names the price of all that it buys", async () => {
  const storyBible = bibleOf({ 甲: "短发", 乙: "高个" });
  const { canvas, group, run, sent } = await laidFilm(speaks("甲", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  runLongformGroup(canvas, group);
  const text = [...document.querySelectorAll("dialog")].at(-1)!.textContent!;
  // The dialog names its amounts as a number before a unit: pictures, voices, seconds of video.
  // They are read before the run and compared with what it then sends, told apart by the field
  // that a request carries.
  const counts = [...text.matchAll(/(\d+) (张图片|段配音|秒视频)/g)].map(([, count]) => Number(count));
  await run();
  const bought = (field: string) => sent.filter((request) => field in request);
  const films = bought("seconds").map(({ seconds }) => seconds);
  expect(counts).toEqual([bought("size").length, bought("voiceDesc").length, films[0] + films[1]]);
});

// The limit is exact: 19 seconds for a run of 20 warns, 20 are just enough, and null, with no
// figure to compare, gives no warning.
test.each([
  [19, true],
  [20, false],
  [null, false],
])("with %j seconds left, a run of 20 seconds warns: %j", async (left, warns) => {
  const { canvas, group } = await laidFilm(speaks("甲", "乙"));
  Object.assign(canvas.bridge!.mirabo, { quota: async () => ({ quota: { videoSeconds: { left } } }) });
  runLongformGroup(canvas, group);
  // The quota is answered asynchronously after the dialog has opened; advancing by 0 ms lets that
  // answer reach the text.
  await vi.advanceTimersByTimeAsync(0);
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  expect(dialog.textContent!.includes("视频额度只剩 19 秒")).toBe(warns);
});

test("a run sends the user's correction, fetches a paid frame, and draws none for a finished shot", async () => {
  const { run, films, sent, shots, frames } = await laidFilm(speaks("甲", "甲"), {
    keyframesFirst: true,
    audioSource: "original",
  });
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "改过的画面");
  // A failed frame with a recoveryId has been paid for, so it is fetched under that id and does
  // not appear in `sent`.
  Object.assign(frames()[0], { status: "error", recoveryId: "ticket" });
  Object.assign(shots()[1], { status: "ready", src: "kelvo-media://media/own.mp4" });
  await run();
  // Two requests in all: the character picture and the film of the first shot, in the user's
  // words. The second shot is finished, so neither its frame nor its film is ordered.
  expect(sent.map(({ prompt }) => /Character reference|改过的画面|画面\d/.exec(prompt)?.[0])).toEqual([
    "Character reference",
    "改过的画面",
  ]);
  expect(films()[0].refImages[0]).toContain("fetched.png");
});

test("a film that has noted only the hash of its prompts sends a correction, too, and compiles the others", async () => {
  const { canvas, run, films, shots } = await laidFilm(speaks("甲", "甲"));
  // The hash is taken from the prompts as they were compiled, before the first is changed below.
  // Only then does the first shot's hash differ from its prompt, which marks it as corrected.
  for (const { longform, prompt = "" } of shots()) {
    longform.writtenHash = shortHash(prompt);
    delete longform.written;
  }
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "改过的画面");
  canvas.hooks.opening.run(canvas.state.nodes);
  await run();
  // exec returns the leftmost match whatever the order of the alternatives, so a prompt that
  // opened with the spoken line would show up here as `Spoken dialogue`.
  const told = films().map(({ prompt }) => /Spoken dialogue|改过的画面|画面1/.exec(prompt)?.[0]);
  expect(told).toEqual(["改过的画面", "画面1"]);
});

// The last column holds whether the first film's prompt has 台词0 and how many sound requests read
// it. With narration the line is left out of the film and read once; with segments it is gone from
// both once the card has lost it.
test.each([
  ["segments", (prompt: string) => prompt.replace(/Spoken dialogue.*?”/, ""), [false, 0]],
  ["segments", () => "她笑着说：“真香！”", [false, 0]],
  ["narration", (prompt: string) => prompt.replace("画面0", "她笑了"), [false, 1]],
] as const)(
  "a planned line is spoken once, and not when the card no longer says it: %s",
  async (audioSource, change, said) => {
    const { run, films, sent, shots } = await laidFilm(speaks("甲", "甲"), { audioSource });
    shots()[0].prompt = change(shots()[0].prompt!);
    await run();
    const isRead = sent.filter(({ prompt, format }) => format && prompt.includes("台词0")).length;
    expect([films()[0].prompt.includes("台词0"), isRead]).toEqual(said);
  },
);

test("without a key or the lead's picture no shot is bought", async () => {
  const { run, films, fails, toasts } = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true });
  fails.image = () => ({ code: "BAD_REQUEST", status: 400, message: "拒收" });
  await run();
  expect(toasts.at(-1)).toBe("定妆参考图没出图");
  // The second run ends earlier than the first, at mayPay, before any picture is tried. The empty
  // films() covers both runs.
  Object.assign(window.kelvoDesktop!.mirabo, { config: async () => ({ hasKey: false }) });
  await run();
  expect([toasts.at(-1), films()]).toEqual([expect.stringContaining("长片要先能出图"), []]);
});

test("a clip that is late is waited for by the next run, and not bought again; one that failed is", async () => {
  const { run, films, fails, shots, toasts, tools } = await laidFilm(speaks("甲", "甲"), {
    audioSource: "original",
  });
  // The film has been ordered but cannot be fetched yet, so the shots fail with a message that
  // they need not be made again.
  fails.task = () => ({ message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" });
  await run();
  expect(shots().map(({ error }) => error)).toEqual(Array(2).fill(expect.stringContaining("不用重新生成")));
  await run();
  expect([films().length, toasts.at(-1)]).toEqual([2, expect.stringContaining("2 段没出片")]);
  // Of the two late shots, this one no longer matches what was ordered. The next run fetches the
  // first and buys the second anew: 2 + 1 = 3 requests, and then the film can be stitched.
  shots()[1].prompt = shots()[1].prompt!.replace("画面1", "窗外下雨");
  fails.task = () => undefined;
  await run();
  expect([films().length, tools.stitch.mock.calls.length]).toEqual([3, 1]);
  expect(films()[2].prompt, "what was changed since is another clip").toContain("窗外下雨");
  shots()[0].status = "error";
  // Also a 404, but this time marked as the gateway's own word that there is no such task. Nothing
  // is left to wait for, so the shot is bought again, as the fourth request.
  fails.task = () => ({ message: "没有这个任务", status: 404, isGatewaysWord: true });
  await run();
  expect(films()).toHaveLength(4);
});

// `late` is the number of requests sent when fetching fails. In anchor mode that is the first
// shot, which may then be given another's voice; in chain mode it is the second, which gets a new
// beginning from the first in later runs.
test.each([
  ["anchor", 1],
  ["chain", 2],
] as const)(
  "nor is one that is still late after a second run, though the film has given it a voice or a new beginning: %s",
  async (mode, late) => {
    const { run, films, fails } = await laidFilm(speaks("甲", "甲", "甲"), { mode });
    const failure = { message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" };
    fails.task = () => (films().length === late ? failure : undefined);
    await run();
    // In the second run nothing can be fetched. What the run itself changes in a late shot must
    // not count as rewording, which is why rewordedIn is asked before the run touches anything.
    fails.task = () => failure;
    await run();
    fails.task = () => undefined;
    await run();
    expect(films()).toHaveLength(3);
  },
);

test("who runs a film again is told which shots may have been charged", async () => {
  const { canvas, group, shots } = await laidFilm(speaks("甲", "甲", "甲"));
  // Both are failures, but only the timeout says that it may have been charged, hence 2 failed and
  // 1 of them doubtful.
  const errors = ["画面违规", "请求超时（服务端可能已经生成并计费，请先核对）"];
  for (const [index, error] of errors.entries()) Object.assign(shots()[index], { status: "error", error });
  runLongformGroup(canvas, group);
  const text = [...document.querySelectorAll("dialog")].at(-1)!.textContent;
  expect(text).toContain("其中 2 段上次失败（1 段没有等到回应，可能已经计费）");
});

test("who has changed the storyboard or a picture since a clip was written hears of it before the price", async () => {
  const { canvas, group, shots, sent, settled } = await laidFilm(speaks("甲", "甲"));
  for (const [at, shot] of shots().entries())
    Object.assign(shot, { segment_group: "《账本》", segment_index: at + 1, prompt: "走" });
  const lead = canvas.addNode("image", { title: "角色_1", prompt: "穿米白开衫", src: "old.png" })!;
  canvas.state.edges.push({ id: "e", from: lead.id, to: shots()[0].id });
  const table = canvas.addNode("table", { rows: [["Shot 1｜0–5s", "Clip1", "旧"]] })!;
  const looks = { [lead.id]: { prompt: "穿米白开衫", src: "old.png" } };
  // The note of what was filmed needs its own copy of the rows: the table is edited in place
  // below, and a shared array would change along with it.
  table.filmed = { film: "《账本》", rows: structuredClone(table.rows), looks };
  // Its group is the user's to name.
  group.label = "我的片子";
  const asked = () => {
    runLongformGroup(canvas, group);
    return [...document.querySelectorAll("dialog")].at(-1)!;
  };
  canvas.putMedium(lead, { src: "photo.png", imported: true });
  expect(asked().textContent).toContain("「角色_1」 在视频节点建好以后改过");
  canvas.putMedium(lead, { src: "old.png" });
  // With the old picture back, a changed prompt alone does not count: the dialog goes straight to
  // the price. It takes another picture, as on the next step, to be told.
  lead.prompt = "穿红裙";
  expect(asked().textContent).toContain("将生成 2 段");
  lead.src = "new.png";
  expect(asked().textContent).toContain("「角色_1」 在视频节点建好以后改过");
  table.rows![0][2] = "新";
  const dialog = asked();
  expect(dialog.textContent).toContain("Shot 1、「角色_1」 在视频节点建好以后改过");
  canvas.ui.sendChatMessage = vi.fn();
  dialog.querySelector<HTMLElement>("button:last-of-type")!.click();
  expect(canvas.ui.sendChatMessage).toHaveBeenCalledWith(
    "《账本》的分镜表和「角色_1」改过了，请照它更新视频节点",
  );

  // A reference to a node that does not exist is reason enough to ask before ordering, even for a
  // shot that the lead is not connected to.
  shots()[1].prompt = "走，@<ref:gone>";
  expect(canvas.hooks.beforeOrder.ask(shots()[1])).toBeDefined();
  shots()[1].prompt = "走";
  const films = () => sent.filter((request) => "seconds" in request).length;
  await settled(canvas.submitGeneration(shots()[1]));
  expect(films()).toBe(1);
  // This shot is connected to the changed lead, so the order stops at a question and the count
  // stays at 1 until the second button is clicked.
  await canvas.submitGeneration(shots()[0]);
  expect(films()).toBe(1);
  const [, goOn] = [...document.querySelectorAll("dialog")].at(-1)!.querySelectorAll("button");
  expect(goOn.textContent).toBe("仍按原来的内容生成");
  goOn.click();
  await expect.poll(films).toBe(2);
});

test("undoing what the user did during a run takes no paid film, voice or picture away", async () => {
  const storyBible = bibleOf({ 甲: "" });
  const { run, canvas, fails, sent, group } = await laidFilm(speaks("甲", "甲"), {
    storyBible,
    keyframesFirst: true,
  });
  const notes = () => canvas.state.nodes.filter(({ type }) => type === "text");
  // With the first picture still to come.
  fails.image = () => void (notes().length > 0 || canvas.addNode("text"));
  await run();
  const made = () => canvas.groupChildren(group.id).map(({ id, src }) => [id, src]);
  const [before, paid] = [made(), sent.length];
  // Undoes until the note is gone. The shots and pictures made after it must survive, and the next
  // run must find nothing left to buy.
  while (notes().length > 0) canvas.undo();
  expect(made()).toEqual(before);
  await run();
  expect(sent).toHaveLength(paid);
});

test("an undo in the middle of a run takes nothing from the shots that are still to be bought", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "车站");
  const { canvas, run, fails, films } = await laidFilm(speaks("甲", "甲", "甲"), {
    mode: "chain",
    storyBible,
  });
  // Every film request sets off an undo, so the later shots are prepared on a canvas that has just
  // been taken back. They must still have their voice and, going on from the shot before, one
  // picture more than the first.
  fails.video = () => canvas.undo();
  await run();
  expect(films().map(({ refImages, refAudios }) => [refImages.length, refAudios.length])).toEqual([
    [1, 1],
    [2, 1],
    [2, 1],
  ]);
});

test("a film gets its narration though its user has gone to a project that cannot be saved", async () => {
  const { canvas, run, fails, sent, tools } = await laidFilm(speaks("甲"), { audioSource: "narration" });
  const { projects } = window.kelvoDesktop!;
  const { save } = projects;
  const error = { code: "WRITE_FAILED", message: "保存失败：ENOSPC" } as const;
  // Saving fails for the project that the user has moved to; requests for other projects go
  // through as before.
  projects.save = async (request) => (request.projectName === "乙" ? { ok: false, error } : save(request));
  fails.video = () => canvas.setProject("乙");
  await run();
  expect(tools.stitch).toHaveBeenCalledOnce();
  expect(sent.filter(({ prompt }) => prompt === "台词0")).toHaveLength(1);
});

test("a film counts anew when a shot is deleted or taken out, and again when that is undone", async () => {
  const { canvas, group, shots, frames, run, tools } = await laidFilm(speaks("甲", "甲", "甲", "甲"), {
    keyframesFirst: true,
  });
  const [, second, third] = shots();
  const told = () => {
    const { total, plan } = (canvas.nodeById(group.id) as LongNode).longform;
    return [total, plan?.total, plan?.shots.length, shots().map(({ title }) => title.slice(0, 5))];
  };
  // Four shots of 10 seconds make 40. The frame of the last one is remembered by id, to show that
  // it is renumbered and not replaced.
  const [before, frame] = [told(), frames()[3].id];
  edit(canvas, () => removeNodes(canvas, [second]));
  expect(told()).toEqual([30, 30, 3, ["第 1 段", "第 2 段", "第 3 段"]]);
  expect(frames()[2]).toMatchObject({ id: frame, title: "第 3 段起点帧" });
  // Taking a shot out shortens the film from 30 to 20, and the shot loses its number in the title.
  canvas.unlockLongformSegment!(third);
  expect([third.title.slice(0, 5), told()[0]]).toEqual(["摘出的分段", 20]);
  await run();
  expect(tools.stitch.mock.lastCall![0].clips).toHaveLength(2);
  expect(group.longform.review?.checks.find(({ id }) => id === "segments")?.detail).toBe("2 段");
  // Three undos for three steps: the whole run counts as one, then the shot taken out, then the
  // deletion.
  canvas.undo();
  canvas.undo();
  canvas.undo();
  expect(told()).toEqual(before);
});
