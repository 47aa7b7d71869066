/*
 * Asks the preview service for real pictures and films and measures what comes back, singly and
 * packed into one answer. The source files are shared by the tests, while the name given to
 * previews() chooses the cache folder: the same name continues an earlier cache and a new one
 * starts empty. The conversion of pictures is wrapped so that its calls can be counted or held up.
 * Sizes, cache use, damaged files and the order of arrival are checked from outside, through
 * requests.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { previewsAddress, unpackPreviews } from "../../common/previews";
import { sum } from "../../common/values";
import { createPictures } from "../../host/pictures";
import { colourFilm } from "../../tests/support/colour-films";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg } from "./ffmpeg";
import { createPreviews } from "./previews";

const root = mkdtempSync(join(tmpdir(), "kelvo-previews-"));
const media = (name: string) => join(root, "media", name);
const plain = (alpha = 1) =>
  sharp({ create: { width: 600, height: 300, channels: 4, background: { r: 200, g: 0, b: 0, alpha } } });

/**
 * Each call builds a new service with nothing in memory, so two calls with one cache name act like
 * a restart over the same folder.
 */
function previews(cache: string, cacheBytes = 1e6) {
  const convert = vi.fn(createPictures().convert);
  const serve = createPreviews({
    ...createMediaFolder(media("")),
    cacheDir: join(root, cache),
    cacheBytes,
    pictures: { convert },
    ffmpeg: createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" }),
  });
  const ask = (name: string, width = 128) =>
    serve(new Request(`kelvo-media://preview/${name}?width=${width}`));
  const bytes = async (name: string, width?: number) =>
    Buffer.from(await (await ask(name, width)).arrayBuffer());
  return { ask, bytes, convert, serve };
}

