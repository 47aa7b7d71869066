import { describe, expect, it, vi } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { at } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import { sentText, startAgent } from "../run/run.fixture";
import type { AgentContext } from "../types";
import { createToolRegistry } from ".";

/**
 * Answers as a service that made node "n". The parameters are declared although unused, so that
 * the recorded calls have types.
 */
const operation = () =>
  vi.fn(async (_: ToolArgs, __?: unknown): Promise<any> => ({ ok: true, node_id: "n" }));
const audits = {
  auditStoryboardDialogue: vi.fn(() => ({ passed: true, issues: [] })),
  auditVideoPrompt: vi.fn(),
  // One column counts as an excerpt, two or more as a storyboard; the audit tests below rest on
  // this.
  isDialogueExcerpt: ({ columns }: { columns?: unknown[] }) => columns?.length === 1,
};

/**
 * Each call gets a registry of its own, so groups set in one test do not reach another. The
 * context is a partial object under a cast and holds just what the tool in question reads. A tool
 * without the wanted hook makes the test fail with a type error.
 */
function set(given: object) {
  const registry = createToolRegistry();
  const context = given as AgentContext;
  return {
    run: (name: string, args: ToolArgs) => registry.get(name)!.run(args, context),
    price: (name: string, args: ToolArgs) => registry.get(name)!.estimateCredits!(args, context),
    refusal: (name: string, args: ToolArgs) => registry.get(name)!.whyRefused!(args, context),
  };
}

it("the program's own tools are declared soundly", () => {
  const registry = createToolRegistry();
  expect(registry.selfCheck()).toMatchObject({ ok: true, errors: [] });
  // The built-in tool is fetched before the group is set, so its copy differs from it in three
  // faults only. The fourth finding, the repeated name, falls on the copy because groups come
  // after the built-in tools.
  registry.setToolGroup("x", [
    { ...registry.get("canvas_get_node")!, title: "", needsConfirm: true, args: { a: { enum: [] } } },
  ]);
  expect(registry.selfCheck().errors).toEqual([
    "canvas_get_node: 名字重复",
    "canvas_get_node: 缺 title",
    "canvas_get_node: needsConfirm 只允许用于 cost / external 工具",
    "canvas_get_node.a: enum 不能为空",
  ]);
});

it("only those that make a picture cost as much as one by default", () => {
  const registry = createToolRegistry();
  // list leaves estimateCredits out, so each tool is fetched again by name to see whether it has
  // one.
  const unpriced = registry
    .list()
    .filter(({ name, sideEffect }) => sideEffect === "cost" && !registry.get(name)!.estimateCredits);
  // An exact list in the registry's order: a new tool that costs credits and has no estimate fails
  // here until it gets one or is added on purpose.
  expect(unpriced.map(({ name }) => name)).toEqual(["canvas_create_panorama", "generate_image"]);
});

