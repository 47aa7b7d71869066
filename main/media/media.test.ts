/*
 * Runs the media services against real files: saving and importing, exporting, giving a film new
 * sound, and the clipboard. Most of the collaborators are the real ones, while dialogs, document
 * reading and the system clipboard are replaced by small functions whose answers a test can steer.
 * Tests that store files call desk for a folder of their own, so they can count what is left
 * there. Many of them check that refused input leaves no file behind as well as the error it
 * gives.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createOwnClipboard } from "../../host/clipboard";
import { createPictures } from "../../host/pictures";
import { runProgram } from "../base/run-program";
import { createMediaFolder } from "../gateway/media-folder";
import { createClipboardService } from "./clipboard";
import { createExchange } from "./exchange";
import { createFfmpeg } from "./ffmpeg";
import { createLibrary } from "./library";
import { createMaterials } from "./material";
import { createSoundTools } from "./sound";

/**
 * The sides differ, so the clipboard test can tell width from height when it gets 20 and 10 back.
 */
const png = await sharp({ create: { width: 20, height: 10, channels: 3, background: "teal" } })
  .png()
  .toBuffer();

/**
 * Builds a fresh root with the media folder inside it. Files made with file() lie in the root,
 * outside the media folder, and so stand for files elsewhere on the user's disk; stored() lists
 * only what has come into the media folder.
 */
function desk() {
  const root = mkdtempSync(join(tmpdir(), "kelvo-media-"));
  const mediaDir = join(root, "media");
  mkdirSync(mediaDir);
  const folder = createMediaFolder(mediaDir);
  const file = (name: string, content: string | Uint8Array = "x") => {
    writeFileSync(join(root, name), content);
    return join(root, name);
  };
  const materials = createMaterials({ mediaDir: () => mediaDir, galleryFile: async () => "", appDir: root });
  const library = createLibrary({
    folder,
    importMaxBytes: 1000,
    // The content decides the outcome: "broken" throws an error with a hint, which the import test
    // expects to see joined to the message, and other text comes back unchanged.
    async extractDocumentText(path) {
      const text = readFileSync(path, "utf8");
      if (text === "broken") throw Object.assign(new Error("读不出来"), { hint: "换一个文件" });
      return { text, kind: "text", extension: "txt", bytes: text.length };
    },
  });
  return { root, mediaDir, folder, file, materials, library, stored: () => readdirSync(mediaDir) };
}

test("data of every form is saved as it is, and what is none leaves no file", async () => {
  const { library, stored } = desk();
  const base64 = png.toString("base64");
  // The copy through Uint8Array matters: a Buffer may be a view into a larger pool, and its own
  // .buffer could then hold more than the picture.
  for (const data of [png, new Uint8Array(png).buffer, base64, `data:image/png;base64,${base64}`]) {
    const saved = await library.save({ data, prefix: "截图 / 1", ext: ".PNG" });
    // The slash and spaces of the prefix shrink to one hyphen and the ending is lowered; fourteen
    // digits and six hex characters follow.
    expect(saved.name).toMatch(/^截图-1-\d{14}-[0-9a-f]{6}\.png$/);
    expect(saved.mediaUrl).toBe(`kelvo-media://media/${encodeURIComponent(saved.name)}`);
    expect(readFileSync(saved.filePath).equals(png)).toBe(true);
  }
  const before = stored().length;
  // Nothing at all and a data address without content count as empty, while content that is not
  // base64 counts as bad.
  for (const [data, code] of [
    ["", "EMPTY_DATA"],
    ["data:image/png;base64,", "EMPTY_DATA"],
    ["data:image/png;base64,你好", "BAD_DATA"],
  ]) {
    await expect(library.save({ data })).rejects.toMatchObject({ code });
  }
  expect(stored()).toHaveLength(before);
});

