import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StitchFacts, StitchRequest } from "../../../common/records/stitch";
import { hundredths, sum } from "../../../common/values";
import { together } from "../../base/together";
import { removeWork, temporaryFolder } from "../../base/work-files";
import { MediaError } from "../../media/errors";
import type { Work } from "../../media/ffmpeg";
import { type Bench, FAST_START, type MadeFilm, need } from "../bench";
import { numberWithin } from "../edits";
import { placeLines } from "./lines";
import { copyArgs, type Film, isDrawnAlready, pictureArgs, soundArgs } from "./pieces";
import { CAREFUL_GAIN, gainOf, type Mix, mixArgs } from "./sound";
import { frameSize, layClips, type Piece, piecesOf, rateOf, stretchesOf } from "./timeline";

/** What is done when only the joining is left. */
const MADE = 0.95;
/** One core's work, which need not wait for the drawing. */
const BESIDE = { quick: true, background: true };

const [PICTURE, OWN_SOUND] = ["picture", "own"];
const SOUND = "sound.m4a";
/** Named by its path, a list would be read as an address, in which some signs end the name; so all work in its folder. */
const played = (list: string) => ["-f", "concat", "-i", list];

/** How long the track would play if the picture did not end. Lines that have their places last as long as the film. */
function trackSeconds({ seconds, track, music }: Mix): number {
  if (music?.isOnce) return music.source.seconds;
  if (!track) return seconds;
  const { source, stretches } = track;
  if (stretches.some(({ wait }) => wait !== undefined))
    return Math.max(seconds, sum(stretches.map(({ start, end, wait = 0 }) => wait + end - start)));
  const ends = stretches.map(({ end }, index) => (index < stretches.length - 1 ? end : source.seconds));
  return sum(stretches.map(({ start }, index) => Math.max(0, Math.min(ends[index], source.seconds) - start)));
}

/** What is not heard, since a clip in which somebody speaks came without its sound. */
const lackingSeconds = ({ clips, fps }: Film) =>
  sum(clips.map(({ isSpoken, source, place }) => (isSpoken && !source.hasSound ? place : 0))) / fps;

/** Among forty clips nobody would find the one that is gone. */
const naming = (clip: number) => (error: unknown) => {
  if (!(error instanceof MediaError) || error.code === "CANCELLED") throw error;
  throw new MediaError(`第 ${clip} 段：${error.message}`, error.code, error.hint);
};

