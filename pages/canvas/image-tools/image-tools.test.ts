/*
 * Exercises the picture tools through a whole canvas in a simulated page: toolbar and panels,
 * orders for pictures, undo, project changes and the geometry of crops and placement. Most cases
 * begin with `start`, which puts one finished picture on the canvas; `sent` then collects the
 * orders that went out and `disk` holds the projects. Where timing matters, a promise is kept open
 * by the test, which acts in between and then resolves it. Pure functions such as
 * `normalizeLayout` and `draggedArea` are called directly.
 */
import { html } from "../../html";
// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from "vitest";
import { KELVO_CATALOG } from "../../../common/models/catalogue";
import type { Fields } from "../../../common/values";
import { picture } from "../generation/canvas.fixture";
import { movedTool, normalizeLayout } from "../toolbar/layout";
import { panelPlace, toolbarPlace } from "../toolbar/place";
import { areaOfAspect, draggedArea } from "./derived/crop";
import { startTools } from "./tools.fixture";

const SRC = "kelvo-media://media/hill.png";

/**
 * The source is 1600 by 1000, a ratio of 1.6, which the sizes expected further down follow from.
 * It stands at the origin, so that whatever is placed beside it has a larger `x`.
 */
async function start(gateway: Parameters<typeof startTools>[0] = {}) {
  const started = await startTools(gateway);
  const size = { mediaWidth: 1600, mediaHeight: 1000, width: 350, height: 242 };
  const source = started.canvas.addNode("image", { title: "山", src: SRC, x: 0, y: 0, ...size })!;
  return { ...started, source };
}

// Storage outlives a single case in this environment, so what one of them stored would otherwise
// reach the next.
beforeEach(() => localStorage.clear());

test("a tool buys one picture beside its source, however often it is pressed, and one undo takes it away", async () => {
  const { canvas, sent, source, press, panel } = await start({ image: () => picture("fine.png") });
  // These two fields may change by merely using a tool. They are levelled in both copies, so the
  // comparison covers the rest of the source.
  const settled = { toolDraft: undefined, isNew: false };
  const before = structuredClone({ ...source, ...settled });
  press('[data-image-tool="super-resolution"]');
  press('[data-hd-tier="4K"]');
  expect(panel.textContent).toMatch(/1 张图片额度.*生成高清图/);
  // Two presses and a direct call follow each other without waiting, so the second and third meet
  // a run that is still under way.
  press("[data-tool-send]");
  press("[data-tool-send]");
  canvas.sendImageTool();
  await vi.waitFor(() => expect(canvas.state.nodes[1]?.status).toBe("ready"));

  expect(sent).toHaveLength(1);
  // The long side of 3840 divided by the source's ratio of 1.6 gives 2400.
  expect(sent[0]).toMatchObject({ refImages: [SRC], size: "3840x2400", quality: "high", n: 1 });
  expect(canvas.state.nodes).toHaveLength(2);
  const made = canvas.state.nodes[1];
  expect(made).toMatchObject({ title: "山 · 高清", derivedFrom: source.id, derivedKind: "super-resolution" });
  expect(made.x).toBeGreaterThan(source.x + source.width);
  expect({ ...canvas.nodeById(source.id), ...settled }).toEqual(before);
  // A single undo has to remove the node together with its picture; the redo must bring back the
  // finished result, not a node that still waits.
  canvas.undo();
  expect(canvas.state.nodes.map(({ id }) => id)).toEqual([source.id]);
  canvas.redo();
  expect(canvas.state.nodes[1].src).toBe("kelvo-media://media/fine.png");
});

test("whoever would buy a smaller picture than the source is told before", async () => {
  const { canvas, source, press, panel } = await start();
  const warning = () => panel.querySelector(".warning")?.textContent;
  press('[data-image-tool="super-resolution"]');
  expect(warning()).toBeUndefined();
  // The source is changed in place, so the test has the panel drawn again before it reads the
  // warning. Both sizes are 4:3: 4032 × 3024 is the source, 2048 × 1536 what would be bought.
  Object.assign(source, { mediaWidth: 4032, mediaHeight: 3024 });
  canvas.renderImageToolPanel();
  expect(warning()).toBe("结果 2048 × 1536，比源图小");
});

