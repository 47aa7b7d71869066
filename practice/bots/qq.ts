/*
 * Plays the bot platform over HTTP routes and one WebSocket line. A client trades its secret for a
 * token, asks for the gateway address, connects and opens a session; what is said then reaches it
 * as numbered events, and its answers come back through the message routes into the log. The
 * session outlives its socket, so events missed after a drop can be sent again on resuming.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { type Call, Refusal, type Reply, type Routes } from "../http";
import { type BotLog, PRACTICE_USER, type Said } from "./log";

export const QQ_SOCKET = "/qq/socket";
/** With any AppID of digits. */
export const QQ_SECRET = "practice";

const TOKEN = "practice-qq-token";
const HEADER = `QQBot ${TOKEN}`;
const refusal = (status: number, message: string): Reply => ({ status, json: { code: status, message } });

/** The QQ bot platform, with one bot. */
export function createQq(log: BotLog) {
  const sockets = new WebSocketServer({ noServer: true });
  // Maps the id of an incoming message to the msg_seq values already used to answer it. An id that
  // was never said has no entry and cannot be answered.
  const replies = new Map<string, Set<unknown>>();
  let session: { id: string; events: string[] } | undefined;
  let line: WebSocket | undefined;
  let home = "";

  function dispatch(t: string, d: object) {
    if (!session) throw new Refusal(409, "not_connected", "QQ Bot 还没有连接");
    // Numbers start at 1 and follow the place in the list, so event s sits at index s - 1.
    // Resuming relies on this. The event is stored before it is sent, and with no line open it is
    // stored all the same.
    const event = JSON.stringify({ op: 0, s: session.events.length + 1, t, d });
    session.events.push(event);
    line?.send(event);
  }

  function converse(socket: WebSocket) {
    const send = (frame: object) => socket.send(JSON.stringify(frame));
    socket.on("error", () => socket.terminate());
    socket.on("message", (text) => {
      const { op, d } = JSON.parse(String(text));
      if (op === 1) return send({ op: 11 });
      const resumed = op === 6 && d.session_id === session?.id ? session : undefined;
      // A new session needs op 2 with bit 25 set in its intents; resuming needs op 6 with the
      // current session id. Both need the token, and anything else gets op 9.
      if (d.token !== HEADER || !(resumed || (op === 2 && d.intents & (1 << 25)))) return send({ op: 9 });
      line = socket;
      // The client gives the last number it saw. With five events and seq 3, slice(3) sends
      // numbers 4 and 5. This runs without a pause, so no new event can slip in between.
      for (const missed of resumed?.events.slice(d.seq) ?? []) socket.send(missed);
      if (resumed) return dispatch("RESUMED", {});
      session = { id: log.newId(), events: [] };
      dispatch("READY", { session_id: session.id, user: { username: "练习机器人" } });
    });
    send({ op: 10, d: { heartbeat_interval: 30_000 } });
  }

  const post =
    (kind: string, most: number) =>
    ({ headers, params, body }: Call): Reply => {
      if (headers.authorization !== HEADER) return refusal(401, "token 无效");
      const context = String(body.msg_id ?? "");
      if (context) {
        const used = replies.get(context);
        // A message takes at most this many answers, and each must bring a msg_seq not used
        // before. Without a msg_id the check is skipped.
        if (!used || used.size >= most || used.has(body.msg_seq)) return refusal(400, "这条消息不能再回复");
        used.add(body.msg_seq);
      }
      log.note({ channel: "qqbot", to: `${kind}:${params.openid}`, text: String(body.content), context });
      return { json: { id: log.newId() } };
    };

  const routes: Routes = {
    "POST /qq/app/getAppAccessToken": ({ body }) =>
      /^\d+$/.test(String(body.appId)) && body.clientSecret === QQ_SECRET
        ? { json: { access_token: TOKEN, expires_in: "7200" } }
        : { json: { code: 1, message: `练习服务的 AppID 是任意数字，密钥是 ${QQ_SECRET}` } },
    "GET /qq/gateway": ({ headers, origin }) => {
      // Kept for say, whose image addresses start with it, so this request must come before a
      // message with an image.
      home = origin;
      const url = origin.replace(/^http/, "ws") + QQ_SOCKET;
      return headers.authorization === HEADER ? { json: { url } } : refusal(401, "token 无效");
    },
    "POST /qq/v2/users/:openid/messages": post("c2c", 4),
    "POST /qq/v2/groups/:openid/messages": post("group", 5),
  };

  return {
    routes,
    upgrade: (request: IncomingMessage, socket: Duplex, head: Buffer) =>
      sockets.handleUpgrade(request, socket, head, converse),
    say({ from = PRACTICE_USER, text = "", id = log.newId(), group, image }: Said) {
      const url = image && `${home}/bots/files/${log.keep(Buffer.from(image, "base64"))}`;
      const message = {
        id,
        content: text,
        ...(url && { attachments: [{ content_type: "image/png", url }] }),
      };
      // Saying the same id again keeps its used answers, so the allowance does not start over.
      if (!replies.has(id)) replies.set(id, new Set());
      if (!group) return dispatch("C2C_MESSAGE_CREATE", { ...message, author: { user_openid: from } });
      dispatch("GROUP_AT_MESSAGE_CREATE", {
        ...message,
        group_openid: group,
        author: { member_openid: from },
      });
    },
    /** The session stays, and keeps what is said meanwhile. */
    drop() {
      line = undefined;
      for (const socket of sockets.clients) socket.terminate();
    },
  };
}
