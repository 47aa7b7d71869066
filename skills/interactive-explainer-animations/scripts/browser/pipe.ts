// A headless browser, driven over its debugging pipe. It ends by itself when the pipe closes, even if we are killed.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { startFlags } from "../../../_shared/programs";
import { chromePath } from "./places";

const START_MS = 20_000;
/**
 * The timeout message spells out 60 s by hand; change the two together.
 */
const ANSWER_MS = 60_000;
const HELPERS_MS = 10_000;

/**
 * An answer carries the id of its request with a result or an error. An event has a method and
 * params but no id.
 */
interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** The browser understood a request and refused it. */
export class Refusal extends Error {}

export interface Browser {
  send<Result = unknown>(method: string, params?: object, sessionId?: string): Promise<Result>;
  /**
   * Holds one listener for a session and method; a second call replaces the first.
   */
  on<Params>(method: string, sessionId: string, hear: (params: Params) => void): void;
  close(): Promise<void>;
}

const switchesFor = (profile: string) => [
  "--headless=new",
  ...startFlags(),
  "--remote-debugging-pipe",
  `--user-data-dir=${profile}`,
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-scrollbars",
  "--allow-file-access-from-files",
  "--enable-unsafe-swiftshader",
  "--ignore-gpu-blocklist",
  "about:blank",
];

/** `prefix` names the profile folder, which lasts for this one run. */
export async function launch(prefix: string): Promise<Browser> {
  const program = chromePath();
  if (!program) throw new Error("No Chrome found. Set CHROME_PATH to a Chrome or Chromium binary.");
  const profile = mkdtempSync(join(tmpdir(), prefix));
  // With the pipe switch Chrome reads requests from descriptor 3 and writes answers to descriptor
  // 4, so the positions in this list matter.
  const chrome = spawn(program, switchesFor(profile), {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  const [requests, answers] = [
    chrome.stdio[3] as Writable | undefined,
    chrome.stdio[4] as Readable | undefined,
  ];
  const pending = new Map<number, (outcome: Message | Error) => void>();
  const listeners = new Map<string, (params: never) => void>();
  let started = false;
  let failure: Error | undefined;
  let lastId = 0;

  // Resolves and never rejects, so close can wait for it after any kind of end. Requests still
  // open are rejected first, and the stored failure turns away later ones.
  const ended = new Promise<void>((resolve) => {
    const end = (error: Error) => {
      failure = error;
      for (const settle of pending.values()) settle(error);
      resolve();
    };
    // A program that can't be spawned may give no exit event; without this, close would wait
    // forever.
    chrome.on("error", end);
    chrome.on("exit", (code, signal) =>
      end(new Error(`Chrome exited${started ? "" : " before startup"}: ${code ?? signal}`)),
    );
  });
  // The browser's helpers share its error stream, so that closes when the last of them is gone.
  const allGone = new Promise((resolve) => chrome.stderr?.resume().on("close", resolve));
  // A broken pipe says less than the exit that follows it.
  for (const stream of [requests, answers]) stream?.on("error", () => {});

  // Messages end in a NUL, but a chunk may stop anywhere. From "A\0B", A is handled and B waits
  // for the next chunk; a chunk that ends in NUL leaves an empty rest.
  let unfinished = "";
  answers?.setEncoding("utf8").on("data", (chunk: string) => {
    const texts = chunk.split("\0");
    texts[0] = unfinished + texts[0];
    unfinished = texts.pop()!;
    for (const text of texts) {
      const message: Message = JSON.parse(text);
      // Ids start at 1, so a missing id is the only falsy case. An answer that comes after its
      // timeout finds no entry and is dropped.
      if (message.id) pending.get(message.id)?.(message);
      else listeners.get(`${message.sessionId} ${message.method}`)?.(message.params as never);
    }
  });

  const send = <Result>(method: string, params = {}, sessionId?: string) =>
    new Promise<Result>((resolve, reject) => {
      if (failure) return reject(failure);
      const id = ++lastId;
      const late = started ? `Chrome did not answer ${method} within 60 s` : "Chrome did not start";
      // Until the first answer has arrived, the shorter start limit applies.
      const timer = setTimeout(() => settle(new Error(late)), started ? ANSWER_MS : START_MS);
      // The single way out for answer, timeout and browser exit: it clears the timer and the
      // entry, so neither outlives the request.
      function settle(outcome: Message | Error) {
        clearTimeout(timer);
        pending.delete(id);
        if (outcome instanceof Error) reject(outcome);
        else if (outcome.error) reject(new Refusal(outcome.error.message));
        else resolve(outcome.result as Result);
      }
      pending.set(id, settle);
      // JSON leaves out an undefined sessionId, and the request then goes to the browser itself.
      requests?.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });

  const interrupted = () => void close().then(() => process.exit(1));
  async function close() {
    // The order matters: kill, wait for the exit, give the helpers up to 10 s, and only then
    // remove the profile.
    chrome.kill("SIGKILL");
    await ended;
    // A helper that outlives the removal would make the folder again.
    await Promise.race([allGone, pause(HELPERS_MS, null, { ref: false })]);
    for (const stream of [requests, answers, chrome.stderr]) stream?.destroy();
    try {
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    } catch {
      // The system clears its temporary folder in the end.
    }
    // Takes off the same function that was added, so repeated launches don't pile up signal
    // handlers.
    process.off("SIGINT", interrupted).off("SIGTERM", interrupted);
  }
  process.on("SIGINT", interrupted).on("SIGTERM", interrupted);

  // The first request doubles as the start test. If it fails, close still ends the process and
  // removes the profile.
  try {
    await send("Browser.getVersion");
  } catch (error) {
    await close();
    throw error;
  }
  started = true;
  return { send, close, on: (method, sessionId, hear) => listeners.set(`${sessionId} ${method}`, hear) };
}
