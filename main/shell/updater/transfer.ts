/*
 * Fetches the update record and the update file over HTTP or HTTPS and turns refusals into
 * messages for the user. Both transfers share one request routine that follows redirects and hands
 * back an unread response; each brings its own address rule, idle limit and wording. The record is
 * gathered as text under a size cap and parsed, while the file goes chunk by chunk to the disk and
 * into a SHA-256 hash. The digest is returned without being compared, so matching it with the
 * record is left to the caller.
 */
import { createHash } from "node:crypto";
import { mkdir, open, rm } from "node:fs/promises";
import { type IncomingMessage, get as plainGet } from "node:http";
import { get as secureGet } from "node:https";
import { dirname } from "node:path";

/**
 * Tested against the announced length and again against the bytes that arrive, since the header
 * may be missing or wrong.
 */
const MAX_BYTES = 600 * 1024 ** 2;
const FEED_MAX_CHARS = 512 * 1024;
/**
 * Idle limits are milliseconds of silence on the socket, not a limit on the whole transfer, so a
 * slow download that keeps moving goes on.
 */
const FEED_IDLE = 15_000;
const DOWNLOAD_IDLE = 60_000;
const PROGRESS_INTERVAL = 180;
/**
 * The first address is not a redirect, so up to 11 requests are made before giving up.
 */
const REDIRECTS = 10;

export interface Progress {
  received: number;
  total: number;
  percent: number | null;
}

interface Rules {
  /** Fails when the address may not be asked; `from` is the one that led here. */
  check(url: URL, from?: URL): void;
  badAddress: string;
  idle: number;
  idleMessage: string;
  accept?: string;
  signal?: AbortSignal;
}

export const isLoopback = ({ hostname }: URL) => hostname === "127.0.0.1" || hostname === "localhost";

/** Asks for an address and follows where it leads; the answer is not read yet. */
async function request(address: string, rules: Rules): Promise<IncomingMessage> {
  let from: URL | undefined;
  let next = address;
  for (let hops = 0; hops <= REDIRECTS; hops += 1) {
    // A redirect may give a relative path, which is resolved against the address that sent it. The
    // very first address has no base and must be absolute.
    if (!URL.canParse(next, from)) throw new Error(rules.badAddress);
    const url = new URL(next, from);
    // Runs before each hop, so a redirect cannot lead to an address that the rule would refuse at
    // the start.
    rules.check(url, from);
    const answer = await ask(url, rules);
    const { statusCode = 0, headers } = answer;
    if (statusCode < 300 || statusCode > 399 || !headers.location) return answer;
    answer.destroy();
    from = url;
    next = headers.location;
  }
  throw new Error("更新服务器的重定向次数过多");
}

function ask(url: URL, { idle, idleMessage, accept, signal }: Rules): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const headers = { "User-Agent": "KelvoDesign-Updater", ...(accept && { Accept: accept }) };
    let answer: IncomingMessage | undefined;
    const get = url.protocol === "http:" ? plainGet : secureGet;
    const asked = get(url, { headers, timeout: idle, signal }, (response) => {
      answer = response;
      resolve(response);
    });
    // The timeout option only raises an event; the transfer has to be ended here. Once the headers
    // are in, the promise is settled and rejecting does nothing, so the response itself is
    // destroyed and its reader gets the error.
    asked.on("timeout", () => (answer ?? asked).destroy(new Error(idleMessage)));
    asked.on("error", reject);
  });
}

/**
 * Plain HTTP is accepted when given directly or reached from HTTP. Only the step down from HTTPS
 * is refused, unless it ends at this machine.
 */
export function checkFeedAddress(url: URL, from?: URL) {
  if (!/^https?:$/.test(url.protocol)) throw new Error("更新地址不是合法 URL");
  // The feed's digest is all that vouches for the code that is run later.
  if (from?.protocol === "https:" && url.protocol === "http:" && !isLoopback(url)) {
    throw new Error("更新地址被重定向到不安全的 HTTP 地址，已停止");
  }
}

/** The update feed's record. */
export async function requestJson(address: string): Promise<unknown> {
  const response = await request(address, {
    badAddress: "更新地址不是合法 URL",
    check: checkFeedAddress,
    idle: FEED_IDLE,
    idleMessage: "检查更新超时",
    accept: "application/json",
  });
  if (response.statusCode !== 200) {
    response.destroy();
    throw new Error(`更新服务器返回 ${response.statusCode}`);
  }
  let text = "";
  // Leaving the loop ends the request.
  for await (const chunk of response.setEncoding("utf8")) {
    text += chunk;
    if (text.length > FEED_MAX_CHARS) throw new Error("更新信息体积异常");
  }
  try {
    // JSON.parse does not accept a leading byte order mark.
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    throw new Error(
      /^\s*</.test(text)
        ? "服务器返回的是网页而不是更新信息，检查 manifest 路径是否指向静态 JSON"
        : "更新信息不是合法 JSON",
    );
  }
}

const percentOf = (received: number, total: number) =>
  total > 0 ? Math.min(100, Math.round((received / total) * 100)) : null;

/** Streams an update to the disk; whatever goes wrong, no part of it stays there. */
export async function downloadFile(
  address: string,
  file: string,
  { signal, onProgress }: { signal: AbortSignal; onProgress(progress: Progress): void },
): Promise<{ sha256: string; bytes: number }> {
  const response = await request(address, {
    badAddress: "安装包地址不是合法 URL",
    check(url) {
      if (url.protocol !== "https:" && !(url.protocol === "http:" && isLoopback(url))) {
        throw new Error("安装包地址必须是 HTTPS");
      }
    },
    idle: DOWNLOAD_IDLE,
    idleMessage: "下载安装包超时",
    signal,
  });
  // A missing or unreadable length becomes 0, which stands for unknown and makes the percentage
  // null.
  const announced = Number(response.headers["content-length"]) || 0;
  const refuse = (message: string) => {
    response.destroy();
    throw new Error(message);
  };
  if (response.statusCode !== 200) refuse(`下载安装包失败（HTTP ${response.statusCode}）`);
  if (announced > MAX_BYTES) refuse("安装包体积超出上限");

  const hash = createHash("sha256");
  let received = 0;
  // Zero lies so far back that the first chunk is reported at once.
  let reported = 0;
  try {
    await mkdir(dirname(file), { recursive: true });
    // The handle is closed on leaving the try block, before the catch block removes the file.
    await using handle = await open(file, "w");
    for await (const chunk of response) {
      received += chunk.length;
      if (received > MAX_BYTES) throw new Error("安装包体积超出上限");
      hash.update(chunk);
      // Writing through the open handle continues at its current position, so the chunks follow
      // one another.
      await handle.writeFile(chunk);
      if (Date.now() - reported <= PROGRESS_INTERVAL) continue;
      reported = Date.now();
      onProgress({ received, total: announced, percent: percentOf(received, announced) });
    }
    await handle.sync();
  } catch (error) {
    response.destroy();
    // A failed removal is swallowed so that the caller sees the error that stopped the download.
    await rm(file, { force: true }).catch(() => undefined);
    throw error;
  }
  // The interval may have skipped the last chunk, so the end is reported separately, with the
  // received count as total if none was announced.
  onProgress({ received, total: announced || received, percent: 100 });
  return { sha256: hash.digest("hex"), bytes: received };
}
