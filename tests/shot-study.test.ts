/*
 * Runs the built command-line tools of the shot study on small films made with ffmpeg, and checks
 * their messages, files, pictures and report page. The tests work in one folder and depend on
 * their order: the first writes `shots.json` and the report, the third serves that report, and the
 * fourth adds sync settings to the same shots. Later tests make their own short films to try
 * single properties. `run` is the way to the tools; it compares the exit code and answers what was
 * printed.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import sharp from "sharp";
import { afterAll, expect, onTestFinished, test } from "vitest";
import { runProcess } from "../skills/_shared/process";
import { probe } from "../skills/shot-by-shot-study/study/measure";
import { CAST, NOTES } from "../skills/shot-by-shot-study/study.fixture";
import { plan } from "../skills/shot-by-shot-study/sync/layout";
import { turnFilm } from "./support/colour-films";
import { PATIENCE } from "./support/limits";
import { launchBrowser } from "./support/rig";
import { makeStudyFilm } from "./support/study-film";

const SKILL = join(import.meta.dirname, "../dist/skills/shot-by-shot-study");
const root = mkdtempSync(join(tmpdir(), "kelvo-study-"));
/**
 * Quote, spaces, percent sign, colon and hash each mean something to a shell, a filter or an
 * address, so every path built from this folder tests the quoting along the way.
 */
const folder = join(root, "it's 50%done: #1");
mkdirSync(folder);
makeStudyFilm(join(folder, "clip.mp4"));
afterAll(() => rmSync(root, { recursive: true }));

const at = (name: string) => join(folder, name);
const read = (name: string) => JSON.parse(readFileSync(at(name), "utf8"));
const write = (name: string, content: unknown) => writeFileSync(at(name), JSON.stringify(content));
const ffmpeg = (...args: string[]) =>
  execFileSync("ffmpeg", ["-v", "error", "-y", ...args], { cwd: folder, maxBuffer: 1e8 });

/**
 * The name alone decides the place: a tool that begins with "video-" lies in a vendor folder of
 * its own, "merge-notes" with the references, the rest with the scripts.
 */
function scriptOf(tool: string) {
  const place = tool.startsWith("video-")
    ? `vendor/${tool}/scripts`
    : tool === "merge-notes"
      ? "references"
      : "scripts";
  return join(SKILL, place, `${tool}.mjs`);
}

/** Answers all that the command printed. */
async function run(line: string, status = 0): Promise<string> {
  // The line is split before `$PWD` is filled in, because the folder's name has spaces itself. No
  // other argument may contain a space.
  const [tool, ...args] = line.split(" ").map((word) => word.replace("$PWD", folder));
  const { code, stdout, stderr } = await runProcess(process.execPath, [scriptOf(tool), ...args], {
    cwd: folder,
  });
  // The command and its output are the message, so a wrong exit code shows its cause.
  expect(code, `${line}\n${stdout}${stderr}`).toBe(status);
  return stdout + stderr;
}

async function annotate(shots: object[], status = 0) {
  write("notes.json", { cast: CAST, shots });
  return run("merge-notes shots.json notes.json", status);
}