describe("services behind the tools", () => {
  it("the cutting desk comes up only before somebody who has asked for it", async () => {
    // The call succeeds in both cases; what differs is whether the canvas hears of it.
    for (const [unattended, calls] of [
      [true, 0],
      [false, 1],
    ] as const) {
      const call = operation();
      const { run } = set({ unattended, canvas: { call } });
      expect(await run("canvas_editor_op", { action: "open_workspace" })).toMatchObject({ ok: true });
      expect(call).toHaveBeenCalledTimes(calls);
    }
  });

  it("a voice-over that is still spoken is waited for before a step works at the cutting desk, and its clips are read to the last", async () => {
    const looks = vi.fn();
    const desk: unknown[] = [];
    // Fifteen clips of 250 characters make an answer of more than 3750, with the caption in a
    // second track behind them. If a long answer lost its end, the caption would be gone.
    const clips = Array.from({ length: 15 }, (_, start) => ({ start, src: "x".repeat(250) }));
    const call = async (tool: string, { action }: ToolArgs = {}) => {
      if (tool === "canvas_editor_op") {
        // Records for each step at the desk whether the voice node had been looked at more than
        // once by then, which is when it has become ready.
        desk.push([action, looks.mock.calls.length > 1]);
        return { ok: true, error: "", data: { tracks: [{ clips }, { clips: [{ text: "最后的字幕" }] }] } };
      }
      if (tool !== "canvas_get_node") return { ok: true, error: "", data: {} };
      looks();
      // It is done when somebody looks again.
      const state =
        looks.mock.calls.length > 1 ? { status: "ready", src: "a.mp3" } : { status: "generating" };
      return { ok: true, error: "", data: { id: "voice", type: "audio", ...state } };
    };
    const agent = startAgent({ services: { canvas: { call } } });
    const add = { tool: "canvas_editor_op", args: { action: "add_clips", source_node_ids: ["voice"] } };
    const open = { tool: "canvas_editor_op", args: { action: "open_workspace" } };
    // Both calls belong to the first turn, and the second turn only replies. That leaves the last
    // request as the one that carries the desk's answer back to the model.
    await agent.run([{ tools: [add, open] }, { reply: "放好了。" }], { message: "把旁白放到剪辑台上" });
    expect(desk).toEqual([
      ["add_clips", true],
      ["open_workspace", true],
    ]);
    expect(sentText(agent.requests.at(-1))).toContain("最后的字幕");
  });

  it("use the models that the user chose", async () => {
    const image = operation();
    const { run } = set({ generation: { image }, imageModelId: "mine" });
    expect(await run("generate_image", { prompt: "猫", model: "other" })).toMatchObject({
      ok: true,
      node_id: "n",
    });
    // The exact comparison shows that "other" was replaced and that nothing else was added to the
    // call.
    expect(image.mock.calls[0][0]).toEqual({ prompt: "猫", model: "mine" });
    // A failure without a text of its own gets the fallback of the tool.
    image.mockResolvedValueOnce({ ok: false });
    expect(await run("generate_image", {})).toEqual({ ok: false, error: "生成失败" });
  });

  it("refuse a speech without words before its price is asked", async () => {
    // Any node asked for is a text node with words in it, so a speech without a prompt still has
    // something to read once a node is connected.
    const canvas = { call: async () => ({ ok: true, data: { id: "t", type: "text", text: "你好" } }) };
    const { refusal } = set({ canvas, mirabo: { listAudioVoices: async () => [] } });
    expect(await refusal("generate_audio", { prompt: " " })).toContain("没有可念的内容");
    expect(await refusal("generate_audio", { reference_node_ids: ["t"] })).toBeUndefined();
  });

  it("have a panorama made by the model whose price was agreed to", async () => {
    const call = vi.fn(async (_: string, __: ToolArgs) => ({ ok: true, node_id: "p" }));
    const { run } = set({ canvas: { call }, imageModelId: "mine" });
    expect(await run("canvas_create_panorama", { prompt: "海边" })).toMatchObject({ ok: true, node_id: "p" });
    // The first argument of a canvas call is the tool's name, the second its arguments. The chosen
    // model arrives there as modelId.
    expect(call.mock.calls[0][1]).toEqual({ prompt: "海边", modelId: "mine" });
  });

  it("tell of a failure what was paid for, and how to go on without paying again", async () => {
    // The tool's run names only audio_node_ids and credits for its answer, yet the whole failure
    // is expected back: the mark against repeating the request, the credits spent and the clips
    // already found.
    const failure = {
      ok: false,
      error: "写入失败",
      noRetrySameRequest: true,
      credits: 2,
      data: { clips: [{ start: 1, end: 3 }] },
    };
    const generation = { extractVoices: async () => failure };
    expect(await set({ generation }).run("video_extract_voices", { video_node_id: "v" })).toEqual(failure);
  });

  it("get the arguments and the run's context", async () => {
    const probe = operation();
    const { run } = set({ videoOps: { probe }, callId: "call-1-1" });
    await run("video_probe", { node_id: "v" });
    // The arguments must match exactly, while of the context only callId is checked.
    expect(probe).toHaveBeenCalledWith({ node_id: "v" }, expect.objectContaining({ callId: "call-1-1" }));
  });

  // A row holds the call's arguments, the node as it is read, and the model, seconds and
  // resolution that the price is asked for. 12.4 seconds become 12, and 30 become 15 with
  // video-fast but stay 30 with video-value. A model named in the call is priced with the call's
  // seconds, so 6 replaces the node's 12. The transfer keeps its 20 seconds, but is priced at 768P
  // although the node says 1080P.
  it.each([
    [
      "the node's own settings",
      {},
      { modelId: "good", seconds: 12.4, resolution: "1080P" },
      ["good", 12, "1080P"],
    ],
    ["a long take", {}, { modelId: "video-value", seconds: 30 }, ["video-value", 30, "768P"]],
    ["more than one take gives", {}, { modelId: "video-fast", seconds: 30 }, ["video-fast", 15, "768P"]],
    ["what the call changes", { model: "x", seconds: 6 }, { modelId: "good", seconds: 12 }, ["x", 6, "768P"]],
    [
      "a longer take with a model that a skill names",
      { model: "h3-video", seconds: 30 },
      { modelId: "video-fast", seconds: 15 },
      ["h3-video", 30, "768P"],
    ],
    [
      "a character transfer",
      {},
      { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, seconds: 20, resolution: "1080P" },
      [CHARACTER_TRANSFER_VIDEO_MODEL, 20, "768P"],
    ],
    ["nothing chosen", {}, undefined, [undefined, 5, "768P"]],
  ])("ask the price of the submission itself: %s", async (_, args, node, [modelId, seconds, resolution]) => {
    const creditsForVideo = vi.fn(async () => 7);
    // A row without a node makes the read fail, and the price is then asked for 5 seconds at 768P
    // with no model.
    const canvas = { call: async () => ({ ok: !!node, data: node }) };
    const { price } = set({ generation: { creditsForVideo }, canvas });
    expect(await price("submit_video_node", { node_id: "v", ...args })).toBe(7);
    expect(creditsForVideo).toHaveBeenCalledWith({ modelId, seconds, resolution });
  });
});

