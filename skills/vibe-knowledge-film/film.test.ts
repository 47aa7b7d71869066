/*
 * Tests the film skill from a freshly generated sample project up to the finished video.
 * `sampleProject` makes the project in a folder of its own and returns helpers to read, change and
 * render it. One test draws frames in a browser page and compares their hashes, another runs the
 * renderer from the command line, and the last two check the chart data and the coin's turning by
 * arithmetic.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { runBuilt, testFolder } from "../_shared/folder.fixture";
import { factsOf, makeMedia, testPage } from "../_shared/media.fixture";
import { FILM_FLAGS, grab } from "./scripts/film-page";
import { toss } from "./scripts/sample-project/src/film/toss";

async function sampleProject() {
  const folder = testFolder();
  const run = (script: string, ...args: string[]) =>
    runBuilt(`vibe-knowledge-film/scripts/${script}.mjs`, [".", ...args], { cwd: folder.root });
  await run("new-project");
  const read = (name: string) => JSON.parse(readFileSync(folder.at(name), "utf8"));
  // A width of 320 keeps the renders small; the film comes out at 320x180.
  return { ...folder, read, render: (...args: string[]) => run("render-film", "--width", "320", ...args) };
}

/** The highest value of a channel on a layer. */
const highest = (id: string, channel: number) => `(() => {
  const copy = new OffscreenCanvas(320, 180).getContext("2d");
  copy.drawImage(document.getElementById("${id}"), 0, 0);
  return copy.getImageData(0, 0, 320, 180).data.reduce((most, value, i) => (i % 4 === ${channel} ? Math.max(most, value) : most), 0);
})()`;

test("every scene and 3-D shot draws the same bytes in either order", async () => {
  const { at, read, write } = await sampleProject();
  const storyboard = read("src/storyboard.json");
  // The caption mixes a known fact, braces that name none and a very long text. The report below
  // shows `]]{prop10}` turned into 70% while `{a-b}` stays as written.
  const long = { t0: 14, t1: 15, text: `]]{prop10} {a-b} ${"长".repeat(50)}` };
  write("src/storyboard.json", { ...storyboard, captions: [...storyboard.captions, long] });
  const { page, errors } = await testPage(...FILM_FLAGS);
  async function open(query = "") {
    await page.goto(`${pathToFileURL(at("src/index.html"))}?w=320&h=180${query}`);
    await page.waitForFunction("window.filmReady", { timeout: 120_000 });
  }
  // Frames are taken one after another, because they share a single page that shows one moment at
  // a time.
  async function digests(times: number[]) {
    const found = [];
    for (const t of times)
      found.push(
        createHash("sha1")
          .update(await grab(page, t, 1))
          .digest("hex"),
      );
    return found;
  }
  const brightestAt = (t: number, id: string, channel: number) =>
    page.evaluate(`renderFrame(${t}).then(() => ${highest(id, channel)})`);

  await open();
  const times = [3, 11, 19, 23, 30.5, 44, 47.2, 56, 65, 73.2, 91, 99, 102, 105, 116, 119.5, 128];
  const forwards = await digests(times);
  // All the frames must differ; otherwise a page that stayed blank would pass the comparison of
  // orders below.
  expect(new Set(forwards).size).toBe(times.length);
  // The times are drawn backwards and the hashes turned round again. Equality means that a frame
  // depends on its time alone, not on what was drawn before it.
  expect((await digests(times.toReversed())).toReversed()).toEqual(forwards);
  // Channel 3 is alpha: the layer has an opaque pixel at 25 s and is wholly transparent at 40 s.
  expect([await brightestAt(25, "gl", 3), await brightestAt(40, "gl", 3)]).toEqual([255, 0]);
  // Red stays at 0 while alpha reaches 255, so the layer is painted at 130 s but has no red in it.
  expect([await brightestAt(130, "ui", 0), await brightestAt(130, "ui", 3)]).toEqual([0, 255]);

  const report = (await page.evaluate("captionReport()")) as { text: string; width: number }[];
  expect(report.filter(({ width }) => width > 1560)).toMatchObject([
    { text: `70% {a-b} ${"长".repeat(50)}` },
  ]);
  // At 44 px it would run out of the frame at both sides.
  const margin =
    "renderFrame(14.5).then(() => Math.max(...ui.getContext('2d').getImageData(4, 158, 20, 8).data.filter((_, i) => i % 4 === 0)))";
  // The strip lies near the left edge at the caption's height; a bright value there would mean
  // that the text reaches the margin.
  expect(await page.evaluate(margin)).toBeLessThan(100);

  await open("&draft=1");
  expect([
    await brightestAt(5, "ui", 0),
    await brightestAt(10, "gl", 3),
    await brightestAt(17, "gl", 3),
  ]).toEqual([0, 0, 255]);
  // Errors are gathered over both the full and the draft page.
  expect(errors).toEqual([]);
});

