/** The creator platforms that posts are published to. */
import { asText, cutTo } from "./values";

export const PLATFORM_ORDER = ["xiaohongshu", "douyin", "kuaishou", "shipinhao"] as const;
export type PlatformId = (typeof PLATFORM_ORDER)[number];

export interface Platform {
  id: PlatformId;
  name: string;
  aliases: readonly string[];
  /** What an account space for this platform is tagged. */
  tagLabel: string;
  titleLimit: number;
  creatorTitle: string;
  publishVideoUrl: string;
  /** Where a sign-in shows, if not on the upload page, and the pairs of texts by which. */
  creatorStatusUrl?: string;
  creatorStatusMarkers?: readonly (readonly string[])[];
  commerceTitle: string;
  commerceUrl: string;
  commerceSelectionUrl?: string;
  commerceShopUrl?: string;
  /** Where its sign-in takes place, and whose cookies a sign-out removes. */
  clearCookieDomains: readonly string[];
  /** Where its sign-in cookies lie: those of the creator centre, and those of the commerce back office. */
  cookieDomains: readonly string[];
  commerceCookieDomains?: readonly string[];
  /** Whose stored data a sign-out empties. */
  origins: readonly string[];
  /** A practice site stands in for it. */
  practice?: true;
}

export type PlatformTable = Readonly<Record<PlatformId, Platform>>;

export const PLATFORM_CONFIG: PlatformTable = {
  xiaohongshu: {
    id: "xiaohongshu",
    name: "小红书",
    aliases: ["", "xhs", "red"],
    tagLabel: "小红书号",
    titleLimit: 20,
    creatorTitle: "小红书创作者平台",
    publishVideoUrl: "https://creator.xiaohongshu.com/publish/publish?target=video",
    commerceTitle: "小红书千帆带货后台",
    commerceUrl: "https://ark.xiaohongshu.com/",
    clearCookieDomains: ["xiaohongshu.com"],
    cookieDomains: ["xiaohongshu.com"],
    origins: [
      "https://creator.xiaohongshu.com",
      "https://www.xiaohongshu.com",
      "https://ark.xiaohongshu.com",
    ],
  },
  douyin: {
    id: "douyin",
    name: "抖音",
    aliases: ["dy"],
    tagLabel: "抖音号",
    titleLimit: 30,
    creatorTitle: "抖音创作者平台",
    publishVideoUrl: "https://creator.douyin.com/creator-micro/content/upload",
    commerceTitle: "抖音精选联盟 / 巨量百应",
    commerceUrl: "https://buyin.jinritemai.com/",
    clearCookieDomains: ["douyin.com"],
    cookieDomains: ["douyin.com"],
    origins: ["https://creator.douyin.com", "https://www.douyin.com"],
  },
  kuaishou: {
    id: "kuaishou",
    name: "快手",
    aliases: ["ks", "快手小店", "快分销"],
    tagLabel: "快手号",
    titleLimit: 30,
    creatorTitle: "快手创作者服务平台",
    publishVideoUrl: "https://cp.kuaishou.com/article/publish/video",
    commerceTitle: "快手小店 / 达人带货工作台",
    commerceUrl: "https://s.kwaixiaodian.com/",
    commerceSelectionUrl: "https://cps.kwaixiaodian.com/",
    clearCookieDomains: ["kuaishou.com", "kwaixiaodian.com"],
    cookieDomains: ["kuaishou.com"],
    commerceCookieDomains: ["kwaixiaodian.com"],
    origins: [
      "https://cp.kuaishou.com",
      "https://www.kuaishou.com",
      "https://passport.kuaishou.com",
      "https://s.kwaixiaodian.com",
      "https://cps.kwaixiaodian.com",
    ],
  },
  shipinhao: {
    id: "shipinhao",
    name: "视频号",
    aliases: ["sph", "wechat", "weixin", "channels", "wechat_channels", "微信视频号", "微信小店"],
    tagLabel: "视频号",
    titleLimit: 16,
    creatorTitle: "微信视频号助手",
    publishVideoUrl: "https://channels.weixin.qq.com/platform/post/create",
    creatorStatusUrl: "https://channels.weixin.qq.com/platform",
    creatorStatusMarkers: [
      ["昨日数据", "视频号ID"],
      ["昨日数据", "最近视频"],
    ],
    commerceTitle: "微信小店带货助手",
    commerceUrl: "https://store.weixin.qq.com/talent",
    commerceShopUrl: "https://store.weixin.qq.com/shop",
    clearCookieDomains: ["weixin.qq.com"],
    cookieDomains: ["channels.weixin.qq.com"],
    commerceCookieDomains: ["store.weixin.qq.com"],
    origins: ["https://channels.weixin.qq.com", "https://store.weixin.qq.com"],
  },
};

