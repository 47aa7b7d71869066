// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { normalizePromptMentions } from "../../../common/models/prompt-labels";
import { videoRefIssues } from "../../../common/models/reference-issues";
import type { ImportedItem } from "../../../common/records/media";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { job } from "../generation/canvas.fixture";
import { inner as generation } from "../generation/inner";
import { orderOf } from "../generation/video-request";
import { modules } from "../modules";
import { inner } from "./inner";

/**
 * Canvas, toasts and the stubs' state are made anew before each test.
 */
let canvas: Canvas;
let toasts: string[];
let disk: ReturnType<typeof fakeProjects>;
/** Runs while the main process copies a file. */
let meanwhile: () => unknown;
/**
 * The stored copies that were given up, in the order in which that happened.
 */
let discarded: string[];

const entry = (name: string) => ({ name, path: `/home/${name}` });

/**
 * Stands in for the main process. It goes by the first path alone: a name with 坏 fails, a known
 * extension gives a medium, and anything else becomes a text document of three lines.
 */
function importFiles({ paths }: { paths: string[] }): ImportedItem {
  // Taken from the path, not from the entry, so a test can let the stored name differ from the one
  // the user sees.
  const name = paths[0].split("/").at(-1) ?? "";
  const kind = ({ png: "image", tif: "image", mp4: "video", mp3: "audio" } as const)[name.split(".")[1]];
  if (name.includes("坏")) return { ok: false, name, error: "文件已损坏" };
  const mediaUrl = `kelvo-media://media/${name}`;
  return kind
    ? { ok: true, name, kind, fileName: name, bytes: 1, mediaUrl }
    : { ok: true, name, kind: "document", docKind: "text", bytes: 1, text: "一\n二\n三" };
}

beforeEach(async () => {
  disk = fakeProjects();
  meanwhile = () => undefined;
  discarded = [];
  const media = {
    discard: async ({ mediaUrl }: { mediaUrl: string }) => void discarded.push(mediaUrl),
    async importFiles(request: { paths: string[] }) {
      // Awaited before the answer, so a test can change the canvas in the middle of a copy or hold
      // the copy back.
      await meanwhile();
      const item = importFiles(request);
      return item.ok
        ? { ok: true, data: { items: [item] } }
        : { ok: false, error: { message: item.error, code: "IMPORT_FAILED" } };
    },
  };
  const videoTools = {
    // An address with 断 cannot be opened. The others can, but nothing is said about their size or
    // length.
    probe: async ({ url }: { url: string }) =>
      url.includes("断") ? { ok: false, error: { code: "BAD_MEDIA" } } : { ok: true, data: {} },
  };
  window.kelvoDesktop = wholeBridge({ projects: disk.projects, media, videoTools, pathForFile: () => "" });
  ({ canvas, toasts } = testCanvas(...modules));
  // Nothing is loaded here.
  Object.assign(canvas, { probeMediaSize: async () => undefined });
  canvas.setProject("甲");
  // Without this wait a test could add nodes before the project has finished loading.
  await canvas.whenProjectLoaded();
});

/**
 * Gives the centre instead of the corner, so cards of different sizes can be compared by their
 * cell.
 */
const box = ({ title, type, x, y, width, height }: any) => [title, type, x + width / 2, y + height / 2];

// Of five files two drop out: 坏.png fails in the copy, and d.exe is of no kind the canvas takes;
// the stub itself would have accepted it as text. Neither leaves a hole: b.txt moves up into the
// second column, and c.mp4 opens the second row.
test("a batch lands on a grid, and one broken file keeps nobody else out", async () => {
  const files = ["a.tif", "坏.png", "b.txt", "c.mp4", "d.exe"].map(entry);
  const count = await canvas.importDroppedFiles(files, { customAnchor: { x: 0, y: 0 } });
  expect(count).toBe(3);
  // A precision of -1 lets the vertical centre be off by less than 5.
  expect(canvas.state.nodes.map(box)).toEqual([
    ["a.tif", "image", 0, expect.closeTo(0, -1)],
    ["b.txt", "text", 760, expect.closeTo(0, -1)],
    ["c.mp4", "video", 0, expect.closeTo(330, -1)],
  ]);
  expect(canvas.state.nodes[1]).toMatchObject({ text: "一\n二\n三", height: 175 });
  // After a batch only the card that came last is selected.
  expect(canvas.state.selected).toEqual(new Set([canvas.state.nodes[2].id]));
  // The first failure is told with its reason, the rest only as a number.
  expect(toasts).toEqual(["已导入 3 个素材到画布", "坏.png：文件已损坏（另有 1 个文件没有导入）"]);
});

