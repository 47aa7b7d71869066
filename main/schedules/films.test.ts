/*
 * Checks how planned shots are paid for, sent in order and joined into one film. Each test builds
 * its own world with a rig of faked tools and canvas, then starts the maker with a credit limit
 * and a list of tool call records that name the shots. The fakes share one table of references,
 * which the canvas writes and the price estimate reads, so connecting a voice can change what a
 * shot costs. What comes back is compared with the calls that the faked tools received.
 */
import { expect, it, vi } from "vitest";
import type { ToolCallRecord } from "../../common/records/agent";
import type { SchedulePipeline } from "../../common/records/schedules";
import type { Fields } from "../../common/values";
import type { ToolArgs, ToolDefinition, ToolResult } from "../base/tools/record";
import { createFilmMaker } from "./films";
import { buildTask } from "./tasks";

const call = (node_id: string) => ({ tool: "generate_video", ok: true, node_id }) as ToolCallRecord;
const film: ToolResult = { ok: true, credits: 4, data: { mediaUrl: "kelvo-media://media/a.mp4" } };

function rig({
  more = [] as string[],
  /** What the later shots are made from, beside the portrait. */
  from = {} as Record<string, string>,
  pipeline = {} as Partial<SchedulePipeline>,
  voicedPrice = 4,
  secondsLeft = null as number | null,
} = {}) {
  // The two empty videos are the shots to buy, 4 and 6 seconds long. The ready video and the text
  // node must be passed over although the records name them.
  const nodes: Record<string, object> = {
    one: { type: "video", status: "empty", videoInput: { prompt: "煎蛋", seconds: 4 } },
    two: { type: "video", status: "empty", videoInput: { prompt: "咖啡", seconds: 6 } },
    done: { type: "video", status: "ready", src: "kelvo-media://media/b.mp4" },
    text: { type: "text" },
    ...Object.fromEntries(
      more.map((id) => [
        id,
        { type: "video", upstream: ["portrait", from[id] ?? []].flat().map((id) => ({ id })) },
      ]),
    ),
  };
  // Written by the canvas fake below. An id that is missing here was never connected, while an
  // empty list means that it was connected and then taken back.
  const references: Record<string, unknown> = {};
  const extract = vi.fn(
    async (): Promise<ToolResult> => ({ ok: true, credits: 1, audio_node_ids: ["voice"] }),
  );
  const submit = vi.fn(async (): Promise<ToolResult> => film);
  const stitch = vi.fn(async (): Promise<ToolResult> => film);
  const tools: Record<string, Partial<ToolDefinition>> = {
    submit_video_node: {
      name: "submit_video_node",
      run: submit,
      // Looks the price up anew at each call, so a shot costs 4 until references are noted for it
      // and `voicedPrice` from then on.
      estimateCredits: async ({ node_id }) => (references[String(node_id)] ? voicedPrice : 4),
    },
    video_extract_voices: { name: "video_extract_voices", run: extract },
    video_stitch_clips: { name: "video_stitch_clips", run: stitch },
  };
  const makeFilms = createFilmMaker({
    registry: { get: (name) => (tools[name] as ToolDefinition) ?? null },
    canvas: {
      async call(tool: string, args: ToolArgs = {}, options) {
        // Fails every call that does not name the task's project, so a maker that forgot to pass
        // it on would find no shots.
        if (options?.workspace !== "短片") return { ok: false, error: "另一个项目" };
        const id = String(args.id);
        if (tool === "canvas_update_node") references[id] = args.append_reference_node_ids;
        if (args.action === "disconnect") references[String(args.to_id)] = [];
        return { ok: true, error: "", data: nodes[id] as Fields };
      },
    },
    services: { mediaDir: () => "" } as any,
    videoSecondsLeft: async () => secondsLeft,
    log: () => {},
  });
  const built = buildTask(
    { name: "短片", prompt: "做短片", pipeline: { autoRenderVideo: true, ...pipeline } },
    { now: Date.now(), defaultMaxCredits: 10 },
  );
  if ("error" in built) throw new Error(built.error);
  const onStep = vi.fn<(credits: number, line: string) => void>();
  // "one" and "done" are each named twice, to show that a repeated id does not buy a shot a second
  // time.
  const start = (left: number, extra: ToolCallRecord[] = []) =>
    makeFilms(
      built.task,
      [
        ...["text", "one"].map(call),
        { ...call("done"), node_ids: ["done", "two", "one", ...more] },
        ...extra,
      ],
      {
        runId: "run",
        workspace: "短片",
        signal: new AbortController().signal,
        mayGoOn: () => true,
        confirm: async () => true,
        left,
        onStep,
      },
    );
  return { start, submit, stitch, extract, references, onStep };
}

