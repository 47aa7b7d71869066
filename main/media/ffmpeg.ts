import { availableParallelism } from "node:os";
import { asText, at, type Fields } from "../../common/values";
import { runProgram } from "../base/run-program";
import { MediaError } from "./errors";
import { type Colours, coloursOf, isHdr, TONE_MAPPERS } from "./film-colours";

export interface FfmpegPaths {
  /** Empty when there is none. */
  ffmpegPath: () => string;
  ffprobePath: () => string;
}

/** Long work can be stopped, and says how far it is. */
export interface Work {
  signal?: AbortSignal;
  /** From 0 to 1. */
  onProgress?(share: number): void;
}

export interface Conversion extends Work {
  /** Done in a moment, and never made to wait for long work. */
  quick?: boolean;
  /** Leaves the processor to others. On a busy computer what is quick would then take minutes. */
  background?: boolean;
  /** How long the result plays; the work may take its time accordingly. */
  seconds?: number;
  cwd?: string;
  /** Hears what the filters print. */
  onLine?(line: string): void;
  /** Takes pictures that are written to the output. */
  onBytes?(bytes: Uint8Array): void;
}

export interface Film {
  seconds: number;
  hasSound: boolean;
  soundCodec: string;
  /** As it is shown; 0 for a mere sound. */
  width: number;
  height: number;
  fps: number;
  /** Every picture is shown equally long. */
  isSteady: boolean;
  /** 0 where the file does not say. */
  frames: number;
  /** Films that share one can follow each other in one file as they are; empty where they should not. */
  encoding: string;
  codec: string;
  colours: Colours;
  /** By which it can be read without another look at what it is. */
  format: string;
}

/** Reading a header takes a moment; only a drive that no longer answers, not a busy machine, takes this long. */
const PROBE_MS = 3 * 60_000;
const CONVERT_MS = 15 * 60_000;
const CONVERT_MS_PER_SECOND = 20_000;
/** More at once only take the processor from each other, and from the user. */
const LANES = availableParallelism() < 8 ? 2 : 3;

/** Whatever a file is called, its content could be a list that has other files or addresses played. */
const FORMATS =
  "mov,matroska,avi,flv,mpeg,mpegts,asf,rm,mxf,dv,wtv,gxf,nut,ivf,mpegvideo,h264,hevc,yuv4mpegpipe," +
  "ogg,mp3,aac,ac3,eac3,dts,wav,w64,flac,ape,wv,tta,amr,aiff,au,voc,caf," +
  "gif,apng,image2,png_pipe,jpeg_pipe,webp_pipe,bmp_pipe,tiff_pipe";

/** The arguments that read a file. */
export const from = (file: string) => ["-format_whitelist", FORMATS, "-i", file];

const cancelled = () => new MediaError("已停止", "CANCELLED");
const fraction = (text: unknown) => {
  const [above, below = 1] = String(text ?? "")
    .split("/")
    .map(Number);
  return above / below || 0;
};

const isSteady = (picture: Fields) => picture.avg_frame_rate === picture.r_frame_rate;

/** Only what every player takes and shows as it is written has one. */
function encodingOf(picture: Fields): string {
  const { codec_name, pix_fmt, sample_aspect_ratio: aspect = "1:1" } = picture;
  const isPlain = codec_name === "h264" && pix_fmt === "yuv420p" && aspect === "1:1";
  const rate = fraction(picture.avg_frame_rate);
  // A cut film can hold pictures that are not shown.
  const isWhole =
    Number(picture.start_time) === 0 &&
    Math.round(rate * Number(picture.duration)) === Number(picture.nb_frames);
  return isPlain && isWhole && isSteady(picture) && Number.isInteger(rate)
    ? asText(picture.extradata_hash)
    : "";
}

/** How far the program says it is; nothing for any other line. */
function secondsDone(line: string): number | undefined {
  const [, done] = /^out_time_us=(\d+)/.exec(line) ?? [];
  return done === undefined ? undefined : Number(done) / 1e6;
}

/** Lines out of pieces that end anywhere. */
function byLine(hear: (line: string) => void) {
  let rest = "";
  return (text: string) => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? "";
    lines.forEach(hear);
  };
}

/** So many at once; whoever is stopped while waiting does not wait on. */
export function createLanes(count: number) {
  const waiting: (() => void)[] = [];
  let busy = 0;
  const turn = (signal?: AbortSignal) =>
    new Promise<void>((resolve, reject) => {
      const begin = () => {
        signal?.removeEventListener("abort", leave);
        resolve();
      };
      function leave() {
        waiting.splice(waiting.indexOf(begin), 1);
        reject(cancelled());
      }
      waiting.push(begin);
      signal?.addEventListener("abort", leave);
    });
  return async <Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> => {
    if (busy < count) busy += 1;
    else await turn(signal);
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else busy -= 1;
    }
  };
}

export type Ffmpeg = ReturnType<typeof createFfmpeg>;

