import { expect, test, vi } from "vitest";
import type { ToolArgs } from "../../base/tools/record";
import { testRun } from "./state.fixture";
import { executeToolBatch } from "./tool-batch";

const MEDIA = "kelvo-media://media/";
const nodes = [
  { id: "boss", type: "image", title: "老板", src: `${MEDIA}boss.png` },
  { id: "film", type: "video", title: "片子", src: `${MEDIA}film.mp4` },
  { id: "plan", type: "video", title: "没拍的" },
];

/** One step with the program's own tools: what was refused, what the user was asked, and what was then done. */
async function step(...calls: [tool: string, args: ToolArgs][]) {
  const done: [string, ToolArgs][] = [];
  const work = (name: string) => async (args: ToolArgs) => {
    done.push([name, args]);
    return { ok: true };
  };
  const operations = new Proxy({}, { get: (_, name: string) => work(name) });
  const confirm = vi.fn(async () => true);
  const call = async (tool: string, args: ToolArgs = {}) => {
    if (tool !== "canvas_get_node") return { ...(await work(tool)(args)), error: "" };
    if (args.id === "slow") return { ok: false, error: "画布响应超时" };
    const data = nodes.find(({ id }) => id === args.id);
    return data ? { ok: true, error: "", data } : { ok: false, error: `找不到节点 ${args.id}` };
  };
  const services = {
    canvas: { call },
    generation: new Proxy(
      {},
      { get: (_, name: string) => (/^credits/.test(name) ? async () => 1 : work(name)) },
    ),
    toolContext: { videoOps: operations, imageTools: operations },
    mediaDir: "/media",
  };
  const run = testRun({ services: services as object, input: { confirm } });
  const entries = await executeToolBatch(
    run,
    calls.map(([tool, args]) => ({ tool, args })),
    { thought: "" },
  );
  return { errors: entries.map(({ result }) => result.error ?? ""), asked: confirm.mock.calls.length, done };
}

test.each<[string, ToolArgs, string]>([
  ["canvas_update_node", { id: "film", reference_node_ids: ["boss", "茶馆"] }, "没有执行：找不到节点 茶馆"],
  ["generate_image", { prompt: "猫", reference_node_ids: [{ id: "boss" }] }, "没有执行：找不到节点"],
  ["canvas_graph_op", { action: "group", node_ids: ["boss", "film", "gone"] }, "没有执行：找不到节点 gone"],
  // It has lost nothing.
  ["canvas_update_node", { id: "film", reference_node_ids: ["slow"] }, ""],
])("%s %j is refused before anything is changed or paid: %j", async (tool, args, why) => {
  const { errors, asked, done } = await step([tool, args]);
  expect(errors).toEqual([expect.stringContaining(why)]);
  expect([asked, done.length]).toEqual([0, why ? 0 : 1]);
});
