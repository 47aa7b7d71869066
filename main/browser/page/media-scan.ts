/*
 * Collects the images, videos and a text preview of the page in a tab. `scanMedia` runs inside the
 * page and answers plain data; `createMediaScan` finds the tab, runs that script and adds what is
 * known only outside of the page. A missing tab and a failed script both come back as a refusal,
 * so the caller gets no exception from them.
 */
import type { PageImage, PageMediaScan, PageVideo, Refusal } from "../../../common/records/browser";
import { reasonOf } from "../../../common/values";
import type { BrowserCore } from "../core";
import { refused } from "../outcomes";
import { NO_PAGE } from "../tabs";
import { type Kit, runIn } from "./kit";

/** Pages of one film, whose link the share-link service can read. */
const VIDEO_PAGES =
  /douyin\.com\/video\/|v\.douyin\.com|xiaohongshu\.com\/(?:explore|discovery\/item)\/|bilibili\.com\/video\/|youtube\.com\/watch|youtu\.be\/|kuaishou\.com\/short-video\//i;

/**
 * It is sent as its text, so its helpers have to stand inside it and `VIDEO_PAGES` is out of reach
 * here.
 */
function scanMedia({ reading }: Kit) {
  const isWeb = (url: string) => /^https?:\/\//i.test(url);
  const meta = (selector: string) => document.querySelector<HTMLMetaElement>(selector)?.content ?? "";
  const distinct = <Item extends { url: string }>(items: Item[]) => {
    // The empty address counts as taken from the start, which drops items without one. Of equal
    // addresses the first stays.
    const taken = new Set([""]);
    return items.filter(({ url }) => !taken.has(url) && taken.add(url));
  };
  const image = (url: string, width: number, height: number, alt: string): PageImage => ({
    url: url.trim(),
    width,
    height,
    alt: alt.trim().slice(0, 80),
  });
  // A duration that is NaN before the metadata has loaded, or Infinity for a live stream, becomes
  // 0; 12.345 becomes 12.3.
  const video = (url: string, element?: HTMLVideoElement): PageVideo => ({
    url: url.trim(),
    isBlob: /^blob:/i.test(url.trim()),
    poster: element && isWeb(element.poster) ? element.poster : "",
    width: element?.videoWidth || element?.clientWidth || 0,
    height: element?.videoHeight || element?.clientHeight || 0,
    durationSec: element && Number.isFinite(element.duration) ? Math.round(element.duration * 10) / 10 : 0,
  });

  // The preview image has no measured size. The assumed 800 × 800 gets it past the filter and
  // ranks it as 640,000 pixels, also when the same address follows as an element.
  const card = meta('meta[property="og:image"], meta[name="twitter:image"]');
  const images = [
    image(card, 800, 800, document.title || "封面图"),
    ...[...document.images].map((one) =>
      image(
        one.currentSrc || one.src || one.dataset.src || "",
        one.naturalWidth || one.width,
        one.naturalHeight || one.height,
        one.alt || one.title,
      ),
    ),
  ].filter(({ url, width, height }) => isWeb(url) && width >= 120 && height >= 120);
  // Unlike images, videos are not filtered by scheme: a blob address stays in the list, marked by
  // `isBlob`.
  const videos = [
    video(meta('meta[property="og:video"], meta[property="og:video:url"]')),
    ...[...document.querySelectorAll("video")].map((one) =>
      video(one.currentSrc || one.src || one.querySelector("source")?.src || "", one),
    ),
  ];
  return {
    url: location.href,
    title: document.title,
    textPreview: reading(2400),
    images: distinct(images)
      .sort((a, b) => b.width * b.height - a.width * a.height)
      .slice(0, 24),
    videos: distinct(videos).slice(0, 12),
  };
}

export const createMediaScan = ({ tabs }: BrowserCore) =>
  async function extractPageMedia(tabId = ""): Promise<{ ok: true; data: PageMediaScan } | Refusal> {
    const tab = tabs.find(tabId);
    if (!tab) return refused(NO_PAGE);
    try {
      const scan = await runIn(await tabs.pageOf(tab), scanMedia);
      // Tested on the address that the script itself read, so it belongs to the page that was
      // scanned even if the tab has moved on.
      return { ok: true, data: { ...scan, tabId: tab.id, isShareableVideoPage: VIDEO_PAGES.test(scan.url) } };
    } catch (error) {
      return refused(`提取网页媒体失败：${reasonOf(error)}`);
    }
  };