test("drawings from one picture stand close below each other", async () => {
  const { canvas, source } = await start();
  const draw = () => {
    // The second drawing is placed after the first has got its display size, so the height in the
    // sum below is the one the placement could see.
    const node = canvas.addDrawingBeside(source, { src: SRC, width: 1600, height: 1000 }, {});
    // As when its pixels have been seen.
    canvas.setMediaNodeDisplaySize(node, 1600, 1000);
    return node;
  };
  const [first, second] = [draw(), draw()];
  // Same column, and a gap of 30 between the lower edge of the first and the upper edge of the
  // second.
  expect([second.x, second.y]).toEqual([first.x, first.y + first.height + 30]);
});

test("a panorama is one step, too, with the hidden picture that is made for it", async () => {
  const { canvas, sent, source } = await start({ image: () => picture("round.png") });
  canvas.openImageTool("panorama-reference", source);
  canvas.sendImageTool();
  // When the run is done, the selection has moved to the node that carries the new picture.
  await vi.waitFor(() => expect(canvas.nodeById([...canvas.state.selected][0])?.src).toContain("round.png"));
  expect(sent).toMatchObject([{ refImages: [SRC], size: "2048x1024" }]);
  // `visibleNodes` leaves out the picture made along the way, whereas the check after the undo
  // reads `state.nodes` and so would find it if it had stayed behind.
  expect(canvas.visibleNodes().map(({ type }) => type)).toEqual(["image", "panorama"]);
  canvas.undo();
  expect(canvas.state.nodes.map(({ id }) => id)).toEqual([source.id]);
});

test("the picture lands in the project where it was asked for; without leave to pay nothing is made", async () => {
  const { canvas, sent, source, disk } = await start({ image: () => picture("wide.png") });
  const asked: ((allowed: boolean) => void)[] = [];
  // Keeps the answer to the payment question open, so that the test decides when it comes and what
  // happens before it.
  canvas.ui.requireQuota = () => new Promise<boolean>((resolve) => asked.push(resolve));
  source.toolDraft = { outpaint: { prompt: "海边" } };
  canvas.openImageTool("outpaint", source);
  canvas.sendImageTool();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  asked[0](false);
  // The spinner's end shows that the refused run is over; counting earlier could miss an order
  // that was still on its way.
  await vi.waitFor(() => expect(canvas.element("imageToolPanel").querySelector(".spinner")).toBeNull());
  expect([sent.length, canvas.state.nodes.length]).toEqual([0, 1]);

  canvas.sendImageTool();
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  // The project changes while the question is open. The yes that follows belongs to 甲, so the
  // picture must be in that project's stored document and the canvas of 乙 must stay empty.
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  asked[1](true);
  await vi.waitFor(() =>
    expect(disk.files.get("甲")?.doc.nodes).toMatchObject([{ title: "山" }, { status: "ready" }]),
  );
  expect(sent).toHaveLength(1);
  expect(canvas.state.nodes).toEqual([]);
});

