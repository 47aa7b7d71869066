import { expect, test } from "vitest";
import { MiraboError } from "../../gateway/errors";
import type { CanvasAnswer } from "../canvas-bridge";
import { createImageTool, type GeneratedImages } from "./image";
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

function createImages(answer: (attempt: number) => GeneratedImages) {
  const sent: any[] = [];
  const told: string[] = [];
  const { image } = createImageTool({
    gateway: {
      listModels: async () => ({ image: [] }) as any,
      async generateImage(request) {
        sent.push(request);
        return answer(sent.length) as any;
      },
    },
    emit: ({ phase }) => told.push(phase),
    wait: async () => undefined,
  });
  return { image, sent, told };
}

test("a picture is asked for with what its references say and show", async () => {
  const { image, sent } = createImages(() => ({ files: [file("a.png")], credits: 2 }));
  const canvas = createCanvas();
  const prompt = "路灯特写，画面干净无任何文字";
  const reference_node_ids = ["story", "board", "lamp", "late", "film", "none", "lamp"];
  const answer = await image({ prompt, ratio: "5:4", count: 0, reference_node_ids }, { canvas });
  expect(sent).toMatchObject([{ refImages: ["lamp.png"], size: "1024x1024", n: 1, singleAttempt: true }]);
  expect(sent[0].prompt).toContain(
    "【剧本】\n雨夜\n\n【表格】\n| 镜头 | 画面 |\n| --- | --- |\n| 1 | 街\\|灯 亮 |\n</",
  );
  expect(sent[0].prompt).toContain("保留参考图主体原有的品牌标识");
  expect(canvas.writes()).toMatchObject([{ title: "AI 图片", prompt, status: "ready", credits: 2 }]);
  const skipped = [{ id: "film", type: "video", title: "旧片" }];
  expect(answer).toMatchObject({ ok: true, credits: 2, data: { references: { images: 1, skipped } } });

  await image({ prompt, reference_node_ids: ["late"] }, { canvas });
  expect(sent[1].prompt).toBe(prompt);
});

test("only a passing failure is tried again, and never one that was paid for", async () => {
  const failures: [object, number][] = [
    [{ status: 429, code: "RATE_LIMITED" }, 3],
    [{ status: 503, code: "UPSTREAM" }, 3],
    [{ status: 400, code: "UPSTREAM" }, 1],
    [{ code: "NETWORK", noRetrySameRequest: true }, 1],
  ];
  for (const [fields, attempts] of failures) {
    const { image, sent } = createImages(() => {
      throw new MiraboError("不行", fields);
    });
    await expect(image({ prompt: "灯" }, { canvas: createCanvas() })).rejects.toThrow("不行");
    expect([fields, sent.length]).toEqual([fields, attempts]);
  }
  const once = createImages(() => {
    throw new MiraboError("忙", { status: 503 });
  });
  await expect(once.image({ prompt: "灯" }, { canvas: createCanvas(), singleAttempt: true })).rejects.toThrow(
    "忙",
  );
  expect(once.sent).toHaveLength(1);
});

test("the price is shared out to the last cent, and a node that cannot be written costs only itself", async () => {
  const files = ["a.png", "b.png", "c.png"].map(file);
  const { image } = createImages(() => ({ files, credits: 1 }));
  const canvas = createCanvas();
  canvas.refusals = [false, true];
  const answer = await image({ prompt: "灯", count: 3 }, { canvas });
  expect(canvas.writes().map(({ credits }) => credits)).toEqual([0.34, 0.33, 0.33]);
  expect(answer).toMatchObject({ ok: true, data: { count: 3, written_count: 2 } });
  canvas.refusals = [false, true];
  const all = await image({ prompt: "灯", count: 3 }, { canvas, requireAllWrites: true });
  expect(all).toMatchObject({ ok: false, error: "磁盘已满" });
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
