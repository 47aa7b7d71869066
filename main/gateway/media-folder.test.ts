/*
 * Exercises the media folder through its scheme handler and its file writing, and the gateway's
 * downloadToMedia, which saves results in such a folder. Files in temporary folders and a local
 * test server let bytes, names and headers be compared as they arrive. The server callbacks give a
 * reply object, or return undefined to stay silent or write the response themselves.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { createTestCore, startGateway } from "./gateway.fixture";
import { createMediaFolder } from "./media-folder";

/**
 * Puts a real file one level above the served folder, so a path that escaped would find something
 * and not pass as 404 by accident. The returned function fetches one path, with a range if given.
 */
function open(files: Record<string, string>) {
  const root = mkdtempSync(join(tmpdir(), "kelvo-media-"));
  const folder = join(root, "media");
  mkdirSync(folder);
  writeFileSync(join(root, "secret.json"), "secret");
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const { serveMedia } = createMediaFolder(folder);
  return (path: string, range?: string) => {
    const request = new Request("http://host.test", { headers: range ? { range } : {} });
    Object.defineProperty(request, "url", { value: `kelvo-media://media/${path}` });
    return serveMedia(request);
  };
}

// With ten bytes the positions run from 0 to 9. "-99" asks for more than there is and starts at 0,
// "-0" starts at 10 and so lies outside, and a list of ranges is not understood and gets the whole
// file with 200.
test.each([
  ["bytes=0-0", 206, "0", "bytes 0-0/10"],
  ["bytes=-3", 206, "789", "bytes 7-9/10"],
  ["bytes=-99", 206, "0123456789", "bytes 0-9/10"],
  ["Bytes=8-999999", 206, "89", "bytes 8-9/10"],
  ["bytes=-", 206, "0123456789", "bytes 0-9/10"],
  ["bytes=10-", 416, "", "bytes */10"],
  ["bytes=5-2", 416, "", "bytes */10"],
  ["bytes=-0", 416, "", "bytes */10"],
  ["bytes=0-1,3-4", 200, "0123456789", null],
  [undefined, 200, "0123456789", null],
])("the range %s of ten bytes answers %i", async (range, status, body, contentRange) => {
  const response = await open({ "a b.mp4": "0123456789" })("a%20b.mp4?t=1", range);
  expect([response.status, await response.text()]).toEqual([status, body]);
  expect(response.headers.get("content-range")).toBe(contentRange);
  expect(response.headers.get("content-length")).toBe(status === 416 ? null : String(body.length));
  expect(response.headers.get("content-type")).toBe("video/mp4");
});

test("only files that lie directly in the folder are served", async () => {
  const get = open({ empty: "" });
  expect((await get("..%2Fsecret.json")).status).toBe(404);
  // The decoded path ends in "..", which names a folder that does exist; the check for a plain
  // file turns it away.
  expect((await get("..%2F..")).status).toBe(404);
  expect((await get("%E0%A4%A")).status).toBe(400);
  expect((await get("empty", "bytes=0-")).status).toBe(416);
  const empty = await get("empty");
  expect([empty.status, empty.headers.get("content-length")]).toEqual([200, "0"]);
});

test("a film that is still being written is no medium yet, and a start removes what the last one left", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-media-"));
  const { addFile } = createMediaFolder(folder);
  await new Promise<void>((written) => {
    void addFile("film.mp4", (file) => {
      writeFileSync(file, "half");
      written();
      // A write that does not end leaves the part file behind, as a process that stopped midway
      // would.
      return new Promise(() => undefined);
    });
  });
  expect(readdirSync(folder)).toEqual([expect.not.stringMatching(/^film/)]);
  const next = createMediaFolder(folder);
  await next.addFile("film.mp4", async (file) => writeFileSync(file, "whole"));
  await expect(next.addFile("film.mp4", async (file) => writeFileSync(file, "other"))).rejects.toThrow();
  // The sweep is started without being awaited, so the folder is polled until the old part is
  // gone.
  await expect.poll(() => readdirSync(folder)).toEqual(["film.mp4"]);
  expect(readFileSync(join(folder, "film.mp4"), "utf8")).toBe("whole");
});

test("a result is fetched again after passing failures and saved once", async () => {
  const replies = [{ status: 503 }, { body: "" }, { body: "film" }];
  const { url } = await startGateway(() => replies.shift());
  const { media, pauses } = createTestCore(url);
  const file = await media.downloadToMedia(`${url}/r.mp4?sign=secret`, "video", ".mp4");
  expect(readFileSync(file.filePath, "utf8")).toBe("film");
  expect(file).toMatchObject({ bytes: 4, mediaUrl: `kelvo-media://media/${file.name}` });
  expect(readdirSync(media.mediaDir())).toEqual([file.name]);
  expect(pauses).toEqual([600, 1200]);
  const log = readFileSync(join(media.mediaDir(), "../logs/media-download.log"), "utf8");
  // The logged address has lost its query, and with it the sign; the last empty string comes from
  // the closing line break.
  expect(log.split("\n").map((line) => line.replace(/^\[.*?\] /, ""))).toEqual([
    `[download-attempt-1] ${url}/r.mp4 :: 结果文件下载失败（HTTP 503）`,
    `[download-attempt-2] ${url}/r.mp4 :: 结果文件为空（0 字节）`,
    "",
  ]);
});

