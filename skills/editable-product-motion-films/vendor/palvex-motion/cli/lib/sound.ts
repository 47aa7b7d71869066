// What ffmpeg and ffprobe do for a film: its mix, and the facts of a file.
import { replacing } from "../../../../../_shared/film/encode";
import { CommandError } from "../../../../../_shared/front";
import { outputOf } from "../../../../../_shared/process";
import { findFfmpeg, mediaInput } from "../../../../../_shared/programs";
import type { FilmFacts, Track } from "../../runtime/contract";
import { fileAt } from "./server";

export function needTool(name: "ffmpeg" | "ffprobe"): string {
  const path = findFfmpeg(name);
  if (!path) throw new CommandError(`${name} is not on PATH; run setup-tools --link`, 2);
  return path;
}

interface Probed {
  streams?: { codec_type?: string; width?: number; height?: number }[];
  format?: { duration?: string };
}

/**
 * Width and height are undefined for a file without a video stream, and seconds is NaN when
 * ffprobe reports no duration.
 */
export async function probe(file: string) {
  const args = ["-v", "error", "-show_streams", "-show_format", "-of", "json", ...mediaInput(file)];
  const { streams = [], format }: Probed = JSON.parse(await outputOf(needTool("ffprobe"), args));
  const { width, height } = streams.find((stream) => stream.codec_type === "video") ?? {};
  return {
    width,
    height,
    seconds: Number(format?.duration),
    hasSound: streams.some((stream) => stream.codec_type === "audio"),
  };
}

export type Sound = Track & { file: string };

/** The tracks that have something to hear: footage may have no sound. */
export async function soundsOf(root: string, { tracks }: FilmFacts): Promise<Sound[]> {
  const sounds: Sound[] = [];
  for (const track of tracks) {
    // The track's src is the full address the page loaded, so fileAt maps it back to disk by the
    // same rules the server follows. A data address finds no file, and as it can be very long, the
    // message below is cut to 200 characters.
    const file = fileAt(root, new URL(track.src));
    if (!file) throw new CommandError(`sound must be a file of the film: ${track.src.slice(0, 200)}`);
    if ((await probe(file)).hasSound) sounds.push({ ...track, file });
  }
  return sounds;
}

/**
 * Needs at least one sound, since amix has nothing to join otherwise. The input number i ties each
 * file to its filter chain, so both must be made from the same array in the same order.
 */
export function mix(sounds: Sound[], duration: number, out: string): Promise<void> {
  const placed = sounds.map(({ offset, length, volume, start }, i) => {
    // The cut keeps its old timestamps until asetpts sets them back to zero; without that the
    // delay would come on top of the offset. Offset 2, length 3 and start 1.25 take seconds 2 to 5
    // of the file and delay them by 1250 ms.
    const cut = `atrim=start=${Number(offset)}:duration=${Number(length)},asetpts=PTS-STARTPTS`;
    return `[${i}:a]${cut},volume=${Number(volume)},adelay=${Math.round(start * 1000)}:all=1[s${i}]`;
  });
  // normalize=0 keeps amix from turning each input down as their number grows. apad adds silence
  // without end, so it is "-t" that stops the mix at the film's exact duration.
  const together = `${sounds.map((_, i) => `[s${i}]`).join("")}amix=inputs=${sounds.length}:normalize=0,apad`;
  const args = [
    ...["-y", "-v", "error", ...sounds.flatMap(({ file }) => mediaInput(file))],
    ...[
      "-filter_complex",
      [...placed, together].join(";"),
      "-t",
      String(duration),
      "-ar",
      "48000",
      "-ac",
      "2",
    ],
  ];
  return replacing(out, (draft) => outputOf(needTool("ffmpeg"), [...args, draft]));
}
