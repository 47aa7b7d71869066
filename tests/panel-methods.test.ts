/*
 * Starts one program and one signed-in page, then lets the agent work three plugin panels by their
 * methods instead of their buttons. Each test makes its own project, opens a panel and sends
 * scripted model answers through `call`, which passes the consent step and checks what came back.
 * Program and page are shared by the tests, so a paid count is compared with the one taken before.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { decide, say } from "./support/hands";
import { openPanel, projectWithPicture } from "./support/panels";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram({ KELVO_PANEL_OPEN_MS: "90000" });
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => program?.dispose());

/** Has the agent call a panel's method, says yes, and waits until the model has been told so. */
async function call(id: string, method: string, args: object, told: string) {
  const step = { tool: "call_plugin_method", args: { id, method, args } };
  const reply = `${method} ${told}`;
  // The first answer is the tool step and the second the closing reply, so one message from the
  // user uses up both.
  await program.practice.answer([step, { reply }].map((answer) => ({ content: JSON.stringify(answer) })));
  await say(page, "调一下面板");
  await decide(page);
  await page.waitForFunction(
    (text) => document.querySelector("#chatMessages")!.textContent!.includes(text),
    {},
    reply,
  );
  // The reply on the page was written by the test itself and proves nothing about the panel. The
  // method's real outcome has to stand in the last request the model got.
  expect((await program.practice.lastChat())!.text).toContain(told);
}

test("a camera that the agent chooses twice is reported as no longer chosen", async () => {
  await projectWithPicture(page, "机位");
  await openPanel(page, "multi-shot");
  await call("multi-shot", "angle.set", { label: "背影" }, '"selected":["平视镜头","背影"]');
  await call("multi-shot", "angle.set", { label: "背影" }, '"selected":["平视镜头"]');
  await call("multi-shot", "angle.set", { label: "海底" }, "没有这个机位：海底");
});

test("the agent writes a storyboard's story and layout, and orders that", async () => {
  await projectWithPicture(page, "分镜");
  await openPanel(page, "r-avurirurad");
  await call("r-avurirurad", "board.setStory", { text: "小猫看海" }, '"story":"小猫看海"');
  await call("r-avurirurad", "board.setGrid", { label: "2x2" }, '"grid":"2x2"');
  await call("r-avurirurad", "board.generate", {}, '"submitted":true');
  await expect
    .poll(async () => (await program.practice.lastPictures()).at(-1)?.prompt)
    .toMatch(/2 行 × 2 列.*小猫看海/s);
});

test("the agent has a picture lit anew, once", async () => {
  await projectWithPicture(page, "打光");
  const before = (await program.practice.paid()).image ?? 0;
  await (await openPanel(page, "relight")).waitForSelector('.sphere[data-photo^="kelvo"]');
  await call("relight", "light.set", { title: "没有的光" }, "没有这个灯光预设");
  await call("relight", "light.generate", {}, '"submitted":true');
  // Node 0 is the source picture, so node 1 is the relit one.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[1]?.status === "ready");
  expect((await program.practice.paid()).image).toBe(before + 1);
});
