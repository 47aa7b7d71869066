/*
 * Keeps one update state and moves it from check through download to install, sending the page a
 * full UpdateInfo through change. A check asks the feed and, when a newer version is offered, can
 * start the download; the file counts only once its SHA-256 matches, and install hashes it again
 * before handing it on. These steps can overlap, so after waiting, checks and downloads ask
 * whether their result still counts: settled, the feed in effect and the abort signal of a run
 * decide that. start registers the handlers and begins the schedule.
 */
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { channels as table } from "../../../common/channels";
import type { UpdateInfo } from "../../../common/channels/shell";
import { failureOf, fieldsOf, reasonOf } from "../../../common/values";
import { sha256Of } from "../../base/file-digest";
import type { MainChannels } from "../../channels";
import type { PreferencesStore } from "../preferences";
import { runInstaller, stageArchive } from "./install";
import { compareVersion, downloadName, latestOf, parseVersion, platformKey } from "./release";
import { downloadFile, isLoopback, requestJson } from "./transfer";

export { compareVersion, parseVersion, platformKey } from "./release";

const CHECK_INTERVAL = 6 * 60 * 60 * 1000;
const FIRST_CHECK_DELAY = 12_000;
/** The page reads the answer before the program goes. */
const QUIT_AFTER = { installer: 700, asar: 600 };

const BROKEN = "安装包校验失败（sha256 不一致），已删除，请重新下载";

export interface UpdaterOptions {
  appVersion: string;
  userData: string;
  /** The archive that the program runs from; empty in development. */
  archive: string;
  /** The built applier among the program's own files. */
  helper: string;
  /** In effect while the user has set none. */
  defaultFeed: string;
  quit(): void;
  channels: Pick<MainChannels, "handle" | "send">;
  preferences: PreferencesStore;
  log(line: string): void;
  updatePlatform?: string;
  arch?: string;
}

type State = Pick<UpdateInfo, "status" | "latest" | "progress" | "error" | "lastCheckedAt">;
const IDLE = { status: "idle", latest: null, progress: null, error: "" } as const;

export type Updater = ReturnType<typeof createUpdater>;