test("what is typed in a panel stays: while it is drawn again, when it closes, and through an undo", async () => {
  const { canvas, source, panel } = await start();
  // Gives the undo further down a step to take back that has nothing to do with the typing.
  canvas.addNode("text", { x: 900, y: 0 });
  await null;
  canvas.openImageTool("redraw", source);
  const field = panel.querySelector("textarea")!;
  const send = () => panel.querySelector<HTMLButtonElement>("[data-tool-send]")!;
  expect(send().disabled).toBe(true);
  field.focus();
  // The angle brackets must come back as plain characters when the panel is built from the draft.
  field.value = "换成 <雪> 夜";
  field.dispatchEvent(new Event("input", { bubbles: true }));
  canvas.renderAll();
  // `toBe` asks for the very same element. An equal one built anew would have lost the focus and
  // the place of the cursor.
  expect(panel.querySelector("textarea")).toBe(field);
  expect(document.activeElement).toBe(field);
  expect(send().disabled).toBe(false);

  const leave = new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true });
  field.dispatchEvent(leave);
  // Escape closes the panel but leaves the source selected.
  expect([panel.hidden, canvas.state.selected.has(source.id)]).toEqual([true, true]);
  canvas.undo();
  // The node is looked up again by its id, as the reference from before the undo need not be the
  // object that the state holds now.
  canvas.openImageTool("redraw", canvas.nodeById(source.id));
  expect(panel.querySelector("textarea")?.value).toBe("换成 <雪> 夜");
});

test("no panel stands over another project, nor over a document that was read late", async () => {
  const { canvas, disk, source, panel } = await start();
  canvas.openImageTool("redraw", source);
  expect(panel.hidden).toBe(false);
  let arrive = (_: object) => {};
  // Holds back the document of 乙, so that a panel can be opened on the still empty canvas before
  // the stored nodes arrive and replace it.
  disk.next.load = () => new Promise((resolve) => (arrive = resolve));
  canvas.setProject("乙");
  expect(panel.hidden).toBe(true);

  canvas.openImageTool("redraw", canvas.addNode("image", { src: SRC })!);
  expect(panel.hidden).toBe(false);
  arrive({ ok: true, doc: { doc: { nodes: [{ id: "old", type: "image", src: SRC }] } } });
  await canvas.whenProjectLoaded();
  expect(panel.hidden).toBe(true);
});

test("an undo takes back neither words that were paid for nor what was set for a film", async () => {
  const { canvas, source } = await start();
  const film = canvas.addNode("video", { src: "kelvo-media://media/sea.mp4", x: 900, y: 0 })!;
  canvas.addNode("text", { x: 1800, y: 0 });
  await null;
  // Both values are set after the text node was added, so a plain return to the earlier state
  // would lose them.
  source.reversedPrompt = "雪夜的山";
  film.videoDraft = { ratio: { w: 4, h: 3 } };
  canvas.undo();
  // `toMatchObject` also compares the length of a list: two entries prove that the undo did remove
  // the text node.
  expect(canvas.state.nodes).toMatchObject([
    { reversedPrompt: "雪夜的山" },
    { videoDraft: { ratio: { w: 4, h: 3 } } },
  ]);
});

test("a panorama is one undo step, and one that was deleted while it was made comes back with its picture", async () => {
  let arrive = (_: object) => undefined as void;
  const image = () => new Promise((resolve) => void (arrive = resolve));
  const { canvas, sent, source } = await start({ image });
  canvas.openImageTool("panorama-reference", source);
  canvas.sendImageTool();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  const { id } = canvas.state.nodes.find(({ type }) => type === "panorama")!;
  // Records the state before the removal, which makes the deletion a step of its own. The first
  // undo below therefore restores the panorama, and the second takes back the making of it.
  canvas.pushHistory();
  canvas.state.nodes = canvas.state.nodes.filter((node) => node.id !== id);
  // The picture arrives while its panorama is absent from the canvas, so the result has to reach
  // the node kept in the history as well.
  arrive(picture("around.png"));
  await vi.waitFor(() => expect(canvas.state.nodes[1].status).toBe("ready"));

  canvas.undo();
  // Tried again, it would be paid for a second time.
  expect(canvas.nodeById(id)).toMatchObject({ status: "ready", src: "kelvo-media://media/around.png" });
  canvas.undo();
  expect(canvas.state.nodes.map((node) => node.id)).toEqual([source.id]);
});