/** Films and sounds as the outside programs see them; both fail with the program's own last words. */
export function createFfmpeg({ ffmpegPath, ffprobePath }: FfmpegPaths) {
  const inLane = createLanes(LANES);

  async function run(
    program: string,
    args: string[],
    options: Omit<Conversion, "onProgress" | "seconds" | "quick"> & { timeout: number; background: boolean },
  ) {
    const { timeout, background, signal, cwd, onLine, onBytes } = options;
    if (signal?.aborted) throw cancelled();
    const { code, stdout, stderr, timedOut } = await runProgram(program, args, {
      timeout,
      signal,
      cwd,
      onBytes,
      keep: 100_000,
      background,
      onOutput: onLine && byLine(onLine),
    });
    if (signal?.aborted) throw cancelled();
    if (timedOut) throw new MediaError("处理超时，视频可能太长", "TOOL_TIMEOUT");
    if (code !== 0) throw new Error(stderr.trim().slice(-200) || `退出码 ${code}`);
    return stdout;
  }

  const lengths = new Map<string, Promise<number>>();
  /** A browser's recording does not say how long it is. It has to be read to its end for that, which is done once. */
  function readLength(file: string): Promise<number> {
    async function read() {
      let seconds = 0;
      const streams = ["-map", "0:V:0?", "-map", "0:a:0?", "-c", "copy", "-f", "null", "-"];
      const onLine = (line: string) => (seconds = secondsDone(line) || seconds);
      const ask = ["-v", "error", "-nostdin", "-progress", "pipe:1", ...from(file), ...streams];
      await run(ffmpegPath(), ask, { timeout: PROBE_MS, background: false, onLine });
      return seconds;
    }
    const length = lengths.get(file) ?? read();
    lengths.set(file, length);
    return length.catch(() => {
      lengths.delete(file);
      return 0;
    });
  }

  let mapper: Promise<string[] | undefined> | undefined;
  /** Not every ffmpeg has the better filter, and that of older ones cannot do it. */
  async function findMapper() {
    const has = (filter: string, option: string) =>
      run(ffmpegPath(), ["-v", "error", "-h", `filter=${filter}`], {
        timeout: PROBE_MS,
        background: false,
      }).then(
        (said) => said.includes(option),
        () => false,
      );
    if (await has("zscale", "Filter zscale")) return TONE_MAPPERS.zscale;
    return (await has("scale", "out_transfer")) ? TONE_MAPPERS.scale : undefined;
  }

  async function inspect(file: string): Promise<Film> {
    const entries =
      "format=duration,format_name:stream=codec_type,codec_name,width,height,color_space,color_primaries,color_transfer,pix_fmt,sample_aspect_ratio,avg_frame_rate,r_frame_rate,nb_frames,extradata_hash,start_time,duration:stream_disposition=attached_pic:stream_tags=rotate:stream_side_data=rotation";
    const how = ["-v", "error", "-show_data_hash", "md5", "-show_entries", entries, "-of", "json"];
    const said = await run(ffprobePath(), [...how, ...from(file)], {
      timeout: PROBE_MS,
      background: false,
    });
    const { format, streams = [] } = JSON.parse(said);
    // The cover of a song is no film.
    const picture = streams.find(
      (one: Fields) => one.codec_type === "video" && !at(one, "disposition", "attached_pic"),
    );
    const sound = streams.find((one: Fields) => one.codec_type === "audio");
    const turned =
      picture?.side_data_list?.find((one: Fields) => one.rotation)?.rotation ?? picture?.tags?.rotate;
    const size = [Number(picture?.width) || 0, Number(picture?.height) || 0];
    const [width, height] = Math.abs(Math.round(Number(turned) || 0)) % 180 === 90 ? size.reverse() : size;
    const isStill = /image2|_pipe/.test(format?.format_name);
    const told = Number(format?.duration) || Number((picture ?? sound)?.duration) || 0;
    const isOpen = told === 0 && !isStill && Boolean(picture ?? sound);
    return {
      seconds: isOpen ? await readLength(file) : told,
      hasSound: sound !== undefined,
      soundCodec: sound?.codec_name ?? "",
      width,
      height,
      fps: Math.round(fraction(picture?.avg_frame_rate) * 100) / 100,
      isSteady: isSteady(picture ?? {}),
      frames: Number(picture?.nb_frames) || 0,
      encoding: turned ? "" : encodingOf(picture ?? {}),
      codec: (picture ?? sound)?.codec_name ?? "",
      colours: coloursOf(picture ?? {}, isHdr(picture ?? {}) ? await (mapper ??= findMapper()) : undefined),
      format: String(format?.format_name).split(",")[0],
    };
  }

  /** The last argument is a file that does not exist yet. */
  function convert(
    args: string[],
    { seconds = 0, quick, background = !quick, onProgress, ...options }: Conversion = {},
  ) {
    const progress = (line: string) => {
      const done = secondsDone(line);
      if (done !== undefined && seconds > 0) onProgress?.(Math.min(1, done / seconds));
    };
    const told = onProgress && !options.onLine;
    const timeout = Math.max(CONVERT_MS, seconds * CONVERT_MS_PER_SECOND);
    const quiet = ["-v", "error", "-nostdin", "-n", ...(told ? ["-progress", "pipe:1"] : [])];
    const work = () =>
      run(ffmpegPath(), [...quiet, ...args], {
        ...options,
        timeout,
        background,
        ...(told && { onLine: progress }),
      });
    return quick ? work() : inLane(work, options.signal);
  }

  return { available: () => ffmpegPath() !== "", inspect, convert };
}