it("a film's question names what will be sent, and not what its card says", async () => {
  // The card says 10 seconds while its input says 4, and the question must show the 4. For the
  // model any text will do, so its display name may change without breaking this.
  const film = {
    id: "film",
    type: "video",
    title: "回头",
    modelId: "video-prism",
    seconds: 10,
    videoInput: { variant: "video-prism", prompt: "她回头", seconds: 4, ratio: "9:16", resolution: "768P" },
    inWords: { madeFrom: ["海边"], prompt: "她回头" },
  };
  const context = { canvas: { call: async () => ({ ok: true, data: film }) } } as unknown as AgentContext;
  const { orderedFilm } = createToolRegistry().get("submit_video_node")!;
  expect(await orderedFilm!({ node_id: "film" }, context)).toEqual({
    title: "回头",
    settings: [expect.any(String), "4 秒", "9:16", "768P"],
    madeFrom: ["海边"],
    prompt: "她回头",
  });
});

// The card's fields and the call's arguments vary; order inside the arguments is taken out and
// laid over the film's input. With video-fast 40 seconds end at 15, so a notice is due, even when
// the call names 15 itself. Naming 6 is a wish for a short film and gives none, and neither does
// an input of 6 under a card of 10.
it.each<[string, object, object, string | undefined]>([
  ["as long as its model makes them", { seconds: 10 }, {}, undefined],
  ["longer", { seconds: 40 }, {}, "成片只有 15 秒"],
  ["longer, and the call names the longest", { seconds: 40 }, { seconds: 15 }, "成片只有 15 秒"],
  ["longer, and the call names a short one", { seconds: 40 }, { seconds: 6 }, undefined],
  ["longer than the film that it follows", { seconds: 10 }, { order: { seconds: 6 } }, undefined],
])(
  "the question says when a film is cut short: ordered %s",
  async (_, card, { order, ...args }: any, notice) => {
    const videoInput = { variant: "video-fast", prompt: "海浪", ...order };
    const film = { id: "film", type: "video", modelId: "video-fast", ...card, videoInput };
    const context = { canvas: { call: async () => ({ ok: true, data: film }) } } as unknown as AgentContext;
    const { orderedFilm } = createToolRegistry().get("submit_video_node")!;
    const asked = await orderedFilm!({ node_id: "film", ...args }, context);
    // Without an expected text the value stays undefined and is compared as such, so an empty
    // notice would fail.
    expect(asked?.notice).toEqual(notice && expect.stringContaining(notice));
  },
);

