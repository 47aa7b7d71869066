/*
 * Runs the project tools over a real project store in a temporary folder, with the canvas mocked
 * and the signed-in account held in hands.owner. The canvas refuses by default, so reads fall back
 * to the saved file and writes reject until a test sets another answer. The tests follow paging,
 * reuse of a project by name, refusal of a foreign account, and the exact arguments that a write
 * hands to the canvas.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { CanvasBridge } from "../agent/canvas-bridge";
import type { CanvasAnswer } from "../base/tools/record";
import { createProjectStore } from "../stores/project-store";
import { createKelvoProjectTools } from "./project-tools";
import { ANNA, BERT } from "./service.fixture";

function open() {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-"));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const call = vi.fn<CanvasBridge["call"]>(async () => ({ ok: false, error: "画布窗口不可用" }));
  // An object, because the store asks for the owner through a closure: a test can switch accounts
  // after the tools are built.
  const hands = { owner: null as string | null };
  const projects = createProjectStore({ userData, accountOwner: () => hands.owner });
  const created: string[] = [];
  const tools = createKelvoProjectTools({
    canvas: { call },
    projects,
    onProjectCreated: (name) => created.push(name),
  });
  return { hands, call, projects, tools, created };
}

test("a project is read page by page from the canvas, or from its file when no window is open", async () => {
  const { call, projects, tools } = open();
  // Even indexes have an empty src and read as "empty", odd ones have media and read as "ready".
  const node = (index: number) => ({
    id: `n${index}`,
    type: "image",
    src: index % 2 ? "kelvo-media://m" : "",
  });
  const table = {
    id: "t",
    type: "table",
    title: "分镜",
    columns: ["镜头"],
    rows: [["1"], ["2"], ["x".repeat(50)], ["4"]],
  };
  // 51 entries, but the null is dropped before counting, so node_count is 50.
  const nodes = [table, null, ...Array.from({ length: 49 }, (_, index) => node(index))];
  const saved = await projects.save({ projectName: "湖", doc: { nodes, edges: [] } });
  const project_id = saved.ok ? saved.projectId : "";

  const read = (offset?: number, limit?: number) => tools.getProject({ project_id, offset, limit });
  const first = await read();
  expect(first).toMatchObject({ name: "湖", node_count: 50, next_offset: 24 });
  expect(first.nodes.slice(0, 3)).toEqual([
    {
      node_id: "t",
      type: "table",
      title: "分镜",
      status: "empty",
      columns: ["镜头"],
      row_count: 4,
      rows_preview: [["1"], ["2"], ["x".repeat(40)]],
    },
    { node_id: "n0", type: "image", title: "", status: "empty", has_asset: false },
    { node_id: "n1", type: "image", title: "", status: "ready", has_asset: true },
  ]);
  // From 24 a full page ends at 48; from 48 the last two nodes reach 50, which is not below the
  // count, so there is no next page.
  expect([(await read(24)).next_offset, (await read(48)).next_offset]).toEqual([48, null]);
  expect(await read(80)).toMatchObject({ nodes: [], next_offset: null });

  // Half a character would make the whole answer unreadable for some agents.
  const wave = { prompt: `${"x".repeat(399)}🌊` };
  // The prompt is 401 UTF-16 units long, and a plain cut at 400 would split the emoji; the whole
  // emoji goes, leaving 399.
  const live = { id: "v", type: "image", title: "海", status: "generating", hasSrc: true, ...wave };
  call.mockResolvedValue({ ok: true, data: { count: 9, nodes: [live] }, error: "" });
  const prompt = "x".repeat(399);
  const item = { node_id: "v", type: "image", title: "海", status: "generating", has_asset: true, prompt };
  // The count of 9 is the canvas's own, not the length of the page it sent, so one node from
  // offset 0 leaves a next page at 1.
  expect(await read(0, 1)).toMatchObject({ node_count: 9, nodes: [item], next_offset: 1 });
});

test("a new project is told to the library, and asked for again it is the same one", async () => {
  const { projects, tools, created } = open();
  const made = await tools.createProject({ name: " 湖 " }, ANNA);
  expect(made).toMatchObject({ name: "湖", node_count: 0, created: true });
  // The first name was trimmed before it was saved, so this one meets the same project.
  expect(await tools.createProject({ name: "湖" }, ANNA)).toMatchObject({
    project_id: made.project_id,
    reused: true,
  });
  // One entry after two calls: the reuse path returns before the library is told.
  expect(created).toEqual(["湖"]);
  // Bert's list doesn't hold Anna's project, so the store's refusal comes through and her
  // project's id does not.
  await expect(tools.createProject({ name: "湖" }, BERT)).rejects.toMatchObject({
    code: "PROJECT_OWNER_DENIED",
  });
  await projects.save({ projectName: "未分组", doc: { nodes: [], edges: [] } });
  // The store now holds two projects, but the one without a name of its own is kept out of the
  // list.
  expect((await tools.listProjects()).projects).toHaveLength(1);
  await expect(tools.createProject({ name: "未分组" })).rejects.toMatchObject({ code: "INVALID_ARGUMENT" });
  // 20 emoji are 40 UTF-16 units. Were the limit counted in units, the second name would lose its
  // "a" and find the first project instead of making one.
  const waves = "🌊".repeat(20);
  for (const name of [waves, `${waves}a`]) {
    expect(await tools.createProject({ name }, ANNA)).toMatchObject({ name, created: true });
  }
});

test("nothing is put on a canvas that the signed-in account could not save", async () => {
  const { hands, call, tools } = open();
  const { project_id } = await tools.createProject({ name: "湖" }, ANNA);
  const text = { project_id, title: "剧本", content: "第一幕" };
  const board = { project_id, title: "分镜", columns: ["镜头"], rows: [["1"]] };
  // No owner is passed to the tools below, so the project is found, and the refusal comes from the
  // check on the signed-in account.
  hands.owner = BERT;
  for (const written of [tools.addText(text), tools.addStoryboard(board)]) {
    await expect(written).rejects.toMatchObject({ code: "PROJECT_OWNER_DENIED" });
  }
  expect(call).not.toHaveBeenCalled();
  hands.owner = ANNA;
  call.mockResolvedValue({ ok: true, node_id: "n", error: "" });
  expect(await tools.addText(text)).toEqual({ project_id, node_id: "n" });
  // 8000 characters but 16000 UTF-16 units: just within the limit, as characters are what is
  // counted.
  expect(await tools.addText({ ...text, content: "🌊".repeat(8000) })).toEqual({ project_id, node_id: "n" });
});

test("what is written carries the key by which a repeated request is known", async () => {
  const { call, tools } = open();
  const { project_id } = await tools.createProject({ name: "湖" });
  const text = { project_id, request_id: "1", title: " 剧本 ", content: "第一幕" };
  const board = { project_id, request_id: "1", title: "分镜", columns: ["镜头", "画面"], rows: [["1", ""]] };
  await expect(tools.addText(text)).rejects.toMatchObject({
    code: "CANVAS_WRITE_FAILED",
    message: "画布窗口不可用",
  });

  call.mockResolvedValue({ ok: true, node_id: "n", data: { reused: true }, error: "" });
  expect(await tools.addText(text)).toEqual({ project_id, node_id: "n", reused: true });
  expect(await tools.addStoryboard(board)).toEqual({
    project_id,
    node_id: "n",
    reused: true,
    columns: 2,
    rows: 1,
  });
  const place = { workspace: "湖", workspaceId: project_id, durable: true };
  // The first recorded call is the write that was refused above; the slice leaves the two that
  // succeeded.
  const [written, tabled] = call.mock.calls.slice(1);
  expect(written).toEqual([
    "canvas_write_node",
    { kind: "text", title: "剧本", content: "第一幕" },
    // Nodes in stored projects carry it: it must come out the same in every version.
    {
      ...place,
      mutationKey: "mcp-text:1",
      mutationFingerprint: "507f94bfae6d7b7908a0b408d35fff548cbe304b64e8fb1c5e29c36f1f7c1196",
    },
  ]);
  // Both requests have the id "1"; the prefix keeps a text and a storyboard from being taken for
  // one another.
  expect(tabled[2]).toMatchObject({ ...place, mutationKey: "mcp-storyboard:1" });

  const refused: CanvasAnswer = { ok: false, code: "REQUEST_CONFLICT", error: "此请求 ID 已用于其他内容" };
  // The canvas's own code must reach the agent; CANVAS_WRITE_FAILED is used where the canvas gives
  // none.
  call.mockResolvedValue(refused);
  await expect(tools.addStoryboard(board)).rejects.toMatchObject({ code: "REQUEST_CONFLICT" });

  // Forgets the earlier calls, so the last assertion speaks of the malformed boards alone.
  call.mockClear();
  // Each change spoils a valid board. A single column, for example, is fine in itself but no
  // longer fits rows of two cells.
  for (const wrong of [
    { title: " " },
    { columns: ["镜头"] },
    { columns: ["镜头", " "] },
    { rows: [] },
    { rows: [["1", "雨"], ["2"]] },
    { rows: [["", " "]] },
    { rows: [["1", "x".repeat(241)]] },
  ]) {
    const given = { ...board, ...wrong };
    await expect(tools.addStoryboard(given)).rejects.toMatchObject({ code: "INVALID_ARGUMENT" });
  }
  expect(call).not.toHaveBeenCalled();
});
