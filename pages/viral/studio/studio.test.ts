// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ViralTemplate } from "../../../common/records/viral";
import { createDeconstructTab } from "../deconstruct";
import type { Workshop } from "../workshop";
import { createStudioTab } from ".";
import type { VideoJob } from "./jobs";
import { storedDraft, storedList, storedSegments, write } from "./stored";

const TEMPLATE = {
  id: "t",
  title: "长片",
  lang: "pt-BR",
  durationSec: 23,
  localVideoUrl: "source",
  shots: [0, 8, 16].map((startSec) => ({
    startSec,
    endSec: Math.min(23, startSec + 8),
    visual: "看",
    spoken: "好",
  })),
} as ViralTemplate;

const ok = (data: unknown) => ({ ok: true, data });
const later = () => {
  let answer: (value: any) => void = () => {};
  return Object.assign(new Promise<any>((resolve) => (answer = resolve)), { answer });
};

/** A page that has just been loaded, over a program that says yes to everything. */
function start() {
  const said: string[] = [];
  const ledger = { jobs: [] as object[], hear: (_: object) => {} };
  const bridge = {
    generations: {
      inflight: async () => ({ nodes: [] }),
      list: async () => ledger,
      ack: vi.fn(async () => ({})),
      onChanged: (hear: typeof ledger.hear) => (ledger.hear = hear),
    },
    mirabo: {
      optimize: vi.fn(async ({ prompt }: any) => ({
        prompt: /^(?:subject_def|integrated_)[\s\S]*N\/A/m.exec(prompt)![0],
      })),
      quoteVideo: async () => ({}),
      quota: async () => ({ quota: { videoSeconds: { left: 99 } } }),
      video: vi.fn(async (_: any): Promise<any> => ({ taskId: "task" })),
      task: vi.fn(async (): Promise<any> => ({ state: "running" })),
      image: vi.fn(),
      audio: vi.fn(async (_: any): Promise<any> => ({})),
      recoverImage: vi.fn(),
      imagesLanded: vi.fn(async () => {}),
    },
    media: {
      importPaths: async ({ paths }: any) =>
        ok({
          files: paths.map((path: string) => ({
            ok: true,
            kind: path.split(".")[1],
            name: path,
            mediaUrl: path,
          })),
        }),
    },
    viralStudio: { buildTemplate: async () => ok(structuredClone(TEMPLATE)), adaptPrompt: vi.fn() },
    videoTools: {
      splitAll: vi.fn(async (): Promise<any> => ok({ model: "eyes", note: "" })),
      transcribe: async () => ok({ text: "" }),
      slice: vi.fn(
        async ({ segments }: any): Promise<any> =>
          ok({ clips: segments.map(({ start }: any) => ({ mediaUrl: `cut${start}` })) }),
      ),
      probe: async () => ok({ width: 9 }),
      upscale: vi.fn(),
      onReverseProgress() {},
    },
  };
  const say = (text: string) => void said.push(text);
  const workshop = {
    bridge,
    render() {},
    openWorkshopTask: (task: string) => say(`→ ${task}`),
    focus() {},
    toast: say,
    warn: say,
    shell: { requireModelLogin: () => true, refreshAccountSession() {}, navigate() {} },
    fail: ({ message }: Error) => say(message),
  } as unknown as Workshop;
  const tab = createStudioTab(workshop);
  async function press(...actions: string[]) {
    for (const action of actions) await tab.actions[action]("");
  }
  return { ...tab, ...bridge, workshop, ledger, said, press };
}

const jobs = () => storedList<VideoJob>("jobs");
const job = (more: Partial<VideoJob>) => ({
  id: "j",
  taskId: "task",
  state: "queued",
  videoUrl: "",
  title: "片",
  ...more,
});

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.clearAllTimers();
  vi.restoreAllMocks();
});

