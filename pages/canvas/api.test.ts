// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { promptMarker } from "../../common/prompts/prompt-tokens";
import { wholeBridge } from "../../tests/support/bridge";
import { createCanvasApi } from "./api";
import { fakeProjects, testCanvas } from "./canvas.fixture";
import { overlaps } from "./core/boxes";
import type { Canvas } from "./core/canvas";
import type { CanvasNode } from "./core/types";
import { orderOf } from "./generation/video-request";
import { modules } from "./modules";

let canvas: Canvas;
let toasts: string[];
let disk: ReturnType<typeof fakeProjects>;
const media = { export: vi.fn(), exportLive: vi.fn(), importFiles: vi.fn() };

beforeEach(async () => {
  // `media` is shared by all tests of the file, so the answers and recorded calls of the previous
  // test have to go first.
  vi.resetAllMocks();
  disk = fakeProjects();
  window.kelvoDesktop = wholeBridge({ projects: disk.projects, media, pathForFile: () => "" });
  ({ canvas, toasts } = testCanvas(...modules));
  canvas.setProject("甲");
  // The fake disk has no project "甲" and answers that it is empty. Waiting here keeps that load
  // from ending in the middle of a test that has already added nodes.
  await canvas.whenProjectLoaded();
});

/**
 * The given fields come last, so a test can override the position and `silent`.
 */
const add = (type: string, fields: object) => canvas.addNode(type, { x: 0, y: 0, silent: true, ...fields })!;
const measured = { mediaWidth: 1, mediaHeight: 1 };

// The first four nodes must all be missing: a table, a blank text, a video still being made and a
// label. The untitled text is delivered as "文稿", and the image node whose source is an mp4 counts
// as a video.
test("only finished work can be delivered, each piece as what it shows", () => {
  add("table", { columns: [], rows: [] });
  add("text", { text: "  " });
  add("video", { status: "generating" });
  add("label", { title: "第一幕" });
  add("text", { text: "雨夜", title: "" });
  add("image", { src: "kelvo-media://media/a.mp4", title: "动图", ...measured });
  expect(createCanvasApi(canvas).getExportableNodes()).toMatchObject([
    { kind: "text", title: "文稿", text: "雨夜" },
    { kind: "video", type: "video", title: "动图", status: "ready", src: "kelvo-media://media/a.mp4" },
  ]);
});

test("what other pages place after a right-click on the canvas covers nothing", () => {
  const api = createCanvasApi(canvas);
  add("image", { width: 300, height: 300, ...measured });
  // The point lies inside the 300 by 300 picture at the origin, so placing anything there would
  // cover it.
  canvas.page.pendingPosition = { x: 100, y: 89 };
  for (const _ of [1, 2]) api.addNode("image", { src: "a.png", clear: true, silent: true, ...measured });
  const { nodes } = canvas.state;
  // A box overlaps itself, so a node that touches no other finds exactly itself.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
});

// The columns are the case's name, the words of the order and the notice expected, where an empty
// string means none. Only words that match neither the card nor the earlier order count as a
// retelling and silence the notice.
test.each([
  ["new words", "@图1 在雨里跑来", ""],
  ["the words of its card", "@图1 跑来", "Shot 1 在视频节点建好以后改过"],
  ["those that its film was made from", "@图1 走来", "Shot 1 在视频节点建好以后改过"],
])("what the price of a clip says of its new storyboard, when it is ordered with %s", (_, words, told) => {
  const lead = promptMarker(add("image", { src: "a.png", ...measured }).id);
  const clip = add("video", { segment_group: "《账本》", segment_index: 1, prompt: `${lead} 走来` });
  canvas.connectNodes(canvas.state.nodes[0]!.id, clip.id);
  canvas.ensureGeneration(clip);
  // Recorded while the prompt still says "走来"; the next line changes the card to "跑来". That order
  // gives the third case words which the film was made from but the card no longer shows.
  clip.orderedAs = orderOf(clip, canvas);
  clip.prompt = `${lead} 跑来`;
  // The same shot takes place at "雨夜" in the table now and at "清晨" in the rows it was filmed from,
  // which is the change to be told.
  const [rows, before] = ["雨夜", "清晨"].map((place) => [["Shot 1", "Clip1", place]]);
  add("table", { rows, filmed: { film: "《账本》", rows: before } });
  expect(createCanvasApi(canvas).changedSince(clip.id, words)).toEqual(
    told ? expect.stringContaining(told) : "",
  );
});

