// What the editor needs to draw a clip before it plays: its length and size, a strip of frames, its loudness.
import { createHash } from "node:crypto";
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { assetKind, even } from "../../common/quickcut/clips";
import type { Analysis, Sprite } from "../../common/quickcut/messages";
import { asNumber, clamp, fieldsOf, listOf, reasonOf, trimmedText } from "../../common/values";
import { MediaError } from "../media/errors";
import { type Film, from } from "../media/ffmpeg";
import { FOR_JPEG } from "../media/film-colours";
import type { Materials } from "../media/material";
import { type ExporterOptions, requireFfmpeg } from "./exporter";

interface Options extends Pick<ExporterOptions, "ffmpeg" | "pictures" | "log"> {
  mediaDir(): string;
  materials: Pick<Materials, "withMaterial">;
}

const STRIP_MS = 25_000;
const SAMPLES_MS = 20_000;
/** Of a longer film only the key frames are looked at: to decode all of it takes minutes. */
const SHORT_FILM_SECONDS = 60;
const NOTHING: Analysis = {
  duration: 0,
  width: 0,
  height: 0,
  hasAudio: false,
  sprite: null,
  peaks: [],
  cached: false,
};

/** Of 16-bit samples. The loudest slice is 100, unless all of it is very quiet. */
export function extractWaveformPeaks(bytes: Buffer, slices = 64): number[] {
  // Zero or NaN falls back to 64 slices, and a negative number gives one.
  const count = Math.max(1, Math.round(slices) || 64);
  // Two bytes make a sample; an odd last byte is ignored.
  const samples = bytes.length >> 1;
  if (samples === 0) return [];
  const peaks = Array.from({ length: count }, (_, slice) => {
    const first = Math.floor((slice * samples) / count);
    // Each slice reads at least one sample, so with fewer samples than slices neighbours share
    // them.
    const end = Math.max(first + 1, Math.floor(((slice + 1) * samples) / count));
    // Long slices are sampled, not read in full: 6,400 samples give a step of 100 and 64 reads. No
    // slice takes more than 127.
    const step = Math.max(1, (end - first) >> 6);
    let peak = 0;
    for (let at = first; at < end; at += step)
      peak = Math.max(peak, Math.abs(bytes.readInt16LE(at * 2)) / 32_768);
    return peak;
  });
  // The floor keeps near silence low and avoids dividing by zero: peaks of 0.03 and 0.06 become 20
  // and 40, not 50 and 100.
  const reference = Math.max(0.15, ...peaks);
  return peaks.map((peak) => Math.round((peak / reference) * 100));
}

/**
 * Picks the strip's layout from the film's length and shape. Ten seconds of 1920x1080 give 12
 * frames, 84 high and 149 wide before the width is made even; 1080x1920 gives 136 high and 77
 * wide. An unknown size counts as 16:9.
 */
function spriteOf({ seconds, width, height }: Film): Sprite {
  const aspect = width && height ? width / height : 16 / 9;
  const frameH = aspect >= 1 ? 84 : 136;
  const frameW = even(clamp(Math.round(frameH * aspect), 48, 160));
  return { cols: clamp(Math.round(seconds * 1.2), 4, 40), frameW, frameH, duration: seconds };
}

const withPicture = (sprite: Sprite, jpeg: Buffer) => ({
  ...sprite,
  dataUrl: `data:image/jpeg;base64,${jpeg.toString("base64")}`,
});

/**
 * Rejects when the record is missing or unreadable, which the caller takes as a miss. An empty
 * picture file is a miss too, while a record without a sprite is complete and needs no picture.
 */
async function cachedAt(base: string): Promise<Analysis | undefined> {
  const record = fieldsOf(JSON.parse(await readFile(`${base}.json`, "utf8")));
  const sprite = asNumber(fieldsOf(record.sprite).cols) > 0 ? (record.sprite as Sprite) : null;
  const jpeg = sprite && (await readFile(`${base}.jpg`));
  if (jpeg?.length === 0) return undefined;
  return {
    duration: asNumber(record.duration),
    width: asNumber(record.width),
    height: asNumber(record.height),
    hasAudio: !!record.hasAudio,
    sprite: sprite && jpeg && withPicture(sprite, jpeg),
    peaks: listOf(record.peaks).map(asNumber),
    cached: true,
  };
}

