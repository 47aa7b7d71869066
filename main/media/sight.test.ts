/*
 * Checks how addresses become local files and how pictures and films become data addresses for a
 * model, using real files, sharp and ffmpeg. All tests share one folder and the pictures written
 * to it up here, before the first of them runs. Temporary files are led into a folder of their
 * own, so that a test can prove it empty afterwards. The film made in one test stays there, and
 * the list in the last test names it.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { runProgram } from "../base/run-program";
import { startGateway } from "../gateway/gateway.fixture";
import { createMaterials } from "./material";
import { createSight } from "./sight";

const root = mkdtempSync(join(tmpdir(), "kelvo-sight-"));
const mediaDir = join(root, "media");
mkdirSync(mediaDir);
// It lies beside the media folder, not in it, so an address that climbs out with ".." would find
// something.
writeFileSync(join(root, "secret.json"), "{}");

const materials = createMaterials({
  mediaDir: () => mediaDir,
  appDir: root,
  // Whatever the gallery is asked for, it answers with this one file.
  galleryFile: async () => join(mediaDir, "a b.jpg"),
});
const sightWith = (ffmpeg: string, ffprobe = "/usr/bin/ffprobe") =>
  createSight({ materials, ffmpegPath: () => ffmpeg, ffprobePath: () => ffprobe });
const sight = sightWith("ffmpeg");

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: "teal" } });
/**
 * Decodes what follows the comma of a data address, so that tests compare the real format and size
 * and not what the address claims.
 */
const sizeOf = async (address: string) => {
  const { format, width, height } = await sharp(Buffer.from(address.split(",")[1], "base64")).metadata();
  return [format, width, height];
};
/** Where copies are made while these tests run. */
const copies = join(root, "copies");
mkdirSync(copies);
// On Unix tmpdir() looks at this variable at each call. The root was made before and is not
// affected; work files made from here on land in the folder for copies.
vi.stubEnv("TMPDIR", copies);

const jpeg = await picture(3000, 20).jpeg().toBuffer();
const png = await picture(1280, 64).png().toBuffer();
writeFileSync(join(mediaDir, "a b.jpg"), jpeg);
writeFileSync(join(mediaDir, "wide.png"), png);

// A media address keeps just the last part of its path, even when the slash is encoded, and need
// not name a file that exists. A broken escape gives null, and so does a bare name without "./".
test.each([
  ["kelvo-media://media/a%20b.jpg?v=2", "media/a b.jpg"],
  ["kelvo-media://media/..%2Fsecret.json", "media/secret.json"],
  ["kelvo-media://media/%E0%A4%A", null],
  [pathToFileURL(join(root, "secret.json")).href, "secret.json"],
  ["./secret.json", "secret.json"],
  ["./wide.png", "media/wide.png"],
  ["wide.png", null],
  [join(root, "gone.png"), null],
])("%s names %s", (value, file) => {
  expect(materials.localMediaPath(value)).toBe(file && join(root, file));
});

test("a picture goes as it is or as a small JPEG, from wherever it comes, and leaves no copy", async () => {
  // The server calls a PNG an AVIF, so the picture has to be known by its bytes and not by the
  // type that came with it.
  const site = await startGateway(({ path }) =>
    path === "/photo"
      ? { body: png, headers: { "content-type": "image/avif" } }
      : { status: 404, body: "gone" },
  );
  const see = (value: string) => materials.withMaterial(value, sight.imageDataUrl);
  // At 3000 pixels it is wider than the limit of 1024, but a JPEG of few bytes that stands upright
  // goes byte for byte.
  expect(await see("kelvo-gallery://anna")).toBe(`data:image/jpeg;base64,${jpeg.toString("base64")}`);
  for (const name of ["phone.jpg", "phone.webp"]) {
    // Orientation 6 means a quarter turn when shown, so 90 by 60 must arrive as 60 by 90. JPEG and
    // WebP take different ways through the code, hence both.
    await picture(90, 60).withMetadata({ orientation: 6 }).toFile(join(mediaDir, name));
    expect(await sizeOf((await see(`kelvo-media://media/${name}`))!)).toEqual(["jpeg", 60, 90]);
  }
  // From 1280 to 1024 is a factor of 0.8, which makes 64 into 51.2; ffmpeg is told to keep the
  // height even, hence 52.
  const small = ["jpeg", 1024, 52];
  expect(await sizeOf((await see("kelvo-media://media/wide.png"))!)).toEqual(small);
  expect(await sizeOf((await see(`data:image/png;base64,${png.toString("base64")}`))!)).toEqual(small);
  expect(await sizeOf((await see(`${site.url}/photo`))!)).toEqual(small);
  expect(await see("data:image/svg+xml,<svg/>")).toBeNull();
  expect(await see("kelvo-media://media/gone.png")).toBeNull();

  await expect(see(`${site.url}/gone`)).rejects.toThrow("下载失败 HTTP 404");
  await expect(see(`data:image/png;base64,${btoa("no picture")}`)).rejects.toThrow();
  // Looked at after the failures too, since a copy must go even when reading it throws.
  expect(readdirSync(copies)).toEqual([]);

  // Without ffmpeg a small PNG travels unscaled, while a file whose extension is no known picture
  // type fails.
  const bare = sightWith("");
  expect(await bare.imageDataUrl(join(mediaDir, "wide.png"))).toMatch(/^data:image\/png;base64,/);
  await expect(bare.imageDataUrl(join(root, "secret.json"))).rejects.toThrow("找不到内置 ffmpeg");
});

