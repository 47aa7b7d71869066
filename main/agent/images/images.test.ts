/*
 * Checks picture edits, prompt wording and the reading of pictures against a canvas kept in
 * memory. Edits run through the real tool and the real store of paid pictures, with only the
 * gateway, the prices and the waiting replaced. Each rig has its own nodes and its own temporary
 * file, so what one test changes cannot reach another. The tests then look at three things: the
 * answer, the requests that were sent, and the nodes left on the canvas.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { NodeView } from "../../../common/records/node-view";
import type { ToolArgs } from "../../base/tools/record";
import { MiraboError } from "../../gateway/errors";
import { createPaidPictures } from "../generation/paid-pictures";
import type { AgentContext } from "../types";
import { createAiTool } from "./ai-tool";
import { azimuthDescription, buildAiToolPrompt, elevationDescription } from "./edit-prompts";
import { createLooking } from "./looking";

/**
 * Sources under this prefix belong to the media library; the "key" node lies outside it to provoke
 * a refusal.
 */
const MEDIA = "kelvo-media://media/";
/**
 * A function, since the rig changes its nodes in place and a test needs an untouched set to
 * compare with. "photo" carries a ratio of 1:1 that contradicts its 3000x2000 pixels, and "tall"
 * has no media size at all.
 */
const nodes = () => [
  { id: "cat", type: "image", title: "猫", src: `${MEDIA}cat.png`, mediaWidth: 1920, mediaHeight: 1080 },
  { id: "wide", type: "image", src: `${MEDIA}wide.png`, mediaWidth: 2500, mediaHeight: 1000 },
  { id: "tall", type: "image", src: `${MEDIA}tall.png`, width: 263, height: 373, ratio: "3:4" },
  { id: "photo", type: "image", src: `${MEDIA}photo.jpg`, mediaWidth: 3000, mediaHeight: 2000, ratio: "1:1" },
  { id: "new", type: "image" },
  { id: "key", type: "image", src: "/home/me/.ssh/key.png" },
  { id: "film", type: "video", title: "片", src: `${MEDIA}film.mp4`, durationSec: 8 },
];

/**
 * The answer callback runs while the picture is being made, so a test can use it to alter the
 * canvas at that moment, to throw, or to set the reply.
 */
function createRig(answer: () => unknown = () => ({ credits: 2 })) {
  const all: any[] = nodes();
  const calls: [tool: string, args: any][] = [];
  const canvas = {
    async call(tool: string, args: any = {}) {
      calls.push([tool, args]);
      // Looked up before the tool is known; listing and writing do not need it, while every other
      // call fails when the id is gone.
      const node = all.find(({ id }) => id === args.id);
      if (tool === "canvas_list_nodes") return { ok: true, error: "", data: { nodes: all } };
      if (tool === "canvas_write_node") {
        // Seven nodes are there at the start, so the first one written is "made-7".
        all.push({ id: `made-${all.length}`, type: args.kind, ...args });
        return { ok: true, error: "", node_id: String(all.at(-1).id) };
      }
      if (!node) return { ok: false, error: `找不到节点 ${args.id}` };
      if (tool === "canvas_patch_node") Object.assign(node, args);
      // A copy, so that the caller cannot alter the stored node through the answer.
      return { ok: true, error: "", data: { ...node }, node_id: args.id };
    },
  };
  const sent: any[] = [];
  const gateway = {
    async generateImage(request: any) {
      // Noted before the answer is awaited, so a request that then fails still counts as sent.
      sent.push(request);
      const file = { mediaUrl: `${MEDIA}out.png`, filePath: "/media/out.png" };
      // Two files come back although one was asked for, which shows that the surplus is dropped.
      return { files: [file, file], ...((await answer()) as object) } as any;
    },
    recoverImageDownload: vi.fn(),
    holdsImages: vi.fn(),
    imagesLanded: vi.fn(),
  };
  const paidPictures = createPaidPictures({
    canvas,
    gateway,
    log: () => undefined,
    wait: async () => undefined,
    projects: { list: async () => ({ projects: [] }) as any },
    file: join(mkdtempSync(join(tmpdir(), "kelvo-edits-")), "paid.json"),
  });
  const context = {
    canvas,
    workspace: "甲",
    mediaDir: "/media",
    emit: () => undefined,
    log: () => undefined,
    generation: { creditsForImage: async () => 2 },
  } as unknown as AgentContext;
  const edit = createAiTool({
    gateway,
    paidPictures,
    // Waits of up to 5000 ms end at once and longer ones never do, so nothing that hangs on a long
    // wait can happen during a test.
    wait: async (ms) => (ms > 5000 ? new Promise(() => {}) : 0),
  });
  return {
    all,
    sent,
    canvas,
    context,
    // Leaves the calls that write, so an empty list means that the canvas was only read.
    changes: () => calls.filter(([tool]) => !/get|list/.test(tool)),
    edit: (args: ToolArgs, more: object = {}) => edit(args, { ...context, ...more }),
  };
}