test("each file is imported for itself, and only when none can be the request fails", async () => {
  const { library, file, root, mediaDir, stored } = desk();
  // Each path meets a different check. The film is one byte over the limit of 1000 set in desk.
  // The first picture is cut off after 100 bytes and is still expected to pass, while HTML named
  // .jpg and a WebP with nothing after its first header are refused. The last one is named .png
  // but begins like an AVIF file, and is accepted.
  const paths = [
    file("a b.PNG", png.subarray(0, 100)),
    join(root, "gone.mp4"),
    file("long.mov", "x".repeat(1001)),
    file("笔记.txt", "正文"),
    file("blank.md", " \n"),
    file("bad.pdf", "broken"),
    file("坏.jpg", "<html>not found</html>"),
    file("logo.svg", "<svg/>"),
    file("断.webp", "RIFF\0\x01\0\0WEBPVP8 "),
    file("手机.png", "\0\0\0\x1cftypavif"),
  ];
  const { items } = await library.importFiles({ paths });
  // The results stand in the order of the paths, so a failure keeps its place among the others.
  expect(items).toMatchObject([
    { ok: true, name: "a b.PNG", kind: "image", bytes: 100 },
    { ok: false, name: "gone.mp4", error: "文件不存在或已被移动" },
    { ok: false, name: "long.mov", error: "文件超过 1 GB" },
    { ok: true, kind: "document", docKind: "text", text: "正文" },
    { ok: false, error: "这个文件里没有可用的文字" },
    { ok: false, error: "读不出来。换一个文件" },
    { ok: false, name: "坏.jpg", error: "图片已损坏，或者不是图片" },
    { ok: true, name: "logo.svg", kind: "image" },
    { ok: false, name: "断.webp", error: "图片已损坏，或者不是图片" },
    { ok: true, name: "手机.png", kind: "image" },
  ]);
  // Four entries succeed but three files are stored: the text document hands over its text and
  // leaves no copy.
  expect(stored()).toHaveLength(3);
  // What the page then cannot show goes again; what came in another way stays.
  writeFileSync(join(mediaDir, "own.png"), png);
  // The filter picks the imported "a b.PNG", stored with a hyphen for its space, and own.png,
  // which was written straight into the folder. Only the first may be deleted by discard.
  for (const name of stored().filter((one) => /^(?:a-b|own)/.test(one)))
    await library.discard({ mediaUrl: `kelvo-media://media/${encodeURIComponent(name)}` });
  expect(stored()).toEqual([expect.stringMatching(/^logo-/), "own.png", expect.stringMatching(/^手机-/)]);
  // With a single path that fails, the request itself rejects and carries that file's message.
  await expect(library.importFiles({ paths: paths.slice(1, 2) })).rejects.toMatchObject({
    code: "IMPORT_FAILED",
    message: "文件不存在或已被移动",
  });
});

test("a scan in TIFF comes in as a picture that pages can show, whichever way it takes", async () => {
  const { library, file } = desk();
  // Without "as const" the 3 would widen to number, which sharp's type for channels does not
  // accept.
  const grey = { width: 4, height: 3, channels: 3, background: "grey" } as const;
  const data = await sharp({ create: grey }).tiff().toBuffer();
  const scan = file("合同.TIF", data);
  const { items } = await library.importFiles({ paths: [scan] });
  expect(items).toMatchObject([{ ok: true, kind: "image", name: "合同.TIF" }]);
  const { files } = await library.importPaths({ paths: [scan] });
  const saved = await library.save({ data, ext: ".tiff" });
  // Import by file, import by path and direct save must each turn TIFF into PNG, since browsers
  // generally do not show TIFF.
  for (const one of [items[0], files[0], saved])
    expect(one).toHaveProperty("mediaUrl", expect.stringMatching(/\.png$/));
  expect(await sharp(saved.filePath).metadata()).toMatchObject({ format: "png", width: 4, height: 3 });
});

