/** Which service a link belongs to, and where its short links lead from. */
const PLATFORMS: [name: string, hosts: string[]][] = [
  ["douyin", ["douyin.com", "iesdouyin.com"]],
  ["xiaohongshu", ["xiaohongshu.com", "xhslink.com"]],
  ["bilibili", ["bilibili.com", "b23.tv"]],
  ["youtube", ["youtube.com", "youtu.be"]],
  ["tiktok", ["tiktok.com"]],
  ["kuaishou", ["kuaishou.com", "gifshow.com", "chenzhongtech.com"]],
];
const SHORT =
  /^(?:v\.douyin\.com|(?:www\.)?xhslink\.com|b23\.tv|v\.kuaishou\.com|v[mt]\.tiktok\.com|t\.cn)$/i;
/** What stands around a link in a share text, and is no part of it. */
const LINK = /https?:\/\/[^\s"'<>，。！？、；：（）【】「」『』《》\u4e00-\u9fff]+/i;
const BARE = /(?:[\w-]+\.)+(?:com|cn|tv|be|net)\/[^\s"'<>，。！？、；：（）【】「」『』《》\u4e00-\u9fff]+/i;

const hostOf = (address: string) => new URL(address).hostname.toLowerCase();

export function platformOf(address: string): string {
  const host = hostOf(address);
  const known = PLATFORMS.find(([, hosts]) => hosts.some((one) => host === one || host.endsWith(`.${one}`)));
  return known?.[0] ?? "other";
}

export const isShortLink = (address: string) => SHORT.test(hostOf(address));

export type SharedWork = { address: string } | { workId: string };

/** Finds the work in whatever was pasted: a link, the whole share text of an app, or the number of a work. */
export function findWork(given: string): SharedWork | undefined {
  const text = given.trim();
  if (/^\d{15,25}$/.test(text)) return { workId: text };
  const link = LINK.exec(text)?.[0] ?? (BARE.exec(text) ? `https://${BARE.exec(text)?.[0]}` : "");
  const address = link.replace(/[),.;!?\]]+$/, "");
  return URL.canParse(address) ? { address } : undefined;
}
