/*
 * Runs the built stitch script on small generated films and tones, then measures the colour,
 * length and loudness of what comes out. Each test gets its own folder from `workspace`, whose
 * `stitch` writes the manifest and starts the script there. The failing cases check the exit
 * status and message, and that no output is left behind.
 */
import { existsSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { runBuilt, testFolder } from "../_shared/folder.fixture";
import { colourAt, factsOf, levelOf, makeMedia } from "../_shared/media.fixture";

function workspace() {
  const folder = testFolder();
  // These placeholders exist but hold no media, so they pass the check for a file and fail once
  // ffmpeg or ffprobe reads them.
  folder.write("clips/take-1.mp4");
  folder.write("music.wav");
  const stitch = (manifest: object | string, out: string, ...more: string[]) => {
    // The case's own fields come after `version: 4` and so can override it. A string is written as
    // it is, which allows malformed JSON.
    folder.write("storyboard.json", typeof manifest === "string" ? manifest : { version: 4, ...manifest });
    return runBuilt(
      "ui-motion/scripts/stitch.mjs",
      ["--manifest", "storyboard.json", "--out", out, ...more],
      { cwd: folder.root },
    );
  };
  return { ...folder, stitch };
}
const music = { file: "music.wav" };

test("takes are joined in order, with the music at a quarter and the voice at its own level", async () => {
  const { at, stitch } = workspace();
  await makeMedia(at("clips/take-1.mp4"), "color=red:32x32:r=30:d=1");
  // The apostrophe in the name shows that paths need no quoting on their way to ffmpeg.
  await makeMedia(at("it's.mp4"), "color=blue:32x32:r=30:d=1");
  await makeMedia(at("music.wav"), "sine=d=5");
  await makeMedia(at("voice.wav"), "sine=f=900:d=1");
  // The untouched music's level is the yardstick for the comparisons below.
  const full = await levelOf(at("music.wav"), 0, 1);
  const film = { takes: [{ index: 1 }, { index: 2, clip_file: "it's.mp4" }], music, total_duration_sec: 2 };

  expect(await stitch(film, "a.mp4", "--vo", "voice.wav")).toMatchObject({ code: 0 });
  expect(await factsOf(at("a.mp4"))).toMatchObject({ seconds: 2, hasSound: true });
  expect([await colourAt(at("a.mp4"), 0.5, 4, 4), await colourAt(at("a.mp4"), 1.5, 4, 4)]).toEqual([
    "100",
    "001",
  ]);
  expect(await levelOf(at("a.mp4"), 0.2, 0.8)).toBeCloseTo(full, 0);
  // The voice ends after one second, leaving the music alone: a quarter of the amplitude is
  // 20·log10(0.25), about -12 dB. Zero digits allow a difference of up to 0.5.
  expect(await levelOf(at("a.mp4"), 1.2, 1.8)).toBeCloseTo(full - 12, 0);

  expect(await stitch(film, "b.mp4", "--vo", "gone.wav")).toMatchObject({
    code: 0,
    stderr: expect.stringContaining("voice-over ignored"),
  });
  // With the voice missing, the music stands alone in the first second already.
  expect(await levelOf(at("b.mp4"), 0.2, 0.8)).toBeCloseTo(full - 12, 0);
  expect(
    await stitch({ takes: [], music: { file: "gone.wav" } }, "c.mp4", "--vo", "voice.wav"),
  ).toMatchObject({ code: 0 });
  expect(await factsOf(at("c.mp4"))).toMatchObject({ seconds: 1, hasSound: false });

  const before = readFileSync(at("a.mp4"));
  // The manifest is otherwise acceptable, so status 3 comes from the existing output. The empty
  // standard output shows that no encoding had begun.
  expect(await stitch({}, "a.mp4")).toMatchObject({ code: 3, stdout: "" });
  expect(readFileSync(at("a.mp4"))).toEqual(before);
});

test("takes of another frame rate, size and sound keep their speed, their shape and their voice", async () => {
  const { at, stitch } = workspace();
  const sound = ["-f", "lavfi", "-i", "sine=d=1:r=48000", "-shortest"];
  await makeMedia(at("clips/take-1.mp4"), "color=red:64x32:r=24:d=1");
  await makeMedia(at("clips/take-2.mp4"), "color=blue:32x32:r=60:d=1", ...sound);
  await makeMedia(at("clips/take-3.mp4"), "color=red:64x32:r=30:d=1");
  const takes = [1, 2, 3].map((index) => ({ index }));
  expect(await stitch({ takes }, "a.mp4")).toMatchObject({ code: 0 });
  expect(await factsOf(at("a.mp4"))).toEqual({ size: "64x32", seconds: 3, hasSound: true });
  // The square take stands in the middle, on black.
  const colours = await Promise.all(
    [0.9, 1.1, 1.9, 2.1].flatMap((t) => [4, 32].map((x) => colourAt(at("a.mp4"), t, x, 16))),
  );
  // Four times, each read at x = 4 and x = 32. The 32-wide take fills columns 16 to 47 of 64, so
  // during the second take x = 4 is black and x = 32 is blue.
  expect(colours).toEqual(["100", "100", "000", "001", "000", "001", "100", "100"]);
  // The first take has no sound of its own and must come out silent, while the second keeps its
  // tone.
  expect(await levelOf(at("a.mp4"), 0.1, 0.9)).toBeLessThan(-80);
  expect(await levelOf(at("a.mp4"), 1.1, 1.9)).toBeGreaterThan(-30);
});

test.each<[object | string, number, string]>([
  ["{", 2, "manifest malformed JSON"],
  [{ version: "4" }, 2, "unsupported manifest version: 4"],
  [{ takes: [{ index: 1 }, { index: 2 }] }, 2, "take clip not found"],
  [{ takes: [{ index: 1 }] }, 2, "take clip cannot be read"],
  [{ music }, 3, "total_duration_sec must be"],
  [{ music, total_duration_sec: "1,ametadata=print:file=x" }, 3, "total_duration_sec must be"],
  [{}, 3, "copying video (no audio) failed with exit code"],
])("%j ends with %i", async (manifest, code, line) => {
  const { at, stitch } = workspace();
  expect(await stitch(manifest, "a.mp4")).toMatchObject({
    code,
    stderr: expect.stringContaining(`stitch: ${line}`),
  });
  // The joined file must be absent too, as a bad length is meant to stop the run before the join.
  expect([existsSync(at("a.mp4")), existsSync(at("clips/concat.mp4"))]).toEqual([false, false]);
});

test("a take that is really a list joins none of the films that it names", async () => {
  const { at, write, stitch } = workspace();
  await makeMedia(at("clips/private.mp4"), "color=red:32x32:r=30:d=1");
  // This is a playlist in ffmpeg's concat format under a film's name; followed, it would bring in
  // the other film.
  write("clips/take-1.mp4", "ffconcat version 1.0\nfile private.mp4\n");
  // The empty list takes the single-clip route and the other one the joining route. They fail at
  // different steps, so only a status other than 0 is asked for.
  for (const takes of [[], [{ index: 1 }]]) {
    expect((await stitch({ takes }, "a.mp4")).code).not.toBe(0);
    expect(existsSync(at("a.mp4"))).toBe(false);
  }
});
