/*
 * Serves files from one folder over HTTP, whole or as a single byte range. serveReport resolves
 * the root and passes each request to answer, which checks host, method and path before it opens a
 * file. Whatever throws on the way, such as a missing file or a malformed escape, becomes a 404 in
 * serveReport.
 */
import { createReadStream, realpathSync, statSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, resolve, sep } from "node:path";
import { pipeline } from "node:stream";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".webm": "video/webm",
  ".mov": "video/quicktime",
  ".jpg": "image/jpeg",
  ".png": "image/png",
  ".json": "application/json",
  ".css": "text/css",
  ".js": "text/javascript",
};

/** The first and the last byte; null for a range that cannot be served. */
function rangeOf(header: string, size: number): [number, number] | null {
  // With 10 bytes, "2-5" gives [2, 5], "-3" means the last three and gives [7, 9], and "5-100" is
  // cut to [5, 9]. Several ranges at once do not match the pattern and give null.
  const [, first, last] = header.match(/^bytes=(\d*)-(\d*)$/) ?? [];
  if ((!first && !last) || ![first, last].every((side) => Number.isSafeInteger(Number(side)))) return null;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  // "100-" starts past the end, and "-0" gives start 10 and end 9, so both are refused.
  return start <= end ? [start, end] : null;
}

function answer(root: string, request: IncomingMessage, response: ServerResponse) {
  const refuse = (status: number, headers = {}) => void response.writeHead(status, headers).end();
  // The separator matters: without it a sibling folder such as report2 would pass as inside
  // report.
  const isInside = (path: string) => path === root || path.startsWith(root + sep);
  // A web page that points its own name at this address must not read the film.
  if (!/^(?:127\.0\.0\.1|localhost)(?::\d+)?$/i.test(request.headers.host ?? "")) return refuse(403);
  if (request.method !== "GET" && request.method !== "HEAD") return refuse(405);
  const asked = resolve(root, `./${decodeURIComponent(request.url!.replace(/[?#].*/s, ""))}`);
  if (!isInside(asked)) return refuse(403);
  // realpathSync follows symbolic links, so the result can lie outside the root even though the
  // asked path did not. That is why the check is repeated.
  const file = realpathSync(statSync(asked).isDirectory() ? join(asked, "index.html") : asked);
  if (!isInside(file)) return refuse(403);
  const found = statSync(file);
  if (!found.isFile()) return refuse(404);

  const { size } = found;
  const isPartial = request.headers.range !== undefined;
  // An empty file gives [0, -1], which makes Content-Length 0; no stream is opened for it below.
  const range = isPartial ? rangeOf(request.headers.range!, size) : [0, size - 1];
  if (!range) return refuse(416, { "Content-Range": `bytes */${size}` });
  const [start, end] = range;
  response.writeHead(isPartial ? 206 : 200, {
    "Content-Type": TYPES[extname(file)] ?? "application/octet-stream",
    "Content-Length": end - start + 1,
    "Accept-Ranges": "bytes",
    "Cache-Control": "no-store",
    ...(isPartial && { "Content-Range": `bytes ${start}-${end}/${size}` }),
  });
  if (request.method === "HEAD" || size === 0) response.end();
  else pipeline(createReadStream(file, { start, end }), response, () => {});
}

/** Serves one folder to this computer alone, with the byte ranges by which a player seeks. */
export function serveReport(folder: string, port = 0): Server {
  // Must be the real path, because answer compares resolved files with it.
  const root = realpathSync(folder);
  const server = createServer((request, response) => {
    try {
      answer(root, request, response);
    } catch {
      response.writeHead(404).end();
    }
  });
  // Port 0 lets the system choose a free port, so the printed one is read back from the server.
  return server.listen(port, "127.0.0.1", () => {
    console.log(`Report preview: http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  });
}
