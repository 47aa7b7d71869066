import { SITE_HOME_URLS } from "../../common/platforms";
import { asText } from "../../common/values";

const LOOPBACK = /^(?:localhost|127\.0\.0\.1)(?::\d+)?(?:[/?#]\S*)?$/i;
const HOST_WITH_PORT = /^[a-z\d-]+(?:\.[a-z\d-]+)+:\d+(?:[/?#]\S*)?$/i;
const HOST = /^[a-z\d-]+(?:\.[a-z\d-]+)+(?:[/?#]\S*)?$/i;

export interface StartPages {
  /** The start page. */
  browserHome: string;
  /** The search words are appended to it. */
  browserSearch: string;
}

export const withoutControls = (text: unknown) =>
  asText(text)
    .replace(/[\u0000-\u001f\u007f]/g, "")
    .trim();

/** The address for what somebody typed; fails for one that is no web page. */
export function normalizeUrl(typed: unknown, { browserHome, browserSearch }: StartPages): string {
  const text = withoutControls(typed);
  if (!text) return browserHome;
  // Before the scheme, for which a host with a port would be taken.
  if (LOOPBACK.test(text)) return new URL(`http://${text}`).href;
  if (HOST_WITH_PORT.test(text)) return new URL(`https://${text}`).href;
  const scheme = /^[a-z][a-z\d+.-]*:/i.exec(text)?.[0].toLowerCase();
  if (scheme === "about:") {
    if (text.toLowerCase() === "about:blank") return "about:blank";
    throw new Error(`不允许导航到 ${text}`);
  }
  if (scheme === "http:" || scheme === "https:") return new URL(text).href;
  if (scheme) throw new Error(`内置浏览器仅允许 http/https 网页，已拦截协议 ${scheme}`);
  return HOST.test(text) ? new URL(`https://${text}`).href : browserSearch + encodeURIComponent(text);
}

export const isWebAddress = (text: string) => /^https?:\/\//i.test(text);

export const isAllowedNavUrl = (text: string) =>
  URL.canParse(text) && /^(?:https?:|about:blank$)/.test(new URL(text).href);

const SEARCHES: Record<string, (words: string) => string> = {
  douyin: (words) => `https://www.douyin.com/search/${words}`,
  xiaohongshu: (words) =>
    `https://www.xiaohongshu.com/search_result?keyword=${words}&source=web_search_result_notes`,
  kuaishou: (words) => `https://www.kuaishou.com/search/video?searchKey=${words}`,
  shipinhao: () => SITE_HOME_URLS.shipinhao,
  bilibili: (words) => `https://search.bilibili.com/all?keyword=${words}`,
  taobao: (words) => `https://s.taobao.com/search?q=${words}`,
};

/** A site's results for some words, or without words its home page; empty when there is neither. */
export function buildPlatformSearchUrl(site: unknown, query: unknown): string {
  const key = asText(site).trim().toLowerCase();
  const words = encodeURIComponent(asText(query).trim());
  if (!words) return Object.entries(SITE_HOME_URLS).find(([name]) => name === key)?.[1] ?? "";
  return Object.hasOwn(SEARCHES, key) ? SEARCHES[key](words) : `https://www.baidu.com/s?wd=${words}`;
}
