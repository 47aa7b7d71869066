// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import type { Canvas } from "../core/canvas";
import { modules } from "../modules";

/**
 * All three are made anew before each test, so no project or node carries over.
 */
let canvas: Canvas;
let disk: ReturnType<typeof fakeProjects>;
/**
 * Sends one tool request as the desktop would and resolves with the answer to it.
 */
let ask: (request: object) => Promise<any>;

/**
 * Gives undefined for a project without a file, which tells a deleted project from an empty one.
 */
const texts = (name: string) => disk.files.get(name)?.doc.nodes.map((node: any) => node.text);
/**
 * Puts the file on the fake disk directly, past the canvas and its saving. The default id follows
 * the name, so 乙 has id-乙.
 */
const store = (name: string, text: string, projectId = `id-${name}`) =>
  disk.files.set(name, { projectId, doc: { nodes: [{ id: "n0", type: "text", title: "", text }] } });
/**
 * more is spread last, so a test can add a workspace or marks, or replace the tool.
 */
const write = (content: string, more: object = {}) =>
  ask({ tool: "canvas_write_node", args: { kind: "text", content }, ...more });

beforeEach(async () => {
  disk = fakeProjects();
  const waiting = new Map<string, (answer: any) => void>();
  // Does nothing until the canvas subscribes; a request sent before that would stay unanswered.
  let hear: (request: any) => void = () => {};
  window.kelvoDesktop = wholeBridge({
    projects: disk.projects,
    onCanvasToolRequest: (listener: any) => void (hear = listener),
    // The requestId picks the waiting promise and is taken off, so tests compare the bare answer.
    sendCanvasToolResult: ({ requestId, ...answer }: any) => waiting.get(requestId)?.(answer),
  });
  let counter = 0;
  ask = (request) =>
    new Promise((resolve) => {
      counter += 1;
      waiting.set(`ct-${counter}`, resolve);
      // The request is spread after the default, so args is an empty object unless the test gives
      // its own.
      hear({ requestId: `ct-${counter}`, args: {}, ...request });
    });
  ({ canvas } = testCanvas(...modules));
  // The file must be on disk before setProject loads it. Each test thus starts with one shown
  // node, 旧, and a first write lands at index 1.
  store("甲", "旧");
  canvas.bindToolBridge();
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
});

test("a request finds its project, shown or not, and a deleted or unreadable one stays as it is", async () => {
  store("乙", "旧");
  await write("新", { workspace: "乙" });
  await write("新");
  expect(canvas.state.nodes.map((node) => node.text)).toEqual(["旧", "新"]);
  // Polled, because these writes are not durable: the answer may come before the save.
  await expect
    .poll(() => [texts("甲"), texts("乙")])
    .toEqual([
      ["旧", "新"],
      ["旧", "新"],
    ]);

  store("丙", "旧");
  // The load of 丙 fails, so the write must answer with the disk's message and leave the file
  // untouched.
  disk.next.load = () => ({ ok: false, error: { code: "READ_FAILED", message: "磁盘忙" } });
  expect(await write("新", { workspace: "丙" })).toMatchObject({ ok: false, error: "磁盘忙" });
  disk.next.load = undefined;
  canvas.forgetProject("乙");
  expect(await write("迟到", { workspace: "乙" })).toMatchObject({ ok: false });
  // undefined for 乙 shows that the late write did not bring the forgotten project back.
  expect([texts("乙"), texts("丙")]).toEqual([undefined, ["旧"]]);
});

test("a request that arrives while the program starts waits for the project that will be shown", async () => {
  ({ canvas } = testCanvas(...modules));
  canvas.bindToolBridge();
  const { load } = disk.projects;
  // A load that names no project gets 甲, which stands for the project shown at start.
  disk.projects.load = ({ projectName = "甲" } = {}) => load({ projectName });
  const restored = canvas.restoreProjectFromDisk();
  const answers = await Promise.all([write("一"), write("二", { workspace: "甲" })]);
  await restored;
  expect(answers.map((answer) => answer.ok)).toEqual([true, true]);
  // Sorted, since the order in which the two waiting writes land is not part of the claim.
  expect(canvas.state.nodes.map((node) => node.text).sort()).toEqual(["一", "二", "旧"]);
});

test.each([
  ["甲", "shown"],
  ["乙", "not shown"],
])("a program outside hears of a write to %s, which is %s, when it is on disk", async (workspace) => {
  store(workspace, "旧");
  const marks = { workspace, workspaceId: `id-${workspace}`, durable: true, mutationKey: "k" };
  disk.next.save = () => ({ ok: false, error: { code: "DOC_TOO_LARGE", message: "超过上限" } });
  // toEqual permits no further defined property, so this refusal carries no node_id.
  expect(await write("新", marks)).toEqual({ ok: false, code: "DOC_TOO_LARGE", error: "超过上限" });
  disk.next.save = undefined;
  // The same mutationKey finds the node left by the refused save. The retry saves that node
  // instead of adding a second 新, as the texts below confirm.
  expect(await write("新", marks)).toMatchObject({ ok: true, data: { reused: true } });
  expect(texts(workspace)).toEqual(["旧", "新"]);
});

