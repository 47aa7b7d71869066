/*
 * Runs the report server on a temporary folder and checks status and body over real HTTP. The
 * folder holds a page, a ten-byte film, and a link to a file outside the served root, so ranges
 * and refusals can be read off exact answers. The server is shared by all rows and closed after
 * the last.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, expect, test } from "vitest";
import { serveReport } from "./server";

const folder = mkdtempSync(join(tmpdir(), "kelvo-report-"));
mkdirSync(join(folder, "report"));
writeFileSync(join(folder, "outside"), "secret");
writeFileSync(join(folder, "report/index.html"), "page");
writeFileSync(join(folder, "report/source.mp4"), "0123456789");
symlinkSync(join(folder, "outside"), join(folder, "report/link"));
const server = serveReport(join(folder, "report"));
// The port is known only once the server listens; before that address() returns null.
await once(server, "listening");
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

// The expected text is the status, a space and the body, so an answer without a body ends in the
// space. For the ten digits, bytes=-3 means bytes 7 to 9, hence 789.
test.each<readonly [string, Record<string, string>, string]>([
  ["GET /?a", {}, "200 page"],
  ["HEAD /source.mp4", {}, "200 "],
  ["GET /source.mp4", { range: "bytes=2-5" }, "206 2345"],
  ["GET /source.mp4", { range: "bytes=-3" }, "206 789"],
  ["GET /source.mp4", { range: "bytes=5-100" }, "206 56789"],
  ...["bytes=100-", "bytes=-0", "bytes=-", "bytes=0-1,3-4"].map(
    (range) => ["GET /source.mp4", { range }, "416 "] as const,
  ),
  ["GET /%2e%2e%2foutside", {}, "403 "],
  ["GET /link", {}, "403 "],
  ["GET /", { host: "films.example" }, "403 "],
  ["GET /%zz", {}, "404 "],
  ["POST /", {}, "405 "],
])("%s with %j is answered %s", async (line, headers, answer) => {
  const [method, path] = line.split(" ");
  const { port } = server.address() as AddressInfo;
  // once resolves to the array of the event's arguments, of which the response is the first.
  const [response] = (await once(
    request({ host: "127.0.0.1", port, method, path, headers }).end(),
    "response",
  )) as IncomingMessage[];
  expect(`${response.statusCode} ${await text(response)}`).toBe(answer);
});
