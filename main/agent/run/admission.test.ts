/*
 * Checks which tool calls are held back before they run, which go through, and with what
 * arguments. Calls are sent through executeToolBatch on a run whose canvas, prices and media
 * operations are made up here and record what reaches them. A refusal shows as a text in errors,
 * with no confirmation asked and nothing in done. stepsOf keeps one run across its steps, so what
 * was refused in one step is still known in the next.
 */
import { expect, test, vi } from "vitest";
import type { ToolArgs } from "../../base/tools/record";
import { testRun } from "./state.fixture";
import { executeToolBatch } from "./tool-batch";

const MEDIA = "kelvo-media://media/";
/**
 * What matters is what each node has: plan is a video without src, and the tables have three, two
 * and no filled rows. A blank row counts for nothing, so prices has three rows to lose although it
 * lists four.
 */
const nodes = [
  { id: "boss", type: "image", title: "老板", src: `${MEDIA}boss.png` },
  { id: "film", type: "video", title: "片子", src: `${MEDIA}film.mp4` },
  { id: "plan", type: "video", title: "没拍的" },
  {
    id: "prices",
    type: "table",
    title: "价目",
    rows: [...["可颂", "贝果", "碱水结"].map((name) => [name, "12"]), ["", ""]],
  },
  {
    id: "two",
    type: "table",
    title: "两款",
    rows: [
      ["可颂", "12"],
      ["贝果", "9"],
    ],
  },
  {
    id: "blank",
    type: "table",
    title: "新表",
    rows: [
      ["", ""],
      ["", ""],
      ["", ""],
    ],
  },
];

/** It only lies on a card. */
const photo = { id: "reference-1", type: "image", title: "店", status: "ready", src: "https://a.b/店.jpg" };

type Calls = [tool: string, args: ToolArgs][];
/** One step with the program's own tools: what was refused, what the user was asked, and what was then done. */
const step = (...calls: Calls) => stepsOf([calls]);
async function stepsOf(steps: Calls[]) {
  // Name and arguments of what was carried out, in order; reads of a node are not entered.
  const done: [string, ToolArgs][] = [];
  const work = (name: string) => async (args: ToolArgs) => {
    done.push([name, args]);
    return { ok: true };
  };
  // Whatever operation a tool looks up here exists and is recorded under its own name, so the
  // cases need no list of them.
  const operations = new Proxy({}, { get: (_, name: string) => work(name) });
  const confirm = vi.fn(async () => true);
  const call = async (tool: string, args: ToolArgs = {}) => {
    if (tool !== "canvas_get_node") return { ...(await work(tool)(args)), error: "" };
    if (args.id === "slow") return { ok: false, error: "画布响应超时" };
    // The photo is found only by a question with with_photos, which admission sets for lists of
    // references and not for the members of a group.
    const data = [...nodes, ...(args.with_photos ? [photo] : [])].find(({ id }) => id === args.id);
    return data ? { ok: true, error: "", data } : { ok: false, error: `找不到节点 ${args.id}` };
  };
  const services = {
    canvas: { call },
    generation: new Proxy(
      {},
      { get: (_, name: string) => (/^credits/.test(name) ? async () => 1 : work(name)) },
    ),
    toolContext: { videoOps: operations, imageTools: operations, mediaToolOps: operations },
    mediaDir: "/media",
  };
  const run = testRun({ services: services as object, input: { confirm } });
  const entries = [];
  // One step after the other on the same run, which holds the counts of repeats and the refusals.
  for (const calls of steps) {
    const asked = calls.map(([tool, args]) => ({ tool, args }));
    entries.push(...(await executeToolBatch(run, asked, { thought: "" })));
  }
  return { errors: entries.map(({ result }) => result.error ?? ""), asked: confirm.mock.calls.length, done };
}

