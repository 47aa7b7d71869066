/*
 * Runs the updater against a local HTTP server and a fresh data folder, and checks what it
 * reports, what it asks for and what it leaves on the disk. Most cases start from a valid release,
 * replace the feed or the file on the site, and then call the same channel handlers that the
 * program registers. A check returns while its download may still be running, so the tests wait
 * for a status before they look at files. Version parsing, the choice of file and the feed's
 * address rule are tested directly, without a server.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPreferences } from "../preferences";
import { createUpdater, type UpdaterOptions } from ".";
import { compareVersion, downloadName, latestOf, parseVersion } from "./release";
import { checkFeedAddress } from "./transfer";

/**
 * Thirteen ASCII characters, so the string length is also the byte count that the feed announces
 * and the progress must reach.
 */
const FILE = "a new version";
const sha256 = createHash("sha256").update(FILE).digest("hex");

/** An updater beside a small release site; `site` answers whatever a test puts there. */
async function start(options: Partial<UpdaterOptions> = {}, updateError = "") {
  // Keys are paths without a query. A string is sent with status 200, a function takes over the
  // whole answer and may leave it open, and a missing key gives 404.
  const site: Record<string, string | ((response: ServerResponse) => void)> = { "/app.exe": FILE };
  const asked: string[] = [];
  const server = createServer((request, response) => {
    // Keeps the full address with its query, in order of arrival, so tests can tell both what was
    // asked and how often.
    asked.push(request.url!);
    const answer = site[request.url!.split("?")[0]];
    if (typeof answer === "function") return answer(response);
    response.statusCode = answer === undefined ? 404 : 200;
    response.end(answer);
  });
  // Port 0 lets the system pick a free port, so the origin can be built only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const userData = mkdtempSync(join(tmpdir(), "kelvo-"));
  // The message has to be on the disk before the updater starts, because it stands for something
  // left by an earlier run.
  if (updateError) {
    mkdirSync(join(userData, "updates"));
    writeFileSync(join(userData, "updates/update-error.txt"), updateError);
  }
  // Collects the handlers by channel name, so a test can call them directly without a window.
  const channels = new Map<string, (request?: any) => any>();
  const quit = vi.fn();
  const log = () => {};
  const updater = createUpdater({
    appVersion: "1.0.0",
    userData,
    archive: "",
    helper: "",
    defaultFeed: `${origin}/latest.json?channel=a&arch=b`,
    quit,
    channels: { handle: ({ channel }, handler: any) => void channels.set(channel, handler), send() {} },
    preferences: createPreferences({ dir: userData, log }),
    log,
    updatePlatform: "win32",
    arch: "x64",
    ...options,
  });
  updater.start();
  // Some tests leave answers open on purpose, so connections are cut instead of being waited for.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const release = { version: "1.1.0", url: `${origin}/app.exe`, sha256, size: FILE.length };
  // Each offer is laid over the valid release, not over the previous offer; `offer({})` therefore
  // restores a good feed.
  const offer = (feed: object) => (site["/latest.json"] = JSON.stringify({ ...release, ...feed }));
  offer({});
  return {
    ...updater,
    call: (name: string, request?: any) => channels.get(`kelvo:update:${name}`)!(request),
    files: () => readdirSync(join(userData, "updates")),
    // Polls until the status matches, so it suits states that last and not ones that pass quickly.
    until: (status: string) => vi.waitFor(() => expect(updater.info().status).toBe(status)),
    site,
    asked,
    offer,
    origin,
    quit,
    userData,
  };
}

test("versions compare by three numbers", () => {
  // Missing parts count as zero and text after the numbers is dropped, so "v2.2" gives 2, 2, 0. A
  // part that is no number, as in "1.2.x", makes the whole version null.
  expect(["v2.2", "2.2.0-beta.1", " 1.2.3beta.4 ", "1.2.x", ""].map(parseVersion)).toEqual([
    [2, 2, 0],
    [2, 2, 0],
    [1, 2, 3],
    null,
    null,
  ]);
  // Parts compare as numbers: 10 is above 9, though as text "2.10.0" would come first. A version
  // that cannot be read compares as equal, so it never looks newer.
  expect([compareVersion("2.10.0", "2.9.9"), compareVersion("1", "1.0.1"), compareVersion("x", "1")]).toEqual(
    [1, -1, 0],
  );
});

