/** The bots through which people reach the agent from QQ and WeChat. */

export const BOT_NAMES = { weixin: "微信", qqbot: "QQ" } as const;
export type BotChannel = keyof typeof BOT_NAMES;
export const BOT_CHANNELS = Object.keys(BOT_NAMES) as BotChannel[];

export type BotState = "disconnected" | "connecting" | "connected" | "reconnecting" | "error";

export interface BotRuntime {
  state: BotState;
  lastError: string;
  /** ISO times; empty for never. */
  lastInboundAt: string;
  lastOutboundAt: string;
  /** QQ: the bot's own name. */
  botUser?: string;
  /** WeChat: nothing is asked before this time. */
  pausedUntil?: string;
}

export const isGroup = (targetKey: string) => targetKey.startsWith("group:");

/** Who gets what names no recipient. In a group anybody reads along, so the user has to choose it. */
export const usualTarget = (targets: string[], chosen: string): string | undefined =>
  targets.includes(chosen) ? chosen : targets.find((one) => !isGroup(one));

interface BotView {
  enabled: boolean;
  /** The senders who may start runs. */
  whitelist: string[];
  /** The conversations of these senders: nothing is sent anywhere else. */
  knownTargets: string[];
  defaultTarget: string;
  runtime: BotRuntime;
}

export interface WeixinLogin {
  status: "idle" | "waiting" | "scanned" | "need-code" | "failed";
  /** The code to scan, as the address of a picture. */
  qrImage: string;
  error: string;
}

export interface RemoteControl {
  /** Whether messages start runs. */
  enabled: boolean;
  /** What one message may cost. */
  maxCredits: number;
}

/** Somebody who has written and is not approved. */
export interface PendingSender {
  channel: BotChannel;
  senderId: string;
  targetKey: string;
  /** The beginning of the last message. */
  preview: string;
  at: string;
}

/** Credentials appear only masked. */
export interface ChatBotsSnapshot {
  qqbot: BotView & { appId: string; secret: string };
  weixin: BotView & { botId: string; userId: string; token: string; loginState: WeixinLogin };
  remoteControl: RemoteControl;
  pendingSenders: PendingSender[];
  activeCount: number;
  /** What is wrong with the stored settings. */
  problem: string;
  /** Where the practice services are steered, while they stand in for the real ones. */
  practicePage: string;
}

/** The conversation that a run answers. */
export interface ChannelContext {
  channel: BotChannel;
  targetKey: string;
  peerId: string;
  contextToken: string;
}
