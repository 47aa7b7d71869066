/*
 * Shows for each platform whether the chosen account space is signed in, first from what the
 * cookies suggest and, on request, from a real check. The profile list fills the select and gives
 * the first answer. A check then reports platform by platform and ends with a full result. Every
 * check has a number, and results are shown only while that number is the current one, so a late
 * answer cannot overwrite the state of another space.
 */
import type { KelvoDesktop } from "../../common/channels";
import { PLATFORM_ORDER, type PlatformId } from "../../common/platforms";
import type { ListedProfile, LoginStatus } from "../../common/records/browser";
import { onPress, whileBusy } from "../shell/dialog-parts";
import type { Replica } from "../shell/replica";

const WORDS: Record<LoginStatus | "checking", string> = {
  "signed-in": "已登录",
  "signed-out": "未登录",
  unknown: "未确认",
  checking: "检查中",
};

/**
 * Counted for the whole module, so that editors opened one after another never share a request
 * number.
 */
let lastRequest = 0;

/** Shows in the editor where the chosen account space is signed in, and lets the user sign in there. */
export function bindPlatformLoginControls(
  shell: Replica,
  browser: KelvoDesktop["browser"],
  form: HTMLFormElement,
) {
  const space = form.elements.namedItem("profileId") as HTMLSelectElement;
  let profiles: ListedProfile[] = [];
  // The number of the check whose results are on show, or 0 when the badges come from the cookies.
  let mine = 0;

  function show(platform: PlatformId, status: keyof typeof WORDS) {
    const badge = form.querySelector(`[data-login-state="${platform}"]`)!;
    badge.textContent = WORDS[status];
    badge.classList.toggle("accent", status === "signed-in");
  }

  function showKnown() {
    // Gives up a running check: its later news and its answer no longer match and are ignored.
    mine = 0;
    // An empty choice stands for the space that is active at the moment.
    const chosen = profiles.find(({ id, active }) => (space.value ? id === space.value : active));
    for (const platform of PLATFORM_ORDER) {
      // The creator status goes first, then the creator cookies, then the general ones. Since ??
      // passes over only null and undefined, creatorLoggedIn false with loggedIn true still counts
      // as signed out.
      const { creatorLoginStatus, creatorLoggedIn, loggedIn } = chosen?.cookieStatus?.[platform] ?? {};
      const byCookies = (creatorLoggedIn ?? loggedIn) ? "signed-in" : "signed-out";
      show(platform, creatorLoginStatus ?? (chosen ? byCookies : "unknown"));
    }
  }

  async function readBrowserProfiles() {
    const answer = await browser.profilesCookieStatus().catch(() => undefined);
    if (!answer?.ok) return;
    profiles = answer.data.profiles;
    for (const { id, name } of profiles) {
      // An option may already be there under its bare id, put in when the form was filled; it gets
      // its name here instead of a twin.
      const option =
        [...space.options].find(({ value }) => value === id) ?? space.appendChild(new Option("", id));
      option.text = name;
    }
    // Results of a check are better than guesses from cookies, so a list that arrives during or
    // after one leaves the badges alone.
    if (!mine) showKnown();
  }

  async function check() {
    const requestId = ++lastRequest;
    const profileId = space.value || profiles.find(({ active }) => active)?.id;
    mine = requestId;
    for (const platform of PLATFORM_ORDER) show(platform, "checking");
    // Listens before the request goes out, so that no early news is missed.
    const stopListening = browser.onCreatorLoginStatus((news) => {
      // When no profile could be determined, the news is compared with its own profile id, and the
      // request number alone decides.
      const isOurs =
        news.requestId === requestId &&
        mine === requestId &&
        news.profileId === (profileId ?? news.profileId);
      if (isOurs) show(news.platform, news.status);
    });
    const answer = await browser.checkCreatorLogins({ profileId, requestId }).catch(() => undefined);
    stopListening();
    // Another check or another space has taken over; neither the badges nor a message may come
    // from this one now.
    if (mine !== requestId) return;
    for (const platform of PLATFORM_ORDER)
      show(platform, answer?.ok ? answer.data.statuses[platform] : "unknown");
    if (!answer?.ok) shell.showToast(answer?.error || "登录状态没有查到", "alert");
  }

  space.addEventListener("change", showKnown);
  onPress(form, "data-check-logins", (_, button) => whileBusy(button, check));
  onPress(form, "data-login", async (platform, button) => {
    const open = () => browser.openPlatformLogin({ platform, profileId: space.value, windowed: true });
    const answer = await whileBusy(button, open).catch(() => undefined);
    if (answer?.ok) await check();
    else shell.showToast(answer?.error || "打开登录页失败", "alert");
  });
  return { readBrowserProfiles };
}