test("a film is measured, annotated, recut, checked and packed", async () => {
  expect(await run("save shots.json seed clip.mp4 --track track.json")).toContain(
    "检测 2 个切点，合并后 3 镜",
  );
  expect(read("shots.json")).toMatchObject({ seedCuts: [4.1, 7], meta: { aspect: "16:9", hasAudio: true } });
  await annotate(NOTES);
  // Cuts the last shot at 8.5 and joins it again, which leaves three shots; the third is then
  // annotated anew.
  await run("save shots.json recut shots.json --split 8.5 --track track.json");
  await run("save shots.json recut shots.json --merge 8.5 --track track.json");
  // A camera movement that the measured track does not bear out, with no note on it. Validation
  // and build must both stop at this until the proper notes are put back.
  await annotate([{ ...NOTES[2], camera: "pan-left", note: "" }]);
  await run("video-shots frames shots.json --video clip.mp4 --dir $PWD/frames");
  // Two keyframes for each of the three shots.
  expect(readdirSync(at("frames"))).toHaveLength(6);
  await run("video-shots sheet shots.json --out $PWD/sheets");
  expect(await sharp(at("sheets/sheet-a01.jpg")).metadata()).toMatchObject({ width: 1624, height: 924 });

  const build = `build-report shots.json --state state.json --video clip.mp4 --frames frames --track track.json --out report`;
  const state = JSON.parse(readFileSync(join(SKILL, "references/analysis-state.json"), "utf8"));
  write("state.json", state);
  expect(await run("video-shots validate shots.json --track track.json", 1)).toMatch(
    /❌ 运镜实测对账\n {3}· S03.*1 道门没过/s,
  );
  expect(await run(build, 1)).toBe("Shot validation failed: motion\n");
  await annotate(NOTES);
  expect((await run("video-shots validate shots.json --track track.json")).match(/✅/g)).toHaveLength(15);
  await run("canvas-plan shots.json --state state.json --out plan");
  expect(read("plan/canvas-plan.json").shots).toHaveLength(3);
  expect(JSON.parse(await run(build))).toMatchObject({ video: "source.mp4", shots: 3, frameCount: 6 });

  write("guess.json", { ...state, timing: { status: "estimated" } });
  writeFileSync(at("broken.json"), "{");
  ffmpeg("-f", "lavfi", "-i", "sine=d=1", "sound.wav");
  // The contents of the files that none of the failing commands below may touch, taken before the
  // first of them runs.
  const kept = () =>
    ["shots.json", "clip.mp4", "report/index.html", "frames/S01a.jpg"].map((name) =>
      readFileSync(at(name), "base64"),
    );
  const before = kept();
  // Each line must exit with 1 and name its reason. `${build}2` lengthens the last word, so the
  // target becomes "report2", and an option given again after it replaces the earlier one.
  for (const [line, complaint] of [
    [build, "Output directory already exists"],
    [`${build}2 --state guess.json`, "requires measured timing"],
    [`${build}2 --frames sheets`, "Missing keyframe: S01a.jpg"],
    ["canvas-plan shots.json --state state.json --out plan", "already exist"],
    ["save shots.json recut shots.json --split 7.02", "这里已经有一刀了"],
    ["save shots.json recut shots.json --split soon", "--split 要一个数字"],
    ["save shots.json seed sound.wav", "sound.wav 里没有视频流"],
    ["video-shots frames shots.json --video gone.mp4", "ffprobe"],
    ["video-shots validate broken.json", "JSON"],
    ["video-sync panels shots.json --video clip.mp4 --chrome /gone", "--chrome /gone 不存在"],
    ["video-sync compose shots.json --video clip.mp4 -o ./clip.mp4", "就是原片"],
  ]) {
    expect(await run(line, 1)).toContain(complaint);
  }
  expect(await annotate([{ id: "S01", start: 1 }], 1)).toContain("start 不是标注字段");
  expect(kept()).toEqual(before);
  // The builds that failed must not have left a folder behind either.
  expect(existsSync(at("report2"))).toBe(false);
});

test("an upright phone film whose sound outlasts it has its sides and both keyframes; an id is no path", async () => {
  // One second of picture with three seconds of sound, so a keyframe placed by the sound's length
  // would lie past the last picture.
  ffmpeg("-filter_complex", "testsrc=s=192x108:r=10:d=1,format=yuv420p;sine=d=3", "lying.mp4");
  turnFilm(at("lying.mp4"), at("-phone.mp4"));
  await run("save phone.json seed -phone.mp4 --no-motion");
  const doc = read("phone.json");
  expect(doc.meta).toMatchObject({ width: 108, height: 192, aspect: "9:16" });
  // The second shot's id leads out of the folder. Its picture would be written to "xa.jpg" beside
  // "phone", which is where the last check looks.
  write("phone.json", { ...doc, shots: [...doc.shots, { ...doc.shots[0], id: "../x" }] });
  expect(await run("video-shots frames phone.json --video -phone.mp4 --dir phone")).toMatch(
    /\.\.\/xa 抽帧失败.*2 张/s,
  );
  expect([readdirSync(at("phone")), existsSync(at("xa.jpg"))]).toEqual([["S01a.jpg", "S01b.jpg"], false]);
});

