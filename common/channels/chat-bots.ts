import type { BotChannel, ChatBotsSnapshot, RemoteControl } from "../records/chat-bots";
import { call, event } from "./define";
import type { ScheduleReply } from "./schedules";

type Changed = ScheduleReply<ChatBotsSnapshot>;
type Sender = { channel: BotChannel; senderId: string };
/** An empty key is the channel's default recipient. */
type Target = { channel: BotChannel; targetKey?: string };
type QqCredentials = { appId: string; secret: string };

/** The QQ and WeChat bots. */
export const chatBots = {
  status: call<void, Changed>("kelvo:channel:status"),
  saveQq: call<QqCredentials, Changed>("kelvo:channel:qq:save"),
  /** Asks the platform, and stores nothing; what is left out is the stored value. */
  verifyQq: call<Partial<QqCredentials> | undefined, Changed>("kelvo:channel:qq:verify"),
  toggleQq: call<{ enabled: boolean }, Changed>("kelvo:channel:qq:toggle"),
  /** Answers when there is a code to scan. */
  startWeixinQr: call<void, Changed>("kelvo:channel:weixin:qr-start"),
  verifyWeixinCode: call<{ code: string }, Changed>("kelvo:channel:weixin:qr-verify-code"),
  cancelWeixinQr: call<void, Changed>("kelvo:channel:weixin:qr-cancel"),
  toggleWeixin: call<{ enabled: boolean }, Changed>("kelvo:channel:weixin:toggle"),
  logoutWeixin: call<void, Changed>("kelvo:channel:weixin:logout"),
  testSend: call<Target, Changed>("kelvo:channel:test-send"),
  approveSender: call<Sender, Changed>("kelvo:channel:whitelist-approve"),
  removeSender: call<Sender, Changed>("kelvo:channel:whitelist-remove"),
  rejectSender: call<Sender, Changed>("kelvo:channel:whitelist-reject"),
  updateRemote: call<Partial<RemoteControl>, Changed>("kelvo:channel:remote-update"),
  setDefaultTarget: call<Target, Changed>("kelvo:channel:target-default"),
  onChanged: event<ChatBotsSnapshot>("kelvo:channel:changed"),
};
