/*
 * Checks how references of many forms become addresses that a request can carry, with real files
 * in a temporary folder. `put` writes a medium and gives its address, the resolvers turn it into
 * data, and `parse` decodes the result so that format and size can be compared. All tests share
 * the folder, and files stay there from one test to the next, so names matter. Noise pictures make
 * file sizes predictable, which decides whether the budget comes into play.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createReferences } from "./references";

/**
 * Plays the user data folder. The media folder and the app folder both lie inside it, as the tests
 * on forbidden files need.
 */
const root = mkdtempSync(join(tmpdir(), "kelvo-references-"));
const mediaDir = join(root, "media");
mkdirSync(join(mediaDir, "sub"), { recursive: true });

const put = (name: string, bytes: string | Uint8Array) => {
  writeFileSync(join(mediaDir, name), bytes);
  // The name is encoded as in a real address: `a b.png` becomes `a%20b.png`.
  return `kelvo-media://media/${encodeURIComponent(name)}`;
};
const data = (type: string, bytes: string | Uint8Array) =>
  `data:${type};base64,${Buffer.from(bytes as string).toString("base64")}`;
const parse = async (address: string) => {
  const [head, payload] = address.split(",");
  const bytes = Buffer.from(payload!, "base64");
  return { head, bytes, ...(await sharp(bytes).metadata()) };
};

/**
 * Records which addresses were looked up in the gallery. The lookup answers with `photo.jpg`
 * whatever the address, so a gallery test must write that file first.
 */
const asked: string[] = [];
const references = createReferences({
  appDir: join(root, "app"),
  userData: root,
  mediaDir: () => mediaDir,
  ffmpegPath: () => "ffmpeg",
  galleryFile: async (address) => {
    asked.push(address);
    return join(mediaDir, "photo.jpg");
  },
});
const { resolveReferenceImages, resolveReferenceAudios, resolveReferenceVideos } = references;

/** Noise does not compress, so the file is as large as its pixels say. */
const noise = (width: number, height: number, channels: 3 | 4) =>
  sharp(randomBytes(width * height * channels), { raw: { width, height, channels } });

test("a reference that names the program's stores or somebody's keys is not sent, whatever its form", async () => {
  const store = join(root, "mirabo.json");
  writeFileSync(store, "{}");
  symlinkSync(store, join(mediaDir, "link.png"));
  // The same store as a file address, an absolute path, a relative path and a link with a
  // picture's name. The link shows that the name inside the media folder is not enough; its target
  // counts.
  for (const value of [pathToFileURL(store).href, store, "../mirabo.json", "kelvo-media://media/link.png"]) {
    await expect(resolveReferenceImages([value])).rejects.toThrow("不能作为引用素材");
    await expect(resolveReferenceAudios([value])).rejects.toThrow("不能作为引用素材");
    await expect(resolveReferenceVideos([value])).rejects.toThrow("不能作为引用素材");
  }
  // The app folder lies in the user data folder too, yet its own files may be sent.
  mkdirSync(join(root, "app"));
  writeFileSync(join(root, "app/own.png"), "O");
  expect(await resolveReferenceImages(["./own.png"])).toEqual([data("image/png", "O")]);
});

test("one file under several addresses is sent once, in order, and other kinds are left out", async () => {
  const a = put("a b.png", "A");
  writeFileSync(join(mediaDir, "sub", "deep.png"), "D");
  // The picture `a b.png` appears in several forms and gives one entry, at the place of its first
  // mention. The query after `deep.png` is ignored. The sound, the bare name, the Windows path and
  // the empty text add nothing and raise no error.
  const values = [
    "https://x.test/1.png",
    a,
    a,
    pathToFileURL(join(mediaDir, "a b.png")).href,
    "./a b.png",
    data("audio/mpeg", "sound"),
    "photo.png",
    "C:\\clips\\a.png",
    "",
    "kelvo-media://media/sub/deep.png?v=1",
    "kelvo-media://media/elsewhere/a%20b.png",
  ];
  expect(await resolveReferenceImages(values)).toEqual([
    "https://x.test/1.png",
    data("image/png", "A"),
    data("image/png", "D"),
  ]);
  // A single text is not a list and gives an empty result, not a list of one.
  expect(await resolveReferenceImages("a.png")).toEqual([]);
});

