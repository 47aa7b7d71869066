/*
 * Turns a reference recording, given as a data address, bare base64, a media address, a file
 * address or an absolute path, into a data address. Inline audio is measured without decoding it,
 * and files are measured before they are read, both against one limit. Web addresses are refused,
 * not fetched.
 */
import { readFile, stat } from "node:fs/promises";
import { basename, extname, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";
import { MiraboError } from "./errors";
import { toDataUrl } from "./image-compression";
import { AUDIO_MIME_BY_EXT } from "./references";

const MAX_BYTES = 20 * 1024 * 1024;

export const decodedBytes = (base64: string) => {
  // Four characters hold three bytes, less one for each padding sign: `AAA=` gives 3 - 1 = 2.
  // Whitespace must be gone first, since the length counts it.
  const padding = base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0;
  return Math.floor((base64.length * 3) / 4) - padding;
};

const tooLarge = () => new MiraboError("单段参考音频不能超过 20 MB", { code: "AUDIO_REFERENCE_TOO_LARGE" });
const notFound = () => new MiraboError("无法读取参考音频文件", { code: "AUDIO_REFERENCE_NOT_FOUND" });

function fileOf(value: string, mediaDir: string): string | undefined {
  if (/^kelvo-media:/i.test(value)) {
    return join(mediaDir, basename(decodeURIComponent(new URL(value).pathname)));
  }
  if (/^file:/i.test(value)) return fileURLToPath(value);
  return isAbsolute(value) ? value : undefined;
}

/** A reference recording in the one form that the gateway takes: its bytes in a data address. */
export async function resolveAudioData(reference: unknown, mediaDir: string): Promise<string> {
  const value = String(reference ?? "").trim();
  if (!value) throw new MiraboError("缺少参考音频", { code: "BAD_REQUEST" });

  const inline = /^data:audio\/[^;,]+;base64,/i.exec(value);
  // Bare base64 has to be longer than 128 characters, so that a shorter string is still tried as a
  // path.
  if (inline || (value.length > 128 && /^[a-z0-9+/=\s]+$/i.test(value))) {
    const base64 = value.slice(inline?.[0].length ?? 0).replace(/\s+/g, "");
    if (decodedBytes(base64) > MAX_BYTES) throw tooLarge();
    return inline ? value : `data:audio/wav;base64,${base64}`;
  }
  if (/^https?:/i.test(value)) {
    throw new MiraboError("请先下载并上传参考音频文件", { code: "AUDIO_REFERENCE_URL_UNSUPPORTED" });
  }
  let file: string | undefined;
  try {
    file = fileOf(value, mediaDir);
  } catch {
    // An address that names no file.
  }
  const size = file && (await stat(file).catch(() => undefined))?.size;
  if (!file || size === undefined) throw notFound();
  if (Number(size) > MAX_BYTES) throw tooLarge();
  const bytes = await readFile(file).catch(() => Promise.reject(notFound()));
  return toDataUrl(bytes, AUDIO_MIME_BY_EXT[extname(file).toLowerCase()] ?? "audio/wav");
}