test("what is chosen after the button was pressed is not bought", async () => {
  const { canvas, sent, source } = await start({ image: () => picture() });
  let arrive = (_: []) => undefined as void;
  // The run waits here for its references, which opens a gap between the press and the order in
  // which the draft can still be changed.
  const references = () => new Promise<[]>((resolve) => void (arrive = resolve));
  canvas.toolbarTools.add({
    id: "slow",
    label: "慢",
    desc: "",
    icon: "brush",
    place: "more",
    order: 99,
    draft: ({ wish = "海" }: { wish?: string }) => ({ wish }),
    panel: { body: () => html`` },
    generation: { prompt: () => "海", fields: (_, { wish }) => ({ imageTier: wish }), references },
  });
  canvas.toolDraft(source, "slow").wish = "2k";
  const run = canvas.runImageToolGeneration(source, "slow");
  // Comes after the run has started. An order that read the draft after waiting would carry `4K`
  // instead of `2k`.
  canvas.toolDraft(source, "slow").wish = "4K";
  arrive([]);
  await run;
  await expect.poll(() => [sent.length, canvas.state.nodes[1].imageTier]).toEqual([1, "2k"]);
});

test("agents open a panel for the user, or hear why not", async () => {
  const { canvas, source, panel } = await start();
  const open = async (args: Fields) => canvas.applyTool("canvas_open_image_tool", args);
  const id = source.id;
  // The answer to an unknown name lists tools that do exist, so that the agent can choose again.
  expect((await open({ node_id: id, tool: "wand" })).error).toContain("crop（裁剪）");
  source.status = "generating";
  expect(await open({ node_id: id, tool: "crop" })).toMatchObject({ ok: false, error: "当前节点正在生成" });
  source.status = "ready";
  expect(await open({ node_id: id, tool: "crop" })).toMatchObject({ ok: true });
  expect(panel.dataset.tool).toBe("crop");
  // Selecting another node closes the panel and hides the toolbar of the picture.
  canvas.selectNode(canvas.addNode("text")!.id);
  expect([panel.hidden, canvas.element("imageNodeToolbar").hidden]).toEqual([true, true]);
});

/**
 * A small set with two tools for either place, so that the expected lists stay short and do not
 * depend on the tools that are really installed.
 */
const TOOLS = [
  { id: "crop", place: "bar" },
  { id: "redraw", place: "bar" },
  { id: "de-ai", place: "more" },
  { id: "six-view", place: "more" },
] as const;

// Columns are the name, the stored value, and the expected `pinned` and `more`. In the damaged
// case `pinned` is no list and counts for nothing, while `more` loses the 7 and the second `crop`;
// tools named nowhere go to their own place. In the third form `redraw` lands in `more` although
// its own place is the bar, because it was not pinned. The second form puts `de-ai` and `six-view`
// on the bar as well.
test.each<[string, unknown, string[], string[]]>([
  ["nothing stored", null, ["crop", "redraw"], ["de-ai", "six-view"]],
  [
    "damaged",
    { schema: 4, pinned: "crop", more: [7, "crop", "crop"] },
    ["redraw"],
    ["crop", "de-ai", "six-view"],
  ],
  [
    "tools that came and went since",
    { schema: 4, pinned: ["six-view", "gone"], more: ["redraw"] },
    ["six-view", "crop"],
    ["redraw", "de-ai"],
  ],
  ["the second form", { schema: 2, pinned: ["crop"] }, ["de-ai", "crop", "six-view"], ["redraw"]],
  ["the third form", { schema: 3, pinned: ["crop"] }, ["crop"], ["redraw", "de-ai", "six-view"]],
])("every tool has one place on the toolbar: %s", (_, stored, pinned, more) => {
  expect(normalizeLayout(stored, [...TOOLS])).toEqual({ schema: 4, pinned, more, seen: [] });
});

