import { type Ffmpeg, from } from "../../media/ffmpeg";
import { AAC, type Source } from "../bench";
import type { Clip, Stretch } from "./timeline";

export interface Mix {
  seconds: number;
  /** The clips' own sound is heard. */
  hasOwnSound: boolean;
  /** At which volume the music hears it: what is no speech not at all, a soft voice as a louder one. */
  heard?: { from: number; to: number; volume: string }[];
  track?: { source: Source; stretches: Stretch[] };
  /** Played once, it is not repeated to the end. */
  music?: { source: Source; volume: number; ducking: boolean; isOnce?: boolean };
}

export const RATE = 48_000;
export const LIMITER = "alimiter=limit=0.95:level=false";
const STEREO = `aresample=${RATE},aformat=sample_fmts=fltp:channel_layouts=stereo`;
/** In LUFS: what all clips are brought to, and below what a clip holds only noise. */
const LOUDNESS = -16;
const SILENCE = -55;
const MOST_GAIN = 20;
/** Music yields to soft speech with it, and not to the hiss of a quiet room. */
export const CAREFUL_GAIN = 10;
const DUCKING = "sidechaincompress=threshold=0.02:ratio=8:attack=20:release=350";

/** One gain for a whole clip, in dB: a level that followed the sound would swell in every pause. */
export async function gainOf(
  ffmpeg: Ffmpeg,
  { source, start, end, isSpoken }: Clip,
  signal?: AbortSignal,
  most = MOST_GAIN,
) {
  if (!source.hasSound) return 0;
  let loudness = SILENCE;
  const measure = `${STEREO},ebur128=metadata=1,ametadata=print:key=lavfi.r128.I:file=-`;
  const part = ["-ss", start.toFixed(3), "-t", (end - start).toFixed(3), ...from(source.file)];
  await ffmpeg.convert([...part, "-map", "0:a:0", "-af", measure, "-f", "null", "-"], {
    signal,
    quick: true,
    onLine(line) {
      loudness = Number(/r128\.I=(-?[\d.]+)/.exec(line)?.[1] ?? loudness);
    },
  });
  // Raised like speech, a quiet wind would be a storm.
  return loudness > SILENCE ? Math.min(isSpoken === false ? 0 : most, LOUDNESS - loudness) : 0;
}

/** The arguments that mix the sound of the whole film, all but the file. The clips' own is read as `own` says. */
export function mixArgs({ seconds, hasOwnSound, heard = [], track, music }: Mix, own: string[]): string[] {
  if (!track && !music) return [...own, ...AAC];
  const whole = `apad,atrim=end=${seconds.toFixed(4)}`;
  const inputs = hasOwnSound ? [...own] : [];
  const first = hasOwnSound ? 1 : 0;
  const graph: string[] = [];
  const voices: string[] = [];
  if (hasOwnSound) {
    graph.push(`[0:a:0]${STEREO},${whole}[own]`);
    voices.push("[own]");
  }
  for (const [index, { start, end, wait = 0 }] of track?.stretches.entries() ?? []) {
    if (track) inputs.push(...from(track.source.file));
    const late = wait > 0 ? `,adelay=${Math.round(wait * RATE)}S:all=1` : "";
    const part = `atrim=start=${start.toFixed(4)}:end=${end.toFixed(4)},asetpts=N/SR/TB${late}`;
    graph.push(
      `[${first + index}:a:0]aresample=${RATE}:async=1:first_pts=0,${STEREO},apad,${part}[part${index}]`,
    );
  }
  const count = track?.stretches.length ?? 0;
  if (track) {
    const parts = track.stretches.map((_, index) => `[part${index}]`).join("");
    graph.push(`${parts}concat=n=${count}:v=0:a=1,${whole}[track]`);
    voices.push("[track]");
  }
  if (voices.length > 1) graph.push(`${voices.join("")}amix=duration=first:normalize=0,${LIMITER}[voices]`);
  const spoken = voices.length > 1 ? "[voices]" : voices[0];
  if (music) {
    inputs.push(...(music.isOnce ? [] : ["-stream_loop", "-1"]), ...from(music.source.file));
    const fadeOut = `afade=t=out:st=${Math.max(0, seconds - 0.5).toFixed(4)}:d=0.5`;
    graph.push(
      `[${first + count}:a:0]${STEREO},asetpts=N/SR/TB,volume=${music.volume},${whole},${fadeOut}[music]`,
    );
  }
  if (music && spoken) {
    const [voice, under] = music.ducking ? ["[voice]", "[low]"] : [spoken, "[music]"];
    const levels = heard.map(
      ({ from, to, volume }) => `volume=${volume}:enable='between(t,${from.toFixed(3)},${to.toFixed(3)})',`,
    );
    const key = track ? "" : levels.join("");
    // The side chain must not end first, or the music would end with it.
    if (music.ducking)
      graph.push(`${spoken}asplit[voice][key]`, `[key]${key}apad[side]`, `[music][side]${DUCKING}[low]`);
    graph.push(`${voice}${under}amix=duration=first:normalize=0,${LIMITER}[all]`);
  }
  const result = music ? (spoken ? "[all]" : "[music]") : spoken;
  return [...inputs, "-filter_complex", graph.join(";"), "-map", result, ...AAC];
}