test("the report follows the film, filters, shows keyframes and exports", async () => {
  const server = spawn(process.execPath, [scriptOf("serve-report"), at("report")]);
  onTestFinished(() => void server.kill());
  // The server prints its address when it starts, so the first output is awaited before the
  // browser opens the page.
  const [address] = String(await once(server.stdout, "data")).match(/http\S+/)!;
  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE);
  const errors: unknown[] = [];
  page.on("pageerror", (error) => errors.push(error));
  await page.setViewport({ width: 1440, height: 640 });
  await page.goto(address);
  const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent);
  const shown = () => page.$$eval(".shot-card", (cards) => cards.map((card) => card.id.slice(5)).join());
  // The time alone is not enough: it already shows the target while the video is still seeking, so
  // the seek must be over and a frame be there too.
  const isAt = (time: number) =>
    page.waitForFunction(
      (time) => {
        const { currentTime, seeking, readyState } = document.querySelector("video")!;
        return Math.abs(currentTime - time) < 0.01 && !seeking && readyState > 1;
      },
      {},
      time,
    );

  // The strip is true to scale, and the times below it are read as its axis.
  const places = await page.$eval("#timeline", (strip) => {
    // Places are measured in tenths of the strip, and the film is ten seconds long: the tick for 4
    // s lies at 0.4 of the width and gives 4. The last tick is left out of the comparison.
    const { left, width } = strip.getBoundingClientRect();
    return [...document.querySelectorAll(".timeline-ticks span")].map((tick) => [
      tick.textContent,
      Math.round(((tick.getBoundingClientRect().left - left) / width) * 10),
    ]);
  });
  expect(places.slice(0, -1)).toEqual([0, 2, 4, 6, 8].map((second) => [`00:0${second}`, second]));

  await page.click("#card-S02 .row-desc");
  await isAt(4.1);
  expect(await textOf("#player-shot")).toBe("S02");
  expect(await textOf("#player-description")).toBe(NOTES[1].frame);
  // From the start of S02 at 4.1 the key goes on to the next cut, at 7.
  await page.keyboard.press("ArrowRight");
  await isAt(7);

  // A list so low that it has to scroll.
  await page.addStyleTag({ content: "#cards { max-height: 100px }" });
  // Held from before the playback, so that `isConnected` can show later that the row was only
  // marked and not replaced by a new one.
  const card = (await page.$("#card-S02"))!;
  // Runs again and again in the page until the current row stands 16 pixels below the list's upper
  // edge. It starts the video at 3.6, shortly before the cut at 4.1.
  await page.waitForFunction(() => {
    const video = document.querySelector("video")!;
    const [list, current] = ["#cards", "#card-S02.is-current"].map((one) =>
      document.querySelector(one)?.getBoundingClientRect(),
    );
    const isFollowed = current && Math.abs(current.top - list!.top - 16) < 1;
    // From the shot before; again when this one was over before anybody looked.
    if (!isFollowed && (video.paused || video.currentTime > 6.9))
      void Object.assign(video, { currentTime: 3.6, muted: true }).play();
    // `pause` returns undefined, so its negation is true: the video is stopped in the same moment
    // in which success is reported.
    return isFollowed && !video.pause()!;
  });
  expect(await card.evaluate((one) => one.isConnected)).toBe(true);
  await page.addStyleTag({ content: "#cards { max-height: none }" });

  await page.click('[data-category="empty"]');
  expect(await shown()).toBe("S03");
  await page.type("#search", "老周");
  // Must clear both the filter chosen before and the search just typed, or the next list would not
  // hold all three shots.
  await page.click("#reset");
  await page.select("#sort", "shortest");
  // The shots last 2.9, 3 and 4.1 seconds, in this order.
  expect(await shown()).toBe("S02,S03,S01");
  await page.click('[data-page="cast"]');
  await page.click("[data-cast]");
  expect(await textOf("#result-count")).toBe("老周 · 显示 2 / 3 镜");
  // S01 is the wide shot: 4.1 of 10 seconds are 41.0 %.
  expect(await textOf("#analysis-note")).toContain("影片以 全景 为主要景别，占总时长的 41.0%");

  await page.click("#card-S01 .frame-b");
  expect(await textOf("#lightbox-title")).toBe("S01 / FRAME B · 全景");
  await page.keyboard.press("ArrowLeft");
  expect(await page.$eval("#lightbox-img", (image) => image.getAttribute("src"))).toBe("frames/S01a.jpg");
  await page.click("#close-lightbox");

  await (await browser.target().createCDPSession()).send("Browser.setDownloadBehavior", {
    behavior: "allow",
    downloadPath: folder,
  });
  await page.click("#export");
  // Polled because the click returns before the download is written; a read that fails until then
  // counts as one more try.
  await expect.poll(() => read("clip-shots.json")).toEqual(read("shots.json"));
  expect([errors, await page.evaluate("window.ran")]).toEqual([[], undefined]);
});

