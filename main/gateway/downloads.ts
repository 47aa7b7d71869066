import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { failureOf } from "../../common/values";
import { type Delay, startDeadline } from "./deadline";
import { directFetch } from "./direct-fetch";
import { cancelled, isAbortLikeError, MiraboError } from "./errors";
import { answeredAt, describeNetworkError, loggedAddress, type ResilientFetch } from "./network";
import type { MediaFolder, SavedMediaFile } from "./types";
import { isWholeFile, tellsLength } from "./whole-file";

export interface DownloadsOptions {
  userData: string;
  saveMedia: MediaFolder["saveMedia"];
  resilientFetch: ResilientFetch;
  attempts: number;
  delay: Delay;
  warn: (line: string) => void;
}

const HINT = "网络波动导致结果图下载失败";
const failed = (message: string, reply?: Response) =>
  new MiraboError(message, {
    code: "DOWNLOAD_FAILED",
    status: reply?.status,
    answeredAt: reply && answeredAt(reply),
  });

/** A network's sign-in page or a proxy's error, in place of the file. Raw sound may begin with any byte, but is no text. */
function isWebPage(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 256)).trimStart();
  if (/[\0-\b\x0e-\x1f]|<svg/i.test(start)) return false;
  return /^(?:<[!a-z]|\{\s*["}]|\[\s*[{"\]])/i.test(start);
}

/** Fetches paid results into the media folder: they exist only once, so a passing failure is tried again. */
export function createDownloads({
  userData,
  saveMedia,
  resilientFetch,
  attempts,
  delay,
  warn,
}: DownloadsOptions) {
  const logs = join(userData, "logs");

  function logMediaDownloadError(stage: string, address: string, detail: unknown) {
    const text = String(detail || "unknown").slice(0, 400);
    const line = `[${new Date().toISOString()}] [${stage}] ${loggedAddress(address)} :: ${text}`;
    warn(`[mirabo][media] ${line}`);
    try {
      mkdirSync(logs, { recursive: true });
      appendFileSync(join(logs, "media-download.log"), `${line}\n`);
    } catch {
      // The download's outcome does not hang on its log.
    }
  }

  /** `lengths`: of earlier answers that nobody could tell to be whole. */
  async function fetchBytes(
    address: string,
    attempt: number,
    lengths: Set<number>,
    timeout: number,
    signal?: AbortSignal,
  ) {
    const deadline = startDeadline(timeout, signal);
    try {
      const get = attempt === 1 ? resilientFetch : directFetch;
      const response = await get(address, { signal: deadline.signal });
      if (!response.ok) {
        response.body?.cancel().catch(() => undefined);
        throw failed(`结果文件下载失败（HTTP ${response.status}）`, response);
      }
      const parts: Uint8Array[] = [];
      for await (const part of (response.body ?? []) as AsyncIterable<Uint8Array>) {
        // A slow line is no reason to begin again: it would never carry a long film.
        deadline.renew();
        parts.push(part);
      }
      const bytes = Buffer.concat(parts);
      if (!bytes.length) throw failed("结果文件为空（0 字节）");
      // No connection breaks twice at the same place.
      if (!tellsLength(response) && !(isWholeFile(bytes) || lengths.has(bytes.length))) {
        lengths.add(bytes.length);
        throw failed("结果文件下载不完整");
      }
      if (isWebPage(bytes)) throw failed("结果文件下载失败（收到的是网页，不是媒体文件）");
      return bytes;
    } finally {
      deadline.stop();
    }
  }

  /** The error to report when no further attempt follows; a final one is thrown at once. */
  function judge(error: unknown, address: string, attempt: number): MiraboError {
    const { message } = failureOf(error);
    const stage = `download-attempt-${attempt}`;
    const { status } = failureOf(error);
    if (error instanceof MiraboError) {
      logMediaDownloadError(stage, address, message);
      if (status && status < 500 && status !== 408 && status !== 429) throw error;
      return error;
    }
    if (isAbortLikeError(error)) {
      logMediaDownloadError(stage, address, "timeout");
      return new MiraboError("结果文件下载超时", { code: "TIMEOUT", hint: HINT });
    }
    const { netCode, detail } = describeNetworkError(error);
    const reason = [netCode, detail].filter(Boolean).join(": ") || message || "网络中断";
    logMediaDownloadError(stage, address, reason);
    return new MiraboError(`结果文件下载失败（${reason.slice(0, 140)}）`, {
      code: "DOWNLOAD_FAILED",
      hint: HINT,
    });
  }

  async function downloadToMedia(
    address: string,
    prefix: string,
    extension: string,
    timeout = 180_000,
    signal?: AbortSignal,
  ): Promise<SavedMediaFile> {
    const lengths = new Set<number>();
    for (let attempt = 1; ; attempt += 1) {
      if (signal?.aborted) throw cancelled();
      let bytes: Uint8Array;
      try {
        bytes = await fetchBytes(address, attempt, lengths, timeout, signal);
      } catch (error) {
        if (signal?.aborted) throw cancelled();
        const failure = judge(error, address, attempt);
        if (attempt >= attempts) throw failure;
        await delay(600 * attempt, signal).catch(() => undefined);
        continue;
      }
      return saveMedia(bytes, prefix, extension);
    }
  }

  return { downloadToMedia, logMediaDownloadError };
}