/** Finds, fetches, verifies and installs new versions; installs nothing that the user did not ask for. */
export function createUpdater(options: UpdaterOptions) {
  const { appVersion: currentVersion, preferences, channels, log } = options;
  const { updatePlatform: platform = process.platform, arch = process.arch } = options;
  const updatesDir = join(options.userData, "updates");

  let state: State = { ...IDLE, lastCheckedAt: "" };
  let downloadedFile = "";
  /** The checks under way of the feed in effect. */
  const checks = new Set<symbol>();
  /** The running download, and the end of the last one: two must never write into one file. */
  let running: AbortController | null = null;
  let lastRun: Promise<unknown> = Promise.resolve();
  let timer: NodeJS.Timeout | undefined;
  /** An installation has begun and the program is about to quit; a second click starts nothing. */
  let leaving = false;

  // A preference that was never set counts as on; only an explicit false turns it off.
  const isAuto = () => preferences.read().update.auto !== false;
  const feedInEffect = () => String(preferences.read().update.feedUrl || options.defaultFeed);

  const info = (): UpdateInfo => ({
    currentVersion,
    platform: platformKey(platform, arch),
    feedUrl: feedInEffect(),
    auto: isAuto(),
    ...state,
    readyToInstall: state.status === "downloaded" && downloadedFile !== "",
    kind: state.latest?.kind ?? "",
    supported: platform === "win32" && options.archive !== "",
  });

  // Merges before it sends, and a failed send is only logged: the new state holds even when no
  // page receives it.
  function change(next: Partial<State>): UpdateInfo {
    state = { ...state, ...next };
    const now = info();
    try {
      channels.send(table.updater.onEvent, now);
    } catch (error) {
      log(`[kelvo] update emit failed: ${failureOf(error).message}`);
    }
    return now;
  }
  const fail = (error: string) => change({ status: "error", error });

  /** From here on no check may touch the state. */
  const settled = () => running !== null || state.status === "downloaded";

  function feedAddress(feed: string): string {
    if (!URL.canParse(feed)) throw new Error("更新地址不是合法 URL");
    const url = new URL(feed);
    // Parameters of the same name in the feed's own query are replaced, others stay. The time
    // makes the addresses differ, so that an HTTP cache does not answer with an old reply.
    const query = { platform, arch, current: currentVersion, _t: String(Date.now()) };
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    return url.href;
  }

  async function check({ manual = false } = {}): Promise<UpdateInfo> {
    // A background check gives way to one under way; a manual one runs beside it, so a click is
    // not swallowed.
    if (settled() || (checks.size > 0 && !manual)) return info();
    const feed = feedInEffect();
    // Another check may have begun a download meanwhile, or the user may have named another feed.
    const outdated = () => settled() || feed !== feedInEffect();
    const own = Symbol("check");
    checks.add(own);
    change({ status: "checking", error: "" });
    try {
      const answer = fieldsOf(await requestJson(feedAddress(feed)));
      // An outdated answer must not overwrite the state of the download or the feed that overtook
      // it.
      if (outdated()) return info();
      const version = String(answer?.version ?? "").trim();
      if (!parseVersion(version)) throw new Error("更新信息缺少合法的 version");
      // Written without an event of its own; the change or fail that follows carries it to the
      // page.
      state.lastCheckedAt = new Date().toISOString();
      if (compareVersion(version, currentVersion) <= 0) {
        downloadedFile = "";
        return change({ status: "uptodate", latest: null, progress: null });
      }
      const latest = latestOf(answer, version, platform, arch);
      if (!latest) throw new Error(`更新信息里没有当前平台（${platformKey(platform, arch)}）的安装包`);
      change({ status: "available", latest, progress: null });
      // Not awaited, so the check answers without waiting for the whole download. The call still
      // runs up to its first await at once, so the info returned below already says downloading,
      // or error when the address or the missing digest is refused.
      if (manual || isAuto()) void download();
    } catch (error) {
      const { message } = failureOf(error);
      if (outdated()) return info();
      log(`[kelvo] update check failed: ${message}`);
      fail(message || "检查更新失败");
    } finally {
      checks.delete(own);
    }
    return info();
  }

  async function download(): Promise<UpdateInfo> {
    const { latest } = state;
    // running is set below before any await, so two calls in a row cannot both get past this line.
    if (!latest || running) return info();
    const url = URL.canParse(latest.url) ? new URL(latest.url) : null;
    // Plain http passes only for an address that isLoopback accepts; an unparsable one leaves url
    // null and is refused too.
    if (url?.protocol !== "https:" && !(url?.protocol === "http:" && isLoopback(url))) {
      return fail("安装包地址必须是 HTTPS");
    }
    if (!latest.sha256) return fail("更新信息没有提供 SHA-256 校验值，无法确认安装包完整，已停止下载");
    const run = new AbortController();
    running = run;
    downloadedFile = "";
    const progress = { received: 0, total: latest.size, percent: 0 };
    change({ status: "downloading", progress, error: "" });
    const before = lastRun;
    const work = (async () => {
      // An aborted run may still be writing or deleting a file of the same name; this one begins
      // only after its end.
      await before;
      if (run.signal.aborted) return;
      const file = join(updatesDir, downloadName(latest, arch));
      try {
        const { sha256, bytes } = await downloadFile(latest.url, file, {
          signal: run.signal,
          // Late progress of an aborted run must not overwrite the state that setFeed has reset.
          onProgress: (progress) => void (run.signal.aborted || change({ progress })),
        });
        // The file goes in both cases, but only a mismatch is reported; an aborted run ends
        // without touching the state.
        if (run.signal.aborted || sha256 !== latest.sha256) await rm(file, { force: true });
        if (run.signal.aborted) return;
        if (sha256 !== latest.sha256) throw new Error(BROKEN);
        downloadedFile = file;
        change({
          status: "downloaded",
          progress: { received: bytes, total: bytes, percent: 100 },
          error: "",
        });
      } catch (error) {
        const { message } = failureOf(error);
        if (run.signal.aborted) return;
        log(`[kelvo] update download failed: ${message}`);
        change({ status: "error", progress: null, error: message || "下载失败" });
      }
    })();
    lastRun = work;
    await work;
    // setFeed may already have put null here, and a later download its own controller, which an
    // older run must not clear.
    if (running === run) running = null;
    return info();
  }

  async function install(): Promise<UpdateInfo> {
    const { latest } = state;
    if (leaving) return info();
    if (!latest || !info().readyToInstall || !existsSync(downloadedFile)) {
      return fail("更新包不存在，请重新下载");
    }
    if (platform !== "win32") return fail("当前平台暂不支持自动安装");
    const file = downloadedFile;
    // Set before the first await, so that a second click during hashing or staging is stopped
    // above.
    leaving = true;
    try {
      // The download may lie there for days.
      if ((await sha256Of(file)) !== latest.sha256) {
        downloadedFile = "";
        await rm(file, { force: true });
        throw new Error(BROKEN);
      }
      if (latest.kind === "asar") {
        await stageArchive({ ...options, file, latest, currentVersion, updatesDir });
      } else {
        await runInstaller(file);
        log(`[kelvo] update installer launched: ${file}`);
      }
    } catch (error) {
      leaving = false;
      return fail(reasonOf(error));
    }
    setTimeout(() => {
      // The user may still decide to stay.
      leaving = false;
      options.quit();
    }, QUIT_AFTER[latest.kind]);
    return info();
  }

  function applySchedule() {
    // Clearing first keeps a single timer however often the setting changes, and unref lets the
    // process end while it is pending.
    clearInterval(timer);
    if (isAuto()) timer = setInterval(() => void check(), CHECK_INTERVAL).unref();
  }

  function setAuto(auto: boolean): UpdateInfo {
    preferences.patch("update", { auto });
    applySchedule();
    if (auto && !settled()) void check();
    return change({});
  }

  function setFeed(address: string) {
    const feedUrl = address.trim();
    // An empty address passes and brings the default feed back. A refused one changes nothing, as
    // this comes before the abort.
    if (feedUrl && !/^https?:\/\//i.test(feedUrl)) {
      return { ok: false as const, error: "更新地址必须以 http(s):// 开头" };
    }
    // What the old feed named must not become installable any more.
    running?.abort();
    // These resets must precede the check below: with a run, a downloaded state or an old check
    // still in place, it would return at once without asking the new feed.
    running = null;
    checks.clear();
    downloadedFile = "";
    preferences.patch("update", { feedUrl });
    // IDLE has no lastCheckedAt, so the time of the last check survives the change.
    change(IDLE);
    if (isAuto()) void check();
    return { ok: true as const, data: info() };
  }

  /** Why the program closed without updating, from the applier's note. */
  function tellLastFailure() {
    let note = "";
    try {
      mkdirSync(updatesDir, { recursive: true });
      note = readFileSync(join(updatesDir, "update-error.txt"), "utf8").trim();
    } catch {
      // The applier wrote none.
    }
    // Only the last line counts, cut to 300 characters. An absent or blank note gives an empty
    // line and ends here.
    const line = note.split("\n").at(-1)!.slice(0, 300);
    if (!line) return;
    log(`[kelvo] previous asar apply failed: ${line}`);
    fail(`上次安装没有完成：${line}`);
  }

  function start() {
    const { updater } = table;
    channels.handle(updater.info, info);
    channels.handle(updater.check, () => check({ manual: true }));
    channels.handle(updater.download, download);
    channels.handle(updater.install, install);
    channels.handle(updater.setAuto, (request) => setAuto(request?.auto !== false));
    channels.handle(updater.setFeed, (request) => setFeed(String(request?.feedUrl ?? "")));
    applySchedule();
    tellLastFailure();
    // The setting is read when the 12 seconds are over, so a switch made in the meantime counts.
    setTimeout(() => void (isAuto() && check()), FIRST_CHECK_DELAY).unref();
  }

  return { start, check, download, install, info };
}