// The film has 120 seconds unless the row says otherwise. A card of 15 with a span of 120 is still
// refused as 120, while one with a span of 30 and a next span of 15 goes through. Naming 15 in the
// call lets the long card through as well.
it.each<[string, object, object, string]>([
  ["of two minutes is made in parts, and not bought as its beginning", {}, {}, "要 120 秒"],
  [
    "is no shorter in a group of its film's name",
    { seconds: 15, span: 120, segment_group: "樱花镇" },
    {},
    "要 120 秒",
  ],
  [
    "that was made, and is to be shorter, is bought so",
    { seconds: 15, span: 30, nextSpan: 15, segment_group: "樱花镇" },
    {},
    "",
  ],
  ["is bought as its beginning by whoever names that length", {}, { seconds: 15 }, ""],
  ["that its model makes in one piece is bought", { seconds: 15 }, {}, ""],
  ["that is a long film's own shot is bought as long as it can be", { span: 15 }, {}, ""],
])("a card %s", async (_, card, args, why) => {
  const videoInput = { variant: "video-fast", prompt: "海浪" };
  const film = { id: "film", type: "video", modelId: "video-fast", seconds: 120, ...card, videoInput };
  const canvas = { call: async () => ({ ok: true, data: film }) };
  const generation = { whyNoFilm: () => "", whyOwed: () => "" };
  const refusal = await set({ canvas, generation }).refusal("submit_video_node", {
    node_id: "film",
    ...args,
  });
  // An empty text means no refusal and is compared exactly; otherwise only the part with the
  // length has to occur.
  expect(refusal).toEqual(why && expect.stringContaining(why));
});

it.each([
  ["audio", undefined],
  // By an earlier message.
  ["video", new Set()],
])(
  "a film is not refused for the %s that was ordered a moment before, and is sent with it",
  async (type, films) => {
    const speech = { id: "speech", type, status: "generating", src: "" };
    // The film holds the very object that changes below, so its upstream shows the speech as ready
    // as soon as a second look has happened.
    const film = { id: "film", type: "video", upstream: [speech], videoInput: { prompt: "她说话" } };
    let looks = 0;
    const canvas = {
      async call(_: string, { id }: ToolArgs) {
        // The reason for holding the film is worked out at each read. The tool has to read the
        // film again after waiting, or it would go by the old "还在生成".
        if (id === "film") return { ok: true, data: { ...film, whyHeld: speech.src ? "" : "还在生成" } };
        looks += 1;
        // Only for whoever looks again.
        if (looks > 1) Object.assign(speech, { status: "ready", src: "speech.wav" });
        return { ok: true, data: { ...speech } };
      },
    };
    const generation = { whyNoFilm: () => "", whyOwed: () => "" };
    expect(await set({ canvas, generation, films }).refusal("submit_video_node", { node_id: "film" })).toBe(
      "",
    );
  },
);

