/*
 * Runs the QQ client against a local server that plays the token endpoint, the gateway lookup and
 * the socket, and checks how it recovers when a connection ends. Each case scripts the platform's
 * side as one talk per connection, then compares the greetings that arrived. The last tests give
 * `downloadPicture` a photo without a stated length, whole and cut in half.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { downloadPicture } from "./client";
import { createQqClient, NO_SESSION } from "./qq";

/**
 * Called for each frame that the client sends on its connection.
 */
type Talk = (socket: WebSocket, frame: { op: number; d: unknown }) => void;

/** The platform's socket, whose side of each connection is told by one of `talks`. */
async function connect(heartbeat: number, talks: Talk[]) {
  const greetings: { op: number; d: { session_id?: string; seq?: number } }[] = [];
  const server = createServer((request, response) => {
    const { port } = server.address() as AddressInfo;
    // The gateway answer leads back to this same server, whose port is known only once it listens.
    const answer =
      request.url === "/token" ? { access_token: "t", expires_in: 7200 } : { url: `ws://127.0.0.1:${port}` };
    response.end(JSON.stringify(answer));
  });
  const sockets = new WebSocketServer({ server });
  sockets.on("connection", (socket) => {
    // Talks are used up in order of connection; one beyond the list gets the hello below and then
    // silence.
    const talk = talks.shift();
    socket.on("message", (text) => {
      const frame = JSON.parse(String(text));
      // Heartbeats are left out, as their number depends on timing.
      if (frame.op !== 1) greetings.push(frame);
      talk?.(socket, frame);
    });
    socket.send(JSON.stringify({ op: 10, d: { heartbeat_interval: heartbeat } }));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const home = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const onMessage = vi.fn();
  const client = createQqClient(
    {
      tokenUrl: `${home}/token`,
      apiUrl: home,
      appId: "1",
      secret: "s",
      session: NO_SESSION,
      keepSession: () => {},
    },
    { onMessage, onChanged: () => {} },
  );
  client.start();
  onTestFinished(async () => {
    // Stopped first, or the client would try to connect again once its socket is cut.
    await client.stop();
    for (const socket of sockets.clients) socket.terminate();
    server.close();
  });
  return { client, greetings, onMessage };
}

const send = (socket: WebSocket, frame: object) => socket.send(JSON.stringify(frame));
/**
 * Answers only the identify frame, and leaves heartbeats unanswered. Its session and sequence are
 * the ones `RESUMES` expects back.
 */
const ready: Talk = (socket, { op }) =>
  op === 2 && send(socket, { op: 0, s: 1, t: "READY", d: { session_id: "one", user: { username: "bot" } } });
const IDENTIFIES = { op: 2 };
const RESUMES = { op: 6, d: { session_id: "one", seq: 1 } };

// In the first case a heartbeat goes out at 100 ms, and at 200 ms it is still unanswered, which
// ends the connection. The session survives that and the reconnect request, but not the refusal.
test.each<[string, Talk, object]>([
  ["a heartbeat without an answer", ready, RESUMES],
  [
    "the wish to connect anew",
    (socket, frame) => {
      ready(socket, frame);
      if (frame.op === 2) send(socket, { op: 7 });
    },
    RESUMES,
  ],
  [
    "a refused session",
    (socket, frame) => {
      ready(socket, frame);
      if (frame.op === 2) send(socket, { op: 9, d: false });
    },
    IDENTIFIES,
  ],
])("%s ends the connection, and the next one goes on", async (_, first, next) => {
  const message = { id: "m", content: "在吗", author: { user_openid: "bert" } };
  // Sends the message in reply to the greeting, so its arrival proves that the second connection
  // works.
  const again: Talk = (socket, { op }) => {
    if (op === 1) send(socket, { op: 11 });
    else send(socket, { op: 0, s: 2, t: "C2C_MESSAGE_CREATE", d: message });
  };
  const { client, greetings, onMessage } = await connect(100, [first, again]);
  await expect.poll(() => onMessage.mock.calls.length).toBe(1);
  // Arrays must match in length too, so this also rules out a third greeting.
  expect(greetings).toMatchObject([IDENTIFIES, next]);
  expect(client.runtime()).toMatchObject({ state: "connected", lastError: "" });
});

test.each([
  ["whole", 1, true],
  ["half", 0.5, false],
])("a %s photo whose server ends the connection in place of telling its length", async (_, part, arrives) => {
  const photo = await sharp({ create: { width: 400, height: 300, channels: 3, background: "#c33" } })
    .jpeg()
    .toBuffer();
  const server = createServer((_, response) => {
    // Without chunks or a length, the closing connection is the only sign that the body is over.
    response.useChunkedEncodingByDefault = false;
    response.writeHead(200, { connection: "close" }).end(photo.subarray(0, photo.length * part));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const picture = downloadPicture(`http://127.0.0.1:${port}/`, new AbortController().signal);
  if (arrives) expect(await picture).toEqual(photo);
  else await expect(picture).rejects.toThrow("下载不完整");
});
