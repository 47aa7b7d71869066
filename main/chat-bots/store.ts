import { copyFileSync, existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { AgentHistoryEntry } from "../../common/records/agent";
import {
  BOT_CHANNELS,
  type BotChannel,
  type PendingSender,
  type RemoteControl,
} from "../../common/records/chat-bots";
import {
  asText,
  clamp,
  type Fields,
  fieldsOf,
  isRecord,
  listOf,
  numberOrNull,
  recordsOf,
} from "../../common/values";
import { damagedName, previousName, readJson, writeJsonKeepingPrevious } from "../base/json-files";
import type { SecretStore } from "../base/secret-store";
import type { QqSession } from "./qq";

export interface Conversation {
  targetKey: string;
  /** Who has written here while approved. */
  senders: string[];
  /** The project of its next run. */
  workspace: string;
  /** What was said last. */
  history: AgentHistoryEntry[];
  /** Sealed. */
  contextToken: string;
  /** When the token came. */
  contextAt: string;
}

export interface BotRecord {
  enabled: boolean;
  /** The account that has bound it or switched remote control on, and pays for its messages. */
  owner: string;
  whitelist: string[];
  defaultTarget: string;
  conversations: Conversation[];
}

/** Secrets stay sealed in memory too: one that cannot be opened today is not lost by the next save. */
export interface BotsFile {
  qqbot: BotRecord & { appId: string; secret: string; session: QqSession };
  weixin: BotRecord & { botId: string; userId: string; token: string; baseUrl: string; cursor: string };
  remoteControl: RemoteControl;
  /** The newest first. */
  pendingSenders: (PendingSender & { contextToken: string })[];
}

export type BotStore = ReturnType<typeof createBotStore>;

const MAX_MESSAGE_IDS = 2000;

const texts = (value: unknown) => listOf(value).map(asText).filter(Boolean);
const textsOf = <Name extends string>(found: Fields, ...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, asText(found[name])])) as Record<Name, string>;

export function readRemote(
  given: unknown,
  old: RemoteControl = { enabled: false, maxCredits: 10 },
): RemoteControl {
  const { enabled, maxCredits } = fieldsOf(given);
  return {
    enabled: typeof enabled === "boolean" ? enabled : old.enabled,
    maxCredits: clamp(numberOrNull(maxCredits) ?? old.maxCredits, 0, 10_000),
  };
}

function readFile(found: Fields, seal: (value: unknown) => string): BotsFile {
  const bot = (record: Fields): BotRecord => ({
    enabled: record.enabled === true,
    owner: asText(record.owner),
    whitelist: texts(record.whitelist),
    defaultTarget: asText(record.defaultTarget),
    conversations: recordsOf(record.conversations).map((one) => ({
      ...textsOf(one, "targetKey", "workspace", "contextAt"),
      senders: texts(one.senders),
      history: recordsOf(one.history),
      contextToken: seal(one.contextToken),
    })),
  });
  const [qq, weixin] = [fieldsOf(found.qqbot), fieldsOf(found.weixin)];
  const session = fieldsOf(qq.session);
  return {
    qqbot: {
      ...bot(qq),
      appId: asText(qq.appId),
      secret: seal(qq.secret),
      session: { id: asText(session.id), sequence: numberOrNull(session.sequence) },
    },
    weixin: {
      ...bot(weixin),
      ...textsOf(weixin, "botId", "userId", "baseUrl", "cursor"),
      token: seal(weixin.token),
    },
    remoteControl: readRemote(found.remoteControl),
    pendingSenders: recordsOf(found.pendingSenders).flatMap((one) => {
      const channel = BOT_CHANNELS.find((name) => name === one.channel);
      const rest = textsOf(one, "senderId", "targetKey", "preview", "at");
      return channel ? [{ channel, ...rest, contextToken: seal(one.contextToken) }] : [];
    }),
  };
}

/** Forgets a bot with everybody it knew: ids mean nothing to another one. */
export function forgetBot(file: BotsFile, channel: BotChannel) {
  Object.assign(file, { [channel]: readFile({}, asText)[channel] });
  file.pendingSenders = file.pendingSenders.filter((one) => one.channel !== channel);
}

/** `channels.json`, and the ids of the messages that have been taken. */
export function createBotStore(userData: string, secrets: Pick<SecretStore, "seal" | "writeJsonAtomic">) {
  const path = join(userData, "channels.json");
  const idsPath = join(userData, "channel-messages.json");
  const found = readJson(path);
  let file = readFile(fieldsOf(found), secrets.seal);
  let isDamaged = !isRecord(found) && existsSync(path);
  let ids = texts([idsPath, previousName(idsPath)].map(readJson).find(Array.isArray));

  return {
    read: () => file,
    problem: () =>
      isDamaged
        ? `channels.json 已损坏，请重新设置消息通道；保存时原文件会留作 ${basename(damagedName(path))}`
        : "",

    /** A change counts from the moment in which it is on the disk; fails when it cannot be written. */
    change(edit: (file: BotsFile) => void) {
      const next = structuredClone(file);
      edit(next);
      if (isDamaged && existsSync(path)) copyFileSync(path, damagedName(path));
      secrets.writeJsonAtomic(path, next);
      isDamaged = false;
      file = next;
    },

    /** False for a message that has been taken before. */
    take(channel: BotChannel, messageId: string): boolean {
      const id = `${channel}:${messageId}`;
      if (ids.includes(id)) return false;
      const next = [...ids, id].slice(-MAX_MESSAGE_IDS);
      writeJsonKeepingPrevious(idsPath, next);
      ids = next;
      return true;
    },
  };
}
