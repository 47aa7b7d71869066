/*
 * Checks what the publisher posts after a run, with which words, and what it reports and notes
 * about it. Each test builds a rig with a mocked posting function, a mocked model and a canvas
 * that answers from a fixed table, then calls start with the records of an imagined run. The files
 * of the first post tell which result was picked. The cases go from that choice, through sources,
 * failures and the run's own selection, to the wording, and then to what happens between one
 * platform and the next.
 */
import { expect, it, vi } from "vitest";
import type { GeneratedMedia, ToolCallRecord } from "../../common/records/agent";
import type { AutoPublish } from "../../common/records/schedules";
import { createToolRegistry } from "../agent/tools";
import type { Films } from "./films";
import { createPublisher, type PublisherOptions } from "./publish";
import { storedTask } from "./tasks";

/**
 * A call counts as successful unless the overrides say otherwise; they are spread last.
 */
const called = (tool: string, node_id: string, more: Partial<ToolCallRecord> = {}) =>
  ({ tool, ok: true, node_id, ...more }) as ToolCallRecord;

/**
 * What the canvas knows, by node id. An id that is not in here, such as "gone", comes back as an
 * empty object with ok still true, which is how a vanished node looks to the publisher. The novel
 * is 4 × 500 = 2000 characters long, to be too much for a post.
 */
const NODES: Record<string, object> = {
  joined: { type: "video", status: "ready", src: "joined.mp4" },
  marked: { type: "video", status: "ready", src: "marked.mp4" },
  brought: { type: "video", status: "ready", src: "brought.mp4" },
  photo: { type: "image", status: "ready", src: "photo.jpg" },
  third: { type: "image", status: "ready", src: "third.png" },
  a: { type: "video", status: "ready", src: "a.mp4" },
  b: { type: "video", status: "ready", src: "b.mp4" },
  unmade: { type: "video", status: "empty" },
  words: { type: "text", status: "ready", title: "小红书文案", text: "今天也要好好吃饭" },
  novel: { type: "text", status: "ready", title: "小说", text: "很久以前".repeat(500) },
  diary: { type: "text", status: "ready", title: "日记", text: "谁也不给看" },
};
/**
 * Two more than the nine that are expected to be posted.
 */
const pictures = Array.from({ length: 11 }, (_, index) => `${index}.png`);

/**
 * By default one platform is on, each post ends as a saved draft, and the model costs 0.1 credits
 * and answers with something that is no JSON, so the wording falls back on the task.
 */
function rig(autoPublish: Partial<AutoPublish> = {}) {
  const post = vi.fn<PublisherOptions["publishSocialPost"]>(async () => ({ ok: true, savedDraft: true }));
  const ask = vi.fn(async () => ({ content: "这不是文案", credits: 0.1 }));
  const upsert = vi.fn();
  const onStep = vi.fn();
  const publish = createPublisher({
    registry: createToolRegistry(),
    canvas: { call: async (_, args) => ({ ok: true, error: "", data: { ...NODES[String(args!.id)] } }) },
    publishSocialPost: post,
    ask,
    knowledge: { upsert },
    // Resolves at once, so that a pause before another try takes no time here.
    wait: async () => {},
  });
  const publishing = { enabled: true, platforms: ["douyin"], ...autoPublish };
  const task = storedTask({ name: "早报", autoPublish: publishing }, 10);
  function start(
    shots = ["a"],
    media: string[] = [],
    mayGoOn = () => true,
    calls: ToolCallRecord[] = [],
    films?: Films,
    chosen?: string[],
  ) {
    // The id "lost" stands for a planned film whose node was never made: its call is recorded as
    // failed.
    const laid = shots.map((node_id) => called("generate_video", node_id, { ok: node_id !== "lost" }));
    const toolCalls = [...laid, ...calls];
    // A node id is the url without "old-", so "old-0.png" and "0.png" are two versions on one
    // card, while any other url is a card of its own.
    const generatedMedia = media.map(
      (url) => ({ tool: "generate_image", nodeId: url.replace("old-", ""), url }) as GeneratedMedia,
    );
    return publish(task, {
      run: { toolCalls, generatedMedia, chosen, reply: "花了 3 积分" },
      workspace: "早报",
      films,
      mayGoOn,
      // A function and not a value: the tests change the task's settings while a run is being
      // posted, and the publisher must see that.
      publishing: () => task.autoPublish,
      onStep,
    });
  }
  return { task, start, post, ask, upsert, onStep };
}