test("a tool is put where the gap was pointed at", () => {
  // `move` works on a fresh copy, so no case sees the outcome of an earlier one.
  const layout = { schema: 4, pinned: ["a", "b", "c"], more: ["d"], seen: [] } as const;
  const move = (...to: [string, "bar" | "more", number?]) =>
    movedTool(structuredClone(layout) as never, ...to);
  // Gaps are counted in the list as it stands before the move. `a` already lies before gap 1, so
  // nothing changes and the result is undefined; gap 3 lies behind `c`.
  expect(move("a", "bar", 1)).toBeUndefined();
  expect(move("a", "bar", 3)?.pinned).toEqual(["b", "c", "a"]);
  expect(move("c", "bar", 0)?.pinned).toEqual(["c", "a", "b"]);
  expect(move("b", "more", 0)).toMatchObject({ pinned: ["a", "c"], more: ["b", "d"] });
  // Without a gap the tool goes to the end of the list.
  expect(move("d", "bar")).toMatchObject({ pinned: ["a", "b", "c", "d"], more: [] });
});

test("a crop area stays in the picture and keeps its aspect", () => {
  const area = { x: 0.08, y: 0.08, w: 0.84, h: 0.84 };
  const near = (x: number, y: number, w: number, h: number) =>
    Object.fromEntries(
      Object.entries({ x, y, w, h }).map(([name, value]) => [name, expect.closeTo(value, 3)]),
    );
  // An empty handle moves the whole area. It stops at 1 - 0.84 = 0.16 on the right and at 0 on
  // top, and keeps its size.
  expect(draggedArea(area, "", 1, -1)).toEqual(near(0.16, 0, 0.84, 0.84));
  // The opposite corner stays at 0.92 and the side shrinks no further than 0.08, which puts the
  // pulled corner at 0.84.
  expect(draggedArea(area, "nw", 2, 2)).toEqual(near(0.84, 0.84, 0.08, 0.08));
  expect(draggedArea(area, "se", 2, 0)).toEqual(near(0.08, 0.08, 0.92, 0.84));
  // In a square picture 16:9 makes the height 0.84 × 9 / 16 = 0.4725, and the area stays centred
  // on 0.5. In the next line the picture itself is 16:9, so the width in fractions is 0.84 ×
  // (9/16) / (16/9), about 0.266.
  expect(areaOfAspect(area, "16:9", 1)).toEqual(near(0.08, 0.264, 0.84, 0.4725));
  expect(areaOfAspect(area, "9:16", 16 / 9)).toEqual(near(0.367, 0.08, 0.266, 0.84));
  expect(areaOfAspect(area, "free", 1)).toEqual(area);
});

/** Presses an element of the open panel that is 200 by 100 large, and drags. */
function drag(element: Element | null, from: [number, number], to = from) {
  // The simulated page lays nothing out, so sizes would be zero. While the spy is in place any
  // element reports 200 by 100, hence it is removed again at the end. Without `to`, the drag is a
  // press on one spot.
  const size = vi.spyOn(Element.prototype, "getBoundingClientRect");
  size.mockReturnValue(new DOMRect(0, 0, 200, 100));
  for (const [type, [clientX, clientY]] of [
    ["pointerdown", from],
    ["pointermove", to],
    ["pointerup", to],
  ] as const)
    element!.dispatchEvent(
      new PointerEvent(type, { bubbles: true, button: 0, pointerId: 1, clientX, clientY }),
    );
  size.mockRestore();
}

test("a pulled corner of the crop frame follows the hand, also with a ratio chosen", async () => {
  const { canvas, source, panel, press } = await start();
  press('[data-image-tool="crop"]');
  press('[data-crop-aspect="1:1"]');
  // Read after the ratio was chosen, so it is the frame from which the pull starts.
  const { rect } = canvas.toolDraft(source, "crop");
  const corner = () => panel.querySelector('[data-crop-handle="se"]');
  drag(corner(), [100, 50], [110, 50]);
  // 10 of 200 pixels are 0.05 of the width. The height stays as it was, so the pull is not forced
  // back into 1:1.
  expect(canvas.toolDraft(source, "crop").rect).toEqual({ ...rect, w: expect.closeTo(rect.w + 0.05) });
});

