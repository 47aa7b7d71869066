import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./account";
import { choosePath } from "./boxes";
import { type Program, startProgram } from "./rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

const say = (page: Page, text: string) =>
  page.evaluate((text) => {
    const input = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
    input.value = text;
    input.form!.requestSubmit();
  }, text);

test("a script for the canvas's folder is written and run there, and its card shows what changed", async () => {
  const folder = join(program.userData, "片场");
  mkdirSync(join(folder, "assets"), { recursive: true });
  for (const name of ["雨.png", "猫.jpg", "说明.txt"]) writeFileSync(join(folder, "assets", name), "12345");
  const page = await program.page();
  await signIn(program, page);
  await page.click("[data-route='projects']");
  await page.click("#createButton");
  await page.click("[data-create='canvas']");
  await page.waitForSelector("#canvasPage:not([hidden])");
  const picked = page.evaluate(() => window.replica!.pickAgentWorkspace!());
  await choosePath(page, folder, "添加此文件夹");
  expect(await picked).toBe(folder);

  await say(page, "写一个脚本把 assets 里的图片列成 CSV");
  await page.waitForSelector(".chat-subtask.is-completed");
  const card = await page.$eval(".chat-subtask", (card) => card.textContent);
  expect(card).toContain("list-images.mjs（新建）");
  expect(card).toContain("images.csv（新建）");
  const table = readFileSync(join(folder, "images.csv"), "utf8");
  expect(table.trim().split("\r\n").sort()).toEqual(['"猫.jpg","5"', '"雨.png","5"', "文件名,字节数"].sort());
  await page.close();
});
