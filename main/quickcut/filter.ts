// A timeline as ffmpeg's filter graph.
import { captionLines } from "../../common/quickcut/caption-lines";
import { CAPTION, type Clip, captionSize, FPS, normalizeClip, ratioOf } from "../../common/quickcut/clips";
import { byStart, clipLength, MIN_LEN, type Ratio, rawClips } from "../../common/quickcut/timeline";
import { fieldsOf, tenths } from "../../common/values";
import { standardOf } from "../media/film-colours";
import type { Words } from "../media/text-picture";

export const BACKGROUND = "0x0d0f12";
const HALF_FRAME = 0.5 / FPS;

export const lengthOf = (clip: Clip) => Math.max(MIN_LEN, clipLength(clip));
const endOf = (clip: Clip) => clip.start + lengthOf(clip);
export const time = (seconds: number) => seconds.toFixed(3);

/** A decoder that begins in the middle of a sound is silent for its first frames, so it begins a little earlier. */
export const leadOf = ({ kind, in: from }: Clip) => (kind === "audio" ? Math.min(from, 0.25) : 0);
/** All alike, or the mix would take the first one's: a voice's single channel and dull 24 kHz. */
const STEREO = "aresample=48000:first_pts=0,pan=stereo|FL<FL+.7FC+.7BL+.7SL|FR<FR+.7FC+.7BR+.7SR";

export type Cut = ReturnType<typeof normalizeTimeline>;

export function normalizeTimeline(timeline: unknown) {
  const { tracks, ratio } = fieldsOf(timeline);
  const clips = (id: string) => rawClips(tracks, id).map(normalizeClip).sort(byStart);
  const video = clips("v1").filter(({ src, kind }) => src && (kind === "video" || kind === "image"));
  const audio = clips("a1").filter(({ src, kind }) => src && kind === "audio");
  const text = clips("t1").filter((clip) => clip.text.trim());
  const end = Math.max(0, ...[...video, ...audio, ...text].map(endOf));
  return { video, audio, text, end, duration: Math.max(1, tenths(end)), ratio: ratioOf(ratio) };
}

/** In whole frames: a cut between two frames would show the background for one. */
function framesOf(clip: Clip, cut: Cut): [number, number] {
  const end = endOf(clip);
  const next = cut.video.find(({ start }) => start > end && start - end < HALF_FRAME);
  const last = cut.end - end < HALF_FRAME ? Math.max(end, tenths(cut.end)) : (next?.start ?? end);
  return [Math.round(clip.start * FPS), Math.round(last * FPS)];
}

/** What a clip's file is like, as far as the graph depends on it. */
export interface Look {
  hasSound: boolean;
  /** Nothing beneath it can show through. */
  isOpaque: boolean;
  /** The filter that reads them. */
  colours: string;
}

/**
 * What a film says of its colours, fields and subtitles is not true of the whole. New versions of ffmpeg would also
 * convert what is named into what is not.
 */
const NAMELESS =
  "setparams=field_mode=prog:range=unspecified:color_primaries=unknown:color_trc=unknown:colorspace=unknown,sidedata=delete";

/** The clip's own pictures at the film's size. */
function fitted(clip: Clip, { w, h }: Ratio, { colours }: Look): string {
  return [
    colours,
    // A still's one frame is held.
    clip.kind === "image" ? "trim=end_frame=1" : `fps=${FPS}:start_time=0`,
    `scale=${w}:${h}:force_original_aspect_ratio=decrease:force_divisible_by=2:out_color_matrix=${standardOf(h)}:out_range=tv`,
    `pad=${w}:${h}:(ow-iw)/2:(oh-ih)/2:color=${BACKGROUND}`,
    `${NAMELESS},setsar=1,settb=1/${FPS},setpts=PTS-STARTPTS`,
  ].join();
}

/**
 * The background, and over it the clips. An overlay costs every frame of the film, so clips that follow each other are
 * joined, with the gaps between them, and only what begins before another's end is laid over it.
 */
