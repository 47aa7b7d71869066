// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { switchVideoModel } from "../../../common/models/model-switch";
import { sceneOf } from "../../../common/models/scene.fixture";
import { wholeBridge } from "../../../tests/support/bridge";
import { testCanvas } from "../canvas.fixture";
import { overlaps } from "./boxes";
import type { Canvas } from "./canvas";
import { GROUP_PADDING } from "./constants";
import { normalizeTableData, textNodeSize } from "./tables";

let canvas: Canvas;
let toasts: string[];
// Each test starts on a fresh canvas with an empty list of toasts. Some tests assign `canvas`
// again after putting stubs in place, so the shared variable, not a copy of it, is what they read.
beforeEach(() => {
  ({ canvas, toasts } = testCanvas());
});

test("a node from a handle's menu lands beside its source, connected, as one step", () => {
  const source = canvas.addNode("text", { x: 0, y: 0 })!;
  // The menu remembers the connection, and the next `addNode` uses it: the image takes the menu's
  // place and gets its edge without a call to `connectNodes`.
  canvas.openAddMenu({ x: 360, y: 0 }, undefined, {
    connection: { sourceId: source.id, placement: "beside" },
  });
  const node = canvas.addNode("image")!;
  expect([node.x, node.y, node.status]).toEqual([360, 0, "empty"]);
  expect(canvas.state.edges).toMatchObject([{ from: source.id, to: node.id }]);
  expect(toasts).toEqual(["已添加文本节点", "已创建节点并连接来源节点"]);
  // A single undo has to take away both the node and its edge. Were they two steps, one of the two
  // checks below would still find something left.
  canvas.undo();
  expect(canvas.state.nodes).toHaveLength(1);
  expect(canvas.state.edges).toHaveLength(0);
});

test("a film that is made from an upright picture is upright, by the handle's menu as by a line to a card", () => {
  const picture = canvas.addNode("image", { src: "kelvo-media://media/a.png", width: 197, height: 373 })!;
  const card = canvas.addNode("video")!;
  canvas.connectNodes(picture.id, card.id);
  canvas.openAddMenu(undefined, undefined, { connection: { sourceId: picture.id, placement: "beside" } });
  for (const film of [card, canvas.addNode("video")!])
    expect(film).toMatchObject({ videoRatio: "9:16", videoOrientation: "portrait" });
  // The first two toasts come from adding the picture and the card. What remains is one message
  // for each way of connecting, so both ways must adapt the film and say so in the same words.
  expect(toasts.slice(2)).toEqual(Array(2).fill("已连接节点，并自动匹配为 9:16 竖屏"));
  // A shape that is marked as chosen outranks the picture: the film stays 16:9 although its source
  // is 197 × 373.
  const wide = canvas.addNode("video", { videoRatio: "16:9", videoShapeChosen: true })!;
  canvas.connectNodes(picture.id, wide.id);
  expect(wide.videoRatio).toBe("16:9");
  // This film is upright already when it is connected, and a later switch to another model must
  // not turn it back.
  const short = canvas.addNode("video", { modelId: "video-short", videoRatio: "9:16" })!;
  canvas.connectNodes(picture.id, short.id);
  switchVideoModel(sceneOf([]), short, { id: "video-value", displayName: "性价比版" });
  expect(short.videoRatio).toBe("9:16");
});

// The card has no picture yet, so only the ratio it is set to can decide. A square one counts as
// upright here: 1:1 leads to a 9:16 film.
test.each([
  ["16:9", "16:9"],
  ["1:1", "9:16"],
  ["9:16", "9:16"],
])("a film from a card whose picture is to be %s is %s", (imageRatio, videoRatio) => {
  const card = canvas.addNode("image", { imageRatio })!;
  const film = canvas.addNode("video")!;
  canvas.connectNodes(card.id, film.id);
  // A film without a ratio of its own counts as 16:9, so the first case passes whether the field
  // was written or left unset.
  expect(film.videoRatio ?? "16:9").toBe(videoRatio);
});

