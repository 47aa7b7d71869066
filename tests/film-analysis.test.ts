/*
 * Checks how a film is taken apart into shots and camera moves, when a model is paid for it, and
 * how failures are told. Most tests call the desktop bridge through `ask`; the last one works
 * through the canvas and a restart. All share one program and the film made in `beforeAll`. The
 * first test compares the chat count with a fixed 4, so it has to run before the others; these
 * compare with a count taken earlier.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { mediaFile, openProject } from "./support/hands";
import { movingFilm } from "./support/moving-film";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
/**
 * MOVES holds angle brackets, which must be encoded to stand in an address.
 */
const at = (name: string) => `kelvo-media://media/${encodeURIComponent(name)}`;
/**
 * The tag in the name is there for the report, which has to show it as text.
 */
const MOVES = "<b>moves.mp4";
/**
 * Calls the named tool inside the page. A refusal comes back as `error` in the reply and does not
 * throw, so the tests can read its code.
 */
const ask = (name: string, request?: object): Promise<any> =>
  page.evaluate((name, request) => (window.kelvoDesktop!.videoTools as any)[name](request), name, request);
/**
 * There is no chat entry until the first chat is paid, hence the zero.
 */
const chats = async () => (await program.practice.paid()).chat ?? 0;

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
  mkdirSync(join(program.userData, "media"), { recursive: true });
  await movingFilm(mediaFile(program, MOVES));
});
afterAll(() => program?.dispose());

test("the engine measures cuts, moves and tracks, and a model is paid once for each shot that it reviews", async () => {
  const { data } = await ask("reverse", { url: at(MOVES) });
  const [still, pan, zoom, crossing] = data.shots;
  // Rounds to a tenth of a second, so a cut found at 3.04 counts as 3.
  expect(data.shots.map(({ start }: any) => Math.round(start * 10) / 10)).toEqual([0, 3, 6, 9]);
  expect(data.shots.map(({ camera, label }: any) => [camera.primitive, label])).toEqual([
    ["static", "static_hold"],
    ["pan_right", "still_motion"],
    ["zoom_in", "still_motion"],
    ["static_with_subject_motion", "anim_2d"],
  ]);
  expect(Math.abs(pan.camera.panPxPerS - 120)).toBeLessThan(10);
  // One digit allows a difference below 0.05, so 0.12 would pass and 0.15 would not.
  expect(zoom.camera.zoomPerS).toBeCloseTo(0.09, 1);
  // A moving camera must not be taken for a moving subject: only the fourth shot has a path.
  expect([still.trajectories, pan.trajectories, zoom.trajectories]).toEqual([[], [], []]);
  expect(crossing.trajectories).toMatchObject([{ direction_zh: "向右", path_shape: "linear" }]);
  expect(crossing.alt).toEqual({ label: "ai_video", labelZh: "AI 生成视频", p: 0.25 });
  // Four shots and four chats in all, which is one review for each.
  expect([data.review, await chats()]).toMatchObject([{ used: true, shots: 4, reason: "" }, 4]);
  expect(existsSync(mediaFile(program, data.motionStoryboard))).toBe(true);
  // The name must appear with its brackets as number entities, and the readable label of the last
  // shot somewhere after it.
  expect(readFileSync(data.report, "utf8")).toMatch(/&#60;b&#62;moves\.mp4[\s\S]*2D 动画/);
});

test("a cancel leaves no process and no folder, and a running id is not given out twice", async () => {
  const long = mediaFile(program, "long.mp4");
  // Plays the film 200 times more without encoding it again. That is quick to make, yet long
  // enough to be cancelled in the middle of the work.
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-stream_loop",
    "200",
    "-i",
    mediaFile(program, MOVES),
    "-c",
    "copy",
    long,
  ]);
  // Finds the helpers by the full path of the film in their arguments. The double w keeps ps from
  // cutting long lines, which could drop that path.
  const processes = () =>
    execFileSync("ps", ["-eww", "-o", "args"], { encoding: "utf8" })
      .split("\n")
      .filter((line) => line.includes(long));
  // Left running on purpose; its reply is read only after the cancel.
  const running = ask("reverse", { url: at("long.mp4"), jobId: "job-1" });
  // Waits for a process that is really decoding, so the cancel has something to end.
  await expect.poll(() => processes().some((line) => line.includes("rawvideo"))).toBe(true);
  expect((await ask("reverseActive")).data).toEqual(["job-1"]);
  // The id is held across tools: another method cannot take it while the first job runs.
  expect((await ask("reversePrompt", { url: at(MOVES), jobId: "job-1" })).error.code).toBe("BAD_JOB_ID");
  expect((await ask("reverseCancel", { jobId: "job-1" })).data).toEqual({ cancelled: true });
  expect((await running).error).toMatchObject({ code: "CANCELLED", message: "已取消" });
  // A process may take a moment to disappear after the reply, so this is polled.
  await expect.poll(processes).toEqual([]);
  expect(existsSync(join(program.userData, "reverse/job-1"))).toBe(false);
});

