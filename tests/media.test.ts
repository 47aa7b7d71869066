/*
 * Exercises a running program through its canvas page and checks where imported media ends up and
 * how neighbouring nodes overlap. Setup makes a film with ffmpeg, serves it from a small HTTP site
 * on this machine and starts the program, whose one page both tests share. The first test judges
 * mainly by the project records on the disk, which it polls because saving lags behind the
 * gesture. The tests open projects of different names, so the nodes of one do not disturb the
 * counts of the other.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { mediaFile, openProject, toast } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

const folder = mkdtempSync(join(tmpdir(), "kelvo-films-"));
/**
 * The file name becomes the title of the node, so the expectation "video 雨.mp4" below depends on
 * it.
 */
const film = join(folder, "雨.mp4");
let program: Program;
let page: Page;
/** A site that has the film. */
let site: Server;

beforeAll(async () => {
  const source = [
    "-f",
    "lavfi",
    "-i",
    "testsrc=size=160x90:rate=24:duration=2",
    "-f",
    "lavfi",
    "-i",
    "sine=duration=2",
  ];
  // A missing ffmpeg or a failed run throws here, before any test starts. The length of 2 seconds
  // comes back later in the title "2.0s" of the cut clip.
  execFileSync("ffmpeg", ["-v", "error", ...source, "-pix_fmt", "yuv420p", film]);
  // Every path gets the same film, so the name rain.mp4 exists only in the address, from which the
  // linked node takes its title.
  site = createServer((_, response) =>
    response.writeHead(200, { "content-type": "video/mp4" }).end(readFileSync(film)),
  );
  // Port 0 lets the system pick a free port; the test reads the chosen one from site.address().
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  program = await startProgram();
  page = await program.page();
});
afterAll(async () => {
  // If the setup broke off early, site or program is still undefined, and the optional calls keep
  // that first error visible.
  site?.close();
  await program?.dispose();
});

/** Kind and title of every node that is on the disk. */
function stored(name: string): string[] {
  const projects = join(program.userData, "projects");
  // The pattern admits names with a single dot: "a.json" passes, "a.tmp.json" and ".a.json" do
  // not. The index is no project record and is left out by name.
  const records = readdirSync(projects)
    .filter((file) => /^[^.]+\.json$/.test(file) && file !== "index.json")
    .map((file) => JSON.parse(readFileSync(join(projects, file), "utf8")));
  // A project that has not been saved yet yields an empty list instead of an error, so a poll can
  // start before the first save.
  const nodes: any[] = records.find((record) => record.projectName === name)?.doc.nodes ?? [];
  // A node without src, such as a text, needs no file. One whose file is missing gets a suffix,
  // which makes an exact comparison fail.
  const present = ({ src }: any) => !src || existsSync(mediaFile(program, src));
  return nodes.map((node) => `${node.type} ${node.title}${present(node) ? "" : " 丢失"}`);
}

async function linkCommand(label: string) {
  // An open menu does not hear that the link has finished its last work.
  const open = async () => {
    // Closes the menu that the previous round of the poll left open, so each round reads a freshly
    // built one.
    await page.keyboard.press("Escape");
    await page.click('[data-node-type="link"] .node-heading', { button: "right" });
    return page.$$eval("#canvasContextMenu button:enabled", (all) => all.map((one) => one.textContent));
  };
  // The round that succeeds leaves its menu open, and the click below uses it.
  await expect.poll(open).toContain(label);
  await page.locator(`#canvasContextMenu ::-p-text(${label})`).click();
}

