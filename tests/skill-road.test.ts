import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findProgram } from "../host/system/run";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { say } from "./support/hands";
import { startProgram } from "./support/rig";
import { makeStudyFilm } from "./support/study-film";

test("the packaged program studies a film through the conversation, on a computer without Node.js", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-shipped-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const env = { ...process.env, KELVO_DIST: join(folder, "dist"), KELVO_RELEASE: folder };
  execFileSync(process.execPath, [join(import.meta.dirname, "../build/package.mjs")], { env });
  const release = join(folder, readdirSync(folder).find((name) => name.startsWith("kelvo-design"))!);
  const PATH = join(folder, "bin");
  mkdirSync(PATH);
  for (const tool of ["ffmpeg", "ffprobe"]) symlinkSync(findProgram(tool)!, join(PATH, tool));
  const program = await startProgram({ PATH }, { script: join(release, "resources/start.mjs") });
  onTestFinished(() => program.dispose());

  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "我的 片场");
  makeStudyFilm(join(bound, "样片.mp4"));
  await say(page, "加载技能 shot-by-shot-study，给 样片.mp4 拉片");
  const told = await page.waitForFunction(
    () => document.body.innerText.match(/共 \d+ 镜，.*|拉片没有做完.*/)?.[0],
    { timeout: 150_000 },
  );
  expect(await told.jsonValue()).toContain("report-1/index.html");
  expect(existsSync(join(bound, "report-1/index.html"))).toBe(true);
  const nodes = await page.evaluate(() => window.canvasDemo!.state.nodes);
  expect(nodes.find(({ type }) => type === "table")?.rows?.map((row) => row[1])).toEqual([
    "0–4.1s / 4.1s",
    "4.1–7s / 2.9s",
    "7–10s / 3s",
  ]);
  expect((await program.practice.paid()).filter(({ kind }) => kind !== "chat")).toEqual([]);
}, 300_000);