it.each<[string, ToolArgs, string | undefined]>([
  ["generate_image", { prompt: "@图1 在海边" }, "只连了 0 张参考图"],
  ["generate_image", { prompt: "@图1 在海边", reference_node_ids: ["保温杯"] }, "读不到参考节点 保温杯"],
  ["generate_image", { prompt: "@图1 在海边", reference_node_ids: ["cup"] }, undefined],
  ["generate_image", { prompt: "餐厅，正午（@图4_Clip01_KF1）" }, undefined],
  ["generate_image", { prompt: "雨夜", title: "第 1 段起点帧" }, "没有扣费：先画「定妆参考」"],
  ["generate_image", { prompt: "雨夜", title: "第 1 段起点帧", count: 2 }, undefined],
  ["submit_video_node", { node_id: "film", model: "nobody's" }, "不支持的视频模型"],
  ["submit_video_node", { node_id: "film" }, ""],
])("no price is asked for what cannot go out: %s %j", async (tool, args, why) => {
  const nodes = [
    { id: "cup", type: "image", src: "kelvo-media://media/cup.png", status: "ready" },
    { id: "film", type: "video", status: "empty", videoInput: { prompt: "走" } },
  ];
  const canvas = {
    async call(_: string, { id, card_titled }: ToolArgs) {
      // A question by card title is answered with a reason to wait. A picture tool that asks for a
      // card this way must pass the reason on.
      if (card_titled) return { ok: true, data: { whyHeld: "先画「定妆参考」" } };
      const data = nodes.find((node) => node.id === id);
      return { ok: !!data, data, error: data ? "" : `找不到节点 ${id}` };
    },
  };
  const whyNoFilm = async ({ model }: { model?: string }) =>
    model === "nobody's" ? "不支持的视频模型「nobody's」" : "";
  const refusal = await set({
    canvas,
    mediaDir: "/media",
    generation: { whyNoFilm, whyOwed: () => "" },
  }).refusal(tool, args);
  if (why) expect(refusal).toContain(why);
  else expect(refusal).toBe(why);
});

/**
 * The order's earlier film on the same node, under task "t", which is the one task that may still
 * come.
 */
const own = { id: "n", title: "海边", task: "t", isSame: false };
/**
 * The same order on another node, so a match has to be found by isSame and not by the id.
 */
const same = { ...own, id: "late", isSame: true };
const chosen = { ...own, id: "chosen" };
const unanswered = { status: "error", error: "网关超时（服务端可能已经生成并计费，请先核对结果）" };
// Each row gives the film's extra fields, whether nobody is at the window, the start of the
// question asked each time, and the start of the reason asked beside it. Where the last is left
// out, both must begin alike. With nobody present only the same order is still worth a word; the
// card's own earlier film is not.
it.each<[string, object, boolean, string, string?]>([
  ["its own card's, ordered in other words", { late: [own] }, false, "这个节点上一次的视频已经付过费"],
  ["the same with nobody at the window, who wants another film", { late: [own] }, true, ""],
  ["the same order's", { late: [{ ...same, task: "lost" }, same] }, false, "同样的视频「海边」"],
  ["the same order's with nobody at the window", { late: [own, same] }, true, "同样的视频「海边」"],
  ["the one that its user points at, but once", { late: [chosen] }, false, "选中的视频「海边」", ""],
  ["another", { late: [{ ...own, id: "other" }] }, false, ""],
  ["one that will not come", { late: [{ ...own, task: "lost" }] }, false, ""],
  ["one that was never answered", unanswered, false, "这个节点上一次的提交没有等到回应", ""],
  ["the same with nobody at the window, who has heard of it", unanswered, true, ""],
  ["one that was refused", { ...unanswered, error: "提示词没有通过审核" }, false, ""],
])("a film is not paid for without word of one before: %s", async (_, node, unattended, word, why = word) => {
  const film = { id: "n", type: "video", videoInput: { prompt: "海浪" }, ...node };
  const canvas = { call: async () => ({ ok: true, data: film }) };
  const generation = { mayCome: async (task: string) => task === "t" };
  const selected = unattended ? [] : ["chosen"];
  const context = { canvas, generation, unattended, selected } as unknown as AgentContext;
  const { confirmEach, whyAsked } = createToolRegistry().get("submit_video_node")!;
  // confirmEach may have other forms by its type; the cast settles on the function, which is
  // called just like whyAsked.
  const ask = confirmEach as NonNullable<typeof whyAsked>;
  const told = [await ask({ node_id: "n" }, context), (await whyAsked!({ node_id: "n" }, context)) ?? ""];
  // Each text is cut to the length of the expected word, so only its beginning counts. For an
  // empty word the length is 0 and turns into undefined, which keeps the whole text and demands
  // that it really is empty.
  expect(told.map((text) => text?.slice(0, word.length || undefined))).toEqual([word, why]);
});