const LYING = { type: "video", src: "a.mp4", mediaWidth: 1280, mediaHeight: 720 };
const UPRIGHT = { type: "video", src: "b.mp4", mediaWidth: 720, mediaHeight: 1280 };
const PERSON = { type: "image", src: "c.png", width: 200, height: 400 };
const STREET = { type: "image", src: "d.png", width: 400, height: 200 };
// The sources are connected in the order of the list. Ordinarily the first decides: STREET at 400
// × 200 keeps the film lying though UPRIGHT follows. With the character transfer model the film
// source decides wherever it stands, so LYING wins over PERSON in both orders.
test.each([
  ["upright like the film that it follows", undefined, [UPRIGHT], "9:16"],
  ["lying like the film that it follows", undefined, [LYING], "16:9"],
  ["lying like its picture, whatever film comes beside it", undefined, [STREET, UPRIGHT], "16:9"],
  ["like the film in which somebody is exchanged", CHARACTER_TRANSFER_VIDEO_MODEL, [PERSON, LYING], "16:9"],
  ["like it, too, when they are named later", CHARACTER_TRANSFER_VIDEO_MODEL, [LYING, PERSON], "16:9"],
])("a film is %s", (_, modelId, sources, ratio) => {
  // With the transfer model the film starts upright, the opposite of the expected 16:9, so these
  // cases pass only if connecting really changes the ratio.
  const videoRatio = modelId ? "9:16" : "16:9";
  const film = canvas.addNode("video", { modelId, videoRatio })!;
  for (const { type, ...fields } of sources) canvas.connectNodes(canvas.addNode(type, fields)!.id, film.id);
  expect(film.videoRatio).toBe(ratio);
});

test("a new node covers no other, unless the user points at its place", () => {
  const source = canvas.addNode("text", { x: 0, y: 0 })!;
  const beside = () => {
    const connection = { sourceId: source.id, placement: "beside" } as const;
    canvas.openAddMenu({ x: 360, y: 0 }, undefined, { connection });
    return canvas.addNode("image", { clear: true })!;
  };
  const fromMenu = () => {
    canvas.openAddMenu();
    return canvas.addNode("image", { clear: true })!;
  };
  const [first, second, third, fourth] = [beside(), beside(), fromMenu(), fromMenu()];
  // Both were asked for at the same place beside the source. The second gives way downwards: same
  // x, and a gap of 100 below the first.
  expect([second.x, second.y]).toEqual([first.x, first.y + first.height + 100]);
  const all = [source, first, second, third, fourth];
  // A node overlaps itself, so a result of exactly that one node means that it touches none of the
  // other four.
  for (const one of all) expect(all.filter((other) => overlaps(one, other))).toEqual([one]);

  // A menu opened at a point without a connection means that the user chose the place. The node is
  // centred there even though `clear` is set, and the half pixel in 50.5 shows that the place is
  // not rounded.
  canvas.openAddMenu({ x: 400, y: 50.5 });
  const pointed = canvas.addNode("text", { clear: true })!;
  expect([pointed.x, pointed.y]).toEqual([400 - pointed.width / 2, 50.5 - pointed.height / 2]);
});

test("cards that were placed by the program stay clear of each other when their films arrive", () => {
  const group = canvas.addNode("group", { x: 2000, y: 0 })!;
  const loose = () => {
    canvas.openAddMenu();
    return canvas.addNode("video", { clear: true })!;
  };
  const grouped = () => {
    // The waiting group is named again before each card, so both pictures are added as its
    // members.
    canvas.page.pendingGroupId = group.id;
    return canvas.addNode("image")!;
  };
  const cards = [loose(), loose(), loose(), grouped(), grouped()];
  // All five cards are placed before any gets its size. The films then take the shape of 1080 ×
  // 1920 and the pictures that of 1080 × 1080, and this growth must not push one card over
  // another.
  for (const card of cards) canvas.setMediaNodeDisplaySize(card, 1080, card.type === "video" ? 1920 : 1080);
  for (const card of cards) expect(cards.filter((other) => overlaps(card, other))).toEqual([card]);
});

test("a place or name that the caller does not know is the canvas's own choice", () => {
  // The keys are present but hold undefined, which a plain spread over the defaults would let win.
  // The sum is finite only if both coordinates are numbers, so one check covers x and y.
  const node = canvas.addNode("image", { x: undefined, y: undefined, title: undefined })!;
  expect([Number.isFinite(node.x + node.y), node.title]).toEqual([true, "图片"]);
});