test("a mark that was just drawn can be restyled, rewritten and deleted", async () => {
  const { canvas, source, panel, press } = await start();
  canvas.openImageTool("annotate", source);
  // A function, so that the marks are read from the draft anew at each check; the same holds for
  // the surface, which a redraw may replace.
  const marks = () => canvas.toolDraft(source, "annotate").shapes;
  const surface = () => panel.querySelector("[data-annotate-surface]");
  const write = (text: string) => {
    const field = panel.querySelector<HTMLInputElement>("[data-annotate-text]")!;
    field.value = text;
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  press('[data-annotate-tool="rectangle"]');
  drag(surface(), [20, 20], [80, 80]);
  press('[data-annotate-stroke="8"]');
  // For the next one.
  press('[data-annotate-color="#34c759"]');
  expect(marks()).toMatchObject([{ strokeWidth: 8, color: "#ff3b30" }]);

  press('[data-annotate-tool="text"]');
  // Words written before the press go into the mark it places; those written after it change the
  // mark just placed.
  write("你好");
  drag(surface(), [50, 50]);
  write("再见");
  expect(marks()).toMatchObject([{ type: "rectangle" }, { text: "再见", color: "#34c759" }]);
  // Whoever types the next words before placing them loses none.
  drag(surface(), [90, 50]);
  // The second press carries 再见 over to the new mark, and the first one gets back the words it was
  // placed with.
  expect(marks().slice(1)).toMatchObject([{ text: "你好" }, { text: "再见" }]);
  panel.querySelector<HTMLElement>('[data-annotate-step="undo"]')!.click();
  expect(marks().slice(1)).toMatchObject([{ text: "你好" }]);
  drag(surface(), [50, 50]);
  surface()!.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", bubbles: true, cancelable: true }));
  expect(marks()).toMatchObject([{ type: "rectangle" }, { text: "你好" }]);
  // Marks live in the draft of the source, so drawing them has added no node.
  expect(canvas.state.nodes).toHaveLength(1);
});

test("who makes a film anew writes at once what it shall show", async () => {
  const { canvas, press } = await start();
  canvas.addNode("video", { src: "kelvo-media://media/film.mp4", status: "ready" });
  press('[data-toolbar-action="regenerate"]');
  expect(document.activeElement?.id).toBe("generationPrompt");
});

test("a tool's field takes what is typed next, unless it opens while somebody turns to the conversation", async () => {
  const { canvas, source, panel, press } = await start();
  source.toolDraft = { redraw: { prompt: "海边" } };
  press('[data-image-tool="redraw"]');
  const field = panel.querySelector("textarea")!;
  // The cursor stands behind the two characters already there, so typing continues them.
  expect([document.activeElement === field, field.selectionStart]).toEqual([true, 2]);
  canvas.closeImageToolPanel();
  const chat = canvas.element("chatInput");
  // Opening the panel must not pull the focus away from the conversation.
  chat.focus();
  canvas.openImageTool("redraw", source);
  expect(document.activeElement).toBe(chat);
});

test("words stand where a press asked for them, and once", async () => {
  const { canvas, source, panel, press } = await start();
  canvas.openImageTool("annotate", source);
  press('[data-annotate-tool="text"]');
  const write = (text: string) => {
    const field = panel.querySelector<HTMLInputElement>("[data-annotate-text]")!;
    field.value = text;
    // A field reports `input` while typing and `change` once the words are settled. Both are sent
    // here, and together they must leave a single mark.
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
  drag(panel.querySelector("[data-annotate-surface]"), [50, 50]);
  write("看这里");
  write("看这里吧");
  // The press came before any words; 50 of 200 pixels is where they must stand.
  expect(canvas.toolDraft(source, "annotate").shapes).toMatchObject([{ text: "看这里吧", x: 0.25 }]);
});

test("light can be asked for from right below", async () => {
  const { canvas, source, panel } = await start();
  canvas.openImageTool("relight", source);
  const marker = () => panel.querySelector("[data-ball-marker]")!;
  // The marker is fetched again for each press, since the panel may have been redrawn. However
  // many of the forty are needed, the angle must come to rest at exactly -90.
  for (let step = 0; step < 40; step += 1)
    marker().dispatchEvent(
      new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true, cancelable: true }),
    );
  expect(canvas.toolDraft(source, "relight").v).toBe(-90);
});

