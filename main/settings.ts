import { resolve } from "node:path";

/**
 * Every value that an operator or a test may want to change. Each can be set through the environment variable
 * that stands beside it; what is read here is read once, at start.
 */
const env = process.env;

function number(name: string, fallback: number): number {
  const value = Number(env[name]);
  return env[name] !== undefined && env[name] !== "" && Number.isFinite(value) ? value : fallback;
}

declare const KELVO_VERSION: string;

/** Where the QQ and WeChat bots connect; given the practice gateway's origin, to its stand-ins. */
export const botServices = (practice = "") => ({
  qqTokenUrl:
    env.KELVO_QQ_TOKEN_URL || `${practice ? `${practice}/qq` : "https://bots.qq.com"}/app/getAppAccessToken`,
  qqApiUrl: env.KELVO_QQ_API_URL || (practice ? `${practice}/qq` : "https://api.sgroup.qq.com"),
  weixinUrl: env.KELVO_WEIXIN_URL || practice || "https://ilinkai.weixin.qq.com",
  weixinCdnUrl: env.KELVO_WEIXIN_CDN_URL || `${practice || "https://novac2c.cdn.weixin.qq.com"}/c2c`,
  /** How the program names itself there; "<version>" is its own. */
  weixinChannelVersion: env.KELVO_WEIXIN_CHANNEL_VERSION || "3.0.1/kelvo-<version>",
  practicePage: practice && `${practice}/bots`,
});
export type BotServices = ReturnType<typeof botServices>;

