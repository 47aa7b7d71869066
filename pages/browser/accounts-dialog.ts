/*
 * Runs the dialog in which account spaces are created, renamed, switched, signed in to, deleted
 * and cleared of cookies. The frame is written once; draw then loads the profiles and repaints
 * just the space list and the danger zone, so a half-filled create form survives. The handlers are
 * bound once to the dialog and get their arguments from data attributes of the pressed button.
 * They share three variables: the row being renamed, whether the full clear is armed, and the
 * space that the danger zone names.
 */
import { PLATFORM_CONFIG, PLATFORM_ORDER, type PlatformId } from "../../common/platforms";
import type { ClearRequest, ListedProfile } from "../../common/records/browser";
import { onPress, whileBusy } from "../shell/dialog-parts";
import { escapeHtml, modalTitle, repaint } from "../shell/markup";
import { bindSpaceButtons, loginButton, ofSpace, openAccountPlatformLogin, signInOf } from "./accounts";
import { complain, loadProfilesData, type Pane, succeeded } from "./context";
import { badge, button, hint, option, part } from "./parts";
import { openPublishModal } from "./publish";

/**
 * The keys are the three results of signInOf.
 */
const SIGN_INS = { none: "未登录", creator: "已保存 Cookie", commerce: "已保存 Cookie（含带货）" };
const MAIN_PLATFORMS = {
  all: "全平台通用（抖音 + 小红书 + 快手 + 视频号）",
  xiaohongshu: "小红书号",
  douyin: "抖音号",
  kuaishou: "快手号（创作 + 带货）",
  shipinhao: "视频号（创作 + 带货）",
};

const FRAME = `${modalTitle("多账号矩阵登录 · 抖音 / 小红书 / 快手 / 视频号 Cookie 管理", "users")}
  <p>每个账号都拥有完全隔离的持久化 Cookie 分区。点击对应平台的创作者或带货后台入口，在内置浏览器中扫码一次后，后台会自动持久保存登录态（切换或重启不掉线）。</p>
  <div class="browser-stack" data-part="spaces"></div>
  <form class="browser-row" data-part="create">
    <select class="input browser-grow" name="platform" aria-label="主用平台">${Object.entries(MAIN_PLATFORMS)
      .map(([id, label]) => option(id, label, false))
      .join("")}</select>
    <input class="input browser-grow" name="name" type="text" maxlength="24" autocomplete="off" aria-label="账号名称" placeholder="输入账号名称（如：快手带货主号 / 视频号二号）" />
    <button class="button" type="submit">新建账号</button>${button("新建并去扫码", "data-create-login", "primary")}
  </form>
  <div class="card browser-card" data-part="danger"></div>
  <div class="modal-actions">${button("去选择画布素材发布", "data-publish", "")}${button("完成", "data-close-modal", "primary")}</div>`;

const renameRow = (
  profile: ListedProfile,
) => `<form class="card browser-row browser-padded" data-part="rename">
    <input class="input browser-grow" type="text" maxlength="24" aria-label="账号空间新名称" value="${escapeHtml(profile.name)}" />
    <button class="button small primary" type="submit">保存</button>${button("取消", 'data-rename=""')}
  </form>`;

function detailRow(profile: ListedProfile): string {
  const { name, platform, isDefault, active, tabCount } = profile;
  const pills = PLATFORM_ORDER.map((id) => {
    const signIn = signInOf(profile, id);
    return badge(`${PLATFORM_CONFIG[id].name}：${SIGN_INS[signIn]}`, signIn !== "none");
  });
  // The prefix 进入 appears once the space is signed in there; the button does the same either way.
  const enter = (id: PlatformId) =>
    loginButton((signInOf(profile, id) === "none" ? "" : "进入") + PLATFORM_CONFIG[id].name, profile, id);
  // Two buttons for a platform with a separate commerce sign-in; the first relies on loginButton's
  // default mode, "creator".
  const both = (id: PlatformId) =>
    loginButton(`${PLATFORM_CONFIG[id].name}创作`, profile, id) +
    loginButton(`${PLATFORM_CONFIG[id].name}带货`, profile, id, "commerce");
  return `<div class="card browser-card"${active ? ' aria-current="true"' : ""}>
    <div class="browser-row"><strong>${escapeHtml(name)}</strong>${badge(platform === "all" ? "全平台通用" : PLATFORM_CONFIG[platform].tagLabel)}${isDefault ? badge("默认") : ""}${active ? badge("当前使用", true) : ""}</div>
    <div class="browser-row">${pills.join("")}</div>${hint(`${tabCount} 个打开标签页 · 独立持久分区`)}
    <div class="browser-row">${enter("xiaohongshu")}${enter("douyin")}${both("kuaishou")}${both("shipinhao")}<span class="browser-grow"></span>
      ${active ? "" : button("切换", ofSpace("switch", profile))}${button("重命名", ofSpace("rename", profile))}${isDefault ? "" : button("删除", ofSpace("delete", profile), "small danger")}</div>
  </div>`;
}

/**
 * An empty site makes the && expression an empty string, so the button for the current page is
 * left out without a trace in the markup.
 */
const dangerZone = (name: string, site: string, armed: boolean) =>
  `<strong>清除「${escapeHtml(name)}」登录态 / Cookie</strong>
  ${hint("支持按平台单独清退 Cookie（不影响同一账号空间的其它平台，也不会影响其它账号空间）。")}
  <div class="browser-row">${PLATFORM_ORDER.map((id) => button(`仅清${PLATFORM_CONFIG[id].name} Cookie`, `data-clear="${id}"`)).join("")}
    ${site && button("仅清当前网页 Cookie", `data-clear-site="${escapeHtml(site)}"`)}
    ${button(armed ? "再次点击确认清除全部登录态" : "清除该账号全部 Cookie", "data-clear-all", "small danger")}</div>`;