test("toolbar and panel stand where neither covers the other", () => {
  const area = { width: 800, height: 600 };
  const bar = { width: 400, height: 40 };
  const node = { left: 200, top: 200, width: 300, height: 200 };
  // Centred over the node: 200 + 150 - 200 = 150. Above it the bar needs its own 40 and a gap of
  // 8, so 200 - 48 = 152.
  expect(toolbarPlace(node, bar, area, 60, [])).toMatchObject({ left: 150, top: 152 });
  const title = { left: 100, top: 150, width: 600, height: 38 };
  // The title takes the room above, so the bar goes 10 below the node's lower edge at 400.
  expect(toolbarPlace(node, bar, area, 60, [title]).top).toBe(410);
  const panel = { left: 150, top: 410, width: 500, height: 150 };
  // With both places taken, the bar moves above the title: 150 - 48 = 102.
  expect(toolbarPlace(node, bar, area, 60, [panel, title]).top).toBe(102);
  const whole = { left: 0, top: 0, width: 800, height: 600 };
  expect(toolbarPlace(node, bar, area, 60, [whole]).isCovered).toBe(true);
  expect(panelPlace(node, { width: 500, height: 150 }, area, 60)).toEqual({ left: 100, top: 414 });
  // At a height of 400 the panel does not fit under the node. It goes 16 to its right, at 500 +
  // 16, and is raised to end 8 above the area's lower edge.
  expect(panelPlace(node, { width: 250, height: 400 }, area, 60)).toEqual({ left: 516, top: 192 });
  // Too tall for either place, the panel starts at 60, the limit passed as the last argument.
  expect(panelPlace(node, { width: 500, height: 580 }, area, 60).top).toBe(60);
});

/**
 * The second entry of the catalogue, so that falling back to the first would be noticed.
 */
const OTHER_MODEL = KELVO_CATALOG.image[1].id;

test("a panorama takes the model that was picked, and without quota nothing is added", async () => {
  const { canvas, sent, source, panel } = await start({ image: () => picture("round.png") });
  // Refuses once and agrees from then on.
  const requireQuota = vi.fn(async () => true).mockResolvedValueOnce(false);
  canvas.scene.catalog.image = KELVO_CATALOG.image;
  Object.assign(canvas.ui, { requireQuota });
  canvas.openImageTool("panorama-reference", source);
  const picker = panel.querySelector<HTMLSelectElement>("[data-tool-model]")!;
  picker.value = OTHER_MODEL;
  picker.dispatchEvent(new Event("change", { bubbles: true }));
  canvas.sendImageTool();
  // Waits for both signs: without the first, the check could pass before the run had even asked.
  await expect.poll(() => requireQuota.mock.calls.length > 0 && !panel.querySelector(".spinner")).toBe(true);
  expect(canvas.state.nodes).toHaveLength(1);
  // Nothing is picked again, so the choice must have survived the refused attempt.
  canvas.sendImageTool();
  await expect.poll(() => sent).toMatchObject([{ model: OTHER_MODEL }]);
});

test("a sheet of six views is drawn by the composer's model", async () => {
  const { canvas, sent, source } = await start({ image: () => picture() });
  canvas.scene.catalog.image = KELVO_CATALOG.image;
  // The model is set in the state of the surrounding interface and not in the panel, so the order
  // can have it from there alone.
  Object.assign(canvas.ui, { state: { ...canvas.ui.state, imageModelId: OTHER_MODEL } });
  canvas.openImageTool("six-view", source);
  canvas.sendImageTool();
  await expect.poll(() => sent).toMatchObject([{ model: OTHER_MODEL }]);
});
