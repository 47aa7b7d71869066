/*
 * Takes projects through their life as a user sees it: naming, moving, searching, deleting and
 * saving from two windows. The text in each project names its owner, so content that strays into
 * another project or gets lost shows up as the wrong text. One program and one temporary folder
 * serve all the tests, while each test opens its own pages. Important results are read again after
 * a restart or reload, so they come from the disk and not from the page's memory.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { choosePath } from "./support/boxes";
import { toast } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let folder: string;
beforeAll(async () => {
  program = await startProgram();
  folder = mkdtempSync(join(tmpdir(), "kelvo-folder-"));
});
afterAll(async () => {
  // The program ends first, so the folder is no longer in use when it is removed.
  await program?.dispose();
  rmSync(folder, { recursive: true, force: true });
});

const rows = (page: Page, list: string) =>
  page.$$eval(`${list} .row-name`, (names) => names.map((name) => name.textContent));
/**
 * The name of the open project comes first and the texts of its nodes follow, so one comparison
 * covers both.
 */
const notes = (page: Page) =>
  page.evaluate(() => [
    window.canvasDemo!.getProjectName(),
    ...window.canvasDemo!.getState().nodes.map((node) => node.text),
  ]);
/** Also what has just been opened: nothing is written before its project has been read. */
const save = (page: Page) =>
  page.evaluate(() => window.canvasDemo!.flushSaveFor(window.canvasDemo!.getProjectName(), "manual"));
/**
 * A click through the DOM also reaches buttons that show only while the pointer is over their row.
 */
const press = (page: Page, selector: string) =>
  page.$eval(selector, (element) => (element as HTMLElement).click());

async function drag(page: Page, from: string, to: string) {
  await page.hover(from);
  await page.mouse.down();
  await page.hover(to);
  // A drop is taken only after the target has answered the pointer.
  const { x, y } = (await (await page.$(to))!.boundingBox())!;
  let step = 0;
  // The position shifts by a pixel each time, going round after nine, because a pointer that stays
  // put would raise no new drag events.
  const move = () => page.mouse.move(x + 50 + (step++ % 9), y + 10);
  do await move();
  while (!(await page.$(`${to}.is-drop-target`)));
  await move();
  await page.mouse.up();
}

/** Types a name into the rename dialog of a sidebar row. */
async function rename(page: Page, from: string, to: string) {
  await press(page, `[data-rename-project][aria-label$="${from}"]`);
  // The dialog selects the old name once it is ready. Typing before that would be lost or would
  // add to the name instead of replacing it.
  await page.waitForFunction(() => getSelection()!.toString() !== "");
  await page.keyboard.type(to);
  await page.keyboard.press("Enter");
}

