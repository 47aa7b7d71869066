/*
 * Edits a bot's whitelist and conversations, and the pending list shared by the channels, in place
 * on the records passed in; nothing here saves them. A stranger stays pending until allow
 * whitelists them and records their conversation. disallow takes the approval back and drops
 * conversations left without an approved sender.
 */
import type { BotChannel } from "../../common/records/chat-bots";
import type { BotRecord, BotsFile, Conversation } from "./store";

/** Who may write to a bot, and to whom it may write. */

const MAX_PENDING = 50;

type Heard = Pick<BotsFile["pendingSenders"][number], "senderId" | "targetKey" | "contextToken" | "at">;

export const conversationOf = (bot: BotRecord, targetKey: string): Conversation | undefined =>
  bot.conversations.find((one) => one.targetKey === targetKey);

/**
 * One approved sender is enough: a conversation with two outlives the removal of either.
 */
export const knownTargets = ({ conversations, whitelist }: BotRecord) =>
  conversations
    .filter(({ senders }) => senders.some((id) => whitelist.includes(id)))
    .map((one) => one.targetKey);

/** An approved sender has written. */
export function noteSender(bot: BotRecord, { senderId, targetKey, contextToken, at }: Heard) {
  if (!conversationOf(bot, targetKey)) {
    bot.conversations.push({
      targetKey,
      senders: [],
      workspace: "",
      history: [],
      contextToken: "",
      contextAt: "",
    });
  }
  const conversation = conversationOf(bot, targetKey)!;
  if (!conversation.senders.includes(senderId)) conversation.senders.push(senderId);
  // An empty token leaves the previous one and its time standing, so the two stay a pair.
  if (contextToken) Object.assign(conversation, { contextToken, contextAt: at });
}

export function dropPending(file: BotsFile, channel: BotChannel, senderId: string) {
  file.pendingSenders = file.pendingSenders.filter(
    (one) => one.channel !== channel || one.senderId !== senderId,
  );
}

export function noteStranger(file: BotsFile, stranger: BotsFile["pendingSenders"][number]) {
  dropPending(file, stranger.channel, stranger.senderId);
  // Newest first: someone who writes again moves to the front, and a 51st entry pushes out the
  // oldest.
  file.pendingSenders = [stranger, ...file.pendingSenders].slice(0, MAX_PENDING);
}

export function allow(file: BotsFile, channel: BotChannel, heard: Heard) {
  const bot = file[channel];
  if (!bot.whitelist.includes(heard.senderId)) bot.whitelist.push(heard.senderId);
  noteSender(bot, heard);
  dropPending(file, channel, heard.senderId);
}

export function disallow(bot: BotRecord, senderId: string) {
  bot.whitelist = bot.whitelist.filter((id) => id !== senderId);
  // Read after the whitelist has shrunk, or the removed sender would still count. A dropped
  // conversation takes its history and workspace along.
  const known = knownTargets(bot);
  bot.conversations = bot.conversations.filter(({ targetKey }) => known.includes(targetKey));
  if (!known.includes(bot.defaultTarget)) bot.defaultTarget = "";
}
