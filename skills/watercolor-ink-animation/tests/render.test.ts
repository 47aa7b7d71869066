import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import sharp from "sharp";
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import { factsOf, levelOf, makeMedia } from "../../_shared/media.fixture";
import { findBrowser } from "../../_shared/programs";
import { newProject, testProject } from "./project.fixture";

const LONG = 480_000;

test(
  "frames are resumed, a gap is refused, short music does not cut the film, and an edit discards the frames",
  async () => {
    const { at, write, edit, render } = await testProject();
    await makeMedia(at("-song.wav"), "sine=d=2");
    edit("src/config.js", "offset: 0,", 'offset: 0,\n/* audio: "old.mp3" */ audio: "-song.wav",');

    expect((await render("--frames --fps=2 --range=4:8")).stdout).toContain(
      "8 frames to render (0 already done)",
    );
    expect(await render("--encode --fps=2")).toMatchObject({
      code: 1,
      stderr: expect.stringContaining("frame 0 (out/frames/f00000.jpg) is missing"),
    });
    expect(existsSync(at("out/video.mp4"))).toBe(false);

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
    expect(readdirSync(at("out/frames"))).toHaveLength(23);

    edit("src/scenes/demo.js", '"sleepy"', '"dizzy" ');
    expect((await render("--frames --fps=2 --range=0:1")).stdout).toMatch(
      /^render inputs changed; discarding cached frames\n2 frames to render/,
    );
    expect(readdirSync(at("out/frames"))).toEqual([".render-cache.json", "f00000.jpg", "f00001.jpg"]);
    expect((await render("--encode --frames --fps=2 --audio=none")).stdout).toContain("(NO AUDIO");
  },
  LONG,
);

test(
  "a sample is cut to the film and takes its stretch of the music; a failed clip leaves the earlier one",
  async () => {
    const { at, write, edit, render } = await testProject();
    await makeMedia(at("song.wav"), "sine=d=0.5", "-af", "adelay=10000");
    const { stdout } = await render("--sample=10:30 --fps=2 --audio=song.wav");
    expect(stdout).toMatch(
      /^note: clipped to the video's length \(11 s\)\n.*sample done: 10–11 s of 11 s.*22 frames.*start at: 0, 4.4 s/s,
    );
    expect(await factsOf(at("out/sample.mp4"))).toMatchObject({ seconds: 1, hasSound: true });
    expect(await levelOf(at("out/sample.mp4"), 0, 0.4)).toBeGreaterThan(-30);

    await makeMedia(at("short.wav"), "sine=d=1");
    expect((await render("--clip=5:6 --fps=2 --audio=short.wav")).code).toBe(0);
    expect(await factsOf(at("out/clip.mp4"))).toMatchObject({ seconds: 1 });

    const film = readFileSync(at("out/clip.mp4"));
    write("noise.mp3", "no music");
    expect(await render("--clip --fps=2 --audio=noise.mp3")).toMatchObject({
      code: 1,
      stderr: expect.stringMatching(/ffmpeg exited 1$/),
    });
    edit("src/scenes/demo.js", "fallingStar(t);", "if (t > 0.7) fallen(t);");
    const failed = await render("--clip=0:2 --fps=2");
    expect(failed).toMatchObject({
      code: 1,
      stderr: expect.stringMatching(
        /^ReferenceError: fallen is not defined \(at 1.00 s, src\/scenes\/demo.js:\d+\)$/,
      ),
    });
    expect(readFileSync(at("out/clip.mp4")).equals(film)).toBe(true);
    expect(readdirSync(at("out")).sort()).toEqual(["clip.mp4", "sample.mp4"]);
  },
  LONG,
);

test(
  "strips, stills and loops are written under their names",
  async () => {
    const { at, render } = await testProject();
    expect(
      (await render("--strip=2.0:2.5 --fps=12 --clip --crop-at=Math.max(760,1),700,400,300")).stdout,
    ).toMatch(/^out\/sheet.jpg {2}\(7 frames\)/);
    expect(await sharp(at("out/sheet.jpg")).metadata()).toMatchObject({ width: 1920, height: 480 });
    expect((await render("--stills=1.2")).stdout).toMatch(/^GPU: .+\nout\/stills\/t1_20.png {2}\d+ ms/);
    await render("--png --loop=views --fps=0.5 --workers=2");
    expect(readdirSync(at("out/loop_views"))).toEqual(["f0000.png", "f0001.png"]);
  },
  LONG,
);

test(
  "bad input gives one line and its exit code, and writes nothing",
  async () => {
    const { at, write, edit, render } = await testProject();
    const refuses = async (line: string, code: number, said: string) => {
      const result = await render(line);
      expect(result, line).toMatchObject({ code, stderr: expect.stringContaining(said) });
      expect(result.stderr).not.toContain("\n");
    };
    const helps = await Promise.all(["", "-h", "--fps=3"].map(render));
    expect(helps.map(({ code, stdout }) => [code, stdout.includes("Exit codes")])).toEqual([
      [0, true],
      [0, true],
      [1, true],
    ]);
    for (const [line, said] of [
      ["--frames --workers=0", "error: --workers takes"],
      ["--frames --fps=fast", "error: --fps takes"],
      ["--frames --range=4", "error: --range takes"],
      ["--sheet=1,x", "error: --sheet takes"],
      ["--sheet=1 --crop=0,0,0,5", "error: --crop takes"],
      ["--sample=5:5", "error: --sample takes seconds"],
      ["--stills=1 --gpu-angle=metal", "--gpu-angle must be one of vulkan,gl-egl"],
      ["--sheet=1 --loop=toString", 'no loop named "toString"'],
      ["--clip --audio=gone.mp3", "error: audio file not found: gone.mp3"],
    ]) {
      await refuses(line, 1, said);
    }
    write("src/scenes/demo.js", "shots([[0, ");
    await refuses("--sheet=1", 1, "the page did not load");
    edit("studio.html", "demo.js", "gone.js");
    await refuses("--sheet=1", 1, "gone.js is missing");
    rmSync(at("vendor"), { recursive: true });
    await refuses("--sheet=1", 2, "vendor/browser-driver.mjs is missing");
    rmSync(at("studio.html"));
    await refuses("--sheet=1", 1, "error: no studio.html in");
    expect(existsSync(at("out"))).toBe(false);
  },
  LONG,
);

test("a new project touches neither an earlier one nor a file of the user's", async () => {
  const { root, at, write } = testFolder();
  write("a/studio.html", "mine");
  write("b/src/config.js", "mine");
  expect(await newProject(root, "a")).toMatchObject({
    code: 1,
    stderr: expect.stringContaining("holds a project already"),
  });
  expect(await newProject(root, "b")).toMatchObject({
    code: 1,
    stderr: expect.stringContaining("config.js is in the way"),
  });
  expect(readdirSync(root, { recursive: true })).toHaveLength(5);
  expect(readFileSync(at("b/src/config.js"), "utf8")).toBe("mine");
});

test(
  "the GPU probe answers for each set of flags, and goes on after a failure",
  async () => {
    const { node } = await testProject();
    const failed = await node("gpu_probe.mjs", "/no/browser");
    expect([failed.code, failed.stdout.match(/^.{13} FAILED: .+$/gm)?.length]).toEqual([0, 4]);
    expect((await node("gpu_probe.mjs", findBrowser()!)).stdout).toMatch(/^kit-default {3}(?!FAILED)\S/m);
  },
  LONG,
);