test("what its caller has given up is not made any more; news and what is paid for still arrive", async () => {
  store("乙", "旧");
  const { load } = disk.projects;
  disk.projects.load = async (wish?: any) => {
    await new Promise((resolve) => setTimeout(resolve, 60));
    return load(wish);
  };
  // The deadline is 30 ms away and a load takes at least about 60, so all three requests expire
  // while 乙 is being loaded.
  const late = { workspace: "乙", deadline: Date.now() + 30 };
  const news = { tool: "canvas_patch_node", args: { id: "n0", title: "已提交" }, ...late };
  const answers = await Promise.all([
    write("迟到", late),
    ask(news),
    write("已付", { ...late, durable: true, mutationKey: "k" }),
  ]);
  // The plain write is dropped, while the patch of an existing node and the durable write go
  // through.
  expect(answers.map(({ ok }) => ok)).toEqual([false, true, true]);
  expect(texts("乙")).toEqual(["旧", "已付"]);
  expect(disk.files.get("乙")?.doc.nodes[0].title).toBe("已提交");
  expect(await write("准时", { deadline: Date.now() + 5000 })).toMatchObject({ ok: true });
});

test("what the agent has paid for is written once, and on disk when it hears of it", async () => {
  const marks = { workspace: "甲", durable: true, mutationKey: "k" };
  disk.next.save = () => ({ ok: false, error: { code: "WRITE_FAILED", message: "磁盘已满" } });
  // The save fails after the node was made, so the answer is a failure and yet names the node at
  // index 1.
  const failure = await write("新", marks);
  // The node is there all the same, and whoever gives up on it must be able to say so on it.
  expect(failure).toMatchObject({ ok: false, error: "磁盘已满", node_id: canvas.state.nodes[1].id });
  disk.next.save = undefined;
  expect(await write("新", marks)).toMatchObject({ ok: true, data: { reused: true } });
  expect(texts("甲")).toEqual(["旧", "新"]);
});

test("a program outside never reaches another project than the one it named", async () => {
  store("乙", "旧");
  // Returns the error code alone; undefined means that the write was not refused with one.
  const code = async (request: object) => (await write("新", { durable: true, ...request })).code;
  // The name exists but its id is id-乙, so the mismatch must be refused.
  expect(await code({ workspace: "乙", workspaceId: "id-丙" })).toBe("PROJECT_CHANGED");
  expect(await code({ workspace: "", workspaceId: "id-乙" })).toBe("INVALID_OPERATION");
  const wide = { workspace: "乙", workspaceId: "id-乙", tool: "canvas_graph_op" };
  expect(await ask(wide)).toMatchObject({ ok: false, code: "INVALID_OPERATION" });

  // The page renamed its project, and another program made a new one of the old name.
  await canvas.renameCurrentProject("丁");
  store("甲", "别人的", "other");
  expect(await code({ workspace: "甲", workspaceId: "other" })).toBeUndefined();
  // The write follows name and id to the new 甲 on disk, while the shown project, now 丁, keeps its
  // single node.
  expect([texts("甲"), canvas.state.nodes.length]).toEqual([["别人的", "新"], 1]);
});

test("a reply's actions land in the project of the conversation", async () => {
  store("乙", "旧");
  const created = await canvas.addChatActions(
    [
      { type: "slides", title: "不认识" },
      { type: "image", prompt: "" },
      { type: "text", content: "台词" },
      { type: "table", columns: ["镜"], rows: [[""]] },
      { type: "image", title: "海" },
      { type: "text", content: "第五个" },
    ],
    { projectName: "乙", prompt: "画一张海" },
  );
  // Of six actions two are made. The unknown type, the image with an empty prompt, the table with
  // a blank cell and the last text are left out.
  expect(created.map(({ type, title }) => [type, title])).toEqual([
    ["text", "AI 文本"],
    ["image", "海"],
  ]);
  // The image has no text of its own, hence the empty third entry; lacking a prompt, it takes the
  // one of the conversation.
  expect(texts("乙")).toEqual(["旧", "台词", ""]);
  expect(disk.files.get("乙")?.doc.nodes.at(-1)).toMatchObject({ prompt: "画一张海" });
  expect(canvas.state.nodes).toHaveLength(1);
});

test("that nobody speaks in a clip is on disk, or it would be listened to again for a fee", async () => {
  const clip = { id: "n0", type: "video", src: "kelvo-media://media/a.mp4", longform: {} };
  disk.files.set("乙", { projectId: "id-乙", doc: { nodes: [clip] } });
  await ask({ tool: "canvas_note_node", args: { id: "n0", nobody_heard: true }, workspace: "乙" });
  // The note keeps the src that was listened to, so it is tied to that file and not just to the
  // node.
  await expect.poll(() => disk.files.get("乙")?.doc.nodes[0].longform.listenedSrc).toBe(clip.src);
});

test("a decision has one card, which keeps the record", async () => {
  const card = { id: "q1", runId: "r1", title: "选角", text: "谁来演？", height: 450 };
  await canvas.syncDramaCard("甲", card, false);
  // A decision that is not open and has no card yet adds none, so 旧 is still alone.
  expect(canvas.state.nodes).toHaveLength(1);
  window.replica!.liveDramaDecision = () => ({}) as never;
  window.replica!.mountDramaDecision = (host) => void (host.textContent = "面板");
  await canvas.syncDramaCard("甲", card, true);
  const host = document.querySelector("[data-drama-open]");
  canvas.renderAll();
  // The host was fetched before renderAll, so this proves that redrawing keeps the very same
  // element and the panel mounted in it.
  expect([host?.textContent, host?.isConnected]).toEqual(["面板", true]);
  await canvas.syncDramaCard("甲", { ...card, text: "小雨", height: 150 }, false);
  expect(document.querySelector(".node-drama")?.textContent).toBe("流程记录小雨");
  // Three syncs with the id q1 leave one card beside 旧, and its text is the outcome instead of the
  // question.
  expect(texts("甲")).toEqual(["旧", "小雨"]);
});
