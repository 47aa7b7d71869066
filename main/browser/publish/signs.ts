/**
 * All that is known of the creator pages: the words on their controls, and the signs by which they tell what
 * happened. When a platform changes its page, this is the file to change. Whether the agent asks before it presses such
 * a button is decided by `vision/press-names.ts`.
 */
import type { PlatformId } from "../../../common/platforms";

export const SIGN_IN_COOKIES: Record<PlatformId, string[]> = {
  xiaohongshu: ["galaxy_creator_session_id", "access-token-creator.xiaohongshu.com", "customer-sso-sid"],
  douyin: ["sessionid", "sessionid_ss", "sid_tt", "sid_guard"],
  kuaishou: ["kuaishou.web.cp.api_st", "passToken", "kuaishou.shop.b_st"],
  shipinhao: ["sessionid", "wxuin", "biz_token", "talent_token"],
};

export const SIGNED_OUT = {
  address: /\/login|login\.html|login\/qr|passport\.|sso\/login/i,
  words: /扫码登录|验证码登录|手机号登录|登录创作者|立即登录|微信扫码|快手App扫码|请使用微信扫一扫/,
};

/** What can be typed into, and the placeholders by which the two fields are known. */
export const FIELDS = {
  title: { kinds: 'input:not([type]), input[type="text"]', hint: /标题|概括视频主要内容/ },
  body: { kinds: 'textarea, [contenteditable]:not([contenteditable="false"])', hint: /正文|描述|简介/ },
};

/** Where a page without a title field takes the title as the body's first line. */
export const TITLE_IN_BODY: PlatformId[] = ["kuaishou"];

/** What a title may not hold there, and how many signs it has at least. */
export const TITLE_RULES: Partial<Record<PlatformId, { refused: RegExp; least: number }>> = {
  shipinhao: { refused: /[^\p{L}\p{N}《》“”:+?%°]+/gu, least: 6 },
};

export const TOPIC_LIMITS: Partial<Record<PlatformId, number>> = { douyin: 5, kuaishou: 4 };

export const CONTROLS = {
  /** Leads from a site's first page to its form. */
  way: /^发表视频$/,
  pictureTab: /^(?:上传图文|发布图文|发表图文|图文)$/,
  /** Opens the list in which the declaration lies; where it stood, the chosen line stands then. */
  declarations:
    /^(?:内容类型声明|添加内容类型声明|添加声明|(?:请选择)?自主声明|作者声明|内容声明|为作品添加补充说明|选择视频标注)$/,
  /** Whole lines only: others offer a generated cover, or deny it. */
  ai: /^(?:(?:笔记|内容|作品|视频|图片)?[含由为]\s*(?:AI|人工智能)\s*(?:技术)?(?:生成|合成)(?:内容)?|(?:AI|人工智能)\s*(?:生成|合成)内容)$/i,
  settle: /^确\s?[定认]$/,
  /** Puts a hint away that lies over the form. */
  known: /^(?:我)?知道了$/,
  // "发布作品" and "发布笔记" are entries of the pages' menus.
  direct: /^(?:发布|发表|立即发布)$/,
  /** Asks about that press once more. */
  again: /^确认发布$/,
  draft: /^(?:保存草稿|存草稿|存为草稿|暂存草稿|暂存离开)$/,
};

/** Short texts of the page; only those count that were not there before. */
export const NOTICES = {
  /** A standing line of 抖音 tells what to do if a film is 还在上传中. */
  uploading: /(?<!还在)上传中|正在上传/,
  working: /处理中|转码中|^\d{1,2}(?:\.\d+)?%$/,
  uploaded: /上传(?:成功|完成)(?!后)/,
  /** Offered for what has been uploaded, but on some pages from the first moment. */
  replaceable: /重新上传|替换视频|更换视频|继续添加/,
  uploadFailed: /上传失败|上传出错|格式不支持|不支持.{0,6}格式/,
  challenge: /请完成.{0,6}验证|安全验证|拖动.{0,4}滑块|短信验证|(?:输入|获取)验证码/,
  refusal:
    /失败|[未没不].{0,3}成功|违规|不符合|频繁|无法(?:发布|发表|保存)|不能为空|请先|请(?:填写|上传|选择|设置)/,
  direct: /(?:发布|发表)成功(?!后)|已成功(?:发布|发表)/,
  draft: /^(?!.*自动).*(?:(?:保存|暂存)(?:草稿)?成功|已(?:保存|存)[到至入]?草稿)|^(?:草稿)?已保存$/,
};

/** Where a film's upload is known by one sign only: the page says 上传中, or its button cannot be pressed. */
export const UPLOAD_SIGNS: Partial<Record<PlatformId, "words" | "button">> = {
  kuaishou: "words",
  shipinhao: "button",
};

/** Where a page goes when a post is out. */
export const SUCCESS_PATHS: Record<PlatformId, RegExp> = {
  xiaohongshu: /^\/publish\/success/,
  douyin: /^\/creator-micro\/content\/manage/,
  kuaishou: /^\/article\/manage\/video/,
  shipinhao: /^\/platform\/post\/list/,
};
