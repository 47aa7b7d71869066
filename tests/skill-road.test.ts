/*
 * Builds a release into a temporary folder and starts it from there, with a PATH that holds just
 * ffmpeg and ffprobe. In the page it then signs in, binds a canvas to a folder, and asks the agent
 * to study a short film put there. The run is judged by the chat's last message, the report on
 * disk, the table on the canvas and the kinds of use paid for. A panel is opened last, in another
 * project.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findProgram } from "../host/system/run";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { say } from "./support/hands";
import { openPanel, projectWithPicture } from "./support/panels";
import { startProgram } from "./support/rig";
import { makeStudyFilm } from "./support/study-film";

test("the packaged program studies a film and opens a panel, on a computer without Node.js", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-shipped-"));
  // Vitest runs these hooks in reverse, so the program started later is disposed of before its
  // folder is removed.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const env = { ...process.env, KELVO_DIST: join(folder, "dist"), KELVO_RELEASE: folder };
  execFileSync(process.execPath, [join(import.meta.dirname, "../build/package.mjs")], { env });
  const release = join(folder, readdirSync(folder).find((name) => name.startsWith("kelvo-design"))!);
  // The explainer's pages are too slow to build for a start, so only a release has them.
  const example = join(folder, "dist/skills/interactive-explainer-animations/examples/rocket-engine");
  expect(readdirSync(example)).toEqual(
    expect.arrayContaining(["rocket-engine.html", "rocket-engine-light.html"]),
  );
  const PATH = join(folder, "bin");
  mkdirSync(PATH);
  // This PATH replaces the inherited one, so a bare `node` can't be found through it.
  for (const tool of ["ffmpeg", "ffprobe"]) symlinkSync(findProgram(tool)!, join(PATH, tool));
  const program = await startProgram({ PATH }, { script: join(release, "resources/start.mjs") });
  onTestFinished(() => program.dispose());

  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "我的 片场");
  makeStudyFilm(join(bound, "样片.mp4"));
  await say(page, "加载技能 shot-by-shot-study，给 样片.mp4 拉片");
  await page.waitForSelector(".chat-subtask");
  await page.waitForFunction(() => !window.replica!.isChatBusy!(), { timeout: 200_000 });
  const history = await page.evaluate(() => window.replica!.exportChatHistory!());
  expect(JSON.stringify(history.at(-1))).toContain("样片.mp4 共 3 镜");
  expect(existsSync(join(bound, "report-1/index.html"))).toBe(true);
  const table = await page.$eval(".canvas-node table", (table) => table.textContent);
  // The s flag lets .* cross line breaks in the cell text. The three ranges join without a gap: 0
  // to 4.1, to 7, to 10 seconds.
  expect(table).toMatch(/S01.*0–4.1s.*S02.*4.1–7s.*S03.*7–10s/s);
  const paid = Object.entries(await program.practice.paid()).filter(([, count]) => count > 0);
  expect(paid.map(([kind]) => kind)).toEqual(["chat"]);

  await projectWithPicture(page, "面板");
  await openPanel(page, "multi-shot");
}, 900_000);
