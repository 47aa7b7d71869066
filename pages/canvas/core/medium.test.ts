// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { showResult } from "../generation/landing";
import { modules } from "../modules";
import type { Canvas } from "./canvas";
import type { CanvasNode } from "./types";

const SRC = "kelvo-media://media/dog.png";
/**
 * Each of these fields is expected to go when the source changes. The loop in the first test
 * checks them by name, so a field added here is covered in every case.
 */
const KNOWN = {
  path: "/old.png",
  live: { outputs: [] },
  poster: "kelvo-media://media/old.jpg",
  reversedPrompt: "一间客厅",
  layerScanCache: [{ name: "沙发" }],
  videoReverseData: { shots: [] },
  mediaWidth: 800,
  mediaHeight: 600,
  joinedFrom: ["a", "b"],
};
let canvas: Canvas;

beforeEach(async () => {
  const item = { ok: true, kind: "image", mediaUrl: SRC };
  const importFiles = async () => ({ ok: true, data: { items: [item] } });
  window.kelvoDesktop = wholeBridge({ projects: fakeProjects().projects, media: { importFiles } });
  ({ canvas } = testCanvas(...modules));
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
});

/**
 * Each way gets the node as it stands and must end with SRC on it. The new version is matched by
 * title instead of id.
 */
const ways: [string, (node: CanvasNode) => unknown][] = [
  [
    "a generation",
    (node) => {
      canvas.pushHistory();
      canvas.beginRun(node, { status: "generating" });
      showResult(canvas, node, { src: SRC });
    },
  ],
  ["a drop", ({ id }) => canvas.importDroppedFiles([{ name: "d.png", path: "/d.png" }], { intoNodeId: id })],
  ["an agent", ({ id }) => canvas.applyTool("canvas_patch_node", { id, src: SRC, status: "ready" })],
  [
    "an agent's new version",
    ({ title }) => canvas.applyTool("canvas_write_node", { kind: "image", title, src: SRC }),
  ],
  ["the page", ({ id }) => canvas.updateMediaNode(id, { src: SRC })],
];

test.each(ways)(
  "what was known of a picture goes with it when %s brings another, and comes back",
  async (_, bring) => {
    // The real probe can take five seconds; undefined is its answer when the size takes too long
    // to tell.
    Object.assign(canvas, { probeMediaSize: async () => undefined });
    const src = "kelvo-media://media/old.png";
    // Cloned, so that no case can alter the nested values that later cases compare with.
    const { id } = canvas.addNode("image", { title: "图1", src, ...structuredClone(KNOWN) } as never)!;
    // Looked up at each use, because an undo may put another object in the node's place.
    const node = () => canvas.nodeById(id)!;
    const found = {
      candidates: [{ id: "a", name: "沙发", box: [1, 2, 3, 4] }],
      picked: { a: true },
      prompt: "细一点",
    };
    // Kept apart from KNOWN because a draft goes only in part: the findings are emptied, the typed
    // prompt stays.
    node().toolDraft = { "layer-decompose": structuredClone(found) };
    const landed = vi.fn();
    canvas.hooks.resultLanded.add(landed);
    await bring(node());
    expect(node().src).toBe(SRC);
    for (const name of Object.keys(KNOWN)) expect([name, node()[name as "src"]]).toEqual([name, undefined]);
    expect(node().toolDraft).toMatchObject({
      "layer-decompose": { candidates: [], picked: {}, prompt: "细一点" },
    });
    expect(landed).toHaveBeenCalledOnce();
    // A single undo has to restore everything, so a way must record its step before the old fields
    // are deleted, and record only one.
    canvas.undo();
    expect(node()).toMatchObject({ src, ...KNOWN, toolDraft: { "layer-decompose": found } });
  },
);

test("what an agent tells of its new file stays, and so does what is known when the file is the same", () => {
  const node = canvas.addNode("image", { src: "old", ...KNOWN } as never)!;
  const patch = (args: object) =>
    canvas.applyTool("canvas_patch_node", { id: node.id, status: "ready", ...args });
  patch({ src: "old" });
  expect(node).toMatchObject(KNOWN);
  // The path survives because putMedium clears the old fields before it sets the new ones.
  patch({ src: SRC, path: "/new.png" });
  // This was read from "old" while the node now holds SRC, so the prompt is not taken over.
  patch({ seen_src: "old", reversedPrompt: "一间客厅" });
  expect([node.path, node.reversedPrompt]).toEqual(["/new.png", undefined]);
  patch({ seen_src: SRC, reversedPrompt: "一只狗" });
  expect(node.reversedPrompt).toBe("一只狗");
});