// Columns: planned shots, pictures made, files expected in the first post, and a piece of the
// error. Undefined files mean that nothing was posted. A planned film that is not there blocks the
// pictures too, as they may have been made only for it.
it.each([
  ["the only video", ["a"], ["0.png"], ["a.mp4"], ""],
  ["the first nine pictures", [], pictures, pictures.slice(0, 9), ""],
  ["a redrawn picture without its old version", [], ["old-0.png", "1.png", "0.png"], ["1.png", "0.png"], ""],
  ["nothing where nothing was made", [], [], undefined, "没有可发布"],
  ["none of several films", ["a", "b"], [], undefined, "2 条视频"],
  ["no film beside one that is still to be made", ["a", "unmade"], [], undefined, "还没有生成"],
  ["no pictures in place of a film that was not made", ["lost"], ["0.png"], undefined, "没有建成"],
  ["no pictures in place of a film that is still to be made", ["unmade"], ["0.png"], undefined, "还没有生成"],
  ["no pictures in place of a film that cannot be found", ["gone"], ["0.png"], undefined, "找不到"],
])("takes %s, and says why", async (_, shots, media, files, why) => {
  const { start, post } = rig();
  const { error } = await start(shots, media);
  expect(post.mock.calls[0]?.[0].files).toEqual(files);
  // Needed beside the next line, because every string contains the empty one: without this check a
  // needless error would pass in the good cases.
  expect(error === "").toBe(why === "");
  expect(error).toContain(why);
});

/**
 * The result is the node "joined" whatever the clips; "from" is what links a result to its
 * sources. The same goes for "marked" below.
 */
const joins = (from: string[]) => called("video_stitch_clips", "joined", { from });
const marks = (from: string) => called("video_edit_local", "marked", { from: [from] });
// A result takes the place of what it was made from, and only one film may be left at the end. In
// the third case a, the earlier join b and joined all lead up to marked, so marked is posted. With
// a turned into marked and b into joined, two films are left and none is.
it.each([
  ["the film with its watermark", ["a"], [marks("a")], ["marked.mp4"]],
  ["clips that were joined", ["a", "b"], [joins(["a", "b"])], ["joined.mp4"]],
  [
    "clips that were joined anew with one more, and then marked",
    ["a"],
    [called("video_stitch_clips", "b", { from: ["a"] }), joins(["a", "brought"]), marks("joined")],
    ["marked.mp4"],
  ],
  ["a planned film that was joined twice on its card", ["a"], [joins(["a"]), joins(["a"])], ["joined.mp4"]],
  [
    "none of two films that got their voices",
    ["a", "b"],
    [called("video_stitch_clips", "marked", { from: ["a"] }), joins(["b"])],
    undefined,
  ],
  ["no joined film that lacks a shot", ["a", "unmade"], [joins(["a"])], undefined],
  [
    "what was brought from the folder when nothing was made",
    [],
    [called("folder_import_to_canvas", "brought")],
    ["brought.mp4"],
  ],
  ["the film, and not the photo for it", ["a"], [called("folder_import_to_canvas", "photo")], ["a.mp4"]],
  ["a photo from the folder", [], [called("folder_import_to_canvas", "photo")], ["photo.jpg"]],
])("posts %s", async (_, shots, calls, files) => {
  const { start, post } = rig();
  await start(shots, [], undefined, calls);
  expect(post.mock.calls[0]?.[0].files).toEqual(files);
});

const refused = called("generate_image", "", { ok: false });
const brings = called("folder_import_to_canvas", "brought");
// The column before the last holds the node ids that the run chose itself. A choice overrides the
// failed picture that would otherwise hold the post back, but not a failed last step or a node
// that was there before the run. An empty list means that nothing was good enough, unlike
// undefined, which means that no choice was made. The file of "third" comes from its node,
// third.png, and not from the url in the record.
it.each([
  ["the best of several pictures", [], ["0.png", "third"], [refused], ["third"], ["third.png"]],
  ["a film that was made anew on another card", ["unmade", "b"], [], [], ["b"], ["b.mp4"]],
  ["a film from the folder, and not its new cover", [], ["0.png"], [brings], ["brought"], ["brought.mp4"]],
  ["no film whose watermark is missing", ["a"], [], [{ ...marks("a"), ok: false }], ["a"], undefined],
  ["nothing in place of what is not there", ["gone"], ["0.png"], [], ["gone"], undefined],
  ["no picture that lay on the canvas before", [], ["0.png"], [], ["photo"], undefined],
  ["nothing when nothing was good enough", [], ["0.png"], [], [], undefined],
])("of what a run has chosen itself it posts %s", async (_, shots, media, calls, chosen, files) => {
  const { start, post } = rig();
  const { error } = await start(shots, media, undefined, calls, undefined, chosen);
  expect(post.mock.calls[0]?.[0].files).toEqual(files);
  expect(error === "").toBe(files !== undefined);
});

