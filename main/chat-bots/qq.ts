/*
 * Holds a QQ bot's socket open and turns its events into messages for the listener, while texts go
 * out as HTTP requests. `stayConnected` loops: it gets a token, asks for the socket's address,
 * runs one `converse` until that closes, notes the reason and pauses. The session outlives each
 * connection and goes to `keepSession` when it changes, so that the next greeting can resume it.
 * Sending shares the token with this loop, and uses what `hear` noted in `answerable` to decide
 * whether a text counts as a reply. A stopped client stays stopped, since its abort signal cannot
 * be reset.
 */
import { WebSocket } from "ws";
import { isGroup } from "../../common/records/chat-bots";
import { asText, at, type Fields, fieldsOf, recordsOf, trimmedText } from "../../common/values";
import { wasNeverConnected } from "../gateway/network";
import {
  asLost,
  type BotClient,
  BotRefusal,
  backoff,
  type ClientListener,
  createRuntime,
  downloadPicture,
  type InboundMessage,
  NotSent,
  pause,
  REQUEST_MS,
  type Recipient,
  recordIn,
  troubleOf,
  within,
} from "./client";

export interface QqAccess {
  tokenUrl: string;
  apiUrl: string;
  appId: string;
  secret: string;
}

/** Up to where events have been heard: whoever takes the session up again gets what came since. */
export interface QqSession {
  id: string;
  sequence: number | null;
}
export const NO_SESSION: QqSession = { id: "", sequence: null };

export interface QqOptions extends QqAccess {
  session: QqSession;
  keepSession(session: QqSession): void;
}

const OP = { event: 0, beat: 1, identify: 2, resume: 6, reconnect: 7, invalid: 9, hello: 10, beaten: 11 };
/** Private messages, and those in groups that name the bot. */
const INTENTS = 1 << 25;
const MINUTE = 60_000;
/** How long and how often a message can be answered. */
const REPLIES = { c2c: { ms: 60 * MINUTE, count: 4 }, group: { ms: 5 * MINUTE, count: 5 } };
/**
 * Refused credentials are unlikely to be accepted seconds later, so this wait is fixed and leaves
 * the backoff count alone.
 */
const AFTER_REFUSAL = 5 * MINUTE;

const request = (url: string, init: { body?: Fields; token?: string }, stop?: AbortSignal) =>
  within(REQUEST_MS, stop, async (signal) => {
    const response = await fetch(url, {
      method: init.body ? "POST" : "GET",
      headers: { "content-type": "application/json", ...(init.token && { authorization: init.token }) },
      body: init.body && JSON.stringify(init.body),
      redirect: "error",
      signal,
    });
    const answer = recordIn(await response.text()) ?? {};
    const { ok, status } = response;
    // Thrown as a plain error, so that the loop treats it as passing trouble and not as a refusal.
    // Lower statuses are returned for the caller to judge.
    if (status >= 500) throw new Error(`QQ 服务暂不可用（HTTP ${status}）`);
    return { ok, status, answer, reason: trimmedText(answer.message) || `HTTP ${status}` };
  });

export async function fetchQqToken({ tokenUrl, appId, secret }: QqAccess, stop?: AbortSignal) {
  const { answer, reason } = await request(tokenUrl, { body: { appId, clientSecret: secret } }, stop);
  const token = trimmedText(answer.access_token);
  if (!token) throw new BotRefusal(`QQ 没有接受这个 AppID 和密钥：${reason}`);
  // Counts as expired a minute early: with 7200 seconds it is used for 7140. Without a lifetime it
  // is already out of date, and the next use fetches another.
  return { header: `QQBot ${token}`, until: Date.now() + (Number(answer.expires_in) || 0) * 1000 - MINUTE };
}

function messageOf(type: unknown, data: Fields): InboundMessage | undefined {
  const inGroup = type === "GROUP_AT_MESSAGE_CREATE";
  if (!inGroup && type !== "C2C_MESSAGE_CREATE") return undefined;
  const senderId = asText(at(data, "author", inGroup ? "member_openid" : "user_openid"));
  const place = inGroup ? asText(data.group_openid) : senderId;
  // An event without an id, a sender or a place could be neither recognised when repeated nor
  // answered, so it is skipped.
  if (!data.id || !senderId || !place) return undefined;
  const attached = recordsOf(data.attachments);
  // Each picture becomes a function, and nothing is downloaded until that is called. Of three
  // attachments with two images, the third only sets `hasOther`.
  const pictures = attached.filter(({ content_type }) => asText(content_type).startsWith("image/"));
  return {
    id: asText(data.id),
    senderId,
    targetKey: `${inGroup ? "group" : "c2c"}:${place}`,
    text: trimmedText(data.content),
    contextToken: "",
    pictures: pictures.map(
      ({ url }) =>
        (signal) =>
          downloadPicture(asText(url), signal),
    ),
    hasOther: pictures.length < attached.length,
  };
}

