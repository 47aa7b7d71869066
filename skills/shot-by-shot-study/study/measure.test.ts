import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import { makeMedia } from "../../_shared/media.fixture";
import { detectCuts, motionTrack, probe } from "./measure";
import { extractKeyframe } from "./stills";

test("a film that is really a list shows nothing of the films that it names", async () => {
  const { at, write } = testFolder();
  await makeMedia(at("private.mp4"), "testsrc=s=64x64:d=1");
  write("film.mp4", "ffconcat version 1.0\nfile private.mp4\n");
  const still = { start: 0, at: 0.5, width: 64, file: at("still.jpg") };
  expect(await extractKeyframe({ ...still, video: at("private.mp4") })).toBe(true);
  expect(await extractKeyframe({ ...still, video: at("film.mp4") })).toBe(false);
  expect(existsSync(at("still.jpg"))).toBe(false);
  await expect(probe(at("film.mp4"))).rejects.toThrow();
  await expect(detectCuts(at("film.mp4"), 0.3)).rejects.toThrow();
});

test("a still picture measures as still, however many bits its colours have", async () => {
  const { at } = testFolder();
  const motionAt = async (format: string) => {
    const file = at(`${format}.mp4`);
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
  expect(plain).toBeGreaterThan(0.3);
  expect(Math.abs((await motionAt("yuv420p10le")) - plain)).toBeLessThan(0.3);
});
