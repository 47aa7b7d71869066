/*
 * Turns a snapshot of the chat bots into HTML strings for their settings panel. The functions
 * neither touch the document nor keep state, so the same snapshot can be drawn again at will.
 * Buttons carry their action, channel and subject in data attributes, and a press handler
 * elsewhere reads these back, so the action names must match its table. Ids, previews and errors
 * are escaped on their way in. A part with nothing to show gives an empty string, which lets
 * callers simply join the results.
 */
import {
  BOT_NAMES,
  type BotChannel,
  type BotRuntime,
  type BotState,
  type ChatBotsSnapshot,
  isGroup,
  type PendingSender,
  usualTarget,
  type WeixinLogin,
} from "../../common/records/chat-bots";
import { escapeHtml, icon } from "../markup";
import { timeText } from "./tasks";

/**
 * The tone becomes a class of the badge; an empty one leaves the badge plain.
 */
const STATES: Record<BotState, [words: string, tone: string]> = {
  disconnected: ["未连接", ""],
  connecting: ["正在连接", "warning"],
  connected: ["在线", "accent"],
  reconnecting: ["正在重连", "warning"],
  error: ["连接失败", "danger"],
};

/**
 * Partial on purpose: a status without an entry means that no login step is under way, and
 * loginMarkup then shows the binding buttons instead.
 */
const LOGIN_STEPS: Partial<Record<WeixinLogin["status"], string>> = {
  waiting: "用手机微信扫一扫",
  scanned: "已扫码，请在手机上确认",
  "need-code": "请输入手机上显示的数字",
};

/** `about`: the sender or the recipient that the action means. */
const button = (action: string, label: string, look = "", channel = "", about = "") =>
  `<button class="button small ${look}" type="button" data-bot="${action}" data-channel="${channel}" data-about="${escapeHtml(about)}">${label}</button>`;

export const noticeMarkup = (text: string) =>
  text && `<p class="notice danger" role="alert">${icon("alert")}<span>${escapeHtml(text)}</span></p>`;

export function headMarkup(channel: BotChannel, title: string, snapshot: ChatBotsSnapshot, isSetUp: boolean) {
  const { enabled, runtime } = snapshot[channel];
  const [words, tone] = STATES[runtime.state];
  const toggle = `<button class="switch" type="button" role="switch" data-bot="toggle" data-channel="${channel}" aria-checked="${enabled}" aria-label="启用${title}"></button>`;
  return `<h2>${title}<span class="badge ${tone}">${words}</span></h2>${isSetUp ? toggle : ""}`;
}

function runtimeMarkup({ lastError, pausedUntil, botUser, lastInboundAt, lastOutboundAt }: BotRuntime) {
  // Missing facts are filtered out before the join, so the dot stands only between facts that
  // exist.
  const facts = [
    botUser && `机器人：${escapeHtml(botUser)}`,
    lastInboundAt && `最近收到 ${timeText(lastInboundAt)}`,
    lastOutboundAt && `最近发出 ${timeText(lastOutboundAt)}`,
  ].filter(Boolean);
  // The time of the next try is shown only together with an error; a pause without one adds
  // nothing. noticeMarkup escapes the joined text.
  const trouble = lastError && pausedUntil ? `${lastError}（${timeText(pausedUntil)} 再试）` : lastError;
  return noticeMarkup(trouble) + (facts.length > 0 ? `<p class="field-hint">${facts.join(" · ")}</p>` : "");
}

/**
 * Takes finished markup for both parts, so callers must escape ids and messages before they pass
 * them in.
 */
const row = (text: string, actions: string) => `<li><span>${text}</span>${actions}</li>`;
const list = (title: string, rows: string[]) =>
  rows.length > 0 ? `<h3>${title}</h3><ul class="bot-rows">${rows.join("")}</ul>` : "";

export function peopleMarkup(channel: BotChannel, snapshot: ChatBotsSnapshot) {
  const { whitelist, knownTargets, defaultTarget, runtime } = snapshot[channel];
  const senders = whitelist.map((id) => row(escapeHtml(id), button("remove", "移除", "quiet", channel, id)));
  const targets = knownTargets.map((key) => {
    // Compares with what usualTarget answers, not with the stored defaultTarget, so the badge
    // follows the same rule as other users of that function. The marked recipient gets no button
    // for becoming the default.
    const isDefault = key === usualTarget(knownTargets, defaultTarget);
    const mark = isDefault
      ? `<b class="badge">默认</b>`
      : button("default", "设为默认", "quiet", channel, key);
    return row(escapeHtml(key), mark + button("test", "发送测试", "quiet", channel, key));
  });
  return runtimeMarkup(runtime) + list("已批准的发送者", senders) + list("通知的接收人", targets);
}

export function loginMarkup({ token, userId, loginState }: ChatBotsSnapshot["weixin"], practicePage: string) {
  const { status, qrImage, error } = loginState;
  const step = LOGIN_STEPS[status];
  // Without a running step the token decides the rest: with one, the account can be scanned again
  // or unbound; without one, only binding is offered.
  if (!step) {
    const actions = token
      ? button("scan", "重新扫码") + button("logout", "解除绑定", "quiet")
      : button("scan", "扫码绑定", "primary");
    const about = token ? `已绑定 ${escapeHtml(userId)}` : "扫码的那个微信会自动获得批准。";
    return `<p class="field-hint">${about}</p>${noticeMarkup(error)}<div class="bot-actions">${actions}</div>`;
  }
  const code = `<form class="schedule-words" data-code><input class="input" name="code" inputmode="numeric" autocomplete="off" aria-label="验证码" /><button class="button" type="submit">确认</button></form>`;
  // Practice mode replaces the words for waiting alone; the later steps read the same as in a real
  // login.
  const words =
    practicePage && status === "waiting" ? "练习用的二维码不用扫：请在上面的练习页面里确认" : step;
  return `<img class="bot-qr" src="${escapeHtml(qrImage)}" alt="微信登录二维码" /><p role="status">${words}</p>
    ${status === "need-code" ? code : ""}${noticeMarkup(error)}<div class="bot-actions">${button("cancel", "取消")}</div>`;
}

/**
 * Both buttons carry the sender's id, while targetKey serves only to mark messages that came from
 * a group.
 */
export const pendingMarkup = (senders: PendingSender[]) =>
  list(
    "等待批准",
    senders.map(({ channel, senderId, targetKey, preview, at }) =>
      row(
        `<b class="badge">${BOT_NAMES[channel]}${isGroup(targetKey) ? " 群" : ""}</b> ${escapeHtml(senderId)}<small>${timeText(at)} ${escapeHtml(preview)}</small>`,
        button("approve", "批准", "", channel, senderId) +
          button("reject", "拒绝", "quiet", channel, senderId),
      ),
    ),
  );

export const practiceMarkup = (page: string) =>
  page &&
  `<p class="notice">${icon("info")}<span>现在连的是练习服务，不是真的微信和 QQ。<a href="${escapeHtml(page)}" target="_blank" rel="noreferrer">打开练习页面</a>，在那里确认扫码、给 Bot 写消息。</span></p>`;
