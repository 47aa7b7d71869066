/*
 * Packs a real picture and film with ffmpeg and sharp, then reads the results back, so the marks
 * are checked in the finished files. One packer and one set of source files under a temporary root
 * serve both tests. The first takes apart what is made for both kinds of phone, and the second
 * expects refused requests to leave the media and work folders as they were.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { beforeAll, expect, test, vi } from "vitest";
import { createPictures } from "../../host/pictures";
import { runProgram } from "../base/run-program";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg } from "./ffmpeg";
import { createLivePhotoPacker } from "./live-photo";
import { createMaterials } from "./material";

const root = mkdtempSync(join(tmpdir(), "kelvo-live-test-"));
const [mediaDir, workDir] = ["media", "work"].map((name) => join(root, name));
mkdirSync(mediaDir);
mkdirSync(workDir);
// On POSIX systems os.tmpdir() reads TMPDIR at each call. The root above is already made, so the
// change touches only work files placed through it later, which the last test looks for here.
vi.stubEnv("TMPDIR", workDir);
const [still, video, broken] = ["still.png", "film.mp4", "broken.mp4"].map((name) => join(root, name));

const encodeLivePhoto = createLivePhotoPacker({
  folder: createMediaFolder(mediaDir),
  materials: createMaterials({ mediaDir: () => mediaDir, galleryFile: async () => "" }),
  ffmpeg: createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" }),
  pictures: createPictures(),
});

beforeAll(async () => {
  // Odd sides make the rounding visible: 301 / 2 = 150.5 rounds to 151 and gives 302, and 401
  // gives 402.
  await sharp({ create: { width: 301, height: 401, channels: 3, background: "teal" } }).toFile(still);
  const source = [
    "-f",
    "lavfi",
    "-i",
    "testsrc=size=320x180:rate=10:duration=4",
    "-f",
    "lavfi",
    "-i",
    "sine",
  ];
  // The sine source has no end of its own, so -t stops it with the picture after 4 seconds.
  await runProgram("ffmpeg", ["-v", "error", ...source, "-t", "4", "-pix_fmt", "yuv420p", video]);
  writeFileSync(broken, "no film");
});

async function probe(file: string) {
  const entries = "format=duration:format_tags:stream=codec_type,width,height";
  const args = ["-v", "error", "-show_entries", entries, "-of", "json", file];
  const { format, streams } = JSON.parse((await runProgram("ffprobe", args)).stdout);
  return { seconds: Math.round(Number(format.duration)), streams, tags: format.tags };
}

test("a picture and its film are packed for every phone", async () => {
  const photo = await encodeLivePhoto({ still, video, target: "both", seconds: 2, name: "小美: 1/2" });
  expect(photo).toMatchObject({ seconds: 2, size: { width: 302, height: 402 } });
  expect(photo.outputs.map(({ target, paired }) => [target, paired])).toEqual([
    ["google", undefined],
    ["apple", undefined],
    ["apple", true],
  ]);
  const [motion, picture, clip] = photo.outputs;
  // An array must match in length too, so a sound stream left in the film would fail here.
  const silent = { seconds: 2, streams: [{ codec_type: "video", width: 302, height: 402 }] };

  const { xmp } = await sharp(motion.filePath).metadata();
  const length = Number(/Item:Length="(\d+)"/.exec(String(xmp))?.[1]);
  const behind = join(root, "behind.mp4");
  // The film is found as a gallery would find it, by counting the marked length back from the end
  // of the file.
  writeFileSync(behind, readFileSync(motion.filePath).subarray(motion.bytes - length));
  expect(await probe(behind)).toMatchObject(silent);

  const film = await probe(clip.filePath);
  expect(film).toMatchObject(silent);
  const identifier = film.tags["com.apple.quicktime.content.identifier"];
  expect(identifier).toMatch(/^[0-9A-F-]{36}$/);
  const { exif, width } = await sharp(picture.filePath).metadata();
  // The picture keeps its odd width of 301; only the film is rounded to even sides.
  expect([width, exif?.includes(identifier)]).toEqual([301, true]);
  expect(clip.name).toBe(picture.name.replace(/jpg$/, "mov"));
});

test("what cannot be packed leaves nothing behind", async () => {
  const before = readdirSync(mediaDir);
  // The cases fail at different depths: in ffmpeg, at measuring the still, and where an address
  // leads to no file.
  for (const [request, code] of [
    [{ still, video: broken }, "BAD_VIDEO"],
    [{ still: video, video }, "BAD_JPEG"],
    [{ still: "", video }, "EMPTY_DATA"],
    [{ still, video: "kelvo-media://media/gone.mp4" }, "EMPTY_DATA"],
  ] as const) {
    await expect(encodeLivePhoto({ ...request, name: "x" })).rejects.toMatchObject({ code });
  }
  // The first test may have stored its outputs here, so the listing is compared with the earlier
  // one and not with an empty folder.
  expect(readdirSync(mediaDir)).toEqual(before);
  expect(readdirSync(workDir)).toEqual([]);
});
