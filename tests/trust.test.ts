/*
 * Kills, reloads and disturbs the running program and then checks which texts and films its
 * project store still holds. The tests share one program and one page and run in order, so
 * projects of an earlier test are still on disk in a later one unless it forgets them. Edits go in
 * through the canvas, while the results are read back through the desktop bridge. The helpers look
 * up `page` at each call, because a restart replaces it.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await page.evaluate(() => window.replica!.navigate("canvas"));
});
afterAll(() => program?.dispose());

/** What lies on disk: the texts and finished films of every project. */
const stored = (): Promise<Record<string, string[]>> =>
  page.evaluate(async () => {
    // This reads through the wrapper of `disturb` where one is in place, so `load` must not be
    // refused while a test polls here.
    const store = window.kelvoDesktop!.projects;
    const { projects } = await store.list();
    const rows = projects.map(async ({ name }) => {
      const answer: any = await store.load({ projectName: name });
      const nodes: any[] = answer.doc.doc.nodes;
      // A text is listed by its words, another node by type and status, as in "video ready".
      return [name, nodes.map(({ type, text, status }) => (type === "text" ? text : `${type} ${status}`))];
    });
    // The canvas of a start has a name before there is anything on it.
    return Object.fromEntries((await Promise.all(rows)).filter(([, nodes]) => nodes.length > 0));
  });

const open = (name: string) => page.evaluate((name) => window.canvasDemo!.setProject(name), name);
/**
 * `void` drops what `addNode` returns, so the node need not cross from page to test. Nothing here
 * waits for a save; the tests poll `stored` for that.
 */
const write = (text: string) =>
  page.evaluate((text) => void window.canvasDemo!.addNode("text", { text }), text);
const rename = (name: string) => page.evaluate((name) => window.canvasDemo!.renameCurrentProject(name), name);

/**
 * The new page has a fresh `window`, so the wrapper and the counters that a test had put there are
 * gone afterwards.
 */
async function killAndReturn() {
  await program.kill();
  await page.close();
  await program.restart();
  page = await program.page();
  await page.evaluate(() => window.replica!.navigate("canvas"));
}

/** Puts a store in the way that refuses to save or load, or answers late. */
const disturb = (trouble: { save?: boolean; load?: boolean; delay?: number }) =>
  page.evaluate((trouble) => {
    const view = window as any;
    // The wrapped functions look here at every call, so a later `disturb` changes their behaviour
    // without wrapping them again.
    view.trouble = trouble;
    // A second wrapping would go around the first and add the delay twice.
    if (view.isDisturbed) return;
    view.isDisturbed = true;
    const desktop = window.kelvoDesktop!;
    const through = (member: "save" | "load") => async (request: any) => {
      const { [member]: refuses, delay = 0 } = view.trouble;
      // A refused request does not reach the real store. Otherwise the store does its work first
      // and just the answer is held back, so data may be on disk before the page knows it.
      const answer = refuses
        ? { ok: false, error: { code: "WRITE_FAILED", message: "磁盘没有响应" } }
        : await (desktop.projects[member] as any)(request);
      await new Promise((resolve) => setTimeout(resolve, delay));
      return answer;
    };
    // `desktop` keeps the real functions, so the wrappers do not end up calling themselves.
    const projects = { ...desktop.projects, save: through("save"), load: through("load") };
    window.kelvoDesktop = { ...desktop, projects } as never;
  }, trouble);

test("a kill in the middle of saving, or of a rename, takes nothing that had been saved", async () => {
  await open("甲");
  // The second value is the pause in milliseconds between the start of the rename and the kill, so
  // that the kill falls at different moments of the work.
  for (const [next, wait] of [["乙", 0] as const, ["丙", 15] as const, ["丁", 40] as const]) {
    const before = Object.values(await stored())[0]?.length ?? 0;
    await page.evaluate(() => {
      const view = window as any;
      view.taken = 0;
      // Adds and saves without a pause until `isEnough` is set. Only a save that reports success
      // is counted, so `taken` is the number of texts the program has promised to keep.
      const goOn = async () => {
        window.canvasDemo!.addNode("text", { text: "字", silent: true });
        if (await window.canvasDemo!.flushSave("manual")) view.taken += 1;
        if (!view.isEnough) void goOn();
      };
      void goOn();
    });
    await page.waitForFunction(() => (window as any).taken > 5);
    // Reading the count and starting the rename happen in one step inside the page, so no save can
    // be counted in between. The rename is not awaited: it should still be under way when the kill
    // comes.
    const taken = await page.evaluate((next) => {
      const view = window as any;
      view.isEnough = true;
      void window.canvasDemo!.renameCurrentProject(next);
      return view.taken;
    }, next);
    await new Promise((resolve) => setTimeout(resolve, wait));
    await killAndReturn();
    // Either the old or the new name may have survived, but not both.
    const [[name, texts], ...others] = Object.entries(await stored());
    expect(others).toEqual([]);
    // A lower bound, since a save can reach the disk without having been counted. With 0 before
    // and 6 taken, 6 or 7 texts are both right, 5 are not.
    expect(texts.length).toBeGreaterThanOrEqual(before + taken);
    await open(name);
    // The next round adds to this project, so its nodes have to be loaded first.
    await page.waitForFunction(
      (count) => window.canvasDemo!.getState().nodes.length === count,
      {},
      texts.length,
    );
  }
  // The next test compares the whole store and must find only its own projects.
  await page.evaluate(() => window.canvasDemo!.forgetProject(window.canvasDemo!.getProjectName()));
});