/** The QQ bot: messages come down a socket, and go out as requests. */
export function createQqClient(access: QqOptions, listener: ClientListener): BotClient {
  const runtime = createRuntime(listener);
  const stopped = new AbortController();
  const { signal } = stopped;
  // By message id: until when it can be answered, how many replies have gone out and how many may.
  const answerable = new Map<string, { until: number; sent: number; most: number }>();
  let token: Awaited<ReturnType<typeof fetchQqToken>> | undefined;
  let { session } = access;
  /** In a row, and in vain. */
  let resumes = 0;
  let failures = 0;
  let ended = Promise.resolve();

  async function authorization() {
    if (!token || token.until < Date.now()) token = await fetchQqToken(access, signal);
    return token.header;
  }

  async function api(path: string, header: string, body?: Fields) {
    const { ok, status, answer, reason } = await request(
      `${access.apiUrl}${path}`,
      { token: header, body },
      signal,
    );
    // Only the next call fetches a new token; this request still fails.
    if (status === 401) token = undefined;
    // A successful status with a `code` other than zero is a refusal too.
    if (!ok || Number(answer.code)) throw new BotRefusal(`QQ 拒绝了请求：${reason}`);
    return answer;
  }

  function keep(next: QqSession) {
    if (next.id === session.id && next.sequence === session.sequence) return;
    session = next;
    access.keepSession(next);
  }

  function hear(type: unknown, data: Fields) {
    if (type === "READY") {
      runtime.set({ botUser: asText(at(data, "user", "username")) });
    }
    if (type === "READY" || type === "RESUMED") return;
    const message = messageOf(type, data);
    if (!message) return;
    // Each new message clears out the expired ones, so the map does not grow with the age of the
    // client.
    for (const [id, { until }] of answerable) if (until < Date.now()) answerable.delete(id);
    const { ms, count } = isGroup(message.targetKey) ? REPLIES.group : REPLIES.c2c;
    // It may have waited for this program.
    const writtenAt = Date.parse(asText(data.timestamp)) || Date.now();
    // A second delivery must not reset `sent`, or reply numbers already used would be given out
    // again. The time runs from the writing: a private message that waited 20 minutes leaves 40.
    if (!answerable.has(message.id))
      answerable.set(message.id, { until: writtenAt + ms, sent: 0, most: count });
    runtime.stamp("lastInboundAt");
    listener.onMessage(message);
  }

  /** One connection; answers why it has ended. */
  const converse = (url: string, header: string) =>
    new Promise<string>((resolve) => {
      const socket = new WebSocket(url, { handshakeTimeout: REQUEST_MS });
      const send = (op: number, d: unknown) => socket.send(JSON.stringify({ op, d }));
      let reason = "";
      let isAnswered = true;
      // The first reason wins. Terminating leads to the `close` event, where the promise resolves
      // and the timer is cleared.
      const end = (why: string) => {
        reason ||= why;
        socket.terminate();
      };
      const leave = () => end("已停止");
      // First the limit for the platform's hello, then replaced by the heartbeat interval in
      // `greet`.
      let timer = setTimeout(() => end("QQ 没有回应"), REQUEST_MS);
      signal.addEventListener("abort", leave);

      function greet(interval: number) {
        clearTimeout(timer);
        timer = setInterval(() => {
          // Checked before the next beat is sent: at 30 seconds, a line that falls silent after
          // the hello gets a beat at 30 and is ended at 60. Events count as a sign of life too.
          if (!isAnswered) return end("QQ 没有回应心跳");
          isAnswered = false;
          send(OP.beat, session.sequence);
        }, interval);
        if (session.id) {
          // Set back by the first event or heartbeat answer. Two attempts that close without
          // either bring it to 2, the session is dropped, and the third connection identifies
          // anew.
          resumes += 1;
          send(OP.resume, { token: header, session_id: session.id, seq: session.sequence });
        } else send(OP.identify, { token: header, intents: INTENTS, shard: [0, 1] });
      }

      socket.on("message", (text) => {
        if (signal.aborted) return;
        const { op, d, s, t } = recordIn(String(text)) ?? {};
        if (op === OP.hello) greet(Number(at(d, "heartbeat_interval")) || 30_000);
        else if (op === OP.reconnect) end("QQ 要求重新连接");
        else if (op === OP.invalid) {
          // With the session gone the next greeting identifies, and with the token gone it does so
          // with a fresh one.
          keep(NO_SESSION);
          token = undefined;
          end("QQ 拒绝了这次连接");
        } else if (op === OP.beaten || op === OP.event) {
          isAnswered = true;
          // Reset here and not at the hello, so that a platform which greets and then hangs up
          // still meets growing pauses.
          [failures, resumes] = [0, 0];
          runtime.set({ state: "connected", lastError: "" });
          if (op !== OP.event) return;
          hear(t, fieldsOf(d));
          // Only now: what is delivered twice is known by its id, what is skipped is gone.
          const id = t === "READY" ? asText(at(d, "session_id")) : session.id;
          keep({ id, sequence: typeof s === "number" ? s : session.sequence });
        }
      });
      socket.on("error", (error) => end(`无法连接 QQ：${error.message}`));
      socket.on("close", (code, words) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", leave);
        // A session that cannot be taken up twice in a row is over, whatever the platform calls that.
        if (resumes >= 2) keep(NO_SESSION);
        resolve(reason || `QQ 断开了连接（${`${code} ${words}`.trim()}）`);
      });
    });

  async function stayConnected() {
    while (!signal.aborted) {
      let isRefused = false;
      let lastError: string;
      try {
        const header = await authorization();
        const { url } = await api("/gateway", header);
        // A stop during the requests must be caught here: `converse` listens for the abort event,
        // which does not fire again for a signal already aborted.
        signal.throwIfAborted();
        lastError = await converse(asText(url), header);
      } catch (error) {
        isRefused = error instanceof BotRefusal;
        lastError = troubleOf(error);
      }
      if (signal.aborted) return;
      runtime.set({ state: isRefused ? "error" : "reconnecting", lastError });
      await pause(isRefused ? AFTER_REFUSAL : backoff(failures++), signal);
    }
  }

  /** When a message can no longer be answered, the text goes as one of the bot's own. */
  function answerTo(id = "") {
    // Undefined for an unknown id, after the time limit, or once the replies are used up: the
    // fifth text to a private message goes out without a reference to it.
    const open = answerable.get(id);
    return open && open.until >= Date.now() && open.sent < open.most ? open : undefined;
  }

  return {
    runtime: runtime.read,
    start() {
      runtime.set({ state: "connecting" });
      ended = stayConnected();
    },
    async stop() {
      // Also breaks off requests under way, sends included; then waits for the loop to end.
      stopped.abort();
      await ended;
    },
    async sendText({ targetKey, replyTo }: Recipient, content: string) {
      const place = isGroup(targetKey) ? "groups" : "users";
      // Drops the prefix that `messageOf` put before the id: "c2c:abc" becomes "abc".
      const openid = encodeURIComponent(targetKey.slice(targetKey.indexOf(":") + 1));
      try {
        const header = await authorization().catch((error) => {
          // No message has left yet, so this is marked as not sent, which tells the outbox that
          // the text may go again later.
          throw error instanceof BotRefusal ? error : new NotSent(troubleOf(error));
        });
        const answer = answerTo(replyTo);
        // Counted before the request, so that two sends at the same time get different `msg_seq`
        // values, such as 1 and 2.
        if (answer) answer.sent += 1;
        const reply = answer && { msg_id: replyTo, msg_seq: answer.sent };
        const body = { content, msg_type: 0, ...reply };
        const { id } = await api(`/v2/${place}/${openid}/messages`, header, body).catch((error) => {
          // The number is given back only when no connection was made. Otherwise the platform may
          // have seen it, and using it again could clash.
          if (answer && wasNeverConnected(error)) answer.sent -= 1;
          return asLost(error);
        });
        runtime.stamp("lastOutboundAt");
        return asText(id);
      } catch (error) {
        // Leaves the state alone, as a failed send says nothing about the socket.
        runtime.set({ lastError: troubleOf(error) });
        throw error;
      }
    },
  };
}
