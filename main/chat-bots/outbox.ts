import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { BOT_CHANNELS, BOT_NAMES, type BotChannel, usualTarget } from "../../common/records/chat-bots";
import type { NotifyChannel } from "../../common/records/schedules";
import { cutTo, trimmedText } from "../../common/values";
import { classifyFileKind } from "../base/file-kinds";
import { wasNeverConnected } from "../gateway/network";
import { AnswerLost, type BotClient, NotSent, type OutboundFile, type Recipient, troubleOf } from "./client";
import { conversationOf, knownTargets } from "./senders";
import type { BotStore } from "./store";

interface OutboxOptions {
  store: Pick<BotStore, "read">;
  /** Undefined while the channel is switched off. */
  clientOf(channel: BotChannel): BotClient | undefined;
  open(sealed: string): string;
  /** Sends a notice as soon as its platform can be reached again. */
  later(channel: BotChannel, targetKey: string, text: string): void;
  /** Hears which conversation has got a node of the canvas. */
  shown(channel: BotChannel, targetKey: string, node: SentNode): void;
}

export interface SentNode {
  id: string;
  /** The name of its project. */
  workspace: string;
}

/** An empty key, or "default", is the channel's default recipient. */
export type Address = { channel: string } & Partial<Recipient>;

export interface SendFailure {
  ok: false;
  code?: string;
  error: string;
  /** Nobody knows; it must not be sent again. */
  mayHaveArrived?: boolean;
  /** The platform could not be reached: the last piece has not arrived. */
  isOffline?: boolean;
}

export type Outbox = ReturnType<typeof createOutbox>;

const MAX_TEXT = 3800;
const MB = 1024 * 1024;
const TOKEN_LIFE = 24 * 3_600_000;

const NO_TARGET = {
  weixin: "未找到微信接收人，请先用微信给 Bot 发一条任意消息",
  qqbot: "未找到 QQ 接收目标，请先私聊或在群里 @QQ Bot 发一条消息以登记 OpenID",
};
const ONLY_GROUPS = "没有私聊的接收人，群里不会自动发：请私聊 Bot 发一条消息，或指定要发到哪个群";
const STALE =
  "（个人微信超过 24 小时未收到该联系人的消息，会话令牌可能已失效；请在微信端向 Bot 发一条消息激活后再发送）";

const refuse = (error: string, code?: string): SendFailure => ({ ok: false, ...(code && { code }), error });

/** In pieces that a message can carry, parted at a line's end where there is one near. */
export function splitText(text: string): string[] {
  const pieces: string[] = [];
  let rest = text.trim();
  while (rest) {
    const most = cutTo(rest, MAX_TEXT);
    const lineEnd = most.length < rest.length ? most.lastIndexOf("\n") : -1;
    const piece = lineEnd > MAX_TEXT / 2 ? most.slice(0, lineEnd) : most || rest;
    pieces.push(piece);
    rest = rest.slice(piece.length).trimStart();
  }
  return pieces;
}

async function fileAt(path: string, givenName = ""): Promise<OutboundFile | SendFailure> {
  const stats = await stat(path).catch(() => undefined);
  if (!stats?.isFile()) return refuse(`找不到要发送的文件：${path}`);
  if (stats.size === 0) return refuse("不能发送 0 字节空文件");
  if (stats.size > 100 * MB)
    return refuse(`文件体积超过微信 100MB 上限（当前 ${(stats.size / MB).toFixed(1)} MB）`);
  const name = givenName || basename(path);
  const kind = classifyFileKind(name);
  return { path, name, kind: kind === "image" || kind === "video" ? kind : "file", bytes: stats.size };
}