// The entry for platform and architecture wins over the one for the platform alone. An .asar path,
// in upper or lower case, makes an archive saved under a ".download" name, but a stated kind
// outweighs the extension. Folders and the colon do not survive in a given name, and an address
// without a usable file name falls back to a built one.
test.each([
  [
    { files: { "win32-x64": { url: "https://u/a.exe" }, win32: { url: "https://u/b.exe" } } },
    "installer",
    "a.exe",
  ],
  [{ files: { win32: { url: "https://u/app.ASAR?x=1" } } }, "asar", "app.ASAR.download"],
  [{ files: { darwin: { url: "https://u/a.zip" } } }, "", ""],
  [{ url: "https://u/app.asar" }, "asar", "app.asar.download"],
  [
    { files: { win32: { url: "https://u/app.asar", kind: "Installer", name: "../../se:tup.exe" } } },
    "installer",
    "se_tup.exe",
  ],
  [{ url: "https://u/download?id=1" }, "installer", "Kelvo-Design-Setup-2.0.0-x64.exe"],
  [{ url: "https://u/%E0%A4%A.exe" }, "installer", "Kelvo-Design-Setup-2.0.0-x64.exe"],
])("%o is a file of kind %s", (feed, kind, name) => {
  // Empty strings stand for "no file for this platform", as in the row that offers only darwin.
  const latest = latestOf(feed, "2.0.0", "win32", "x64");
  expect([latest?.kind ?? "", latest ? downloadName(latest, "x64") : ""]).toEqual([kind, name]);
});

test("a manual check fetches the new version, verifies it, and throws nothing away afterwards", async () => {
  const updater = await start();
  // The check already answers "downloading": it starts the transfer by itself and does not wait
  // for its end.
  const { status, latest, supported } = await updater.call("check");
  expect([status, latest.version, supported]).toEqual(["downloading", "1.1.0", false]);
  await updater.until("downloaded");
  expect(updater.info()).toMatchObject({ readyToInstall: true, progress: { received: 13, percent: 100 } });
  expect(updater.files()).toEqual(["app.exe"]);
  // With the file already fetched, a second check sends nothing: the list below still holds one
  // feed request and one file request.
  await updater.call("check");
  // The feed address keeps its own channel, while its `arch=b` is replaced by the real
  // architecture. The time stamp differs on each run and is masked.
  expect(updater.asked.map((path) => path.replace(/\d{9,}/, "now"))).toEqual([
    "/latest.json?channel=a&arch=x64&platform=win32&current=1.0.0&_t=now",
    "/app.exe",
  ]);
});

// In the first row the file itself is good and is really transferred; only the digest differs, so
// this row covers removal after a complete download.
test.each([
  ["another digest", { sha256: "0" }, "安装包校验失败（sha256 不一致），已删除，请重新下载"],
  ["no digest", { sha256: "" }, /SHA-256/],
  ["a plain address", { url: "http://example.com/a.exe" }, "安装包地址必须是 HTTPS"],
  ["no file there", { url: "" }, "更新信息里没有当前平台（win32-x64）的安装包"],
  ["no version", { version: "1.2.x" }, "更新信息缺少合法的 version"],
])("with %s nothing is kept", async (_what, feed, message) => {
  const updater = await start();
  updater.offer(feed);
  await updater.call("check");
  await updater.until("error");
  expect(updater.info().error).toMatch(message);
  // Listing a folder that does not exist would throw, so the empty list also shows that the
  // updates folder is there.
  expect(updater.files()).toEqual([]);
  expect((await updater.call("install")).error).toBe("更新包不存在，请重新下载");
});

// The long text has 600,000 characters against a limit of 524,288 and is refused for its size
// before it is parsed. The first 302 leads back to itself and runs into the redirect limit; the
// second leads to a protocol that the address rule refuses.
test.each([
  ["\n <html>", /返回的是网页/],
  ["{", "更新信息不是合法 JSON"],
  ["x".repeat(600_000), "更新信息体积异常"],
  [(response: ServerResponse) => response.writeHead(503).end(), "更新服务器返回 503"],
  [(response: ServerResponse) => response.writeHead(302, { location: "/latest.json" }).end(), /重定向/],
  [(response: ServerResponse) => response.writeHead(302, { location: "ftp://a/b" }).end(), /不是合法 URL/],
])("feed answer %# is told in words", async (answer, message) => {
  const updater = await start();
  updater.site["/latest.json"] = answer as any;
  expect((await updater.call("check")).error).toMatch(message);
});

