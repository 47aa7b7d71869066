/*
 * Keeps the client of each bot channel in line with the stored settings and routes what those
 * clients hear. An incoming message goes through `hear`: a sender outside the whitelist is only
 * noted as waiting, while a known one has the message claimed by id and then handed to the runs.
 * Edits to settings go through `change`, which writes the store and schedules a report to the
 * listeners; where credentials or the switch are concerned, `restart` follows. The outbox reads
 * the same `clients` map, so a send uses whichever client is current. No client is built before
 * `start` sets `isStarted`.
 */
import {
  BOT_CHANNELS,
  type BotChannel,
  type ChatBotsSnapshot,
  type RemoteControl,
} from "../../common/records/chat-bots";
import { HIDDEN_SECRET } from "../../common/records/schedules";
import { cleanText, cutTo, reasonOf, trimmedText } from "../../common/values";
import type { SecretStore } from "../base/secret-store";
import type { BotServices } from "../settings";
import { type BotClient, type ClientListener, DISCONNECTED, type InboundMessage } from "./client";
import { createOutbox } from "./outbox";
import { createQqClient, fetchQqToken, type QqSession } from "./qq";
import { type ChatRunOptions, createChatRuns } from "./runs";
import { allow, disallow, dropPending, knownTargets, noteSender, noteStranger } from "./senders";
import { type BotsFile, createBotStore, forgetBot, readRemote } from "./store";
import { createWeixinClient } from "./weixin/client";
import { createWeixinLogin, type WeixinBinding } from "./weixin/login";

export interface ChannelManagerOptions extends ChatRunOptions {
  userData: string;
  secrets: Pick<SecretStore, "seal" | "open" | "writeJsonAtomic">;
  services: BotServices;
  appVersion: string;
}

export type ChannelManager = ReturnType<typeof createChannelManager>;

const REPORT_DELAY = 120;
const UNREADABLE = "保存的凭据在这台电脑上无法解密，请重新设置";