// The name comes in with e and a combining accent, as macOS may write it, while a keyboard usually
// gives the single letter é. Both spellings have to find the picture.
test("a picture that a Mac has named is meant by the name that somebody types", async () => {
  await canvas.importDroppedFiles([entry("Zoe\u0301.png")]);
  const card = canvas.addNode("image", { within: true })!;
  // The connection makes the picture a reference of the card, which the prompt then calls 图1.
  canvas.connectNodes(canvas.state.nodes[0].id, card.id);
  const isMeant = (typed: string) =>
    expect(normalizePromptMentions(canvas.scene, card, `@${typed} 在海边`)).toBe("@图1 在海边");
  isMeant("Zo\u00e9");
  isMeant("Zoe\u0301");
  // As projects have it that were saved before.
  canvas.state.nodes[0].title = "Zoe\u0301.png";
  isMeant("Zo\u00e9");
});

// The page can open none of the four, since its probe answers null. For a.png that is the end, but
// b.mp4 is kept because the program's own probe accepts it. The two files with 断 fail there as
// well. The copies of all three failures must be discarded, or they would stay on disk with no
// card that shows them.
test("a file that nothing can open is a failure and leaves no copy, a film that only the page cannot play is none", async () => {
  Object.assign(canvas, { probeMediaSize: async () => null });
  expect(await canvas.importDroppedFiles(["a.png", "b.mp4", "断.mp4", "断.mp3"].map(entry))).toBe(1);
  expect(canvas.state.nodes.map(({ title }) => title)).toEqual(["b.mp4"]);
  expect(toasts.at(-1)).toBe("a.png：图片已损坏，打不开（另有 2 个文件没有导入）");
  expect(discarded).toEqual(["a.png", "断.mp4", "断.mp3"].map((name) => `kelvo-media://media/${name}`));
});

// The length comes from the page if it can read the film, otherwise from the program's probe. The
// second film replaces the first in the same card, so the 3 seconds must give way to 7 and not
// stay behind.
test("a film that is brought in, or put in another's place, says how long it is", async () => {
  Object.assign(canvas, { probeMediaSize: async () => ({ width: 1920, height: 1080, durationSec: 3 }) });
  await canvas.importDroppedFiles([entry("a.mp4")]);
  const [film] = canvas.state.nodes;
  expect(film.durationSec).toBe(3);
  // Only the program can play this one.
  Object.assign(canvas, { probeMediaSize: async () => null });
  window.kelvoDesktop!.videoTools.probe = async () =>
    ({ ok: true, data: { width: 1080, height: 1920, durationSec: 7 } }) as any;
  await canvas.importDroppedFiles([entry("b.mp4")], { intoNodeId: film.id });
  expect(film.durationSec).toBe(7);
});

// Four cards make two columns: a and b above, c and d below. The second row starts 20 below the
// real height of the first, not below that of a wide card.
test("upright pictures of a batch do not cover each other", async () => {
  Object.assign(canvas, { probeMediaSize: async () => ({ width: 1080, height: 1920 }) });
  await canvas.importDroppedFiles(["a.png", "b.png", "c.png", "d.png"].map(entry));
  const [a, b, c, d] = canvas.state.nodes;
  expect([b.y, c.x, d.x]).toEqual([a.y, a.x, b.x]);
  expect([c.y, d.y]).toEqual([a.y + a.height + 20, a.y + a.height + 20]);
});

// Only a is upright, so b beside it is lower. Still d does not move up under b: both cards of the
// second row start 20 below the taller one.
test("what an upright film pushes down stays a row", async () => {
  const probeMediaSize = async (src: string) =>
    src.includes("a.mp4") ? { width: 1080, height: 1920 } : { width: 1920, height: 1080 };
  Object.assign(canvas, { probeMediaSize });
  await canvas.importDroppedFiles(["a.mp4", "b.mp4", "c.mp4", "d.mp4"].map(entry));
  const [a, , c, d] = canvas.state.nodes;
  expect([c.y, d.y]).toEqual([a.y + a.height + 20, a.y + a.height + 20]);
});

