/*
 * Asks ffprobe and ffmpeg about a film and turns what they print into plain numbers. Cuts and
 * motion take the same road: a filter chain prints its measurements, and numbersPrinted picks them
 * out by pattern. medianMotion then works on the finished track alone and starts no program, so it
 * can be called for any span as often as needed.
 */
import { outputOf } from "../../_shared/process";
import { mediaInput } from "../../_shared/programs";
import type { MotionTrack, VideoMeta } from "./document";
import { plainPath } from "./files";
import { isNumber, median, round1, round2 } from "./numbers";

interface Stream {
  codec_type?: string;
  codec_name?: string;
  width?: number;
  height?: number;
  r_frame_rate?: string;
  side_data_list?: { rotation?: number }[];
}

/**
 * Euclid's algorithm: 1920 and 1080 give 120, hence 16:9. Two zeros give 0, which is why probe
 * tests both sides before it divides.
 */
const divisorOf = (a: number, b: number): number => (b ? divisorOf(b, a % b) : a);

/** A browser's recording does not say how long it is; its last picture does. */
async function lastPicture(video: string): Promise<number> {
  const asked = ["-select_streams", "V:0", "-show_entries", "packet=pts_time", "-of", "csv=p=0"];
  const printed = await outputOf("ffprobe", ["-v", "error", ...asked, ...mediaInput(plainPath(video))]);
  // Packets come in decoding order, so the last line need not hold the latest time. Lines without
  // a number count as 0.
  return printed.split("\n").reduce((last, line) => Math.max(last, Number.parseFloat(line) || 0), 0);
}

export async function probe(video: string): Promise<VideoMeta> {
  const entries = [
    "format=duration",
    "stream=codec_type,codec_name,width,height,r_frame_rate",
    "stream_side_data=rotation",
  ];
  const asked = entries.flatMap((entry) => ["-show_entries", entry]);
  const printed = await outputOf("ffprobe", [
    "-v",
    "error",
    "-print_format",
    "json",
    ...asked,
    ...mediaInput(plainPath(video)),
  ]);
  const { format, streams = [] }: { format?: { duration?: string }; streams?: Stream[] } =
    JSON.parse(printed);
  const picture = streams.find((stream) => stream.codec_type === "video");
  if (!picture) throw new Error(`${video} 里没有视频流`);

  // ffmpeg turns an upright phone film before any filter sees it.
  const isTurned = picture.side_data_list?.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  // A film stored as 1920 by 1080 with a quarter turn is reported as 1080 by 1920, so its aspect
  // is 9:16.
  const sides = [picture.width ?? 0, picture.height ?? 0];
  const [width, height] = isTurned ? sides.reverse() : sides;
  // The rate is a fraction: 30000/1001 becomes 29.97. A zero below the line gives 0 instead of a
  // division by zero.
  const [frames, seconds] = (picture.r_frame_rate ?? "0/1").split("/").map(Number);
  const divisor = divisorOf(width, height);
  return {
    durationSeconds: round2(Number(format?.duration) || (await lastPicture(video))),
    fps: seconds ? round2(frames / seconds) : 0,
    width,
    height,
    aspect: width && height ? `${width / divisor}:${height / divisor}` : "",
    codec: picture.codec_name ?? "",
    hasAudio: streams.some((stream) => stream.codec_type === "audio"),
  };
}

async function numbersPrinted(video: string, chain: string, pattern: RegExp): Promise<number[]> {
  // The null output throws the pictures away; what remains on standard output is the text that the
  // chain prints there.
  const args = ["-v", "error", ...mediaInput(plainPath(video)), "-an", "-vf", chain, "-f", "null", "-"];
  return [...(await outputOf("ffmpeg", args)).matchAll(pattern)].map(([, value]) => Number(value));
}

export async function detectCuts(video: string, threshold: number): Promise<number[]> {
  // select lets through the pictures whose scene score is above the threshold, so each time
  // printed is a cut.
  const chain = `scale=320:-2,select='gt(scene,${Number(threshold)})',metadata=print:file=-`;
  return (await numbersPrinted(video, chain, /pts_time:([\d.]+)/g)).map(round2);
}

/** With more than 8 bits a colour the same movement would measure four times as much, or more. */
async function isDeep(video: string): Promise<boolean> {
  const asked = ["-select_streams", "V:0", "-show_entries", "stream=pix_fmt", "-of", "csv=p=0"];
  const format = await outputOf("ffprobe", ["-v", "error", ...asked, ...mediaInput(plainPath(video))]);
  // Matches the depth before the byte order, as in yuv420p10le; plain yuv420p has neither.
  return /(?:9|1[0-6]|48|64)(?:le|be)\b/.test(format);
}

export async function motionTrack(video: string, hz: number): Promise<MotionTrack> {
  const depth = (await isDeep(video)) ? "format=yuv420p," : "";
  // The rate is fixed first, so the samples are evenly spaced and medianMotion can read value n as
  // time n / hz.
  const chain = `fps=${Number(hz)},scale=64:36,${depth}tblend=all_mode=difference,signalstats,metadata=print:file=-:key=lavfi.signalstats.YAVG`;
  // Very small values are printed with an exponent.
  const values = await numbersPrinted(video, chain, /signalstats\.YAVG=([\d.]+(?:e-?\d+)?)/g);
  return { hz, values: values.map(round1) };
}

/** The ends of the span are left out: at a cut the difference always spikes. */
export function medianMotion(
  track: MotionTrack | null | undefined,
  start: number,
  end: number,
): number | null {
  // The negated comparison also turns away NaN times.
  if (!track?.hz || !Array.isArray(track.values) || !(end - start > 0)) return null;
  // The margin is 15 % of the span, held between 0.1 and 0.4 s. For 4–7 s that is 0.4 s, so at 5
  // Hz the samples 22 to 33 count.
  const edge = Math.min(0.4, Math.max(0.1, 0.15 * (end - start)));
  const from = Math.max(0, Math.ceil((start + edge) * track.hz));
  // Held at 0 because slice would count a negative end from the back of the track.
  const to = Math.max(0, Math.floor((end - edge) * track.hz));
  const samples = track.values.slice(from, to + 1).filter(isNumber);
  // A very short span may fall between two samples: 4.05–4.25 s at 5 Hz has none, and the answer
  // is null, not 0.
  return samples.length > 0 ? round2(median(samples)) : null;
}
