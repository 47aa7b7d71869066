/*
 * Runs the measuring and keyframe functions on small films generated in a test folder, so the
 * results depend on the real programs and not on canned output. The films are made so that the
 * right answer is known beforehand: a flat colour per shot, or the same noise in two pixel
 * formats.
 */
import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import { colourAt, makeMedia } from "../../_shared/media.fixture";
import { detectCuts, motionTrack, probe } from "./measure";
import { extractKeyframe, pictureList } from "./stills";

test("a film that is really a list shows nothing of the films that it names", async () => {
  const { at, write } = testFolder();
  await makeMedia(at("private.mp4"), "testsrc=s=64x64:d=1");
  write("film.mp4", "ffconcat version 1.0\nfile private.mp4\n");
  // Both extractions share one output file, so the second has an earlier picture to leave behind
  // or remove.
  const still = { start: 0, end: 1, at: 0.5, width: 64, file: at("still.jpg") };
  expect(await extractKeyframe({ ...still, video: at("private.mp4") })).toBe(true);
  expect(await extractKeyframe({ ...still, video: at("film.mp4") })).toBe(false);
  // The failed extraction must not leave the first film's picture in place.
  expect(existsSync(at("still.jpg"))).toBe(false);
  await expect(probe(at("film.mp4"))).rejects.toThrow();
  await expect(detectCuts(at("film.mp4"), 0.3)).rejects.toThrow();
  await makeMedia(at("camera.mxf"), "testsrc=s=64x64:d=1", "-c:v", "mpeg2video");
  expect(await probe(at("camera.mxf"))).toMatchObject({ width: 64, codec: "mpeg2video" });
});

test("a contact sheet names its pictures as every ffmpeg reads them, also where a folder's name holds a percent sign", () => {
  // Inside single quotes a quote is written by closing, escaping and opening again; the percent
  // sign stays as it is.
  expect(pictureList(["/it's/S01a.jpg", "/50%d/S01a.jpg"]).split("\n")).toEqual([
    "file '/it'\\''s/S01a.jpg'",
    "file '/50%d/S01a.jpg'",
    "option pattern_type none",
  ]);
});

test.each([
  [12, 0.5, []],
  [25, 0.2, []],
  // A screen recording has no pictures while nothing moves.
  [25, 1, ["-vf", "mpdecimate=max=0", "-fps_mode", "vfr"]],
])("at %d pictures a second both keyframes of a shot of %d s are its own", async (fps, length, held) => {
  const { at } = testFolder();
  // White for one shot's length, then black for the next. At 12 pictures a second and 0.5 s,
  // pictures 0–5 are white and 6–11 black. The commas are escaped because a bare one would end the
  // filter.
  const white = `lt(mod(N\\,${fps * length * 2})\\,${fps * length})`;
  await makeMedia(at("film.mp4"), `color=s=64x64:r=${fps}:d=2,format=gray,geq=lum=255*${white}`, ...held);
  const colours = [0, length].flatMap((start) =>
    [0.15, 0.85].map(async (share) => {
      // The extractions run side by side, so each needs a file of its own.
      const file = at(`${start}-${share}.jpg`);
      const shot = { start, end: start + length, at: start + share * length };
      await extractKeyframe({ video: at("film.mp4"), ...shot, width: 64, file });
      return colourAt(file, 0, 9, 9);
    }),
  );
  expect(await Promise.all(colours)).toEqual(["111", "111", "000", "000"]);
});

test("a still picture measures as still, however many bits its colours have", async () => {
  const { at } = testFolder();
  const motionAt = async (format: string) => {
    const file = at(`${format}.mp4`);
    // The bars stand still and the noise changes with time, which leaves a small, steady
    // difference to measure.
    const grain = "smptebars=s=320x180:r=25:d=2,noise=c0s=8:c0f=t";
    await makeMedia(
      file,
      grain,
      "-vf",
      `format=${format}`,
      "-c:v",
      "libx264",
      "-preset",
      "ultrafast",
      "-crf",
      "8",
    );
    const { values } = await motionTrack(file, 5);
    return Math.max(...values.slice(1));
  };
  const plain = await motionAt("yuv420p");
  // Without this floor the next check would prove little. From 0.3 up, a fourfold reading would be
  // off by at least 0.9, well over the 0.3 allowed.
  expect(plain).toBeGreaterThan(0.3);
  expect(Math.abs((await motionAt("yuv420p10le")) - plain)).toBeLessThan(0.3);
});