test("projects are named, moved, found and deleted, and nothing else is lost", async () => {
  const page = await program.page();
  for (const name of ["甲", "乙", "丙"]) {
    await press(page, "#ungroupedHeader [data-new-in-folder]");
    await page.waitForFunction(() => document.querySelector("#canvasPage:not([hidden])"));
    const made = await page.evaluate((text) => {
      window.canvasDemo!.addNode("text", { text });
      return window.canvasDemo!.getProjectName();
    }, `${name}的内容`);
    await rename(page, made, name);
    await toast(page, `已重命名为「${name}」`);
  }
  // The newest project stands first.
  expect(await rows(page, "#recentProjects")).toEqual(["丙", "乙", "甲"]);

  // An agent has made a project that the page does not list yet.
  await page.evaluate(() =>
    window.kelvoDesktop!.projects.save({
      projectName: "代理的画布",
      background: true,
      doc: { nodes: [{ id: "n", type: "text", text: "代理的内容" }], edges: [] },
    }),
  );
  // One of these is the open project and the other is not. Both have to be refused a name that is
  // taken, though with different messages, and the list keeps its old names. The dialog stays open
  // after a refusal, so Escape closes it before the next round.
  for (const name of ["丙", "乙"]) {
    await rename(page, name, "代理的画布");
    await toast(page, name === "丙" ? "已存在项目「代理的画布」" : "改名没能写到磁盘，内容保留在原名下");
    expect(await rows(page, "#recentProjects")).toEqual(["丙", "乙", "甲"]);
    await page.keyboard.press("Escape");
  }
  // The open project still has its own text and has not picked up the agent's.
  expect(await notes(page)).toEqual(["丙", "丙的内容"]);

  await page.click("#addFolderButton");
  await choosePath(page, folder, "添加此文件夹");
  await toast(page, "已添加文件夹");
  await drag(page, '[data-open-workspace="乙"]', ".folder-group");
  await toast(page, `已将「乙」移入「${basename(folder)}」`);
  expect(await rows(page, ".folder-rows")).toEqual(["乙"]);

  await page.keyboard.down("Control");
  await page.keyboard.press("k");
  await page.keyboard.up("Control");
  await page.waitForSelector(".search-input:focus");
  await page.keyboard.type("乙");
  // The first Enter goes from the field to the project found; the second, once that has the focus,
  // opens it.
  await page.keyboard.press("Enter");
  await page.waitForSelector("[data-open-canvas-project]:focus");
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.text === "乙的内容");

  // The space before the name keeps the selector from matching a project whose name merely ends in
  // it.
  await press(page, '[data-delete-project][aria-label$=" 乙"]');
  await press(page, "[data-confirm]");
  await toast(page, "项目已删除");
  // The deleted project was the open one. The page now stands on a new one, which is not listed
  // while nothing has been put into it.
  expect(await rows(page, "#recentProjects")).not.toContain((await notes(page))[0]);
  await page.evaluate(() => window.canvasDemo!.addNode("text", { text: "继续创作" }));
  const [fresh, ...left] = await notes(page);
  // Only the new text is there, so nothing of the deleted project has been carried over.
  expect(left).toEqual(["继续创作"]);
  await save(page);
  await page.close();
  await program.restart();

  const again = await program.page();
  // Four remain: two of the three made by hand, the agent's, and the one begun after the deletion.
  await again.waitForFunction(() => document.querySelectorAll("#recentProjects .row-name").length === 4);
  expect((await rows(again, "#recentProjects")).sort()).toEqual(["丙", "代理的画布", "甲", fresh].sort());
  for (const [name, text] of [
    ["丙", "丙的内容"],
    ["代理的画布", "代理的内容"],
    [fresh, "继续创作"],
  ]) {
    await press(again, `[data-open-workspace="${name}"]`);
    await again.waitForFunction(
      (wanted) => window.canvasDemo!.getState().nodes[0]?.text === wanted,
      {},
      text,
    );
  }
});

test("a search that finds nothing leaves its field in place, and a card's menu opens in view", async () => {
  const page = await program.page();
  await page.setViewport({ width: 1280, height: 340 });
  // With "void" the page returns nothing, so the call neither waits for a result nor has to pass
  // one back.
  await page.evaluate(() => void window.replica!.registerProject("雨夜"));
  await page.click("[data-route='projects']");
  const place = (selector: string) => page.$eval(selector, (one) => one.getBoundingClientRect().toJSON());
  const { left } = await place("#projectSearch");
  await page.type("#projectSearch", "没有这个");
  await page.waitForSelector("#libraryEmpty:not([hidden])");
  // Only the left edge is compared: an empty result must not shift the field sideways.
  expect(await place("#projectSearch")).toMatchObject({ left });
  await page.click("#projectSearchClear");
  await page.click("#projectGrid [data-action='menu']");
  // The window is only 340 high, so a menu that always opened downwards could end below its edge.
  expect((await place(".card-menu:not([hidden])")).bottom).toBeLessThanOrEqual(340);
  await page.close();
});

test("two windows on one project lose nothing of each other's work", async () => {
  const first = await program.page();
  const second = await program.page();
  const name = "两个窗口";
  const write = async (page: Page, text: string) => {
    await page.evaluate((text) => void window.canvasDemo!.addNode("text", { text }), text);
    await save(page);
  };
  await first.evaluate((name) => window.replica!.openWorkspace(name), name);
  await write(first, "一");
  await second.evaluate((name) => window.replica!.openWorkspace(name), name);
  // The second window has to have read the first text. Both then start from the same state, which
  // the next two writes pull apart.
  await second.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.text === "一");
  await write(first, "二");
  // The file has "一二" by now, while this window knows only "一" and adds "三". Saving over it would
  // lose "二", so its content goes into a copy.
  await write(second, "三");
  await toast(second, `「${name}」在另一个窗口里改过，这里的内容已另存为「${name} 副本」`);
  // Each window goes on in its own project, so these saves meet no conflict.
  for (const [page, text] of [
    [first, "四"],
    [second, "五"],
  ] as const)
    await write(page, text);

  await second.reload();
  // The original holds what the first window wrote and the copy what the second wrote. Both begin
  // with the text they had in common.
  for (const [project, texts] of Object.entries({ [name]: "一二四", [`${name} 副本`]: "一三五" })) {
    await second.evaluate((name) => window.replica!.openWorkspace(name), project);
    await second.waitForFunction(
      (wanted) =>
        window
          .canvasDemo!.getState()
          .nodes.map((node) => node.text)
          .join("") === wanted,
      {},
      texts,
    );
  }
});
