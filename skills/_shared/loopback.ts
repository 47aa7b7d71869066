// What the skills' servers share: they answer this computer alone.
import { once } from "node:events";
import { createReadStream, statSync } from "node:fs";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import { codeOf } from "./files";

/** Listens on `port`, or the next free one; 0 is any. Answers the address. */
export async function listenFrom(server: Server, port = 0): Promise<string> {
  try {
    await once(server.listen(port, "127.0.0.1"), "listening");
  } catch (error) {
    if (codeOf(error) !== "EADDRINUSE") throw error;
    return listenFrom(server, port + 1);
  }
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

/** A web page whose name was pointed at this computer still sends its own name. */
export const isOwnHost = ({ headers, socket }: IncomingMessage) =>
  ["127.0.0.1", "localhost"].some((name) => headers.host === `${name}:${socket.localPort}`);

export function sendText(response: ServerResponse, status: number, text: string, type = "text/plain"): void {
  response
    .writeHead(status, { "content-type": `${type}; charset=utf-8`, "cache-control": "no-store" })
    .end(text);
}

/** With ranges: without them a browser cannot seek in sound or footage. */
export function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string,
  type: string,
): void {
  const { size } = statSync(file);
  const [range, from, to] = request.headers.range?.match(/^bytes=(\d+)-(\d*)$/) ?? [];
  const [start, end] = [Number(from ?? 0), Math.min(size - 1, Number(to || size))];
  if (range && start > end) return void response.writeHead(416, { "content-range": `bytes */${size}` }).end();
  response.writeHead(range ? 206 : 200, {
    "content-type": type,
    "content-length": end - start + 1,
    "accept-ranges": "bytes",
    "cache-control": "no-store",
    ...(range && { "content-range": `bytes ${start}-${end}/${size}` }),
  });
  pipeline(createReadStream(file, range ? { start, end } : {}), response, () => {});
}