describe("a skill's files", () => {
  const reading = (content = "字") => {
    const readFile = vi.fn((_: string, __: string, { limit }: { limit: number }) => ({
      ok: true,
      data: { content: content.repeat(limit), limit },
    }));
    const { run } = set({ skills: { readFile } });
    return { run: (args: ToolArgs) => run("read_skill_file", { id: "a", ...args }), readFile };
  };

  // A text file read from its start gets 28,000 characters even if 2000 were asked for. With an
  // offset, or for a JSON file, the 2000 stand. Without a limit it is 28,000, and a wish for
  // 50,000 ends at 32,000.
  it.each([
    [{ path: "references/a.md", limit: 2000 }, 28_000],
    [{ path: "references/a.md", limit: 2000, offset: 5000 }, 2000],
    [{ path: "a.json", limit: 2000 }, 2000],
    [{ path: "a.json" }, 28_000],
    [{ path: "a.md", limit: 50_000 }, 32_000],
  ])("%j reads %i characters", async (args, limit) => {
    expect(at(await reading().run(args), "data", "limit")).toBe(limit);
  });

  it("are never read further than the model gets to see", async () => {
    // A quotation mark takes two characters once written as JSON, so 28,000 of them would need
    // over 56,000. The tool has to read less to stay within 36,000, but the second check demands
    // that it does not fall back to very little.
    const result = await reading('"').run({ path: "a.json" });
    expect(JSON.stringify(result).length).toBeLessThanOrEqual(36_000);
    expect(at(result.data, "limit")).toBeGreaterThan(15_000);
  });
});

describe("audits", () => {
  it("tell the model how to go on after a whole storyboard passed", async () => {
    const { run } = set({ audits, xijuGuard: { isDuanju: true } });
    const whole = await run("audit_dialogue", { columns: ["镜号", "台词"], rows: [["1", "好"]] });
    expect(whole.data).toMatchObject({
      scope: "storyboard",
      writeHint: expect.stringContaining("audited: true"),
    });
    const lines = await run("audit_dialogue", { columns: ["台词"], rows: [["好"]] });
    expect(lines.data).not.toHaveProperty("writeHint");
  });

  it("have clips that passed made in order, and report those that were not", async () => {
    const video = operation();
    // The first clip made gets node "a", the second fails, and the third falls back to the default
    // answer with node "n".
    video
      .mockResolvedValueOnce({ ok: true, node_id: "a" })
      .mockResolvedValueOnce({ ok: false, error: "满了" });
    // Given out of order on purpose. Only the middle one has a title and a ratio, so the other two
    // show the defaults Clip02, Clip03 and 9:16.
    const clips = [
      { segment_index: 3 },
      { segment_index: 1, title: "一", ratio: "1:1" },
      { segment_index: 2 },
    ];
    const xijuGuard = { getAuditedVideoClips: () => clips };
    const { run } = set({ generation: { video }, xijuGuard, callId: "call-1-1" });
    const result = await run("generate_video", { audited: true });
    // Each clip is sent with a call id of its own, made from the run's id and the segment's
    // number.
    const asked = video.mock.calls.map(([args, context]) => [
      args.title,
      args.ratio,
      (context as any).callId,
    ]);
    expect(asked).toEqual([
      ["一", "1:1", "call-1-1-seg1"],
      ["Clip02", "9:16", "call-1-1-seg2"],
      ["Clip03", "9:16", "call-1-1-seg3"],
    ]);
    // One failure does not stop the clips after it nor make the whole answer a failure. The
    // segment that failed is missing from node_ids and is named in the warnings.
    expect(result).toMatchObject({
      ok: true,
      node_id: "a",
      node_ids: ["a", "n"],
      data: { warnings: ["Clip02: 满了"] },
    });
    // Without a guard in the context there are no clips to take up, and the tool answers with an
    // error.
    expect((await set({ generation: { video } }).run("generate_video", { audited: true })).error).toMatch(
      /^当前没有可复用/,
    );
  });
});
