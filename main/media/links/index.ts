/*
 * Turns pasted text into a work and then into files in the media folder. Probing finds the address
 * in the text, follows short links and tries the available ways in turn until one succeeds.
 * Downloading takes an earlier result or probes by itself, then fetches a film or a set of
 * pictures, or leaves the work to yt-dlp. Each plain download goes to a temporary file first and
 * is copied into the folder once it has been checked. Nothing is remembered here between calls.
 */
import { constants } from "node:fs";
import { copyFile, stat } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { SavedMediaFile } from "../../../common/gateway";
import type { DownloadedLink, ResolvedLink } from "../../../common/records/media";
import { failureOf } from "../../../common/values";
import { MIME_TO_EXT } from "../../base/file-kinds";
import { mediaName } from "../../base/media-names";
import { removeWork, temporaryFile } from "../../base/work-files";
import { networkReason } from "../../gateway/network";
import type { MediaFolder } from "../../gateway/types";
import { MediaError } from "../errors";
import { type Fetch, fetchFile } from "../fetch-file";
import type { GatewayLinks } from "./gateway";
import { BROWSER_HEADERS, hasPageReader, readWorkPage } from "./pages";
import { findWork, isShortLink, platformOf } from "./share-text";
import type { Ytdlp } from "./ytdlp";

export interface LinksOptions {
  folder: Pick<MediaFolder, "addFile">;
  gateway: GatewayLinks;
  ytdlp: Ytdlp;
  fetch: Fetch;
  /** The pause before the next try. */
  delay?(ms: number): Promise<unknown>;
}

const PAGE_MS = 20_000;
const DOWNLOAD_MS = 600_000;
const MAX_BYTES = 600 * 1024 ** 2;
const TITLE = 120;
/**
 * Bounds the redirects that are followed, so that links leading to each other cannot keep the loop
 * going.
 */
const MAX_HOPS = 6;
const ATTEMPTS = 3;
const PAUSE_MS = 600;

/**
 * The extension must end the address or stand before "?" or "#": "a.m3u8?k=1" matches, "a.m3u8x"
 * does not.
 */