test("edits made while the store is slow, refuses to read or refuses to write all arrive", async () => {
  for (const name of ["山", "海"]) {
    await open(name);
    await write(`${name}一`);
  }
  await expect.poll(stored).toEqual({ 山: ["山一"], 海: ["海一"] });
  // After the restart the projects have to be read from disk again, which the next step refuses.
  await killAndReturn();

  // The projects are opened and left before anything of them could be read.
  await disturb({ load: true, delay: 200 });
  for (const name of ["山", "海", "山"]) {
    await open(name);
    await write(`${name}，未读`);
  }
  // Reading works again, slowly. What was written unread has to join what the disk held: one old
  // text and two visits make three for the first project.
  await disturb({ delay: 200 });
  await expect.poll(stored).toEqual({ 山: ["山一", "山，未读", "山，未读"], 海: ["海一", "海，未读"] });

  // Nothing can be written, not even another name.
  await disturb({ save: true, delay: 200 });
  await write("山，未写");
  // The answer is the name in force, which stays the old one when the store refuses.
  expect(await rename("岭")).toBe("山");
  await open("海");
  await write("海，未写");
  // Leaves time for saves to be tried and refused before the trouble ends.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  // No edit follows, so the texts must arrive without a new occasion to save.
  await disturb({});
  await expect.poll(stored).toEqual({
    山: ["山一", "山，未读", "山，未读", "山，未写"],
    海: ["海一", "海，未读", "海，未写"],
  });

  // A reload right after a keystroke, with a save under way.
  await disturb({ delay: 500 });
  // The first text is part of the save that is started here, the second comes after that save has
  // begun.
  await page.evaluate(() => {
    window.canvasDemo!.addNode("text", { text: "海，在途" });
    void window.canvasDemo!.flushSave();
    window.canvasDemo!.addNode("text", { text: "海，最后" });
  });
  await page.reload();
  await expect.poll(async () => (await stored()).海.slice(-2)).toEqual(["海，在途", "海，最后"]);
});

test("films find their projects after switches, renames and deletions, and are paid once", async () => {
  await signIn(program, page);
  await page.evaluate(() => window.replica!.navigate("canvas"));
  await program.practice.hold(true);
  for (const name of ["湖", "河"]) {
    await open(name);
    await page.evaluate(() => {
      const size = { videoTier: "480p", videoSeconds: 4 };
      const node = window.canvasDemo!.addNode("video", { prompt: "湖面起风", ...size })!;
      void window.canvasDemo!.submitGeneration(node.id);
    });
    // The project is left only once its task has a remote id, by which the film can still be found
    // later.
    await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.remoteTaskId);
  }
  await page.evaluate(() => window.canvasDemo!.forgetProject("河"));
  await open("湖");
  // The old name is then given to a new project, so a film that went by name alone would land in
  // the wrong one.
  expect(await rename("大湖")).toBe("大湖");
  await open("湖");
  await write("新的湖");
  await program.practice.hold(false);

  // Picks three names, as the projects of the test before are also on disk; one that does not
  // exist is undefined.
  const lakes = async () => {
    const { 湖, 河, 大湖 } = await stored();
    return { 湖, 河, 大湖 };
  };
  const expected = { 湖: ["新的湖"], 河: undefined, 大湖: ["video ready"] };
  await expect.poll(lakes, { interval: 300 }).toEqual(expected);
  await killAndReturn();
  expect(await lakes()).toEqual(expected);
  // One payment for each of the two submissions: the deleted project's film counts, and the
  // restart adds none.
  expect((await program.practice.paid()).video).toBe(2);
});
