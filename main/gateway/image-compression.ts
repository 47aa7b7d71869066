import { readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { runProgram } from "../base/run-program";
import { removeWork, temporaryFolder } from "../base/work-files";

export interface ImageBudget {
  maxBytes: number;
  maxSide: number;
}

const COMPRESS_CACHE_MAX = 48;
const FFMPEG_MS = 30_000;

export const toDataUrl = (bytes: Uint8Array, type: string) =>
  `data:${type};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64")}`;

/**
 * Phones only note which side of a photo is up. Not every model reads the note, and what the user has painted over
 * lies on the photo as it is seen.
 */
export async function upright(photo: Uint8Array, type: string): Promise<Uint8Array> {
  const format = type === "image/jpeg" ? "jpeg" : type === "image/webp" ? "webp" : undefined;
  if (!format) return photo;
  try {
    const { default: sharp } = await import("../../host/sharp");
    const { orientation = 1 } = await sharp(photo).metadata();
    return orientation > 1
      ? await sharp(photo).autoOrient().toFormat(format, { quality: 92 }).toBuffer()
      : photo;
  } catch {
    return photo;
  }
}

/** From the best looking to the smallest; transparency is given up only when it does not fit. */
const attempts = (alpha: boolean, maxSide: number) => [
  alpha ? { png: true, side: maxSide } : { quality: 88, side: maxSide },
  { quality: 84, side: Math.min(maxSide, 2048) },
  { quality: 76, side: Math.min(maxSide, 1440) },
];

/** Shrinks reference images to a budget; an unchanged file with the same budget is shrunk once. */
export function createImageCompression(ffmpegPath: () => string) {
  const compressed = new Map<string, string>();
  const running = new Map<string, Promise<string>>();

  function rememberCompressed(key: string, result: string) {
    compressed.delete(key);
    compressed.set(key, result);
    if (compressed.size > COMPRESS_CACHE_MAX) compressed.delete(compressed.keys().next().value!);
  }

  /** The picture library reads no BMP. ffmpeg is held to that format: others can name further files. */
  async function readable(bytes: Uint8Array): Promise<Uint8Array> {
    if (Buffer.from(bytes.subarray(0, 2)).toString("latin1") !== "BM") return bytes;
    const folder = await temporaryFolder("ref");
    try {
      const [input, output] = [join(folder, "in"), join(folder, "out.png")];
      await writeFile(input, bytes);
      const args = ["-y", "-f", "bmp_pipe", "-i", input, "-frames:v", "1", output];
      await runProgram(ffmpegPath(), args, { timeout: FFMPEG_MS });
      return await readFile(output);
    } finally {
      await removeWork(folder);
    }
  }

  /** Answers the original when nothing smaller comes out; the budget is a target, not a promise. */
  async function compress(original: Uint8Array, type: string, { maxBytes, maxSide }: ImageBudget) {
    let best = { bytes: await upright(original, type), type };
    try {
      // Loaded at the first picture: a start needs none.
      const { default: sharp } = await import("../../host/sharp");
      const source = await readable(original);
      const { format, hasAlpha } = await sharp(source).metadata();
      for (const { png, quality, side } of attempts(format === "png" && hasAlpha === true, maxSide)) {
        const scaled = sharp(source, { failOn: "none" })
          .autoOrient()
          .resize(side, side, { fit: "inside", withoutEnlargement: true });
        const output = png ? scaled.png() : scaled.flatten({ background: "white" }).jpeg({ quality });
        const bytes = await output.toBuffer();
        if (bytes.length < best.bytes.length || !best.type.startsWith("image/"))
          best = { bytes, type: png ? "image/png" : "image/jpeg" };
        if (best.bytes.length <= maxBytes) break;
      }
    } catch {
      // A picture that nothing here can read goes as it is; the gateway decides.
    }
    return toDataUrl(best.bytes, best.type);
  }

  /** Shares one compression among all who need the same file with the same budget. */
  async function compressFile(
    file: string,
    type: string,
    budget: ImageBudget,
    read: () => Promise<Uint8Array>,
  ) {
    const { mtimeMs, size } = await stat(file);
    const key = [file, Math.trunc(mtimeMs), size, budget.maxBytes, budget.maxSide].join("|");
    const known = compressed.get(key);
    if (known !== undefined) {
      rememberCompressed(key, known);
      return known;
    }
    let run = running.get(key);
    if (!run) {
      run = read()
        .then((bytes) => compress(bytes, type, budget))
        .finally(() => running.delete(key));
      running.set(key, run);
    }
    const result = await run;
    rememberCompressed(key, result);
    return result;
  }

  return { compress, compressFile };
}
