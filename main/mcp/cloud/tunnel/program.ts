/*
 * Supplies the tunnel's program as a local file whose SHA-256 matches the configured one. A file
 * already in the folder is hashed on each call and reused if it matches; otherwise a download goes
 * to a uniquely named part file, is hashed while it is written, and gets its final name only after
 * the digest has matched. The part file is cleared away whatever the outcome.
 */
import { createHash, randomUUID } from "node:crypto";
import { lstat, open } from "node:fs/promises";
import { join } from "node:path";
import { failureOf } from "../../../../common/values";
import { sha256Of } from "../../../base/file-digest";
import { moveDownload } from "../../../base/json-files";
import { removeWork } from "../../../base/work-files";
import { settings } from "../../../settings";

/**
 * Part of both the download address and the file name, so a new version needs its own digest in
 * the settings.
 */
const VERSION = "2026.11.2";
const MAX_DOWNLOAD_BYTES = 134_217_728;
const DOWNLOAD_MS = 90_000;

export type ProgramSource = Omit<typeof settings.tunnel, "domain"> & { system: string; fetch: typeof fetch };

async function isIntact(file: string, sha256: string): Promise<boolean> {
  // Does not follow a symbolic link, which therefore counts as not intact; a missing file does
  // too, while other errors are thrown.
  const stats = await lstat(file).catch((error) => {
    if (failureOf(error).code !== "ENOENT") throw error;
  });
  if (!stats?.isFile() || stats.size > MAX_DOWNLOAD_BYTES) return false;
  return (await sha256Of(file)) === sha256;
}

async function download(source: ProgramSource, part: string, signal: AbortSignal) {
  const response = await source.fetch(source.downloadUrl.replace("<version>", VERSION), {
    credentials: "omit",
    headers: { "cache-control": "no-cache" },
    signal,
  });
  // The response's URL is the one reached after redirects, so the host that actually delivered the
  // file is checked.
  const { protocol = "", hostname = "" } = URL.canParse(response.url) ? new URL(response.url) : {};
  const isTrusted = protocol === "https:" && source.downloadHosts.includes(hostname);
  // A missing length becomes 0 and passes, which is why the bytes are counted again below.
  const declared = Number(response.headers.get("content-length"));
  if (!response.ok || !response.body || !isTrusted || declared > MAX_DOWNLOAD_BYTES) {
    await response.body?.cancel();
    throw new Error("中转组件下载失败，请检查网络后重试。");
  }
  const digest = createHash("sha256");
  const file = await open(part, "wx");
  try {
    let size = 0;
    for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
      size += chunk.length;
      if (size > MAX_DOWNLOAD_BYTES) throw new Error("中转组件下载文件超出大小限制。");
      digest.update(chunk);
      await file.writeFile(chunk);
    }
  } finally {
    await file.close();
  }
  if (digest.digest("hex") !== source.sha256) throw new Error("中转组件校验失败，请重试。");
}

/** The tunnel's program, from the folder or else from its publisher; only ever the very file that the digest names. */
export async function prepareCloudflared(
  folder: string,
  signal: AbortSignal,
  given: Partial<ProgramSource> = {},
) {
  const source = { ...settings.tunnel, system: `${process.platform} ${process.arch}`, fetch, ...given };
  if (source.system !== "win32 x64") throw new Error("自动中转当前支持 Windows x64，可改用自有 HTTPS 地址。");
  if (!/^[\da-f]{64}$/.test(source.sha256)) {
    throw new Error("没有设置中转组件的校验值（KELVO_TUNNEL_SHA256），可改用自有 HTTPS 地址。");
  }
  const file = join(folder, `cloudflared-${VERSION}.exe`);
  if (await isIntact(file, source.sha256)) return file;
  const part = `${file}.${randomUUID()}.part`;
  const deadline = AbortSignal.timeout(DOWNLOAD_MS);
  const either = AbortSignal.any([signal, deadline]);
  try {
    await download(source, part, either);
    either.throwIfAborted();
    await moveDownload(part, file);
    return file;
  } catch (error) {
    // The caller's abort comes first, then the deadline, because either one makes the download
    // fail with an error that says less.
    signal.throwIfAborted();
    if (deadline.aborted) throw new Error("下载中转组件超时，请检查网络后重试。");
    // So `fetch` tells of the network.
    throw error instanceof TypeError ? new Error("下载中转组件失败，请检查网络后重试。") : error;
  } finally {
    await removeWork(part);
  }
}
