/**
 * All that is known of the creator pages: the words on their controls, and the signs by which they tell what
 * happened. When a platform changes its page, this is the file to change.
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

export const CONTROLS = {
  pictureTab: /^(?:上传图文|发布图文|发表图文|图文)$/,
  /** Opens the list in which the declaration lies. */
  declarations: /^(?:内容类型声明|添加内容类型声明|添加声明|自主声明|作者声明|内容声明)$/,
  aiBox: /(?:AI|人工智能)\s*(?:技术)?(?:生成|合成)/i,
  // "发布作品" and "发布笔记" are entries of the pages' menus.
  direct: /^(?:发布|发表|立即发布)$/,
  draft: /^(?:保存草稿|存草稿|存为草稿|暂存草稿|暂存离开)$/,
};

/** Short texts of the page; only those count that were not there before. */
export const NOTICES = {
  uploading: /上传中|正在上传|处理中|转码中|^\d{1,2}(?:\.\d+)?%$/,
  uploaded: /上传成功|上传完成|已上传|重新上传|替换视频|更换视频|继续添加/,
  uploadFailed: /上传失败|上传出错|格式不支持|不支持.{0,6}格式/,
  challenge: /请完成.{0,6}验证|安全验证|拖动.{0,4}滑块|短信验证|(?:输入|获取)验证码/,
  refusal:
    /失败|[未没不].{0,3}成功|违规|不符合|频繁|无法(?:发布|发表|保存)|不能为空|请先|请(?:填写|上传|选择)/,
  direct: /(?:发布|发表)成功(?!后)|已成功(?:发布|发表)/,
  draft: /^(?!.*自动).*(?:(?:保存|暂存)(?:草稿)?成功|已(?:保存|存)[到至入]?草稿)/,
};

/** Where a page goes when a post is out. */
export const SUCCESS_PATHS: Record<PlatformId, RegExp> = {
  xiaohongshu: /^\/publish\/success/,
  douyin: /^\/creator-micro\/content\/manage/,
  kuaishou: /^\/article\/manage\/video/,
  shipinhao: /^\/platform\/post\/list/,
};
