/*
 * Lets the agent write and run scripts and commands in the folder that a canvas is bound to, and
 * checks the files on disk as well as the cards in the conversation. The tests share one program,
 * and only the first signs in, so they must keep their order. The first leaves the answers to the
 * practice model, the second queues them itself to force particular commands. The second also
 * quits the program, so nothing that needs it can follow.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { pressButton } from "./support/boxes";
import { say } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a script for the canvas's folder is written and run there, and its card shows what changed", async () => {
  const page = await program.page();
  await signIn(program, page);
  const folder = await openBoundCanvas(program, page, "片场");
  mkdirSync(join(folder, "assets"));
  // Each file holds five bytes, which is the 5 expected in the table. The text file is there to be
  // left out, as it is no picture.
  for (const name of ["雨.png", "猫.jpg", "说明.txt"]) writeFileSync(join(folder, "assets", name), "12345");

  await say(page, "写一个脚本把 assets 里的图片列成 CSV");
  await page.waitForSelector(".chat-subtask.is-completed");
  const card = await page.$eval(".chat-subtask", (card) => card.textContent);
  expect(card).toContain("list-images.mjs（新建）");
  expect(card).toContain("images.csv（新建）");
  const table = readFileSync(join(folder, "images.csv"), "utf8");
  // Both sides are sorted, so the order in which the script lists the pictures does not matter.
  // The split demands CRLF line ends, and `trim` takes away the last one.
  expect(table.trim().split("\r\n").sort()).toEqual(['"猫.jpg","5"', '"雨.png","5"', "文件名,字节数"].sort());

  // The next run's task has a card of its own.
  await say(page, "再写一个脚本把 assets 里的图片列成 CSV");
  // Counts the cards, because the finished first card would satisfy a plain wait for
  // `.is-completed` at once.
  await page.waitForFunction(() => document.querySelectorAll(".chat-subtask.is-completed").length === 2);
  const cards = await page.$$eval(".chat-subtask", (cards) => cards.map((card) => card.textContent));
  expect(cards[0]).toBe(card);
  // The table is still there from the first run, so this time it is listed without the mark for a
  // new file.
  expect(cards[1]).toContain("· images.csv");
  expect(cards[1]).not.toContain("新建");
  // Its last question to the model would get the next test's first answer.
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  await page.close();
});

test("a command that changes more than files waits for the user; one that is running ends with the program", async () => {
  const page = await program.page();
  const folder = await openBoundCanvas(program, page, "另一个");
  // The script writes `started` relative to its working directory, which shows where it was run,
  // and the interval then keeps it alive until something ends it.
  writeFileSync(
    join(folder, "wait.cjs"),
    'require("fs").writeFileSync("started", ""); setInterval(() => {}, 1000);',
  );
  const envelope = (content: object) => ({ content: JSON.stringify(content) });
  const run = (command: string) => envelope({ tool: "run_command", args: { command } });
  // These are used up in order: the first hands the work to a subtask, and the next three are its
  // commands, one to be asked about, one to be refused outright and one that keeps running.
  await program.practice.answer([
    envelope({ kind: "delegate", brief: "整理" }),
    run("git stash clear"),
    run("git push --force"),
    run(`node ${join(folder, "wait.cjs")}`),
  ]);
  await say(page, "整理这个文件夹");
  await page.waitForSelector("#toolConfirmReject");
  const asked = await page.$eval(".modal", (modal) => modal.textContent);
  expect(asked).toContain("git stash clear");
  // There is no offer to stop asking, so a yes to such a command could only count once.
  expect(asked).not.toContain("不再询问");
  await page.click("#toolConfirmReject");

  // The marker file proves that the third command is running, and so that the run went on after
  // both refusals.
  await expect.poll(() => existsSync(join(folder, "started"))).toBe(true);
  const steps = () => page.$$eval(".chat-subtask li", (items) => items.map((item) => item.textContent));
  await expect
    .poll(steps)
    .toEqual([
      expect.stringContaining("用户拒绝 git stash clear"),
      expect.stringContaining("拒绝执行 git push --force"),
    ]);
  const asking = await page.evaluate(() =>
    window.replica!.exportChatHistory!().filter((entry) => (entry as any).tool === "run_command"),
  );
  // A single entry means that only the stash command was put to the user. The forced push was
  // turned down without a question.
  expect(asking).toMatchObject([{ status: "failed", error: "user_rejected" }]);
  // Searches whole command lines for the folder, which is part of the path given to `node`. The
  // output is empty when nothing matches, so it must first be seen filled for the empty result at
  // the end to mean anything.
  const running = () => spawnSync("pgrep", ["-f", folder], { encoding: "utf8" }).stdout.trim();
  expect(running()).not.toBe("");
  // Not awaited yet, because quitting waits for the answer to its own question while a command is
  // running. Awaiting it here would never get to the button.
  const quit = program.quit();
  await pressButton(page, "仍然彻底退出");
  await quit;
  await expect.poll(running).toBe("");
});