export const settings = {
  appName: "Kelvo Design",
  /** Set by the build. */
  appVersion: typeof KELVO_VERSION === "string" ? KELVO_VERSION : "0.0.0",
  appId: "studio.kelvo.design",

  /** The cloud gateway. Empty: the practice gateway is started and used. */
  gatewayUrl: env.KELVO_GATEWAY_URL ?? "",
  /** The relay by which agents in the cloud reach this computer; empty: the gateway's own site. */
  relayUrl: env.KELVO_RELAY_URL ?? "",
  /** The separate speech gateway; empty: the same address as the gateway. */
  mossUrl: env.KELVO_MOSS_URL ?? "",
  /** No window opens; the terminal prints an address for any browser. */
  headless:
    env.KELVO_HEADLESS === "1" || (process.platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY),
  /** The browser that shows the windows; empty: the one that is found. */
  browser: env.KELVO_BROWSER ?? "",
  /** The folder of all stores; empty: the system's place for application data. */
  userData: env.KELVO_USER_DATA && resolve(env.KELVO_USER_DATA),

  /** How long the services together may take to end, in milliseconds. */
  quitCleanupTimeout: number("KELVO_QUIT_TIMEOUT_MS", 8000),

  /** Where new versions are announced; empty: the gateway's own site. */
  updateFeedUrl: env.KELVO_UPDATE_FEED ?? "",
  /** What the updater takes this system for; updates install themselves on Windows alone ("win32"). */
  updatePlatform: env.KELVO_UPDATE_PLATFORM || process.platform,
  /** The archive that the program runs from, as its launcher says; empty in development. */
  archive: env.KELVO_ARCHIVE ?? "",
  contactEmail: env.KELVO_CONTACT ?? "support@kelvo.example",

  /** By which the service behind a webhook's address is known. */
  webhookDomains: [
    ["feishu.cn", "feishu"],
    ["larksuite.com", "feishu"],
    ["dingtalk.com", "dingtalk"],
    ["weixin.qq.com", "wecom"],
  ] as [domain: string, type: "feishu" | "dingtalk" | "wecom"][],

  botServices: botServices(),

  /** The quick tunnel's program: downloaded and run only when its digest is set and matches. */
  tunnel: {
    /** "<version>" is the pinned release. */
    downloadUrl:
      env.KELVO_TUNNEL_URL ||
      "https://github.com/cloudflare/cloudflared/releases/download/<version>/cloudflared-windows-amd64.exe",
    /** Where a download may end after its redirects. */
    downloadHosts: (
      env.KELVO_TUNNEL_HOSTS ||
      "github.com objects.githubusercontent.com release-assets.githubusercontent.com"
    ).split(/\s+/),
    sha256: (
      env.KELVO_TUNNEL_SHA256 ?? "555b46c85582461d189cac30d14ad05480d612613801be9f110b8ce08c5b2113"
    ).toLowerCase(),
    /** Its public addresses are one label under this domain. */
    domain: env.KELVO_TUNNEL_DOMAIN || "trycloudflare.com",
  },

  accountTimeout: number("KELVO_ACCOUNT_TIMEOUT_MS", 20_000),
  /** Prints why requests for quota and keys failed. */
  debugPoints: Boolean(env.KELVO_DEBUG_POINTS),

  requestTimeout: number("KELVO_REQUEST_TIMEOUT_MS", 120_000),
  imageRequestTimeout: number("KELVO_IMAGE_TIMEOUT_MS", 600_000),
  downloadMaxAttempts: Math.max(2, number("KELVO_DOWNLOAD_ATTEMPTS", 3)),
  modelsTtl: number("KELVO_MODELS_TTL_MS", 300_000),
  chatQuotaTtl: number("KELVO_CHAT_QUOTA_TTL_MS", 60_000),
  /** A text quota below this, counted in calls, is asked for anew before every chat. */
  chatQuotaMinLeft: number("KELVO_CHAT_QUOTA_MIN_LEFT", 100),
  /** How many requests one gateway key carries at once; 0 is any number. */
  keyConcurrency: number("KELVO_KEY_CONCURRENCY", 0),
  slotWaitTimeout: number("KELVO_SLOT_WAIT_MS", 180_000),
  /** Prints failures of those who listen to a streamed chat. */
  debugStream: Boolean(env.KELVO_DEBUG_STREAM),
  /** Prints how much each model thought before it answered, and by which field it told so. */
  debugReasoning: Boolean(env.KELVO_DEBUG_REASONING),
  /** So much room the small copies of pictures and films may take. */
  previewCacheBytes: number("KELVO_PREVIEW_CACHE_MB", 500) * 1024 * 1024,
  /** Prints the arguments and the filter of each export of a cut. */
  quickCutDebug: Boolean(env.KELVO_QUICKCUT_DEBUG),
  /** How hard the prompt optimiser's models think. */
  optimizeEfforts: {
    "gemini-4-hydrogen": env.PROMPT_OPTIMIZE_REASONING_EFFORT || "high",
    "grok-4.7-build-fast": env.PROMPT_OPTIMIZE_GROK_EFFORT || "high",
  } as Record<string, string>,
  /** The chat model that is asked first to write idea cards; empty: the run's own. */
  ideaModel: env.KELVO_IDEA_MODEL ?? "",
  videoReferenceImageMaxBytes: 31_457_280,
  /** Room for one reference video of 64 MB as text, and some pictures. */
  videoRequestMaxBytes: 96 * 1024 * 1024,

  /** Where the program that reads other sites' films is fetched from, with its published checksums. */
  ytdlpReleaseUrl: env.KELVO_YTDLP_RELEASE ?? "https://github.com/yt-dlp/yt-dlp/releases/latest/download",
  /** The link service's own address and its mirror on the mainland. */
  linkServiceLines: {
    standard: env.KELVO_TIKHUB_URL ?? "https://api.tikhub.io",
    mainland: env.KELVO_TIKHUB_MAINLAND_URL ?? "https://api.tikhub.dev",
  },

  /** The embedded browser's start page, and the address to which it appends search words. */
  browserHome: env.KELVO_BROWSER_HOME || "https://www.baidu.com/",
  browserSearch: env.KELVO_BROWSER_SEARCH || "https://www.baidu.com/s?wd=",
  /** The port of the practice sites that stand in for the creator platforms; 0: the real ones. */
  creatorSites: number("KELVO_CREATOR_SITES", 0),
  /** How long a creator page may take to confirm a post. */
  publishConfirmTimeout: number("KELVO_PUBLISH_CONFIRM_MS", 30_000),

  /** From where the character gallery may fetch pictures that a canvas names; none unless somebody says so. */
  galleryHosts: (env.KELVO_GALLERY_HOSTS ?? "").split(/\s+/).filter(Boolean),

  /** How long the faces of a film's frames may take to count: seconds, or many times as long on a busy machine. */
  faceCheckTimeout: number("KELVO_FACE_TIMEOUT_MS", 120_000),
  /** The built panel plugins, when they are not the application's own; and how long one may take to open. */
  pluginDir: env.KELVO_PLUGIN_DIR ?? "",
  panelOpenLimit: number("KELVO_PANEL_OPEN_MS", 15_000),

  /** A Python for the analysis tools: an installer that is run only when its digest is set and matches. */
  pythonInstallerUrls: (
    env.KELVO_PYTHON_INSTALLERS ??
    "https://mirrors.huaweicloud.com/python/3.12.7/python-3.12.7-amd64.exe https://www.python.org/ftp/python/3.12.7/python-3.12.7-amd64.exe"
  )
    .split(/\s+/)
    .filter(Boolean),
  pythonInstallerSha256:
    env.KELVO_PYTHON_SHA256 ?? "1206721601a62c925d4e4a0dcfc371e88f2ddbe8c0c07962ebb2be9b5bde4570",
  /** The interpreter of a Python analysis engine; empty: one of the program's own. */
  enginePython: env.KELVO_ENGINE_PYTHON ?? "",
  pipIndexUrl: env.KELVO_PIP_INDEX ?? "https://mirrors.aliyun.com/pypi/simple",
};

export type Settings = typeof settings;