test("what cannot be analysed says why, and costs nothing", async () => {
  writeFileSync(mediaFile(program, "broken.mp4"), "not a film");
  // A file with sound and no picture: it has a length but no size, unlike the broken one, which
  // has neither.
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-f",
    "lavfi",
    "-i",
    "sine=duration=1",
    mediaFile(program, "sound.wav"),
  ]);
  const before = await program.practice.paid();
  // Each row is a method, its request and the code it must answer with. The folder reverse-2
  // starts with the same letters as reverse but lies beside it, so comparing the beginnings of the
  // paths would not be enough.
  for (const [name, request, code] of [
    ["reverse", { url: at("gone.mp4") }, "NOT_LOCAL"],
    ["reverse", { url: at("broken.mp4") }, "DECOMPOSE_FAILED"],
    ["reverse", { url: at(MOVES), jobId: "../media" }, "BAD_JOB_ID"],
    ["reversePrompt", { url: at("broken.mp4") }, "NO_DURATION"],
    ["reversePrompt", { url: at("sound.wav") }, "NO_SIZE"],
    ["reverseReport", { outDir: join(program.userData, "reverse-2") }, "BAD_PATH"],
    ["reverseReport", { outDir: join(program.userData, "reverse/none") }, "NO_REPORT"],
  ] as const) {
    // The method and request are compared along with the code only so that a failure shows its
    // row.
    expect([name, request, (await ask(name, request)).error?.code]).toEqual([name, request, code]);
  }
  expect(await program.practice.paid()).toEqual(before);
});

test("an answer without JSON is repaired once, and the measured moves stand in for its shots", async () => {
  // Only the first answer is prepared; the repair gets what the practice gateway answers by
  // itself.
  await program.practice.answer({ content: "看不太清" });
  const before = await chats();
  const { data } = await ask("reversePrompt", { url: at(MOVES), withForensics: true });
  // The second and third shots are the pan and the zoom, so the moves must match those that the
  // engine measured.
  expect(data.shots.map(({ cameraPrimitive }: any) => cameraPrimitive).slice(1, 3)).toEqual([
    "pan_right",
    "zoom_in",
  ]);
  // Two chats: the answer without JSON and its one repair.
  expect([data.forensics.mix[0].label, (await chats()) - before]).toEqual(["still_motion", 2]);
  // When the repair has no JSON either, the request fails and nothing is made up.
  await program.practice.answer([{ content: "不行" }, { content: "还是不行" }]);
  expect((await ask("reversePrompt", { url: at(MOVES), withMotion: false })).error.code).toBe("PARSE_FAILED");
});

test("a film on the canvas is read once, is still read after a restart, and gives a film of its kind", async () => {
  const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
  async function openTool() {
    // Its tools move once more when its size is known.
    await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
    await page.evaluate(() => {
      window.canvasDemo!.fit();
      window.canvasDemo!.select([window.canvasDemo!.getState().nodes[0].id]);
    });
    await page.locator('[data-image-tool="reverse-prompt"]').click();
  }
  await openProject(page, "反推");
  // The film is fetched through the desktop bridge, so the node gets a local media address, as the
  // tools need.
  await page.evaluate(async () => {
    const saved: any = await window.kelvoDesktop!.media.download({ url: "https://v.douyin.com/a/" });
    window.canvasDemo!.addNode("video", { title: "广告", src: saved.data.mediaUrl, status: "ready" });
  });
  const before = await chats();
  await openTool();
  await page.locator("[data-tool-send]").click();
  await page.waitForSelector("[data-reverse-tab]");
  const paid = await program.practice.paid();
  // The first reading costs one chat and one transcription; `paid` is kept for the comparison at
  // the end.
  expect(paid).toMatchObject({ chat: before + 1, transcription: 1 });
  const { shots } = (await nodes())[0].videoReverseData!;
  expect(shots.map(({ spoken }) => spoken.slice(0, 4))).toEqual(["每天早上", "这瓶精华", "现在下单"]);

  // Looks into the stored project and not into the page, because only what is stored outlives the
  // restart below.
  const isSaved = () =>
    page.evaluate(async () =>
      JSON.stringify(await window.kelvoDesktop!.projects.load({ projectName: "反推" })).includes("h3Ref2va"),
    );
  await expect.poll(isSaved).toBe(true);
  await program.restart();
  // The helpers read `page` when they are called, so they work on the new one from here on.
  page = await program.page();
  // The list of projects loads after the page does, and the project can be opened only when it is
  // there.
  await page.waitForFunction(() => window.replica?.state.projects.some(({ name }) => name === "反推"));
  await openProject(page, "反推");
  await openTool();
  await page.waitForSelector("[data-reverse-tab]");
  await page.locator("[data-tool-send]").click();
  // The film itself, a frame taken from it and the new film node.
  await expect.poll(async () => (await nodes()).length).toBe(3);
  const [, frame, same] = await nodes();
  expect(existsSync(mediaFile(program, frame.src))).toBe(true);
  expect(same).toMatchObject({
    videoRatio: "9:16",
    videoSeconds: 12,
    prompt: expect.stringContaining("每天早上"),
  });
  // Opening the tool again and sending from it cost nothing: the reading came from the saved
  // project.
  expect(await program.practice.paid()).toEqual(paid);
});