/** Everything that leaves through a bot; it only ever goes to a conversation of an approved sender. */
export function createOutbox({ store, clientOf, open, later, shown }: OutboxOptions) {
  function route({ channel: name, targetKey: given, contextToken, replyTo }: Address) {
    const channel = BOT_CHANNELS.find((one) => one === name);
    if (!channel) return refuse(`不支持的消息通道: ${name}`);
    const file = store.read();
    const bot = file[channel];
    if (channel === "weixin" && !file.weixin.token)
      return refuse("个人微信未登录，请先扫码绑定", "NOT_LOGGED_IN");
    const targets = [...knownTargets(bot), channel === "weixin" ? file.weixin.userId : ""].filter(Boolean);
    const named = trimmedText(given) === "default" ? "" : trimmedText(given);
    if (named && !targets.includes(named)) return refuse(`「${named}」不是已批准的接收人`, "NO_TARGET");
    const targetKey = named || usualTarget(targets, bot.defaultTarget);
    if (!targetKey) return refuse(targets.length > 0 ? ONLY_GROUPS : NO_TARGET[channel], "NO_TARGET");
    const client = clientOf(channel);
    if (!client) return refuse(`${BOT_NAMES[channel]}通道没有开启`);
    const stored = conversationOf(bot, targetKey);
    const to = { targetKey, replyTo, contextToken: contextToken || open(stored?.contextToken ?? "") };
    const isStale = channel === "weixin" && !(Date.now() - Date.parse(stored?.contextAt ?? "") < TOKEN_LIFE);
    const failure = (error: unknown): SendFailure => {
      if (error instanceof AnswerLost) return { ...refuse(error.message), mayHaveArrived: true };
      if (error instanceof NotSent || wasNeverConnected(error))
        return { ...refuse(troubleOf(error)), isOffline: true };
      return isStale ? refuse(troubleOf(error) + STALE, "CONTEXT_EXPIRED") : refuse(troubleOf(error));
    };
    return { ok: true as const, client, to, failure };
  }

  async function sendText(address: Address, text: string): Promise<{ ok: true } | SendFailure> {
    const way = route(address);
    if (!way.ok) return way;
    try {
      for (const piece of splitText(text)) await way.client.sendText(way.to, piece);
      return { ok: true };
    } catch (error) {
      return way.failure(error);
    }
  }

  async function sendChannelMedia(
    request: Address & {
      filePath: string;
      fileName?: string;
      caption?: string;
      asFile?: boolean;
      node?: SentNode;
    },
  ) {
    if (request.channel === "qqbot") {
      return refuse("QQ Bot 当前仅支持文本消息推送，图片/视频/文件请通过个人微信发送", "UNSUPPORTED_MEDIA");
    }
    const way = route(request);
    if (!way.ok) return way;
    const found = await fileAt(request.filePath, request.fileName);
    if ("error" in found) return found;
    const file: OutboundFile = request.asFile ? { ...found, kind: "file" } : found;
    const caption = cutTo(trimmedText(request.caption), MAX_TEXT);
    const messageIds: string[] = [];
    try {
      if (caption) messageIds.push(await way.client.sendText(way.to, caption));
    } catch (error) {
      return { ...way.failure(error), mayHaveArrived: false };
    }
    try {
      messageIds.push(await way.client.sendFile!(way.to, file));
      if (request.node) shown("weixin", way.to.targetKey, request.node);
      return { ok: true as const, kind: file.kind, fileName: file.name, bytes: file.bytes, messageIds };
    } catch (error) {
      return way.failure(error);
    }
  }

  /** Tells each recipient once, however often it is named; answers what could not be delivered. */
  async function notify(wish: { channels: NotifyChannel[]; autoNotifyConnected: boolean }, text: string) {
    // One that has lost its line for a moment may still send, and else the record says that it did not.
    const connected = BOT_CHANNELS.filter((channel) => wish.autoNotifyConnected && clientOf(channel));
    const told = new Set<string>();
    const undelivered: string[] = [];
    for (const address of [...wish.channels, ...connected.map((channel) => ({ channel, targetKey: "" }))]) {
      const way = route(address);
      const key = `${address.channel}:${way.ok ? way.to.targetKey : way.error}`;
      if (told.has(key)) continue;
      told.add(key);
      const sent = await sendText(address, text);
      if (sent.ok) continue;
      const name = BOT_NAMES[address.channel];
      // Whoever hears of failures by the phone only would take silence for success.
      if (way.ok && sent.isOffline) later(address.channel, way.to.targetKey, text);
      undelivered.push(
        sent.isOffline
          ? `${name}当时连不上，通知在连上后补发：${sent.error}`
          : `${name}通知没有送达：${sent.error}`,
      );
    }
    return undelivered;
  }

  return { sendText, sendChannelMedia, notify };
}