// The list of waits tells the attempts: 404 ends at the first, while 429 and a silence of 60
// milliseconds pause twice before the last failure is passed on.
test.each([
  ["a missing file", () => ({ status: 404 }), undefined, [], { code: "DOWNLOAD_FAILED", status: 404 }],
  [
    "a busy server",
    () => ({ status: 429 }),
    undefined,
    [600, 1200],
    { code: "DOWNLOAD_FAILED", status: 429 },
  ],
  ["silence", () => undefined, 60, [600, 1200], { code: "TIMEOUT", message: "结果文件下载超时" }],
])("%s ends the download", async (_, answer, limit, waits, failure) => {
  const { url } = await startGateway(answer);
  const { media, pauses } = createTestCore(url);
  await expect(media.downloadToMedia(url, "video", ".mp4", limit)).rejects.toMatchObject(failure);
  expect(pauses).toEqual(waits);
});

/**
 * An MP4 box: four bytes of size, big-endian and counting the whole box, then a four-letter name,
 * then filling.
 */
const box = (name: string, size: number) => {
  const bytes = Buffer.alloc(size, 1);
  bytes.writeUInt32BE(size);
  bytes.write(name, 4);
  return bytes;
};
const picture = () => sharp({ create: { width: 64, height: 64, channels: 3, background: "red" } });
/**
 * RIFF replaces the big-endian size of the box, and its own little-endian size leaves out the
 * first 8 bytes: 400 - 8 = 392.
 */
const sound = () => {
  const bytes = box("", 400);
  bytes.write("RIFF");
  bytes.writeUInt32LE(392, 4);
  return bytes;
};

test.each<[string, () => Buffer | Promise<Buffer>, number?]>([
  ["a PNG", () => picture().png().toBuffer()],
  ["a JPEG", () => picture().jpeg().toBuffer()],
  [
    "a JPEG with a filling byte",
    async () => {
      const file = await picture().jpeg().toBuffer();
      return Buffer.concat([file.subarray(0, 2), Buffer.from([0xff]), file.subarray(2)]);
    },
  ],
  ["an AVIF", () => picture().avif().toBuffer()],
  ["a WAV", sound],
  ["a film with its table behind", () => Buffer.concat([box("ftyp", 24), box("mdat", 900), box("moov", 90)])],
  [
    "a film with its table in front",
    () => Buffer.concat([box("ftyp", 24), box("moov", 90), box("mdat", 900)]),
  ],
  // It does not tell its end, but no connection breaks twice at the same place.
  ["an MP3", () => Buffer.from("ID3".padEnd(900, "x")), 1],
])("half of %s is fetched again, also when nobody said how long it is", async (_, make, breaks = 2) => {
  const file = await make();
  // First half the file, then all but its last byte, then the whole. The MP3 is cut once, so that
  // its next two replies can be alike.
  const halves = [file.subarray(0, file.length / 2), file.subarray(0, -1)].slice(0, breaks);
  const { url } = await startGateway((__, response) => {
    // Without chunks Node also leaves out the length here, so the closed connection is the only
    // end and a cut body looks complete.
    response.useChunkedEncodingByDefault = false;
    response.shouldKeepAlive = false;
    response.end(halves.shift() ?? file);
    return undefined;
  });
  const { media } = createTestCore(url);
  expect((await media.downloadToMedia(url, "result", ".bin")).bytes).toBe(file.length);
});

test("a picture that comes alike twice is all there is, whatever its end lacks", async () => {
  // The last two bytes of a JPEG are its end marker, so each reply looks cut; the second equal one
  // settles it.
  const file = (await picture().jpeg().toBuffer()).subarray(0, -2);
  const { url, received } = await startGateway((_, response) => {
    response.useChunkedEncodingByDefault = false;
    response.shouldKeepAlive = false;
    response.end(file);
    return undefined;
  });
  const { media } = createTestCore(url);
  expect((await media.downloadToMedia(url, "image", ".png")).bytes).toBe(file.length);
  expect(received).toHaveLength(2);
});

test("half of a picture is fetched again when its connection breaks between two parts", async () => {
  const file = await picture().png().toBuffer();
  const { url, received } = await startGateway((_, response) => {
    response.shouldKeepAlive = false;
    if (received.length > 1) return { body: file };
    // The connection dies before the closing chunk, so the reader sees an error and not a short
    // body.
    response.write(file.subarray(0, file.length / 2), () => response.destroy());
    return undefined;
  });
  const { media } = createTestCore(url);
  expect((await media.downloadToMedia(url, "image", ".png")).bytes).toBe(file.length);
});

test("a paid film comes whole over a line that needs longer for it than one may wait in silence", async () => {
  const { url } = await startGateway(async (_, response) => {
    // Ten parts 300 milliseconds apart take about 3 seconds, more than the limit of 2000, yet no
    // single gap comes near it.
    for (let part = 0; part < 10 && !response.destroyed; part += 1) {
      response.write("film");
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    response.end();
    return undefined;
  });
  const { media } = createTestCore(url);
  expect((await media.downloadToMedia(url, "video", ".mp4", 2000)).bytes).toBe(40);
});

test("cancelling ends the pause between two attempts at once", async () => {
  const stop = new AbortController();
  const { url, received } = await startGateway(() => ({ status: 500 }));
  const { media } = createTestCore(url, {
    // The stop falls within the first pause, so a second request would show that the pause's
    // rejection was ignored.
    delay: async () => {
      stop.abort();
      throw stop.signal.reason;
    },
  });
  const download = media.downloadToMedia(url, "image", ".png", undefined, stop.signal);
  await expect(download).rejects.toMatchObject({ code: "CANCELLED" });
  expect(received).toHaveLength(1);
});