/** All that can be done with account spaces. */
export async function openProfilesModal(pane: Pane) {
  const { browser, shell } = pane;
  const dialog = shell.openModal(FRAME, { wide: true });
  if (!dialog) return;
  let editingId = "";
  let confirmClearAll = false;
  /** The space that the danger zone names. */
  let shown = { id: "", name: "" };

  const draw = async () => {
    const { profiles, activeProfileId, activeProfileName } = await loadProfilesData(pane);
    const url = pane.state?.activeUrl ?? "";
    // The test comes first because new URL throws on an empty string, which is what url is before
    // a state has arrived. A page such as about:blank also gives an empty site.
    const site = /^https?:/.test(url) ? new URL(url).origin : "";
    // Must run before shown is replaced. If another space became active since the last draw, the
    // armed button would otherwise clear a space for which the user never gave the first press.
    if (shown.id !== activeProfileId) confirmClearAll = false;
    shown = { id: activeProfileId, name: activeProfileName || "当前账号" };
    // At most the row whose id equals editingId becomes a form; an empty editingId leaves them all
    // as plain rows.
    repaint(
      part(dialog, "spaces"),
      profiles.map((one) => (one.id === editingId ? renameRow : detailRow)(one)).join(""),
    );
    repaint(part(dialog, "danger"), dangerZone(shown.name, site, confirmClearAll));
  };

  const create = async (signIn: boolean) => {
    const form = part<HTMLFormElement>(dialog, "create");
    const fields = new FormData(form);
    const [name, platform] = [String(fields.get("name")).trim(), String(fields.get("platform"))];
    if (!name) return complain(pane, "请输入账号名称");
    const answer = await succeeded(
      pane,
      browser.createProfile({ name, platform, switchTo: true }),
      "创建失败",
    );
    // The user has already been told by succeeded, and the form keeps its input for another try.
    if (!answer) return;
    // The dialog is gone after this, so the form needs no reset and the list no redraw;
    // openAccountPlatformLogin shows the toast. The platform may be "all" here and is normalized
    // there.
    if (signIn) {
      shell.closeModal();
      return openAccountPlatformLogin(pane, answer.profile.id, platform);
    }
    form.reset();
    shell.showToast(`已新建并切换到「${name}」`);
    await draw();
  };

  const rename = async () => {
    const name = part(dialog, "rename").querySelector("input")!.value.trim();
    // After a refusal editingId stays set and nothing is redrawn, so the row remains open with the
    // typed name.
    if (!(await succeeded(pane, browser.renameProfile({ profileId: editingId, name }), "重命名失败"))) return;
    editingId = "";
    await draw();
  };

  const clear = async (scope: ClearRequest, done: string) => {
    // The target is the space that the danger zone shows, not whichever is active by now. The id
    // stands after the spread so that the scope cannot replace it.
    const request = browser.clearProfile({ ...scope, profileId: shown.id, reload: true });
    if (await succeeded(pane, request, "清除失败")) shell.showToast(done);
    // Redrawn after a failure too, which also puts an armed button's label back.
    await draw();
  };

  dialog.addEventListener("submit", (event) => {
    event.preventDefault();
    // Submit events bubble, so this one listener also serves the rename form, which each repaint
    // creates anew. Whatever is not the create form is taken for the rename form.
    void (event.target === part(dialog, "create") ? create(false) : rename());
  });
  bindSpaceButtons(pane, dialog, { login: shell.closeModal, switched: draw });
  onPress(dialog, "data-create-login", () => create(true));
  // The cancel button carries an empty id, which closes the open row. Focus has to wait for draw,
  // since the input does not exist before; after a cancel there is none, and the optional call
  // does nothing.
  onPress(dialog, "data-rename", async (id) => {
    editingId = id;
    await draw();
    dialog.querySelector<HTMLElement>('[data-part="rename"] input')?.focus();
  });
  onPress(dialog, "data-delete", async (profileId, control) => {
    const removed = await whileBusy(control, () =>
      succeeded(pane, browser.deleteProfile({ profileId }), "删除失败"),
    );
    if (!removed) return;
    // Disarmed by hand, because draw does so only when the active space changes, and the deleted
    // one may have been another.
    confirmClearAll = false;
    shell.showToast("已删除账号空间及其本地 Cookie");
    await draw();
  });
  // The message is built before the request starts, so it names the space that was on show at the
  // press.
  onPress(dialog, "data-clear", (platform) =>
    clear({ platform }, `已清除「${shown.name}」的${PLATFORM_CONFIG[platform as PlatformId].name} Cookie`),
  );
  onPress(dialog, "data-clear-site", (origin) =>
    clear({ origin }, `已清除 ${origin} 在当前账号空间的 Cookie`),
  );
  // The first press turns the flag to true and just redraws with the confirming label. The second
  // turns it back to false and clears everything, with neither a platform nor an origin to narrow
  // the scope.
  onPress(dialog, "data-clear-all", () => {
    confirmClearAll = !confirmClearAll;
    return confirmClearAll
      ? draw()
      : clear({ clearCache: true }, `已清除「${shown.name}」的全部 Cookie 与登录态`);
  });
  onPress(dialog, "data-publish", () => openPublishModal(pane));
  await draw();
}
