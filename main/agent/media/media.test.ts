/*
 * Runs the agent's media operations against a mock canvas and mock film tools, and checks what
 * they send and what they answer. Splitting and exchange are the real factories, working on a
 * temporary media folder, and one test cuts real films with ffmpeg. Nodes, recorded calls and the
 * refuse text are shared by all tests: beforeEach resets calls, events and refuse, but a test that
 * pushes nodes has to take them out again. The mock canvas numbers new ids by the writes so far,
 * so an expected n1 or n2 depends on the order of writes.
 */
import { mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { fieldsOf } from "../../../common/values";
import { runProgram } from "../../base/run-program";
import type { ToolArgs, ToolResult } from "../../base/tools/record";
import { MediaError } from "../../media/errors";
import { createExchange } from "../../media/exchange";
import { createVideoSplit } from "../../video/split";
import { filmTools } from "../../video/video.fixture";
import type { AgentContext } from "../types";
import { createMediaAgentTools, createVideoAgentOps } from ".";

const root = mkdtempSync(join(tmpdir(), "kelvo-agent-media-"));
const mediaDir = join(root, "media");
mkdirSync(mediaDir);
const at = (name: string) => `kelvo-media://media/${name}`;
/**
 * One shape serves for films, clips and pictures, and mostly no such file exists on disk. The 4
 * seconds are the length that later sums start from.
 */
const made = (name: string) => ({
  mediaUrl: at(name),
  name,
  bytes: 9,
  durationSec: 4,
  width: 64,
  height: 36,
});

/**
 * Films belong to group g unless told otherwise; more is spread last, so a test can override the
 * place, the state or the group.
 */
const film = (id: string, x: number, y: number, more: object = {}) => {
  const place = { parentId: "g", x, y, width: 160, height: 90 };
  return {
    id,
    type: "video",
    title: id,
    src: at(`${id}.mp4`),
    hasSrc: true,
    status: "ready",
    ...place,
    ...more,
  };
};
/**
 * The list order differs from the reading order: a and b lie 4 apart in height and read as one row
 * from left to right, c follows 100 below. The node called late has no file yet, and old names its
 * file by a plain path inside the media folder.
 */
const nodes: Record<string, any>[] = [
  film("c", 0, 100),
  film("b", 400, 0),
  film("a", 0, 4),
  film("late", 0, 200, { src: "", hasSrc: false, status: "generating" }),
  { id: "text", type: "text", title: "剧本" },
  { id: "theft", type: "video", title: "x", src: join(root, "secret.mp4") },
  { id: "escape", type: "video", title: "x", src: join(mediaDir, "../secret.mp4") },
  { id: "old", type: "video", title: "x", src: join(mediaDir, "old.mp4") },
  { id: "link", type: "link", title: "链接", url: "https://v.example/1" },
  { id: "slash", type: "image", title: "a/b:c", src: at("p.png") },
  {
    id: "live",
    type: "video",
    title: "湖 · Live 实况",
    src: at("p.png"),
    liveOutputs: ["湖.jpg", "湖.mov"].map((name) => ({ name, mediaUrl: at(name) })),
  },
];

/**
 * Any text here makes canvas_write_node fail with it as the error; the other canvas tools go on
 * answering.
 */
let refuse = "";
const calls: { tool: string; args: any; workspace: unknown }[] = [];
/**
 * Gives the arguments of one tool's calls in order. Refused writes are among them, since a call is
 * recorded before it is answered.
 */
const writes = (tool = "canvas_write_node") =>
  calls.filter((one) => one.tool === tool).map(({ args }) => args);
const canvas = {
  async call(tool: string, args: any, options: any) {
    calls.push({ tool, args, workspace: options?.workspace });
    // Lists all nodes whatever was asked, so picking those of a group is left to the operation.
    if (tool === "canvas_list_nodes") return { ok: true, data: { nodes } };
    if (tool === "canvas_write_node" && refuse) return { ok: false, error: refuse };
    // Other tools, patches and split plans included, answer with the id of the latest write; the
    // write itself is already recorded, so the first one gets n1.
    if (tool !== "canvas_get_node") return { ok: true, node_id: `n${writes().length}` };
    const data = nodes.find(({ id }) => id === args.id);
    return data ? { ok: true, data } : { ok: false, error: `找不到节点 ${args.id}` };
  },
};

/**
 * Each tool answers at once with fixed facts. Note that probe says 30 seconds for any film, which
 * is where open-ended cuts end in the tests below.
 */
const videoTools = {
  stitchClips: vi.fn(async (_: any) => ({ ...made("all.mp4"), audioMuxed: true, audioSec: 4 })),
  watermark: vi.fn(async () => made("marked.mp4")),
  colorAdjust: vi.fn(async (_: any) => made("coloured.mp4")),
  sliceSegments: vi.fn(async (_: any) => ({ clips: [made("cut.mp4")] })),
  scanShots: vi.fn(async () => ({ cuts: [4.2, 9], durationSec: 12.5, width: 64, height: 36 })),
  whiteModelRef: vi.fn(async () => ({ ...made("white.mp4"), width: 1080, height: 1920 })),
  extractFrame: vi.fn(async ({ time }: any) => ({ mediaUrl: at(`${time}.png`), name: "f", bytes: 1, time })),
  transcribe: vi.fn(),
  probe: vi.fn(async () => ({ durationSec: 30, width: 64, height: 36, hasAudio: true })),
};
/**
 * The probe of a link gives no length, so the length of a downloaded film comes from the film
 * tools' probe. Exchange is the real one, so exports write files.
 */
const mediaTools = {
  probe: vi.fn(
    async (_: any): Promise<any> => ({ ok: true, via: "page", platform: "抖音", title: "猫", author: "甲" }),
  ),
  download: vi.fn(async (_: any): Promise<any> => ({ ...made("cat.mp4"), title: "猫" })),
  muxReferenceAudio: vi.fn(),
  ...createExchange({
    // The dialogs answer like a user who closes them, so an export that has to ask for a place
    // ends as cancelled.
    mediaDir: () => mediaDir,
    dialogs: { pickFiles: async () => [], pickFolder: async () => null, saveFile: async () => null },
    userFolder: async () => root,
  }),
};
/**
 * The answer comes wrapped in a fenced block, as models often write it, and has to be unwrapped
 * before its roles and scenes can be read.
 */
const describeFrames = vi.fn(async () => ({
  text: '```json\n{"roles":[{"name":"老板"}],"scenes":[{"name":"店里"}]}\n```',
  model: "eyes",
  credits: 1,
}));
const videoSplit = createVideoSplit({
  videoTools: videoTools as any,
  describeFrames,
  materials: { localMediaPath: () => null },
  checkFaces: async () => null,
});
const ops = {
  ...createVideoAgentOps({ videoTools: videoTools as any, videoSplit }),
  ...createMediaAgentTools(mediaTools as any, videoTools as any),
};

const events: any[] = [];
/**
 * A new object for each run, with more spread last, so a test can swap the canvas or add a signal
 * for its own run only.
 */
const context = (more: object = {}) =>
  ({
    canvas,
    mediaDir,
    workspace: "片子",
    callId: "call-1-1",
    emit: (e: any) => events.push(e),
    ...more,
  }) as any;
const run = (name: keyof typeof ops, args: ToolArgs, more?: object): Promise<ToolResult> =>
  ops[name](args, context(more) as AgentContext);

beforeEach(() => {
  refuse = "";
  calls.length = 0;
  events.length = 0;
  // Forgets recorded calls but keeps the implementations given to vi.fn, without which the tools
  // would answer undefined.
  vi.clearAllMocks();
});

describe("films of the canvas", () => {
  it("of a group are joined as they are read, and what is not made yet is told", async () => {
    // The named node old is not in the group, so it is added after the group's films instead of
    // choosing among them.
    const result = await run("stitchClips", { group_id: "g", node_ids: ["old"], transition: "fade" });
    const [request] = videoTools.stitchClips.mock.calls[0];
    expect(request.clips.map(({ url }: any) => url)).toEqual([
      ...["a", "b", "c"].map((id) => at(`${id}.mp4`)),
      join(mediaDir, "old.mp4"),
    ]);
    // The word fade reaches the tool as an overlap in seconds.
    expect(request.transition).toBe(0.35);
    expect(result).toMatchObject({
      ok: true,
      node_id: "n1",
      data: { clipCount: 4, skipped_unfinished: ["late"] },
    });
    expect(writes()).toMatchObject([
      { src: at("all.mp4"), status: "ready", derivedFrom: "g", joinedFrom: ["a", "b", "c", "old"] },
    ]);
    expect(events[0]).toMatchObject({ type: "agent:tool_progress", id: "call-1-1", phase: "running" });
  });

  it("of a group that are named are joined alone, in the order in which they are", async () => {
    // Here c and a are members of the group, so naming them picks them: b is left out, late is not
    // mentioned, and the order given beats the reading order.
    const result = await run("stitchClips", { group_id: "g", node_ids: ["c", "a", "old"] });
    expect(result.data).toMatchObject({ clip_node_ids: ["c", "a", "old"] });
    expect(result.data).not.toHaveProperty("skipped_unfinished");
  });

  describe("of a planned film", () => {
    const request = {
      clips: [{ url: at("a.mp4"), span: 3 }],
      audioUrl: at("read.mp3"),
      keepClipAudio: false,
    };
    // What the canvas answers when asked how the group is to be joined: a ready request for the
    // film tools, and the parts that must be sent back with the finished film.
    const planned = {
      group_id: "g",
      clips: ["a"],
      reading: "read",
      isWhole: true,
      parts: "[a]",
      notes: ["旧"],
      request,
    };
    const card = { node_id: "card", data: { title: "成片" } };
    // Hides the path function of the same name within this describe. The answers are handed out
    // one for each question about the plan, and landed is the reply once the film is brought.
    const join = (args: object, answers: object[] = [{ data: planned }], landed: object = card) => {
      const film = {
        call: async (tool: string, given: any, options: any) => {
          // Asked first so that the call is recorded; its answer is then replaced for
          // canvas_join_film only.
          const answer = await canvas.call(tool, given, options);
          if (tool !== "canvas_join_film") return answer;
          return { ok: true, ...(given.film ? landed : answers.shift()) };
        },
      };
      return run("stitchClips", { group_id: "g", ...args }, { canvas: film });
    };

    it("are joined as its button does it, on its card", async () => {
      const result = await join({ transition: "cut" });
      expect(videoTools.stitchClips.mock.calls[0][0]).toMatchObject(request);
      // The second call brings the film: the first one asked for the plan. No ordinary node is
      // written, because the card takes the film.
      expect(writes("canvas_join_film")[1]).toMatchObject({
        parts: "[a]",
        film: { mediaUrl: at("all.mp4") },
      });
      expect(writes()).toEqual([]);
      const data = { title: "成片", clip_node_ids: ["a"], note: "旧", skipped_unfinished: ["late"] };
      expect(result).toMatchObject({ ok: true, node_id: "card", data });
    });

    // Each wish departs from the plan, so the film no longer belongs on the card. It gets a node
    // of its own, while the rest of the planned request is kept.
    it.each<[string, object, object]>([
      ["a transition", { transition: "fade" }, { transition: 0.35 }],
      ["a size", { width: 720, height: 1280 }, { width: 720 }],
      ["the sound of its clips", { keep_clip_audio: true, audio_node_id: "read" }, { keepClipAudio: true }],
    ])("stand beside it with %s of one's own, and keep its lines", async (_, wish, sent) => {
      await join(wish);
      expect(videoTools.stitchClips.mock.calls[0][0]).toMatchObject({ ...request, ...sent });
      expect(writes()).toMatchObject([{ derivedFrom: "g", joinedFrom: ["a", "read"] }]);
    });

    it("stand on a card of their own when its film has gone meanwhile", async () => {
      // The film is made by the time the canvas refuses it, so it goes to a new node instead of
      // being lost.
      const result = await join({}, undefined, { ok: false, error: "编组已经不在" });
      expect(writes()).toMatchObject([{ src: at("all.mp4"), joinedFrom: ["a", "read"] }]);
      expect(result).toMatchObject({ ok: true, node_id: "n1" });
    });

    it("have their own sound alone when that is wanted, and that is told", async () => {
      // This plan holds notes but no request, so the three finished films of the group are joined
      // in the ordinary way, and the note is passed on.
      const result = await join({ keep_clip_audio: true }, [{ data: { notes: ["只有各段原声"] } }]);
      expect(videoTools.stitchClips.mock.calls[0][0]).toMatchObject({ audioUrl: "", keepClipAudio: true });
      expect(result.data).toMatchObject({ clipCount: 3, note: "只有各段原声" });
    });

    it("wait for its narration, and are not joined before it was bought", async () => {
      // An answer with awaited means the narration is still being made: the operation asks again
      // and goes on with the second answer.
      expect(await join({}, [{ data: { awaited: "read" } }, { data: planned }])).toMatchObject({ ok: true });
      // The join above has already called the tool, so its record must go before the check that it
      // was not called.
      videoTools.stitchClips.mockClear();
      expect(await join({}, [{ ok: false, error: "旁白还没有念" }])).toMatchObject({
        ok: false,
        error: "旁白还没有念",
      });
      expect(videoTools.stitchClips).not.toHaveBeenCalled();
    });
  });

  it("are followed in their own shape", async () => {
    await run("whiteModel", { node_id: "a" });
    // The ratio comes from the film that was made, 1080 by 1920, and not from the wide source.
    expect(writes()).toMatchObject([{ kind: "video", ratio: "1080:1920", refVideos: [{ durationSec: 4 }] }]);
  });

  it("stay in the project in which the work began", async () => {
    const moving = context();
    // The workspace changes while the film is being joined. The node written afterwards must still
    // carry the old name, so it has to be taken when the work begins.
    videoTools.stitchClips.mockImplementationOnce(async () => {
      moving.workspace = "别的";
      return { ...made("all.mp4"), audioMuxed: true, audioSec: 4 };
    });
    await ops.stitchClips({ node_ids: ["a", "b"] }, moving);
    expect(new Set(calls.map(({ workspace }) => workspace))).toEqual(new Set(["片子"]));
  });

  it.each([
    ["text", "「剧本」是 text，不是 video/link 类型"],
    ["late", "「late」还没有可用的本地媒体（尚未生成完成）"],
    ["link", "「链接」还没有可用的本地媒体（请先解析该链接）"],
    ["gone", "找不到节点 gone"],
    ["theft", "「x」的文件不在媒体库里，请先导入"],
    ["escape", "「x」的文件不在媒体库里，请先导入"],
  ])("are read only when they are films of the media folder: %s", async (id, error) => {
    // The good film a comes first, so this also shows that one bad node stops the join before any
    // work. A film named by id must be finished; in a group, late was merely skipped.
    expect(await run("stitchClips", { node_ids: ["a", id] })).toMatchObject({ ok: false, error });
    expect(videoTools.stitchClips).not.toHaveBeenCalled();
  });

  it.each([
    ["audio", { status: "ready", src: at("speech.wav") }, { ok: true }],
    ["audio", { status: "error", error: "额度已用完" }, { ok: false, error: "「旁白」没有做成：额度已用完" }],
    ["video", { status: "ready", src: at("speech.wav") }, { ok: true }],
  ])(
    "wait for a speech, or from the phone for a film of any message, that is still being made: %s, %j",
    async (type, outcome, answer) => {
      const speech = { id: "new", type, title: "旁白", status: "generating" };
      // The first look finds the node still generating, the second its outcome, which then stays
      // for all further looks.
      const looks = [speech, { ...speech, ...outcome }];
      const spoken = {
        call: async (tool: string, args: any, options: any) =>
          tool === "canvas_get_node" && args.id === "new"
            ? { ok: true, data: looks.length > 1 ? looks.shift() : looks[0] }
            : canvas.call(tool, args, options),
      };
      const wish = type === "audio" ? { node_ids: ["a"], audio_node_id: "new" } : { node_ids: ["new"] };
      // Only the film case gets a set in the context; the speech is waited for without one.
      const films = type === "video" ? new Set<string>() : undefined;
      expect(await run("stitchClips", wish, { canvas: spoken, films })).toMatchObject(answer);
      const sent = videoTools.stitchClips.mock.calls.map(([{ audioUrl, clips }]) => audioUrl || clips[0].url);
      expect(sent).toEqual(answer.ok ? [at("speech.wav")] : []);
    },
  );

  it.each([
    ["a line for each clip", "清晨\n上午", ["清晨", "上午"]],
    [
      "several lines for each, in one piece",
      "清晨\n老街醒了\n\n上午\n人多了",
      ["清晨\n老街醒了", "上午\n人多了"],
    ],
    ["other lines", "清晨\n上午\n晚上", undefined],
    ["no words", "", undefined],
  ])("have a narration with %s begin anew with each, or play as it was read", async (_, prompt, texts) => {
    nodes.push({ id: "narration", type: "audio", src: at("read.mp3"), prompt });
    nodes.push(film("first", 0, 0, { durationSec: 5.04 }), film("second", 0, 0, { durationSec: 4 }));
    await run("stitchClips", { node_ids: ["first", "second"], audio_node_id: "narration", transition: 0.5 });
    // Taken out before the checks, so that a failing one does not leave three nodes to the tests
    // that follow.
    nodes.splice(-3);
    const [{ trackLines }] = videoTools.stitchClips.mock.calls[0];
    // The second clip begins at 5.04 - 0.5 = 4.54, as the transition lets the clips overlap. Three
    // lines for two clips match nothing, so no lines are sent and the reading plays through.
    expect(trackLines).toEqual(texts?.map((text, clip) => ({ text, at: [0, 4.54][clip] })));
  });

  it.each([
    ["the end of a voice-over", 8.1, 4.1],
    ["no breath of silence", 4.05, undefined],
  ])("tell what of the sound is not heard: %s", async (_, audioSec, soundCutSec) => {
    videoTools.stitchClips.mockResolvedValueOnce({ ...made("all.mp4"), audioMuxed: true, audioSec });
    // The sound may come from a film too: old is a video node.
    const { data } = await run("stitchClips", { node_ids: ["a"], audio_node_id: "old" });
    // The joined film lasts 4 seconds, so 8.1 seconds of sound lose 4.1. With 4.05 the rest is too
    // short to be worth telling.
    expect(fieldsOf(data).soundCutSec).toBe(soundCutSec);
  });

  it.each([
    ["read aloud", { modelId: "seed-audio" }, false],
    ["recorded on the canvas", {}, false],
    ["somebody's voice out of a film", { model: "视频原声切片" }, false],
    ["all the sound of a film", { model: "分离音轨" }, true],
    ["a file", { imported: true }, true],
  ])("have a track that is %s in front or under what is said in them", async (_, sound, trackYields) => {
    // The fields of each case decide how the track is treated; its title and file are the same
    // throughout.
    nodes.push({ id: "track", type: "audio", title: "声音", src: at("track.wav"), ...sound });
    await run("stitchClips", { node_ids: ["a"], audio_node_id: "track" });
    nodes.pop();
    expect(videoTools.stitchClips.mock.lastCall![0].trackYields).toBe(trackYields);
  });

  it.each<[string, object, boolean]>([
    ["waves", { prompt: "海浪拍岸" }, true],
    ["people who keep silent", { prompt: "两人走过老街，没有人说话" }, true],
    ["people who shall keep silent", { prompt: "人物不要说话，只有环境音" }, true],
    ["people who never open their mouths", { prompt: "老街，全程无人开口说话，只有雨声" }, true],
    ["somebody who is hushed", { prompt: "别说话，安静地看雪" }, true],
    ["somebody who cannot keep silent", { prompt: "她不得不开口说话" }, false],
    ["others who talk", { prompt: "别人在聊天，她低头吃面" }, false],
    ["a line", { prompt: "她回头：「到家了。」" }, false],
    ["a line without quotation marks", { prompt: "老板笑着说：来尝尝我们的新品豆浆" }, false],
    ["words that are only told of", { prompt: "老板站在店门口向路人介绍今天的早餐" }, false],
    ["what is commended", { prompt: "主播特别推荐这款豆浆" }, false],
    ["a farewell", { prompt: "她在站台挥手道别说再见" }, false],
    ["a line of its card", { prompt: "她回头", dialogue: "到家了。" }, false],
    ["a speech that it was made with", { prompt: "她开口", upstream: [{ id: "s", type: "audio" }] }, false],
    ["a file", { prompt: "海浪拍岸", imported: true }, false],
    ["several films with waves", { imported: true, joinedFrom: ["sea", "sea"] }, true],
    ["a film of which a part is gone", { imported: true, joinedFrom: ["sea", "gone"] }, false],
  ])("have music yield to what may be said: %s", async (_, fields, isUnspoken) => {
    const before = nodes.length;
    nodes.push({ id: "song", type: "audio", src: at("song.mp3"), imported: true });
    // The film called sea has a prompt without speech, so a film joined from it twice counts as
    // unspoken. No node is called gone, and an unknown part leaves the question open.
    nodes.push(
      film("sea", 0, 0, { parentId: "", prompt: "海浪" }),
      film("clip", 0, 0, { parentId: "", ...fields }),
    );
    await run("stitchClips", { node_ids: ["clip"], audio_node_id: "song" });
    nodes.splice(before);
    const [sent] = videoTools.stitchClips.mock.lastCall![0].clips;
    // Only an explicit false says that nobody speaks; a missing flag counts as possible speech.
    expect(sent!.isSpoken === false).toBe(isUnspoken);
  });

  it("are not made before a node shows them", async () => {
    refuse = "画布响应超时";
    const result = await run("editLocal", { node_id: "a", action: "watermark", text: "猫" });
    // The film exists although its node was refused, so the error must name its address or nobody
    // could find it.
    expect(result).toMatchObject({ ok: false, error: expect.stringContaining(at("marked.mp4")) });
  });

  it("keep the pictures that found a place when another did not", async () => {
    const grab = videoTools.extractFrame.getMockImplementation()!;
    // The first picture lands as usual. The second turns the refusal on while it is being taken,
    // so just its own write fails and the answer stays ok with a warning.
    videoTools.extractFrame.mockImplementationOnce(grab).mockImplementationOnce((request) => {
      refuse = "画布响应超时";
      return grab(request);
    });
    const result = await run("extractFrame", { node_id: "a", times: [1, 2] });
    expect(result).toMatchObject({
      ok: true,
      data: {
        node_ids: ["n1"],
        frames: [{ node_id: "n1" }, { node_id: "", mediaUrl: at("2.png") }],
        warning: refuse,
      },
    });
  });

  it("take colours as shares or percent", async () => {
    await run("editLocal", {
      node_id: "a",
      action: "color",
      brightness: 50,
      contrast: -100,
      saturation: 0.2,
    });
    // Values beyond the range of a share are read as percent: 50 becomes 0.5 and -100 becomes -1,
    // while 0.2 stays as it is.
    expect(videoTools.colorAdjust.mock.calls[0][0]).toMatchObject({
      brightness: 0.5,
      contrast: -1,
      saturation: 0.2,
    });
    // Every plain object inherits toString, so looking the action up by name alone would find a
    // function here.
    expect((await run("editLocal", { node_id: "a", action: "toString" })).error).toMatch(/^不支持/);
    // 「剪掉前三秒」
    await run("editLocal", { node_id: "a", action: "slice", start: 3 });
    // With no end given the slice runs to the 30 seconds that the probe reports.
    expect(videoTools.sliceSegments.mock.lastCall![0].segments).toEqual([{ start: 3, end: 30 }]);
  });

  it.each([
    ["editLocal", "a.mp4", { node_id: "a", action: "slice", start: 1 }],
    ["resolveVideoLink", "cat.mp4", { url: "https://v.example/1", trim_start: 1 }],
  ] as const)("still have their sound when %s cuts them", async (operation, name, args) => {
    const real = filmTools();
    // Two seconds of a test picture with a tone, so that there is a sound to lose.
    const both = ["-f", "lavfi", "-i", "testsrc=size=64x64:duration=2[out0];sine=duration=2[out1]"];
    await runProgram("ffmpeg", [...both, join(real.mediaDir, name)]);
    // Only the cutting is real. The mock probe still says 30, so the cut asks for 1 to 30 of a 2
    // second film, and 1 second remains.
    videoTools.sliceSegments.mockImplementationOnce(real.tools.sliceSegments);
    await run(operation, args);
    const { src } = writes().at(-1);
    expect(await real.tools.probe({ url: src })).toMatchObject({ durationSec: 1, hasAudio: true });
  });

  it("are split into shots, with who plays in them", async () => {
    const result = await run("splitStoryboard", { node_id: "a" });
    const [plan] = writes("canvas_apply_split_plan");
    // Two cuts in 12.5 seconds make three shots, the last running to the end of the film.
    expect(plan.frames.map(({ start, end }: any) => [start, end])).toEqual([
      [0, 4.2],
      [4.2, 9],
      [9, 12.5],
    ]);
    expect(plan.cast).toMatchObject({ roles: [{ name: "老板" }], scenes: [{ name: "店里" }] });
    expect(result).toMatchObject({ ok: true, credits: 1, data: { shotCount: 3 } });
    describeFrames.mockClear();
    // Without describing, nothing is paid and no model is asked; a role with a made-up name stands
    // in for the cast.
    const free = await run("splitStoryboard", { node_id: "a", describe: false });
    expect([free.credits, fieldsOf(fieldsOf(free.data).cast).roles]).toEqual([
      0,
      [{ name: "角色 A", frames: [1] }],
    ]);
    expect(describeFrames).not.toHaveBeenCalled();
  });
});

it("words that were paid for reach the canvas although the run was stopped", async () => {
  const stop = new AbortController();
  // The promise sets its resolve function here, so the test decides when the transcript arrives.
  let answer: (heard: object) => void = () => undefined;
  videoTools.transcribe.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const listening = run("transcribe", { node_id: "a", save_text_node: false }, { signal: stop.signal });
  // Stopping must wait until the tool was called; before that there would be no paid work to
  // rescue.
  await vi.waitFor(() => expect(videoTools.transcribe).toHaveBeenCalled());
  stop.abort();
  expect(await listening).toMatchObject({ ok: false, code: "CANCELLED" });
  answer({ text: "你好", segments: [{ start: 0, end: 1.25, text: "你好", words: [] }], credits: 2 });
  // The tool has already answered as cancelled, yet the late words are written, even with
  // save_text_node false.
  await vi.waitFor(() => expect(writes()).toHaveLength(1));
  // Times are shown with one decimal, so 1.25 appears as 1.3.
  expect(writes()[0].content).toBe("你好\n\n--- 时间轴 ---\n[0.0s–1.3s] 你好");
});

describe("a share link", () => {
  // Counts patches only. A new link node is created as parsing, so its list begins with ready,
  // while a reused node shows parsing first.
  const statuses = () => writes("canvas_patch_node").map(({ status }) => status);

  it("becomes a film beside its own node", async () => {
    const result = await run("resolveVideoLink", { url: "看 https://v.example/1", trim_start: 5 });
    expect(writes()).toMatchObject([
      { kind: "link", status: "parsing" },
      { kind: "video", src: at("cut.mp4"), derivedFrom: "n1" },
    ]);
    // The link was given without an end, so the cut runs from 5 to the probed 30.
    expect(videoTools.sliceSegments.mock.calls[0][0].segments).toEqual([{ start: 5, end: 30 }]);
    expect(statuses()).toEqual(["ready"]);
    expect(result).toMatchObject({
      ok: true,
      node_id: "n2",
      data: { trimmed: true, hasAudio: true, author: "甲" },
    });
  });

  it.each([
    ["换一个链接", "下载到空文件\n提示：换一个链接"],
    ["下载到空文件", "下载到空文件"],
  ])("says what went wrong, to the user and to the model, with the hint %s", async (hint, error) => {
    // A hint equal to the message is not said twice; any other follows it on a line of its own.
    mediaTools.download.mockRejectedValueOnce(new MediaError("下载到空文件", "EMPTY_FILE", hint));
    const result = await run("resolveVideoLink", { link_node_id: "link" });
    expect(mediaTools.probe).toHaveBeenCalledWith({ url: "https://v.example/1" });
    expect(statuses()).toEqual(["parsing", "error"]);
    expect(result).toMatchObject({
      ok: false,
      node_id: "link",
      error,
      data: { code: "EMPTY_FILE", link_node_id: "link" },
    });
  });

  it("to a note of pictures gives up to twenty of them", async () => {
    const images = Array.from({ length: 25 }, (_, index) => made(`${index}.jpg`));
    mediaTools.download.mockResolvedValueOnce({ ...images[0], kind: "image", images, title: "笔记" });
    const { data } = await run("resolveVideoLink", { url: "https://x.example/1" });
    // The link node is the first of the 21 writes, so index 20 is the twentieth and last picture.
    expect([fieldsOf(data).count, writes().length, writes()[20].title]).toEqual([20, 21, "笔记 (20)"]);
  });
});

it("exports a photo that moves as the files that phones take", async () => {
  // Each file holds its own name, so reading a copy tells which file it came from.
  for (const name of ["p.png", "湖.jpg", "湖.mov"]) writeFileSync(join(mediaDir, name), name);
  const home = join(root, "phone");
  mkdirSync(home);
  const save = (args: object) => run("exportMedia", { node_id: "live", ...args }, { workspaceRoot: home });
  // A path ending in a slash is a folder and takes both halves, photo and clip; the answer names
  // the photo.
  expect(await save({ target_path: "湖/" })).toMatchObject({ ok: true, data: { name: "湖.jpg" } });
  expect(["湖.jpg", "湖.mov"].map((name) => readFileSync(join(home, "湖", name), "utf8"))).toEqual([
    "湖.jpg",
    "湖.mov",
  ]);
  // Asking for a png by name gives the still picture alone, under that name.
  expect(await save({ target_path: "静止/湖.png" })).toMatchObject({ data: { name: "湖.png" } });
  expect(await save({})).toEqual({ ok: false, error: "用户取消了导出", code: "user_rejected" });
});

it("exports a file to where it was asked for, and never over another", async () => {
  writeFileSync(join(mediaDir, "p.png"), "picture");
  const home = join(root, "folder");
  mkdirSync(home);
  const save = (args: object, more: object = {}) =>
    run("exportMedia", { node_id: "slash", ...args }, { workspaceRoot: home, ...more });
  // The slash and colon of the title would not do in a file name and become dashes; the extension
  // comes from the file.
  const usual = join(home, "exports/a-b-c.png");
  // With nobody to ask, the file goes to the exports folder without a dialog. Its 7 bytes are the
  // word picture.
  expect(await save({}, { unattended: true })).toMatchObject({
    ok: true,
    data: { filePath: usual, bytes: 7 },
  });
  writeFileSync(usual, "mine");
  expect(await save({}, { unattended: true })).toMatchObject({ ok: false, code: "EXISTS" });
  expect(readFileSync(usual, "utf8")).toBe("mine");
  expect(await save({ target_path: "new/cat.png" })).toMatchObject({
    data: { filePath: join(home, "new/cat.png") },
  });
  // A name without an extension gets that of the source file.
  expect(await save({ target_path: "母亲节海报" })).toMatchObject({
    data: { filePath: join(home, "母亲节海报.png") },
  });
  expect(await save({ target_path: "samples/" })).toMatchObject({
    data: { filePath: join(home, "samples/a-b-c.png") },
  });
  // The home folder is read from HOME or USERPROFILE depending on the platform, so both point to
  // the temporary folder.
  vi.stubEnv("HOME", root);
  vi.stubEnv("USERPROFILE", root);
  expect(await save({ target_path: "~/Pictures/" })).toMatchObject({
    data: { filePath: join(root, "Pictures/a-b-c.png") },
  });
  vi.unstubAllEnvs();
  // As text, door/cat.png stays inside the workspace, but the link leads out of it, so comparing
  // paths alone would not notice.
  symlinkSync(mediaDir, join(home, "door"));
  for (const target_path of ["../cat.png", "door/cat.png"]) {
    expect((await save({ target_path })).error).toMatch(/^target_path 不能离开/);
  }
  expect(await save({})).toEqual({ ok: false, error: "用户取消了导出", code: "user_rejected" });
});
