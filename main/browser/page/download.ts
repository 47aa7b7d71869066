/*
 * Downloads a picture or film into the media folder, sending the cookies and user agent of the
 * tab's profile, and the tab's address as referer. The bytes go to a `.part` file first. Its first
 * bytes, the answered type and the address then decide the extension, and only what classifies as
 * image or video is moved to its final name. After a completed fetch the part file is cleared
 * away, whether the medium was accepted or refused.
 */
import { mkdir, open } from "node:fs/promises";
import { extname, join } from "node:path";
import type { SavedPageMedia } from "../../../common/records/browser";
import { cutTo, failureOf, trimmedText } from "../../../common/values";
import type { Space } from "../../../host";
import { classifyFileKind, sniffMediaExtension as extensionOfHead } from "../../base/file-kinds";
import { moveDownload } from "../../base/json-files";
import { removeWork } from "../../base/work-files";
import { mediaAddress } from "../../gateway/media-folder";
import { type Fetch, fetchFile } from "../../media/fetch-file";
import { isWebAddress } from "../addresses";
import type { BrowserCore } from "../core";
import { freshName } from "./capture";

const MB = 1024 ** 2;
const MAX_BYTES = { image: 50 * MB, video: 200 * MB };
const MAX_REDIRECTS = 10;

const BY_TYPE: [RegExp, string][] = [
  [/image\/png/, ".png"],
  [/image\/jpe?g/, ".jpg"],
  [/image\/webp/, ".webp"],
  [/image\/gif/, ".gif"],
  [/image\/avif/, ".avif"],
  [/image\/svg/, ".svg"],
  [/video\/mp4/, ".mp4"],
  [/video\/webm/, ".webm"],
  [/video\/quicktime/, ".mov"],
];
const BY_NAME = /^\.(?:png|jpe?g|webp|gif|bmp|avif|svg|mp4|webm|mov|m4v)$/;
/** What sites may answer in place of a medium, and with status 200: an error, or the list of a film's pieces. */
const OTHER_TYPES = /^text\/|^application\/.*(?:json|xml)|mpegurl/;
const NO_MEDIUM = "下载到的不是图片或视频";

const nameOf = (address: string) =>
  URL.canParse(address) ? extname(new URL(address).pathname).toLowerCase() : "";

/**
 * The answered type decides first, then the first bytes, then the address, and last the wanted
 * kind. With "application/octet-stream" and unknown bytes, an address ending in ".jpeg" gives
 * ".jpg"; one without a known extension gives ".mp4" for a video and ".jpg" otherwise.
 */
export function sniffMediaExtension(head: Buffer, type = "", address = "", kind = "image"): string {
  const named = nameOf(address);
  return (
    BY_TYPE.find(([sign]) => sign.test(type.toLowerCase()))?.[1] ??
    extensionOfHead(head) ??
    (BY_NAME.test(named) ? named.replace("jpeg", "jpg") : kind === "video" ? ".mp4" : ".jpg")
  );
}

/** Follows redirects itself: each address gets the cookies that are its own, and no others. */
const fetchAs =
  (space: Space, fetch: Fetch): Fetch =>
  async (first, init) => {
    let address = first;
    for (let hops = 0; ; hops += 1) {
      // Asked anew at each hop, since the next address may belong to another site.
      const cookie = (await space.cookies(address)).map(({ name, value }) => `${name}=${value}`).join("; ");
      const headers = { ...init.headers, ...(cookie && { cookie }) };
      const response = await fetch(address, { ...init, headers, redirect: "manual" });
      const location = response.status >= 300 && response.status < 400 && response.headers.get("location");
      const next = location && URL.canParse(location, address) ? new URL(location, address).href : "";
      // Ends with the response at hand when there is no further web address to go to. After ten
      // redirects the eleventh is not followed but returned as it is.
      if (!isWebAddress(next) || hops === MAX_REDIRECTS) return response;
      // The body of a redirect is not read, and cancelling it frees its connection.
      await response.body?.cancel();
      address = next;
    }
  };

