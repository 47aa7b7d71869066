/*
 * Joins clips into one mp4 by drawing it in pieces with ffmpeg and then copying those pieces
 * together. A request is first turned into clips measured in frames, piecesOf cuts these into
 * plain stretches and fades, and pieceArgs draws the stretches one after another into a temporary
 * folder. The pieces share size, rate and streams, so the last step can copy the picture and
 * encode only the sound, mixed with the track if there is one. Clips and pieces point at each
 * other by index, so their order must not change in between.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { from, type Work } from "../media/ffmpeg";
import { AAC, type Bench, FAST_START, H264, need, type Source } from "./bench";

export interface StitchRequest {
  /**
   * In seconds of the source. Without an end after its start, a clip plays to the end of its
   * source.
   */
  clips: { url: string; start?: number; end?: number }[];
  /** A track under the whole film. */
  audioUrl?: string;
  keepClipAudio?: boolean;
  /** 0 follows the clips. */
  width?: number;
  height?: number;
  fps?: number;
  /** Seconds in which each clip fades into the next; 0 cuts. */
  transition?: number;
  label?: string;
}

interface Clip {
  source: Source;
  start: number;
  /** In frames of the whole film. */
  length: number;
}

/** A stretch of the film that is drawn in one go: out of one clip, or out of two while one fades into the next. */
export interface Piece {
  length: number;
  /**
   * Offsets are in frames from the clip's own start. In a fade the outgoing clip comes first,
   * since the graph fades from input 0 to input 1.
   */
  of: { clip: number; offset: number }[];
}

const RATE = 48_000;
const MAX_SIDE = 3840;
/** Drawing the pieces takes nearly all the time. */
const DRAWN = 0.95;

/** All lengths are in frames, so that picture and sound of a hundred clips still end together. */
export function piecesOf(lengths: number[], fade: number): Piece[] {
  // Entry i is the fade between clips i and i + 1. Half of either clip is the most it may take, so
  // a clip's two fades never overlap and no body gets a negative length.
  const fades = lengths
    .slice(1)
    .map((length, index) => Math.min(fade, Math.floor(length / 2), Math.floor(lengths[index] / 2)));
  // Lengths 90 and 40 with a fade of 30 give a fade of 20, thus pieces of 70, 20 and 20 frames:
  // 110 in all, as the shared frames count once.
  return lengths.flatMap((length, clip) => {
    const before = fades[clip - 1] ?? 0;
    const after = fades[clip] ?? 0;
    const body = { length: length - before - after, of: [{ clip, offset: before }] };
    const joint = {
      length: after,
      of: [
        { clip, offset: length - after },
        { clip: clip + 1, offset: 0 },
      ],
    };
    // The last clip's joint names a clip that does not exist, but its length is 0, so it is
    // dropped here along with bodies used up by their fades.
    return [body, joint].filter((piece) => piece.length > 0);
  });
}

/** The largest clip of the first one's shape; a side that was asked for rules. */
export function frameSize(sources: Pick<Source, "width" | "height">[], { width = 0, height = 0 } = {}) {
  const ratio = sources[0].width / sources[0].height;
  // Shapes within 2% count as the same. The first clip matches itself, so the list is not empty.
  const alike = sources.filter((one) => Math.abs(one.width / one.height / ratio - 1) < 0.02);
  const largest = Math.min(MAX_SIDE, Math.max(...alike.map((one) => one.width)));
  const wide = width || (height ? height * ratio : largest);
  // yuv420p halves the colour planes, which needs even sides.
  const even = (side: number) => Math.min(MAX_SIDE, Math.max(16, Math.round(side / 2) * 2));
  return { width: even(wide), height: even(height || wide / ratio) };
}

const concatLine = (name: string) => `file '${name}'\n`;

