// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { picture, startCanvas } from "../canvas.fixture";

const card = () => document.querySelector<HTMLElement>("#generationOverlay")!;
const editor = () => document.querySelector<HTMLElement>("#generationPrompt")!;
const press = (selector: string) => card().querySelector<HTMLElement>(selector)!.click();
const chips = () =>
  [...card().querySelectorAll<HTMLElement>("[data-part='references'] .chip")].map((chip) => chip.title);

/**
 * Runs the change on the editor as it stands at that moment, then sends the input event by hand,
 * because changing the DOM from script fires none.
 */
function type(change: (editor: HTMLElement) => void) {
  change(editor());
  editor().dispatchEvent(new InputEvent("input", { bubbles: true }));
}
const key = (name: string, options: KeyboardEventInit = {}) =>
  editor().dispatchEvent(
    new KeyboardEvent("keydown", { key: name, bubbles: true, cancelable: true, ...options }),
  );

const image = (canvas: Canvas, title: string) =>
  canvas.addNode("image", { title, src: `kelvo-media://media/${title}.png`, silent: true })!;
const tokenOf = (id: string) => `@<ref:${id}>`;

test.each<[string, Partial<CanvasNode>, boolean]>([
  ["an empty picture", {}, true],
  ["a draft that an agent left to the user", { type: "video", status: "awaiting_user" }, true],
  ["a running one", { status: "generating" }, false],
  ["a failed one", { status: "error" }, false],
  ["a finished one", { src: "kelvo-media://media/a.png" }, false],
  ["finished speech", { type: "audio", src: "kelvo-media://media/a.wav", taskId: "generation-1" }, true],
  ["an imported sound", { type: "audio", src: "kelvo-media://media/a.mp3" }, false],
  ["a sound cut from a film", { type: "audio", src: "kelvo-media://media/a.wav", model: "分离音轨" }, false],
])("selecting %s opens its card: %#", async (_, { type = "image", ...fields }, opens) => {
  const { canvas } = await startCanvas();
  const node = canvas.addNode(type, fields)!;
  expect(!card().hidden).toBe(opens);
  // Rows whose node is not ready end here. For the rest, an explicit request must open the card,
  // even where adding the node had left it hidden.
  if (node.status !== "ready") return;
  canvas.openGenerationFor(node);
  expect([card().hidden, canvas.overlayNodeId]).toEqual([false, node.id]);
  // Draws the nodes again with the card open. If opening it had written the card's own model into
  // an imported or cut sound, the label read below would show that instead of "音频" or "分离音轨".
  canvas.renderAll();
  // The speech model that the card offers has not made it.
  if (type === "audio" && !fields.taskId)
    expect(canvas.nodeElement(node.id)!.querySelector(".node-audio span")!.textContent).toBe(
      fields.model ?? "音频",
    );
  // Closing has to hold: selecting the same node again must not bring the card back, not even for
  // a row whose card had opened by itself at the start.
  canvas.closeGenerationPanel();
  canvas.selectNode(node.id);
  expect(card().hidden).toBe(true);
});

test("letters go into the node without a redraw; a reference lives as long as its token", async () => {
  const { canvas } = await startCanvas();
  const lake = image(canvas, "湖");
  // This reference sits in the node's own list, while the lake comes in over an edge. So they part
  // ways when their tokens go: the first leaves the list, the second stays connected and turns up
  // as a chip.
  const manual = {
    id: "m",
    name: "山",
    src: "kelvo-media://media/m.png",
    kind: "image",
    viaPrompt: true,
  } as const;
  const node = canvas.addNode("image", {
    references: [manual],
    prompt: `${tokenOf("m")}和${tokenOf(lake.id)}`,
  })!;
  canvas.connectNodes(lake.id, node.id);
  // Kept for the identity check at the end. A rebuilt editor would look the same but lose the
  // caret.
  const before = editor();
  expect(chips()).toEqual([]);

  type((element) => element.append("，黄昏"));
  expect(node.prompt).toBe(`${tokenOf("m")}和${tokenOf(lake.id)}，黄昏`);
  // The elements themselves are held on to, since the same first token is put back later to stand
  // for an undo inside the editor.
  const [first, second] = before.querySelectorAll("[data-prompt-token]");
  type(() => first.remove());
  expect(node.references).toEqual([]);
  type(() => second.remove());
  expect(chips()).toEqual(["由连线自动引用，删除会断开画布连线"]);
  // As the editor's own undo does it.
  type((element) => element.prepend(first));
  expect(node.references).toEqual([manual]);
  expect(editor()).toBe(before);
});