test("a long template becomes a group with the source's cuts; materials reach all but a segment that was sent", async () => {
  const { applyTemplate, actions, dropped, press, videoTools, mirabo } = start();
  write("language", "xx");
  await applyTemplate(TEMPLATE, "");
  expect(videoTools.slice.mock.calls[0][0].keepAudio).toBe(true);
  expect(
    storedSegments().map(({ data }) =>
      [data.template?.localVideoUrl, data.videoSeconds, data.language].join(),
    ),
  ).toEqual(["cut0,8,pt", "cut8,8,pt", "cut16,7,pt"]);
  await press("optimize", "quote", "confirm", "next");
  await dropped!(["1", "2", "3", "4", "5", "6"].map((name) => `${name}.image`));
  expect(storedSegments().map(({ data }) => data.productImages.length)).toEqual([0, 4, 4]);

  mirabo.optimize.mockResolvedValueOnce({ prompt: "不成样子" });
  await press("batch");
  expect([mirabo.optimize.mock.calls.length, storedDraft().data.videoPrompt]).toEqual([
    2,
    expect.stringMatching(/^subject_definitions/),
  ]);
  await press("batch");
  await actions.segment(storedSegments()[0].id);
  await press("quote", "confirm");
  expect([mirabo.optimize.mock.calls.length, mirabo.video.mock.calls.length]).toEqual([4, 1]);
});

test("a clip that failed is ordered again with what its film has been given since", async () => {
  const { applyTemplate, actions, dropped, press, ledger, said } = start();
  await applyTemplate(TEMPLATE, "");
  await dropped!(["old.image"]);
  await press("optimize", "quote", "confirm", "next");
  actions.removePhoto("0");
  await dropped!(["new.image"]);
  const photos = () => storedSegments().map(({ data }) => data.productImages.map(({ src }) => src).join());
  expect(photos()).toEqual(["old.image", "new.image", "new.image"]);
  ledger.hear({ job: { nodeId: jobs()[0].id, state: "failed", error: { message: "画面违规" } } });
  expect(photos()).toEqual(["new.image", "new.image", "new.image"]);
  await actions.segment(storedSegments()[0].id);
  await press("quote");
  expect(said.at(-1)).toContain("请先优化");
});

test("an advert whose product was exchanged by hand neither shows nor publishes the old one", async () => {
  const { applyTemplate, fields, press, viralStudio, mirabo } = start();
  await applyTemplate({ ...TEMPLATE, durationSec: 8, shots: TEMPLATE.shots.slice(0, 1) }, "");
  fields.productName("保温杯", 0);
  const publishCopy = { title: "冬天通勤必备保温杯", caption: "", hashtags: ["#保温杯"] };
  const look = { environment: "长椅上放着保温杯", character: "手握保温杯的上班族", title: "保温杯" };
  viralStudio.adaptPrompt.mockResolvedValueOnce(ok({ ...part("保温杯好"), ...look, publishCopy }));
  await press("adapt");
  expect(storedDraft().data.videoPrompt).toContain(look.environment);
  fields.productName("折叠雨伞", 0);
  fields.shotVisual("撑开伞", 0);
  fields.shotSpoken("折叠雨伞好", 0);
  await press("optimize", "quote", "confirm");
  expect(mirabo.video.mock.calls[0][0].prompt).not.toContain("保温杯");
  expect(jobs()).toMatchObject([{ title: "折叠雨伞", publishCopy: null }]);
});

test("a daily task is about the whole film, not about the segment that is being edited", async () => {
  const openTaskModal = vi.fn();
  vi.stubGlobal("kelvoSchedulesPage", { openTaskModal });
  const { applyTemplate, press } = start();
  await applyTemplate(TEMPLATE, "");
  await press("next", "daily");
  expect(openTaskModal.mock.calls[0][0].prompt).toContain("目标时长 23 秒");
});

test("what two windows buy side by side is there when they are loaded anew", async () => {
  const windows = [start(), start()];
  for (const { applyTemplate, press } of windows) {
    await applyTemplate(TEMPLATE, "");
    await press("optimize", "quote", "confirm");
  }
  const [one, other] = windows;
  const job = { nodeId: jobs().at(-1)!.id, state: "failed", error: { message: "画面违规" } };
  one.ledger.hear({ job });
  await other.press("next");
  expect([
    jobs()
      .map(({ state }) => state)
      .sort(),
    storedSegments().length,
  ]).toEqual([["failed", "queued"], 6]);
});

