/*
 * Checks that a quit asks first while generating work is unfinished, and that choosing to go on in
 * the background leaves the program running. Both tests share one program and its practice
 * gateway, and each signs in with a number of its own. The second must come last, because it ends
 * the program.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { pressButton } from "./support/boxes";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a quit while a picture is painted asks first, and the picture arrives", async () => {
  const page = await program.page();
  await signIn(program, page, "13800000012");
  // Only the download is held, so the picture is already paid when the quit comes.
  await program.practice.fail({ path: "/files/", delay: PATIENCE });
  // Not awaited here: it resolves only after clear() below lets the file through.
  const painted = page.evaluate(
    async () => (await window.kelvoDesktop!.mirabo.image({ prompt: "湖" })).files.length,
  );
  await expect.poll(() => program.practice.paid()).toMatchObject({ image: 1 });
  await page.evaluate(() => window.kelvoDesktop!.app.quit());
  await program.waitForOutput(/当前还有 1 个生成任务 正在执行/);
  await pressButton(page, "继续在后台运行");
  await program.practice.clear();
  expect(await painted).toBe(1);
  await page.close();
});

test("a quit with a film under way asks first; a second start only shows the first one's window", async () => {
  const page = await program.page();
  await signIn(program, page, "13800000011");
  // Never released, so the film is still under way when the window is closed at the end and the
  // question comes again.
  await program.practice.hold(true);
  await page.evaluate(() =>
    window.kelvoDesktop!.mirabo.video({
      prompt: "湖面起风",
      model: "video-fast",
      seconds: 4,
      resolution: "480P",
      ratio: "1:1",
      client: { projectName: "湖", nodeId: "film" },
    }),
  );

  await page.evaluate(() => window.kelvoDesktop!.app.quit());
  await program.waitForOutput(/当前还有 1 个生成任务 正在执行/);
  await pressButton(page, "继续在后台运行");
  await page.waitForFunction(() => !document.querySelector("host-box"));
  expect((await page.evaluate(() => window.kelvoDesktop!.app.info())).name).toBe("Kelvo Design");

  await page.close();
  // In the first program's output, the second start shows itself as one more of these lines.
  const addresses = () => program.output().match(/\[kelvo\] open/g)?.length;
  const before = addresses();
  expect(await program.secondStart()).toContain("single instance false");
  await expect.poll(addresses).toBe(before! + 1);

  // The window's own close button: it was asked to go for good before, so it does not hide.
  const again = await program.page();
  await again.evaluate(() => window.kelvoDesktop!.windowAction("close"));
  await pressButton(again, "仍然彻底退出");
  await program.ended();
});