// Two shots at 4 make 8. The faked joining also answers with 4 credits, which must not be added.
// No credit is left for voices, so the report does not mention them.
it("makes the shots that the run has planned, once each, and joins them", async () => {
  const { start, submit, stitch } = rig();
  expect(await start(8)).toEqual({
    credits: 8,
    report: "2 段视频已生成，并拼成了一部。",
    error: "",
    film: "kelvo-media://media/a.mp4",
  });
  expect(submit.mock.calls.map(([args]: any) => args.node_id)).toEqual(["one", "two"]);
  expect(stitch).toHaveBeenCalledWith({ node_ids: ["one", "two"], title: "短片" }, expect.anything());
});

it("says once that the shots are shorter than planned", async () => {
  const { start, submit } = rig();
  // Both shots answer with this notice, yet the report carries it a single time.
  submit.mockResolvedValue({ ...film, data: { mediaUrl: "a.mp4", notice: "成片只有 15 秒" } });
  expect((await start(8)).report).toBe("2 段视频已生成，并拼成了一部。\n成片只有 15 秒");
});

it("buys no part of a film that the task cannot pay for", async () => {
  const { start, submit } = rig();
  expect(await start(7)).toMatchObject({
    credits: 0,
    error: expect.stringContaining("需要约 8 积分，这次只剩 7"),
  });
  expect(submit).not.toHaveBeenCalled();
});

// The shots need 4 + 6 = 10 seconds: 9 are refused before anything is sent, and exactly 10 are
// enough.
it("buys no part of a film that the account's quota does not cover", async () => {
  const short = rig({ secondsLeft: 9 });
  expect(await short.start(8)).toMatchObject({
    credits: 0,
    error: expect.stringContaining("需要 10 秒视频额度，当前剩余 9 秒"),
  });
  expect(short.submit).not.toHaveBeenCalled();
  expect(await rig({ secondsLeft: 10 }).start(8)).toMatchObject({ credits: 8, error: "" });
});

it("buys nothing when the agent gave up on a shot, but does when a later step has made it", async () => {
  const { start, submit } = rig();
  // The failed call and the placed one share the 7 in their ids, so the success beside it does not
  // make up for the loss. The record with the 8 does.
  const lost = { ...call(""), ok: false, id: "call-7-1" };
  const placed = { ...call("one"), id: "call-7-2" };
  expect(await start(8, [lost, placed])).toMatchObject({
    credits: 0,
    error: expect.stringContaining("没有建成"),
  });
  expect(submit).not.toHaveBeenCalled();
  expect(await start(8, [lost, placed, { ...call("two"), id: "call-8-1" }])).toMatchObject({ error: "" });
});

// The first shot's 4 credits are gone, so the result is not free, and one finished shot is not
// joined.
it("a shot that failed is told, and what the others cost", async () => {
  const { start, submit, stitch } = rig();
  submit.mockResolvedValueOnce(film).mockResolvedValueOnce({ ok: false, error: "画面违规" });
  const error = "2 段视频中有 1 段没有完成：画面违规";
  expect(await start(8)).toEqual({ credits: 4, report: "", error, isFree: false });
  expect(stitch).not.toHaveBeenCalled();
});

// Free means that nothing can have been charged. `more` is spread over a plain refusal, so the
// third case says ok but brings no media.
it.each<[string, Partial<ToolResult>, boolean]>([
  ["was refused", {}, true],
  ["may have been charged", { noRetrySameRequest: true }, false],
  ["is still being made", { ok: true }, false],
  ["found the account empty", { status: 402 }, false],
])("a film whose first shot %s may be tried again: %s", async (_, more, isFree) => {
  const { start, submit } = rig();
  submit.mockResolvedValueOnce({ ok: false, error: "提示词没有通过审核", ...more });
  expect((await start(8)).isFree).toBe(isFree);
});

