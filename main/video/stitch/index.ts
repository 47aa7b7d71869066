import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StitchFacts, StitchRequest } from "../../../common/records/stitch";
import { hundredths, sum } from "../../../common/values";
import { temporaryFolder } from "../../base/work-files";
import { MediaError } from "../../media/errors";
import type { Work } from "../../media/ffmpeg";
import { type Bench, FAST_START, type MadeFilm, need } from "../bench";
import { numberWithin } from "../edits";
import { placeLines } from "./lines";
import { type Film, pieceArgs } from "./pieces";
import { gainOf, type Mix, mixArgs } from "./sound";
import { frameSize, layClips, piecesOf, stretchesOf } from "./timeline";

/** Drawing the pieces takes nearly all the time. */
const DRAWN = 0.95;

const LIST = "list.txt";
const concatLine = (name: string) => `file '${name}'\n`;

/** How long the track would play if the picture did not end. Lines that have their places last as long as the film. */
function trackSeconds({ seconds, track }: Mix): number {
  if (!track) return seconds;
  const { source, stretches } = track;
  if (stretches.some(({ wait }) => wait !== undefined))
    return Math.max(seconds, sum(stretches.map(({ start, end, wait = 0 }) => wait + end - start)));
  const ends = stretches.map(({ end }, index) => (index < stretches.length - 1 ? end : source.seconds));
  return sum(stretches.map(({ start }, index) => Math.max(0, Math.min(ends[index], source.seconds) - start)));
}

/** Among forty clips nobody would find the one that is gone. */
const naming = (clip: number) => (error: unknown) => {
  if (!(error instanceof MediaError) || error.code === "CANCELLED") throw error;
  throw new MediaError(`第 ${clip} 段：${error.message}`, error.code, error.hint);
};

/** An encoder alone does not fill the processor; ffmpeg takes no more at once. */
const AT_ONCE = 2;

/** Nothing more begins after a failure; of two, the earlier item's is told. */
async function sideBySide<Item, Result>(items: Item[], work: (item: Item, index: number) => Promise<Result>) {
  const results: Result[] = [];
  const failures: { index: number; error: unknown }[] = [];
  let next = 0;
  async function takeTurns() {
    while (next < items.length && failures.length === 0) {
      const index = next++;
      await work(items[index], index).then(
        (result) => (results[index] = result),
        (error) => failures.push({ index, error }),
      );
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, takeTurns));
  const [first] = failures.sort((one, other) => one.index - other.index);
  if (first) throw first.error;
  return results;
}

/** Joins clips of any size, rate and format into one film. */
export function createStitch({ ffmpeg, open, openFilm, saveTimed }: Bench) {
  async function plan(request: StitchRequest, signal?: AbortSignal): Promise<{ film: Film; mix: Mix }> {
    const fps = numberWithin(request.fps, 1, 60, 30);
    const given = [];
    for (const clip of Array.isArray(request.clips) ? request.clips : []) {
      given.push({ ...clip, source: await openFilm(clip.url).catch(naming(given.length + 1)) });
    }
    need(given.length > 0, "没有要拼接的视频", "EMPTY_MEDIA");
    const clips = layClips(given, request, fps);
    const sources = clips.map(({ source }) => source);
    const track = request.audioUrl ? await open(request.audioUrl) : undefined;
    const music = request.bgmUrl ? await open(request.bgmUrl) : undefined;
    need(!music || music.hasSound, "选作背景音乐的素材没有声音", "NO_AUDIO");
    const hasOwnSound = request.keepClipAudio !== false && sources.some(({ hasSound }) => hasSound);

    const lines =
      track?.hasSound && request.trackLines?.length
        ? await placeLines(ffmpeg, track, request.trackLines, signal)
        : undefined;

    const uneven = hasOwnSound && request.normalizeAudio ? clips : [];
    const gains = await sideBySide(uneven, (clip) => gainOf(ffmpeg, clip, signal));
    const softSeconds = numberWithin(request.audioCrossfadeMs, 0, 1000, 0) / 1000;
    const volume = numberWithin(request.bgmVolume, 0.1, 0.5, 0.22);
    return {
      film: {
        clips,
        fps,
        size: frameSize(sources, request),
        ...(hasOwnSound && { sound: { gains, softSeconds } }),
      },
      mix: {
        seconds: sum(clips.map(({ place }) => place)) / fps,
        hasOwnSound,
        ...(track?.hasSound && { track: { source: track, stretches: lines ?? stretchesOf(clips, fps) } }),
        ...(music && { music: { source: music, volume, ducking: request.bgmDucking !== false } }),
      },
    };
  }

  /** Draws the pieces into the folder, beside the list that plays them. */
  async function drawPieces(film: Film, seconds: number, folder: string, { signal, onProgress }: Work) {
    const pieces = piecesOf(film.clips);
    const drawn = pieces.map(() => 0);
    const names = await sideBySide(pieces, async (piece, index) => {
      const length = piece.length / film.fps;
      const name = `piece-${index}.mov`;
      const tell = (share: number) => {
        drawn[index] = share * length;
        onProgress?.((sum(drawn) / seconds) * DRAWN);
      };
      await ffmpeg
        .convert([...pieceArgs(film, piece), join(folder, name)], {
          signal,
          seconds: length,
          onProgress: tell,
        })
        .catch((error) => {
          if (error.code) throw error;
          throw new MediaError(`第 ${piece.of[0].clip + 1} 段视频处理失败`, "FFMPEG_FAILED", error.message);
        });
      drawn[index] = length;
      return name;
    });
    await writeFile(join(folder, LIST), names.map(concatLine).join(""));
  }

  return async function stitchClips(
    request: StitchRequest,
    work: Work = {},
  ): Promise<MadeFilm & StitchFacts> {
    const { film, mix } = await plan(request, work.signal);
    const { seconds } = mix;
    const folder = await temporaryFolder("stitch");
    try {
      await drawPieces(film, seconds, folder, work);
      const list = ["-f", "concat", "-i", LIST];
      const { inputs, sound } = mixArgs(mix);
      const picture = ["-map", "0:v:0", "-c:v", "copy"];
      const made = await saveTimed(request.label || "stitch", ".mp4", (file) =>
        ffmpeg.convert([...list, ...inputs, ...picture, ...sound, ...FAST_START, file], {
          // Named by its path, the list would be read as an address, in which some signs end the name.
          cwd: folder,
          signal: work.signal,
          seconds,
        }),
      );
      const audioMuxed = sound.length > 0;
      return {
        ...made,
        segments: film.clips.length,
        audioMuxed,
        audioSec: audioMuxed ? hundredths(trackSeconds(mix)) : 0,
        shotDurations: film.clips.map(({ place }) => hundredths(place / film.fps)),
      };
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  };
}