async function headOf(path: string) {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(12), 0, 12, 0);
    // A file shorter than 12 bytes fills only part of the buffer; the cut keeps the zeros behind
    // it out of the sniffing.
    return { head: buffer.subarray(0, bytesRead), bytes: (await file.stat()).size };
  } finally {
    await file.close();
  }
}

const tooLarge = (bytes: number) => new Error(`素材体积过大（${Math.round(bytes / MB)}MB），超过上限`);

export interface DownloadRequest {
  url: string;
  kind?: string;
  title?: string;
  tabId?: string;
  signal?: AbortSignal;
}

export const createDownload = ({ sessions, profiles, tabs, places }: BrowserCore, fetch: Fetch) =>
  /** Fetches a picture or film as the tab's page would, into the media folder. */
  async function downloadMediaToLibrary(request: DownloadRequest): Promise<SavedPageMedia> {
    const sourceUrl = trimmedText(request.url);
    if (!isWebAddress(sourceUrl)) {
      throw new Error(
        "仅支持下载 http/https 直链素材（blob: 流视频请使用 resolve_video_link 解析网页链接或截图）",
      );
    }
    const tab = tabs.find(request.tabId);
    const space = sessions.space(tab?.profileId ?? profiles.active().id);
    // Only a first guess, from the wish or the address; the answered type can overrule it. A
    // wanted film answered as "image/png" gets the 50 MB limit of images, while
    // "application/octet-stream" keeps the 200 MB of films.
    const isFilm = request.kind === "video" || classifyFileKind(nameOf(sourceUrl)) === "video";
    const kindOf = (type: string) =>
      type.startsWith("video/") || (isFilm && !type.startsWith("image/")) ? "video" : "image";
    const name = freshName("browser");
    const partial = join(places.mediaDir, `${name}.part`);
    let type = "";
    await mkdir(places.mediaDir, { recursive: true });
    await fetchFile(sourceUrl, {
      fetch: fetchAs(space, fetch),
      headers: {
        "user-agent": await space.userAgent(),
        ...(tab && isWebAddress(tab.url) && { referer: tab.url.replace(/#.*/, "") }),
      },
      // A film of this size takes its time; a site that has gone silent does not get it.
      timeout: 600_000,
      silence: 45_000,
      signal: request.signal,
      maxBytes: (answered) => MAX_BYTES[kindOf(answered)],
      fileFor(answered, declaredBytes) {
        // Kept outside the callback, because the error handling and the naming below need the type
        // as well.
        type = answered.trim();
        // A site that wants a sign-in says so with a page, and with status 200.
        if (type === "text/html") throw new Error(NO_MEDIUM);
        // A length declared as too large is refused before a part file is named; `maxBytes` covers
        // answers that declare none or a wrong one.
        if (declaredBytes > MAX_BYTES[kindOf(type)]) throw tooLarge(declaredBytes);
        return partial;
      },
    }).catch((error) => {
      // How large the file would have become is not known here, so the message names the limit.
      throw failureOf(error).code === "TOO_LARGE" ? tooLarge(MAX_BYTES[kindOf(type)]) : error;
    });
    try {
      const { head, bytes } = await headOf(partial);
      if (bytes === 0) throw new Error("下载到的素材内容为空");
      const fileName = name + sniffMediaExtension(head, type, sourceUrl, kindOf(type));
      const kind = classifyFileKind(fileName);
      // Such a type is forgiven if the first bytes are those of a known medium, because sites do
      // mislabel their files. A JSON error has no such bytes and is refused.
      const isOther = OTHER_TYPES.test(type) && !extensionOfHead(head);
      if (isOther || (kind !== "image" && kind !== "video")) throw new Error(NO_MEDIUM);
      const filePath = join(places.mediaDir, fileName);
      // Moved only after all refusals, so the media folder never shows a rejected file under a
      // final name.
      await moveDownload(partial, filePath);
      const title = cutTo(request.title || tab?.title || "网页素材", 80);
      return {
        ok: true,
        kind,
        title,
        fileName,
        filePath,
        bytes,
        mediaUrl: mediaAddress(fileName),
        sourceUrl,
      };
    } finally {
      await removeWork(partial);
    }
  };
