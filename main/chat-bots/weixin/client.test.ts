/*
 * Checks how the WeChat client tells a quiet service from a dead one, with a fake clock and a
 * `fetch` that leaves chosen paths unanswered. Greetings are the measure: while they are answered,
 * polls that run out change nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWeixinClient } from "./client";

const MINUTE = 60_000;
/** Which calls of the service are never answered. */
let silent: string[];
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers();
  [silent, asked] = [[], []];
  vi.stubGlobal("fetch", (url: string, { signal }: { signal: AbortSignal }) => {
    const [, path] = url.split("/ilink/bot/");
    asked.push(path!);
    if (!silent.includes(path!)) return Promise.resolve(new Response('{"ret":0}'));
    // Ends by the caller's time limit or stop alone, as a request without an answer does.
    return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a service that no longer answers is told of, and one that only holds its polls for long is not", async () => {
  silent = ["getupdates"];
  const service = { baseUrl: "http://weixin", cdnUrl: "", channelVersion: "1.0.0" };
  const states: string[] = [];
  const client = createWeixinClient(
    { service, token: "t", cursor: "", keepCursor() {} },
    { onMessage() {}, onChanged: () => states.push(client.runtime().state) },
  );
  client.start();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(states).toEqual(["connecting", "connected"]);
  // Polls have run out and been asked again meanwhile, without a change of state.
  expect(asked.filter((path) => path === "getupdates").length).toBeGreaterThan(1);

  // The poll under way has to run out first; the greeting after it then fails too.
  silent = ["getupdates", "msg/notifystart"];
  await vi.advanceTimersByTimeAsync(1.5 * MINUTE);
  expect(client.runtime()).toMatchObject({ state: "reconnecting", lastError: "请求超时" });

  // Polls still wait for news.
  silent = ["getupdates"];
  await vi.waitFor(() => expect(client.runtime()).toMatchObject({ state: "connected", lastError: "" }), 5000);
  await client.stop();
});
