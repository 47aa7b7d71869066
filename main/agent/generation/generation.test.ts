import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { DEFAULT_IMAGE_MODEL } from "../../../common/models/catalogue";
import { MiraboError } from "../../gateway/errors";
import type { CanvasAnswer } from "../canvas-bridge";
import type { ToolContext } from "../types";
import { createImageTool } from "./image";
import { createImageJob } from "./image-job";
import { createPaidPictures } from "./paid-pictures";
import { createVideoSubmission } from "./submit-video";
import { writeVideoNode } from "./video-node";

const nodes: Record<string, any>[] = [
  { id: "story", type: "text", title: "剧本", text: " 雨夜 " },
  {
    id: "board",
    type: "table",
    columns: ["镜头", " ", "画面"],
    rows: [
      ["1", "x", "街|灯\n亮"],
      ["", "y", " "],
    ],
  },
  { id: "lamp", type: "image", status: "ready", src: "lamp.png" },
  { id: "late", type: "image", status: "generating", src: "late.png" },
  { id: "film", type: "video", title: "旧片", src: "film.mp4" },
  { id: "voice", type: "audio", src: "voice.mp3" },
];

function createCanvas(more: Record<string, any>[] = []) {
  const calls: { tool: string; args: any }[] = [];
  const all = [...nodes, ...more];
  const canvas = {
    calls,
    writes: () => calls.filter(({ tool }) => tool === "canvas_write_node").map(({ args }) => args),
    /** Answers the writes one after the other; by default they all succeed. */
    refusals: [] as boolean[],
    async call(tool: string, args: any = {}): Promise<CanvasAnswer> {
      calls.push({ tool, args });
      if (tool === "canvas_list_nodes") return { ok: true, error: "", data: { nodes: all } };
      if (tool === "canvas_write_node" && canvas.refusals.shift()) return { ok: false, error: "磁盘已满" };
      if (tool !== "canvas_get_node") return { ok: true, error: "", node_id: `n${calls.length}` };
      const data = all.find((node) => node.id === args.id);
      return data ? { ok: true, error: "", data } : { ok: false, error: "没有" };
    },
  };
  return canvas;
}

const file = (name: string) => ({ mediaUrl: `kelvo-media://media/${name}`, filePath: `/media/${name}` });

interface Surroundings {
  canvas?: ReturnType<typeof createCanvas>;
  pricing?: object;
  /** Where purchases are noted down. */
  folder?: string;
}

function createImages(answer: (attempt: number) => unknown, surroundings: Surroundings = {}) {
  const { canvas = createCanvas(), pricing = { credits_per_image: 1 } } = surroundings;
  const { folder = mkdtempSync(join(tmpdir(), "kelvo-images-")) } = surroundings;
  const sent: any[] = [];
  const told: string[] = [];
  const wait = async (ms: number) => (ms === 3000 ? undefined : new Promise(() => undefined));
  const gateway = {
    listModels: async () => ({ image: [{ id: DEFAULT_IMAGE_MODEL, pricing }] }) as any,
    quoteVideo: vi.fn(),
    async generateImage(request: unknown) {
      sent.push(request);
      return (await answer(sent.length)) as any;
    },
    recoverImageDownload: async (id: string) => ({ files: [file(`${id}.png`)], credits: 5 }) as any,
  };
  const projects = { list: async () => ({ projects: [{ name: "新名", projectId: "p1" }] }) as any };
  const log = (line: string) => told.push(line);
  const paidPictures = createPaidPictures({
    ...{ gateway, canvas, projects, log, wait },
    file: join(folder, "paid.json"),
  });
  const image = createImageTool({
    gateway,
    paidPictures,
    wait: async (ms) => (ms > 5000 ? wait(ms) : undefined),
  });
  const run = (args: object, context: object = {}) =>
    image(args, { canvas, workspace: "新名", emit: () => undefined, ...context } as unknown as ToolContext);
  return { image: run, job: createImageJob({ gateway }), canvas, sent, told, paidPictures };
}

