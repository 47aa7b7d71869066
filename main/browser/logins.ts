/*
 * Opens the login page of a platform for one profile, either as a tab in the browser pane or in a
 * window of its own. The request is first settled into platform, mode, address and profile, and
 * both ways work from that result. The window way waits for the sheet and turns a failed load into
 * an error. When a window in creator mode closes, its page is read once more and the status goes
 * to the login checks, so a later question may find an answer there.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { isPlatformLoginUrl, normalizeUiPlatform, type Platform } from "../../common/platforms";
import type { LoginOpened, LoginRequest } from "../../common/records/browser";
import { trimmedText } from "../../common/values";
import type { WebPage } from "../../host";
import type { BrowserCore } from "./core";
import { creatorStatusFromPage, type LoginChecks } from "./login-checks";
import { refusing } from "./outcomes";
import { buildReadOnlyPageStateScript, type PageReading } from "./publish/page-state";
import { SHEET_SIZE } from "./sheet";

const COMMERCE_MODES = ["commerce", "daihuo", "shop", "talent", "cps"];
/** How long a closing login window waits for a last look at its page. */
const LAST_LOOK = 650;

/** Opens a platform's login page: in the pane, or in a window that stays on the platform's own pages. */
export function createLogins(core: BrowserCore, checks: LoginChecks, hasWindow: () => boolean) {
  const { sessions, profiles, platforms, sheet, tabs } = core;

  // Time running out gives an undefined reading, which becomes "unknown", and `remember` drops
  // that. So a slow page never overwrites an earlier answer.
  async function noteStatus(page: WebPage, profileId: string, platform: Platform) {
    const { url, loading } = page.state;
    if (loading || !isPlatformLoginUrl(url, platform)) return;
    const read = page.evaluate<PageReading>(buildReadOnlyPageStateScript());
    const reading = await Promise.race([read, sleep(LAST_LOOK, undefined)]);
    // The reading belongs to the address noted at the start; a page that has moved on or gone no
    // longer vouches for it.
    if (!page.gone && page.state.url === url)
      checks.remember(profileId, platform.id, creatorStatusFromPage(reading));
  }

  async function openPlatformLoginWindow({ platform: id, mode, profileId, url }: LoginOpened) {
    const platform = platforms[id];
    const allows = (address: string) => isPlatformLoginUrl(address, platform);
    if (!hasWindow()) throw new Error("登录窗口不可用");
    // A login that is already open is brought to the front instead of being replaced, since the
    // user may be in the middle of it.
    if (sheet.content()?.kind === "login") {
      sheet.raise();
      throw new Error("请先关闭当前登录窗口");
    }
    // `targetUrl` comes from the request, so the address is checked before the sheet shows
    // anything.
    if (!allows(url)) throw new Error("登录窗口仅支持该平台的官方 HTTPS 页面");

    // Carries the reason for a failed load out of the sheet's callback: it is set there just
    // before the sheet closes, and read once `show` has settled.
    let failure = "";
    await sheet.show({
      kind: "login",
      title: `${platform.name}创作者登录 · ${profiles.getProfile(profileId).name}`,
      profileId,
      async open(events) {
        const page: WebPage = await sessions.space(profileId).open(SHEET_SIZE, {
          ...core.attendance(() => true),
          ...events,
          allows,
          // A popup opens no second window: an allowed address loads in this same page, any other
          // is dropped.
          popup: (wanted) => void (allows(wanted) && page.load(wanted)),
        });
        // Not awaited, so that the sheet gets its page at once and the user sees it load.
        void page.load(url).then(() => {
          if (page.gone || !page.state.failure) return;
          failure = page.state.failure;
          sheet.close();
        });
        return page;
      },
      closing: mode === "creator" ? (page) => noteStatus(page, profileId, platform) : undefined,
    });
    if (failure) throw new Error(`${platform.name}登录页加载失败：${failure}`);
  }

  /** The answer does not say whether the user signed in; only a check does. */
  async function openPlatformLogin(request: LoginRequest): Promise<LoginOpened> {
    const platform = platforms[normalizeUiPlatform(request.platform)];
    // " Shop " becomes "shop" and so "commerce"; a mode that is not in the list counts as
    // "creator".
    const mode = COMMERCE_MODES.includes(trimmedText(request.mode).toLowerCase()) ? "commerce" : "creator";
    const url =
      trimmedText(request.targetUrl) ||
      (mode === "commerce" ? platform.commerceUrl : platform.publishVideoUrl);
    const profile = profiles.getProfile(request.profileId);
    const opened: LoginOpened = { ok: true, platform: platform.id, mode, profileId: profile.id, url };
    if (request.windowed) {
      await openPlatformLoginWindow(opened);
      return opened;
    }
    // A tab that holds writing is kept as it is, and the login page gets a new tab.
    const newTab = await core.holdsWriting(tabs.getActiveTab(profile.id)?.id);
    // Only now: somebody may have gone to another space meanwhile.
    profiles.activate(profile);
    return { ...opened, state: await core.open({ url, newTab, waitLoad: true }) };
  }

  return { openPlatformLogin: refusing(openPlatformLogin) };
}