test("files that nobody has placed cover nothing that is there", async () => {
  // Not awaited, so that the second batch looks for its place while the first has no card yet.
  const single = canvas.importDroppedFiles(["a.png"].map(entry));
  // Begun before the first has arrived.
  await Promise.all([single, canvas.importDroppedFiles(["b.png", "c.png"].map(entry))]);
  // Looked up by title, because the order in which the two batches arrive is not settled.
  const [a, b, c] = ["a.png", "b.png", "c.png"].map(
    (title) => canvas.state.nodes.find((node) => node.title === title)!,
  );
  expect(overlaps(a, b) || overlaps(a, c)).toBe(false);
});

test("an upright picture that nobody has placed does not reach into the card below it", async () => {
  // The height is known only once the file has been probed, so a place chosen for a wide card
  // would be too low for this one.
  Object.assign(canvas, { probeMediaSize: async () => ({ width: 3000, height: 4000 }) });
  const { x, y } = canvas.viewportCenter();
  // Just below the room that a wide one takes.
  const below = canvas.addNode("text", { x: x - 100, y: y + 200 })!;
  await canvas.importDroppedFiles([entry("a.png")]);
  // The text card was added first, so the picture is the second node.
  expect(overlaps(canvas.state.nodes[1], below)).toBe(false);
});

// Goes through the kinds of card one after the other on the same canvas; the later counts include
// the earlier nodes.
test("a node takes in what is of its kind and keeps its place and connections", async () => {
  // Details of the old clip. A new file must not inherit them: the poster goes, and the length
  // falls to 0 because the stubs know none.
  const clip = { src: "old", poster: "p", durationSec: 9, mediaWidth: 8, mediaHeight: 8 };
  const video = canvas.addNode("video", { x: 5, y: 6, ...clip })!;
  const text = canvas.addNode("text", { text: "旧" })!;
  canvas.connectNodes(text.id, video.id);
  await canvas.importDroppedFiles([entry("new.mp4")], { intoNodeId: video.id });
  expect(video).toMatchObject({ x: 5, src: "kelvo-media://media/new.mp4", title: "new.mp4", durationSec: 0 });
  expect(video.poster).toBeUndefined();
  // The text goes into the node, while the picture does not fit there and gets a card of its own.
  // The connection survives both replacements.
  await canvas.importDroppedFiles([entry("a.txt"), entry("b.png")], { intoNodeId: text.id });
  expect(text.text).toBe("一\n二\n三");
  expect(canvas.state.nodes.map((node) => node.type)).toEqual(["video", "text", "image"]);
  expect(canvas.state.edges).toHaveLength(1);

  // A panel's card would be called like the stored file.
  const card = canvas.addNode("image", { placeholderFor: "panel", status: "error" })!;
  // The stored file is b.png, but the card takes the name that the user knows.
  await canvas.importDroppedFiles([{ name: "海报.png", path: "/home/b.png" }], { intoNodeId: card.id });
  expect(card.title).toBe("海报.png");

  const subject = canvas.addNode("subject", { title: "阿明" })!;
  Object.assign(subject, { subjectSections: ["雨戏"], subjectSection: "雨戏" });
  // Pictures go to the section that is open, named without their extension.
  await canvas.importDroppedFiles([entry("1.png"), entry("2.png")], { intoNodeId: subject.id });
  expect(subject.members).toMatchObject(["1", "2"].map((name) => ({ name, section: "雨戏" })));
  expect(toasts.at(-1)).toBe("已放入「阿明」（共 2 张）");
  // Each picture is a step of its own, so one undo leaves the first in place.
  canvas.undo();
  expect(canvas.nodeById(subject.id)?.members).toHaveLength(1);
});

