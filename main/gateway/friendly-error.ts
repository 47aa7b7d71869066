import { fieldsOf, isRecord } from "../../common/values";
import { redacted } from "../base/redact";
import { isGatewaysWord, isWebPage, MiraboError, UNKNOWN_MODEL } from "./errors";

const ARREARS = /上游.{0,12}(?:欠费|余额不足)|226638/s;
const OVERFLOW = new RegExp(
  [
    "context[_\\s-]*(?:length|window)",
    "maximum context|max_prompt_tokens|(?:prompt|input) is too long|too many tokens|token limit|tokens exceed",
    "request entity too large|payload too large",
    "上下文.*?(?:过长|超限|超出)|超出(?:最大)?上下文|输入过长|提示词过长",
  ].join("|"),
  "is",
);
/** The gateway may pass on the page of whoever stands behind it; "<图1> …" is a sentence of its own. */
const PAGE = /^<(?:!doctype|\?xml|html|head|body)\b/i;
const CHINESE = /[\u4e00-\u9fa5]/;

/** A refusal may repeat the key, and what is told of it gets into projects, which people hand on. */
const asText = (value: unknown) =>
  typeof value === "string" || typeof value === "number" ? redacted(String(value).trim()) : "";

/** The code and the upstream's own words, wherever this kind of gateway puts them. */
function readFailure(payload: unknown): { code: string; raw: string } {
  if (typeof payload === "string") return { code: "", raw: asText(payload).slice(0, 200) };
  const error = isRecord(payload) ? (payload.error ?? payload) : {};
  if (typeof error === "string") return { code: "", raw: asText(error) };
  const { code, type, message, detail } = fieldsOf(error);
  return { code: asText(code) || asText(type), raw: asText(message) || asText(detail) };
}

export type FriendlyError = ReturnType<typeof createFriendlyError>;

/** Turns a failed reply into what the user reads; `site` is the host where keys and tasks are looked after. */
export function createFriendlyError(site: string) {
  const presets: Record<number, [message: string, hint: string]> = {
    400: ["请求参数被拒绝", "检查提示词、尺寸、时长是否在允许范围"],
    401: ["API Key 无效或已吊销", `到 ${site}/keys 重新创建，再填入模型中心`],
    402: ["账户额度不足", "请在账户中查看对应的图片、视频或文本额度"],
    403: ["这把 Key 没有该能力的权限", `到 ${site}/keys 点「改权限」，补上 image / video / audio scope`],
    429: ["请求过于频繁或并发出片任务已满", "已自动切换密钥重试；若所有密钥均达到并发上限，请稍后重试"],
  };

  return function friendlyError(status: number, payload: unknown): MiraboError {
    const failure = readFailure(payload);
    const code = failure.code || `http_${status}`;
    const upstream = failure.raw;
    const isPage = isGatewaysWord(payload) ? PAGE.test(upstream) : isWebPage(upstream);
    const raw = isPage ? "" : upstream;
    const original = raw ? `（上游原文：${raw}）` : "";
    const readable = CHINESE.test(raw);
    const arrears = ARREARS.test(raw);
    const overflow = status === 413 || ((!status || status === 400) && OVERFLOW.test(`${code} ${raw}`));
    const [preset, presetHint] = (!isPage && presets[status]) || ["", ""];

    let message = preset || raw || `请求失败（HTTP ${status}）`;
    if (status === 402 && raw.includes("额度") && !raw.includes("积分")) message = raw;
    else if (arrears) message = "上游账户欠费，视频通道暂不可用";
    else if (UNKNOWN_MODEL.test(raw)) message = raw;
    else if (overflow) message = "上下文长度或图片体积超出模型上限";
    else if ((status === 400 || status === 429) && readable) message = raw;

    let hint = presetHint || raw;
    if (arrears) hint = "这是上游账户欠费，不是接口参数问题；充值后即可恢复";
    else if (overflow) hint = `已超出模型窗口限制，可精简历史或更换大窗口模型${original}`;
    else if (status === 400 && !readable) hint = presetHint + original;

    return new MiraboError(message, {
      status,
      code: overflow ? "CONTEXT_LENGTH_EXCEEDED" : code,
      upstream,
      hint,
      isGatewaysWord: isGatewaysWord(payload),
    });
  };
}
