/*
 * Downloads one address into a file and returns its path. A time limit, an optional silence limit
 * and the caller's own signal are joined into one signal that covers both the request and the
 * streaming of the body. The caller picks the file and the size limit by content type, once the
 * headers are there.
 */
import { createWriteStream } from "node:fs";
import { readFile } from "node:fs/promises";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { removeWork } from "../base/work-files";
import { networkReason } from "../gateway/network";
import { isWholeFile, tellsLength } from "../gateway/whole-file";
import { MediaError } from "./errors";

export type Fetch = (address: string, init: RequestInit) => Promise<Response>;

export interface FetchFileOptions {
  fetch: Fetch;
  headers?: Record<string, string>;
  timeout: number;
  /** How long it may stand still; without it only the whole time counts. */
  silence?: number;
  signal?: AbortSignal;
  maxBytes: number | ((type: string) => number);
  /** Where a body of this type goes; fails for one that nobody wants. */
  fileFor(type: string, declaredBytes: number): string;
}

/** Fails as soon as more has come than anybody may send. */
function sizeLimit(maxBytes: number, onChunk?: () => unknown) {
  let bytes = 0;
  return new Transform({
    transform(chunk: Buffer, _, done) {
      bytes += chunk.length;
      onChunk?.();
      const limit = `${Math.round(maxBytes / 1024 ** 2)} MB`;
      // The count covers what really arrived, not what was declared. Exactly maxBytes still
      // passes; the chunk that goes beyond it is not handed on.
      if (bytes > maxBytes) done(new MediaError(`素材超过 ${limit}`, "TOO_LARGE"));
      else done(null, chunk);
    },
  });
}

/** Streams what an address answers into a file; a failure leaves none behind. */
export async function fetchFile(address: string, options: FetchFileOptions): Promise<string> {
  const still = new AbortController();
  // The timer starts before the request, so waiting for the headers counts as silence too, and
  // every chunk starts it anew. It does not keep the process alive.
  const silence = options.silence && setTimeout(() => still.abort(), options.silence).unref();
  const late = AbortSignal.any([AbortSignal.timeout(options.timeout), still.signal]);
  const signal = options.signal ? AbortSignal.any([late, options.signal]) : late;
  // An abort surfaces as some stream or network error, so the signals are asked for the real
  // cause. The caller's stop comes before a timeout, and any other error stays as it is.
  const failed = (error: unknown) => {
    if (options.signal?.aborted) return new MediaError("已停止", "CANCELLED");
    return late.aborted ? new MediaError("素材下载超时", "TIMEOUT") : error;
  };
  const response = await options.fetch(address, { signal, headers: options.headers }).catch((error) => {
    throw failed(new MediaError(`下载失败${networkReason(error)}`, "DOWNLOAD_FAILED"));
  });
  const giveUp = () => void response.body?.cancel().catch(() => undefined);
  if (!response.ok || !response.body) {
    giveUp();
    const { status } = response;
    // The status is attached so that a caller can tell a 404 from a 503 without parsing the
    // message.
    throw Object.assign(new MediaError(`下载失败 HTTP ${status}`, "DOWNLOAD_FAILED"), { status });
  }
  // Parameters are cut off: "video/mp4; codecs=x" gives "video/mp4", and a missing header gives an
  // empty type.
  const [type] = (response.headers.get("content-type") ?? "").toLowerCase().split(";");
  const maxBytes = typeof options.maxBytes === "number" ? options.maxBytes : options.maxBytes(type);
  let filePath: string;
  try {
    // A missing or unreadable length is passed on as 0.
    filePath = options.fileFor(type, Number(response.headers.get("content-length")) || 0);
  } catch (error) {
    giveUp();
    throw error;
  }
  try {
    const body = Readable.fromWeb(response.body as import("node:stream/web").ReadableStream);
    await pipeline(
      body,
      sizeLimit(maxBytes, () => silence && silence.refresh()),
      createWriteStream(filePath, { flags: "wx" }),
      {
        signal,
      },
    );
    // Without a told length a broken connection can look like a normal end, so the content itself
    // is examined, which loads the whole file into memory. Only a definite false rejects it.
    if (!tellsLength(response) && isWholeFile(await readFile(filePath)) === false) {
      throw new MediaError("下载不完整", "DOWNLOAD_FAILED");
    }
  } catch (error) {
    await removeWork(filePath);
    throw failed(error);
  }
  return filePath;
}