it("notes from which file of the folder a post was made, so that the next run takes another", async () => {
  const { start, upsert } = rig();
  const brings = (id: string, file: string) => called("folder_import_to_canvas", id, { file });
  // The chosen node has no file of its own: it leads back from marked to b, and from there to the
  // second file. The first file was imported as well but must not be noted.
  await start([], [], undefined, [brings("a", "早/1.mp4"), brings("b", "早/2.mp4"), marks("b")], undefined, [
    "marked",
  ]);
  expect(upsert.mock.calls[0][0].content).toMatch(/素材文件：早\/2\.mp4$/);
});

it("posts only the picture that was worked on, and nothing when the last step has failed", async () => {
  const { start, post } = rig();
  const cutOut = called("image_ai_tool", "1.png", { from: ["0.png"] });
  // The picture 0.png was the source of 1.png and drops out, although both were made in this run.
  await start([], ["0.png", "1.png"], undefined, [cutOut]);
  expect(post.mock.calls[0]![0].files).toEqual(["1.png"]);
  const { error } = await start(["a"], [], undefined, [{ ...marks("a"), ok: false }]);
  expect(error).toBe("最后一步处理没有成功，没有发布");
  expect(post).toHaveBeenCalledTimes(1);
});

it("posts the film that the program has joined, though the agent could not yet, and none without its voice-over", async () => {
  const { start, post } = rig();
  const films = { credits: 6, report: "2 段视频已生成，并拼成了一部。", error: "", film: "whole.mp4" };
  // A join that the agent tried and failed at. It would block the post as a failed last step,
  // unless the program's own film makes up for it.
  const tried = (...from: string[]) => ({ ...joins(from), ok: false });
  await start(["a", "b"], [], undefined, [tried("a", "b")], films);
  expect(post.mock.calls[0]![0].files).toEqual(["whole.mp4"]);
  // The failed join also had "voice" among its sources, which whole.mp4 does not contain, so that
  // film is no substitute and the count stays at one.
  await start(["a", "b"], [], undefined, [tried("a", "b", "voice")], films);
  expect(post).toHaveBeenCalledTimes(1);
});

it("posts the one film that was made after the run, though its agent had nothing to choose yet", async () => {
  const { start, post } = rig();
  const films = { credits: 3, report: "1 段视频已生成。", error: "" };
  // The empty choice would forbid any post, but it was made before the film existed; the film goes
  // out, and the picture does not.
  await start(["a"], ["0.png"], undefined, [], films, []);
  expect(post.mock.calls[0]![0].files).toEqual(["a.mp4"]);
});

it("posts no pictures while another of their step is missing", async () => {
  const { start, post } = rig();
  // Neither record has an id that would put it into a step of its own, so the failure and the
  // success belong together.
  const calls = [false, true].map((ok) => ({ tool: "generate_image", ok }) as ToolCallRecord);
  expect(await start([], ["0.png"], undefined, calls)).toMatchObject({ error: "有图片没有生成，没有发布" });
  expect(post).not.toHaveBeenCalled();
});

it("the task's words win over the model's, and its name stands in for none", async () => {
  const { start, post, ask } = rig({ titleTemplate: "今日{{taskName}}" });
  await start();
  // All tasks of nine o'clock ask at the same moment.
  ask.mockRejectedValueOnce(Object.assign(new Error("请 1 s 后重试"), { status: 429 }));
  // Follows the refusal queued above, so the second start gets this answer only if it asks again
  // after the 429.
  ask.mockResolvedValueOnce({ content: '{"title":"别的","content":["正文"],"tags":["#猫"]}', credits: 0.1 });
  await start();
  // The first post has no usable answer, so its text is the task's name. In the second the
  // template still beats the model's title, the list of paragraphs becomes a string and the tag
  // loses its "#".
  expect(post.mock.calls.map(([request]) => request)).toMatchObject([
    { title: "今日早报", content: "早报", tags: [], notifyRenderer: false },
    { title: "今日早报", content: "正文", tags: ["猫"] },
  ]);
});