// Each row names the request fields that matter to it. "wide" is 2.5 to 1, and 2048 / 2.5 is
// 819.2, for which 816 is the nearest multiple of 16. "photo" must follow its pixels and come out
// as 3:2. On models, a named one wins, and removing the AI look has a fixed one unless realism is
// false, when the chosen "mine" is used.
test.each([
  [
    { tool: "remove-bg", node_id: "cat" },
    { size: "1536x864", background: "transparent", quality: "medium" },
  ],
  [
    { tool: "de-ai", node_id: "tall" },
    { size: "1152x1536", model: "nano-banana-2.1" },
  ],
  [{ tool: "de-ai", node_id: "cat", realism: false }, { model: "mine" }],
  [
    { tool: "six-view", node_id: "tall", model: "other" },
    { size: "1536x864", model: "other" },
  ],
  [{ tool: "outpaint", node_id: "cat", ratio: "3:2" }, { size: "1536x1024" }],
  // What has no usual size keeps its shape all the same.
  [{ tool: "outpaint", node_id: "cat", ratio: "21:9" }, { size: "2048x880" }],
  [{ tool: "redraw", node_id: "wide", prompt: "雪" }, { size: "2048x816" }],
  [{ tool: "remove-bg", node_id: "photo" }, { size: "1536x1024" }],
  // Finer never means smaller.
  [
    { tool: "super-resolution", node_id: "cat" },
    { size: "2048x1152", quality: "medium" },
  ],
  [
    { tool: "super-resolution", node_id: "cat", resolution: "4k" },
    { size: "3840x2160", quality: "high" },
  ],
])("%j asks for %j", async (args, request) => {
  const { edit, sent } = createRig();
  expect(await edit(args, { imageModelId: "mine" })).toMatchObject({ ok: true, credits: 2 });
  // Matching against an array also checks its length, so exactly one request went out. The node's
  // id is part of its file name, which proves that the right picture was sent.
  expect(sent).toMatchObject([{ n: 1, refImages: [expect.stringContaining(args.node_id)], ...request }]);
});

// One row for each reason to refuse: missing words, no picture yet, a film, an unknown node, a
// source outside the library, and a price of 2 against a plan of 1.
test.each([
  [{ tool: "redraw", node_id: "cat" }, "需要传入 prompt"],
  [{ tool: "remove-bg", node_id: "new" }, "还没有就绪图片内容"],
  [{ tool: "remove-bg", node_id: "film" }, "是 video，不支持该图片操作"],
  [{ tool: "remove-bg", node_id: "gone" }, "找不到节点 gone"],
  // A canvas may come from anybody, and what it names would leave the computer.
  [{ tool: "remove-bg", node_id: "key" }, "不在媒体库里"],
  [{ tool: "remove-bg", node_id: "cat", plannedCredits: 1 }, "从 1 点变为 2 点"],
])("%j is refused before anything is made or paid", async (given, error) => {
  // The plan belongs to the context and not to the tool's arguments, so it is taken out of the row
  // first.
  const { plannedCredits, ...args } = given as Record<string, unknown>;
  const { edit, sent, changes } = createRig();
  expect(await edit(args, { plannedCredits })).toMatchObject({
    ok: false,
    error: expect.stringContaining(error),
  });
  expect([sent, changes()]).toEqual([[], []]);
});

// While the picture is being made, the reserved node is the last one in the list; that is the one
// these rows delete or fill. The third column holds the sources expected to remain beside the new
// picture.
test.each([
  ["deleted", (all: any[]) => all.pop(), []],
  ["filled", (all: any[]) => Object.assign(all.at(-1), { src: "other.png" }), ["other.png"]],
])("a node that was %s meanwhile does not cost the user the picture", async (_, meanwhile, kept) => {
  // Without void, the node returned by pop or assign would be spread into the gateway's reply.
  const rig = createRig(() => void meanwhile(rig.all));
  const before = nodes();
  expect(await rig.edit({ tool: "remove-bg", node_id: "cat" })).toMatchObject({ ok: true });
  // The original and its neighbours must equal a fresh set, so the edit changed none of them.
  expect(rig.all.slice(0, before.length)).toEqual(before);
  const made = rig.all.slice(before.length);
  // A filled node keeps what it was given and the picture goes to a further one; after a deletion
  // there is just the new node.
  expect(made.map(({ src }) => src)).toEqual([...kept, `${MEDIA}out.png`]);
  expect(made.at(-1)).toMatchObject({
    status: "ready",
    derivedFrom: "cat",
    derivedKind: "remove-bg",
    title: "猫 · 去背景",
  });
});