test("a keyframe stays with its segment when another window saves an older copy of that", async () => {
  const one = start();
  await one.applyTemplate(TEMPLATE, "");
  const other = start();
  one.mirabo.image.mockResolvedValueOnce({ files: [{ mediaUrl: "frame" }] });
  one.fields.keyframePrompt("杯子", 0);
  await one.press("keyframe");
  other.fields.extraDirection("慢一点", 0);
  await other.press("next");
  await start().actions.segment(storedSegments()[0].id);
  expect(storedDraft().data).toMatchObject({
    extraDirection: "慢一点",
    generatedImages: [{ src: "frame", checked: false }],
  });
});

test("one press writes the whole script anew but for what was sent; a template's line is never called ready", async () => {
  const { applyTemplate, fields, press, viralStudio, said } = start();
  await applyTemplate(TEMPLATE, "");
  fields.productName("保温杯", 0);
  await press("optimize", "quote", "confirm", "next", "batch");
  expect(said.at(-1)).toContain("第 2、3 段还是模板的台词");
  // All films of the script share its title.
  expect(jobs()).toMatchObject([{ title: "保温杯 · 第 1 段" }]);

  const part = (spoken: string) => ({
    shots: [{ visual: "杯", camera: "", spoken }],
    keyframePrompt: spoken,
  });
  viralStudio.adaptPrompt.mockResolvedValueOnce(ok({ ...part("二"), following: [part("三")] }));
  await press("adapt");
  expect(viralStudio.adaptPrompt.mock.calls).toMatchObject([
    [{ durationSec: 8, following: [{ durationSec: 7 }] }],
  ]);
  expect(
    storedSegments().map(({ data }) => [data.shots[0].spoken, data.keyframePrompt, !!data.optimizedFor]),
  ).toEqual([
    ["好", "", true],
    ["二", "二", false],
    ["三", "三", false],
  ]);
  await press("batch");
  expect(said.at(-1)).toMatch(/^各段提示词已就绪/);
});

const part = (spoken: string) => ({ shots: [{ visual: "杯", camera: "", spoken }], keyframePrompt: "" });
const lines = () => storedSegments().map(({ data }) => data.shots[0].spoken);

test("a rewrite is for the shown segment, sent or not, and leaves the others their own lines and prompts", async () => {
  const { applyTemplate, actions, fields, press, viralStudio, said } = start();
  const open = (at: number) => actions.segment(storedSegments()[at].id);
  await applyTemplate(TEMPLATE, "");
  fields.productName("保温杯", 0);
  viralStudio.adaptPrompt.mockResolvedValueOnce(ok({ ...part("一"), following: [part("二"), part("三")] }));
  await press("adapt", "batch");
  await open(1);
  fields.videoPrompt(`${storedDraft().data.videoPrompt} 手改`, 0);
  await open(0);
  await press("quote", "confirm");
  fields.extraDirection("先拍杯底", 0);
  viralStudio.adaptPrompt.mockResolvedValueOnce(ok(part("新一")));
  await press("adapt");
  expect([viralStudio.adaptPrompt.mock.calls[1][0].following, lines()]).toEqual([
    undefined,
    ["新一", "二", "三"],
  ]);
  expect(storedSegments().map(({ data }) => !!data.optimizedFor)).toEqual([false, true, true]);
  expect(storedSegments()[1].data.videoPrompt).toMatch(/手改$/);
  await press("optimize", "quote", "confirm");
  expect([said.at(-1), jobs().length]).toEqual([expect.stringContaining("视频任务已提交"), 2]);
});

test("a rewrite takes nothing from another segment that the user has written; what it sells is told", async () => {
  const { applyTemplate, actions, fields, press, viralStudio, said } = start();
  await applyTemplate(TEMPLATE, "");
  const [first, second, third] = storedSegments().map(({ id }) => id);
  fields.productName("保温杯", 0);
  await actions.segment(second);
  fields.videoPrompt("我写的整段", 0);
  await actions.segment(first);
  viralStudio.adaptPrompt.mockResolvedValueOnce(ok({ ...part("保温杯一"), following: [part("保温杯三")] }));
  await press("adapt");
  expect(storedSegments()[1].data).toMatchObject({ videoPrompt: "我写的整段", shots: [{ spoken: "好" }] });
  await actions.segment(third);
  fields.shotSpoken("保温杯三！", 0);

  for (const [name, told] of [
    ["保温杯 500ml", "第 2 段还是模板的台词。"],
    ["雨伞", "第 1、3 段还是改商品资料之前的台词"],
  ]) {
    fields.productName(name, 0);
    await press("batch");
    expect(said.at(-1)).toContain(told);
  }
});