test("dropped, chosen and linked files land in the project that asked for them, whatever is shown then", async () => {
  await openProject(page, "甲");
  // The map would lie over the link, whose film is cut below.
  await page.click("#miniMapToggle");
  await page.evaluate(async () => {
    const picture = await new Promise<Blob | null>((resolve) =>
      document.createElement("canvas").toBlob(resolve),
    );
    const dataTransfer = new DataTransfer();
    // The last file is plain text under a document's name: it must raise a message and leave no
    // node, without stopping the two good ones.
    for (const [content, name] of [
      [picture!, "图.png"],
      ["山里下着雨", "稿.txt"],
      ["不是文档", "坏.docx"],
    ] as const) {
      dataTransfer.items.add(new File([content], name));
    }
    const event = { dataTransfer, bubbles: true, cancelable: true, clientX: 500, clientY: 300 };
    document.getElementById("canvasViewport")!.dispatchEvent(new DragEvent("drop", event));
  });
  await toast(page, "坏.docx：");
  await expect.poll(() => stored("甲")).toEqual(["image 图.png", "text 稿.txt"]);

  await page.click("#addNodeTrigger");
  // The wait has to be in place before the click, or the chooser could open unnoticed.
  const [chooser] = await Promise.all([
    page.waitForFileChooser(),
    page.click('#addNodeMenu [data-node-type="upload"]'),
  ]);
  await chooser.accept([film]);
  // Leaves the project right after the choice, so the film has to land in a project that is no
  // longer shown.
  await openProject(page, "乙");
  await expect.poll(() => stored("甲")).toContain("video 雨.mp4");

  await openProject(page, "甲");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 3);
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/rain.mp4`;
  await page.evaluate(() => {
    window.canvasDemo!.addNode("link", { x: 0, y: 900 });
    window.canvasDemo!.fit();
  });
  await page.type("[data-link-url]", address);
  // A finger rests on a button for a few frames, in which the field that it has left is drawn anew.
  await page.click("[data-link-resolve]", { delay: 100 });
  await expect.poll(() => stored("甲")).toContain("video rain.mp4");

  await linkCommand("分离音频");
  await expect.poll(() => stored("甲")).toContain("audio rain.mp4 · 音轨");
  await linkCommand("裁剪片段");
  await page.locator("[data-link-trim-apply]").click();
  // The same again for the cut: the page moves on at once, and the clip must still go to the first
  // project.
  await openProject(page, "乙");
  await expect.poll(() => stored("甲")).toContain("video rain.mp4 · 2.0s");
  // Seven are the picture, the text, the chosen film, the link, the linked film, its sound and the
  // cut clip.
  expect(stored("甲")).toHaveLength(7);
  expect(stored("乙")).toEqual([]);
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes)).toEqual([]);
});

test("a pressed photo keeps the mark that lies on it, and its + lies above the photo beside it", async () => {
  await openProject(page, "丙");
  await page.evaluate(async () => {
    const dataTransfer = new DataTransfer();
    for (const name of ["1", "2", "3", "4", "5", "6"]) {
      const photo = Object.assign(document.createElement("canvas"), { width: 1600, height: 900 });
      const picture = await new Promise<Blob | null>((resolve) => photo.toBlob(resolve));
      dataTransfer.items.add(new File([picture!], `${name}.png`));
    }
    const event = { dataTransfer, bubbles: true, cancelable: true, clientX: 500, clientY: 300 };
    document.getElementById("canvasViewport")!.dispatchEvent(new DragEvent("drop", event));
  });
  // Waits until all six photos have a known width, since their layout is not settled before that.
  await page.waitForFunction(
    () => window.canvasDemo!.getState().nodes.filter(({ mediaWidth }) => mediaWidth).length === 6,
  );
  await page.evaluate(() => {
    const demo = window.canvasDemo!;
    const { x, y } = demo.getState().nodes.find(({ title }) => title === "1.png")!;
    // The offset of 40 and 60 puts the label within the first photo, so that the two compete for
    // the same spot.
    demo.addNode("label", { title: "喜欢这版", x: x + 40, y: y + 60 });
    demo.fit();
  });
  // A locator waits until the view rests.
  await page.locator(".canvas-node ::-p-text(1.png)").click();
  await page.waitForSelector(".canvas-node.is-selected ::-p-text(1.png)");
  // elementFromPoint returns the topmost element at the centre of the label. Had selecting the
  // photo raised it above the label, the photo would be hit and the result would be false.
  const mark = await page.$eval('[data-node-type="label"]', (label) => {
    const { x, y, width, height } = label.getBoundingClientRect();
    return label.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
  expect(mark).toBe(true);
  // The click goes to the middle of the handle on the screen, so a neighbouring photo lying over
  // it would catch the click instead and no menu would open.
  await page.locator(".canvas-node.is-selected .node-handle").click();
  await page.locator('#addNodeMenu [data-node-type="video"]').click();
  // Eight are six photos, the label and the new video node.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 8);
  const { nodes, edges } = await page.evaluate(() => window.canvasDemo!.getState());
  // The exact list proves that there is one edge and that it starts at the pressed photo, not at
  // the one beside it.
  expect(edges.map(({ from }) => nodes.find(({ id }) => id === from)?.title)).toEqual(["1.png"]);
});
