/*
 * Creates a one-time scheduled task through the page's form, lets it come due and follows its
 * result to each place it should reach: the task list, a new project with a picture and a chat
 * record, and a local web server acting as the webhook. The server must be listening before the
 * form is filled in, because its port is part of the address typed there.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a task made on the page draws at its time, and tells of it in its project and to a webhook", async () => {
  const told: any[] = [];
  // Keeps each parsed body for the checks below and answers with an empty JSON object so that the
  // sender is not left waiting.
  const service = createServer(async (request, response) => {
    told.push(await json(request));
    response.end("{}");
  }).listen(0, "127.0.0.1");
  await once(service, "listening");

  const page = await program.page();
  // Set before the form is used, so that the stored task can be checked for the page's zone and
  // not the machine's.
  await page.emulateTimezone("Asia/Tokyo");
  await signIn(program, page);
  await page.locator("[data-route='schedules']").click();
  await page.locator("#scheduleTabs [data-tab='channels']").click();
  await page.locator("#scheduleCreate").click();
  await page.type("[name='name']", "晚安图");
  await page.type("[name='prompt']", "画一只睡着的猫，写上{{taskName}}");
  await page.select("[name='mode']", "once");
  await page.click("[name='webhookEnabled']");
  await page.type("[name='webhookUrl']", `http://127.0.0.1:${(service.address() as AddressInfo).port}/`);
  // On a busy machine the time may be over before the program hears of it.
  while (await page.$(".schedule-editor")) {
    await page.$eval(".schedule-editor", (form) => {
      const at = new Date(Date.now() + 2500);
      // toISOString writes UTC, so the offset is taken off first. Tokyo's is -540 minutes: 03:00
      // UTC becomes 12:00, the local wall time. The slice keeps the seconds and drops the
      // milliseconds and the Z.
      const local = new Date(at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
      Object.assign(form.querySelector("[name='runAt']")!, { value: local });
      // Hides an earlier complaint, so that the wait after submitting reacts only to the answer to
      // this attempt.
      form.querySelector<HTMLElement>("[data-problem]")!.hidden = true;
    });
    await page.locator(".schedule-editor [type='submit']").click();
    // Ends in two cases: the form is gone, which ends the loop, or a problem is shown, which leads
    // to another try with a fresh time.
    await page.waitForFunction(() => !document.querySelector<HTMLElement>("[data-problem]")?.hidden);
  }
  await page.waitForSelector("[data-task]", { visible: true });
  await page.waitForFunction(() => /成功/.test(document.querySelector("[data-task]")!.textContent!));
  // The program may have been running since before a journey.
  const { data } = await page.evaluate(() => window.kelvoDesktop!.schedules.list());
  expect(data!.tasks[0]!.schedule.timezone).toBe("Asia/Tokyo");

  await page.locator("[data-task] [data-schedule='open']").click();
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 1);
  const { projectName, nodes } = await page.evaluate(() => window.canvasDemo!.getState());
  // The project name goes on after the task's name, so only its beginning is fixed here; the full
  // name is compared with the webhook's workspace.
  expect(projectName).toMatch(/^定时·晚安图 /);
  expect(nodes[0]).toMatchObject({
    type: "image",
    status: "ready",
    src: expect.stringMatching(/^kelvo-media:/),
  });
  // It is told when it is noted.
  await expect
    .poll(() => page.evaluate(() => window.replica!.exportChatHistory!()))
    .toMatchObject([
      { role: "user", content: "[定时任务「晚安图」· 定时触发]\n画一只睡着的猫，写上晚安图" },
      { role: "assistant", content: expect.stringContaining("做好了") },
    ]);
  await expect
    .poll(() => told)
    .toMatchObject([{ taskName: "晚安图", status: "succeeded", workspace: projectName, credits: 1 }]);
  // One image in the tally shows that the task drew once, in line with the single credit told to
  // the webhook.
  expect(await program.practice.paid()).toMatchObject({ image: 1 });
  service.close();
});
