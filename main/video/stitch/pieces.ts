import { from } from "../../media/ffmpeg";
import { nameColours, standardOf } from "../../media/film-colours";
import { H264 } from "../bench";
import { LIMITER, RATE } from "./sound";
import { type Clip, isOfShape, type Piece } from "./timeline";

export interface Film {
  clips: Clip[];
  fps: number;
  size: { width: number; height: number };
}

/** Holds a picture of any film, whatever its frame rate. */
const LAST_SECONDS = 1;

/** What is read of a clip for a piece, and how many frames of that come before it. */
function partOf({ clips, fps }: Film, { clip, offset }: Piece["of"][number], length: number) {
  const { source, start, end, speed } = clips[clip];
  // What lies beyond a clip's end is read from before it, so that there is a picture to hold.
  const first = Math.min(offset, Math.floor((Math.max(0, end - start - LAST_SECONDS) / speed) * fps));
  const lead = offset - first;
  const at = start + (first / fps) * speed;
  // A little more than needed: what is too much is cut off by the count of frames.
  const read = Math.min(((lead + length) / fps) * speed + 0.5, end - at);
  return { lead, input: ["-ss", at.toFixed(4), "-t", read.toFixed(4), ...from(source.file)] };
}

/** Clips that are encoded alike and shown whole are joined as they are: drawn again, they would only lose. */
export function isDrawnAlready({ clips, fps, size }: Film) {
  const [{ source: first }] = clips;
  return (
    first.encoding !== "" &&
    first.fps === fps &&
    first.width === size.width &&
    first.height === size.height &&
    clips.every(
      ({ source, start, place, fade, speed }) =>
        source.encoding === first.encoding &&
        source.fps === fps &&
        source.frames === place &&
        start + fade === 0 &&
        speed === 1,
    )
  );
}

export const copyArgs = ({ clips }: Film, { of: [{ clip }] }: Piece) => [
  ...from(clips[clip].source.file),
  ...["-map", "0:V:0", "-c", "copy"],
];

/** The arguments that draw the picture of one piece, all but the file. */
export function pictureArgs(film: Film, { of, length }: Piece): string[] {
  const { clips, fps, size } = film;
  const box = `${size.width}:${size.height}`;
  const inputs: string[] = [];
  const graph: string[] = [];
  // The film has one name for all of its clips.
  const isMixed = new Set(clips.map(({ source }) => source.colours.standard)).size > 1;
  const standard = isMixed ? standardOf(size.height) : "";
  const colours = `:out_range=tv${standard && `:out_color_matrix=${standard}`}`;

  for (const [index, part] of of.entries()) {
    const { source, speed } = clips[part.clip];
    const { lead, input } = partOf(film, part, length);
    inputs.push(...input);
    // Nobody wants a line of black along the side of a film.
    const fitted = isOfShape(source, size)
      ? `scale=${box}:flags=lanczos${colours}`
      : `scale=${box}:force_original_aspect_ratio=decrease:force_divisible_by=2:flags=lanczos${colours},pad=${box}:(ow-iw)/2:(oh-ih)/2`;
    const picture = [
      source.colours.filter,
      speed < 1 && `setpts=PTS/${speed}`,
      `fps=${fps}:start_time=0`,
      `${fitted},setsar=1,format=yuv420p`,
      standard && nameColours(standard),
      `tpad=stop_mode=clone:stop=-1,trim=start_frame=${lead}:end_frame=${lead + length}`,
      lead > 0 && `setpts=PTS-STARTPTS,fps=${fps}:eof_action=pass`,
      "settb=AVTB",
    ];
    graph.push(`[${index}:V:0]${picture.filter(Boolean).join()}[v${index}]`);
  }
  if (of.length > 1) graph.push(`[v0][v1]xfade=duration=${length / fps}:offset=0,format=yuv420p[v]`);
  const drawn = ["-filter_complex", graph.join(";"), "-map", of.length > 1 ? "[v]" : "[v0]"];
  return [...inputs, ...drawn, ...H264, "-frames:v", String(length), "-r", String(fps)];
}

/** The same for the clips' own sound, which fades out and in at a cut for so many seconds. */
export function soundArgs(film: Film, { of, length }: Piece, gains: number[], softSeconds: number): string[] {
  const { clips, fps } = film;
  const seconds = length / fps;
  const samples = (frames: number) => Math.round((frames / fps) * RATE);
  const inputs: string[] = [];
  const graph: string[] = [];
  for (const [index, part] of of.entries()) {
    const { clip, offset } = part;
    const { source, place, fade, speed } = clips[clip];
    const { lead, input } = partOf(film, part, length);
    inputs.push(...input);
    const soft = of.length === 1 ? Math.min(softSeconds, seconds / 2) : 0;
    const endsInCut = clip < clips.length - 1 && fade === 0 && offset + length === place;
    const heard = [
      source.hasSound
        ? `[${index}:a:0]aresample=${RATE}:async=1:first_pts=0`
        : `anullsrc=r=${RATE}:cl=stereo`,
      speed < 1 && `atempo=${speed}`,
      gains[clip] && `volume=${gains[clip].toFixed(1)}dB,${LIMITER}`,
      "aformat=sample_fmts=s16:channel_layouts=stereo,apad",
      `atrim=start_sample=${samples(lead)}:end_sample=${samples(lead) + samples(length)},asetpts=N/SR/TB`,
      soft && clip > 0 && offset === 0 && `afade=t=in:d=${soft}`,
      soft && endsInCut && `afade=t=out:st=${(seconds - soft).toFixed(4)}:d=${soft}`,
    ];
    graph.push(`${heard.filter(Boolean).join()}[a${index}]`);
  }
  if (of.length > 1) {
    const turn = (way: string) => `afade=t=${way}:d=${seconds}`;
    graph.push(`[a0]${turn("out")}[a2]`, `[a1]${turn("in")}[a3]`, "[a2][a3]amix=normalize=0[a]");
  }
  // Any other codec would put a little silence before each piece.
  const heard = ["-map", of.length > 1 ? "[a]" : "[a0]", "-c:a", "pcm_s16le"];
  return [...inputs, "-filter_complex", graph.join(";"), ...heard];
}