// In the two table cases one changed row is written. That is at most half of the filled rows, 1
// against 1.5 and 1 against 1, and 可颂 at 10 is not among the old ones, so the rest would be lost.
test.each<[string, ToolArgs, string]>([
  ["canvas_update_node", { id: "film", reference_node_ids: ["boss", "茶馆"] }, "没有执行：找不到节点 茶馆"],
  ["generate_image", { prompt: "猫", reference_node_ids: [{ id: "boss" }] }, "没有执行：找不到节点"],
  ["canvas_graph_op", { action: "group", node_ids: ["boss", "film", "gone"] }, "没有执行：找不到节点 gone"],
  ["canvas_graph_op", { action: "group", node_ids: ["boss", photo.id] }, `没有执行：找不到节点 ${photo.id}`],
  ["video_extract_frame", { node_id: "film", times: [1, "6s"] }, "times 每项应为数字"],
  [
    "video_edit_local",
    { action: "slice", node_id: "film", segments: [{ start: 5, duration: 3 }] },
    "{start,end}",
  ],
  ["video_extract_voices", { video_node_id: "film", clips: [{ start: "2s", end: 6 }] }, "{start,end}"],
  ["video_stitch_clips", { node_ids: ["film"], transition: "叠化" }, "transition 只能写 cut、fade"],
  ["video_edit_local", { action: "crop_ratio", node_id: "film", ratio: "方形" }, "ratio 要写成 16:9 这样"],
  ["image_ai_tool", { tool: "remove-bg", node_id: "film" }, "不支持该图片操作"],
  ["image_ai_tool", { tool: "erase", node_id: "boss" }, "需要传入 prompt"],
  ["canvas_create_panorama", { node_id: "film" }, "不支持该图片操作"],
  ["video_transcribe", { node_id: "plan" }, "尚未生成完成"],
  ["audio_voice_op", { action: "clone", node_id: "plan" }, "尚未生成完成"],
  ["canvas_update_node", { id: "prices", rows: [["可颂", 10]] }, "没有写上的行会丢失"],
  ["canvas_update_node", { id: "two", rows: [["可颂", "10"]] }, "没有写上的行会丢失"],
])("%s %j is refused before anything is changed or paid", async (tool, args, why) =>
  expect(await step([tool, args])).toEqual({ errors: [expect.stringContaining(why)], asked: 0, done: [] }),
);

// The table cases pass for different reasons: 贝果 at 12 is an old row, a blank row brings nothing
// new, and one row is more than half of none.
test.each<[string, ToolArgs, ToolArgs]>([
  // A canvas that is slow to answer has lost nothing.
  ["canvas_update_node", { id: "film", reference_node_ids: ["slow"] }, {}],
  ["generate_image", { prompt: "店里", reference_node_ids: [photo.id] }, {}],
  ["video_extract_frame", { node_id: "film", times: ["6"] }, { times: [6] }],
  // One of no length goes on being left out.
  ["video_edit_local", { action: "slice", node_id: "film", segments: [{ start: 5, end: 5 }] }, {}],
  ["video_stitch_clips", { node_ids: ["film"], transition: "0.5" }, {}],
  ["video_edit_local", { action: "crop_ratio", node_id: "film", ratio: "16比9" }, { ratio: "16:9" }],
  ["image_reverse_prompt", { node_id: "film" }, {}],
  ["audio_voice_op", { action: "delete", voice_id: "1" }, {}],
  ["canvas_write_node", { kind: "video", content: "猫在跑" }, { prompt: "猫在跑" }],
  // What was deleted is not there, and comes back.
  ["canvas_graph_op", { action: "undo", node_ids: ["gone"] }, {}],
  // Rows that are taken out, a table that is emptied, and one that is filled.
  ["canvas_update_node", { id: "prices", rows: [["贝果", 12]] }, {}],
  ["canvas_update_node", { id: "prices", rows: [["", ""]] }, {}],
  ["canvas_update_node", { id: "blank", rows: [["可颂", "10"]] }, {}],
])("%s %j is carried out as it was meant", async (tool, args, meant) => {
  const { errors, done } = await step([tool, args]);
  // The match lets a tool add arguments of its own, but what was given has to arrive, with the
  // corrections in meant laid over it.
  expect([errors, done]).toEqual([
    [""],
    [[expect.anything(), expect.objectContaining({ ...args, ...meant })]],
  ]);
});

// Equal calls in one step are cut down to one, unless the tool changes nothing or may be repeated
// with that action, as undo may: twice means two steps back.
test.each<[string, ToolArgs, number]>([
  ["canvas_editor_op", { action: "add_clips", source_node_ids: ["film"] }, 1],
  ["canvas_editor_op", { action: "get_timeline" }, 2],
  ["canvas_graph_op", { action: "group", node_ids: ["boss", "film"] }, 1],
  ["canvas_graph_op", { action: "undo" }, 2],
  ["canvas_graph_op", { action: "tidy" }, 2],
  ["canvas_panorama_op", { action: "capture", node_id: "boss" }, 2],
  ["canvas_export_media", { node_id: "boss" }, 1],
])("%s %j, twice in one step, is carried out %i times", async (tool, args, times) =>
  expect((await step([tool, args], [tool, args])).done).toHaveLength(times),
);

test("who was told what a table would lose, and writes the same rows again, means it", async () => {
  // One new row against three filled ones is refused at first. The refusal is kept under the
  // call's signature, so the second step has to write exactly the same rows to get through.
  const call: Calls = [["canvas_update_node", { id: "prices", rows: [["全场", "10"]] }]];
  const { errors, done } = await stepsOf([call, call]);
  expect([errors, done.length]).toEqual([[expect.stringContaining("原样再提交一次"), ""], 1]);
});