test("what others write into the prompt is shown, and the next letter joins it", async () => {
  const { canvas } = await startCanvas();
  const node = canvas.addNode("image", { prompt: "旧" })!;
  // Written into the state directly, past the editor, so only the changed hook can tell the card.
  // If the editor still held "旧", the next letter would give "旧！" and wipe out the new text.
  canvas.nodeById(node.id)!.prompt = "智能体写的";
  canvas.hooks.changed.run(canvas.state);
  type((element) => element.append("！"));
  expect(node.prompt).toBe("智能体写的！");
  // The step back takes only the typed "！" away; the text that came from elsewhere was there
  // before it and has to stay, in the node and in the editor alike.
  canvas.undo();
  expect([canvas.nodeById(node.id)!.prompt, editor().textContent]).toEqual(["智能体写的", "智能体写的"]);
});

test("what is set on the card stays when something else is undone", async () => {
  const { canvas } = await startCanvas();
  const node = canvas.addNode("image", { prompt: "山" })!;
  const { x } = node;
  // The snapshot is taken before the move, so undo has the old x to return to. Tier and count are
  // set later without a snapshot here, and must outlive that undo.
  canvas.pushHistory();
  node.x = 500;
  await null;
  press('[data-generation-action="params"]');
  press("[data-pick-image-tier='4K']");
  press('[data-generation-action="count"]');
  canvas.undo();
  expect(canvas.nodeById(node.id)).toMatchObject({ x, imageTier: "4K", count: 2, prompt: "山" });
});

test("a word of an input method is neither sent, cut nor redrawn while it grows", async () => {
  const { canvas, sent, toasts } = await startCanvas({ image: () => picture() });
  // 7499 characters plus "ni" make 7501, one more than the limit of 7500, so the cut would strike
  // right in the middle of the word if it did not wait.
  const node = canvas.addNode("image", { prompt: "长".repeat(7499) })!;
  const before = editor();
  editor().dispatchEvent(new CompositionEvent("compositionstart", { bubbles: true }));
  type((element) => element.append("ni"));
  // With isComposing set, Enter belongs to the input method, so nothing may be sent.
  key("Enter", { isComposing: true });
  // A redraw asked for during composition must leave the same editor element in place, as
  // replacing it would break off the word.
  canvas.renderGenerationPanel(node);
  expect([editor(), node.prompt?.length, sent.length]).toEqual([before, 7501, 0]);
  // Only the end of the composition applies the limit: 7501 becomes 7500, and the user is told.
  editor().dispatchEvent(new CompositionEvent("compositionend", { bubbles: true }));
  expect([node.prompt?.length, toasts.at(-1)]).toEqual([7500, "提示词最多 7500 字，多出来的已经截掉"]);
});

test("a held key and an impatient finger buy one picture", async () => {
  // The resolver is taken out of the promise so that the login stays pending while the keys and
  // the button are pressed.
  let signIn = (_: boolean) => {};
  const signedIn = new Promise<boolean>((resolve) => (signIn = resolve));
  const { canvas, sent } = await startCanvas({ image: () => picture() });
  Object.assign(canvas.ui, { requireModelLogin: () => signedIn });
  const node = canvas.addNode("image", { prompt: "湖" })!;
  key("Enter");
  // One press, five repeats, another press and a click make eight triggers, all before the login
  // is settled. Just one request may come of them.
  for (let count = 0; count < 5; count += 1) key("Enter", { repeat: true });
  key("Enter");
  press("#generationSend");
  signIn(true);
  await vi.waitFor(() => expect(canvas.nodeById(node.id)?.status).toBe("ready"));
  expect(sent).toHaveLength(1);

  // The lock must end with the run: a new Enter on the finished node is a wish for another picture
  // and sends a second request.
  canvas.openGenerationFor(canvas.nodeById(node.id)!);
  key("Enter");
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  await vi.waitFor(() => expect(canvas.nodeById(node.id)?.status).toBe("ready"));
  expect(card().hidden).toBe(true);
});

test.each<[string, string]>([
  ["edge", "已移除素材，画布连线已断开"],
  ["manual", "已移除素材"],
  ["text", "已移除素材，画布连线已断开"],
])("removing a reference (%s) takes all that belongs to it, as one step", async (kind, told) => {
  const { canvas, toasts } = await startCanvas();
  const source = kind === "text" ? canvas.addNode("text", { text: "风" })! : image(canvas, "湖");
  // Used by the manual row only. A text node may have no src, hence the fallback to an empty
  // string.
  const own = { id: source.id, name: "湖", src: source.src ?? "", kind: "image" } as const;
  const node = canvas.addNode("image", kind === "manual" ? { references: [own] } : {})!;
  if (kind !== "manual") canvas.connectNodes(source.id, node.id);
  // A lineage edge between the same two nodes records descent and feeds nothing in. Removing the
  // reference has to cut the other edge and leave this one, so exactly one edge remains.
  canvas.state.edges.push({ id: "from", from: source.id, to: node.id, lineage: true });
  canvas.selectNode(node.id);
  press("[data-part='references'] [aria-label='移除引用']");
  expect([chips(), toasts.at(-1)]).toEqual([[], told]);
  expect(canvas.state.edges.filter((edge) => !edge.lineage)).toEqual([]);
  expect(canvas.state.edges).toHaveLength(1);
  // A single undo must bring the chip back, whether a list entry or an edge was removed.
  canvas.undo();
  expect(chips()).toHaveLength(1);
});