it("sends the first shot alone, then two at a time, and none after a failure", async () => {
  const { start, submit, onStep } = rig({ more: ["three", "four", "five"] });
  // Holds the resolvers in the order of sending, so the test decides which shot ends when.
  const ends: ((result: ToolResult) => void)[] = [];
  submit.mockImplementation(() => new Promise((end) => ends.push(end)));
  const sentAfter = async (index: number, result: ToolResult) => {
    ends[index]?.(result);
    // Lets the promise chains that are waiting run first, so that the count includes what the
    // result has set off.
    await new Promise(setImmediate);
    return ends.length;
  };
  const made = start(20);
  // Index -1 ends no shot and just waits for the first one to be sent.
  expect(await sentAfter(-1, film)).toBe(1);
  // Should the program end here, nobody else knows of it.
  expect(onStep).toHaveBeenLastCalledWith(4, "1 段已提交，可能已经计费");
  expect(await sentAfter(0, film)).toBe(3);
  expect(onStep).toHaveBeenLastCalledWith(12, "已生成 1 段，2 段已提交，可能已经计费");
  expect(await sentAfter(2, film)).toBe(4);
  // Shot 1 fails while shot 3 is under way: that one may still finish, but the fifth is never
  // sent. Three successes at 4 give the 12 credits below.
  expect(await sentAfter(1, { ok: false, error: "画面违规" })).toBe(4);
  expect(await sentAfter(3, film)).toBe(4);
  expect(await made).toMatchObject({
    credits: 12,
    error: expect.stringContaining("画面违规（其中 1 段没有提交）"),
  });
});

// In the second case "five" needs no other shot and overtakes "three" and "four", which wait for
// "two". In the third, "three" names a shot that comes after it; that wish is ignored, or the two
// would wait for each other forever.
it.each<[string, Record<string, string>, string[][]]>([
  [
    "one after the other",
    { three: "two", four: "three", five: "four" },
    [["one"], ["two"], ["three"], ["four"], ["five"]],
  ],
  ["beside others", { three: "two", four: "two" }, [["one"], ["two", "five"], ["three", "four"]]],
  [
    "whatever a later one says",
    { three: "five", five: "three" },
    [["one"], ["two", "three"], ["four", "five"]],
  ],
])("a shot that is made from another is sent when that one is there: %s", async (_, from, order) => {
  const { start, submit } = rig({ more: ["three", "four", "five"], from });
  const ends: (() => void)[] = [];
  const rounds: string[][] = [];
  submit.mockImplementation(() => new Promise((end) => ends.push(() => end(film))));
  const made = start(20);
  for (const _ of order) {
    await new Promise(setImmediate);
    // Skips the calls that earlier rounds have noted, leaving those sent since.
    rounds.push(submit.mock.calls.slice(rounds.flat().length).map(([args]: any) => args.node_id));
    for (const end of ends.splice(0)) end();
  }
  expect(rounds).toEqual(order);
  expect(await made).toMatchObject({ credits: 20, report: expect.stringContaining("拼成了一部") });
});

// Three shots at 4 and the voices at 1 need 13, so 12 buys the film without them. In the last case
// 14 - 4 - 1 leaves 9, too little for two shots at 6; with the voices disconnected they cost 8,
// which makes 13 in all.
it.each([
  ["are passed on", {}, 13, 13, ["voice"], "沿用了"],
  ["need a credit to spare", {}, 12, 12, undefined, "拼成了一部。"],
  ["are not taken for music", { pipeline: { audioMode: "music" } }, 20, 12, undefined, "拼成了一部。"],
  [
    "are not taken unless wanted",
    { pipeline: { autoExtractVoices: false } },
    20,
    12,
    undefined,
    "拼成了一部。",
  ],
  ["go again when they make the shots too dear", { voicedPrice: 6 }, 14, 13, [], "积分不够"],
])("voices %s", async (_, wish, left, credits, connected, line) => {
  const { start, references } = rig({ more: ["three"], ...wish });
  expect(await start(left)).toMatchObject({ credits, error: "", report: expect.stringContaining(line) });
  expect(references.three).toEqual(connected);
});

// With 9 there is a credit for the voices. The failed attempt is not charged, and its reason goes
// into the report instead of the error.
it("a film goes on without voices that could not be taken", async () => {
  const { start, extract, stitch } = rig();
  extract.mockResolvedValueOnce({ ok: false, error: "视频没有声音" });
  expect(await start(9)).toMatchObject({
    credits: 8,
    error: "",
    report: expect.stringContaining("视频没有声音"),
  });
  expect(stitch).toHaveBeenCalled();
});