function pictureChains(cut: Cut, size: Ratio, lookOf: (clip: Clip) => Look): [string[], string] {
  const ground = `color=c=${BACKGROUND}:s=${size.w}x${size.h}:r=${FPS},format=yuv420p`;
  const pieces: string[] = [];
  const joined: string[] = [];
  const laid: string[] = [];
  let joinedTo = 0;
  let reached = 0;
  let picture = "[joined]";
  for (const [index, clip] of cut.video.entries()) {
    const [first, last] = framesOf(clip, cut);
    const own = `[${index + 1}:v]${fitted(clip, size, lookOf(clip))}`;
    if (first < reached) {
      const shown = [first, last].map((frame) => time(frame / FPS - HALF_FRAME)).join();
      const over = `overlay=0:0:eof_action=repeat:enable='between(t,${shown})'`;
      laid.push(`${own}+${first}[v${index}]`, `${picture}[v${index}]${over}[bg${index}]`);
      picture = `[bg${index}]`;
    } else {
      const gap = first - joinedTo;
      const opaque = lookOf(clip).isOpaque
        ? `${own},`
        : `${own}[own${index}];\n${ground}[under${index}];\n[under${index}][own${index}]overlay=shortest=1,`;
      // One frame more before it: a clip that begins after its film's last picture has none to hold.
      const held = `tpad=start=${gap + 1}:color=${BACKGROUND},tpad=stop=-1:stop_mode=clone`;
      const part = `trim=start_frame=1:end_frame=${1 + gap + last - first},setpts=N`;
      pieces.push(`${opaque}format=yuv420p,${held},${part}[v${index}]`);
      joined.push(`[v${index}]`);
      joinedTo = last;
    }
    reached = Math.max(reached, last);
  }
  const background = "[0:v]format=yuv420p[bg]";
  if (joined.length === 0) return [[background], "[bg]"];
  const join = `${joined.join("")}[rest]concat=n=${joined.length + 1},fps=${FPS}[row]`;
  // ffmpeg begins the graph anew where a film changes its size; the background's time goes on.
  const timed = "[bg][row]streamselect=inputs=2:map=1[joined]";
  return [[background, ...pieces, `${ground}[rest]`, join, timed, ...laid], picture];
}

const whenShown = (clip: Clip) => `enable='between(t,${time(clip.start)},${time(endOf(clip))})'`;

/** Not drawn by ffmpeg itself: not every one can, and each sets lines and signs in its own way. */
function caption(clip: Clip, index: number, film: Ratio) {
  const size = Math.max(10, Math.round(captionSize(clip.fontSize, film.h)));
  const border = Math.round(size * CAPTION.border);
  const y = {
    top: `H*${CAPTION.top}-${border}`,
    center: "(H-h)/2",
    bottom: `H*${CAPTION.bottom}-h+${border}`,
  }[clip.align];
  const file = `text-${index}.png`;
  const words: Words = {
    // As in the preview, a last Enter begins no line.
    text: captionLines(clip, film).join("\n").replace(/\n$/, ""),
    size,
    lineHeight: size * (1 + CAPTION.lineSpacing),
    color: clip.color,
    border,
    ground: clip.bg ? CAPTION.boxOpacity : 0,
  };
  // With threads for each, some hundred captions would have thousands.
  const source = `movie=${file}:threads=1,scale=out_color_matrix=${standardOf(film.h)}:out_range=tv:threads=1,${NAMELESS}`;
  return { file, words, source, filter: `overlay=x=(W-w)/2:y=${y}:${whenShown(clip)}` };
}

/** Input 0 is the background; the pictures follow, then the sounds. */
export function buildFilter(cut: Cut, size: Ratio, lookOf: (clip: Clip) => Look) {
  let [statements, picture] = pictureChains(cut, size, lookOf);

  const sounds: string[] = [];
  for (const [index, clip] of [...cut.video, ...cut.audio].entries()) {
    if (!lookOf(clip).hasSound || clip.muted || clip.volume === 0) continue;
    const part = `atrim=${time(leadOf(clip))}:${time(leadOf(clip) + lengthOf(clip))},asetpts=PTS-STARTPTS`;
    const filters = `${STEREO},${part},volume=${time(clip.volume)},adelay=${Math.round(clip.start * 1000)}:all=1`;
    sounds.push(`[a${sounds.length}]`);
    statements.push(`[${index + 1}:a]${filters}${sounds.at(-1)}`);
  }

  const captions = cut.text.map((clip, index) => caption(clip, index, size));
  for (const [index, { source, filter }] of captions.entries()) {
    statements.push(`${source}[words${index}]`, `${picture}[words${index}]${filter}[vt${index}]`);
    picture = `[vt${index}]`;
  }

  if (sounds.length > 1) {
    statements.push(
      `${sounds.join("")}amix=inputs=${sounds.length}:normalize=0:dropout_transition=0,alimiter=limit=0.95:level=0[aout]`,
    );
  }
  return {
    graph: `${statements.join(";\n")}\n`,
    captions,
    picture,
    sound: sounds.length > 1 ? "[aout]" : sounds.at(0),
  };
}
