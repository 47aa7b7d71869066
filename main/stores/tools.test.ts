/*
 * Runs the folder, project and knowledge tools against real stores in a temporary folder, with
 * only the canvas call and the document extraction replaced. Each test builds its tools, calls
 * them by name through one helper, and checks the answer together with what reached the disk, the
 * store or the canvas mock. The context and the mock are shared variables that are renewed before
 * each test, so a change made by one call is seen by later calls of the same test.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { at, recordsOf } from "../../common/values";
import type { ToolContext, ToolDefinition } from "../base/tools/record";
import { createWorkspaceManager } from "../workspace/guard";
import { createFolderTools } from "./folder-tools";
import { createKnowledgeBase } from "./knowledge-base";
import { createKnowledgeTools } from "./knowledge-tools";
import { createProjectStore } from "./project-store";
import { createProjectTools } from "./project-tools";

let folder: string;
let context: ToolContext;
const canvas = vi.fn<ToolContext["canvas"]["call"]>();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "store-tools-"));
  // The reset also clears recorded calls, so lastCall cannot come from an earlier test.
  canvas.mockReset().mockResolvedValue({ ok: true, node_id: "n1", error: "" });
  context = {
    workspaceRoot: join(folder, "bound"),
    mediaDir: join(folder, "media"),
    workspace: "甲",
    // Writes to the shared context, which is how a test can see that a tool moved the run.
    setWorkspace: (name: string) => void (context.workspace = name),
    canvas: { call: canvas },
  } as unknown as ToolContext;
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The context is read when a tool runs, not when the helper is made, so fields added midway
 * through a test reach the later calls.
 */
const caller =
  ({ tools }: { tools: ToolDefinition[] }) =>
  (name: string, args: Record<string, unknown> = {}) =>
    tools.find((tool) => tool.name === name)!.run(args, context);

it("shows and imports files of the bound folder, and nothing outside or secret", async () => {
  const bound = join(folder, "bound");
  mkdirSync(join(bound, "assets"), { recursive: true });
  // The last name climbs out of the bound folder and lands beside it, which gives the refusal
  // below a file that really exists.
  for (const [name, text] of [
    ["assets/cat.png", "png"],
    ["KELVO.md", "卖点"],
    ["long.pdf", "pdf"],
    [".env", "KEY=1"],
    ["../outside.md", "x"],
  ] as const) {
    writeFileSync(join(bound, name), text);
  }
  const workspace = createWorkspaceManager({ log: () => {} });
  workspace.register(bound);
  // Each row has 5 characters, so the text has 15,000. In JSON its quotes and line break are
  // escaped, making 8 per row and 24,000 in all, well over the size checked below.
  const long = '"雨",\n'.repeat(3000);
  writeFileSync(join(bound, "long.csv"), long);
  const documents = { extractDocumentText: async () => ({ text: long, kind: "text" }) as never };
  const call = caller(createFolderTools({ workspace, documents, log: () => {} }));

  // The exact list fixes the order too: KELVO.md stands between assets and long.csv, so capitals
  // do not sort first. The .env file must be absent.
  expect(recordsOf(at(await call("folder_list_files"), "data", "entries")).map(({ rel }) => rel)).toEqual([
    "assets",
    "assets/cat.png",
    "KELVO.md",
    "long.csv",
    "long.pdf",
  ]);
  expect(at(await call("folder_read_file", { rel: "KELVO.md" }), "data", "text")).toBe("卖点");
  // What the model would not get of a long text does not count as read.
  for (const rel of ["long.csv", "long.pdf"]) {
    // The limit exceeds the 15,000 characters there are, so it cannot be what cuts the piece.
    // Reading starts at 0, hence nextOffset must equal the length of the text returned.
    const piece = await call("folder_read_file", { rel, limit: 20_000 });
    expect(piece.data).toMatchObject({ truncated: true, nextOffset: at(piece.data, "text", "length") });
    expect(JSON.stringify(piece).length).toBeLessThan(11_600);
  }
  for (const rel of [".env", "../outside.md"])
    expect((await call("folder_read_file", { rel })).ok).toBe(false);

  const imported = await call("folder_import_to_canvas", { rel: "assets/cat.png" });
  expect(imported).toMatchObject({ ok: true, node_id: "n1", data: { kind: "image", title: "cat.png" } });
  // The import puts one file in the media folder and leaves the source where it was.
  expect(readdirSync(join(folder, "media"))).toHaveLength(1);
  expect(readdirSync(join(bound, "assets"))).toEqual(["cat.png"]);

  // Its card has the picture's shape from the beginning, and its place among those of its step.
  Object.assign(context, { runId: "run", callId: "call-2-3" });
  const phone = sharp({ create: { width: 160, height: 90, channels: 3, background: "teal" } });
  // Orientation 6 means a quarter turn for display, so the stored 160 by 90 picture must reach the
  // canvas as 90 by 160.
  await phone.withMetadata({ orientation: 6 }).jpeg().toFile(join(bound, "手机.jpg"));
  await call("folder_import_to_canvas", { rel: "手机.jpg" });
  // The step joins the run's id with the first number of the call's id, and the second number is
  // the place: "run" and "call-2-3" give "run-2" and 3.
  const ordered = { step: "run-2", at: 3 };
  expect(canvas.mock.lastCall![1]).toMatchObject({ width: 90, height: 160, ordered });

  const laid = async (length: number) => {
    writeFileSync(join(bound, "剧本.txt"), "雨".repeat(length));
    const { data } = await call("folder_import_to_canvas", { rel: "剧本.txt" });
    return [at(canvas.mock.lastCall, 1, "content", "length"), at(data, "note")];
  };
  // A text of 22,400 characters arrives whole and without a note; one of 130,000 is cut to 120,000
  // and the note names the full length.
  expect(await laid(22_400)).toEqual([22_400, undefined]);
  expect(await laid(130_000)).toEqual([120_000, expect.stringContaining("全文 130000 字")]);
});

