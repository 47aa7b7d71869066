/*
 * Starts ffmpeg as a child process and turns its end into a promise: the collected output on exit
 * code 0, otherwise an error; children still running are killed when this process exits.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { Refusal } from "./http";

const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) child.kill("SIGKILL");
});

/** Runs the machine's own ffmpeg and answers what it wrote to its standard output. */
export function ffmpeg(args: string[]): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const program = process.env.FFMPEG_PATH || process.env.FFMPEG_BIN || "ffmpeg";
    const child = spawn(program, ["-v", "error", "-nostdin", "-y", ...args], {
      stdio: ["ignore", "pipe", "pipe"],
    });
    running.add(child);
    const output: Buffer[] = [];
    let complaint = "";
    child.stdout.on("data", (chunk) => output.push(chunk));
    // Only the last 2000 characters are kept, so a talkative run cannot swell the error message.
    child.stderr.on("data", (chunk) => void (complaint = (complaint + chunk).slice(-2000)));
    child.on("error", () => {
      running.delete(child);
      reject(new Refusal(503, "no_ffmpeg", "练习网关需要 ffmpeg 才能生成视频和声音，请先安装它"));
    });
    child.on("close", (code) => {
      running.delete(child);
      if (code === 0) resolve(Buffer.concat(output));
      else reject(new Error(`ffmpeg ${code}: ${complaint.trim()}`));
    });
  });
}
