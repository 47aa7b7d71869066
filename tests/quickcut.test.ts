/*
 * Cuts films in the editor that sits in a frame above the canvas, and judges the result by the
 * clips' boxes, by the stored project and by the exported files. Films of one plain colour make
 * this possible: counting frames by colour gives the order and length of the parts. The program
 * finds a wrapped ffmpeg, which a file can hold up, so a test can act while an export is under
 * way. The tests share one program, and each lays its films in a project of its own. The page is
 * replaced when the first test restarts the program, so helpers read the variable afresh.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import type { Frame, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { findProgram } from "../host/system/run";
import { signIn } from "./support/account";
import { choosePath } from "./support/boxes";
import { colourFilm, coloursOf, streamsOf } from "./support/colour-films";
import { mediaFile, openProject, say } from "./support/hands";
import { editorOf, openEditor } from "./support/quickcut";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
const file = (src?: string) => mediaFile(program, src);
/**
 * Runs with the test's own search path, so the pause does not hold it up. Output comes back as a
 * buffer, and the limit of 16 MiB leaves room for a whole film or a raw picture.
 */
const ffmpeg = (...args: string[]) =>
  execFileSync("ffmpeg", ["-v", "error", ...args], { maxBuffer: 2 ** 24 });

/** While this file exists, the program's films are not made. */
const pause = () => join(program.userData, "pause");

beforeAll(async () => {
  // Made here and not by the program, because the wrapper has to be in place before the program
  // starts.
  const userData = mkdtempSync(join(tmpdir(), "kelvo-"));
  // The shell cuts its own file name off its path to find the folder, and waits while "pause" is
  // there. It then becomes the real ffmpeg, called by the path found beforehand; by name alone it
  // could find itself again.
  const script = `#!/bin/sh\nwhile [ -e "\${0%/*}/pause" ]; do sleep 0.1; done\nexec "${findProgram("ffmpeg")}" "$@"\n`;
  writeFileSync(join(userData, "ffmpeg"), script, { mode: 0o755 });
  symlinkSync(findProgram("ffprobe")!, join(userData, "ffprobe"));
  // The folder comes first, so the wrapper is found before any other ffmpeg.
  const PATH = [userData, process.env.PATH].join(delimiter);
  program = await startProgram({ PATH }, { canvasCalls: true, userData });
  page = await program.page();
  mkdirSync(join(program.userData, "media"), { recursive: true });
  colourFilm(file("red.mp4"), "red", 2);
  colourFilm(file("blue.mp4"), "blue", 2);
  colourFilm(file("long.mp4"), "blue", 8);
  ffmpeg("-f", "lavfi", "-i", "sine=d=1", file("tone.wav"));
  // Into a pipe, and so without its length, as browsers record.
  writeFileSync(file("take.webm"), ffmpeg("-i", file("long.mp4"), "-c:v", "libvpx", "-f", "webm", "pipe:1"));
});
afterAll(() => program?.dispose());

async function lay(project: string, ...names: string[]) {
  await openProject(page, project);
  await page.evaluate((names) => {
    for (const [index, name] of names.entries()) {
      const fields = {
        title: name,
        src: `kelvo-media://media/${name}`,
        status: "ready",
        x: index * 500,
        y: 0,
      };
      window.canvasDemo!.addNode(name.endsWith(".wav") ? "audio" : "video", fields as never);
    }
  }, names);
}

/**
 * Asks the desktop side for the saved project, so it also works for one that is not open, and
 * shows only what has been written.
 */
const stored = (projectName: string) =>
  page.evaluate(
    async (projectName) =>
      ((await window.kelvoDesktop!.projects.load({ projectName } as never)) as any).doc?.doc,
    projectName,
  );
const films = async (project: string): Promise<any[]> =>
  (await stored(project))?.nodes.filter((node: any) => node.title === "视频剪辑 · 成片") ?? [];
