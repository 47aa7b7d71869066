/*
 * Makes one HTTP call to the WeChat bot service and sorts its outcome. A refusal by the service
 * becomes a `BotRefusal`, with `SessionExpired` as its special case, and other trouble stays a
 * plain error, so callers can tell what is worth another try. `followed` checks an address before
 * later calls use it as their base.
 */
import { randomBytes } from "node:crypto";
import { type Fields, trimmedText } from "../../../common/values";
import { BotRefusal, REQUEST_MS, recordIn, within } from "../client";

export interface WeixinService {
  baseUrl: string;
  cdnUrl: string;
  /** "3.0.1/kelvo-1.0.0" */
  channelVersion: string;
}

/** The service holds a poll for 35 s. */
export const POLL_MS = 45_000;

export class SessionExpired extends BotRefusal {}
const SESSION_EXPIRED = -14;

/**
 * One byte for each part: "3.0.1/kelvo-1.0.0" gives 3, 0 and 1, as parsing stops at the slash, and
 * so 3 × 65536 + 1 = "196609".
 */
function clientVersion(version: string): string {
  const [major = 0, minor = 0, patch = 0] = version
    .split(".")
    .map((part) => Number.parseInt(part, 10) & 0xff);
  return String((major << 16) | (minor << 8) | patch);
}

/** An address to which the service sends us on; the token must not travel there in the open. */
export function followed({ baseUrl }: WeixinService, given: unknown): string {
  const text = trimmedText(given);
  if (!text) return baseUrl;
  const address = text.includes("://") ? text : `https://${text}`;
  const { origin = "", protocol = "" } = URL.canParse(address) ? new URL(address) : {};
  // The configured address may be plain http and is kept as it stands. Another one must be https,
  // and just its origin is used; what cannot be parsed has no protocol and is refused.
  if (origin === new URL(baseUrl).origin) return baseUrl;
  if (protocol !== "https:") throw new BotRefusal("微信返回的服务地址无效");
  return origin;
}

export interface WeixinCall {
  /** Without one the call is a GET. */
  body?: Fields;
  token?: string;
  ms?: number;
  stop?: AbortSignal;
}

export function callWeixin(service: WeixinService, path: string, call: WeixinCall): Promise<Fields> {
  const { body, token, ms = REQUEST_MS, stop } = call;
  const { baseUrl, channelVersion } = service;
  const headers = {
    "iLink-App-Id": "bot",
    "iLink-App-ClientVersion": clientVersion(channelVersion),
    ...(body && {
      "Content-Type": "application/json",
      AuthorizationType: "ilink_bot_token",
      "X-WECHAT-UIN": Buffer.from(String(randomBytes(4).readUInt32BE())).toString("base64"),
    }),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  const sent =
    body && JSON.stringify({ ...body, ...(token && { base_info: { channel_version: channelVersion } }) });
  return within(ms, stop, async (signal) => {
    const method = body ? "POST" : "GET";
    const response = await fetch(`${baseUrl}/ilink/bot/${path}`, {
      method,
      headers,
      body: sent,
      redirect: "error",
      signal,
    });
    // The ids have more digits than a number keeps.
    const text = (await response.text()).replace(/("message_id"\s*:\s*)(\d+)/g, '$1"$2"');
    // Comes before the body is parsed: a failing server may send something other than JSON, and
    // this is no refusal.
    if (response.status >= 500) throw new Error(`微信服务暂不可用（HTTP ${response.status}）`);
    const answer = text.trim() ? recordIn(text) : {};
    const codes = [Number(answer?.ret) || 0, Number(answer?.errcode) || 0];
    if (codes.includes(SESSION_EXPIRED)) throw new SessionExpired("微信登录已过期，请重新扫码绑定");
    // With `ret` -2 the code is -2; a 404 with an empty body gives "HTTP 404".
    const code = codes.find(Boolean) ?? (response.ok ? 0 : `HTTP ${response.status}`);
    if (code) throw new BotRefusal(`微信拒绝了请求（${`${code} ${trimmedText(answer?.errmsg)}`.trim()}）`);
    if (!answer) throw new Error("微信的回应无法读取");
    return answer;
  });
}
