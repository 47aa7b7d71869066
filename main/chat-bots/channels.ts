/*
 * Connects the chat bot requests of the main window to the channel manager. Each handler runs its
 * work through `after`, which answers with a fresh snapshot or with an error text, so the page
 * need not ask again after a change. Changes that come from the manager itself are pushed as
 * events.
 */
import { channels as table } from "../../common/channels";
import { BOT_CHANNELS } from "../../common/records/chat-bots";
import { trimmedText } from "../../common/values";
import type { MainChannels } from "../channels";
import { troubleOf } from "./client";
import type { ChannelManager } from "./manager";

/**
 * Turns a name from the page into one of the listed channels. It is called inside the work given
 * to `after`, so an unknown name becomes an error answer.
 */
function known(name: unknown) {
  const channel = BOT_CHANNELS.find((one) => one === name);
  if (!channel) throw new Error(`不支持的消息通道: ${name}`);
  return channel;
}

export function answerChatBots(
  { handle, send }: Pick<MainChannels, "handle" | "send">,
  manager: ChannelManager,
) {
  const { channels: bots } = table;
  const { login, outbox } = manager;

  /** Every request is answered with how things stand after it. */
  async function after(work: () => unknown) {
    try {
      // Awaiting inside the `try` catches both a direct throw and a rejected promise, and the
      // snapshot is taken only once the work is done.
      await work();
      return { ok: true as const, data: manager.snapshot() };
    } catch (error) {
      return { ok: false as const, error: troubleOf(error) };
    }
  }

  manager.onChanged((snapshot) => send(bots.onChanged, snapshot));
  handle(bots.status, () => after(() => undefined));
  handle(bots.saveQq, (credentials) => after(() => manager.saveQq(credentials)));
  handle(bots.verifyQq, (credentials) => after(() => manager.verifyQq(credentials ?? undefined)));
  // Anything but a real `true` switches the channel off.
  handle(bots.toggleQq, ({ enabled }) => after(() => manager.toggle("qqbot", enabled === true)));
  handle(bots.startWeixinQr, () => after(login.start));
  handle(bots.verifyWeixinCode, ({ code }) => after(() => login.verify(trimmedText(code))));
  handle(bots.cancelWeixinQr, () => after(login.cancel));
  handle(bots.toggleWeixin, ({ enabled }) => after(() => manager.toggle("weixin", enabled === true)));
  handle(bots.logoutWeixin, () => after(manager.logoutWeixin));
  handle(bots.approveSender, ({ channel, senderId }) =>
    after(() => manager.approve(known(channel), senderId)),
  );
  handle(bots.rejectSender, ({ channel, senderId }) => after(() => manager.reject(known(channel), senderId)));
  handle(bots.removeSender, ({ channel, senderId }) => after(() => manager.remove(known(channel), senderId)));
  handle(bots.updateRemote, (patch) => after(() => manager.updateRemote(patch)));
  handle(bots.setDefaultTarget, ({ channel, targetKey }) =>
    after(() => manager.setDefaultTarget(known(channel), trimmedText(targetKey))),
  );
  handle(bots.testSend, ({ channel, targetKey }) =>
    after(async () => {
      const sent = await outbox.sendText(
        { channel, targetKey },
        "[Kelvo Design] 收到这条消息，说明通道已经接通。",
      );
      // A failed send is reported in the result, so it is thrown here for `after` to turn into an
      // error answer.
      if (!sent.ok) throw new Error(sent.error);
    }),
  );
}