/** What the editor shows on a track: each clip's start and length in seconds, from its box. */
const shown = (editor: Frame, track: string) =>
  editor.$$eval(`.track.${track} .clip`, (clips) =>
    clips.map((clip) => {
      const [box, lane] = [clip, clip.parentElement!].map((one) => one.getBoundingClientRect());
      // The timeline has 64 pixels to a second. Dividing by 6.4, rounding and dividing by 10 gives
      // tenths: 96 pixels become 15 and then 1.5 seconds.
      return [box.x - lane.x, box.width].map((pixels) => Math.round(pixels / 6.4) / 10);
    }),
  );
/**
 * The box is measured from the page's corner and not the frame's, so the result can go straight to
 * the page's mouse. The 64 has to match the scale used for reading clips.
 */
async function xOf(editor: Frame, seconds: number) {
  return (await (await editor.$(".track.v1 .lane"))!.boundingBox())!.x + seconds * 64;
}
const yOf = async (editor: Frame, selector: string) => {
  const box = (await (await editor.$(selector))!.boundingBox())!;
  return box.y + box.height / 2;
};
const clickAt = async (editor: Frame, selector: string, seconds: number) =>
  page.mouse.click(await xOf(editor, seconds), await yOf(editor, selector));

async function exportFilm(editor: Frame) {
  await editor.click("#export");
  await editor.waitForFunction(() =>
    /成片已加入画布/.test(document.querySelector("#exportNote")!.textContent!),
  );
  await editor.$eval("#exportClose", (button) => (button as HTMLElement).click());
}