/** Most of what is made of each clip takes less time than the program's start. What takes long waits for its turn. */
const AT_ONCE = 4;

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
export function createStitch({ ffmpeg, failed, open, openFilm, saveTimed }: Bench) {
  async function plan(request: StitchRequest, signal?: AbortSignal): Promise<{ film: Film; mix: Mix }> {
    const given = Array.isArray(request.clips) ? request.clips : [];
    need(given.length > 0, "没有要拼接的视频", "EMPTY_MEDIA");
    const sources = await sideBySide(given, ({ url }, index) => openFilm(url).catch(naming(index + 1)));
    const fps = numberWithin(request.fps, 1, 60, rateOf(sources));
    const placed = given.map((clip, index) => ({ ...clip, source: sources[index] }));
    const clips = layClips(placed, request, fps);
    const track = request.audioUrl ? await open(request.audioUrl) : undefined;
    const music = request.bgmUrl ? await open(request.bgmUrl) : undefined;
    need(!music || music.hasSound, "选作背景音乐的素材没有声音", "NO_AUDIO");
    const hasOwnSound = request.keepClipAudio !== false && sources.some(({ hasSound }) => hasSound);

    const seconds = sum(clips.map(({ place }) => place)) / fps;
    const lines =
      track?.hasSound && request.trackLines?.length
        ? await placeLines(ffmpeg, track, request.trackLines, seconds, signal)
        : undefined;

    const volume = numberWithin(request.bgmVolume, 0.1, 0.5, 0.22);
    const isUnder = request.trackYields && hasOwnSound && !music;
    return {
      film: { clips, fps, size: frameSize(sources, request) },
      mix: {
        seconds,
        hasOwnSound,
        ...(track?.hasSound &&
          (isUnder
            ? { music: { source: track, volume, ducking: true, isOnce: true } }
            : { track: { source: track, stretches: lines ?? stretchesOf(clips, fps) } })),
        ...(music && { music: { source: music, volume, ducking: request.bgmDucking !== false } }),
      },
    };
  }

  /** Makes a file of each piece, and the list that plays them. */
  async function makePieces(
    film: Film,
    list: string,
    folder: string,
    make: (piece: Piece, file: string) => Promise<unknown>,
  ) {
    const names = await sideBySide(piecesOf(film.clips), async (piece, index) => {
      const name = `${index}-${list}.mov`;
      await make(piece, join(folder, name)).catch((error) => {
        if (error.code) throw error;
        throw new MediaError(`第 ${piece.of[0].clip + 1} 段视频处理失败`, "FFMPEG_FAILED", error.message);
      });
      // In whole milliseconds, as the file tells it, the pieces would drift apart.
      return `file '${name}'\nduration ${(piece.length / film.fps).toFixed(6)}\n`;
    });
    await writeFile(join(folder, list), names.join(""));
  }

  async function makePicture(film: Film, seconds: number, folder: string, work: Work) {
    const argsOf = isDrawnAlready(film) ? copyArgs : pictureArgs;
    const drawn = new Map<Piece, number>();
    await makePieces(film, PICTURE, folder, async (piece, file) => {
      const length = piece.length / film.fps;
      const tell = (share: number) => {
        drawn.set(piece, share * length);
        work.onProgress?.(sum([...drawn.values()]) / seconds);
      };
      await ffmpeg.convert([...argsOf(film, piece), file], { ...work, seconds: length, onProgress: tell });
    });
  }

  /** The clips of a film that is not evened out stay as loud as they are: only the music hears them evened. */
  async function heardByMusic({ clips, fps }: Film, request: StitchRequest, signal?: AbortSignal) {
    const isUneven = request.trackYields && !request.normalizeAudio;
    const volumes = await sideBySide(clips, async (clip) => {
      // That nobody speaks is read in a prompt there, which need not quote what is said: loud sound is heeded a little.
      if (clip.isSpoken === false) return isUneven ? "-12dB" : "0";
      const gain = isUneven ? await gainOf(ffmpeg, clip, signal, CAREFUL_GAIN) : 0;
      return gain > 0 ? `${gain.toFixed(1)}dB` : "";
    });
    return clips.flatMap(({ place }, index) => {
      const from = sum(clips.slice(0, index).map((clip) => clip.place)) / fps;
      return volumes[index] ? [{ from, to: from + place / fps, volume: volumes[index] }] : [];
    });
  }

  /** All that is heard, in one file. */
  async function mixSound(film: Film, mix: Mix, request: StitchRequest, folder: string, work: Work) {
    if (mix.hasOwnSound) {
      const uneven = request.normalizeAudio ? film.clips : [];
      const gains = await sideBySide(uneven, (clip) => gainOf(ffmpeg, clip, work.signal));
      const softSeconds = numberWithin(request.audioCrossfadeMs, 0, 1000, 0) / 1000;
      await makePieces(film, OWN_SOUND, folder, (piece, file) =>
        ffmpeg.convert([...soundArgs(film, piece, gains, softSeconds), file], {
          ...BESIDE,
          signal: work.signal,
          seconds: piece.length / film.fps,
        }),
      );
    }
    const heard = mix.hasOwnSound && mix.music?.ducking ? await heardByMusic(film, request, work.signal) : [];
    await ffmpeg.convert([...mixArgs({ ...mix, heard }, played(OWN_SOUND)), SOUND], {
      ...BESIDE,
      ...work,
      cwd: folder,
      seconds: mix.seconds,
    });
  }

  return async function stitchClips(
    request: StitchRequest,
    work: Work = {},
  ): Promise<MadeFilm & StitchFacts> {
    const { film, mix } = await plan(request, work.signal);
    const { seconds } = mix;
    const audioMuxed = mix.hasOwnSound || Boolean(mix.track ?? mix.music);
    const onProgress = (share: number) => work.onProgress?.(share * MADE);
    // What takes longer tells how far it is.
    const [picture, sound] = isDrawnAlready(film) ? [{}, { onProgress }] : [{ onProgress }, {}];
    const folder = await temporaryFolder("stitch");
    try {
      const works = [
        (signal: AbortSignal) => makePicture(film, seconds, folder, { ...picture, signal }),
        async (signal: AbortSignal) => {
          if (audioMuxed) await mixSound(film, mix, request, folder, { ...sound, signal }).catch(failed);
        },
      ];
      (await together(works, work.signal)).throwFailure();
      const streams = [...played(PICTURE), ...(audioMuxed ? ["-i", SOUND] : []), "-c", "copy"];
      const made = await saveTimed(request.label || "stitch", ".mp4", (file) =>
        ffmpeg.convert([...streams, ...FAST_START, file], { cwd: folder, signal: work.signal, seconds }),
      );
      return {
        ...made,
        segments: film.clips.length,
        audioMuxed,
        audioSec: audioMuxed ? hundredths(trackSeconds(mix) - lackingSeconds(film)) : 0,
        shotDurations: film.clips.map(({ place }) => hundredths(place / film.fps)),
      };
    } finally {
      await removeWork(folder);
    }
  };
}
