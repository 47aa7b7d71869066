import { runProgram } from "../shell/run-program";

export interface FfmpegPaths {
  /** Empty when there is none. */
  ffmpegPath: () => string;
  ffprobePath: () => string;
}

const PROBE_MS = 20_000;
const CONVERT_MS = 10 * 60_000;

export type Ffmpeg = ReturnType<typeof createFfmpeg>;

/** Films and sounds as the outside programs see them; both fail with the program's own last words. */
export function createFfmpeg({ ffmpegPath, ffprobePath }: FfmpegPaths) {
  async function run(program: string, args: string[], timeout: number) {
    const { code, stdout, stderr, timedOut } = await runProgram(program, args, { timeout, keep: 100_000 });
    if (timedOut) throw new Error("处理超时");
    if (code !== 0) throw new Error(stderr.trim().slice(-200) || `退出码 ${code}`);
    return stdout;
  }

  return {
    available: () => ffmpegPath() !== "",
    async inspect(file: string): Promise<{ seconds: number; hasSound: boolean }> {
      const ask = ["-v", "error", "-show_entries", "format=duration:stream=codec_type", "-of", "json", file];
      const { format, streams = [] } = JSON.parse(await run(ffprobePath(), ask, PROBE_MS));
      return {
        seconds: Number(format?.duration) || 0,
        hasSound: streams.some((stream: any) => stream.codec_type === "audio"),
      };
    },
    /** The last argument is a file that does not exist yet. */
    convert: (...args: string[]) => run(ffmpegPath(), ["-v", "error", "-n", ...args], CONVERT_MS),
  };
}
