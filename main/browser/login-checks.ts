/*
 * Finds out for each platform whether a creator is signed in, by loading a page of that platform
 * and reading it about every half second. A check probes the platforms side by side, reports each
 * status as it comes in, and stores the sure answers per profile with the time they were taken.
 * Starting a new check aborts the one before, and an aborted check stores nothing. Callers get a
 * stored answer back only while it is fresh enough.
 */
import { setTimeout as sleep } from "node:timers/promises";
import {
  byPlatform,
  isPlatformLoginUrl,
  PLATFORM_ORDER,
  type Platform,
  type PlatformId,
} from "../../common/platforms";
import type { LoginProgress, LoginStatus } from "../../common/records/browser";
import { steadyNow } from "../../common/steady-time";
import type { Space, WebPage } from "../../host";
import { isWebAddress } from "./addresses";
import type { BrowserCore } from "./core";
import { ignore, refusing } from "./outcomes";
import { buildReadOnlyPageStateScript, type PageReading } from "./publish/page-state";
import { SHEET_SIZE } from "./sheet";

const CREATOR_LOGIN_CHECK_TIMEOUT_MS = 35_000;
const FRESH = 300_000;
/** A page looks signed out for a moment while it finds out who is there. */
const SIGNED_OUT_READINGS = 3;

/**
 * Signs of being signed out win: a page that looks logged out and still has a file input gives
 * "signed-out". No reading, or one without a creator's tools, gives "unknown".
 */
export function creatorStatusFromPage(reading?: PageReading): LoginStatus {
  if (reading?.looksLoggedOut) return "signed-out";
  const isCreators =
    reading && (reading.fileInputs > 0 || reading.hasTitleOrEditor || reading.hasCreatorOverview);
  return isCreators ? "signed-in" : "unknown";
}

/** Reads a page until it is sure. `goesOn` ends it, with "unknown". */
export async function watchLogin(
  page: WebPage,
  platform: Platform,
  goesOn: () => boolean,
): Promise<LoginStatus> {
  const script = buildReadOnlyPageStateScript(platform.creatorStatusMarkers);
  const { origin } = new URL(platform.publishVideoUrl);
  // `signedOut` counts readings in a row, so three of them take at least a second of pauses; one
  // unclear reading in between starts the count again at 0.
  for (let signedOut = 0; goesOn() && !page.gone && !page.state.failure; await sleep(500)) {
    const before = page.state.url;
    const reading = await page.evaluate<PageReading>(script).catch(ignore);
    // The script may take a while, so its reading counts only if the page kept its address
    // meanwhile and nobody has ended the watch. Otherwise an answer about one page could be
    // credited to the next.
    const counts = goesOn() && page.state.url === before && isPlatformLoginUrl(reading?.href ?? "", platform);
    const status = counts ? creatorStatusFromPage(reading) : "unknown";
    // Creator tools are believed only on the origin of the publish page. Seen on another origin,
    // they just reset the count and the watch goes on.
    if (status === "signed-in" && new URL(reading!.href).origin === origin) return status;
    signedOut = status === "signed-out" ? signedOut + 1 : 0;
    if (signedOut === SIGNED_OUT_READINGS) return status;
  }
  return "unknown";
}

async function probeCreatorLogin(
  space: Space,
  platform: Platform,
  cancel: AbortSignal,
): Promise<LoginStatus> {
  // Everything that ends a probe early meets in this controller: the deadline, the caller's
  // cancel, and a blocked web address. All three lead to "unknown".
  const over = new AbortController();
  const end = () => over.abort();
  // Lets the race below finish even while opening the page or reading it hangs.
  const ended = new Promise<LoginStatus>((resolve) => (over.signal.onabort = () => resolve("unknown")));
  const deadline = setTimeout(end, CREATOR_LOGIN_CHECK_TIMEOUT_MS);
  cancel.addEventListener("abort", end);
  const opened = space.open(SHEET_SIZE, {
    allows: (url) => isPlatformLoginUrl(url, platform),
    blocked: (url) => isWebAddress(url) && end(),
  });
  const watched = opened.then((page) => {
    // The probe may have ended while the page was opening, and then nothing is loaded. The load is
    // not awaited, because `watchLogin` sees a failure in the page's state.
    if (!over.signal.aborted) void page.load(platform.creatorStatusUrl ?? platform.publishVideoUrl);
    return watchLogin(page, platform, () => !over.signal.aborted);
  });
  const status = await Promise.race([watched.catch((): LoginStatus => "unknown"), ended]);
  end();
  clearTimeout(deadline);
  // The race can be over before the page has opened, so closing waits for `opened` itself;
  // otherwise a page that opens late would stay.
  opened.then((page) => page.close(), ignore);
  return status;
}

export type LoginChecks = ReturnType<typeof createLoginChecks>;

/** Asks the platforms' own pages who is signed in, and remembers their answers for some minutes. */
export function createLoginChecks({ sessions, profiles, platforms }: BrowserCore, now = steadyNow) {
  type Results = Partial<Record<PlatformId, { status: "signed-in" | "signed-out"; checkedAt: number }>>;
  const results = new Map<string, Results>();
  let running: { profileId: string; cancel: AbortController } | undefined;

  function remember(profileId: string, platform: PlatformId, status: LoginStatus) {
    // An unsure look leaves an earlier answer in place, with its old time.
    if (status === "unknown") return;
    results.set(profileId, { ...results.get(profileId), [platform]: { status, checkedAt: now() } });
  }

  async function check(request: { profileId?: string }, onProgress?: (progress: LoginProgress) => void) {
    const profileId = profiles.getProfile(request.profileId).id;
    try {
      sessions.check();
    } catch {
      throw new Error("登录态检查不可用");
    }
    // Comes after the checks above, so a request that is refused there does not disturb the
    // running check.
    running?.cancel.abort();
    const mine = { profileId, cancel: new AbortController() };
    const { signal } = mine.cancel;
    running = mine;
    const statuses = byPlatform((): LoginStatus => "unknown");
    await Promise.all(
      PLATFORM_ORDER.map(async (platform) => {
        statuses[platform] = await probeCreatorLogin(sessions.space(profileId), platforms[platform], signal);
        if (!signal.aborted) onProgress?.({ profileId, platform, status: statuses[platform] });
      }),
    );
    // A newer check may have taken the place already; clearing it then would leave that one out of
    // reach of `forget`.
    if (running === mine) running = undefined;
    // Thrown before anything is remembered, so that a check cancelled by `forget` cannot bring
    // back what was just deleted.
    if (signal.aborted) throw new Error("登录态检查已取消");
    for (const platform of PLATFORM_ORDER) remember(profileId, platform, statuses[platform]);
    return { ok: true as const, data: { profileId, statuses } };
  }

  return {
    checkCreatorLogins: refusing(check),
    remember,
    recent(profileId: string, platform: PlatformId) {
      const result = results.get(profileId)?.[platform];
      // An answer of exactly 300,000 ms is already too old: taken at 1,000 it holds at 300,999 and
      // is gone at 301,000.
      return result && now() - result.checkedAt < FRESH ? result.status : undefined;
    },
    /** The results and the running check of one space, or of all. */
    forget(profileId?: string) {
      // Without a profile any running check is cancelled; with one, a check of another profile
      // goes on.
      if (!profileId || running?.profileId === profileId) running?.cancel.abort();
      if (profileId) results.delete(profileId);
      else results.clear();
    },
  };
}