// The card has failed on the page, but its remote task t may still deliver. A file dropped on it
// meanwhile must not cancel that wait, and the late film must not overwrite the file.
test("a file on the card of a film that is late loses neither, and the late one is still waited for", async () => {
  const { id } = canvas.addNode("video", { prompt: "走", modelId: "video-value" })!;
  const film = () => canvas.nodeById(id)!;
  // Keeps the order as it was placed, next to the number of the task that is still open.
  Object.assign(film(), { status: "error", remoteTaskId: "t", orderedAs: orderOf(film(), canvas) });
  await canvas.importDroppedFiles([entry("b.mp4")], { intoNodeId: id });
  const order = { id, with_video_input: true };
  // Asks through the canvas tool for the task the card still waits for.
  const owed = () => (canvas.applyTool("canvas_get_node", order) as { data?: any }).data.owedTask;
  expect(owed()).toBe("t");
  const files = [{ mediaUrl: "kelvo-media://media/late.mp4" }];
  const done = job({ nodeId: id, result: { files, durationSec: 4, credits: 2, budget: null } });
  await generation(canvas).settleGenerationJob("甲", done);
  // The late film gets a second card, since the first is taken by b.mp4. With it the debt is
  // settled, and owedTask is gone.
  expect(canvas.state.nodes.map(({ src }) => src)).toEqual(
    ["b.mp4", "late.mp4"].map((name) => `kelvo-media://media/${name}`),
  );
  expect(owed()).toBeUndefined();
});

// A card that has a picture takes the first file and reports a replacement, so two count as
// imported. An empty one is filled, and all three count. A film's card takes none, so three new
// cards appear beside it.
test.each([
  [{ src: "old.png" }, "已替换「1.png」，已导入 2 个素材到画布"],
  [{}, "已导入 3 个素材到画布"],
  // A film's card takes no photos.
  [{ type: "video", title: "片" }, "已导入 3 个素材到画布"],
])("of several photos for a card with %o none is lost, and none covers another", async (fields, told) => {
  const { type = "image" } = fields as { type?: string };
  const card = canvas.addNode(type, { x: 0, y: 0, ...fields })!;
  const place = { intoNodeId: card.id, clientX: 20, clientY: 20 };
  expect(await canvas.importDroppedFiles(["1.png", "2.png", "3.png"].map(entry), place)).toBe(3);
  const { nodes } = canvas.state;
  const names = nodes.map(({ title }) => title).filter((title) => title !== "片");
  expect(names).toEqual(["1.png", "2.png", "3.png"]);
  // A card overlaps itself, so a list with just that card means it covers no other.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
  expect(toasts.at(-1)).toBe(told);
});

// During the drag only the type of a file is known, not its name. For image/png the image card
// promises a replacement, while the film's card cannot take it and leaves the general caption.
test.each([
  ["image", "松开将替换「图片」"],
  ["video", "图片 / 视频 / 音频"],
])("over a card of type %s a photo is promised: %s", (type, promise) => {
  const card = canvas.nodeElement(canvas.addNode(type, {})!.id)!;
  const dataTransfer = { types: ["Files"], items: [{ type: "image/png" }] };
  // It has to bubble, as the listener sits on the canvas area and not on the card.
  card.dispatchEvent(Object.assign(new Event("dragover", { bubbles: true }), { dataTransfer }));
  expect(canvas.element("canvasDropHint").textContent).toContain(promise);
});

// This slot has room for one picture. The second becomes a card on the canvas, and the toast names
// both outcomes.
test("of several photos for a role that holds one picture none is lost", async () => {
  const role = canvas.addNode("subject", { title: "阿明", plevikSlot: { kind: "role" } as never })!;
  await canvas.importDroppedFiles(["1.png", "2.png"].map(entry), { intoNodeId: role.id });
  expect([role.members?.length, canvas.state.nodes.at(-1)?.title]).toEqual([1, "2.png"]);
  expect(toasts.at(-1)).toBe("已放入「阿明」（共 1 张），已导入 1 个素材到画布");
});

// The card was free when the import started, so it must be checked again after the copy. The file
// then stands beside it, and the card keeps its title and stays without a src.
test("a file for a node whose generation has begun meanwhile stands beside it, not in the result's way", async () => {
  const node = canvas.addNode("image", { x: 0, y: 0 })!;
  meanwhile = () => Object.assign(node, { status: "generating" });
  await canvas.importDroppedFiles([entry("a.png")], { intoNodeId: node.id });
  expect(canvas.state.nodes).toMatchObject([{ status: "generating", title: "图片" }, { title: "a.png" }]);
  expect(node.src).toBeUndefined();
});

