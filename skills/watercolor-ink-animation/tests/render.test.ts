/*
 * Runs the project's command-line scripts as child processes and judges them by exit code, printed
 * text and the files left on disk. Most tests build a throwaway project through the fixture; the
 * one on existing files calls the project maker directly. Within a test the steps build on each
 * other, since files written or removed earlier stay that way.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import sharp from "sharp";
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import { findBrowser } from "../../_shared/programs";
import { newProject, testProject } from "./project.fixture";

const LONG = 480_000;

test(
  "strips, stills and loops are written under their names",
  async () => {
    const { at, render } = await testProject();
    // Both ends of the strip count: half a second at 12 a second is 6 steps, so 7 frames. The
    // crop's first value has a comma inside its brackets, which must not split it.
    expect(
      (await render("--strip=2.0:2.5 --fps=12 --clip --crop-at=Math.max(760,1),700,400,300")).stdout,
    ).toMatch(/^out\/sheet.jpg {2}\(7 frames\)/);
    // Six columns of 320 by 240, the 4:3 of the crop, put 7 frames on two rows: 1920 by 480.
    expect(await sharp(at("out/sheet.jpg")).metadata()).toMatchObject({ width: 1920, height: 480 });
    expect((await render("--stills=1.2")).stdout).toMatch(/^GPU: .+\nout\/stills\/t1_20.png {2}\d+ ms/);
    // The loop lasts 4 s, so half a frame a second makes two files, numbered from 0.
    await render("--png --loop=views --fps=0.5 --workers=2");
    expect(readdirSync(at("out/loop_views"))).toEqual(["f0000.png", "f0001.png"]);
  },
  LONG,
);

test(
  "bad input gives one line and its exit code, and writes nothing",
  async () => {
    const { at, write, edit, render } = await testProject();
    // The fixture has trimmed stderr, so a line break found here lies inside the message.
    const refuses = async (line: string, code: number, said: string) => {
      const result = await render(line);
      expect(result, line).toMatchObject({ code, stderr: expect.stringContaining(said) });
      expect(result.stderr).not.toContain("\n");
    };
    // A lone --fps=3 asks for no output: it gets the help text too, but with code 1.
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
    // The damage adds up, so the order shows which check comes first: a missing driver is told
    // before the missing scene, and a missing studio.html before the driver.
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
  // Folders count as well: a, a/studio.html, b, b/src and b/src/config.js make five, so neither
  // refusal left anything behind.
  expect(readdirSync(root, { recursive: true })).toHaveLength(5);
  expect(readFileSync(at("b/src/config.js"), "utf8")).toBe("mine");
});

test(
  "the GPU probe answers for each set of flags, and goes on after a failure",
  async () => {
    const { node } = await testProject();
    // Four sets of flags fail with this path, yet the probe ends with 0. Names fill 13 columns,
    // hence the three spaces after the 11 letters of kit-default below.
    const failed = await node("gpu_probe.mjs", "/no/browser");
    expect([failed.code, failed.stdout.match(/^.{13} FAILED: .+$/gm)?.length]).toEqual([0, 4]);
    expect((await node("gpu_probe.mjs", findBrowser()!)).stdout).toMatch(/^kit-default {3}(?!FAILED)\S/m);
  },
  LONG,
);