beforeAll(async () => {
  mkdirSync(media(""));
  await plain(0.5).toFile(media("clear.png"));
  // Orientation 6 means a quarter turn: the 600 x 300 pixels are shown as 300 x 600, so a width of
  // 128 must give a height of 256.
  await plain().withMetadata({ orientation: 6 }).toFile(media("upright.jpg"));
  // Lies beside the media folder; the tests try to reach it by an encoded step upwards.
  await plain().toFile(join(root, "outside.png"));
  colourFilm(media("film.mp4"), "red", 0.2, { size: "640x360" });
  for (const name of ["broken.png", "broken.mp4"]) writeFileSync(media(name), "nothing of the kind");
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

// The height follows the shape: 600 x 300 at 128 gives 64, and 640 x 360 at 256 gives 144. A width
// of 1024 does not enlarge a picture of 600.
test.each([
  ["clear.png", 128, { width: 128, height: 64, hasAlpha: true }],
  ["clear.png", 1024, { width: 600, height: 300 }],
  ["upright.jpg", 128, { width: 128, height: 256 }],
  ["film.mp4", 256, { width: 256, height: 144 }],
])("%s at %i is %j", async (name, width, facts) => {
  expect(await sharp(await previews("cache").bytes(name, width)).metadata()).toMatchObject(facts);
});

test("a preview is made once, also over a restart, and anew for a changed file", async () => {
  await plain().toFile(media("once.png"));
  const [first, second] = [previews("once"), previews("once")];
  // Two requests at the same time must share one conversion; the second service then finds the
  // result on disk and converts nothing.
  await Promise.all([first.ask("once.png"), first.ask("once.png")]);
  await second.ask("once.png");
  expect([first, second].map(({ convert }) => convert.mock.calls.length)).toEqual([1, 0]);
  // The new picture is square, so its preview is 128 high; a stale one from the cache would still
  // be 64.
  await plain().resize(300, 300).toFile(media("once.png"));
  expect(await sharp(await second.bytes("once.png")).metadata()).toMatchObject({ height: 128 });
});

test("what has no preview is the original, or not found", async () => {
  const { ask, bytes } = previews("cache");
  expect(await bytes("broken.png")).toEqual(readFileSync(media("broken.png")));
  // A width of 100 yields no preview, and the picture is answered with its original bytes.
  expect(await bytes("clear.png", 100)).toEqual(readFileSync(media("clear.png")));
  // A damaged film has no such fallback: it gives 404, like a missing file and one outside the
  // folder.
  for (const name of ["broken.mp4", "gone.png", "..%2Foutside.png"])
    expect((await ask(name)).status).toBe(404);
});

test("many come in one answer, however it is cut, and what has no preview is empty", async () => {
  const { serve, bytes } = previews("cache");
  // The ampersand, comma, space and Chinese character would break the list of sources if the
  // address did not encode them.
  await plain().toFile(media("a&b, 图.png"));
  const names = [
    "clear.png",
    "broken.png",
    encodeURIComponent("a&b, 图.png"),
    "..%2Foutside.png",
    "film.mp4",
  ];
  const sources = names.map((name) => `kelvo-media://media/${name}`);
  async function ask(ready: boolean) {
    const answer = await serve(new Request(previewsAddress(sources, 128, ready)));
    const whole = new Uint8Array(await answer.arrayBuffer());
    const cut = new ReadableStream<Uint8Array>({
      start(parts) {
        // Pieces of 7 bytes cut through the packed previews at arbitrary points, so the reader has
        // to join them again.
        for (let at = 0; at < whole.length; at += 7) parts.enqueue(whole.slice(at, at + 7));
        parts.close();
      },
    });
    const found: Buffer[] = [];
    // Places without a preview must be reported as well, with no bytes; a place left out would be
    // a hole in the array and fail the comparison.
    await unpackPreviews(cut, (place, one) => void (found[place] = Buffer.from(one)));
    return found;
  }
  // Puts one preview of this width into the cache. With ready set, only that one may be answered,
  // and nothing new is made.
  await bytes("clear.png");
  expect((await ask(true)).map(({ length }) => length > 0)).toEqual([true, false, false, false, false]);
  const found = await ask(false);
  expect(found.map(({ length }) => length > 0)).toEqual([true, false, true, false, true]);
  expect(found[4]).toEqual(await bytes("film.mp4"));
});

test("films come while all pictures are still being made", async () => {
  const { ask, convert, serve } = previews("beside");
  // The promise never settles, so every picture conversion that starts stays open.
  convert.mockReturnValue(new Promise(() => {}));
  for (let at = 0; at < 5; at += 1) {
    writeFileSync(media(`${at}.png`), "a picture");
    // These requests cannot finish and are therefore not awaited; they keep the picture work busy
    // before the real question is asked.
    void ask(`${at}.png`);
  }
  const sources = ["clear.png", "film.mp4"].map((name) => `kelvo-media://media/${name}`);
  const answer = await serve(new Request(previewsAddress(sources, 128)));
  const came: number[] = [];
  // The answer cannot end while the picture at place 0 is stuck, so reading runs on its own and
  // waitFor looks for the film at place 1.
  void unpackPreviews(answer.body!, (place) => came.push(place));
  await vi.waitFor(() => expect(came).toEqual([1]));
});

test("a damaged film takes no still of its neighbours along", async () => {
  // The broken film stands between two good ones, so a failure that spread either way would show.
  const names = ["one.mp4", "broken.mp4", "two.mp4"];
  for (const name of ["one.mp4", "two.mp4"]) colourFilm(media(name), "blue", 0.2, { size: "320x180" });
  const sources = names.map((name) => `kelvo-media://media/${name}`);
  const answer = await previews("together").serve(new Request(previewsAddress(sources, 128, false)));
  const found: number[] = [];
  await unpackPreviews(answer.body!, (place, one) => void (found[place] = one.length));
  expect(found.map((length) => length > 0)).toEqual([true, false, true]);
});

test("a cache that cannot be written costs no preview, and one that can keeps to its size", async () => {
  // The cache path runs through a picture file, so the folder cannot be created; the preview must
  // still come.
  expect(await sharp(await previews("outside.png/cache").bytes("clear.png")).metadata()).toMatchObject({
    width: 128,
  });
  const { bytes } = previews("small", 1000);
  let made = 0;
  // The widths are asked for one after another, and their total size shows that more was made than
  // the cache may hold.
  for (const width of [128, 256, 512, 1024]) made += (await bytes("upright.jpg", width)).length;
  const kept = sum(readdirSync(join(root, "small")).map((name) => statSync(join(root, "small", name)).size));
  // The limit is 1000 bytes and the check leaves a tenth of room above it. The first half proves
  // that something had to be dropped.
  expect([made > 1100, kept <= 1100]).toEqual([true, true]);
});
