/*
 * Runs the link feature end to end against a gateway started for the test and a table of addresses
 * that takes the place of the network. `open` wires both into `createLinks`, and the tests then
 * probe or download and look at the result, the error code, the saved file or the requests that
 * reached the gateway. The POST requests are counted because asking about a link may cost money.
 * Text parsing, the install of the outside program and the stored service key are tested directly,
 * without a download. Two tests put a shell script in the place of yt-dlp, so they need a POSIX
 * shell.
 */
import { createHash } from "node:crypto";
import { chmodSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSecretStore } from "../../base/secret-store";
import { type Answer, createTestCore, fullQuota, startGateway, testBox } from "../../gateway/gateway.fixture";
import { createLinks } from ".";
import { createGatewayLinks } from "./gateway";
import { createLinkService } from "./settings";
import { findWork, platformOf } from "./share-text";
import { createYtdlp } from "./ytdlp";

test.each([
  [
    "7.43 复制打开抖音，看看【阿明的作品】山里的雨… https://v.douyin.com/iAbC12/ 复制此链接",
    "https://v.douyin.com/iAbC12/",
    "douyin",
  ],
  [
    "看这个（https://www.xiaohongshu.com/explore/6512?xsec_token=a=），好看",
    "https://www.xiaohongshu.com/explore/6512?xsec_token=a=",
    "xiaohongshu",
  ],
  ["b23.tv/BV1xx411", "https://b23.tv/BV1xx411", "bilibili"],
  ["https://notdouyin.com/a.", "https://notdouyin.com/a", "other"],
])("%s names %s", (pasted, address, platform) => {
  expect(findWork(pasted)).toEqual({ address });
  expect(platformOf(address)).toBe(platform);
});

/**
 * 400 bytes, so sizes in the tests are easy to follow: one film is 400, two pictures are 800.
 */
const FILM = Buffer.from("film".repeat(100));

/** The world behind the links: each address answers from `pages`, and the gateway from `answer`. */
async function open(pages: Record<string, () => Response>, answer?: Answer, searchPath = "") {
  // The quota question is answered here for every test, so an `answer` only has to deal with
  // links.
  const gateway = await startGateway((request, response) =>
    request.path === "/v1/credits" ? { body: fullQuota } : answer?.(request, response),
  );
  const core = createTestCore(gateway.url);
  // Without an `answer` no key is configured, which is how the tests without a gateway get to the
  // page, the direct file or yt-dlp.
  if (answer) core.config.writeConfig({ apiKeys: ["k1"] });
  // An address outside the table answers 404. Entries are functions because the body of a
  // `Response` can be read only once, and a retry needs a new one.
  const fetch = async (address: string) => pages[address]?.() ?? new Response("", { status: 404 });
  const ytdlp = createYtdlp({
    binDir: join(core.media.mediaDir(), "../bin"),
    releaseUrl: "https://release.test",
    fetch,
    // An empty path leaves `--ffmpeg-location` out. The search path is empty by default too, so a
    // yt-dlp installed on the developer's machine is not picked up.
    ffmpegPath: () => "",
    searchPath,
    platform: "linux",
    arch: "x64",
  });
  const links = createLinks({
    folder: core.media,
    gateway: createGatewayLinks(core),
    ytdlp,
    fetch,
    // Waiting ends at once, so retries do not slow the tests down.
    delay: async () => {},
  });
  return { ...links, ytdlp, gateway, core };
}

/**
 * Writes the data as `pageData` expects it: an assignment to `window.<name>` that the closing
 * script tag ends.
 */
const page = (name: string, data: unknown) => () =>
  new Response(`<html><script>window.${name} = ${JSON.stringify(data)}</script></html>`);
const film =
  (type: string, body: string | Buffer = FILM) =>
  () =>
    new Response(new Uint8Array(Buffer.from(body)), { headers: { "content-type": type } });
const redirect = (location: string) => () => new Response(null, { status: 302, headers: { location } });

const douyin = {
  "https://v.douyin.com/i/": redirect("https://www.douyin.com/video/7300000000000000001?from=share"),
  "https://www.iesdouyin.com/share/video/7300000000000000001/": page("_ROUTER_DATA", {
    loaderData: {
      page: {
        videoInfoRes: {
          item_list: [
            {
              aweme_id: "7300000000000000001",
              desc: "山里的雨",
              author: { nickname: "阿明" },
              video: { duration: 7600, play_addr: { url_list: ["http://cdn.test/a"] } },
            },
          ],
        },
      },
    },
  }),
  "https://cdn.test/a": film("video/mp4"),
};