// Plain HTTP passes when nothing or another HTTP address led to it. After HTTPS only the loopback
// address passes.
test.each([
  ["http://a.example/f.json", undefined, true],
  ["http://a.example/f.json", "http://b.example/", true],
  ["http://127.0.0.1:80/f.json", "https://b.example/", true],
  ["http://a.example/f.json", "https://b.example/", false],
])("a feed at %s that %s led to is asked: %s", (address, from, allowed) => {
  const ask = () => checkFeedAddress(new URL(address), from ? new URL(from) : undefined);
  // No expectation is needed here, because a throw fails the test by itself.
  if (allowed) ask();
  else expect(ask).toThrow("不安全的 HTTP");
});

test("an older version is no update, and a broken download leaves no file", async () => {
  const updater = await start();
  updater.offer({ version: "0.9.0" });
  expect((await updater.call("check")).status).toBe("uptodate");
  updater.offer({});
  updater.site["/app.exe"] = (response) => {
    // Announces 99 bytes and sends four. The connection is cut only after the write has gone
    // through, so the download breaks in the middle and not before it begins.
    response.writeHead(200, { "content-length": 99 });
    response.write("half", () => response.destroy());
  };
  await updater.call("check");
  await updater.until("error");
  expect(updater.files()).toEqual([]);
  // 700 MiB is above the limit of 600 MiB, and the header alone is enough for the refusal, so the
  // body never has to be sent.
  updater.site["/app.exe"] = (response) =>
    response.writeHead(200, { "content-length": 700 * 1024 ** 2 }).write("x");
  expect((await updater.call("download")).error).toBe("安装包体积超出上限");
});

test("a check that overlaps a download leaves it alone", async () => {
  const updater = await start();
  let answerLate = () => {};
  const feed = updater.site["/latest.json"] as string;
  // The held answer is broken JSON. If the late check still counted, it would turn the status into
  // an error, which makes interference visible.
  updater.site["/latest.json"] = (response) => void (answerLate = () => response.end("{"));
  const late = updater.call("check");
  // The first request must have reached the server before the good feed is put back, or it would
  // be answered with that feed.
  await vi.waitFor(() => expect(updater.asked).toHaveLength(1));
  updater.site["/latest.json"] = feed;
  // Sends one byte and never ends, which keeps the status at "downloading" for the comparison.
  updater.site["/app.exe"] = (response) => void response.write("a");
  await updater.call("check");
  answerLate();
  expect(await late).toMatchObject({ status: "downloading", error: "" });
});

test("a new feed ends the download of the old one", async () => {
  const updater = await start();
  let finish = () => {};
  // The first half is sent at once and the rest waits for `finish`, so the feed can be changed
  // while the download is surely under way.
  updater.site["/app.exe"] = (response) => {
    response.write("a new");
    finish = () => response.end(" version");
  };
  await updater.call("check");
  await vi.waitFor(() => expect(updater.files()).toEqual(["app.exe"]));
  // This handler answers directly, without a promise. The refused address must not disturb the
  // running download.
  expect(updater.call("feed", { feedUrl: "ftp://a" }).ok).toBe(false);
  // Automatic checks are turned off so that the new feed leaves the status at "idle"; the next
  // test shows a new feed being asked at once.
  updater.call("auto", { auto: false });
  const { data } = updater.call("feed", { feedUrl: ` ${updater.origin}/other.json ` });
  expect(data).toMatchObject({
    status: "idle",
    latest: null,
    auto: false,
    feedUrl: `${updater.origin}/other.json`,
  });
  // The old answer now completes with the right content, so a correct digest is no reason to keep
  // the file: the transfer belongs to a feed that was given up.
  finish();
  await vi.waitFor(() => expect(updater.files()).toEqual([]));
  expect(updater.info()).toMatchObject({ status: "idle", readyToInstall: false });
});