// After a timeout nobody knows whether the picture was made and charged, so repeating the request
// could cost twice. The tool allows three attempts, yet only one may go out here.
test("an edit whose fate is unknown is sent once, and its node says so", async () => {
  const rig = createRig(() => {
    throw new MiraboError("生图网关请求超时", { code: "TIMEOUT", status: 504 });
  });
  const answer = await rig.edit({ tool: "remove-bg", node_id: "cat" });
  expect(answer).toMatchObject({ ok: false, noRetrySameRequest: true, node_id: rig.all.at(-1).id });
  expect(rig.all.at(-1)).toMatchObject({ status: "error", error: "生图网关请求超时" });
  expect(rig.sent).toHaveLength(1);
});

test("prompts say what the user asked for", () => {
  const say = (tool: string, args: ToolArgs, node = {}) => buildAiToolPrompt(tool, args, node as NodeView);
  const portrait = "真实的毛孔";
  expect(say("de-ai", {}, { title: "woman 喝咖啡" })).toContain(portrait);
  // "toString" exists on every object's prototype, so a plain lookup would find a function here
  // instead of falling back to the portrait hint.
  expect(say("de-ai", { deai_scene: "toString" }, {})).toContain(portrait);
  expect(say("de-ai", {}, { prompt: "火锅" })).toContain("油脂与水分");
  // An enlarged hot pot: its prompt is the enlarging order and says nothing of food, so the scene
  // must come from the title.
  const enlarged = {
    prompt: say("super-resolution", {}),
    title: "火锅 · 高清放大",
    derivedKind: "super-resolution",
  };
  expect(say("de-ai", {}, enlarged)).toContain("油脂与水分");
  expect(say("multi-angle", { azimuth: "back", v: 30 })).toContain(
    "相机参数为正背面 180° 机位（180°），略微高机位俯拍（+30°），中景距。",
  );
  expect(say("multi-angle", {})).toContain("向右绕转至左前侧机位（45°），与主体平视高度（0°）");
  expect(say("multi-angle", { azimuth: "closeup" })).toContain("景别推近特写");
  // 3800 is the upper edge of the warm band; direction, height and strength show their defaults.
  expect(say("relight", { temp: 3800, preset: "烛光" })).toMatch(
    /「烛光」.*方位角 45°、仰角 25°.*75%.*暖金色/,
  );
  expect(say("layer-decompose", { layers: ["帽子", " "], mode: "background" })).toContain("前景物体：帽子。");
  expect(say("layer-decompose", { prompt: "帽子" })).toContain("【帽子】");
  // Two pairs on either side of the frontal limits, then an angle below zero and one beyond a full
  // turn.
  expect([22, 23, 337, 338, -45, 480].map(azimuthDescription)).toEqual([
    "正面平视机位（0°）",
    "向右绕转至左前侧机位（23°）",
    "右前侧机位（337°）",
    "正面平视机位（0°）",
    "右前侧机位（315°）",
    "左后斜侧机位（120°）",
  ]);
  expect([-20, 35].map(elevationDescription)).toEqual([
    "低机位仰拍（-20°）",
    "高角度俯拍/鸟瞰（仰俯角 +35°）",
  ]);
});

test("what a model has seen stays with the node, a film's in the frame at its quarter", async () => {
  // One rig for the whole test, since the later readings must find what the earlier ones stored.
  const { context, all } = createRig();
  const layers = [
    { id: "layer-0", name: "猫", kind: "subject" as const, box: [0, 0, 9, 9] as any, note: "" },
  ];
  const extractFrame = vi.fn(async () => ({ mediaUrl: `${MEDIA}frame.png` }));
  const reverseImagePrompt = vi.fn(async () => ({ prompt: "一只猫", credits: 0.1, model: "m" }));
  const scanImageLayers = async () => ({ layers, credits: null, model: "m" });
  const look = createLooking({ extractFrame, chat: { reverseImagePrompt, scanImageLayers } });

  const seen = await look.reversePrompt({ node_id: "film", save_text_node: true }, context);
  // The film lasts 8 seconds, so its quarter is at 2.
  expect(extractFrame).toHaveBeenCalledWith({ url: `${MEDIA}film.mp4`, time: 2 });
  expect(reverseImagePrompt).toHaveBeenCalledWith({ image: `${MEDIA}frame.png`, model: "" });
  // The outer id is the new text node, while the one in the data is still the film that was read.
  expect(seen).toMatchObject({ node_id: all.at(-1).id, credits: 0.1, data: { node_id: "film" } });
  expect(all.at(-1)).toMatchObject({ kind: "text", title: "片 · 反推提示词", content: "一只猫" });

  await look.scanLayers({ node_id: "cat" }, context);
  // Scanning takes pictures only, unlike the reversed prompt, which accepts a film's frame.
  expect(await look.scanLayers({ node_id: "film" }, context)).toMatchObject({ ok: false });
  // Inspecting asks no model, so this text can only have come from the node.
  expect((await look.inspect({ node_id: "film" }, context)).data).toMatchObject({ reversedPrompt: "一只猫" });
  expect((await look.inspect({ node_id: "cat" }, context)).data).toMatchObject({ layers, width: 1920 });
});