test("beside the buttons that pay for texts stands which segments still have the template's lines", async () => {
  const { applyTemplate, fields, markup, actions } = start();
  await applyTemplate(TEMPLATE, "");
  actions.stage("generate");
  const told = () => markup().text.match(/第 [\d、]+ 段还是模板的台词/g);
  expect(told()).toEqual(["第 1、2、3 段还是模板的台词", "第 1 段还是模板的台词"]);
  fields.shotSpoken("我的一", 0);
  expect(told()).toEqual(["第 2、3 段还是模板的台词"]);
});

test("lines that the user has written are never called the template's", async () => {
  const { workshop, fields, press, said, viralStudio, ...taker } = start();
  const tab = createDeconstructTab(workshop, { ...taker, saved() {} });
  await tab.dropped!(["film.video"]);
  await tab.actions.run("");
  tab.fields.spoken("我的一", 0);
  tab.fields.spoken("我的二", 1);
  await tab.actions.use("");
  fields.productName("保温杯", 0);
  await press("optimize");
  expect(said.at(-1)).toMatch(/^提示词已保存。/);
  await press("batch");
  expect(said.at(-1)).toContain("第 3 段还是模板的台词");
  await taker.actions.segment(storedSegments()[2].id);
  fields.shotSpoken("我的三", 0);
  await press("batch");
  expect(said.at(-1)).toMatch(/^各段提示词已就绪/);
});

test("the parts of a film have one shape, and a script for another product drops the frames of the old one", async () => {
  const { applyTemplate, fields, press, viralStudio, mirabo } = start();
  await applyTemplate(TEMPLATE, "");
  fields.videoRatio("16:9", 0);
  fields.videoTier("480p", 0);
  fields.productName("保温杯", 0);
  const ticks: boolean[] = [];
  for (const [name, points] of [
    ["保温杯", ""],
    ["保温杯", "轻。"],
    ["雨伞", "轻。"],
  ]) {
    fields.productName(name, 0);
    fields.sellingPoints(points, 0);
    const following = ticks.length === 1 ? undefined : [part("二"), part("三")];
    viralStudio.adaptPrompt.mockResolvedValueOnce(ok({ ...part("一"), following }));
    await press("adapt");
    if (ticks.length === 0) {
      mirabo.image.mockResolvedValueOnce({ files: [{ mediaUrl: "frame" }] });
      fields.keyframePrompt("杯子", 0);
      await press("keyframe");
    }
    ticks.push(storedDraft().data.generatedImages[0].checked);
  }
  expect(ticks).toEqual([true, true, false]);
  await press("optimize", "quote", "confirm", "next", "optimize", "quote", "confirm");
  expect(mirabo.video.mock.calls.map(([{ ratio, resolution }]) => [ratio, resolution])).toEqual([
    ["16:9", "480p"],
    ["16:9", "480p"],
  ]);
});

test("a script that was written for what the product was before is not called ready", async () => {
  const { applyTemplate, fields, press, viralStudio, said } = start();
  await applyTemplate(TEMPLATE, "");
  fields.productName("保温杯", 0);
  viralStudio.adaptPrompt.mockResolvedValueOnce(
    ok({ ...part("保温杯一"), following: [part("保温杯二"), part("保温杯三")] }),
  );
  await press("adapt", "batch");
  expect(said.at(-1)).toMatch(/^各段提示词已就绪/);
  fields.productName("雨伞", 0);
  await press("batch");
  expect(said.at(-1)).toContain("第 1、2、3 段还是改商品资料之前的台词");
  fields.productName("保温杯", 0);
  await press("batch");
  expect(said.at(-1)).toMatch(/^各段提示词已就绪/);
});

test("a segment whose film failed is unsent again: it can be ordered anew, and is rewritten with the others", async () => {
  const { applyTemplate, fields, press, viralStudio, mirabo } = start();
  await applyTemplate(TEMPLATE, "");
  fields.productName("保温杯", 0);
  mirabo.task.mockResolvedValue({ state: "failed" });
  await press("optimize", "quote", "confirm");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(jobs()[0].state).toBe("failed");
  await press("adapt");
  expect(viralStudio.adaptPrompt.mock.calls[0][0].following).toHaveLength(2);
});