test("a new feed is asked at once, also while the old one does not answer", async () => {
  const updater = await start();
  updater.site["/other.json"] = updater.site["/latest.json"];
  // Never answers, so the check stays pending, and for that reason the call below is not awaited.
  updater.site["/latest.json"] = () => undefined;
  void updater.call("check");
  await vi.waitFor(() => expect(updater.asked).toHaveLength(1));
  updater.call("feed", { feedUrl: `${updater.origin}/other.json` });
  // No check is requested for the new feed; reaching "downloaded" shows that setting the address
  // started one.
  await updater.until("downloaded");
});

test("installing tells why it cannot", async () => {
  // Fetching and verifying work on this platform too; only the installation is refused.
  const mac = await start({ updatePlatform: "darwin" });
  await mac.call("check");
  await mac.until("downloaded");
  expect((await mac.call("install")).error).toBe("当前平台暂不支持自动安装");
  // Started with an empty `archive`, so there is no running archive that could be replaced.
  const development = await start();
  development.site["/app.asar"] = FILE;
  // The path ends in .asar, which makes this an archive and leads to the other refusal.
  development.offer({ url: `${development.origin}/app.asar` });
  await development.call("check");
  await development.until("downloaded");
  expect((await development.call("install")).error).toBe("当前是开发模式运行，没有可替换的 app.asar");
  expect(development.quit).not.toHaveBeenCalled();
});

test("an update that was changed on the disk since its download is never started", async () => {
  const updater = await start();
  await updater.call("check");
  await updater.until("downloaded");
  const [file] = updater.files().filter((name) => name.endsWith(".exe"));
  const path = join(updater.userData, "updates", file);
  // The digest was right when the download ended, so the change can be noticed only if installing
  // reads and hashes the file again.
  writeFileSync(path, "#!/bin/sh\ntouch ran", { mode: 0o755 });
  expect(await updater.call("install")).toMatchObject({
    status: "error",
    error: expect.stringContaining("sha256"),
    readyToInstall: false,
  });
  // The changed file is removed as well, so a second attempt cannot pick it up.
  expect(existsSync(path)).toBe(false);
  expect(updater.quit).not.toHaveBeenCalled();
});

test("an archive is staged beside the running one, and the program quits once", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  const [archive, helper] = [join(folder, "app.asar"), join(folder, "helper.cjs")];
  // The helper writes its arguments, without the runtime, the script and the first one, to a
  // relative path. Finding that file in the updates folder also shows in which folder the helper
  // was started.
  writeFileSync(helper, `require("node:fs").writeFileSync("args", JSON.stringify(process.argv.slice(3)))`);
  const updater = await start({ archive, helper });
  // The address ends in .exe, so the stated kind must win for the file to be treated as an
  // archive.
  updater.offer({ files: { win32: { url: `${updater.origin}/app.exe`, sha256, size: 13, kind: "asar" } } });
  await updater.call("check");
  await updater.until("downloaded");
  // Two calls overlap, as with a double click, and must lead to a single exit.
  await Promise.all([updater.call("install"), updater.call("install")]);
  expect(readFileSync(join(folder, "app.asar.new"), "utf8")).toBe(FILE);
  const updates = join(updater.userData, "updates");
  // The helper is a process of its own, so its output appears some time after the install call has
  // returned.
  await vi.waitFor(() => expect(existsSync(join(updates, "args"))).toBe(true));
  await vi.waitFor(() => expect(updater.quit).toHaveBeenCalledTimes(1));
  // In order: new version, current version, size in bytes, updates folder, and the id of the
  // process that started the helper.
  expect(JSON.parse(readFileSync(join(updates, "args"), "utf8"))).toEqual([
    "1.1.0",
    "1.0.0",
    "13",
    updates,
    String(process.pid),
  ]);
});

test("a failed exchange is told at the next start until the next check", async () => {
  // Of several lines only the last one with content is told; the earlier failure is left out.
  const updater = await start({}, "2026 早先\n2026 备份失败\n");
  expect(updater.info()).toMatchObject({ status: "error", error: "上次安装没有完成：2026 备份失败" });
  // The same version as the running one is no update, so no download follows that could change the
  // error.
  updater.offer({ version: "1.0.0" });
  expect((await updater.call("check")).error).toBe("");
});
