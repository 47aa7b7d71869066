/*
 * Asks in the chat for a skill by its id and checks that its files arrive in the bound folder,
 * whose name has a space in it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { say } from "./support/hands";
import { startProgram } from "./support/rig";

test("asked for by its id, the explainer skill puts its kit into the bound folder and draws a figure there", async () => {
  const program = await startProgram();
  onTestFinished(() => program.dispose());
  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "讲解 图");
  await say(page, "加载技能 interactive-explainer-animations");
  // Right after sending, the chat may not be busy yet; the subtask shows that work has begun, so
  // the idle check below means its end.
  await page.waitForSelector(".chat-subtask");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  // Collects the names that are missing, so a failure says which file is not there.
  expect(["kit/audit.mjs", "pump.html"].filter((name) => !existsSync(join(bound, name)))).toEqual([]);
});
