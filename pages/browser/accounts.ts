/** What the two screens of the account spaces have in common. */
import {
  normalizeUiPlatform,
  PLATFORM_CONFIG,
  PLATFORM_ORDER,
  type PlatformId,
} from "../../common/platforms";
import type { ListedProfile, ProfileListing } from "../../common/records/browser";
import { onPress } from "../shell/dialog-parts";
import { escapeHtml } from "../shell/markup";
import { element, type Pane, succeeded } from "./context";
import { button } from "./parts";

/**
 * Reduces a platform's cookie status to one of three cases. Commerce counts only on top of the
 * basic sign-in: with loggedIn false, a true commerceLoggedIn still gives "none". A profile
 * without any status gives "none" too.
 */
export function signInOf(
  { cookieStatus }: ListedProfile,
  platform: PlatformId,
): "none" | "creator" | "commerce" {
  const status = cookieStatus?.[platform];
  if (!status?.loggedIn) return "none";
  return status.commerceLoggedIn ? "commerce" : "creator";
}

export function paintAccountDot({ profiles, activeProfileId }: ProfileListing) {
  const active = profiles.find(({ id }) => id === activeProfileId);
  // One signed-in platform is enough; an active id that is not in the list counts as offline.
  const online =
    active !== undefined && PLATFORM_ORDER.some((platform) => signInOf(active, platform) !== "none");
  // With the second argument toggle sets the class instead of flipping it, so painting the same
  // listing twice changes nothing.
  element("browserAccountDot").classList.toggle("is-online", online);
}

/**
 * For the verb "switch" and the id "a1" this gives data-switch="a1", the attribute that
 * bindSpaceButtons listens for.
 */
export const ofSpace = (verb: string, { id }: ListedProfile) => `data-${verb}="${escapeHtml(id)}"`;

export const loginButton = (label: string, profile: ListedProfile, platform: PlatformId, mode = "creator") =>
  button(label, `${ofSpace("login", profile)} data-platform="${platform}" data-mode="${mode}"`);

export async function openAccountPlatformLogin(
  pane: Pane,
  profileId: string,
  given?: string,
  mode = "creator",
) {
  const platform = normalizeUiPlatform(given);
  // On failure succeeded has shown the reason, and the success toast below must not follow.
  if (
    !(await succeeded(pane, pane.browser.openPlatformLogin({ profileId, platform, mode }), "打开登录页失败"))
  )
    return;
  const { creatorTitle, commerceTitle } = PLATFORM_CONFIG[platform];
  pane.shell.showToast(
    `已打开${mode === "commerce" ? commerceTitle : creatorTitle}，扫码或登录后 Cookie 将自动持久保存`,
  );
}

/** The buttons for signing in and for switching. */
export function bindSpaceButtons(
  pane: Pane,
  screen: HTMLElement,
  on: { login?(): void; switched(): unknown },
) {
  onPress(screen, "data-login", (profileId, { dataset }) => {
    // Runs before the request, so a dialog that passes its close function is gone while the login
    // page opens.
    on.login?.();
    return openAccountPlatformLogin(pane, profileId, dataset.platform, dataset.mode);
  });
  onPress(screen, "data-switch", async (profileId) => {
    const answer = await succeeded(pane, pane.browser.switchProfile({ profileId }), "切换失败");
    if (!answer) return;
    pane.shell.showToast(`已切换到「${answer.profile.name || "新账号"}」`);
    on.switched();
  });
}