test("undoing another step keeps a result that has arrived since", async () => {
  const image = canvas.addNode("image", { x: 0, y: 0 })!;
  Object.assign(image, { status: "generating", progress: 40 });
  // The step is recorded while the image is still generating at x 0. Undo must therefore bring
  // back the old place but not the old status, or the finished picture would be lost from the
  // card.
  canvas.pushHistory();
  image.x = 500;
  await null;
  Object.assign(image, { status: "ready", src: "kelvo-media://media/paid.png", progress: 100 });
  canvas.undo();
  expect(canvas.nodeById(image.id)).toMatchObject({
    x: 0,
    status: "ready",
    src: "kelvo-media://media/paid.png",
  });
});

test("a group's frame holds a picture that was measured, in a project that is not shown as well", async () => {
  const load = vi.fn();
  vi.stubGlobal(
    "Image",
    class {
      naturalWidth = 1024;
      naturalHeight = 1024;
      /**
       * The handler is only stored, not called, so the test itself decides when the picture has
       * loaded: after `setProject` has run again.
       */
      set onload(loaded: () => void) {
        load.mockImplementation(loaded);
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  // The first round stays in the project where the picture lies, the second shows another one
  // before the size arrives.
  for (const shown of ["甲", "乙"]) {
    ({ canvas } = testCanvas());
    canvas.setProject("甲");
    await canvas.whenProjectLoaded();
    const group = canvas.addNode("group", { x: 0, y: 0 })!;
    const picture = canvas.addNode("image", { x: 0, y: 0, parentId: group.id })!;
    // The frame is fitted to the unmeasured picture first. The width checked at the end can then
    // only be right if the measurement fits the frame once more.
    canvas.syncGroupBounds(group);
    picture.src = "kelvo-media://media/a.png";
    canvas.syncMediaNodeDimensions(picture);
    canvas.setProject(shown);
    await canvas.whenProjectLoaded();
    load();
    await vi.waitFor(() => expect(picture.width).toBe(350));
    expect(group.width).toBe(350 + 2 * GROUP_PADDING);
  }
});

test("a picture that a layout has placed keeps its box, and its size is known", async () => {
  vi.stubGlobal(
    "Image",
    class {
      naturalWidth = 1080;
      naturalHeight = 1920;
      set onload(loaded: () => void) {
        queueMicrotask(loaded);
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  canvas = testCanvas().canvas;
  const box = { x: 0, y: 0, width: 240, height: 219 };
  // The first picture carries no mark and serves as the contrast: it is resized to 197 × 373 from
  // its 1080 × 1920. The three marked ones keep 240 × 219, yet all four learn their `mediaWidth`.
  const marks = [{}, { splitRepaint: { groupId: "g", shot: 1 } }, { plevikKeyframe: {} }, { longform: {} }];
  const nodes = marks.map((mark) => canvas.addNode("image", { ...box, ...mark, src: "a.png" } as never)!);
  await vi.waitFor(() => expect(nodes.map(({ mediaWidth }) => mediaWidth)).toEqual(Array(4).fill(1080)));
  expect(nodes.map(({ width, height }) => [width, height])).toEqual([
    [197, 373],
    ...Array(3).fill([240, 219]),
  ]);
});

test("a film that the browser cannot show has the size that the program reads", async () => {
  // Assigning `src` to any video element now only reports loaded metadata and gives no picture
  // size, so the size has to come from `probe` below. The setter sits on the prototype and is put
  // back when the test ends.
  const load = vi.spyOn(HTMLVideoElement.prototype, "src", "set").mockImplementation(function (
    this: HTMLVideoElement,
  ) {
    // Its sound alone can be played.
    queueMicrotask(() => this.onloadedmetadata?.(new Event("loadedmetadata")));
  });
  onTestFinished(() => load.mockRestore());
  const probe = vi.fn(async () => ({ ok: true, data: { width: 1080, height: 1920 } }));
  window.kelvoDesktop = wholeBridge({ videoTools: { probe } });
  onTestFinished(() => void (window.kelvoDesktop = undefined));
  ({ canvas } = testCanvas());
  const film = canvas.addNode("video", { src: "kelvo-media://media/phone.mov" })!;
  canvas.syncMediaNodeDimensions(film);
  await vi.waitFor(() => expect(film).toMatchObject({ mediaWidth: 1080, mediaHeight: 1920 }));
  expect(film.height).toBeGreaterThan(film.width);
});

test("a redraw leaves a field that is typed in alone, and unchanged nodes untouched", () => {
  const text = canvas.addNode("text", { x: 0, y: 0, text: "a" })!;
  const other = canvas.addNode("image", {
    x: 400,
    y: 0,
    src: "kelvo-media://media/a.png",
    mediaWidth: 1,
    mediaHeight: 1,
  })!;
  const field = canvas.nodeElement(text.id)!.querySelector("textarea")!;
  const picture = canvas.nodeElement(other.id)!.querySelector("img");
  field.focus();
  // The document changes while the field has the focus, which is the case where replacing the
  // textarea would end the edit.
  text.text = "ab";
  other.x = 420;
  canvas.renderAll();
  // `toBe` compares the elements themselves. A new textarea or img with equal content would fail,
  // while the move to 420 must still reach the style.
  expect(canvas.nodeElement(text.id)!.querySelector("textarea")).toBe(field);
  expect(canvas.nodeElement(other.id)!.querySelector("img")).toBe(picture);
  expect(canvas.nodeElement(other.id)!.style.left).toBe("420px");
});

test("a card that fails leaves the others drawn", () => {
  // Drawing catches the error and logs it, so the log is silenced for this test.
  const log = vi.spyOn(console, "error").mockReturnValue();
  const body = () => {
    throw new Error("broken");
  };
  canvas.kinds.add({ ...canvas.kinds.get("text"), type: "broken", body });
  const broken = canvas.addNode("broken")!;
  // Added after the broken card, this one would stay undrawn if the error escaped from the drawing
  // loop.
  const text = canvas.addNode("text", { text: "好的" })!;
  expect(canvas.nodeElement(broken.id)!.textContent).toContain("显示不出来");
  expect(canvas.nodeElement(text.id)!.querySelector("textarea")!.value).toBe("好的");
  log.mockRestore();
});

test("names and texts of a document never become markup", () => {
  // The quote and bracket at the start would close an attribute and its tag if they were not
  // escaped, so the string tests titles inside attributes as well as plain text.
  const bad = '"><img src=x onerror=alert(1)>';
  for (const type of ["text", "image", "label"]) {
    const node = canvas.addNode(type, { title: bad, text: bad })!;
    expect(canvas.nodeElement(node.id)!.querySelectorAll("[onerror]")).toHaveLength(0);
    // An error replaces the card's usual body with one that shows the reason, so the same string
    // is tried again there.
    node.status = "error";
    node.error = bad;
    canvas.renderAll();
    expect(canvas.nodeElement(node.id)!.querySelectorAll("[onerror]")).toHaveLength(0);
  }
});

test("tables take lists and keyed rows, and say what is missing", () => {
  // An empty heading gets a name from its position, numbers become strings, and the row with
  // nothing in it is dropped.
  expect(
    normalizeTableData(
      ["", "B"],
      [
        [1, 2],
        ["", ""],
      ],
    ),
  ).toEqual({ ok: true, columns: ["列 1", "B"], rows: [["1", "2"]] });
  // Keyed rows follow the order of the columns, not that of their keys: A comes first, giving y
  // before x.
  expect(normalizeTableData(["A", "B"], [{ B: "x", A: "y" }])).toMatchObject({ rows: [["y", "x"]] });
  // As models fill them.
  expect(normalizeTableData(["A", "B"], [[1, { speaker: "小林", text: "走" }, "完"]])).toMatchObject({
    rows: [["1", "小林 走 完"]],
  });
  expect(normalizeTableData(["A"], [[""]], { keepEmptyRows: true })).toMatchObject({
    ok: true,
    rows: [[""]],
  });
  expect(normalizeTableData([], [["1"]])).toMatchObject({
    ok: false,
    error: expect.stringContaining("columns"),
  });
  // Without `keepEmptyRows` a table whose rows are all blank is refused, not returned with no
  // rows.
  expect(normalizeTableData(["A"], [["", ""]])).toMatchObject({
    ok: false,
    error: expect.stringContaining("都是空的"),
  });
});

// The last text is six lines of 23 characters each: `padStart` fills up to 24 including the line
// break, and `trim` removes the final break. Short lines keep the width of 260, these widen the
// card to 320, and a single long paragraph takes 400.
test.each([
  ["nothing", "", 260, 150],
  ["one paragraph", "字".repeat(600), 400, 452],
  ["a poem", `秋夜${"\n月光落在窗台".repeat(10)}`, 260, 272],
  ["rules that are a little wider than the card", "\n".padStart(24, "字").repeat(6).trim(), 320, 292],
])("a text card has room for %s", (_, text, width, height) => {
  expect(textNodeSize(text)).toEqual({ width, height });
});