/** Joins clips of any size, rate and format into one film. */
export function createStitch({ ffmpeg, open, openFilm, saveTimed }: Bench) {
  return async function stitchClips(request: StitchRequest, { signal, onProgress }: Work = {}) {
    const fps = Math.min(60, Math.max(1, Number(request.fps) || 30));
    const clips: Clip[] = [];
    for (const { url, start = 0, end = 0 } of request.clips) {
      const source = await openFilm(url);
      // A start at or past the source's end falls back to 0.
      const begin = start < source.seconds ? Math.max(0, start) : 0;
      const finish = end > begin ? Math.min(end, source.seconds) : source.seconds;
      const length = Math.round((finish - begin) * fps);
      need(length > 0, "读不到其中一段视频的时长", "NO_DURATION", "确认它能正常播放后再试");
      clips.push({ source, start: begin, length });
    }
    need(clips.length > 0, "没有要拼接的视频", "EMPTY_MEDIA");
    const track = request.audioUrl ? await open(request.audioUrl) : undefined;
    need(!track || track.hasSound, "选作音轨的素材没有声音", "NO_AUDIO");
    // One clip with sound is enough: the others then get silence, because joined pieces need the
    // same streams.
    const hasOwnSound = request.keepClipAudio !== false && clips.some(({ source }) => source.hasSound);

    const size = frameSize(
      clips.map(({ source }) => source),
      request,
    );
    const fade = Math.round(Math.max(0, Number(request.transition) || 0) * fps);
    const pieces = piecesOf(
      clips.map(({ length }) => length),
      fade,
    );
    const total = pieces.reduce((sum, { length }) => sum + length, 0);

    function pieceArgs({ of, length }: Piece): string[] {
      const seconds = length / fps;
      const samples = Math.round(seconds * RATE);
      const inputs = of.flatMap(({ clip, offset }) => {
        const { source, start } = clips[clip];
        // A little more than needed: what is too much is cut off by the count of frames.
        const read = ["-ss", (start + offset / fps).toFixed(4), "-t", (seconds + 0.5).toFixed(4)];
        return [...read, ...from(source.file)];
      });
      const box = `${size.width}:${size.height}`;
      // The rate is set first so that trim counts frames of the film. A source that runs short
      // holds its last picture, and the shared time base is what xfade asks of its two inputs.
      const picture = [
        `fps=${fps}:start_time=0`,
        `scale=${box}:force_original_aspect_ratio=decrease:force_divisible_by=2:flags=lanczos`,
        `pad=${box}:(ow-iw)/2:(oh-ih)/2,setsar=1,format=yuv420p`,
        `tpad=stop_mode=clone:stop=-1,trim=end_frame=${length},settb=AVTB`,
      ].join();
      const sound = (clip: number, input: number) =>
        clips[clip].source.hasSound
          ? `[${input}:a:0]aresample=${RATE}:async=1:first_pts=0,aformat=sample_fmts=s16:channel_layouts=stereo,apad,atrim=end_sample=${samples}`
          : `anullsrc=r=${RATE}:cl=stereo,aformat=sample_fmts=s16,atrim=end_sample=${samples}`;
      const graph = of.flatMap(({ clip }, input) => [
        `[${input}:V:0]${picture}[v${input}]`,
        ...(hasOwnSound ? [`${sound(clip, input)}[a${input}]`] : []),
      ]);
      if (of.length > 1) {
        graph.push(`[v0][v1]xfade=duration=${seconds}:offset=0,format=yuv420p[v]`);
        const turn = (way: string) => `afade=t=${way}:d=${seconds}`;
        if (hasOwnSound) {
          graph.push(`[a0]${turn("out")}[a2]`, `[a1]${turn("in")}[a3]`, "[a2][a3]amix=normalize=0[a]");
        }
      }
      const [v, a] = of.length > 1 ? ["[v]", "[a]"] : ["[v0]", "[a0]"];
      // PCM adds no encoder padding, which would be heard as gaps where pieces meet.
      const audio = hasOwnSound ? ["-map", a, "-c:a", "pcm_s16le"] : [];
      const count = ["-frames:v", String(length), "-r", String(fps)];
      return [...inputs, "-filter_complex", graph.join(";"), "-map", v, ...audio, ...H264, ...count];
    }

    /** The track is as long as the picture, whatever its own length. */
    function soundArgs(): string[] {
      const end = (total / fps).toFixed(4);
      if (!track) return hasOwnSound ? ["-map", "0:a:0", ...AAC] : [];
      const under = `[1:a:0]aresample=${RATE},apad,atrim=end=${end}`;
      // Unscaled, the sum of both sounds can exceed full level, hence the limiter.
      const mixed = `${under}[t];[0:a:0][t]amix=duration=first:normalize=0,alimiter=limit=0.95:level=false`;
      return ["-filter_complex", `${hasOwnSound ? mixed : under}[a]`, "-map", "[a]", ...AAC];
    }

    const folder = await mkdtemp(join(tmpdir(), "kelvo-stitch-"));
    try {
      const names: string[] = [];
      let drawn = 0;
      for (const [index, piece] of pieces.entries()) {
        names.push(`piece-${index}.mov`);
        await ffmpeg
          .convert([...pieceArgs(piece), join(folder, names[index])], {
            signal,
            seconds: piece.length / fps,
            onProgress: (share) => onProgress?.(((drawn + share * piece.length) / total) * DRAWN),
          })
          .catch((error) => {
            // Errors that carry a code pass unchanged; others are told with the clip's number,
            // counted from 1.
            if (error.code) throw error;
            const which = `第 ${piece.of[0].clip + 1} 段视频处理失败`;
            need(false, which, "FFMPEG_FAILED", error.message);
          });
        drawn += piece.length;
      }
      // Bare names suffice, as ffmpeg looks them up beside the list.
      await writeFile(join(folder, "list.txt"), names.map(concatLine).join(""));
      const film = await saveTimed(request.label || "stitch", ".mp4", (file) => {
        const list = ["-f", "concat", "-i", join(folder, "list.txt")];
        const inputs = [...list, ...(track ? from(track.file) : [])];
        const picture = ["-map", "0:v:0", "-c:v", "copy"];
        return ffmpeg.convert([...inputs, ...picture, ...soundArgs(), ...FAST_START, file], {
          signal,
          seconds: total / fps,
        });
      });
      return { ...film, segments: clips.length, audioMuxed: hasOwnSound || track !== undefined };
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  };
}