const isHls = (address: string) => /\.m3u8(?:[?#]|$)/i.test(address);
const isFilm = (address: string) => /\.(?:mp4|mov|m4v|webm|mkv)(?:[?#]|$)/i.test(address);
/** Not every "%" in an address is an escape. */
const decoded = (name: string) => {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
};
const noHls = () =>
  new MediaError("这个视频是分段流，不能直接下载", "HLS_UNSUPPORTED", "安装 yt-dlp 后再试一次");

/** Share links of short films and picture notes: what stands behind them, and the files themselves. */
export function createLinks({ folder, gateway, ytdlp, fetch: request, delay = sleep }: LinksOptions) {
  // Each request gets its own 20 seconds, so a chain of redirects may take longer in all. A signal
  // given by the caller is replaced.
  const readPage: Fetch = async (address, init) => {
    try {
      return await request(address, { ...init, signal: AbortSignal.timeout(PAGE_MS) });
    } catch (error) {
      throw new MediaError(`作品页面打不开${networkReason(error)}`, "HTTP_ERROR", "检查网络后重试");
    }
  };

  /** Where a short link leads; the gateway can follow one that cannot be followed from here. */
  async function expand(address: string): Promise<string> {
    // An address that is not a short link leaves the loop at once, without any request. If a hop
    // fails, the place reached so far is returned.
    let place = address;
    for (let hop = 0; hop < MAX_HOPS && isShortLink(place); hop += 1) {
      const init = { headers: BROWSER_HEADERS, redirect: "manual" } as const;
      const response = await readPage(place, init).catch(() => undefined);
      // Just the header is wanted; the body is dropped unread so that it does not hold the
      // connection.
      void response?.body?.cancel().catch(() => undefined);
      const next = response?.headers.get("location");
      if (!next) break;
      // A redirect may be relative, so it is resolved against the page that sent it.
      place = new URL(next, place).href;
    }
    return place;
  }

  async function addressOf(input: string): Promise<string> {
    const work = findWork(String(input ?? ""));
    if (!work) {
      // This merely chooses the words: text with a link in it gets another message than text
      // without one.
      const isLink = /https?:/i.test(input);
      const advice = "请粘贴作品链接，或直接粘贴 App 里复制的整段分享文案";
      throw new MediaError(isLink ? "链接格式不对" : advice, "BAD_URL");
    }
    if ("address" in work) return expand(work.address);
    // A bare id is accepted only while the gateway is ready, and is then written out as a page
    // address like any other.
    if (!gateway.isReady()) {
      throw new MediaError("纯作品 id 需要 TikHub 或 mirabo 网关才能解析", "NEED_TIKHUB");
    }
    return `https://www.douyin.com/video/${work.workId}`;
  }

  /** The ways to a work in the order in which they are tried; each settles it or fails. */
  function routes(address: string, platform: string): (() => Promise<ResolvedLink>)[] {
    const base = { ok: true as const, platform, referer: address };
    const titled = (title: string) => title.slice(0, TITLE);
    const asNote = (images: string[]) => (images.length > 0 ? { isImage: true, images } : {});
    const byGateway = async (): Promise<ResolvedLink> => {
      // The gateway's fields are spread over the base and may be empty strings, so platform and
      // referer are set again afterwards with a fallback. Pictures are passed on only where there
      // is no film.
      const { images, ...work } = await gateway.extract(address);
      return {
        ...base,
        ...work,
        via: "gateway",
        platform: work.platform || platform,
        referer: work.referer || address,
        title: titled(work.title),
        ...(work.directUrl ? {} : asNote(images)),
      };
    };
    const byPage = async (): Promise<ResolvedLink> => {
      const { images, coverUrl, ...work } = await readWorkPage(platform, address, readPage);
      return { ...base, ...work, via: "page", title: titled(work.title), ...asNote(images) };
    };
    const byYtdlp = async (): Promise<ResolvedLink> => {
      const work = await ytdlp.probe(address);
      // A platform recognised from the address stands; yt-dlp's own name is used just for "other".
      // The address given as direct is that of the page, which is why such a work must also be
      // downloaded by yt-dlp.
      return {
        ...base,
        via: "yt-dlp",
        platform: platform === "other" ? work.platform || platform : platform,
        title: titled(work.title),
        author: work.author,
        durationSec: work.durationSec,
        directUrl: work.pageUrl,
      };
    };
    return [
      ...(gateway.isReady() ? [byGateway] : []),
      ...(hasPageReader(platform) ? [byPage] : []),
      ...(ytdlp.available() ? [byYtdlp] : []),
    ];
  }

  async function probe({ url }: { url: string }): Promise<ResolvedLink> {
    const address = await addressOf(url);
    const platform = platformOf(address);
    // The address of a film file needs no resolving. Its last path part becomes the title:
    // "/x%20y.mp4?k=1" gives "x y.mp4".
    if (isFilm(address)) {
      const name = new URL(address).pathname.split("/").at(-1) ?? "";
      const title = decoded(name).slice(0, TITLE);
      const work = { title, author: "", durationSec: null, directUrl: address, referer: address };
      return { ok: true, platform, via: "direct", ...work };
    }
    // Without yt-dlp a segmented stream could not be downloaded later, so it is refused before any
    // way is tried.
    if (isHls(address) && !ytdlp.available()) throw noHls();

    let failure: unknown;
    for (const route of routes(address, platform)) {
      try {
        return await route();
      } catch (error) {
        // The first way is the one that the user has paid for or set up.
        failure ??= error;
      }
    }
    if (failure) throw failure;
    // Reached when there was no way to try at all; a way that failed has left its error above.
    const message =
      platform === "other" ? "这个站点需要 yt-dlp 才能解析" : "当前平台需要 yt-dlp 或 TikHub 才能解析";
    throw new MediaError(message, "NEED_YTDLP", "点「安装 yt-dlp」后重新解析");
  }

  /** The name tells what the user looks for; the stamp in it keeps it apart from others. */
  const keep = (file: string, title: string, extension: string) =>
    folder.addFile(mediaName(title || "link", extension), (target) =>
      copyFile(file, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE),
    );

  async function fetchOnce(
    address: string,
    { title, referer }: ResolvedLink,
    kind: "video" | "image",
    signal?: AbortSignal,
  ): Promise<SavedMediaFile> {
    // Stands unless the server names a type found in the table. It serves both for the temporary
    // file and for the kept one.
    let extension = kind === "video" ? ".mp4" : ".jpg";
    let file = "";
    try {
      file = await fetchFile(address, {
        fetch: request,
        headers: { ...BROWSER_HEADERS, ...(referer && { referer }) },
        timeout: DOWNLOAD_MS,
        signal,
        maxBytes: MAX_BYTES,
        // Called with the content type before a file is chosen, so a wrong type can be refused
        // early. The playlist test comes first, since such a type would otherwise be reported as
        // not being a film.
        fileFor(type) {
          if (/mpegurl/.test(type)) throw noHls();
          // Content networks often send a file without saying what it is.
          if (type && !type.startsWith(`${kind}/`) && !/octet-stream/.test(type)) {
            const what = kind === "video" ? "视频" : "图片";
            throw new MediaError(
              `下载到的不是${what}（${type}）`,
              kind === "video" ? "NOT_VIDEO" : "NOT_IMAGE",
            );
          }
          extension = MIME_TO_EXT[type] ?? extension;
          return temporaryFile("link", extension);
        },
      });
      if ((await stat(file)).size === 0) throw new MediaError("下载到空文件", "EMPTY_FILE");
      return await keep(file, title, extension);
    } catch (error) {
      // An HTTP status and a broken connection both end as DOWNLOAD_FAILED, the one code that is
      // tried again. Refusals made above, such as a wrong type or an empty file, keep their own
      // codes and are final.
      const { code, status } = failureOf(error);
      if (code === "TOO_LARGE") throw new MediaError("视频超过 600 MB，暂不支持", "TOO_LARGE");
      if (status) throw new MediaError(`视频下载失败（HTTP ${status}）`, "DOWNLOAD_FAILED");
      if (error instanceof MediaError) throw error;
      throw new MediaError(`视频下载中断${networkReason(error)}`, "DOWNLOAD_FAILED", "检查网络后重试");
    } finally {
      // Runs after success as well, since the folder has its own copy by then. The name is empty
      // if the fetch itself failed.
      if (file) await removeWork(file);
    }
  }

  /** The link may have been paid for, so a passing failure is tried again. */
  async function fetchMedium(...request: Parameters<typeof fetchOnce>): Promise<SavedMediaFile> {
    // Has no end condition: it is left by the return or by the throw at the third failure. The
    // pauses grow from 600 to 1200 ms.
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await fetchOnce(...request);
      } catch (error) {
        if (failureOf(error).code !== "DOWNLOAD_FAILED" || attempt === ATTEMPTS) throw error;
        await delay(PAUSE_MS * attempt);
      }
    }
  }

  async function downloadNote(
    info: ResolvedLink,
    sourceUrl: string,
    signal?: AbortSignal,
  ): Promise<DownloadedLink> {
    const images: NonNullable<DownloadedLink["images"]> = [];
    for (const address of info.images ?? []) {
      // Pictures are fetched one after another, which keeps their order. One that fails for good
      // is left out, and the rest still count.
      const saved = await fetchMedium(address, info, "image", signal).catch(() => undefined);
      if (saved) images.push({ mediaUrl: saved.mediaUrl, name: saved.name, bytes: saved.bytes });
    }
    const [first] = images;
    // Must come before the test for an empty list, or a stop before the first picture would be
    // reported as a failed download.
    if (signal?.aborted) throw new MediaError("已停止", "CANCELLED");
    if (!first) throw new MediaError("图文笔记的图片全部下载失败", "DOWNLOAD_FAILED");
    // Address and name are those of the first picture, while the size is the sum: pictures of 100
    // and 200 bytes give 300.
    return {
      ...first,
      bytes: images.reduce((sum, image) => sum + image.bytes, 0),
      title: info.title || "小红书图文",
      author: info.author,
      durationSec: null,
      platform: info.platform,
      sourceUrl,
      kind: "image",
      images,
    };
  }

  async function download(
    { url, info: earlier }: { url: string; info?: ResolvedLink | null },
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<DownloadedLink> {
    // An earlier result spares a second resolving, which may cost quota. One that is missing or
    // not ok is resolved again from the link.
    const info = earlier?.ok ? earlier : await probe({ url });
    const { title, author, durationSec, platform, directUrl, referer } = info;
    const sourceUrl = referer || directUrl;
    // Tested before the film address, which may be empty for a note.
    if (info.isImage && info.images?.length) return downloadNote(info, sourceUrl, signal);
    if (!/^https?:\/\//i.test(directUrl)) throw new MediaError("没有找到可下载的视频", "NO_MEDIA");
    // Yt-dlp is handed the same function for keeping files, so its downloads are named and copied
    // in the same way. A stream goes to it whenever it is installed, whichever way found the
    // address.
    const saved =
      info.via === "yt-dlp" || (isHls(directUrl) && ytdlp.available())
        ? await ytdlp.download(directUrl, (file, extension) => keep(file, title, extension), signal)
        : await fetchMedium(directUrl, info, "video", signal);
    const { mediaUrl, name, bytes } = saved;
    return { mediaUrl, name, bytes, title, author, durationSec, platform, sourceUrl };
  }

  return { probe, download };
}