// `toBe` compares the list itself and not its contents, since callers recognise a new choice by a
// new list.
test("a selection is the same one until another choice is made, also of the same node", () => {
  const api = createCanvasApi(canvas);
  const [dog, cat] = ["狗", "猫"].map((title) => add("image", { src: "a.png", title }));
  canvas.selectNode(dog.id);
  const first = api.selection();
  expect(first).toEqual({ pressed: [dog.id], newest: cat.id });
  // The tool's new node becomes the newest, but the user's choice must remain the very same list.
  const brought = canvas.applyTool("canvas_write_node", { kind: "text", text: "雨" });
  expect(api.selection().pressed).toBe(first.pressed);
  expect(api.selection().newest).toBe((brought as { node_id?: string }).node_id);
  // Choosing the dog again gives equal ids, yet it is a new choice and needs a new list.
  canvas.selectNode(dog.id);
  expect(api.selection().pressed).not.toBe(first.pressed);
});

/** With the mouse; `by` pixels to the right. */
function press({ id }: { id: string }, by = 0, part = "") {
  const card = canvas.nodeElement(id)!;
  const mouse = { bubbles: true, button: 0, buttons: 1, pointerId: 1, clientY: 5 };
  const fire = (type: string, on: Element, clientX: number) =>
    on.dispatchEvent(new PointerEvent(type, { ...mouse, clientX }));
  fire("pointerdown", part ? card.querySelector(part)! : card, 5);
  if (by) fire("pointermove", card, 5 + by);
  fire("pointerup", card, 5 + by);
}

const rightClick = ({ id }: { id: string }) =>
  canvas.nodeElement(id)!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, button: 2 }));

const selectAll = () =>
  canvas.commands.forKey(new KeyboardEvent("keydown", { key: "a", ctrlKey: true }))!.run();

// The last column joins the titles of the cards told as pressed: "狗稿" stands for both, an empty
// string for none. A drag alone does not count, but a press before or after it does.
test.each<[string, (dog: CanvasNode, text: CanvasNode) => unknown, string]>([
  ["moved aside", (dog) => press(dog, 50), ""],
  ["connected to another", (dog) => press(dog, 50, "[data-handle-id]"), ""],
  ["resized", (_, text) => press(text, 50, "[data-resize-dir='e']"), ""],
  ["moved, then pressed", (dog) => [press(dog, 50), press(dog)], "狗"],
  ["moved, then right-clicked", (dog) => [press(dog, 50), rightClick(dog)], "狗"],
  ["pressed, then moved", (dog) => [press(dog), press(dog, 50)], "狗"],
  ["moved, before Ctrl+A", (dog) => [press(dog, 50), selectAll()], "狗稿"],
  [
    "shown by a tool",
    ({ id }) => canvas.applyTool("canvas_graph_op", { action: "duplicate", node_ids: [id] }),
    "",
  ],
])("only what the user has pressed is told as pressed: a card that is %s", (_, act, pressed) => {
  const api = createCanvasApi(canvas);
  const dog = add("image", { src: "a.png", title: "狗", ...measured });
  const text = add("text", { text: "雨", title: "稿" });
  // Clears whatever adding the two cards may have selected, so that only the act under test
  // counts.
  canvas.state.selected = new Set();
  act(dog, text);
  // Something is selected in every case, so an empty list below means that it was not pressed, not
  // that nothing was selected.
  expect(canvas.state.selected.size).toBeGreaterThan(0);
  const told = api.selection().pressed;
  expect(told.map((id) => canvas.nodeById(id)!.title).join("")).toBe(pressed);
});

test("an undo is no new choice of what stays", () => {
  const api = createCanvasApi(canvas);
  const [dog, cat] = ["狗", "猫"].map((title) => add("image", { src: "a.png", title }));
  canvas.state.selected = new Set([dog.id, cat.id]);
  const { pressed } = api.selection();
  // Takes back the adding of the cat, which leaves the selection. The list read before must stay
  // the same object, although it still names both.
  canvas.undo();
  expect([...canvas.state.selected]).toEqual([dog.id]);
  expect(api.selection().pressed).toBe(pressed);
});