export function createMediaAnalyzer({ mediaDir, materials, ffmpeg, pictures, log }: Options) {
  const running = new Map<string, Promise<Analysis>>();

  /** Empty when it fails. */
  async function printed(what: string, args: string[], limit: number): Promise<Buffer> {
    const chunks: Uint8Array[] = [];
    const work = {
      quick: true,
      signal: AbortSignal.timeout(limit),
      onBytes: (bytes: Uint8Array) => void chunks.push(bytes),
    };
    try {
      // "pipe:1" sends the result to standard output, where onBytes gathers it. A timeout ends in
      // the catch like other failures, so callers see an empty buffer.
      await ffmpeg.convert([...args, "pipe:1"], work);
      return Buffer.concat(chunks);
    } catch (error) {
      log(`[quickcut] ${what} 提取失败 ${reasonOf(error)}`);
      return Buffer.alloc(0);
    }
  }

  function strip(file: string, { colours }: Film, { cols, frameW, frameH, duration }: Sprite) {
    // The extra 0.4 lets rounding fall on the side of a full strip: 12 columns over 10 seconds
    // give 1.2400 frames a second, about 12.4 in all.
    const rate = ((cols + 0.4) / Math.max(0.2, duration)).toFixed(4);
    const isLong = duration > SHORT_FILM_SECONDS;
    // The last key frame stands for all that follows it.
    const filters = `${colours.filter},${isLong ? "tpad=stop=-1:stop_mode=clone," : ""}fps=${rate},scale=${frameW}:${frameH}:flags=fast_bilinear:${FOR_JPEG},tile=${cols}x1`;
    // Skipping frames is a decoder option, so it has to come before the input it applies to.
    const reading = [...(isLong ? ["-skip_frame", "nokey"] : []), ...from(file)];
    // One tiled picture is the whole output. The limit of one frame also ends the run for a long
    // film, whose cloned last frame would otherwise go on without end.
    const drawing = ["-vf", filters, "-frames:v", "1", "-q:v", "7", "-f", "mjpeg"];
    return printed("sprite", [...reading, ...drawing], STRIP_MS);
  }

  async function analyzeFile(src: string, kind: string, file: string): Promise<Analysis> {
    const { size, mtimeMs } = await stat(file);
    const folder = join(mediaDir(), ".qc-cache");
    // Size and modification time are part of the name, so a file that has changed gets a new cache
    // entry.
    const base = join(
      folder,
      createHash("sha1")
        .update(`${src}|${size}|${Math.floor(mtimeMs)}`)
        .digest("hex")
        .slice(0, 16),
    );
    const known = await cachedAt(base).catch(() => undefined);
    if (known) return known;

    const film = await ffmpeg.inspect(file).catch(() => undefined);
    if (!film) return NOTHING;
    // A picture's measured size goes before the one ffmpeg reports, which serves when measuring
    // gives nothing.
    const { width, height } = (kind === "image" && (await pictures.measure(file))) || film;
    const duration = film.seconds;
    const sprite = kind === "video" && duration > 0 ? spriteOf(film) : null;
    // A sound may end before its picture.
    const whole = ["-af", `apad=whole_dur=${duration}`];
    const isHeard = duration > 0 && (kind === "audio" || (kind === "video" && film.hasSound));
    // Both runs go side by side. What isn't wanted passes through as null or false, and what
    // failed is an empty buffer; the checks below rely on that difference.
    const [jpeg, samples] = await Promise.all([
      sprite && strip(file, film, sprite),
      isHeard &&
        printed(
          "waveform",
          [...from(file), "-vn", ...whole, "-ac", "1", "-ar", "2000", "-f", "s16le"],
          SAMPLES_MS,
        ),
    ]);
    // Twelve slices a second, from 24 to 320: ten seconds give 120. As the sound was padded to the
    // film's length, a slice stands for the same moment in both, even if the sound stops at second
    // six.
    const peaks = samples ? extractWaveformPeaks(samples, clamp(Math.round(duration * 12), 24, 320)) : [];
    const record = { duration, width, height, hasAudio: film.hasSound, sprite, peaks };

    // What failed this time is tried again the next.
    if (jpeg?.length !== 0 && (!isHeard || peaks.length > 0)) {
      // The picture is written before the record, because reading starts from the record: an
      // interrupted first save then leaves no record without its picture. A failed save costs just
      // the cache, not the result.
      await mkdir(folder, { recursive: true })
        .then(() => (jpeg ? writeFile(`${base}.jpg`, jpeg) : undefined))
        .then(() => writeFile(`${base}.json`, JSON.stringify(record)))
        .catch(() => undefined);
    }
    return { ...record, sprite: sprite && jpeg?.length ? withPicture(sprite, jpeg) : null, cached: false };
  }

  async function analyze(src: string, kind: string): Promise<Analysis> {
    if (!src) throw new Error("素材地址为空");
    requireFfmpeg(ffmpeg);
    const analysis = await materials.withMaterial(src, (file) => analyzeFile(src, kind, file));
    if (!analysis) throw new MediaError("媒体文件已被移动或删除", "NOT_FOUND");
    return analysis;
  }

  function analyzeMedia(request: unknown): Promise<Analysis> {
    const [src, kind] = [trimmedText(fieldsOf(request).src), assetKind(fieldsOf(request).kind)];
    const key = `${kind} ${src}`;
    // Requests for the same kind and source share one run while it lasts. The entry goes when it
    // settles, also after an error, so a later request starts anew.
    const pending = running.get(key) ?? analyze(src, kind).finally(() => running.delete(key));
    running.set(key, pending);
    return pending;
  }

  return { analyzeMedia };
}