/** The QQ and WeChat bots: their credentials, their clients, and who may use them. What is refused, throws. */
export function createChannelManager(options: ChannelManagerOptions) {
  const { secrets, services, log } = options;
  const payer = () => options.payer() ?? "";
  const store = createBotStore(options.userData, secrets);
  // A channel has no entry while it is off, before the start, or when `clientFor` found no usable
  // credentials. An entry does not mean that the client is connected.
  const clients: Partial<Record<BotChannel, BotClient>> = {};
  const outbox = createOutbox({
    store,
    clientOf: (channel) => clients[channel],
    open: secrets.open,
    // The outbox and the runs need each other. `runs` is declared further down, so it may only be
    // touched inside these functions, when they are called; passing its methods directly would
    // throw here.
    later: (...notice) => runs.sendLater(...notice),
    shown: (...sent) => runs.noteShown(...sent),
  });
  const runs = createChatRuns({ ...options, store, outbox });
  const weixinService = {
    baseUrl: services.weixinUrl,
    cdnUrl: services.weixinCdnUrl,
    channelVersion: services.weixinChannelVersion.replace("<version>", options.appVersion),
  };
  const login = createWeixinLogin({ service: weixinService, onBound: bind, onChanged: () => changed(true) });
  const listeners: ((snapshot: ChatBotsSnapshot) => void)[] = [];
  let report: NodeJS.Timeout | undefined;
  let isStarted = false;

  function snapshot(): ChatBotsSnapshot {
    const file = store.read();
    const { qqbot, weixin } = file;
    const view = (channel: BotChannel) => {
      const { enabled, whitelist, defaultTarget } = file[channel];
      // An enabled channel that has no client after the start lacks usable credentials, so it is
      // shown as an error instead of merely disconnected.
      const idle =
        enabled && isStarted
          ? { ...DISCONNECTED, state: "error" as const, lastError: UNREADABLE }
          : DISCONNECTED;
      const runtime = clients[channel]?.runtime() ?? idle;
      return { enabled, whitelist, defaultTarget, knownTargets: knownTargets(file[channel]), runtime };
    };
    const { botId, userId } = weixin;
    return {
      qqbot: { ...view("qqbot"), appId: qqbot.appId, secret: qqbot.secret && HIDDEN_SECRET },
      weixin: {
        ...view("weixin"),
        botId,
        userId,
        token: weixin.token && HIDDEN_SECRET,
        loginState: login.state(),
      },
      remoteControl: file.remoteControl,
      pendingSenders: file.pendingSenders.map(({ contextToken: _, ...sender }) => sender),
      activeCount: Object.values(clients).filter(Boolean).length,
      problem: store.problem(),
      practicePage: services.practicePage,
    };
  }

  // Reports to the listeners, by default gathered: the first change starts the timer and later
  // ones leave it running, so changes at 0, 50 and 100 ms give one report at 120 ms. With `atOnce`
  // a waiting report is cancelled, as this one covers it. The timer passes `true` for the same
  // reason.
  function changed(atOnce = false) {
    if (!isStarted) return;
    if (!atOnce) return void (report ??= setTimeout(changed, REPORT_DELAY, true));
    clearTimeout(report);
    report = undefined;
    for (const listener of listeners) {
      try {
        listener(snapshot());
      } catch {
        // The change stands, whoever could not hear of it.
      }
    }
  }

  // When the store throws, nothing is reported and the caller gets the error. Callers with nobody
  // to tell wrap this in `tryTo`, which logs it.
  function change(edit: (file: BotsFile) => void) {
    store.change(edit);
    changed();
  }

  /** For changes that nobody waits for. */
  function tryTo(work: () => void) {
    try {
      work();
    } catch (error) {
      log(`[channel] 无法写入消息通道的记录：${reasonOf(error)}`);
    }
  }

  function hear(channel: BotChannel, message: InboundMessage) {
    const { id, senderId, targetKey, text } = message;
    const heard = {
      senderId,
      targetKey,
      contextToken: secrets.seal(message.contextToken),
      at: new Date().toISOString(),
    };
    // A stranger's message ends here: it is neither claimed nor answered, and approving the sender
    // later does not run it.
    if (!store.read()[channel].whitelist.includes(senderId)) {
      return change((file) => noteStranger(file, { channel, ...heard, preview: cutTo(cleanText(text), 60) }));
    }
    // On the disk before anything is bought: both platforms may deliver a message twice.
    if (!store.take(channel, id)) return;
    // This has a `tryTo` of its own because the id is already taken: if a failed note ended `hear`
    // here, the message would be lost, and a second delivery would be dropped as a duplicate.
    tryTo(() => change((file) => noteSender(file[channel], heard)));
    runs.add(channel, message);
  }

  const qqAccess = (appId: string, secret: string) => ({
    tokenUrl: services.qqTokenUrl,
    apiUrl: services.qqApiUrl,
    appId,
    secret,
  });

  // Builds a client without starting it; `restart` does that once the old one has stopped. Answers
  // undefined when the id is missing or the secret cannot be opened.
  function clientFor(channel: BotChannel): BotClient | undefined {
    const { qqbot, weixin } = store.read();
    const listener: ClientListener = {
      onMessage: (message) => tryTo(() => hear(channel, message)),
      onChanged(isStatus) {
        changed(isStatus);
        // Asks the client in the map, which `restart` fills before it calls `start`, so the first
        // report of a new client already counts.
        if (clients[channel]?.runtime().state === "connected") runs.catchUp(channel);
      },
    };
    if (channel === "qqbot") {
      const secret = secrets.open(qqbot.secret);
      if (!qqbot.appId || !secret) return undefined;
      // Written past `change`, as the snapshot holds no session: a report for each event heard
      // would tell the listeners nothing new. The WeChat cursor below is kept the same way.
      const keepSession = (session: QqSession) =>
        tryTo(() => store.change((file) => Object.assign(file.qqbot, { session })));
      const access = { ...qqAccess(qqbot.appId, secret), session: qqbot.session, keepSession };
      return createQqClient(access, listener);
    }
    const token = secrets.open(weixin.token);
    if (!weixin.botId || !token) return undefined;
    const service = { ...weixinService, baseUrl: weixin.baseUrl || weixinService.baseUrl };
    const keepCursor = (cursor: string) =>
      tryTo(() => store.change((file) => Object.assign(file.weixin, { cursor })));
    return createWeixinClient({ service, token, cursor: weixin.cursor, keepCursor }, listener);
  }

  /** Brings a channel's client in line with what is stored. */
  async function restart(channel: BotChannel) {
    // The map entry is replaced before the first `await`, so overlapping calls each see the latest
    // client as the old one.
    const old = clients[channel];
    const next = isStarted && store.read()[channel].enabled ? clientFor(channel) : undefined;
    clients[channel] = next;
    // The old one's goodbye must not come after the new one's greeting.
    await old?.stop();
    // If a second call has put in another client during the wait, this one is out of date and must
    // not start. The second call has taken it as its `old` and stops it.
    if (clients[channel] === next) next?.start();
    changed(true);
  }

  async function bind({ token, botId, userId, baseUrl }: WeixinBinding) {
    change((file) => {
      // Another WeChat user must not inherit what is stored for the previous one. When the same
      // user binds again, only the fields below are overwritten.
      if (file.weixin.userId !== userId) forgetBot(file, "weixin");
      Object.assign(file.weixin, {
        enabled: true,
        owner: payer(),
        botId,
        userId,
        token: secrets.seal(token),
        cursor: "",
      });
      // The default address is stored as empty, and `clientFor` then fills in the configured one.
      // A binding thus follows that setting if it changes later.
      file.weixin.baseUrl = baseUrl === weixinService.baseUrl ? "" : baseUrl;
      // Whoever has bound the bot may use it without approval. There is no message yet to take a
      // context token or a time from.
      if (userId) allow(file, "weixin", { senderId: userId, targetKey: userId, contextToken: "", at: "" });
    });
    await restart("weixin");
  }

  /** What a page gives back masked, or not at all, is the stored value. */
  function qqCredentials(given: { appId?: string; secret?: string } = {}) {
    const stored = store.read().qqbot;
    const appId = trimmedText(given.appId ?? stored.appId);
    const typed = trimmedText(given.secret).replace(HIDDEN_SECRET, "");
    // The stored secret only serves the AppID it was saved with. A new AppID sent with the mask
    // ends up with no secret and is refused below, instead of being paired with the old one.
    const secret = typed || (appId === stored.appId ? secrets.open(stored.secret) : "");
    if (!appId || !secret) throw new Error("请填写 QQ Bot 的 AppID 和密钥");
    return { appId, secret };
  }

  return {
    snapshot,
    outbox,
    login,
    onChanged: (listener: (snapshot: ChatBotsSnapshot) => void) => void listeners.push(listener),
    hasActiveChannels: () => BOT_CHANNELS.some((channel) => clients[channel]),

    start() {
      // Must come first: `restart` builds no client and `changed` stays silent while this is
      // false.
      isStarted = true;
      if (store.problem()) log(`[channel] ${store.problem()}`);
      for (const channel of BOT_CHANNELS) void restart(channel);
      // Each `restart` has run up to its `await` by now, so the snapshot knows the clients, though
      // they have not begun to connect.
      return snapshot();
    },
    async stop() {
      isStarted = false;
      clearTimeout(report);
      login.cancel();
      runs.stop();
      // With `isStarted` false, `restart` puts nothing in place of the old clients, so this waits
      // until they have stopped.
      await Promise.all(BOT_CHANNELS.map(restart));
    },

    async saveQq(given: { appId: string; secret: string }) {
      const { appId, secret } = qqCredentials(given);
      change((file) => {
        // Read before `forgetBot` and written back after it, so that a new AppID does not change
        // the switch.
        const { enabled } = file.qqbot;
        if (file.qqbot.appId !== appId) forgetBot(file, "qqbot");
        Object.assign(file.qqbot, { enabled, owner: payer(), appId, secret: secrets.seal(secret) });
      });
      await restart("qqbot");
    },
    async verifyQq(given?: { appId?: string; secret?: string }) {
      const { appId, secret } = qqCredentials(given);
      // The token is thrown away: this only checks the credentials, storing nothing and leaving
      // the running client alone.
      await fetchQqToken(qqAccess(appId, secret));
    },
    async toggle(channel: BotChannel, enabled: boolean) {
      // Called for its error alone, before the switch is written. Switching off needs no
      // credentials.
      if (enabled && channel === "qqbot") qqCredentials();
      if (enabled && channel === "weixin" && !store.read().weixin.token)
        throw new Error("个人微信未登录，请先扫码绑定");
      change((file) => Object.assign(file[channel], { enabled }));
      await restart(channel);
    },
    async logoutWeixin() {
      login.cancel();
      change((file) => forgetBot(file, "weixin"));
      await restart("weixin");
    },

    approve(channel: BotChannel, senderId: string) {
      // Only someone who has written can be approved, since `allow` takes the target and context
      // token from the waiting entry.
      const waiting = store
        .read()
        .pendingSenders.find((one) => one.channel === channel && one.senderId === senderId);
      if (!waiting) throw new Error("这个发送者不在待批准的名单里");
      change((file) => allow(file, channel, waiting));
    },
    reject: (channel: BotChannel, senderId: string) => change((file) => dropPending(file, channel, senderId)),
    remove: (channel: BotChannel, senderId: string) => change((file) => disallow(file[channel], senderId)),
    setDefaultTarget(channel: BotChannel, defaultTarget: string) {
      // An empty target clears the default; another one must belong to a known recipient.
      if (defaultTarget && !knownTargets(store.read()[channel]).includes(defaultTarget)) {
        throw new Error(`「${defaultTarget}」不是已批准的接收人`);
      }
      change((file) => Object.assign(file[channel], { defaultTarget }));
    },
    updateRemote: (patch: Partial<RemoteControl>) =>
      change((file) => {
        // The payer becomes the owner only when remote control goes from off to on. A patch that
        // leaves it on keeps the owners as they are.
        const isOn = file.remoteControl.enabled;
        file.remoteControl = readRemote(patch, file.remoteControl);
        if (!isOn && file.remoteControl.enabled)
          for (const channel of BOT_CHANNELS) file[channel].owner = payer();
      }),

    /** A conversation follows its project to its new name; when that is deleted it gets a new one. */
    projectMoved(from: string, to: string) {
      runs.projectMoved(from, to);
      const moved = (file: BotsFile) =>
        BOT_CHANNELS.flatMap((channel) => file[channel].conversations)
          .flatMap((conversation) => [conversation, ...conversation.history])
          .filter(({ workspace }) => workspace === from);
      // Avoids a write when no current or past conversation lies in the project. The search is
      // repeated inside `change`, because the edit must reach the objects of the file being
      // written.
      if (moved(store.read()).length === 0) return;
      tryTo(() =>
        store.change((file) => {
          for (const one of moved(file)) one.workspace = to;
        }),
      );
    },
  };
}