test("a cut is made by hand, exported twice, and is the same after a restart", async () => {
  const errors: unknown[] = [];
  page.on("pageerror", (error) => errors.push(error));
  await lay("短片", "red.mp4", "blue.mp4", "tone.wav");
  let editor = await openEditor(page);
  expect(await shown(editor, "v1")).toEqual([
    [0, 2],
    [2, 2],
  ]);

  const y = await yOf(editor, ".track.v1 .clip");
  // Three pixels inside the end of the second clip, to take hold of its edge. Pulled from 4 to 2.5
  // seconds, it leaves half a second of blue.
  await page.mouse.move((await xOf(editor, 4)) - 3, y);
  await page.mouse.down();
  await page.mouse.move((await xOf(editor, 2.5)) - 3, y, { steps: 4 });
  await page.mouse.up();
  // The ruler sets the time to 1, and the click on the clip selects red. Splitting gives red from
  // 0 to 1 and from 1 to 2, with blue after it.
  await clickAt(editor, "#ruler", 1);
  await clickAt(editor, ".track.v1 .clip", 0.5);
  await page.keyboard.press("s");
  // With this switched on, deleting closes the gap: the first red piece goes and the rest moves up
  // by a second, giving red from 0 to 1 and blue from 1 to 1.5.
  await editor.click("#ripple");
  await clickAt(editor, ".track.v1 .clip", 0.5);
  await page.keyboard.press("Delete");
  const pictures = [
    [0, 1],
    [1, 0.5],
  ];
  await expect.poll(() => shown(editor, "v1")).toEqual(pictures);
  // More room for the timeline, whose keys they stay.
  await page.click("#sidebarToggle");
  // The button lies outside the frame and would keep the focus. Undo reaches the editor only if
  // the frame gets it back.
  await page.waitForFunction(() => document.activeElement?.matches(".quickcut-frame"));
  await page.keyboard.down("Control");
  await page.keyboard.press("z");
  // Undoing the deletion brings back the three pieces.
  await expect.poll(() => shown(editor, "v1")).toHaveLength(3);
  await page.keyboard.press("y");
  await page.keyboard.up("Control");
  await expect.poll(() => shown(editor, "v1")).toEqual(pictures);

  await clickAt(editor, "#ruler", 0.02);
  await editor.click("#addText");
  // Selects the caption's first text, so that typing replaces it.
  await editor.$eval("#captionText", (box) => (box as HTMLTextAreaElement).select());
  await editor.type("#captionText", "全场 50% 折扣");
  expect(await editor.$eval("#clipName", ({ textContent }) => textContent)).toBe("全场 50% 折扣");
  await editor.select("#ratio", "9:16");
  // A film that is not at hand in time is passed over, and seen the next time.
  await editor.waitForFunction(() => {
    const button = document.querySelector<HTMLElement>("#play")!;
    // Presses play again whenever it has stopped, until the browser has played some of the blue
    // film.
    if (!button.classList.contains("is-playing")) button.click();
    return [...document.querySelectorAll("video")].some(
      (one) => one.src.endsWith("blue.mp4") && one.played.length,
    );
  });

  await exportFilm(editor);
  await expect.poll(async () => (await films("短片")).length).toBe(1);
  const [first] = await films("短片");
  const { quickcut } = await stored("短片");
  expect(streamsOf(file(first.src))).toEqual({
    size: "1080x1920",
    sounds: 1,
    seconds: expect.closeTo(quickcut.quickcutDuration, 1),
  });
  // At 30 frames a second, one second of red is 30 frames and half a second of blue is 15. A dark
  // tail is allowed after them.
  expect(coloursOf(file(first.src))).toMatch(/^red 30, blue 15(, dark \d+)?$/);
  // Takes the strip from row 1400 to 1800 of one frame, as one byte of brightness per pixel. Plain
  // red is far below 200 in grey, so the bytes left over are the bright letters of the caption.
  const below = ["-vf", "crop=1080:400:0:1400", "-frames:v", "1", "-pix_fmt", "gray", "-f", "rawvideo", "-"];
  const ink = ffmpeg("-ss", "0.5", "-i", file(first.src), ...below).filter((value) => value > 200);
  expect(ink.length).toBeGreaterThan(3000);

  await exportFilm(editor);
  // The second export replaces the film in the same node, and the first file is kept as a version.
  await expect.poll(() => films("短片")).toMatchObject([{ id: first.id, versions: [{ src: first.src }] }]);
  // Delete was pressed, but not for the canvas beneath.
  expect((await stored("短片")).nodes).toHaveLength(4);
  expect(errors).toEqual([]);

  await program.restart();
  page = await program.page();
  await openProject(page, "短片");
  editor = await openEditor(page);
  expect(await shown(editor, "v1")).toEqual(pictures);
  expect(await editor.$eval("#ratio", (choice) => (choice as HTMLSelectElement).value)).toBe("9:16");

  // A page that loads anew is told the cut again; a message from another window is not the editor's.
  await editor.evaluate(() => {
    // A mark that goes away with the old document, which tells it apart from the one that loads
    // next.
    document.querySelector<HTMLElement>("#editor")!.inert = true;
    location.reload();
  });
  await page.evaluate(() =>
    postMessage({ source: "quickcut", type: "change", payload: { tracks: [] } }, "*"),
  );
  expect(await shown(await editorOf(page), "v1")).toEqual(pictures);
});