test("a picture is asked for with what its references say and show", async () => {
  const { image, sent, canvas } = createImages(() => ({ files: [file("a.png")], credits: 2 }));
  const prompt = "路灯特写，画面干净无任何文字";
  const reference_node_ids = ["story", "board", "lamp", "late", "film", "none", "lamp"];
  const answer = await image({ prompt, ratio: "5:4", count: 0, reference_node_ids });
  expect(sent).toMatchObject([{ refImages: ["lamp.png"], size: "1024x1024", n: 1, singleAttempt: true }]);
  expect(sent[0].prompt).toContain(
    "【剧本】\n雨夜\n\n【表格】\n| 镜头 | 画面 |\n| --- | --- |\n| 1 | 街\\|灯 亮 |\n</",
  );
  expect(sent[0].prompt).toContain("保留参考图主体原有的品牌标识");
  expect(canvas.writes()).toMatchObject([{ title: "AI 图片", prompt, status: "ready", credits: 2 }]);
  const skipped = [{ id: "film", type: "video", title: "旧片" }];
  expect(answer).toMatchObject({ ok: true, credits: 2, data: { references: { images: 1, skipped } } });

  await image({ prompt, reference_node_ids: ["late"] });
  expect(sent[1].prompt).toBe(prompt);
});

test.each([
  ["a busy gateway", { status: 429, code: "RATE_LIMITED" }, 3, false],
  ["a gateway that is down", { status: 503, code: "UPSTREAM" }, 3, false],
  ["a refusal", { status: 400, code: "UPSTREAM" }, 1, false],
  ["an answer that was lost", { code: "NETWORK", noRetrySameRequest: true }, 1, true],
  ["an answer that never came", { code: "TIMEOUT", hint: "先核对结果" }, 1, true],
  ["an answer without pictures", { code: "EMPTY_RESULT" }, 1, true],
])("%s is asked again only when nothing can have been charged", async (_, fields, attempts, unclear) => {
  const fail = () => {
    throw new MiraboError("不行", fields);
  };
  const { image, sent } = createImages(fail);
  const answer = await image({ prompt: "灯" });
  expect(answer).toMatchObject({ ok: false, error: expect.stringContaining("不行") });
  // Whoever reads this asks the user before the same call runs again.
  expect([sent.length, answer.noRetrySameRequest ?? false]).toEqual([attempts, unclear]);
  const once = createImages(fail);
  await expect(once.job({ prompt: "灯" }, { canvas: createCanvas() })).rejects.toThrow("不行");
  expect(once.sent).toHaveLength(1);
});

test("the user pays the price that was agreed to, or is asked again", async () => {
  const pricing = { credits_per_image: 2, included_ref_images: 0, extra_ref_credits: 0.5 };
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: null }), { pricing });
  const args = { prompt: "灯", count: 2, reference_node_ids: ["lamp"] };
  const dearer = await image(args, { plannedCredits: 4 });
  expect(dearer).toMatchObject({
    ok: false,
    noRetrySameRequest: true,
    error: expect.stringContaining("从 4 点变为 5 点"),
  });
  expect(sent).toHaveLength(0);
  expect(await image(args, { plannedCredits: 5 })).toMatchObject({ ok: true, credits: 5 });
});

test("every picture lands, each with its share of the price to the last cent", async () => {
  const { image, canvas } = createImages(() => ({
    files: ["a.png", "b.png", "c.png"].map(file),
    credits: 1,
  }));
  canvas.refusals = [false, true];
  const answer = await image({ prompt: "灯", count: 3 });
  expect(canvas.writes().map(({ title, credits }) => [title, credits])).toEqual([
    ["AI 图片（1/3）", 0.34],
    ["AI 图片（2/3）", 0.33],
    ["AI 图片（2/3）", 0.33],
    ["AI 图片（3/3）", 0.33],
  ]);
  expect(answer).toMatchObject({ ok: true, data: { count: 3, written_count: 3 } });
});

