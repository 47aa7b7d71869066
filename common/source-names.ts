const NAMES: Record<string, string> = {
  douyin: "抖音",
  xiaohongshu: "小红书",
  tiktok: "TikTok",
  kuaishou: "快手",
  bilibili: "B站",
  youtube: "YouTube",
  direct: "视频直链",
  other: "其他站点",
  social: "其他站点",
  local: "本地视频",
};

/** Where a film has come from, as users call the place. */
export const sourceName = (platform: string) => NAMES[platform] ?? platform;
