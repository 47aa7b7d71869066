// The shot study's two long commands, each beside what ffmpeg alone needs.
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { type Row, timed } from "./rows";

export async function measureStudy(): Promise<Row[]> {
  const cwd = mkdtempSync(join(tmpdir(), "kelvo-bench-"));
  // The call blocks until the program ends and throws on a failing exit code, so a broken command
  // ends the measurement instead of giving a short time.
  const run = (program: string, ...args: string[]) =>
    timed(() => execFileSync(program, args, { cwd, stdio: "ignore" }));
  // Lines are split at single spaces, so no argument may contain one.
  const ffmpeg = (line: string) => run("ffmpeg", ...line.split(" "));
  // The script's path is made absolute because the child runs in the temporary folder, not where
  // dist lies.
  const tool = (script: string, line: string) =>
    run(process.execPath, resolve("dist/skills/shot-by-shot-study", script), ...line.split(" "));
  const sync = (line: string) =>
    tool("vendor/video-sync/scripts/video-sync.mjs", `${line} shots.json --video short.mp4`);
  try {
    await ffmpeg("-f lavfi -i testsrc2=s=1280x720:r=25:d=60 -preset veryfast long.mp4");
    await ffmpeg("-i long.mp4 -t 5 -c copy short.mp4");
    const seed = await tool("scripts/save.mjs", "long.json seed long.mp4");
    await tool("scripts/save.mjs", "shots.json seed short.mp4");
    // Has to come before the next line, which reads the panels/layout.json that this leaves.
    await sync("panels");
    const { width, height } = JSON.parse(readFileSync(join(cwd, "panels/layout.json"), "utf8")).layout.output;
    // Padded to the size of the composed picture, so that ffmpeg alone encodes frames as large as
    // those with the table.
    const bare = await ffmpeg(`-i short.mp4 -vf fps=30,pad=${width}:${height} -crf 20 bare.mp4`);
    return [
      {
        name: "shot study: measure a minute of 720p",
        value: seed,
        beside: await ffmpeg("-i long.mp4 -f null -"),
        unit: "ms",
      },
      {
        name: "shot study: compose 5 s with its table",
        value: await sync("compose"),
        beside: bare,
        unit: "ms",
      },
    ];
  } finally {
    rmSync(cwd, { recursive: true });
  }
}