test("a share text leads through the work's page to a film in the media folder", async () => {
  const { probe, download } = await open(douyin);
  const url = "看看 https://v.douyin.com/i/ 复制此链接";
  const info = await probe({ url });
  expect(info).toMatchObject({ via: "page", platform: "douyin", title: "山里的雨", durationSec: 7.6 });
  // The probe's `info` is handed on, so the download starts from what is already known.
  const saved = await download({ url, info });
  expect(saved).toMatchObject({ title: "山里的雨", author: "阿明", bytes: FILM.length });
  expect(saved.name).toMatch(/^山里的雨-.*\.mp4$/);
});

// Of three pictures the middle one has no entry and answers 404; the other two make up the 800
// bytes.
test("a note's pictures are all fetched, and one that is gone keeps nobody else out", async () => {
  const note = {
    noteId: "65",
    type: "normal",
    title: "周末",
    imageList: ["1", "gone", "2"].map((name) => ({ urlDefault: `http://img.test/${name}` })),
  };
  const address = "https://www.xiaohongshu.com/explore/65";
  const { download } = await open({
    [address]: page("__INITIAL_STATE__", { note: { noteDetailMap: { 65: { note } } } }),
    "https://img.test/1": film("image/webp"),
    "https://img.test/2": film("image/jpeg"),
  });
  const saved = await download({ url: address });
  expect(saved).toMatchObject({ kind: "image", durationSec: null, bytes: 2 * FILM.length });
  // The picture addresses carry no extension, so it has to come from the content type:
  // `image/jpeg` gives `jpg`.
  expect(saved.images?.map(({ name }) => name.split(".")[1])).toEqual(["webp", "jpg"]);
});