test("a picture that was imported twice keeps both places, so that the next one keeps its number", async () => {
  // Duplicates are told by file, not by content. Were the two equal pictures merged, the third
  // would move to second place, and a prompt that names it by number would point at nothing.
  const twice = [put("first.png", "P"), put("second.png", "P"), put("third.png", "T")];
  expect(await resolveReferenceImages(twice)).toEqual(
    ["P", "P", "T"].map((bytes) => data("image/png", bytes)),
  );
});

test("a media address never reaches outside the media folder", async () => {
  writeFileSync(join(root, "notes.json"), "secret");
  // The encoded slash would lead to the file one folder up. That file exists, yet the reference
  // fails until a `notes.json` lies in the media folder itself; then the same address gives that
  // one.
  const outside = "kelvo-media://media/..%2Fnotes.json";
  await expect(resolveReferenceImages([outside])).rejects.toThrow("无法读取引用素材：notes.json");
  put("notes.json", "harmless");
  // `.json` is not in the table of sounds, so the type falls back to `audio/mpeg`.
  expect(await resolveReferenceAudios([outside])).toEqual([data("audio/mpeg", "harmless")]);
});

test("a large photo is shrunk to the budget, upright, and a small one goes byte for byte", async () => {
  const photo = put(
    "photo.jpg",
    await noise(1200, 2000, 3).withMetadata({ orientation: 6 }).jpeg().toBuffer(),
  );
  const small = put("small.jpg", await noise(100, 100, 3).jpeg().toBuffer());
  const limits = { compressLarge: true, maxBytes: 300_000, maxSide: 1000 };
  const [first, second] = await resolveReferenceImages([photo, small], limits);
  const shrunk = await parse(first!);
  expect([shrunk.format, shrunk.width, shrunk.height]).toEqual(["jpeg", 1000, 600]);
  expect(second).toBe(data("image/jpeg", readFileSync(join(mediaDir, "small.jpg"))));

  // These are small enough for the budget, but a turned picture is still set upright, so 100 × 50
  // becomes 50 × 100 in its own format.
  for (const format of ["jpeg", "webp"] as const) {
    const turned = await noise(100, 50, 3).withMetadata({ orientation: 6 }).toFormat(format).toBuffer();
    const [seen] = await resolveReferenceImages([put(`turned.${format}`, turned)], limits);
    expect(await parse(seen!)).toMatchObject({ format, width: 50, height: 100 });
  }

  // Without `compressLarge` the file goes out as stored, so its height is still 2000.
  const [unasked] = await resolveReferenceImages([photo]);
  expect((await parse(unasked!)).height).toBe(2000);
  // A gallery picture is shrunk even though `compressLarge` is not set here.
  const [portrait] = await resolveReferenceImages(["kelvo-gallery://asset/x.jpg"], { maxSide: 500 });
  expect((await parse(portrait!)).width).toBe(500);
  expect(asked).toEqual(["kelvo-gallery://asset/x.jpg"]);
});

test("transparency is kept while it fits; vector and moving pictures stay whole", async () => {
  // Noise with four channels takes about width × height × 4 bytes. At 300 × 300 that is 360,000
  // and fits into 400,000, so PNG and transparency stay. At 599 × 599 it is about 1,435,000, so
  // the picture becomes a JPEG.
  const png = await noise(600, 600, 4).png().toBuffer();
  const limits = { compressLarge: true, maxBytes: 400_000 };
  const [kept] = await resolveReferenceImages([data("image/png", png)], { ...limits, maxSide: 300 });
  expect(await parse(kept!)).toMatchObject({ format: "png", hasAlpha: true, width: 300 });
  const [flat] = await resolveReferenceImages([data("image/png", png)], { ...limits, maxSide: 599 });
  expect(await parse(flat!)).toMatchObject({ format: "jpeg", width: 599 });

  // Both are larger than the budget and must still come back unchanged. The GIF is random bytes
  // under that name, so it could not be decoded and written anew.
  const svg = data("image/svg+xml", `<svg>${" ".repeat(500_000)}</svg>`);
  const gif = put("large.gif", randomBytes(500_000));
  expect(await resolveReferenceImages([svg, gif], limits)).toEqual([
    svg,
    data("image/gif", readFileSync(join(mediaDir, "large.gif"))),
  ]);
});