test("a film is cut from its own toolbar, with one from the list and one from the disk", async () => {
  await lay("取材", "red.mp4", "blue.mp4");
  await page.evaluate(() => {
    const { canvasDemo } = window;
    canvasDemo!.select([canvasDemo!.getState().nodes[1].id]);
  });
  await page.locator('[data-image-tool="clip"]').click();
  const editor = await editorOf(page);
  const own = [
    [0, 2],
    [2, 2],
  ];
  expect(await shown(editor, "v1")).toEqual(own);
  // Blue was laid second but is the selected film, so it leads the cut.
  expect(await editor.$eval(".track.v1 .clip", ({ textContent }) => textContent)).toContain("blue.mp4");

  const drag = async (track: string) => {
    const { x, y } = (await (await editor.$(".asset"))!.boundingBox())!;
    await page.mouse.move(x + 9, y + 9);
    await page.mouse.down();
    await page.mouse.move(await xOf(editor, 5), await yOf(editor, `.track.${track} .lane`), { steps: 5 });
    // A second stretch of moves over the track, so the drop follows a drag that the track has
    // already seen. It lets go at 6 seconds, and the clip starts there.
    await page.mouse.move(await xOf(editor, 6), await yOf(editor, `.track.${track} .lane`), { steps: 2 });
    await page.mouse.up();
  };
  // The wait for the message starts before the drag, since a message may be gone again by the time
  // the drag is over.
  await Promise.all([editor.waitForSelector(".toast ::-p-text(A1 只放音频)"), drag("a1")]);
  await drag("v1");
  await expect.poll(() => shown(editor, "v1")).toEqual([...own, [6, 2]]);

  const film = join(program.userData, "本机 片.mp4");
  colourFilm(film, "green", 1);
  await editor.click("#import");
  await choosePath(page, film, "导入");
  await editor.waitForSelector(".asset ::-p-text(本机 片.mp4)");
  // The keys are the editor's again.
  await page.keyboard.press("Escape");
  await page.waitForSelector(".quickcut-frame", { hidden: true });

  // Whoever looks at a web page meanwhile finds the editor as it was, with its steps to undo.
  const again = await openEditor(page);
  const before = await shown(again, "v1");
  await clickAt(again, ".track.v1 .clip", 1);
  await page.keyboard.press("Delete");
  // Counts clips only, as the number laid so far is what matters here and not where they end up.
  await expect.poll(() => shown(again, "v1")).toHaveLength(before.length - 1);
  await page.click("#chatBrowserButton");
  await page.waitForSelector(".quickcut-frame", { hidden: true });
  await page.click("#browserBackToCanvas");
  await page.waitForSelector(".quickcut-frame", { visible: true });
  // No click into the editor comes first, so the frame has to have regained the focus by itself.
  await page.keyboard.down("Control");
  await page.keyboard.press("z");
  await page.keyboard.up("Control");
  await expect.poll(() => shown(again, "v1")).toEqual(before);
});

test("an export goes on without its editor, and lands in its own project", async () => {
  await lay("甲", "long.mp4");
  const editor = await openEditor(page);
  await editor.select("#ratio", "1:1");
  await clickAt(editor, ".track.v1 .clip", 1);
  // From here on the export stands still, until the file is removed.
  writeFileSync(pause(), "");
  await editor.click("#export");
  // Nobody sees what it would delete.
  await page.keyboard.press("Delete");
  await editor.click("#exportClose");
  await page.waitForSelector(".quickcut-frame", { hidden: true });
  await openProject(page, "乙");
  // The export is still held up, so no film may have been added yet.
  expect(await films("甲")).toEqual([]);
  rmSync(pause());

  await expect.poll(async () => (await films("甲")).length).toBe(1);
  // 8 seconds at 30 frames: the film is whole, although its editor was closed and another project
  // was open.
  expect(coloursOf(file((await films("甲"))[0].src))).toBe("blue 240");
  // The clip had been selected, so it would be gone had the key reached the timeline behind the
  // export dialog.
  expect((await stored("甲")).quickcut.tracks[0].clips).toHaveLength(1);
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes)).toEqual([]);
});

test("the agent lays an imported film at its real length, and its split shows at once", async () => {
  await signIn(program, page, "13800000021");
  await lay("代剪", "take.webm");
  await say(page, "把视频放到剪辑台上");
  const editor = await editorOf(page);
  // The recording carries no length, so this one has to have been measured from the film itself.
  expect(await shown(editor, "v1")).toEqual([[0, 7.9]]);

  const clip_id = await editor.$eval(".clip", (clip) => (clip as HTMLElement).dataset.clipId);
  expect(await program.canvas("canvas_editor_op", { action: "split_clip", clip_id, time: 3 })).toMatchObject({
    ok: true,
  });
  // An editor that is open stays the same one, with what is being done in it.
  expect(await program.canvas("canvas_editor_op", { action: "open_workspace" })).toMatchObject({ ok: true });
  // Read through the same frame as before. Had the second opening replaced the editor, this handle
  // would no longer work. The split at 3 leaves 7.9 - 3 = 4.9 seconds for the second piece.
  await expect
    .poll(() => shown(editor, "v1"))
    .toEqual([
      [0, 3],
      [3, 4.9],
    ]);
});