function dropFile() {
  const dataTransfer = { types: ["Files"], files: [new File(["x"], "harbor.txt")], items: [] };
  // A plain event with the fields that the drop handler reads.
  const drop = Object.assign(new Event("drop", { bubbles: true }), { dataTransfer, clientX: 9, clientY: 9 });
  canvas.element("canvasViewport").dispatchEvent(drop);
}

// The handler moves the focus before it starts the import, so the result can be checked right
// after the drop. An empty chat field gives the keyboard up; one with text in it keeps it.
test.each([
  ["", "canvasViewport"],
  ["把这张", "chatInput"],
])("a drop takes the keyboard to the canvas, but from no begun message: %j", (written, keyboard) => {
  const chat = canvas.element<HTMLTextAreaElement>("chatInput");
  chat.value = written;
  chat.focus();
  dropFile();
  expect(document.activeElement?.id).toBe(keyboard);
});

// A dropped file is normally selected, which would take the selection, and with it the open
// prompt, away from the card. As the prompt has text, the file comes in on the side.
test("a drop leaves the card open that is being written", async () => {
  const card = canvas.addNode("image", { x: -1, y: -1, prompt: "清晨的" })!;
  canvas.focusPromptEditor();
  expect(document.activeElement?.id).toBe("generationPrompt");
  dropFile();
  // The import ends later than the drop, and only then could it have closed the card.
  await vi.waitFor(() => expect(toasts).toContain("已导入 1 份文档"));
  expect([canvas.overlayNodeId, document.activeElement?.id]).toEqual([card.id, "generationPrompt"]);
});

// The switch happens while the files are being copied. The new project must stay empty, without
// even a selection, while the old one gets both files in its stored document: a.png in the card it
// was meant for, b.txt as a new node.
test("files that arrive after the project was switched land where they were dropped", async () => {
  const target = canvas.addNode("image", { x: 0, y: 0 })!;
  meanwhile = () => canvas.setProject("乙");
  await canvas.importDroppedFiles([entry("a.png"), entry("b.txt")], { intoNodeId: target.id });
  expect(canvas.state).toMatchObject({ projectName: "乙", nodes: [], selected: new Set() });
  const stored = disk.files.get("甲")?.doc.nodes.map((node: any) => [node.type, node.title, node.src ?? ""]);
  expect(stored).toEqual([
    ["image", "a.png", "kelvo-media://media/a.png"],
    ["text", "b.txt", ""],
  ]);
});

// Unlike a drop, this import was not aimed at a place on the canvas, so the user's selection stays
// and revealNode is not called.
test("files that a dialog asked for leave view and selection where they were", async () => {
  const files = [{ name: "a.png", path: "/home/a.png" }];
  const media = { ...window.kelvoDesktop!.media, pickFiles: async () => ({ ok: true, data: { files } }) };
  window.kelvoDesktop = wholeBridge({ ...window.kelvoDesktop, media });
  const slot = canvas.addNode("subject", { x: 0, y: 0 })!;
  canvas.state.selected = new Set([slot.id]);
  const revealed = vi.spyOn(canvas, "revealNode");
  expect(await canvas.pickLocalMedia()).toBe(1);
  expect([canvas.state.selected, revealed.mock.calls]).toEqual([new Set([slot.id]), []]);
});

/** The user confirms a choice in the page's file chooser. */
function choose(...files: File[]) {
  const input = canvas.element<HTMLInputElement>("canvasFileInput");
  const pathForFile = (file: File) => `/home/${file.name}`;
  window.kelvoDesktop = wholeBridge({ ...window.kelvoDesktop, pathForFile });
  // The files of an input cannot be filled by a script with plain objects, so the property is
  // covered. It is configurable because a test may choose more than once.
  Object.defineProperty(input, "files", { value: files, configurable: true });
  input.dispatchEvent(new Event("change"));
}