test("an export bears the ending of its content and replaces only what the user named", async () => {
  const { root, mediaDir, file } = desk();
  // The name says WebP but the bytes are PNG, so the exports below must end in .png.
  writeFileSync(join(mediaDir, "图.webp"), png);
  file("secret.png", "secret");
  const out = join(root, "out");
  mkdirSync(out);
  // Plays the user in the save dialog: it accepts the suggested path, names another one, or
  // returns null to cancel. The test swaps it between exports.
  let answer = (suggested: string): string | null => suggested;
  const exchange = createExchange({
    mediaDir: () => mediaDir,
    dialogs: {
      pickFiles: async () => [],
      pickFolder: async () => out,
      saveFile: async ({ defaultPath = "" } = {}) => answer(defaultPath),
    },
    userFolder: async () => root,
  });
  const url = `kelvo-media://media/${encodeURIComponent("图.webp")}`;
  const save = (fileName: string, from = url) =>
    exchange.exportMedia({ url: from, fileName, defaultDir: out });

  // The slash would open a folder and becomes a hyphen. The dot in "v1.2" stays, and only the real
  // ending is exchanged.
  expect(await save("成片 v1.2/终.webp")).toMatchObject({ name: "成片 v1.2-终.png", bytes: png.length });
  writeFileSync(join(out, "旧.png"), "keep");
  // The user names "旧" without an ending, so "旧.png" was not confirmed for replacement. The export
  // steps aside to "旧 (2).png" and the old file keeps its content.
  answer = () => join(out, "旧");
  expect(await save("旧")).toMatchObject({ name: "旧 (2).png" });
  expect(readFileSync(join(out, "旧.png"), "utf8")).toBe("keep");
  answer = () => null;
  expect(await save("x")).toBeNull();
  answer = (suggested) => suggested;
  // Both addresses point at the file outside the media folder, one as a plain path and one by an
  // encoded step upwards.
  for (const address of [join(root, "secret.png"), "kelvo-media://media/..%2Fsecret.png"]) {
    await expect(save("x", address)).rejects.toMatchObject({ code: "NOT_FOUND" });
  }

  writeFileSync(join(mediaDir, "p.jpg"), "still");
  writeFileSync(join(mediaDir, "p.mov"), "clip");
  // Only the name of the film is taken, yet both files must move on to "(2)", because the pair
  // belongs together by its shared stem.
  writeFileSync(join(out, "夏.mov"), "older");
  const live = await exchange.exportLive({
    items: [
      { path: join(mediaDir, "p.jpg"), name: "夏.jpg" },
      { url: "kelvo-media://media/p.mov", name: "夏.mov" },
    ],
  });
  expect(live?.files.map(({ name }) => name)).toEqual(["夏 (2).jpg", "夏 (2).mov"]);
  expect(readFileSync(join(out, "夏.mov"), "utf8")).toBe("older");
  // No partly written file may stay behind under a .part name.
  expect(readdirSync(out).some((name) => name.endsWith(".part"))).toBe(false);
});

test("a film gets the sound of another and ends with the shorter of the two", async () => {
  const { folder, materials, mediaDir, stored } = desk();
  // Makes a test film in the media folder. The extra arguments come after the inputs, so they
  // apply to the output.
  const film = (name: string, seconds: number, sound: boolean, ...more: string[]) =>
    runProgram("ffmpeg", [
      ...["-f", "lavfi", "-i", `testsrc=size=64x64:rate=10:duration=${seconds}`],
      ...(sound ? ["-f", "lavfi", "-i", `sine=duration=${seconds}`] : []),
      ...["-pix_fmt", "yuv420p", ...more, join(mediaDir, name)],
    ]);
  // Keeps only frames whose number is a perfect square: 0, 1, 4, 9, 16 and 25 of thirty. At 10
  // frames a second the last one comes at 2.5 s and has to stand until 3 s. The vfr mode keeps
  // ffmpeg from filling the gaps with repeated frames.
  const rarer = ["-vf", "select='not(mod(sqrt(n),1))'", "-fps_mode", "vfr"];
  // The last film has one second of picture under three seconds of sound, so its file lasts longer
  // than its picture.
  await Promise.all([
    film("made.mp4", 3, false),
    film("song.mp4", 1, true),
    film("rarer.mp4", 3, true, ...rarer),
    film("outlasted.mp4", 3, true, "-vf", "trim=duration=1"),
  ]);
  const ffmpeg = createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" });
  const { muxReferenceAudio: mux } = createSoundTools({ folder, materials, ffmpeg });
  const [made, song] = ["kelvo-media://media/made.mp4", "kelvo-media://media/song.mp4"];

  const muxed = await mux({ video: made, source: song });
  expect(muxed).toMatchObject({ trimmed: true, name: expect.stringMatching(/^refaudio-/) });
  // One digit of precision accepts less than 0.05 s of difference, as the checks below use; zero
  // digits accept less than half a second.
  expect(muxed.seconds).toBeCloseTo(1, 0);
  // Its last picture stands for half a second, and is heard to its end.
  const phones = "kelvo-media://media/rarer.mp4";
  expect((await mux({ video: phones, source: phones })).seconds).toBeCloseTo(3, 1);
  // Its own sound, which goes, was longer than its picture.
  const outlasted = "kelvo-media://media/outlasted.mp4";
  expect((await mux({ video: outlasted, source: phones })).seconds).toBeCloseTo(1, 1);
  // The roles are swapped here: the silent film is asked for its sound.
  await expect(mux({ video: song, source: made })).rejects.toMatchObject({ code: "NO_AUDIO" });
  await expect(mux({ video: "kelvo-media://media/gone.mp4", source: song })).rejects.toMatchObject({
    code: "NOT_FOUND",
  });
  // Four source films and three successful results make seven; the two refused requests add
  // nothing.
  expect(stored()).toHaveLength(7);
});

