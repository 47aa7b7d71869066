/*
 * Draws the compact account panel into a given screen and returns the function that shows a
 * listing in it. The create form and the clear and manage buttons are written once, while each
 * listing repaints the cards and records the active space's id for the clear buttons. Nothing here
 * loads a listing: after a change the panel calls refresh, which its caller supplies.
 */
import { PLATFORM_CONFIG, type PlatformId } from "../../common/platforms";
import type { ListedProfile, ProfileListing } from "../../common/records/browser";
import { onPress } from "../shell/dialog-parts";
import { escapeHtml, repaint } from "../shell/markup";
import { bindSpaceButtons, loginButton, ofSpace, signInOf } from "./accounts";
import { openProfilesModal } from "./accounts-dialog";
import { type Pane, succeeded } from "./context";
import { badge, button, hint, part } from "./parts";

const ORDER: PlatformId[] = ["douyin", "xiaohongshu", "kuaishou", "shipinhao"];
const SIGN_INS = { none: "未登", creator: "已登录", commerce: "已登录·带货" };
const CLEARS = {
  douyin: "清当前抖音态",
  xiaohongshu: "清当前小红书态",
  kuaishou: "清快手",
  shipinhao: "清视频号",
};

function cardOf(profile: ListedProfile): string {
  const pills = ORDER.map((id) => {
    const signIn = signInOf(profile, id);
    return badge(`${PLATFORM_CONFIG[id].name} ${SIGN_INS[signIn]}`, signIn !== "none");
  });
  // These use the default creator mode; the commerce sign-ins for 快手 and 视频号 have a row of their
  // own below.
  const logins = ORDER.map((id) => loginButton(`登${PLATFORM_CONFIG[id].name}`, profile, id));
  return `<div class="card browser-card"${profile.active ? ' aria-current="true"' : ""}>
    <div class="browser-row"><strong class="browser-grow">${escapeHtml(profile.name)}</strong>${badge(profile.active ? "使用中" : "已隔离", profile.active)}</div>
    <div class="browser-row">${pills.join("")}</div>
    <div class="browser-row">${profile.active ? "" : button("切换", ofSpace("switch", profile), "small primary")}${logins.join("")}</div>
    <div class="browser-row">${loginButton("快手带货", profile, "kuaishou", "commerce")}${loginButton("视频号带货", profile, "shipinhao", "commerce")}</div>
  </div>`;
}

/** Answers how a listing is shown. Only the cards are drawn anew, so that a half-typed name stays. */
export function renderProfilesSubnav(pane: Pane, screen: HTMLElement, refresh: () => void) {
  const { browser, shell } = pane;
  // Taken from the last listing shown; undefined before the first.
  let activeId: string | undefined;
  screen.innerHTML = `<form class="browser-row">
      <input class="input browser-grow" name="name" type="text" maxlength="24" autocomplete="off" aria-label="账号名" placeholder="新建账号名（如 快手带货号 / 视频号主号）" />
      <button class="button primary" type="submit">新建</button>
    </form>
    <h4>已隔离账号空间（Cookie 各自持久保存）</h4>
    <div class="browser-stack" data-part="spaces">${hint("正在读取多账号与 Cookie 登录态…")}</div>
    <div class="browser-row">${ORDER.map((id) => button(CLEARS[id], `data-clear="${id}"`)).join("")}${button("完整管理/重命名…", "data-manage")}</div>`;

  // Looked up once, which is enough because the form lies outside the part that is repainted.
  const field = screen.querySelector("input")!;
  field.form!.addEventListener("submit", async (event) => {
    event.preventDefault();
    const name = field.value.trim();
    if (!name) return;
    // This form has no platform choice, so a space created here is always for "all".
    if (
      !(await succeeded(pane, browser.createProfile({ name, platform: "all", switchTo: true }), "创建失败"))
    )
      return;
    // Emptied only after success, so that a refused name can be corrected instead of typed again.
    field.value = "";
    shell.showToast(`已新建并切换到「${name}」`);
    refresh();
  });
  // No login callback is given, since there is no dialog to close before signing in.
  bindSpaceButtons(pane, screen, { switched: refresh });
  onPress(screen, "data-clear", async (platform) => {
    if (
      await succeeded(pane, browser.clearProfile({ profileId: activeId, platform, reload: true }), "清除失败")
    ) {
      shell.showToast(`已清除当前账号的${PLATFORM_CONFIG[platform as PlatformId].name} Cookie`);
    }
    // Outside the condition, so the cards are brought up to date after a failed clear as well.
    refresh();
  });
  onPress(screen, "data-manage", () => openProfilesModal(pane));

  return (listing: ProfileListing) => {
    activeId = listing.activeProfileId;
    repaint(part(screen, "spaces"), listing.profiles.map(cardOf).join(""));
  };
}