test("a source that cannot be cut still gives its drafts, and says so last", async () => {
  const { applyTemplate, videoTools, said } = start();
  videoTools.slice.mockResolvedValueOnce({ ok: false });
  await applyTemplate(TEMPLATE, "带入了");
  expect([said.at(-1), storedDraft().data.useRefVideo]).toEqual([
    expect.stringMatching(/^裁切原片参考失败，已按原片分镜创建草稿/),
    false,
  ]);
});

test("a refused film leaves its confirmation, and a wide one is sent as wide", async () => {
  const { applyTemplate, fields, press, mirabo } = start();
  await applyTemplate(TEMPLATE, "");
  fields.videoRatio("21:9", 0);
  mirabo.video.mockRejectedValueOnce({ code: "BUSY", message: "忙" });
  await press("optimize", "quote", "confirm");
  expect(jobs()).toEqual([]);
  await press("confirm", "confirm");
  expect(mirabo.video.mock.calls.map(([{ orientation }]) => orientation)).toEqual(["landscape", "landscape"]);
  expect(jobs()).toMatchObject([{ taskId: "task", state: "queued" }]);
});

test("nothing is sent that cannot be noted first", async () => {
  const { applyTemplate, press, mirabo } = start();
  await applyTemplate(TEMPLATE, "");
  await press("optimize", "quote");
  const full = vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  await press("confirm");
  full.mockRestore();
  expect(mirabo.video).not.toHaveBeenCalled();
});

test("a submission of which the program knows nothing after a crash says so, and frees its segment", async () => {
  const before = start();
  await before.applyTemplate(TEMPLATE, "");
  before.mirabo.video.mockReturnValueOnce(later());
  await before.press("optimize", "quote");
  void before.press("confirm");
  expect(storedDraft().submittedSignature).not.toBe("");
  vi.clearAllTimers();
  start();
  await vi.advanceTimersByTimeAsync(0);
  expect([jobs()[0].error, storedDraft().submittedSignature]).toEqual([
    expect.stringContaining("用量明细"),
    "",
  ]);
});

test.each([
  [{ state: "succeeded", files: [{ mediaUrl: "film" }] }, { state: "succeeded", videoUrl: "film" }, 1],
  [{ state: "succeeded", files: [] }, { state: "failed", error: "任务已完成但没有取到成片文件" }, 0],
  [{ state: "error" }, { state: "failed", error: "生成失败" }, 0],
])("a task that answers %j settles as %j", async (task, settled, acknowledged) => {
  write("jobs", [job({})]);
  const { mirabo, generations } = start();
  mirabo.task.mockResolvedValue(task);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([jobs(), mirabo.task.mock.calls.length, generations.ack.mock.calls.length]).toMatchObject([
    [settled],
    1,
    acknowledged,
  ]);
});

test("a slow query is not overtaken, and does not take back a film that came meanwhile", async () => {
  write("jobs", [job({})]);
  const { mirabo, ledger } = start();
  const slow = later();
  mirabo.task.mockReturnValue(slow);
  await vi.advanceTimersByTimeAsync(20_000);
  ledger.hear({ job: { nodeId: "j", state: "succeeded", result: { files: [{ mediaUrl: "film" }] } } });
  slow.answer({ state: "running" });
  await vi.advanceTimersByTimeAsync(0);
  expect([jobs()[0].state, mirabo.task.mock.calls.length]).toEqual(["succeeded", 1]);
});

test("a paid keyframe goes to the segment that asked, unticked when its photos have changed, also after a failed download", async () => {
  const { applyTemplate, fields, dropped, press, mirabo } = start();
  fields.keyframePrompt("杯子", 0);
  mirabo.image.mockRejectedValueOnce({ code: "DOWNLOAD", message: "断了", recoveryId: "r" });
  await press("keyframe");
  const picture = later();
  mirabo.recoverImage.mockReturnValueOnce(picture);
  const drawing = press("keyframe");
  await dropped!(["new.image"]);
  await applyTemplate(TEMPLATE, "");
  picture.answer({ files: [{ mediaUrl: "frame" }] });
  await drawing;
  expect([storedSegments()[0].data.generatedImages, storedDraft().data.generatedImages]).toMatchObject([
    [{ src: "frame", checked: false }],
    [],
  ]);
  expect([mirabo.image.mock.calls.length, mirabo.imagesLanded.mock.calls.length]).toEqual([1, 1]);
});