it("moves the run to a project by a part of its name, makes a new one, and never guesses between two", async () => {
  const projects = createProjectStore({ userData: folder, accountOwner: () => null, log: () => {} });
  for (const projectName of ["春节短片", "春节海报"])
    await projects.save({ projectName, doc: { nodes: [], edges: [] } });
  const call = caller(createProjectTools({ projects, prepareProject: () => {}, openProject: () => {} }));

  expect((await call("canvas_switch_project", { name: "春节" })).error).toMatch(
    /^匹配到多个同名或相近画布项目/,
  );
  // The refused call must leave the run where it was.
  expect(context.workspace).toBe("甲");
  expect((await call("canvas_switch_project", { name: "海报" })).data).toMatchObject({
    workspace: "春节海报",
    created: false,
  });
  expect((await call("canvas_switch_project", { name: "中秋" })).data).toMatchObject({ created: true });
  expect(context.workspace).toBe("中秋");
  // Two saved at the start plus the one just made; neither the ambiguous call nor the partial
  // match added any.
  expect((await projects.list()).projects).toHaveLength(3);
});

it("an update of an entry keeps what the call leaves out", async () => {
  const knowledgeBase = createKnowledgeBase({ userData: folder });
  const call = caller(createKnowledgeTools({ knowledgeBase }));
  const entry = { category: "product", title: "保温杯", content: "24 小时保温" };
  await call("kb_upsert", { ...entry, tags: ["杯子"], platform: "抖音" });
  // Tags and platform are left out here, yet both must survive beside the new content.
  const updated = await call("kb_upsert", { ...entry, content: "48 小时保温" });
  expect(updated.data).toMatchObject({
    created: false,
    entry: { content: "48 小时保温", tags: ["杯子"], platform: "抖音", workspace: "甲" },
  });
});

it("one new sentence does not take the place of a whole entry, unless it is meant to", async () => {
  const knowledgeBase = createKnowledgeBase({ userData: folder });
  const call = caller(createKnowledgeTools({ knowledgeBase }));
  // 13 characters repeated 90 times make 1,170, against 6 in the sentence that tries to replace
  // them.
  const entry = { category: "product", title: "手冲壶", content: "细口，控温，容量六百毫升。".repeat(90) };
  await call("kb_upsert", entry);
  const sentence = { ...entry, content: "也有白色的了" };
  // Two equal calls at once must both be refused, so neither counts as confirming the other. Each
  // refusal hands back the stored entry.
  const twins = await Promise.all([call("kb_upsert", sentence), call("kb_upsert", sentence)]);
  for (const twin of twins) expect(twin).toMatchObject({ ok: false, data: { entry } });
  expect(knowledgeBase.search({ query: "手冲壶" })).toMatchObject([entry]);
  // The old text is still contained in this one, so it is accepted at the first call.
  const merged = { ...entry, content: `${entry.content}也有白色的了` };
  expect(await call("kb_upsert", merged)).toMatchObject({ ok: true });
  const { id } = knowledgeBase.search({ query: "手冲壶" })[0];
  // Whoever only repeats the call, with its id or without, has not meant to shorten it.
  for (const [first, then] of [
    [{ id }, {}],
    [{}, { id }],
  ]) {
    // Puts the long text back, since the first round ends with the short one stored.
    await call("kb_upsert", merged);
    const written: boolean[] = [];
    for (const named of [first, first, then])
      written.push((await call("kb_upsert", { ...entry, content: "停售", ...named })).ok);
    expect(written).toEqual([false, false, true]);
    // The same id and a single hit show that the entry was shortened in place, not doubled.
    expect(knowledgeBase.search({ query: "手冲壶" })).toMatchObject([{ id, content: "停售" }]);
  }
});
