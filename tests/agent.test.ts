/*
 * Interrupts an agent's run in three ways and checks that it can be resumed without repeating the
 * step it had finished. The cases share one program and one body and differ just in the function
 * that interrupts. Sign-in happens once, on a page that is closed again, so the tests rely on it
 * lasting beyond that page and through restarts.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { pressButton } from "./support/boxes";
import { newCanvas, say } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
  const page = await program.page();
  await signIn(program, page);
  await page.close();
});
afterAll(() => program?.dispose());

const CHAT = "/v1/chat/completions";

/** The last words of the conversation, once they are the agent's. */
async function lastReply(page: Page): Promise<any> {
  // Waits for a last entry by the assistant and for the chat to be idle, so that a reply still
  // being written is not taken. Entries may lack a role, hence the test for it.
  await page.waitForFunction(() => {
    const last = window.replica!.exportChatHistory!().at(-1);
    return !!last && "role" in last && last.role === "assistant" && !window.replica!.isChatBusy!();
  });
  return page.evaluate(() => window.replica!.exportChatHistory!().at(-1));
}

test.each([
  ["its page was loaded anew", (page: Page) => page.reload()],
  [
    "the program was quit",
    async (page: Page) => {
      await page.evaluate(() => window.kelvoDesktop!.app.quit());
      // Quitting during a run brings up a question first. The button can be pressed once the
      // program has reported the running task, and the restart has to wait until the program has
      // ended.
      await program.waitForOutput(/当前还有 1 个对话任务 正在执行/);
      await pressButton(page, "仍然彻底退出");
      await program.ended();
      await page.close();
      await program.restart();
    },
  ],
  [
    "the program was killed",
    async (page: Page) => {
      await program.kill();
      await page.close();
      await program.restart();
    },
  ],
])("a run goes on from where it was after %s", async (_, interrupt) => {
  let page = await program.page();
  await newCanvas(page);
  const project = await page.evaluate(() => window.canvasDemo!.getProjectName());
  // The fault lets the run get as far as one written node and then holds the next request, so the
  // interruption falls between two steps.
  await program.practice.fail({ path: CHAT, after: 2, delay: 120_000 });
  await say(page, "帮我写一段文案：雨后的城市");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 1);
  // What a step did is noted before the next one asks the model.
  await expect.poll(() => program.practice.delayed()).toBe(1);
  // Stored before the interruption, since a kill leaves no time for saving.
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  await interrupt(page);

  // A reload keeps the page; the other two ways close it, so a new one is needed.
  if (page.isClosed()) page = await program.page();
  await page.locator(`[data-open-workspace="${project}"]`).click();
  // Either wording will do, as the ways of interrupting need not leave the same message, but the
  // run must be marked as resumable.
  const broken = { content: expect.stringMatching(/中断了|停止/), canResume: true };
  await expect.poll(() => lastReply(page)).toMatchObject(broken);
  await page.locator(".suggestion.is-resume").click();
  await expect.poll(() => lastReply(page)).toMatchObject({ content: expect.stringContaining("做好了") });
  // What it had written before was not written again.
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes.length)).toBe(1);
  await page.close();
});
