/*
 * Posts the notice of a scheduled run to a chat service or any other address and reports the
 * outcome as a value. The type is settled first, from the request or the host, because it decides
 * the format, the signature and how the answer is read. After the address is checked, the notice
 * is posted, redirects that keep the method are followed, and a bounded part of the answer is
 * read. Success depends on both the status and, for the chat services, an error code in the body.
 */
import type { Fields } from "../../../common/values";
import { settings } from "../../settings";
import { buildSignedWebhookUrl, buildWebhookPayload, type ScheduleEvent, type WebhookType } from "./notice";

export {
  buildSignedWebhookUrl,
  buildWebhookPayload,
  readableNotice,
  type ScheduleEvent,
  type WebhookType,
} from "./notice";

/**
 * Status 0 means that there is no HTTP answer to tell of: the address was refused before sending,
 * or the request itself failed.
 */
export type WebhookResult =
  | { ok: true; status: number; type: WebhookType }
  | { ok: false; status: number; type: WebhookType; error: string };

export interface WebhookRequest {
  url: string;
  /** "auto" asks the address. */
  type?: string;
  secret?: string;
  event?: ScheduleEvent;
  /**
   * Covers the whole sending, redirects and reading included. Missing, zero or unreadable values
   * become 10,000, and anything below 1,000 is raised to 1,000.
   */
  timeoutMs?: number;
}

const ALLOWED_TYPES: readonly string[] = ["feishu", "dingtalk", "wecom", "custom"] satisfies WebhookType[];
/**
 * URL keeps the brackets around an IPv6 host, so they belong to the entry.
 */
const LOOPBACK = ["localhost", "127.0.0.1", "[::1]"];

export function detectWebhookType(address: string, requested = "auto"): WebhookType {
  const wanted = String(requested ?? "")
    .trim()
    .toLowerCase();
  // A known type outweighs the address. An unknown one such as "slack" is not an error but falls
  // through to the host.
  if (ALLOWED_TYPES.includes(wanted)) return wanted as WebhookType;
  const trimmed = String(address ?? "").trim();
  const host = URL.canParse(trimmed) ? new URL(trimmed).hostname : "";
  // The dot matters: "open.feishu.cn" belongs to "feishu.cn", while "notfeishu.cn" does not.
  const found = settings.webhookDomains.find(([domain]) => host === domain || host.endsWith(`.${domain}`));
  return found?.[1] ?? "custom";
}

export function validateWebhookUrl(
  address: string,
): { ok: true; url: string } | { ok: false; url: ""; error: string } {
  const trimmed = String(address ?? "").trim();
  const refuse = (error: string) => ({ ok: false as const, url: "" as const, error });
  if (!trimmed) return refuse("请填写 Webhook URL");
  if (!URL.canParse(trimmed)) return refuse("Webhook URL 格式无效");
  const url = new URL(trimmed);
  // URL has already put the host in lower case, so an exact comparison is enough.
  if (url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK.includes(url.hostname))) {
    return { ok: true, url: url.href };
  }
  return refuse("Webhook 仅支持 HTTPS 地址（本地调试允许 localhost / 127.0.0.1）");
}

function parsed(body: string): Fields {
  try {
    // The body `null` is valid JSON; the fallback keeps later field reads from throwing.
    return JSON.parse(body) ?? {};
  } catch {
    return {};
  }
}

/** Why the service did not deliver the notice, though its answer may look like a success; empty when it did. */
function failureOf(type: WebhookType, status: number, body: string): string {
  const answer = parsed(body);
  if (status < 200 || status > 299) {
    // The first field with content wins; without one, the first 200 characters of the body are
    // shown.
    const detail =
      [answer.msg, answer.errmsg, answer.error, answer.message].find(Boolean) ?? body.slice(0, 200);
    const text = typeof detail === "string" ? detail : JSON.stringify(detail);
    return `HTTP ${status}${text && `：${text}`}`;
  }
  // "Busy" comes as a negative number.
  const failed = (code: unknown) => typeof code === "number" && code !== 0;
  // Codes are judged only for the services known to use them. A custom address may put anything in
  // `code`, so there the HTTP status alone decides.
  if (type === "feishu" && failed(answer.code)) return String(answer.msg || `飞书错误码 ${answer.code}`);
  if ((type === "dingtalk" || type === "wecom") && failed(answer.errcode)) {
    return String(answer.errmsg || `错误码 ${answer.errcode}`);
  }
  return "";
}

/** Enough for any answer: who never stops talking must not fill the memory. */
const MOST_BYTES = 65_536;

async function beginningOf({ body }: Response): Promise<string> {
  const chunks: Uint8Array[] = [];
  let left = MOST_BYTES;
  for await (const chunk of body ?? []) {
    chunks.push(chunk);
    left -= chunk.length;
    // Whole chunks are kept, so the text may pass the limit by part of the last one. Leaving the
    // loop cancels the stream.
    if (left <= 0) break;
  }
  return Buffer.concat(chunks).toString("utf8");
}

/**
 * Five redirects mean at most six posts, the first included.
 */
const MOST_HOPS = 5;

/** Posts a notice once. Never fails: the answer tells what became of it. */
export async function sendWebhook(
  { url, type: requested, secret, event = {}, timeoutMs }: WebhookRequest,
  request: typeof fetch | undefined = globalThis.fetch,
): Promise<WebhookResult> {
  const type = detectWebhookType(url, requested);
  const refuse = (error: string, status = 0) => ({ ok: false as const, status, type, error });
  const checked = validateWebhookUrl(url);
  if (!checked.ok) return refuse(checked.error);
  if (typeof request !== "function") return refuse("当前运行时不支持 fetch");
  // One moment serves both the body and the address, so the signature's time does not depend on
  // where it is placed.
  const nowMs = Date.now();
  // The same object goes with each hop: the body is a string and can be sent again, and the one
  // signal sets a common deadline. Redirects are left to the loop below so that each target can be
  // checked first.
  const init: RequestInit = {
    method: "POST",
    headers: { "Content-Type": "application/json; charset=utf-8" },
    body: JSON.stringify(buildWebhookPayload(type, event, secret, { nowMs })),
    redirect: "manual",
    signal: AbortSignal.timeout(Math.max(1000, Number(timeoutMs) || 10_000)),
  };
  try {
    let address = buildSignedWebhookUrl(checked.url, type, secret, nowMs);
    let response = await request(address, init);
    // These take the notice along. Any other redirect is the reading of some page, whose success is no delivery.
    for (let hops = 0; [307, 308].includes(response.status) && hops < MOST_HOPS; hops += 1) {
      const location = response.headers.get("location");
      if (!location) break;
      // A relative target is resolved against the current address, then held to the same rule as
      // the address the user entered.
      const next = validateWebhookUrl(
        URL.canParse(location, address) ? new URL(location, address).href : location,
      );
      if (!next.ok) return refuse(next.error, response.status);
      void response.body?.cancel().catch(() => undefined);
      address = next.url;
      response = await request(address, init);
    }
    // The status is known by now, so a body that breaks off counts as empty and leaves the
    // decision to the status.
    const body = await beginningOf(response).catch(() => "");
    const error = failureOf(type, response.status, body);
    return error ? refuse(error, response.status) : { ok: true, status: response.status, type };
  } catch (error) {
    return refuse((error as Error).message || "Webhook 请求失败");
  }
}