// Two requests are open at the same time, each with its own card. The copies are then released in
// reverse, so the second file is ready first. If the target were kept in one shared place, both
// files would go to the same card.
test("the chooser serves each request with its own target", async () => {
  let release = () => {};
  meanwhile = () => new Promise<void>((resolve) => (release = resolve));
  const nodes = [0, 400].map((x) => canvas.addNode("image", { x, y: 0 })!);
  const releases: (() => void)[] = [];
  for (const [index, { id }] of nodes.entries()) {
    document.querySelector<HTMLElement>(`[data-upload-node="${id}"]`)?.click();
    choose(new File(["x"], `${index}.png`));
    // Each copy puts its own resolver into release, so it has to be saved before the next one
    // replaces it.
    releases.push(release);
  }
  for (const go of releases.reverse()) go();
  await expect
    .poll(() => nodes.map((node) => node.src))
    .toEqual(["kelvo-media://media/0.png", "kelvo-media://media/1.png"]);
});

test("references are taken as far as the model goes, and the rest is named", async () => {
  // Only the size is pretended, so that a file over the limit needs no 21 MB of memory.
  const file = (name: string, type: string, size = 1) =>
    Object.defineProperty(new File(["x"], name, { type }), "size", { value: size });
  const speech = canvas.addNode("audio")!;
  // This is the step that the undo at the end takes back.
  canvas.addNode("text");
  inner(canvas).pickReferences(speech);
  // The picture is no reference for speech, and 大.mp3 is over 20 MB. Four small files remain for
  // three places, so 4.mp3 is left out and the limit is named.
  choose(
    file("a.png", "image/png"),
    file("大.mp3", "audio/mpeg", 21 * 1024 ** 2),
    ...[1, 2, 3, 4].map((number) => file(`${number}.mp3`, "audio/mpeg")),
  );
  await expect.poll(() => toasts.at(-1)).toBe("这个节点最多 3 段参考音频");
  expect(toasts).toContain("大.mp3 超过 20 MB，未添加");
  expect(speech.references.map(({ name, kind, src }) => [name, kind, src])).toEqual(
    ["1", "2", "3"].map((name) => [`${name}.mp3`, "audio", `kelvo-media://media/${name}.mp3`]),
  );
  // The voice takes its name from the first reference, without the extension.
  expect(speech.audioVoiceName).toBe("1");
  // They are no step, so the one before does not take them along.
  canvas.undo();
  expect(canvas.nodeById(speech.id)?.references).toHaveLength(3);
});

// A File made without a type reports an empty one, so only the extension can tell what it is. The
// HEIC photo is turned away with advice, and the picture before it is kept.
test("a file to which the system gives no type becomes a reference by its name, and a HEIC photo is refused in words", async () => {
  Object.assign(window.kelvoDesktop!, { pathForFile: ({ name }: File) => `/home/${name}` });
  const film = canvas.addNode("video")!;
  await inner(canvas).addReferences(film, [new File(["x"], "杯子.png"), new File(["x"], "IMG_1.HEIC")]);
  expect(film.references).toMatchObject([{ name: "杯子.png", kind: "image" }]);
  expect(toasts.at(-1)).toBe("HEIC 照片打不开，请先另存为 JPG 再添加");
});

// The columns are the title, the model, the ratio expected at the end, the one at the start, and
// whether a warning is due. The film is 1280 × 720, so 16:9. With the first model the card changes
// from 9:16 to fit it, and nothing is cropped. With the other it stays at 9:16, and the issue
// names the film's size.
test.each([
  ["one that exchanges people takes its shape", CHARACTER_TRANSFER_VIDEO_MODEL, "16:9", "9:16", false],
  ["another says what is cropped", "video-fast", "9:16", "9:16", true],
])("of a film that comes from a file %s", async (_, modelId, ratio, before, warns) => {
  Object.assign(window.kelvoDesktop!, { pathForFile: ({ name }: File) => `/home/${name}` });
  const probeMediaSize = async () => ({ width: 1280, height: 720 });
  Object.assign(canvas, { probeMediaSize, probeMediaDuration: async () => 3 });
  const card = canvas.addNode("video", { modelId, videoRatio: before, videoOrientation: "portrait" })!;
  await inner(canvas).addReferences(card, [new File(["x"], "脸.png"), new File(["x"], "舞.mp4")]);
  expect(card.videoRatio).toBe(ratio);
  const issues = videoRefIssues(canvas.scene, card).map(({ text }) => text);
  expect(issues.some((text) => text.startsWith("参考视频是 1280×720"))).toBe(warns);
});