test("a copy counts only when the clipboard reads back the same, and the newest copy wins", async () => {
  const { materials, mediaDir } = desk();
  const system = createOwnClipboard();
  // Counts the writes that are still to be swallowed. A swallowed write resolves like a good one,
  // so the service can notice it only by reading the clipboard back. With 2, the third attempt is
  // the first to arrive.
  let refusals = 2;
  const service = createClipboardService({
    materials,
    mediaDir: () => mediaDir,
    pictures: createPictures(),
    clipboard: {
      ...system,
      async write(content) {
        refusals -= 1;
        if (refusals < 0) await system.write(content);
      },
    },
  });
  // The length counts the carriage return and the line feed as well: two characters and two for
  // the line break.
  expect(await service.write("一\r\n二")).toEqual({ kind: "text", length: 4 });

  // The first attempt of the older copy is swallowed, so it is still unsettled when the newer one
  // starts 5 ms later. It must then give up and not write over the newer content.
  refusals = 1;
  const older = service.write("旧");
  await new Promise((resolve) => setTimeout(resolve, 5));
  await service.write({ text: "新", html: "<b>新</b>" });
  await expect(older).rejects.toThrow("已有更新的复制操作");
  expect(await service.read()).toMatchObject({ text: "新", html: "<b>新</b>", image: null });

  // More refusals than the service makes attempts, so it has to end with an error.
  refusals = 99;
  await expect(service.write("占用")).rejects.toThrow("未能写入系统剪贴板");

  refusals = 0;
  writeFileSync(join(mediaDir, "a.png"), png);
  // A picture may be given as a bare name in the media folder, as a media address or as base64.
  for (const image of ["a.png", "kelvo-media://media/a.png", png.toString("base64")]) {
    expect(await service.write({ image })).toEqual({ kind: "image", width: 20, height: 10 });
  }
  expect((await service.read()).image?.mime).toBe("image/png");
  // The swallowed attempt leaves the picture in place, so empty text must also be checked by
  // reading back before it counts as copied.
  refusals = 1;
  await service.write("");
  expect(await service.read()).toMatchObject({ text: "", image: null });
  // When the picture cannot be found, the text that came with it is copied instead.
  expect(await service.write({ image: "gone.png", text: "名字" })).toEqual({ kind: "text", length: 2 });
});

test("copied files are told once each, without folders and files that are gone", async () => {
  const { materials, mediaDir } = desk();
  // The endings cover upper case, sound, a document and a name with no ending, which is told as a
  // document.
  const files = ["CLIP.MP4", "a.opus", "b.docx", "c"].map((name) => join(mediaDir, name));
  for (const file of files) writeFileSync(file, "1234");
  const { read } = createClipboardService({
    materials,
    mediaDir: () => mediaDir,
    pictures: createPictures(),
    clipboard: {
      ...createOwnClipboard(),
      // Besides the four files, the list holds the first one again, a folder and a path that does
      // not exist; those three must drop out without disturbing the order.
      read: async () => ({
        text: "长".repeat(300_000),
        html: "",
        image: null,
        files: [...files, files[0], mediaDir, join(mediaDir, "gone.png")],
      }),
    },
  });
  const held = await read();
  expect(held.files.map(({ name, kind, bytes }) => [name, kind, bytes])).toEqual([
    ["CLIP.MP4", "video", 4],
    ["a.opus", "audio", 4],
    ["b.docx", "document", 4],
    ["c", "document", 4],
  ]);
  // Of 300,000 characters, 200 x 1024 = 204,800 are kept.
  expect(held.text).toHaveLength(204_800);
});
