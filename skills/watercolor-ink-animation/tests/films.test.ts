/*
 * Runs the render command on test projects and checks its messages, exit codes, files and finished
 * media. The steps of a test build on one another: later commands rely on the frames and clips
 * that earlier ones left, so their order matters. Rendering at 2 frames a second keeps the counts
 * small, with 22 frames for the 11 s film.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { factsOf, levelOf, makeMedia } from "../../_shared/media.fixture";
import { testProject } from "./project.fixture";

const LONG = 480_000;

test(
  "frames are resumed, a gap is refused, short music does not cut the film, and an edit discards the frames",
  async () => {
    const { at, write, edit, render } = await testProject();
    await makeMedia(at("-song.wav"), "sine=d=2");
    // The commented-out name must be passed over for the real entry, whose leading dash must not
    // be read as an option.
    edit("src/config.js", "offset: 0,", 'offset: 0,\n/* audio: "old.mp3" */ audio: "-song.wav",');

    expect((await render("--frames --fps=2 --range=4:8")).stdout).toContain(
      "8 frames to render (0 already done)",
    );
    expect(await render("--encode --fps=2")).toMatchObject({
      code: 1,
      stderr: expect.stringContaining("frame 0 (out/frames/f00000.jpg) is missing"),
    });
    expect(existsSync(at("out/video.mp4"))).toBe(false);

    // A damaged file counts as not done: seven of frames 8 to 15 remain, and the range is cut to
    // the film's 22 frames, which leaves 15.
    write("out/frames/f00009.jpg", "cut short");
    expect((await render("--frames --fps=2 --range=0:12 --workers=2")).stdout).toMatch(
      /^15 frames to render \(7 already done\), 2 workers\nframe 15\/15 /,
    );
    expect((await render("--encode --fps=2")).stdout).toBe(
      "encoding 22 frames → out/video.mp4 with -song.wav\nwrote out/video.mp4\n",
    );
    expect(await factsOf(at("out/video.mp4"))).toEqual({ size: "1920x1080", seconds: 11, hasSound: true });
    expect(await levelOf(at("out/video.mp4"), 0, 2)).toBeGreaterThan(-30);

    const film = readFileSync(at("out/video.mp4"));
    write("out/noise.mp3", "no music");
    // These commands must fail and leave the finished film and its frames as they were.
    for (const [line, said] of [
      ["--encode", "error: rendered frames are missing a current cache manifest"],
      ["--encode --fps=2 --audio=gone.mp3", "error: audio file not found: gone.mp3"],
      ["--encode --fps=2 --audio=out/noise.mp3", "ffmpeg exited 1"],
      ["--frames --fps=3 --range=12:13", "error: nothing to render: 12–13 s is outside the video (0–11 s)"],
    ]) {
      expect(await render(line)).toMatchObject({ code: 1, stderr: expect.stringContaining(said) });
    }
    expect(readFileSync(at("out/video.mp4")).equals(film)).toBe(true);
    expect(readdirSync(at("out")).sort()).toEqual(["frames", "noise.mp3", "video.mp4"]);
    // The 22 frames and the cache manifest.
    expect(readdirSync(at("out/frames"))).toHaveLength(23);

    // The new text is padded to the same length, so file size alone cannot reveal the edit.
    edit("src/scenes/demo.js", '"sleepy"', '"dizzy" ');
    expect((await render("--frames --fps=2 --range=0:1")).stdout).toMatch(
      /^render inputs changed; discarding cached frames\n2 frames to render/,
    );
    expect(readdirSync(at("out/frames"))).toEqual([".render-cache.json", "f00000.jpg", "f00001.jpg"]);
    expect((await render("--encode --frames --fps=2 --audio=none")).stdout).toMatch(
      /\(NO AUDIO.*\nNOT THE WHOLE FILM: 2 of 22 frames;/,
    );
  },
  LONG,
);

test(
  "a sample is cut to the film and takes its stretch of the music; a failed clip leaves the earlier one",
  async () => {
    const { at, write, edit, render } = await testProject();
    // The tone sounds from 10 to 10.5 s, so a sample that starts at 10 s is loud at once if its
    // music is taken from the same place.
    await makeMedia(at("song.wav"), "sine=d=0.5", "-af", "adelay=10000");
    const { stdout } = await render("--sample=10:30 --fps=2 --audio=song.wav");
    expect(stdout).toMatch(
      /^note: clipped to the video's length \(11 s\)\n.*sample done: 10–11 s of 11 s.*22 frames.*start at: 0, 4.4 s/s,
    );
    expect(await factsOf(at("out/sample.mp4"))).toMatchObject({ seconds: 1, hasSound: true });
    expect(await levelOf(at("out/sample.mp4"), 0, 0.4)).toBeGreaterThan(-30);

    await makeMedia(at("short.wav"), "sine=d=1");
    // This clip lies wholly past the end of the one-second music and still has to succeed at full
    // length.
    expect((await render("--clip=5:6 --fps=2 --audio=short.wav")).code).toBe(0);
    expect(await factsOf(at("out/clip.mp4"))).toMatchObject({ seconds: 1 });

    const film = readFileSync(at("out/clip.mp4"));
    write("noise.mp3", "no music");
    expect(await render("--clip --fps=2 --audio=noise.mp3")).toMatchObject({
      code: 1,
      stderr: expect.stringMatching(/ffmpeg exited \d+$/),
    });
    // At 2 frames a second the times are 0, 0.5 and 1, so 1.00 s is the first to reach the
    // undefined name.
    edit("src/scenes/demo.js", "fallingStar(t);", "if (t > 0.7) fallen(t);");
    const failed = await render("--clip=0:2 --fps=2");
    expect(failed).toMatchObject({
      code: 1,
      stderr: expect.stringMatching(
        /^ReferenceError: fallen is not defined \(at 1.00 s, src\/scenes\/demo.js:\d+\)$/,
      ),
    });
    expect(readFileSync(at("out/clip.mp4")).equals(film)).toBe(true);
    // A failed run must leave no half-written file beside the two clips.
    expect(readdirSync(at("out")).sort()).toEqual(["clip.mp4", "sample.mp4"]);
  },
  LONG,
);
