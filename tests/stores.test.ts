/*
 * Checks that what the page stores through the desktop bridge is still there after the program
 * restarts. Both tests share one program and its user data folder, and each follows the same path:
 * write from a page, restart, ask for a new page and read back. One covers a saved project, the
 * other a bound folder with a delivery in it.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { choosePath } from "./support/boxes";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a project that the page saved opens after the program was killed", async () => {
  const page = await program.page();
  const saved = await page.evaluate(() =>
    window.kelvoDesktop!.projects.save({ projectName: "短片", doc: { nodes: [{ id: "n1", text: "猫" }] } }),
  );
  expect(saved).toMatchObject({ ok: true });
  await program.restart();
  const again = await program.page();
  // No project is named here, yet the one saved above comes back, with an empty edges list that
  // the saved document did not have.
  const opened = await again.evaluate(() => window.kelvoDesktop!.projects.load({}));
  expect(opened).toMatchObject({
    ok: true,
    doc: { projectName: "短片", doc: { nodes: [{ id: "n1", text: "猫" }], edges: [] } },
  });
});

test("a folder picked in the page is bound, takes a delivery and is still bound after a restart", async () => {
  const folder = join(program.userData, "片场");
  mkdirSync(folder);
  writeFileSync(join(folder, "KELVO.md"), "品牌色是蓝色");
  const page = await program.page();
  // Not awaited yet: the pick is answered only once the chooser it opens has been filled in below.
  const picked = page.evaluate(() => window.kelvoDesktop!.workspace.pick());
  await choosePath(page, folder, "添加此文件夹");
  const reply: any = await picked;
  expect(reply).toMatchObject({ ok: true, data: { name: "片场", folder: { hasKelvoMd: true } } });

  const folderId: string = reply.data.folder.id;
  const items = [{ kind: "text", title: "脚本", text: "第一场" }];
  const delivery = await page.evaluate((request) => window.kelvoDesktop!.workspace.archiveCanvas(request), {
    folderId,
    canvasName: "短片",
    items,
  });
  expect(delivery).toMatchObject({ ok: true, data: { relDir: "outputs/短片" } });

  await program.restart();
  const again = await program.page();
  const assets = await again.evaluate(
    (id) => window.kelvoDesktop!.workspace.listAssets({ folderId: id }),
    folderId,
  );
  const names = assets.ok && assets.data.items.map(({ name }) => name).sort();
  // One text item yields two files, the numbered script and a delivery list, beside the KELVO.md
  // written above.
  expect(names).toEqual(["01_脚本.md", "KELVO.md", "README_交付清单.md"]);
});