test("a stretch becomes a film with short music, and bad input leaves it and its frames", async () => {
  const { at, read, write, render } = await sampleProject();
  write("out/short.wav");
  await makeMedia(at("out/short.wav"), "sine=d=1");
  // At 2 frames a second, 40 to 41 needs two frames and 40 to 42 needs four, so the second run
  // finds two already done.
  const stretch = ["--fps", "2", "--from", "40", "--out", "out/a.mp4", "--workers", "1"];
  expect(await render(...stretch, "--to", "41")).toMatchObject({ code: 0 });
  const longer = await render(...stretch, "--to", "42", "--audio", "out/short.wav");
  expect(longer).toMatchObject({
    code: 0,
    stdout: expect.stringContaining("2 frames to render (2 already done)"),
  });

  // The caption names a fact that does not exist, which gives the `--captions` case below
  // something to report.
  write("src/storyboard.json", {
    ...read("src/storyboard.json"),
    captions: [{ t0: 0, t1: 1, text: "{nothing}" }],
  });
  for (const [args, line] of [
    [["--fps", "x"], "--fps needs a number"],
    [["--workers", "0"], "--workers needs a number from 1"],
    [["--from", "9", "--to", "9"], "there is no frame"],
    [["--audio", "gone.mp3"], "music not found"],
    [["--still", "3"], "unknown option --still"],
    [["--captions"], "missing fact nothing"],
  ] as [string[], string][]) {
    expect(await render(...args)).toMatchObject({ code: 1, stderr: expect.stringContaining(line) });
  }
  // The film still lasts two seconds although the music lasts one, and the failed runs above have
  // not altered it.
  expect(await factsOf(at("out/a.mp4"))).toEqual({ size: "320x180", seconds: 2, hasSound: true });
  expect(readdirSync(at("out/frames")).filter((name) => name.endsWith(".jpg"))).toHaveLength(4);
});

test("the charts tell what the coin and the die show", async () => {
  const { seq10, p10, pts, paths, highlight, hl_diff, dice_first, dice_mean } = (await sampleProject()).read(
    "data/data.json",
  );
  // Four digits allow for a difference of less than 0.00005, as the stored values may be rounded.
  const meanOf = (draws: number[]) => expect.closeTo(draws.reduce((a, b) => a + b) / draws.length, 4);
  // Entry k is the mean of the first k + 1 draws: draws of 1, 0, 1 would give 1, 0.5 and 0.6667.
  expect(p10).toEqual(seq10.map((_: number, k: number) => meanOf(seq10.slice(0, k + 1))));
  // A lead of `hl_diff` among n tosses means a share of 0.5 + diff / (2n); a lead of 2 in 10 gives
  // 0.6.
  expect(paths[highlight]).toEqual(
    pts.map((n: number, j: number) => expect.closeTo(0.5 + hl_diff[j] / n / 2, 4)),
  );
  // Two charts show the same draws, so the highlighted path must begin with the ten running means,
  // and the sixth dice mean must match the listed throws.
  expect([paths[highlight].slice(0, 10), dice_mean[5]]).toEqual([p10, meanOf(dice_first)]);
});

test.each([
  [1, 1, 2],
  [1, 0, 2.5],
  [0, 1, 2.5],
  [0, 0, 2],
])("a toss from %i to %i turns %d times and lands on its face", (before, result, turns) => {
  const flipAt = (t: number) => toss(t, 1, 2, 1, 2, result, before).rx;
  // Equal faces take two whole turns; a change of face needs half a turn more, hence 2.5.
  expect((flipAt(2) - flipAt(0)) / (2 * Math.PI)).toBeCloseTo(turns);
  // The cosine is 1 with the coin's 1 side at rest and -1 with its 0 side. The reading at 3 shows
  // that it stays there after landing.
  expect([Math.cos(flipAt(2)), Math.cos(flipAt(3))].map(Math.round)).toEqual(result ? [1, 1] : [-1, -1]);
});