/** A record with one value for each platform, in their order. */
export const byPlatform = <Value>(make: (id: PlatformId) => Value) =>
  Object.fromEntries(PLATFORM_ORDER.map((id) => [id, make(id)])) as Record<PlatformId, Value>;

/** With the port of the practice sites the table leads to them, so that no practice drawing reaches a real account. */
export function platformTable(practicePort = 0): PlatformTable {
  if (!practicePort) return PLATFORM_CONFIG;
  return byPlatform((id) => {
    const real = PLATFORM_CONFIG[id];
    const origin = `http://creator.${id}.localhost:${practicePort}`;
    const moved = (address: string) => address.replace(/^https:\/\/[^/]+/, origin);
    return {
      ...real,
      practice: true,
      publishVideoUrl: moved(real.publishVideoUrl),
      creatorStatusUrl: real.creatorStatusUrl && moved(real.creatorStatusUrl),
      commerceUrl: `${origin}/commerce`,
      commerceSelectionUrl: real.commerceSelectionUrl && `${origin}/commerce`,
      commerceShopUrl: real.commerceShopUrl && `${origin}/commerce`,
      clearCookieDomains: [`${id}.localhost`],
      cookieDomains: [`${id}.localhost`],
      commerceCookieDomains: real.commerceCookieDomains && [],
      origins: [origin],
    };
  });
}

/** By its id, its name or an alias; nothing at all means the first. */
export function findPlatform(text: unknown): PlatformId | undefined {
  const wanted = asText(text).trim().toLowerCase();
  return PLATFORM_ORDER.find((id) =>
    [id, PLATFORM_CONFIG[id].name, ...PLATFORM_CONFIG[id].aliases].includes(wanted),
  );
}

export function normalizePlatform(text: unknown = ""): PlatformId {
  const id = findPlatform(text);
  if (id) return id;
  throw new Error(`暂不支持发布平台「${asText(text).trim()}」（当前支持 ${PLATFORM_ORDER.join(" / ")}）`);
}

/** For choices in which a wrong name does no harm. */
export const normalizeUiPlatform = (text: unknown): PlatformId => findPlatform(text) ?? "xiaohongshu";

export function domainMatches(domain: string, base: string): boolean {
  const host = domain.replace(/^\.+/, "").toLowerCase();
  return host === base || host.endsWith(`.${base}`);
}

/** Whether an address is one of the platform's own pages. */
export function isPlatformLoginUrl(address: string, platform: Platform): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return (
    protocol === (platform.practice ? "http:" : "https:") &&
    platform.clearCookieDomains.some((domain) => domainMatches(hostname, domain))
  );
}

/** Topic words without "#": at most ten, each once. */
export function normalizeTagTokenList(values: unknown): string[] {
  const words = [values].flat().flatMap((value) => asText(value).split(/[,，\s#]+/));
  return [...new Set(words.map((word) => cutTo(word, 24)).filter(Boolean))].slice(0, 10);
}

/** The public home pages of the sites that the browser has shortcuts to. */
export const SITE_HOME_URLS = {
  baidu: "https://www.baidu.com/",
  douyin: "https://www.douyin.com/",
  xiaohongshu: "https://www.xiaohongshu.com/",
  kuaishou: "https://www.kuaishou.com/",
  shipinhao: "https://channels.weixin.qq.com/",
  bilibili: "https://www.bilibili.com/",
  taobao: "https://www.taobao.com/",
} as const;
