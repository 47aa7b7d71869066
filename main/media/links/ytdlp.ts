/*
 * Finds, installs and runs yt-dlp. `probe` and `download` both go through `run`, which looks the
 * program up anew, adds the common options and turns each way of failing into a `MediaError`.
 * Because of that fresh lookup, an installed copy is used from the next call on without a restart.
 * `install` fetches the program only when none is found, and keeps it only if its digest matches
 * the published one. The state shared between calls is the file in `binDir` and the promise of a
 * running install.
 */
import { createHash } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { delimiter, dirname, extname, join } from "node:path";
import type { YtdlpState } from "../../../common/records/media";
import type { Fields } from "../../../common/values";
import { writeFileAtomic } from "../../base/json-files";
import { type ProgramOptions, type ProgramResult, runProgram } from "../../base/run-program";
import { removeWork, temporaryFolder } from "../../base/work-files";
import { networkReason } from "../../gateway/network";
import { MediaError } from "../errors";
import type { Fetch } from "../fetch-file";

export interface YtdlpOptions {
  /** Where our own copy is kept. */
  binDir: string;
  /** The folder of the project's latest release. */
  releaseUrl: string;
  fetch: Fetch;
  /**
   * Asked at each run; an empty answer leaves the option for ffmpeg out.
   */
  ffmpegPath: () => string;
  platform?: NodeJS.Platform;
  arch?: string;
  /**
   * Written like `PATH`, whose value is used when this is absent.
   */
  searchPath?: string;
}

export interface YtdlpWork {
  title: string;
  author: string;
  durationSec: number | null;
  platform: string;
  pageUrl: string;
  coverUrl: string;
}

/** A smaller file is an error page or half a program. */
const MIN_BYTES = 1024 ** 2;
/**
 * Holds for each file, so the checksum list and the program together may take up to six minutes.
 */
const INSTALL_MS = 180_000;
const PROBE_MS = 60_000;
const DOWNLOAD_MS = 600_000;
const MAX_BYTES = 600 * 1024 ** 2;
const CHECKSUMS = "SHA2-256SUMS";

/**
 * The name has to match the release's file exactly, as it is used both in the address and to find
 * the line in the checksum list. Systems other than Windows and macOS get a Linux build.
 */
function assetOf(platform: NodeJS.Platform, arch: string): string {
  if (platform === "win32") return "yt-dlp.exe";
  if (platform === "darwin") return "yt-dlp_macos";
  return arch === "arm64" ? "yt-dlp_linux_aarch64" : "yt-dlp_linux";
}

/** Some sites' films are found only by running their pages' scripts, with a Node.js of 22 or newer. */
const RUNTIME =
  Number.parseInt(process.versions.node, 10) >= 22 ? ["--js-runtimes", `node:${process.execPath}`] : [];

const failedInstall = (message: string, hint = "") => new MediaError(message, "YTDLP_DOWNLOAD_FAILED", hint);