test("a format that only ffmpeg reads is shrunk too", async () => {
  // A BMP built by hand: 14 bytes of file header, 40 of picture header, then 24-bit pixels. A row
  // takes 400 × 3 = 1200 bytes, a multiple of four, so it needs no padding. The whole is 240,054
  // bytes, well above the budget of 50,000.
  const header = Buffer.alloc(54);
  header.write("BM");
  header.writeUInt32LE(54 + 400 * 200 * 3, 2);
  header.writeUInt32LE(54, 10);
  header.writeUInt32LE(40, 14);
  header.writeInt32LE(400, 18);
  header.writeInt32LE(200, 22);
  header.writeUInt16LE(1, 26);
  header.writeUInt16LE(24, 28);
  const bmp = put("screen.bmp", Buffer.concat([header, Buffer.alloc(400 * 200 * 3, 90)]));
  const [shrunk] = await resolveReferenceImages([bmp], { compressLarge: true, maxBytes: 50_000 });
  expect(await parse(shrunk!)).toMatchObject({ width: 400, height: 200 });
});

test("a small picture that models do not open is sent as one that they do; what is none is refused", async () => {
  // None of these endings is in the table of picture types, so even a small file is converted. The
  // second is already a JPEG inside; its name alone sends it this way.
  const scan = put("scan.tif", await noise(40, 30, 3).tiff({ compression: "lzw" }).toBuffer());
  const saved = put("saved.jfif", await noise(30, 40, 3).jpeg().toBuffer());
  const modern = put("modern.avif", await noise(20, 30, 3).avif().toBuffer());
  const sent = await resolveReferenceImages([scan, saved, modern], { compressLarge: true });
  const [first, second, third] = sent;
  expect(await parse(first!)).toMatchObject({ head: "data:image/jpeg;base64", width: 40 });
  expect(await parse(second!)).toMatchObject({ head: "data:image/jpeg;base64", width: 30 });
  expect(await parse(third!)).toMatchObject({ head: "data:image/jpeg;base64", width: 20 });
  // Four bytes are no picture that can be converted, so the error names the file instead of
  // sending it with an unknown type.
  const layers = resolveReferenceImages([put("layers.psd", "8BPS")], { compressLarge: true });
  await expect(layers).rejects.toThrow("无法读取引用素材：layers.psd");
});

test("a changed file is read anew", async () => {
  const limits = { compressLarge: true, maxBytes: 1000 };
  const address = put("edited.png", await noise(300, 200, 3).png().toBuffer());
  const [before] = await resolveReferenceImages([address], limits);
  // Same address, new content. Both versions hold about 180,000 bytes against a budget of 1000, so
  // both are compressed; a result remembered by address alone would give the width 300 twice.
  put("edited.png", await noise(200, 300, 3).png().toBuffer());
  const [after] = await resolveReferenceImages([address], limits);
  expect([(await parse(before!)).width, (await parse(after!)).width]).toEqual([300, 200]);
});

// Videos are compared by their final address. The plain `clip` gives the same data as the first
// item and is dropped, so the first name and length stay. With `video/webm` the data address
// differs, so that item counts as another video.
test("videos keep name, length and type; one above 64 MB is refused unread", async () => {
  const clip = put("clip.mov", "M");
  expect(
    await resolveReferenceVideos([
      { src: clip, name: "开场", durationSec: 4.5 },
      clip,
      { src: clip, mime: "video/webm" },
      "https://x.test/v",
      data("image/png", "x"),
    ]),
  ).toEqual([
    { name: "开场", durationSec: 4.5, mime: "video/quicktime", src: data("video/quicktime", "M") },
    { name: "", durationSec: 0, mime: "video/webm", src: data("video/webm", "M") },
    { name: "", durationSec: 0, mime: "", src: "https://x.test/v" },
  ]);
  const large = put("large.mp4", "");
  // Lengthens the empty file to one byte above the limit without writing 64 MB. Rounded to one
  // decimal, the message still says 64.0.
  truncateSync(join(mediaDir, "large.mp4"), 64 * 1024 * 1024 + 1);
  await expect(resolveReferenceVideos([large])).rejects.toThrow("large.mp4 现在是 64.0 MB");
});