test("in the films of both composers the playing shot's row is the lit one", async () => {
  write("shots.json", {
    ...read("shots.json"),
    syncParams: { fps: 5, minPanelPx: 190, panelRatioWide: 0.1 },
  });
  // Also leaves the panels in the folder, which the second composer takes up in the next command.
  await run("video-sync export shots.json --video clip.mp4 --out timed.mp4");
  await run(
    "compose-sync-video --shots shots.json --video clip.mp4 --panels $PWD/panels --out expression.mp4",
  );
  const { layout, view, rows, content } = read("panels/layout.json");
  // The table has to be higher than its window, or nothing would scroll and the offsets below
  // would prove little.
  expect(content).toBeGreaterThan(view.height);

  // A long table must fit into one picture, so there a keyframe makes no row higher than two lines of text do.
  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(pathToFileURL(at("panels/panel.html")).href);
  // Answers by how many pixels a keyframe makes its row higher than needed, for the worst row. The
  // thumbnail's height is taken off the row to find the space around it; then the thumbnail is
  // folded to nothing, which leaves the text's own height. Up to two pixels are let pass.
  const mostExcess = () =>
    page.$$eval(".row", (all) =>
      Math.max(
        ...all.map((row) => {
          // The page has fixed it.
          (row as HTMLElement).style.height = "";
          const thumb = row.querySelector<HTMLElement>(".thumb")!;
          const [shown, around] = [thumb.offsetHeight, row.clientHeight - thumb.offsetHeight];
          const twoLines = 2 * Number.parseFloat(getComputedStyle(thumb).lineHeight);
          thumb.style.cssText = "height: 0; min-height: 0";
          const text = row.clientHeight - around;
          thumb.style.cssText = "";
          return Math.floor(shown - Math.max(twoLines, text) - 2);
        }),
      ),
    );
  await page.$eval(".panel", (panel) => panel.classList.add("portrait"));
  // With few rows the keyframes may be larger, which also shows that the measure can find an
  // excess at all before it is expected to find none.
  expect(await mostExcess()).toBeGreaterThan(0);
  await page.$eval(".row", (row) => {
    for (let count = 0; count < 100; count += 1) row.after(row.cloneNode(true));
  });
  expect(await mostExcess()).toBeLessThanOrEqual(0);

  // The first film stops scrolling when the table's end reaches the window's lower edge; the
  // second has no such limit.
  for (const [film, furthest] of [
    ["timed.mp4", content - view.height],
    ["expression.mp4", Infinity],
  ] as const) {
    expect(await probe(at(film))).toMatchObject({
      ...layout.output,
      durationSeconds: expect.closeTo(10, 0),
      hasAudio: true,
    });
    // One moment within each shot: 0 to 4.1, 4.1 to 7, and 7 to the end.
    for (const [index, time] of [2, 5.6, 8.6].entries()) {
      const pixels = ffmpeg(
        "-ss",
        String(time),
        "-i",
        film,
        "-frames:v",
        "1",
        "-f",
        "rawvideo",
        "-pix_fmt",
        "gray",
        "-",
      );
      // The first two rows play without scrolling. For the third the table has moved up by the
      // height of the second, unless the film's limit comes first.
      const offset = Math.min(furthest, Math.max(0, rows[index].top - rows[1].top));
      // Near a row's lower right corner there is only its ground.
      const lit = rows.filter(({ top, height }: any) => {
        // The place within the scrolled window. Below, the video's height and the window's own
        // offset are added, and since a grey picture has one byte for each pixel, line × 640 +
        // column is the index; this holds for a film 640 wide.
        const y = top + height - 5 - offset;
        return (
          y > 0 &&
          y < view.height &&
          pixels[(layout.video.height + view.y + y) * 640 + view.x + view.width - 4] > 45
        );
      });
      expect(lit, `${film} at ${time}`).toEqual([rows[index]]);
    }
  }

  // Another cut makes a shot for which the existing panels have no row, so composing must ask for
  // new ones.
  await run("save later.json recut shots.json --split 2");
  expect(await run("video-sync compose later.json --video clip.mp4", 1)).toContain("panels");
  // The place of the window is text here instead of a number, and the composer has to refuse it
  // rather than pass it on.
  write("panels/layout.json", { ...read("panels/layout.json"), view: { ...view, x: "0[x];movie=secret" } });
  expect(await run("video-sync compose shots.json --video clip.mp4", 1)).toContain("重新运行 panels");
  // The first shot 400 times over makes a table too high for one screenshot.
  write("long.json", { ...read("shots.json"), shots: Array(400).fill(read("shots.json").shots[0]) });
  expect(await run("video-sync panels long.json --video clip.mp4", 1)).toContain("超过浏览器的截图上限");
});