/** The outside program that reads the sites which nobody else here can. */
export function createYtdlp(options: YtdlpOptions) {
  const { binDir, releaseUrl, fetch: request, ffmpegPath } = options;
  const { platform = process.platform, arch = process.arch, searchPath = process.env.PATH ?? "" } = options;
  const name = platform === "win32" ? "yt-dlp.exe" : "yt-dlp";
  const own = join(binDir, name);
  // Set only while a download runs.
  let installing: Promise<YtdlpState> | undefined;

  /** Our own copy, else one that is installed on the machine; empty without any. */
  function find(): string {
    // The size test passes over a missing or cut-off copy, so the search goes on to the machine's
    // folders.
    if ((statSync(own, { throwIfNoEntry: false })?.size ?? 0) > MIN_BYTES) return own;
    // Empty parts are dropped; joined with the name they would point into the current working
    // directory.
    const folders = searchPath.split(delimiter).filter(Boolean);
    return folders.map((folder) => join(folder, name)).find((file) => existsSync(file)) ?? "";
  }

  const stateOf = (path: string, downloaded: boolean): YtdlpState => ({
    installed: path !== "",
    path,
    installing: false,
    downloaded,
    bytes: path ? statSync(path).size : 0,
  });

  async function fetchAsset(asset: string): Promise<Buffer> {
    // The limit covers reading the body too, not just the wait for the headers.
    const signal = AbortSignal.timeout(INSTALL_MS);
    try {
      const response = await request(`${releaseUrl}/${asset}`, { signal });
      if (!response.ok) throw failedInstall(`yt-dlp 下载失败（HTTP ${response.status}）`);
      return Buffer.from(await response.arrayBuffer());
    } catch (error) {
      // The HTTP error thrown above lands here as well and must pass unchanged, or it would be
      // told as a network failure.
      if (error instanceof MediaError) throw error;
      const reason = signal.aborted ? "（超时）" : networkReason(error);
      throw failedInstall(`yt-dlp 下载失败${reason}`, "检查网络后重试，或自行安装 yt-dlp 并放进系统的 PATH");
    }
  }

  async function fetchProgram(): Promise<YtdlpState> {
    const asset = assetOf(platform, arch);
    // The small list comes first, so a release without one fails before the large download starts.
    const published = (await fetchAsset(CHECKSUMS)).toString("utf8");
    const program = await fetchAsset(asset);
    if (program.length < MIN_BYTES) throw failedInstall("yt-dlp 下载结果异常（文件过小）");
    // A line is the digest, then the name, perhaps with a `*` before it. Names are compared whole,
    // because `yt-dlp_linux` is also the beginning of `yt-dlp_linux_aarch64`.
    const line = published
      .split(/\r?\n/)
      .find((one) => one.trim().split(/\s+/)[1]?.replace(/^\*/, "") === asset);
    const digest = createHash("sha256").update(program).digest("hex");
    // An asset that the list does not name gives undefined here and is refused like a wrong
    // digest.
    if (line?.trim().split(/\s+/)[0].toLowerCase() !== digest) {
      throw failedInstall(
        "yt-dlp 下载结果与官方校验值不一致，已丢弃",
        "重试一次；仍不一致时不要使用该网络下载程序",
      );
    }
    // Written only after the check, so `find` never meets an unchecked download. The mode makes it
    // executable.
    writeFileAtomic(own, program, 0o755);
    return stateOf(own, true);
  }

  /** One download serves everybody who asks meanwhile. */
  async function install(): Promise<YtdlpState> {
    const found = find();
    if (found) return stateOf(found, false);
    // Nothing is awaited between the lookup and this line, so two callers cannot both start a
    // download. It is cleared after a failure too, so the next call can try again.
    installing ??= fetchProgram().finally(() => {
      installing = undefined;
    });
    return installing;
  }

  async function run(
    args: string[],
    { timeout, keep, signal }: Pick<ProgramOptions, "timeout" | "keep" | "signal">,
  ): Promise<ProgramResult> {
    const program = find();
    if (!program) throw new MediaError("这个站点需要 yt-dlp 才能解析", "YTDLP_MISSING");
    const ffmpeg = ffmpegPath();
    // The user's own settings may run commands or write elsewhere.
    const common = ["--ignore-config", "--no-warnings", "--no-playlist", "--no-progress"];
    const tools = ffmpeg ? ["--ffmpeg-location", dirname(ffmpeg)] : [];
    // One that was found on the machine may be too old to know of it.
    if (program === own) tools.push(...RUNTIME);
    // The caller's arguments come last because they end with `--` and the address; an option after
    // that would be read as another address.
    const result = await runProgram(program, [...common, ...tools, ...args], {
      timeout,
      keep,
      signal,
      // It unpacks itself and runs as a child of its own.
      tree: true,
    }).catch((error) => {
      throw new MediaError("yt-dlp 无法启动", "YTDLP_FAILED", error.message);
    });
    // Checked before the exit code, since a program that was stopped usually ends with an error
    // code as well.
    if (signal?.aborted) throw new MediaError("已停止", "CANCELLED");
    if (result.timedOut) throw new MediaError("yt-dlp 处理超时", "YTDLP_TIMEOUT", "稍后重试，或换一个链接");
    if (result.code !== 0) {
      // The last line of stderr serves as the reason: `ERROR: 不支持` becomes `不支持`.
      const reason =
        result.stderr
          .trim()
          .split("\n")
          .at(-1)
          ?.replace(/^ERROR:\s*/, "") ?? "";
      throw new MediaError("yt-dlp 没能解析这个链接", "YTDLP_FAILED", reason.slice(0, 200));
    }
    return result;
  }

  async function probe(address: string): Promise<YtdlpWork> {
    // After `--` an address that begins with a dash is not taken for an option.
    const { stdout } = await run(["--dump-single-json", "--", address], {
      timeout: PROBE_MS,
      keep: 20_000_000,
    });
    let work: Fields;
    try {
      work = JSON.parse(stdout);
    } catch {
      throw new MediaError("yt-dlp 的回答读不懂", "YTDLP_BAD_JSON");
    }
    // The output can be a valid JSON `null`.
    if (!work) throw new MediaError("yt-dlp 没有找到视频", "YTDLP_EMPTY");
    // `--no-playlist` only helps where a link names both a work and a list; a link to a list alone
    // still arrives here.
    if (work._type === "playlist") {
      throw new MediaError("该链接是合集，暂只支持单个作品", "PLAYLIST_UNSUPPORTED");
    }
    return {
      title: String(work.title ?? ""),
      author: String(work.uploader ?? work.channel ?? ""),
      durationSec: Number(work.duration) > 0 ? Number(work.duration) : null,
      platform: String(work.extractor_key ?? "").toLowerCase(),
      pageUrl: String(work.webpage_url || address),
      coverUrl: String(work.thumbnail ?? ""),
    };
  }

  /** Downloads into a folder that is gone when `take` has taken the file. */
  async function download<T>(
    address: string,
    take: (file: string, extension: string) => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    const work = await temporaryFolder("link");
    try {
      // Films that every player here can show, before larger ones.
      const sort = "res:1080,vcodec:h264,acodec:aac,ext:mp4:m4a";
      // The best video joined with the best audio, or else the best single file that has both.
      const format = ["--format", "bv*+ba/b", "--format-sort", sort, "--merge-output-format", "mp4"];
      // yt-dlp fills in the extension, so the file's name is known only by reading the folder
      // afterwards.
      const target = ["--max-filesize", String(MAX_BYTES), "--output", join(work, "film.%(ext)s")];
      const { stdout } = await run([...format, ...target, "--", address], { timeout: DOWNLOAD_MS, signal });
      // Passes over unfinished pieces and yt-dlp's own notes on its progress.
      const file = (await readdir(work)).find((one) => !/\.(?:part|ytdl)$/.test(one));
      const size = file ? (await stat(join(work, file))).size : 0;
      // yt-dlp skips a film whose announced size is over the limit and says so on stdout without
      // leaving a file. The size on disk catches films whose length was not known or that grew by
      // joining picture and sound.
      if (size > MAX_BYTES || (!file && /larger than max-filesize/.test(stdout))) {
        throw new MediaError("视频超过 600 MB，暂不支持", "TOO_LARGE");
      }
      if (!file || size === 0) throw new MediaError("yt-dlp 没有下载到视频", "YTDLP_EMPTY");
      // The `await` matters: without it the folder would be removed while `take` is still reading
      // the file.
      return await take(join(work, file), extname(file));
    } finally {
      await removeWork(work);
    }
  }

  return { available: () => find() !== "", install, probe, download };
}

export type Ytdlp = ReturnType<typeof createYtdlp>;