test("the gateway is asked once; what it cannot do, the page may, and its reason is the one that is told", async () => {
  const refusing = { status: 500, body: { error: { message: "解析服务维护中", code: "busy" } } };
  const { probe, gateway } = await open(douyin, () => refusing);
  expect(await probe({ url: "https://v.douyin.com/i/" })).toMatchObject({ via: "page" });
  // No page reader exists for this host and no yt-dlp is there, so the error that remains is the
  // gateway's own message.
  await expect(probe({ url: "https://site.test/film" })).rejects.toMatchObject({
    code: "GATEWAY_FAILED",
    message: "解析服务维护中",
  });
  // Two links, two requests: a refusal is not asked again before the page is tried.
  expect(gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(2);

  // The title has 200 characters, and 120 of them are expected to remain.
  const work = { data: { title: "字".repeat(200), video_url: "https://cdn.test/a", duration: 3 } };
  const answering = await open(douyin, () => ({ body: work }));
  const info = await answering.probe({ url: "7300000000000000001" });
  expect(info).toMatchObject({ via: "gateway", platform: "douyin", durationSec: 3 });
  expect(info.title).toHaveLength(120);
  // The url is empty on purpose: `info` alone has to be enough, and the count below shows that the
  // download asks the gateway nothing more.
  await answering.download({ url: "", info });
  expect(answering.gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(1);
});

test("a link is paid for once, whoever asks at the same time and however often its download fails", async () => {
  let tries = 0;
  // Tries 1 and 3 answer 404 and try 2 breaks off while its body is read, which uses up the first
  // download. The second download meets a broken body on try 4 and gets the film on try 5.
  const broken = () => {
    tries += 1;
    if (tries > 4) return film("video/mp4")();
    if (tries % 2) return new Response("", { status: 404 });
    // The headers arrive as a success and the failure comes only with the body, as with Node's
    // fetch when a connection drops.
    const body = new ReadableStream({ pull: (stream) => stream.error(new TypeError("terminated")) });
    return new Response(body, { headers: { "content-type": "video/mp4" } });
  };
  const work = { data: { title: "雨", video_url: "https://cdn.test/b" } };
  const { download, probe, gateway } = await open({ "https://cdn.test/b": broken }, () => ({ body: work }));
  const url = "https://site.test/film";
  // Both probes run before either has an answer, so they have to share one request. With the two
  // downloads that makes four calls and a single POST.
  await Promise.all([probe({ url }), probe({ url })]);
  await expect(download({ url })).rejects.toMatchObject({ message: expect.stringMatching(/^视频下载/) });
  expect(tries).toBe(3);
  expect(await download({ url })).toMatchObject({ title: "雨", bytes: FILM.length });
  expect(gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(1);
});

test("half a film is fetched again, also when its site does not say how long it is", async () => {
  // Builds an MP4 box: four bytes of big-endian size that count the whole box, four letters of
  // type, then zeros.
  const box = (name: string, size: number) => {
    const bytes = Buffer.alloc(size);
    bytes.writeUInt32BE(size);
    bytes.write(name, 4);
    return bytes;
  };
  // The file is 24 + 90 + 900 = 1014 bytes long. Cut at 500, its `mdat` box starts at 114 and
  // promises 900 bytes but has only 386, which is the one sign of the cut, as the response has no
  // content length.
  const file = Buffer.concat([box("ftyp", 24), box("moov", 90), box("mdat", 900)]);
  const parts = [file.subarray(0, 500), file];
  const { download } = await open({ "https://cdn.test/a.mp4": () => new Response(parts.shift()) });
  expect(await download({ url: "https://cdn.test/a.mp4" })).toMatchObject({ bytes: file.length });
});

// The JSON breaks off inside a key. The title that did arrive must not pass for a result, and the
// hint has to warn that the request may have been charged.
test("half an answer for a link is no note, and may have been paid for", async () => {
  const { probe } = await open({}, () => ({ body: '{"data":{"title":"雨","vid' }));
  await expect(probe({ url: "https://site.test/film" })).rejects.toMatchObject({
    code: "GATEWAY_FAILED",
    hint: expect.stringContaining("可能已经生成并计费"),
  });
});

// The rows fail at successive stages: no link in the text, a bare number without a gateway key, a
// site without a reader, a stream playlist, a page that asks for verification, and files of the
// wrong type, without content or gone.
test.each([
  ["没有链接", "BAD_URL"],
  ["7300000000000000001", "NEED_TIKHUB"],
  ["https://site.test/film", "NEED_YTDLP"],
  ["https://site.test/live.m3u8", "HLS_UNSUPPORTED"],
  ["https://www.douyin.com/video/1", "RISK_CONTROL"],
  ["https://cdn.test/page.mp4", "NOT_VIDEO"],
  ["https://cdn.test/empty.mp4", "EMPTY_FILE"],
  ["https://cdn.test/gone.mp4", "DOWNLOAD_FAILED"],
])("%s fails as %s and leaves no file", async (url, code) => {
  const { download, core } = await open({
    "https://www.iesdouyin.com/share/video/1/": () => new Response("<html>请完成验证</html>"),
    "https://cdn.test/page.mp4": film("text/html"),
    "https://cdn.test/empty.mp4": film("video/mp4", ""),
  });
  await expect(download({ url })).rejects.toMatchObject({ code });
  // The media folder itself must not exist, so a failing download may not create it ahead of time.
  expect(existsSync(core.media.mediaDir())).toBe(false);
});

test("the outside program is kept only with its published checksum, and fetched once", async () => {
  // One byte more than 1 MiB, because `find` accepts our own copy only when it is larger than that
  // limit.
  const program = Buffer.alloc(1024 ** 2 + 1, "x");
  const digest = createHash("sha256").update(program).digest("hex");
  let sums = `${"0".repeat(64)}  yt-dlp_linux\n`;
  let fetched = 0;
  const { ytdlp } = await open({
    "https://release.test/SHA2-256SUMS": () => new Response(sums),
    "https://release.test/yt-dlp_linux": () => {
      fetched += 1;
      return new Response(program);
    },
  });
  // The first list names another digest, so the program is fetched but not kept, and `available`
  // stays false.
  await expect(ytdlp.install()).rejects.toMatchObject({ code: "YTDLP_DOWNLOAD_FAILED" });
  expect(ytdlp.available()).toBe(false);
  sums = `${digest}  yt-dlp_linux_aarch64\n${digest}  yt-dlp_linux\n`;
  const states = await Promise.all([ytdlp.install(), ytdlp.install()]);
  expect(states.map((state) => state.downloaded)).toEqual([true, true]);
  expect(await ytdlp.install()).toMatchObject({ installed: true, downloaded: false });
  // One fetch for the refused install and one shared by the two simultaneous ones; the last
  // install finds the copy on disk.
  expect(fetched).toBe(2);
  expect(statSync(states[0].path).mode & 0o111).toBeTruthy();
});

test("a site that only the outside program reads is probed and downloaded by it", async () => {
  const bin = mkdtempSync(join(tmpdir(), "kelvo-path-"));
  // The script refuses `--js-runtimes`, which only our own copy may be given. It then acts on the
  // last argument, the address: a playlist, an error, or a work. For a download it walks to
  // `--output` and writes four bytes as `film.webm` beside that template.
  const script = `#!/bin/sh
case "$*" in *--js-runtimes*) echo 'ERROR: too old for this option' >&2; exit 2;; esac
for last; do :; done
case "$last" in *list*) echo '{"_type":"playlist"}'; exit;; *bad*) echo 'ERROR: 不支持' >&2; exit 1;; esac
case "$*" in *--dump-single-json*) echo '{"title":"讲座","duration":61,"extractor_key":"Vimeo"}'; exit;; esac
while [ "$1" != --output ]; do shift; done
printf film > "$(dirname "$2")/film.webm"
`;
  writeFileSync(join(bin, "yt-dlp"), script);
  chmodSync(join(bin, "yt-dlp"), 0o755);
  const { download } = await open({}, undefined, bin);
  const saved = await download({ url: "https://vimeo.test/1" });
  expect(saved).toMatchObject({ title: "讲座", durationSec: 61, platform: "vimeo", bytes: 4 });
  expect(saved.name).toMatch(/\.webm$/);
  await expect(download({ url: "https://vimeo.test/list" })).rejects.toMatchObject({
    code: "PLAYLIST_UNSUPPORTED",
  });
  // The hint is the last line of stderr without its `ERROR:` prefix.
  await expect(download({ url: "https://vimeo.test/bad" })).rejects.toMatchObject({
    code: "YTDLP_FAILED",
    hint: "不支持",
  });
});

test("a download that is stopped ends with the program's own children", async () => {
  const bin = mkdtempSync(join(tmpdir(), "kelvo-path-"));
  // The probe is answered at once. The download leaves a background child that would write
  // `went-on` after five seconds, even if only the shell were killed.
  const script = `#!/bin/sh
case "$*" in *--dump-single-json*) echo '{"title":"讲座"}'; exit;; esac
(sleep 5; touch ${bin}/went-on) & touch ${bin}/began; wait
`;
  writeFileSync(join(bin, "yt-dlp"), script, { mode: 0o755 });
  const { download } = await open({}, undefined, bin);
  const stop = new AbortController();
  const saved = download({ url: "https://vimeo.test/1" }, { signal: stop.signal });
  // Waits until the script is really downloading, so that the abort hits a running program and not
  // the probe before it.
  await expect.poll(() => existsSync(join(bin, "began"))).toBe(true);
  stop.abort();
  await expect(saved).rejects.toMatchObject({ code: "CANCELLED" });
  expect(existsSync(join(bin, "went-on"))).toBe(false);
});

test("the link service's key is stored sealed and shown masked; a save without one keeps it", () => {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-links-"));
  const lines = { standard: "https://a.test", mainland: "https://b.test" };
  const service = createLinkService({
    userData,
    lines,
    secrets: createSecretStore(testBox),
    env: { TIKHUB_API_KEY: "env-key-123456" },
  });
  // Without a stored key the one of the environment counts. It has 14 characters, more than 10, so
  // the first six and the last four are shown.
  expect(service.status()).toMatchObject({
    keySource: "env",
    keyHint: "env-ke…3456",
    baseUrl: lines.standard,
  });
  service.save({ apiKey: "own-key-abcdef", mainland: true });
  // An empty patch keeps both the key and the mainland line chosen just before.
  expect(service.save({})).toMatchObject({ keySource: "stored", keyHint: "own-ke…cdef", mainland: true });
  // Turning the mirror off goes back to the standard line, and the key stays.
  expect(service.save({ mainland: false })).toMatchObject({
    keyHint: "own-ke…cdef",
    baseUrl: lines.standard,
  });
  expect(readFileSync(join(userData, "tikhub.json"), "utf8")).not.toContain("own-key");
});

test("an address that is a film itself needs no way to it", async () => {
  const { probe } = await open({});
  // `50%.mp4` is not valid percent-encoding, and decoding it would throw. The name has to come
  // through as it stands, and the address unchanged with its query.
  const url = "https://files.test/100%25/50%.mp4?a=1";
  expect(await probe({ url })).toMatchObject({
    platform: "other",
    via: "direct",
    title: "50%.mp4",
    directUrl: url,
  });
});
