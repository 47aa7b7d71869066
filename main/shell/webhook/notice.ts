/*
 * Turns the record of one scheduled run into the message that each service expects. The chat
 * formats share one set of prepared pieces, with defaults filled in and long texts cut, and differ
 * only in layout; the custom format passes the fields on uncut. Signatures go to different places:
 * `feishu` carries its own in the body, `dingtalk` in the address. A sender therefore calls both
 * build functions and gives them the same time.
 */
import { createHmac } from "node:crypto";
import { asText } from "../../../common/values";

export type WebhookType = "feishu" | "dingtalk" | "wecom" | "custom";

/** What a notice tells about one run of a scheduled task. */
export interface ScheduleEvent {
  taskId?: string;
  taskName?: string;
  runId?: string;
  status?: string;
  trigger?: string;
  /** The canvas on which the task works. */
  workspace?: string;
  credits?: number;
  modelCredits?: number;
  elapsedMs?: number;
  replySummary?: string;
  error?: string;
  startedAt?: string;
  finishedAt?: string;
}

/**
 * Failure has no entry: an unlisted or missing status is shown as failed.
 */
const STATUS: Record<string, string> = {
  succeeded: "✅ 成功",
  cancelled: "⏹ 已取消",
  test: "🔔 测试推送",
};
const TRIGGER: Record<string, string> = {
  manual: "手动触发",
  misfire: "开机/唤醒补跑",
  retry: "失败重试",
  test: "配置测试",
};

/**
 * Accepts numeric text, so "12" gives 12; whatever yields no finite number becomes 0.
 */
const asNumber = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);
/**
 * The key comes first. Both arguments are strings, so swapping them would go unnoticed and give a
 * wrong signature.
 */
const hmac = (key: string, message: string) => createHmac("sha256", key).update(message).digest("base64");

function clip(value: unknown, limit: number): string {
  // Spaces are removed before measuring. The ellipsis comes on top of the limit: 401 characters
  // with a limit of 400 become 400 and "…".
  const text = asText(value).trim();
  return text.length > limit ? `${text.slice(0, limit)}…` : text;
}

function duration(ms: unknown): string {
  // Rounding comes before the split into minutes, so 59,500 ms becomes 60 seconds and reads "1m",
  // never "60s". 125,000 ms gives "2m5s". Negative values count as 0, and minutes run on past an
  // hour.
  const seconds = Math.max(0, Math.round(asNumber(ms) / 1000));
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m${seconds % 60 ? `${seconds % 60}s` : ""}`;
}

/** The notice's pieces as people read them; a piece without content is empty. */
function readable(event: ScheduleEvent) {
  const name = asText(event.taskName) || "未命名定时任务";
  const status = STATUS[asText(event.status)] ?? "❌ 失败";
  return {
    name,
    status,
    title: `Kelvo Design · ${name} ${status}`,
    trigger: TRIGGER[asText(event.trigger)] ?? "定时触发",
    time: duration(event.elapsedMs),
    canvas: asText(event.workspace),
    error: clip(event.error, 400),
    summary: clip(event.replySummary, 800),
  };
}

/**
 * Drops empty pieces, so an optional field leaves no blank line. A wanted blank line has to be
 * part of a piece, as with the "\n" before the Markdown summaries.
 */
const lines = (...all: (string | false)[]) => all.filter(Boolean).join("\n");

/** The notice as plain text. `isPlain`: no word that it went well, as nothing is done yet when a reminder comes. */
export function readableNotice(event: ScheduleEvent, isPlain = false): string {
  const { name, status, trigger, time, canvas, error, summary } = readable(event);
  // Only success is left out; a failed or cancelled run still says so in a plain notice.
  const outcome = isPlain && event.status === "succeeded" ? "" : `${status} · `;
  return lines(
    `[Kelvo Design 定时任务] ${outcome}${name}`,
    `触发方式：${trigger} | 耗时：${time}`,
    canvas && `目标画布：${canvas}`,
    error && `错误信息：${error}`,
    summary && `执行摘要：\n${summary}`,
  );
}

function feishu(event: ScheduleEvent, secret: string, now: number) {
  const message = { msg_type: "text", content: { text: readableNotice(event) } };
  // Without a secret the message carries neither a timestamp nor a signature.
  if (!secret) return message;
  // Whole seconds are used here: 1,700,000,000,123 ms becomes "1700000000". The signed address
  // below uses milliseconds instead.
  const timestamp = String(Math.floor(now / 1000));
  // This service wants the text as the key, and nothing signed with it.
  return { timestamp, sign: hmac(`${timestamp}\n${secret}`, ""), ...message };
}

function dingtalk(event: ScheduleEvent) {
  const { title, trigger, time, canvas, error, summary } = readable(event);
  // The title stands here as a heading and is also sent as a field of its own.
  const text = lines(
    `### ${title}`,
    `- **触发方式**：${trigger}`,
    `- **耗时**：${time}`,
    canvas && `- **目标画布**：${canvas}`,
    error && `- **错误信息**：${error}`,
    summary && `\n${summary}`,
  );
  return { msgtype: "markdown", markdown: { title, text } };
}

function wecom(event: ScheduleEvent) {
  const { title, trigger, time, canvas, error, summary } = readable(event);
  const content = lines(
    `**${title}**`,
    `> 触发方式：${trigger}`,
    `> 耗时：${time}`,
    canvas && `> 目标画布：${canvas}`,
    error && `> 错误信息：${error}`,
    summary && `\n${summary}`,
  );
  return { msgtype: "markdown", markdown: { content } };
}

/** For programs: every field, whole. */
const custom = (event: ScheduleEvent) => ({
  event: "kelvo.schedule.run",
  taskId: asText(event.taskId),
  taskName: asText(event.taskName),
  runId: asText(event.runId),
  status: asText(event.status),
  trigger: asText(event.trigger) || "cron",
  workspace: asText(event.workspace),
  credits: asNumber(event.credits),
  modelCredits: asNumber(event.modelCredits),
  elapsedMs: asNumber(event.elapsedMs),
  replySummary: asText(event.replySummary),
  error: asText(event.error),
  startedAt: asText(event.startedAt),
  finishedAt: asText(event.finishedAt),
});

/** The record to post, in the format of the service. */
export function buildWebhookPayload(
  type: string,
  event: ScheduleEvent,
  secret = "",
  { nowMs = 0 } = {},
): Record<string, unknown> {
  // A time of 0, the default, means now. The secret is trimmed here as it is for the signed
  // address, so pasted spaces do not change the signature.
  if (type === "feishu") return feishu(event, asText(secret).trim(), nowMs > 0 ? nowMs : Date.now());
  if (type === "dingtalk") return dingtalk(event);
  if (type === "wecom") return wecom(event);
  // A type that is not listed also ends here instead of failing.
  return custom(event);
}

/** The address to post to; one service takes its signature there. */
export function buildSignedWebhookUrl(
  address: string,
  type: string,
  secret = "",
  nowMs = Date.now(),
): string {
  const key = asText(secret).trim();
  // Without a usable key the address is returned exactly as given, not even parsed.
  if (type !== "dingtalk" || !key) return address;
  const url = new URL(address);
  // `set` replaces a timestamp or signature already in the address instead of adding a second one,
  // and it encodes the "+", "/" and "=" that Base64 may contain.
  url.searchParams.set("timestamp", String(nowMs));
  // The signed text is the time, a line break and the key, and the key signs it too. The time must
  // be the very number put in the address.
  url.searchParams.set("sign", hmac(key, `${nowMs}\n${key}`));
  return url.href;
}