test("the small print of a screenshot that comes with a message reaches the agent", async () => {
  // Any ground but teal gets a fourth channel, so that "#0000" is really transparent.
  const given = async (format: "png" | "gif", width: number, height: number, background = "teal") => {
    const image = sharp({ create: { width, height, channels: background === "teal" ? 3 : 4, background } });
    return `data:image/${format};base64,${(await image.toFormat(format).toBuffer()).toString("base64")}`;
  };
  const screenshot = await given("png", 2560, 1440);
  // A picture that comes as data may keep its size up to a side of 8000, so this one returns
  // unchanged.
  expect(await sight.imageFor(screenshot)).toBe(screenshot);
  const others = [
    // A window with round corners.
    [await given("png", 2560, 1440, "#0000"), 2560, 1440],
    // Not every model reads these, or takes a side of that length.
    [await given("gif", 2560, 1440), 2560, 1440],
    [await given("png", 9000, 90), 1024, 10],
    ["kelvo-media://media/wide.png", 1024, 52],
  ] as const;
  // The side of 9000 is over the limit and shrinks to 1024, with 90 becoming 10. The last is no
  // data address, so it shrinks although its sides are short enough.
  for (const [address, ...size] of others)
    expect(await sizeOf(await sight.imageFor(address))).toEqual(["jpeg", ...size]);
  expect(await sight.imageFor("kelvo-media://media/gone.png")).toBe("");
});

test("a film is shown as six frames, and what cannot be read is left out", async () => {
  const film = join(mediaDir, "film.mp4");
  // Exactly 12 seconds still counts as short, which gives the sheet three columns and two rows.
  const source = ["-f", "lavfi", "-i", "testsrc=size=160x90:rate=4:duration=12"];
  await runProgram("ffmpeg", [...source, "-c:v", "mpeg4", film]);
  const reference = (label: string, kind: string, src: string) => ({ label, kind, src });
  // Sound is dropped before the limit of 3 is applied, but the missing picture uses up a place.
  // That is why 图3 is not reached.
  const targets = await sight.materialTargets(
    [
      reference("音1", "audio", "kelvo-media://media/a%20b.jpg"),
      reference("图1", "image", "kelvo-media://media/gone.png"),
      reference("视频1", "video", film),
      reference("图2", "image", "kelvo-media://media/a%20b.jpg"),
      reference("图3", "image", "kelvo-media://media/a%20b.jpg"),
    ],
    3,
  );
  expect(targets.map(({ label, kind, images }) => [label, kind, images.length])).toEqual([
    ["视频1", "video", 6],
    ["图2", "image", 1],
  ]);
  // Frames are scaled to a width of 640 even when the film is smaller.
  expect(await sizeOf(targets[0].images[5])).toEqual(["jpeg", 640, 360]);
  // Six frames over 12 seconds are two seconds apart, so no two may be alike.
  expect(new Set(targets[0].images).size).toBe(6);

  const { dataUrl, ...facts } = await sight.contactSheet(film);
  const grid = { frameCount: 6, columns: 3, rows: 2 };
  expect(facts).toEqual({ durationSec: 12, shownSec: 12, width: 160, height: 90, hasAudio: false, ...grid });
  // Three tiles of 440 with two gaps of 4 make 1328. Each is 247.5 high, made even as 248, so two
  // and one gap make 500.
  expect(await sizeOf(dataUrl)).toEqual(["jpeg", 3 * 440 + 2 * 4, 2 * 248 + 4]);
  expect(readdirSync(copies)).toEqual([]);
});

test("a drawing on a transparent ground can be seen, whether it is dark, light or grey", async () => {
  for (const [name, ink] of Object.entries({ dark: "#000", light: "#fff", grey: "#8a8a8a" })) {
    const logo = `<svg width="60" height="40"><rect x="20" y="10" width="20" height="20" fill="${ink}"/></svg>`;
    await sharp(Buffer.from(logo))
      .png()
      .toFile(join(mediaDir, `${name}.png`));
    const seen = Buffer.from(
      (await sight.imageDataUrl(join(mediaDir, `${name}.png`))).split(",")[1],
      "base64",
    );
    const { channels } = await sharp(seen).stats();
    // Grey ink of 138 on the usual ground of 128 would differ by 10. It gets white instead and
    // differs by 117; black and white ink stay on 128.
    expect(channels[0].max - channels[0].min).toBeGreaterThan(100);
  }
});

test("a list that calls itself a film has no other file read", async () => {
  // The name says MP4, but the content is a playlist that points to the film beside it. Were it
  // followed, a sheet would come out instead of an error.
  writeFileSync(join(mediaDir, "list.mp4"), "#EXTM3U\n#EXTINF:1,\nfilm.mp4\n#EXT-X-ENDLIST\n");
  await expect(sight.contactSheet(join(mediaDir, "list.mp4"))).rejects.toThrow("Invalid data");
});
