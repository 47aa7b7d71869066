import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { builtFile, testFolder, testServer } from "../skills/_shared/folder.fixture";
import { standInClient, videoRequest } from "../skills/dreamina-cli/client.fixture";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { hears, say } from "./support/hands";
import { startProgram } from "./support/rig";

test("a job at the outside service is submitted once, and its film lands on the canvas under a plain name", async () => {
  const film = readFileSync(join(import.meta.dirname, "../assets/skill-covers/three-shot-film.mp4"));
  // Only the address with its token at the end gives the film. Were the query lost on the way, a
  // scrap of HTML would be saved and the comparison of bytes would fail.
  const site = await testServer((request, response) =>
    response.end(request.url!.endsWith("token=signed") ? film : "<html>"),
  );
  const { write, at } = testFolder();
  const cli = write("dreamina", standInClient(`${site}/result?token=signed`));
  const program = await startProgram({ DREAMINA_CLI_PATH: cli });
  onTestFinished(() => program.dispose());
  const page = await program.page();
  await signIn(program, page);
  const folder = await openBoundCanvas(program, page, "片场");

  await say(page, "加载技能 dreamina-cli，用即梦做一段小猫伸懒腰的视频");
  await hears(page, "的第一步");
  // The reply can be seen before the run has ended; the next message should meet an idle chat.
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  expect(JSON.stringify(await page.evaluate(() => window.replica!.exportChatHistory!().at(-1)))).toContain(
    "ready",
  );

  const job = ".wexo/dreamina-jobs/cat";
  const save = (name: string, content: object) => ({
    tool: "ws_write",
    args: { rel: `${job}/${name}`, content: JSON.stringify(content) },
  });
  const node = (script: string, ...args: string[]) => ({
    tool: "run_command",
    args: { command: "node", argv: [builtFile(`dreamina-cli/${script}.mjs`), ...args] },
  });
  const request = `${job}/request.json`;
  // The same request is run twice to show that the second run does not submit again. The order
  // matters otherwise too: output.json names the file that the download step puts there, and
  // publishing reads output.json.
  const steps = [
    { kind: "delegate", brief: "提交，下载，发布" },
    save("request.json", videoRequest(cli, folder)),
    node("scripts/dreamina-runtime", "run", request),
    node("scripts/dreamina-runtime", "run", request),
    node("references/download", request),
    save("output.json", { index: 0, filename: "小猫伸懒腰.mp4", localPath: `${job}/output-0.mp4` }),
    node("scripts/publish-output", request, `${job}/output.json`),
    { tool: "done", args: { status: "completed", summary: "已发布" } },
    { tool: "folder_import_to_canvas", args: { rel: "小猫伸懒腰.mp4" } },
    { reply: "成片在画布上了" },
  ];
  // One answer for each step, used up in this order, so all must be in place before the message is
  // sent.
  await program.practice.answer(steps.map((step) => ({ content: JSON.stringify(step) })));
  await say(page, "排队就好");
  await hears(page, "成片在画布上了");

  // Takes the first argument of each call: a log line that begins with ["text2video" gives
  // text2video.
  const commands = readFileSync(at("calls.log"), "utf8").match(/(?<=^\[")[^"]+/gm);
  // One text2video in spite of two runs; the later calls only ask for the result.
  expect(commands).toEqual(["-h", "version", "user_credit", "text2video", "query_result", "query_result"]);
  // Names with a dot in front are left out, since the job's own files lie under .wexo.
  expect(readdirSync(folder).filter((name) => !name.startsWith("."))).toEqual(["小猫伸懒腰.mp4"]);
  expect(readFileSync(join(folder, "小猫伸懒腰.mp4")).equals(film)).toBe(true);
  expect(await page.$$eval(".canvas-node", (nodes) => nodes.map((node) => node.textContent))).toEqual([
    expect.stringContaining("小猫伸懒腰"),
  ]);
});