test("a browser's recording, which does not say how long it is, is measured", async () => {
  const recording = ffmpeg(
    "-f",
    "lavfi",
    "-i",
    "testsrc=s=64x36:r=10:d=2",
    "-c:v",
    "libvpx",
    "-f",
    "webm",
    "-",
  );
  writeFileSync(at("recording.webm"), recording);
  // Twenty frames at ten a second begin at 0, 0.1 and so on; 1.9 is where the last one begins.
  expect(await probe(at("recording.webm"))).toMatchObject({ durationSeconds: 1.9, aspect: "16:9" });
});

/** Adds a second sound of a kind that no decoder knows, as phones do. */
function addForeignSound(name: string) {
  // Maps the sound a second time and copies the streams, so both sound tracks are known ones at
  // first.
  ffmpeg("-i", name, "-map", "0", "-map", "0:a", "-c", "copy", "two.mp4");
  const film = readFileSync(at("two.mp4"));
  // The last occurrence belongs to the track that was added last. The new names have four letters
  // like the old ones, so no size or offset in the file changes.
  for (const [kind, foreign] of [
    ["mp4a", "apac"],
    ["esds", "dapa"],
  ])
    film.write(foreign, film.lastIndexOf(kind));
  writeFileSync(at(name), film);
}

// Picture size, seconds of sound and settings for the layout: no sound, sound shorter than the
// picture, and sound longer than it.
test.each([
  ["192x108", 0, { videoScale: 0.5 }],
  ["108x192", 0, { maxVideoHeight: 96 }],
  ["192x108", 0.4, {}],
  ["192x108", 2, {}],
])("one second of %s with %f s of sound keeps its ten frames", async (size, sound, options) => {
  ffmpeg(
    "-filter_complex",
    `testsrc=s=${size}:r=10:d=1,format=yuv420p${sound ? `;sine=d=${sound}` : ""}`,
    "short.mp4",
  );
  if (sound) addForeignSound("short.mp4");
  const meta = await probe(at("short.mp4"));
  const layout = plan(meta, { fps: 10, minPanelPx: 48, ...options });
  const { panel } = layout;
  mkdirSync(at("made"), { recursive: true });
  // Plain grey pictures take the place of a drawn table, since only length, size and sound of the
  // film are judged here.
  for (const name of ["static", "list-dim", "list-lit"]) {
    await sharp({ create: { ...panel, channels: 3, background: "gray" } }).toFile(at(`made/${name}.png`));
  }
  const view = { x: 2, y: 4, width: panel.width - 4, height: 30 };
  write("made/layout.json", { panel, view, content: 20, rows: [{ id: "S01", top: 0, height: 20 }], layout });
  write("short.json", { meta, shots: [{ id: "S01", start: 0, end: 1 }] });
  for (const composer of ["video-sync compose", "compose-sync-video --shots"]) {
    // Both composers write the same file; removed first, it cannot be the other one's result that
    // is measured.
    rmSync(at("joined.mp4"), { force: true });
    await run(`${composer} short.json --video short.mp4 --panels made --out joined.mp4`);
    const joined = await probe(at("joined.mp4"));
    // The copied track of a foreign kind must not keep the readable one out of the film.
    expect(joined).toMatchObject({ ...layout.output, hasAudio: sound > 0 });
    // Even with two seconds of sound the film has to end with its one second of picture.
    expect(joined.durationSeconds).toBeLessThanOrEqual(1.12);
    // Scaled to one grey pixel, each frame is one byte, so the length of the output is the number
    // of frames. Passthrough keeps ffmpeg from doubling or dropping any on the way.
    expect(
      ffmpeg(
        "-i",
        "joined.mp4",
        "-fps_mode",
        "passthrough",
        "-s",
        "1x1",
        "-f",
        "rawvideo",
        "-pix_fmt",
        "gray",
        "-",
      ),
    ).toHaveLength(10);
  }
});