test("a take whose page lost the program reaches its segment all the same", async () => {
  const { fields, press, mirabo, ledger } = start();
  fields.audioScript("你好", 0);
  mirabo.audio.mockRejectedValueOnce({ message: "连接已断开", isCutOff: true });
  await press("take");
  const [{ client }] = mirabo.audio.mock.calls[0];
  ledger.jobs = [{ ...client, state: "succeeded", result: { files: [{ mediaUrl: "take" }] } }];
  await vi.advanceTimersByTimeAsync(20_000);
  expect(storedDraft().data.generatedAudios).toMatchObject([{ src: "take", text: "你好" }]);
});

test("stored materials of the wrong kind are left out", () => {
  write("materials", {
    productName: 7,
    sellingPoints: "轻",
    presenterMode: "character",
    presenter: {},
    productImages: [null, { src: "a" }],
  });
  expect(storedDraft().data).toMatchObject({
    productName: "",
    sellingPoints: "轻",
    presenterMode: "hands-only",
    productImages: [{ src: "a" }],
  });
});

test("an enlargement that ends after another video was loaded leaves that one alone", async () => {
  const { workshop, videoTools, ...taker } = start();
  const tab = createDeconstructTab(workshop, { ...taker, saved() {} });
  const enlarged = later();
  videoTools.upscale.mockReturnValueOnce(enlarged);
  await tab.dropped!(["first.video"]);
  const enlarging = tab.actions.upscale("");
  await tab.dropped!(["second.video"]);
  enlarged.answer(ok({ mediaUrl: "large" }));
  await enlarging;
  expect(tab.markup().text).toContain('src="second.video"');
});

test("a film whose cast nobody recognised is no success", async () => {
  const { workshop, videoTools, said, ...taker } = start();
  const tab = createDeconstructTab(workshop, { ...taker, saved() {} });
  await tab.dropped!(["film.video"]);
  videoTools.splitAll.mockResolvedValueOnce(ok({ note: "画面识别失败" }));
  await tab.actions.run("");
  expect(said.at(-1)).toBe("画面识别失败");
  await tab.actions.run("");
  expect(said.at(-1)).toMatch(/^视频拆解完成/);
});

test("the button that hands over a template works until the cuts are there", async () => {
  const { workshop, videoTools, said, ...taker } = start();
  const tab = createDeconstructTab(workshop, { ...taker, saved() {} });
  await tab.dropped!(["film.video"]);
  await tab.actions.run("");
  const isWorking = () => /data-act="use"[^>]* disabled/.test(tab.markup().text);
  const cuts = later();
  videoTools.slice.mockReturnValueOnce(cuts);
  const using = tab.actions.use("");
  expect([isWorking(), said.at(-1)]).toEqual([true, "正在裁切原片参考…"]);
  cuts.answer({ ok: false });
  await using;
  expect([isWorking(), said.at(-2)]).toEqual([false, "→ studio"]);
});

test("nothing that costs is asked for before somebody has signed in", async () => {
  const { workshop, videoTools, fields, press, mirabo, viralStudio, ...taker } = start();
  const deconstruct = createDeconstructTab(workshop, { ...taker, saved() {} });
  await deconstruct.dropped!(["film.video"]);
  fields.productName("杯子", 0);
  fields.keyframePrompt("杯子", 0);
  fields.audioScript("你好", 0);
  const asked = vi.spyOn(workshop.shell, "requireModelLogin").mockReturnValue(false);
  await deconstruct.actions.run("");
  await press("adapt", "keyframe", "take");
  expect(asked).toHaveBeenCalledTimes(4);
  for (const paid of [videoTools.splitAll, viralStudio.adaptPrompt, mirabo.image, mirabo.audio])
    expect(paid).not.toHaveBeenCalled();
});