test("the state that other pages see is a copy, and follows undo", () => {
  const api = createCanvasApi(canvas);
  add("text", { text: "一" });
  add("image", {});
  const before = api.getState();
  // Written into the copy only; the canvas must still read "一" on the next line.
  before.nodes[0].text = "改";
  expect(canvas.state.nodes[0].text).toBe("一");
  canvas.undo();
  const { historyLength, futureLength, generationNodeId } = api.getState();
  // One undo moves one step from the history to the future, and no node is named while the
  // generation card is hidden.
  expect([historyLength, futureLength, generationNodeId]).toEqual([before.historyLength - 1, 1, null]);
});

test("the settings of an opened project show on their switches", async () => {
  const doc = {
    nodes: [{ id: "a", type: "text", text: "一" }],
    miniMap: false,
    snap: true,
    background: "grid",
  };
  // The document must be on the fake disk before the project is opened, because `load` answers
  // from these files.
  disk.files.set("乙", { projectId: "b", doc });
  createCanvasApi(canvas).setProject("乙");
  await canvas.whenProjectLoaded();
  expect(canvas.element("miniMap").hidden).toBe(true);
  expect(document.querySelector('[data-canvas-action="magnet"]')!.getAttribute("aria-pressed")).toBe("true");
  expect(canvas.element("canvasViewport").dataset.background).toBe("grid");
});

test("paths without a name are named after their file, and nothing is no import", async () => {
  const api = createCanvasApi(canvas);
  // None of these three holds a usable path: an empty list, a blank string and an object with an
  // empty path.
  for (const none of [[], " ", { path: "" }]) expect(await api.importLocalPaths(none)).toBe(0);
  // The item comes back without a name and with the file name "x.png". The expected title "a.png"
  // can thus only come from the path given, trimmed and cut at its backslashes.
  media.importFiles.mockImplementation(async ({ paths: [path] }) => {
    const item = {
      ok: true,
      name: "",
      kind: "image",
      fileName: "x.png",
      bytes: 1,
      mediaUrl: "kelvo-media://media/x.png",
    };
    return { ok: true, data: { items: path ? [item] : [] } };
  });
  expect(await api.importLocalPaths(" C:\\画\\a.png ")).toBe(1);
  expect(canvas.state.nodes[0].title).toBe("a.png");
});

const picture = { src: "kelvo-media://media/a.png", title: "", ...measured };
const live = {
  outputs: [
    { mediaUrl: "kelvo-media://media/l.mov", name: "l.mov" },
    { path: "/l.jpg", name: "l.jpg" },
  ],
};
// Each row holds the node's fields, the answer to the export and the toasts expected. A cancelled
// export says nothing, and a live picture reports the number of files and their folder.
test.each([
  [picture, { ok: true, data: { name: "a.png" } }, ["已导出：a.png"]],
  [picture, { ok: false, canceled: true }, []],
  [picture, { ok: false, error: { message: "磁盘已满" } }, ["磁盘已满"]],
  [{ ...picture, live }, { ok: true, data: { dir: "/照片", files: [1, 2] } }, ["已导出 2 个文件到 /照片"]],
])("the download button says what became of the file", async (fields, answer, told) => {
  // A picture with `live` outputs is exported through a request of its own, which takes a list of
  // items; the others send one url, with "media" as the file name when the title is empty.
  const request = "live" in fields ? media.exportLive : media.export;
  request.mockResolvedValue(answer);
  const { id } = add("image", fields);
  canvas.nodeElement(id)!.querySelector<HTMLElement>("[data-node-download]")!.click();
  await vi.waitFor(() => expect(toasts).toEqual(told));
  expect(request).toHaveBeenCalledWith(
    expect.objectContaining(
      "live" in fields
        ? {
            items: [
              { url: "kelvo-media://media/l.mov", name: "l.mov" },
              { path: "/l.jpg", name: "l.jpg" },
            ],
          }
        : { url: "kelvo-media://media/a.png", fileName: "media" },
    ),
  );
});