test("a line that is drawn from a node's handle leaves the open parameters, any other press closes them", async () => {
  const { canvas } = await startCanvas();
  const lake = image(canvas, "湖");
  const node = canvas.addNode("video", { prompt: "风" })!;
  press("[data-generation-action='params']");
  // Returns the picker as it stands right after the press, so two presses can be compared in one
  // expectation.
  const pressOn = (element: Element) => {
    element.dispatchEvent(new Event("pointerdown", { bubbles: true, composed: true }));
    return node.picker;
  };
  const other = canvas.nodeElement(lake.id)!;
  // The handle has to come first: the press on the node itself closes the picker, and after that a
  // press on the handle would prove nothing.
  expect([pressOn(other.querySelector("[data-handle-id]")!), pressOn(other)]).toEqual(["params", null]);
});

test("a long film is quoted while the slider is dragged, and the slider stays under the pointer", async () => {
  const { canvas } = await startCanvas();
  const node = canvas.addNode("video", { prompt: "风", modelId: "video-fast" })!;
  press("[data-generation-action='params']");
  const slider = card().querySelector<HTMLInputElement>("#videoDurationRange")!;
  const drag = (seconds: number) => {
    // The slider holds a position in the list of durations, not seconds. Only input is sent, never
    // change, so the drag is still going on at each check.
    slider.value = String(canvas.videoDurationOptions(node).indexOf(seconds));
    slider.dispatchEvent(new Event("input", { bubbles: true }));
    return card().querySelector("#generationSend")!.getAttribute("aria-label");
  };
  // The array is evaluated from left to right, so videoSeconds is read between the two drags and
  // must be 40 there, before 12 is set.
  expect([drag(40), node.videoSeconds, drag(12)]).toEqual(["拆分生成", 40, "提交生成"]);
  expect(card().querySelector("#videoDurationRange")).toBe(slider);
  expect(card().querySelector("[data-video-cost]")!.textContent).toBe("768p · 12 秒");
});

/**
 * Types the mention with the caret behind it and waits for the list to fill. An Enter before that
 * would find no entry to take.
 */
async function enterName(name: string) {
  editor().focus();
  type((field) => {
    field.textContent = `@${name}`;
    getSelection()!.collapse(field.firstChild, field.textContent.length);
  });
  await vi.waitFor(() => expect(document.querySelector("#mentionPicker [data-mention-id]")).not.toBeNull());
  key("Enter");
}

test.each<[string, Partial<CanvasNode>, "image" | "video" | "", string]>([
  ["upright like it", {}, "", "9:16"],
  ["as the user has chosen", { videoShapeChosen: true }, "", "16:9"],
  ["as the picture that it has already", {}, "image", "16:9"],
  ["as the film that it follows", {}, "video", "16:9"],
])("a film for which an upright photo is named is %s", async (_, chosen, other, ratio) => {
  const { canvas } = await startCanvas();
  const photo = image(canvas, "外婆");
  // 300 by 500 is 0.6, close to 9:16 (0.5625); the other source measures 1280 by 720, exactly
  // 16:9.
  Object.assign(photo, { width: 300, height: 500 });
  const wide = { src: "街", width: 500, height: 300, mediaWidth: 1280, mediaHeight: 720 };
  const source = other && canvas.addNode(other, wide);
  const node = canvas.addNode("video", chosen)!;
  if (source) canvas.connectNodes(source.id, node.id);
  await enterName("外婆");
  expect([node.prompt, node.videoRatio]).toEqual([expect.stringContaining(tokenOf(photo.id)), ratio]);
  expect(card().textContent).toContain(ratio);
  // The ratio that followed from naming the photo goes back with one undo, to 16:9 in each row.
  canvas.undo();
  expect(canvas.nodeById(node.id)!.videoRatio).toBe("16:9");
});

test("Enter takes the picture that is called as typed, not one whose name only begins so", async () => {
  const { canvas } = await startCanvas();
  const [longer, exact] = ["外婆 2024-05-01.jpg", "外婆"].map((title) => image(canvas, title));
  const node = canvas.addNode("image")!;
  // The longer title is both created first and connected, yet the exact match must still win over
  // it.
  canvas.connectNodes(longer.id, node.id);
  await enterName("外婆");
  expect(node.prompt).toContain(tokenOf(exact.id));
});
