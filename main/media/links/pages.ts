/*
 * Gets a work's title, author, length and media addresses out of its public page, for platforms
 * that embed this data in a script. `readWorkPage` picks the platform's reader, lets it turn the
 * address into the page to fetch, and hands it the HTML. The reader cuts out the script's data,
 * searches it for the first record that looks like a work, and maps that to a `PageWork`. Failures
 * are thrown as `MediaError`, with separate codes for restricted access, unreadable data and works
 * without media.
 */
import { at, type Fields, fieldsOf, isRecord, recordsOf } from "../../../common/values";
import { MediaError } from "../errors";

/** What a work's public page tells about it. */
export interface PageWork {
  title: string;
  author: string;
  /**
   * Null when the page gives no positive number.
   */
  durationSec: number | null;
  /**
   * Empty for a work of pictures; `readWorkPage` returns no work that lacks both this and
   * `images`.
   */
  directUrl: string;
  images: string[];
  coverUrl: string;
}

const BROWSER =
  "Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 Mobile/15E148 Safari/604.1";
/** Pages are written for browsers. */
export const BROWSER_HEADERS = { "user-agent": BROWSER, "accept-language": "zh-CN,zh;q=0.9" };

const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const unreadable = () =>
  new MediaError("没能从作品页面读出视频地址", "PARSE_FAILED", "页面可能改版了；安装 yt-dlp 后再试一次");
const guarded = () => new MediaError("平台限制了这次访问", "RISK_CONTROL", "安装 yt-dlp 后可绕过该限制");

/** The data that a page's script assigns to a global name. */
function pageData(html: string, name: string): unknown {
  // Each search passes a miss on as -1, so the one check of `end` covers a missing name, brace or
  // closing tag.
  const start = html.indexOf(`window.${name}`);
  const open = start < 0 ? -1 : html.indexOf("{", start);
  const end = open < 0 ? -1 : html.indexOf("</script>", open);
  // Words about verification are looked for only when the data is missing, since a complete page
  // may contain them too.
  if (end < 0) throw /验证|captcha|verify/i.test(html) ? guarded() : unreadable();
  // Ends at the last brace before the closing tag, which drops a semicolon after the object.
  const source = html.slice(open, html.lastIndexOf("}", end) + 1);
  try {
    // The script is JavaScript and may hold `undefined`, which JSON rejects: `{"a":undefined}`
    // becomes `{"a":null}`.
    return JSON.parse(source.replace(/:\s*undefined\b/g, ":null"));
  } catch {
    throw unreadable();
  }
}

/** The first record anywhere in the data that looks like a work. */
function search(data: unknown, fits: (record: Fields) => boolean): Fields | undefined {
  const queue = [data];
  // The loop also visits what is pushed while it runs, so the search goes level by level and the
  // shallowest match wins.
  for (const value of queue) {
    if (typeof value !== "object" || value === null) continue;
    if (isRecord(value) && fits(value)) return value;
    queue.push(...Object.values(value));
  }
  return undefined;
}

const secure = (address: unknown) => text(address).replace(/^(?:http:)?\/\//, "https://");
const firstOf = (list: unknown) => (Array.isArray(list) ? secure(list[0]) : "");

function douyinWork(html: string): PageWork {
  const item = search(pageData(html, "_ROUTER_DATA"), (one) => !!one.aweme_id && !!(one.video || one.images));
  if (!item) throw unreadable();
  const { video, images } = item;
  // A missing duration gives NaN, which fails the comparison below and ends as null.
  const milliseconds = Number(fieldsOf(video).duration);
  return {
    title: text(item.desc),
    author: text(fieldsOf(item.author).nickname),
    durationSec: milliseconds > 0 ? milliseconds / 1000 : null,
    directUrl: firstOf(at(video, "play_addr", "url_list")),
    images: Array.isArray(images) ? images.map((image) => firstOf(image?.url_list)).filter(Boolean) : [],
    coverUrl: firstOf(at(video, "cover", "url_list")),
  };
}

function xiaohongshuWork(html: string): PageWork {
  const note = search(
    pageData(html, "__INITIAL_STATE__"),
    (one) => !!one.noteId && Array.isArray(one.imageList),
  );
  if (!note) throw unreadable();
  const { video, imageList } = note;
  // The streams come in groups; they are flattened into one list, and the first with a `masterUrl`
  // is used.
  const streams = Object.values(at(video, "media", "stream") ?? {}).flat() as Fields[];
  // Already in seconds, unlike the milliseconds of the Douyin page.
  const seconds = Number(at(video, "capa", "duration"));
  const images = recordsOf(imageList)
    .map((image) => secure(image.urlDefault || image.url))
    .filter(Boolean);
  // A video note's pictures serve only as its cover, so `images` stays empty for it.
  return {
    title: text(note.title) || text(note.desc),
    author: text(fieldsOf(note.user).nickname ?? fieldsOf(note.user).nickName),
    durationSec: seconds > 0 ? seconds : null,
    directUrl: secure(streams.find((stream) => stream?.masterUrl)?.masterUrl),
    images: note.type === "video" ? [] : images,
    coverUrl: images[0] ?? "",
  };
}

/** Platforms whose pages carry the work's own address. */
const READERS: Record<string, { page(address: string): string; read(html: string): PageWork }> = {
  douyin: {
    page(address) {
      const url = new URL(address);
      // The number stands in the path, or in `modal_id` when the work is opened over another page.
      // Without either, the address itself is fetched.
      const id = /\/(?:video|note|slides)\/(\d+)/.exec(url.pathname)?.[1] ?? url.searchParams.get("modal_id");
      return id ? `https://www.iesdouyin.com/share/video/${id}/` : address;
    },
    read: douyinWork,
  },
  xiaohongshu: { page: (address) => address, read: xiaohongshuWork },
};

export const hasPageReader = (platform: string) => Object.hasOwn(READERS, platform);

export async function readWorkPage(
  platform: string,
  address: string,
  request: (address: string, init: RequestInit) => Promise<Response>,
): Promise<PageWork> {
  // The platform must have passed `hasPageReader`; an unknown one has no entry to take apart.
  const { page, read } = READERS[platform];
  const response = await request(page(address), { headers: BROWSER_HEADERS });
  // Comes before the general check, so that a refusal is told as a restriction with its hint and
  // not as a bare HTTP error.
  if (response.status === 403 || response.status === 429) throw guarded();
  if (!response.ok) throw new MediaError(`作品页面打不开（HTTP ${response.status}）`, "HTTP_ERROR");
  const work = read(await response.text());
  if (!work.directUrl && work.images.length === 0) {
    throw new MediaError("这个作品里没有可下载的视频或图片", "NO_MEDIA");
  }
  return work;
}
