/*
 * Keeps a WeChat bot connected, hands its messages to the listener and sends texts and files.
 * `listen` greets the service, then polls until something fails, and greets again after that. The
 * messages of a poll go to the listener before the cursor moves on. State and errors are published
 * through `runtime`. One abort signal ends the loop and the calls under way, and it stays aborted,
 * so a stopped client cannot be started again.
 */
import { randomUUID } from "node:crypto";
import { asText, at, type Fields, failureOf, fieldsOf, recordsOf } from "../../../common/values";
import {
  asLost,
  type BotClient,
  BotRefusal,
  backoff,
  type ClientListener,
  createRuntime,
  type InboundMessage,
  pause,
  type Recipient,
  troubleOf,
} from "../client";
import { callWeixin, POLL_MS, SessionExpired, type WeixinCall, type WeixinService } from "./api";
import { downloadImage, ITEM, uploadFile } from "./media";

export interface WeixinAccess {
  service: WeixinService;
  token: string;
  /** Up to where messages have been read. */
  cursor: string;
  keepCursor(cursor: string): void;
}

const EXPIRED_PAUSE = 3_600_000;
const GOODBYE_MS = 2000;
/** A service that answers polls at once is not asked without a breath. */
const SHORTEST_POLL = 200;
const FROM_USER = 1;
const FROM_BOT = 2;
const FINISHED = 2;

/**
 * Drops what is not from a user, the bot's own messages among them, and what has no id or sender.
 */
function messageOf(found: Fields, cdnUrl: string): InboundMessage | undefined {
  const [id, senderId] = [asText(found.message_id), asText(found.from_user_id)];
  if (found.message_type !== FROM_USER || !id || !senderId) return undefined;
  const items = recordsOf(found.item_list);
  const ofType = (wanted: number) => items.filter(({ type }) => type === wanted);
  const texts = ofType(ITEM.text).map((item) => asText(at(item, "text_item", "text")));
  const images = ofType(ITEM.image).map(({ image_item }) => fieldsOf(image_item));
  // Pictures are loaded when their function is called, not here. `hasOther` tells of items left
  // out: a text, an image and one of another kind make 1 + 1 < 3.
  return {
    id,
    senderId,
    targetKey: senderId,
    text: texts.join("\n").trim(),
    contextToken: asText(found.context_token),
    pictures: images.map((image) => (signal) => downloadImage(image, cdnUrl, signal)),
    hasOther: texts.length + images.length < items.length,
  };
}

/** The WeChat bot: it asks for messages in one long poll after the other. */
export function createWeixinClient(access: WeixinAccess, listener: ClientListener): BotClient {
  const { service, token } = access;
  const runtime = createRuntime(listener);
  const stopped = new AbortController();
  const { signal: stop } = stopped;
  let { cursor } = access;
  let ended: Promise<unknown> | undefined;

  // `more` comes last, so that a call can replace the shared stop signal or set a time limit.
  const call = (path: string, body: Fields, more: WeixinCall = {}) =>
    callWeixin(service, path, { body, token, stop, ...more });
  const online = () => runtime.set({ state: "connected", lastError: "", pausedUntil: "" });

  async function poll() {
    // Runs beside the request: an answer after 50 ms waits 150 ms more, one after 35 s not at all.
    const breath = pause(SHORTEST_POLL, stop);
    const answer = await call("getupdates", { get_updates_buf: cursor }, { ms: POLL_MS });
    online();
    for (const found of recordsOf(answer.msgs)) {
      const message = messageOf(found, service.cdnUrl);
      if (!message) continue;
      runtime.stamp("lastInboundAt");
      listener.onMessage(message);
    }
    // Only now: what is delivered twice is known by its id, what is skipped is gone.
    const next = asText(answer.get_updates_buf);
    if (next && next !== cursor) {
      cursor = next;
      access.keepCursor(next);
    }
    await breath;
  }

  /** Answered at once, where a poll may take its time. */
  async function greet() {
    await call("msg/notifystart", {}).then(online, (error) => {
      // Whoever says no is there all the same, and the poll will tell why.
      if (!(error instanceof BotRefusal)) throw error;
    });
  }

  async function listen() {
    // True while the service has yet to show that it is there. Each failure sets it again, poll
    // timeouts included, and the greeting in the next round then decides whether the service is
    // gone.
    let isSilent = true;
    for (let failures = 0; !stop.aborted; ) {
      try {
        if (isSilent) await greet();
        // Set before the poll, so that `catch` can tell which of the two has failed.
        isSilent = false;
        await poll();
        failures = 0;
      } catch (error) {
        const isPoll = !isSilent;
        isSilent = true;
        // After a sleep the limit has passed at once, and some services hold a poll for longer.
        if (stop.aborted || (isPoll && failureOf(error).name === "TimeoutError")) continue;
        const isExpired = error instanceof SessionExpired;
        const pausedUntil = isExpired ? new Date(Date.now() + EXPIRED_PAUSE).toISOString() : "";
        runtime.set({
          state: isExpired ? "error" : "reconnecting",
          lastError: troubleOf(error),
          pausedUntil,
        });
        // An expired session does not count as a failure for `backoff`; it waits the full hour.
        await pause(isExpired ? EXPIRED_PAUSE : backoff(failures++), stop);
      }
    }
  }

  async function send({ targetKey, contextToken }: Recipient, item: Fields) {
    stop.throwIfAborted();
    const msg = {
      from_user_id: "",
      to_user_id: targetKey,
      client_id: `kelvo-${randomUUID()}`,
      message_type: FROM_BOT,
      message_state: FINISHED,
      ...(contextToken && { context_token: contextToken }),
      item_list: [item],
    };
    await call("sendmessage", { msg }).catch(asLost);
    runtime.stamp("lastOutboundAt");
    // Made here, not given by the service.
    return msg.client_id;
  }

  return {
    runtime: runtime.read,
    start() {
      runtime.set({ state: "connecting", pausedUntil: "" });
      ended = listen();
    },
    async stop() {
      stopped.abort(new Error("微信通道已停止"));
      if (!ended) return;
      await ended;
      // The shared signal is aborted by now, so this call goes without it and has its own short
      // limit. Whether it arrives does not matter for stopping.
      await call("msg/notifystop", {}, { stop: undefined, ms: GOODBYE_MS }).catch(() => undefined);
    },
    sendText: (to, text) => send(to, { type: ITEM.text, text_item: { text } }),
    async sendFile(to, file) {
      const askForPlace = (request: Fields) => call("getuploadurl", request);
      return send(
        to,
        await uploadFile(file, { cdnUrl: service.cdnUrl, to: to.targetKey, askForPlace, stop }),
      );
    },
  };
}