test("what could not be fetched or written when the program ended lands at its next start, once", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-images-"));
  const away = createCanvas();
  away.call = async () => ({ ok: false, error: "画布窗口不可用" });
  const lost = new MiraboError("没能保存", { recoveryId: "r1", noRetrySameRequest: true });
  const first = createImages(() => Promise.reject(lost), { folder, canvas: away });
  const waiting = await first.image({ prompt: "灯" }, { signal: AbortSignal.timeout(50) });
  expect(waiting).toMatchObject({ ok: false, noRetrySameRequest: true });

  const second = createImages(() => expect.fail("nothing is bought"), { folder });
  second.paidPictures.resume();
  await expect
    .poll(() => second.canvas.writes())
    .toMatchObject([{ src: file("r1.png").mediaUrl, credits: 5 }]);
  const third = createImages(() => expect.fail("nothing is bought"), { folder });
  third.paidPictures.resume();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(third.canvas.writes()).toEqual([]);
});

test("a wish that is repeated finds the video node that still waits", async () => {
  const prompt = "雨".repeat(80);
  const video = { type: "video", title: "AI 视频", prompt: `${prompt}停了` };
  const made = { ...video, id: "made", status: "ready", hasSrc: true };
  const canvas = createCanvas([made, { ...video, id: "waits", status: "empty", hasSrc: false }]);
  const repeated = await writeVideoNode({ prompt: `${prompt}下了` }, { canvas });
  expect(repeated).toMatchObject({ node_id: "waits", data: { reused: true } });
  expect(canvas.writes()).toEqual([]);
  const args = { prompt, segment_index: 2.4, dialogue_lines: ["走吧", "好"], seconds: 300 };
  await writeVideoNode(args, { canvas, reuseDraft: false });
  expect(canvas.writes()).toMatchObject([{ segment_index: 2, dialogue: "走吧\n好", seconds: 120 }]);
  expect(await writeVideoNode({ prompt: " " }, { canvas })).toMatchObject({ ok: false });
});

test("a video node is sent with the media that are connected to it, within the model's limits", async () => {
  const node = { id: "clip", type: "video", seconds: 30, ratio: "16:9" };
  const upstream = ["lamp", "film", "voice", "story"].map((id) => {
    const { type } = nodes.find((one) => one.id === id)!;
    return { id, type };
  });
  const submit = async (fields: object, args: object = {}) => {
    const sent: any[] = [];
    const canvas = createCanvas([{ ...node, ...fields }]);
    const submitVideo = async (request: any) => {
      sent.push(request);
      return { taskId: "t1", reserved: 3 } as any;
    };
    const answer = await createVideoSubmission({ gateway: { submitVideo } })(
      { node_id: "clip", ...args },
      { canvas },
    );
    return { answer, sent };
  };
  const { sent, answer } = await submit({ upstream });
  expect(sent).toMatchObject([
    {
      ...{ refImages: ["lamp.png"], refVideos: ["film.mp4"], refAudios: ["voice.mp3"], seconds: 15 },
      prompt: expect.stringContaining("根据参考画面"),
    },
  ]);
  expect(answer).toMatchObject({ ok: true, task_id: "t1", credits: 3 });
  const own = await submit({ upstream, refVideos: ["own.mp4"], prompt: "走" });
  expect(own.sent).toMatchObject([{ refVideos: ["own.mp4"], prompt: "走" }]);
  for (const [fields, args, error] of [
    [{ upstream: [upstream[2]] }, {}, "视频节点缺少 prompt"],
    [{ prompt: "走" }, { seconds: 20 }, "seconds 不能大于 15"],
    [{ type: "image" }, {}, "只能提交 video 类型节点"],
    [{ modelId: "minimax_h3_zm_titim" }, {}, "角色迁移时长"],
  ] as const) {
    const refused = await submit(fields, args);
    expect(refused).toMatchObject({ sent: [], answer: { ok: false, error: expect.stringContaining(error) } });
  }
});
