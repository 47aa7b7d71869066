/*
 * Downloads a Python installer, checks its digest, runs it silently and asks the new interpreter
 * for its version. The sources are tried in order, and a failure at any of these steps moves on to
 * the next one. Nothing is executed before the SHA-256 of the downloaded bytes matches the
 * configured one.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, open, rm } from "node:fs/promises";
import { runProgram } from "../base/run-program";

export type RuntimeProgress =
  | { stage: "download"; url: string }
  | { stage: "download"; received: number; total: number }
  | { stage: "install" }
  | { stage: "pip"; text: string };

export interface PythonInstaller {
  /** Tried in this order. */
  urls: string[];
  /** Without it nothing is run. */
  sha256: string;
  fetch?: typeof fetch;
  installDir: string;
  /** Where the installer is kept while it runs. */
  download: string;
  /** The interpreter that must exist afterwards. */
  python: string;
  /**
   * Answers the version; without one the install from this source counts as failed.
   */
  verify(python: string): Promise<string | undefined>;
  onProgress?(progress: RuntimeProgress): void;
}

const MAX_REDIRECTS = 5;
const STALLED_MS = 60_000;
const INSTALL_MS = 15 * 60_000;

const requireHttps = (address: URL) => {
  if (address.protocol !== "https:") throw new Error(`下载地址不是 HTTPS：${address.origin}`);
};

/** Answers the SHA-256 of what was written; a download that stands still for a minute fails. */
async function downloadFile(
  url: string,
  target: string,
  { fetch: get = fetch, onProgress }: PythonInstaller,
): Promise<string> {
  // One signal covers the requests and the body. Only arriving data refreshes the timer, so all
  // redirects together share the first minute.
  const stalled = new AbortController();
  const alive = setTimeout(() => stalled.abort(new Error("下载中断：长时间没有数据")), STALLED_MS);
  try {
    let address = new URL(url);
    let response: Response;
    // Redirects are followed by hand so that every hop is checked for HTTPS before it is
    // requested. Five are followed; a sixth redirecting answer throws.
    for (let redirects = 0; ; redirects += 1) {
      requireHttps(address);
      response = await get(address, {
        headers: { "User-Agent": "KelvoDesign/1.0" },
        redirect: "manual",
        signal: stalled.signal,
      });
      const location = response.headers.get("location");
      if (response.status < 300 || response.status > 399 || !location) break;
      await response.body?.cancel();
      if (redirects === MAX_REDIRECTS) throw new Error("重定向次数过多");
      // The location may be relative, so it is resolved against the address that sent it.
      address = new URL(location, address);
    }
    if (response.status !== 200 || !response.body) {
      await response.body?.cancel();
      throw new Error(`HTTP ${response.status}`);
    }
    // Zero tells the listener that the length is unknown.
    const total = Number(response.headers.get("content-length")) || 0;
    const hash = createHash("sha256");
    // Opening with "w" empties whatever an earlier source left behind.
    const file = await open(target, "w");
    try {
      let received = 0;
      for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
        alive.refresh();
        // Writing through the handle continues at its current position, so the chunks follow one
        // another.
        await file.writeFile(chunk);
        hash.update(chunk);
        received += chunk.length;
        onProgress?.({ stage: "download", received, total });
      }
    } finally {
      await file.close();
    }
    return hash.digest("hex");
  } finally {
    clearTimeout(alive);
  }
}

async function installFrom(url: string, installer: PythonInstaller): Promise<string> {
  const { download, installDir, onProgress, python, sha256 } = installer;
  if (!sha256) throw new Error("没有配置安装包的校验值，不能运行下载的安装包");
  onProgress?.({ stage: "download", url });
  const digest = await downloadFile(url, download, installer);
  // The computed digest is lower-case hex, so a configured one in capitals must be lowered to
  // match.
  if (digest !== sha256.toLowerCase()) throw new Error("安装包校验不一致，已放弃这个下载源");
  onProgress?.({ stage: "install" });
  const choices = ["InstallAllUsers=0", "PrependPath=0", "Include_doc=0", "Include_test=0"];
  const { code, timedOut } = await runProgram(
    download,
    ["/quiet", "/norestart", ...choices, `TargetDir=${installDir}`],
    { timeout: INSTALL_MS },
  );
  if (timedOut) throw new Error("安装超时");
  // 3010: done, a restart is wanted.
  if (code !== 0 && code !== 3010) throw new Error(`安装器退出码 ${code}`);
  if (!existsSync(python)) throw new Error("安装完成但找不到 python.exe");
  const version = await installer.verify(python);
  if (!version) throw new Error("安装后版本校验失败");
  // Only a successful install removes the installer, and failing to remove it does not undo the
  // success.
  await rm(download, { force: true }).catch(() => {});
  return version;
}

/** Installs for the current user only and leaves the system's search path alone; answers the version. */
export async function installPython(installer: PythonInstaller): Promise<string> {
  const { installDir, python, urls } = installer;
  // This one is thrown only when the list of sources is empty; otherwise the caller hears the
  // failure of the last source.
  let last: unknown = new Error("所有下载源都失败了");
  for (const url of urls) {
    try {
      await mkdir(installDir, { recursive: true });
      return await installFrom(url, installer);
    } catch (error) {
      last = error;
      // A runtime may only have answered too slowly. Windows counts it as installed and would never fill the folder again.
      if (!existsSync(python)) await rm(installDir, { recursive: true, force: true }).catch(() => {});
    }
  }
  throw last;
}