it("whoever writes the post is shown the texts of its run that could be one, and none that lay there before", async () => {
  const { start, ask } = rig();
  const texts = [called("canvas_write_node", "words"), called("canvas_write_node", "novel")];
  const reads = called("canvas_get_node", "diary");
  // The first round only reads the diary; the second also writes two texts. Reading does not make
  // a text the run's own.
  for (const calls of [[reads], [...texts, reads]]) await start([], ["0.png"], undefined, calls);
  const [without, withTexts] = ask.mock.calls.map(([{ message }]: any) => message.split("\n成果：")[1]);
  expect(without).toBe("花了 3 积分");
  // Anchored at the start and with the instruction right after the one short text, so neither the
  // novel nor the diary can slip in between.
  expect(withTexts).toMatch(
    /^花了 3 积分\n文本「小红书文案」：今天也要好好吃饭\n这些文本里有要发的文案时，[^\n]*照抄/,
  );
});

it("one platform's failure does not stop the others, and only what a platform has is noted", async () => {
  const { start, post, upsert } = rig({ platforms: ["douyin", "kuaishou", "xiaohongshu", "shipinhao"] });
  // One outcome for each platform, in the order of the list above: not logged in, clicked but
  // unconfirmed, published, and filled in without being sent.
  post
    .mockResolvedValueOnce({ ok: false, needLogin: true })
    .mockResolvedValueOnce({ ok: false, clickedPublish: true, error: "没有确认" })
    .mockResolvedValueOnce({ ok: true, clickedPublish: true })
    .mockResolvedValueOnce({ ok: true });
  const { report, error } = await start();
  expect(report.split("\n").map((line) => line.split("：")[1])).toEqual([
    "需要登录",
    "没有确认",
    "已发布",
    "已填好，未发布",
  ]);
  expect(error).toMatch(/需要登录.*没有确认.*已发布/);
  // The array must match in length too, so the unconfirmed post and the one that was only filled
  // in leave no record.
  expect(upsert.mock.calls).toMatchObject([
    [{ category: "published", platform: "xiaohongshu", mediaUrl: "a.mp4" }],
  ]);
});

it("posts as the task says by now: what was switched off meanwhile stays here", async () => {
  const { task, start, post } = rig({ platforms: ["douyin", "kuaishou", "shipinhao"], submitMode: "direct" });
  // The settings change while a post is under way: after the first to draft, after the second to
  // off. The third platform is therefore never reached, and this counts as no error.
  post.mockImplementation(async () => {
    const isFirst = post.mock.calls.length === 1;
    Object.assign(task.autoPublish, isFirst ? { submitMode: "draft" } : { enabled: false });
    return { ok: true };
  });
  expect(await start()).toMatchObject({
    report: expect.stringContaining("视频号：自动发布已关闭"),
    error: "",
  });
  expect(post.mock.calls.map(([{ submitMode }]) => submitMode)).toEqual(["direct", "draft"]);
  expect(await start()).toEqual({ report: "自动发布已关闭，没有发布", error: "" });
  // Publishing is still switched off at this point, so the answer also shows that a pause is named
  // first.
  Object.assign(task.autoPublish, { isPaused: true });
  expect(await start()).toEqual({ report: "任务已暂停，没有发布", error: "" });
});

it("a stop ends it before the next platform", async () => {
  const { start, post } = rig({ platforms: ["douyin", "kuaishou"] });
  // Turns false as soon as the first post has been made, like a stop that comes during it.
  const { error } = await start(["a"], [], () => post.mock.calls.length === 0);
  expect(post).toHaveBeenCalledTimes(1);
  expect(error).toContain("任务已停止");
});

it.each([
  ["direct", "可能已经发布"],
  ["draft", "可能已存草稿"],
  ["preview", "没有发布"],
] as const)(
  "notes before each post what the program's end would leave of it: %s",
  async (submitMode, line) => {
    const { start, post, onStep } = rig({ platforms: ["douyin", "kuaishou"], submitMode });
    const noted: unknown[] = [];
    post.mockImplementation(async () => {
      // Read from inside the post, so this is the note that would remain if the program ended at
      // that moment.
      noted.push(...onStep.mock.lastCall!);
      return { ok: true, savedDraft: true };
    });
    await start();
    // Two posts with two arguments each, flattened: the 0.1 credits for the wording, and a note
    // that names only the platform now being posted to.
    expect(noted).toEqual([0.1, { 抖音: line }, 0.1, { 快手: line }]);
    expect(onStep).toHaveBeenLastCalledWith(0.1, { 快手: "已存草稿" });
  },
);
