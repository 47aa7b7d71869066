/*
 * Keeps the signed-in account and the figures that belong to it on the shared shell object, and
 * paints the account button from them. A new session goes through setAccountSession, which stores
 * it, drops figures of another account and repaints. Reads over the bridges note the account id
 * before they wait, and their answer is stored only if the same account is still current
 * afterwards. The installer adds its functions to shell and to shell.replica, so both objects have
 * to exist before it runs.
 */
import type { AccountSession, PublicUser, QuotaBucket } from "../../../common/channels/account";
import { escapeHtml, icon } from "../markup";
import { canvas } from "../reach";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { type PointsSnapshot, quotaLeft } from "./quota";
import { accountBridge, authResult, messageOf, pointsBridge, pointsData } from "./replies";

export const SIGNED_OUT: Readonly<AccountSession> = { user: null, credits: null, offline: false };

/**
 * Only base64 data URLs of PNG, JPEG or WebP count as a picture. A remote address, an SVG or a
 * missing user gives "", and renderAccount then draws the icon.
 */
export const avatarDataUrl = (user: PublicUser | null): string =>
  /^data:image\/(png|jpeg|webp);base64,/i.test(user?.avatar ?? "") ? user!.avatar : "";

export const accountName = (user: PublicUser | null): string => user?.phone || user?.username || "Kelvo 用户";

/** Who is signed in, and the quota of that account. */
export function installAccountSession(shell: Shell): void {
  const accountId = () => shell.accountSession.user?.username ?? "";

  function setAccountSession(session: AccountSession): void {
    const before = accountId();
    shell.accountSession = session;
    // The snapshots and the key warning describe one account, so a new username clears them. A
    // refresh of the same account keeps them, even when its credits or offline flag changed.
    if (accountId() !== before)
      Object.assign(shell, { pointsSnapshot: null, usageSnapshot: null, keyMismatch: false });
    renderAccount();
  }

  function renderAccount(): void {
    const [button, avatar, label] = ["workspaceButton", "accountAvatar", "accountLabel"].map((id) =>
      element(id),
    );
    // The session is already stored by now, so a page without the button loses only the painting.
    if (!button || !avatar || !label) return;
    const { user, offline } = shell.accountSession;
    const status = user ? `${accountName(user)}${offline ? " · 离线" : ""}` : "登录";
    const image = avatarDataUrl(user);
    label.textContent = status;
    avatar.classList.toggle("signed-in", Boolean(user));
    avatar.classList.toggle("has-image", image !== "");
    avatar.innerHTML = image ? `<img src="${escapeHtml(image)}" alt="" />` : icon("user");
    button.title = !user ? "手机号登录" : offline ? "已登录 · 当前为离线缓存" : "账号与额度";
    button.setAttribute("aria-label", user ? `账号 ${status}` : "登录");
  }

  function refreshAccountSession(options?: { toast?: boolean }): Promise<AccountSession> {
    // A later refresh may have put its own promise into accountReading. The comparison keeps an
    // earlier one that ends late from clearing it.
    const reading = readAccountSession(options).finally(() => {
      if (shell.accountReading === reading) shell.accountReading = null;
    });
    shell.accountReading = reading;
    return reading;
  }

  async function readAccountSession({ toast = false } = {}): Promise<AccountSession> {
    const bridge = accountBridge();
    if (!bridge) {
      renderAccount();
      return shell.accountSession;
    }
    const asked = accountId();
    try {
      // An answer without a session signs the user out, whereas a thrown error goes to the catch
      // and leaves the session as it was.
      const session = authResult(await bridge.session()) ?? SIGNED_OUT;
      // If somebody signs in while the question is under way, `asked` is still "" and the outdated
      // answer is dropped.
      if (asked === accountId()) setAccountSession(session);
    } catch {
      // Not being able to ask is no reason to sign anybody out.
      renderAccount();
    }
    const { user, offline } = shell.accountSession;
    if (toast && user) shell.showToast(offline ? "已显示上次登录状态，网络恢复后会重连" : "登录状态已刷新");
    return shell.accountSession;
  }

  // The user is told that this happens by itself. A service that was down sends no news, but the user comes back.
  for (const news of ["online", "focus"]) {
    // Focus can come many times in a row; the check of accountReading keeps these events from
    // starting a second read beside a running one.
    window.addEventListener(news, () => {
      if (shell.accountSession.offline && !shell.accountReading) void refreshAccountSession();
    });
  }

  async function provisionKelvoKey(options?: { force?: boolean }) {
    const bridge = pointsBridge();
    if (!bridge?.ensureKey) return null;
    const asked = accountId();
    try {
      const result = pointsData(await bridge.ensureKey(options));
      // A key that is not owned is a mismatch only while somebody is signed in.
      if (asked === accountId()) shell.keyMismatch = shell.accountSession.user !== null && !result.ownsKey;
      canvas()?.refreshGatewayLists();
      return result;
    } catch (error) {
      shell.keyMismatch = false;
      if ((error as { code?: string }).code === "BAD_CONFIG")
        shell.showToast(messageOf(error, "配置文件异常，暂不能分配 Key"), "alert");
      return null;
    }
  }

  async function readPoints(): Promise<PointsSnapshot> {
    const bridge = pointsBridge();
    // A failure takes the shape of a snapshot with an error in it, so loadPoints resolves and
    // callers find the message under keyBudget.
    const unread = (message: string): PointsSnapshot => ({ keyBudget: { quota: null, error: { message } } });
    if (!bridge) return unread("桌面版可用");
    try {
      return pointsData(await bridge.overview());
    } catch (error) {
      return unread(messageOf(error, "暂未读到额度"));
    }
  }

  async function loadPoints(): Promise<PointsSnapshot> {
    const asked = accountId();
    const snapshot = await readPoints();
    // The caller gets the snapshot even when the account has changed meanwhile; just the shared
    // copy is withheld.
    if (asked === accountId()) shell.pointsSnapshot = snapshot;
    return snapshot;
  }

  Object.assign(shell, {
    accountSession: SIGNED_OUT,
    accountReading: null,
    pointsSnapshot: null,
    usageSnapshot: null,
    keyMismatch: false,
    accountId,
    setAccountSession,
    setAccountUser: (user: PublicUser) => setAccountSession({ ...shell.accountSession, user }),
    renderAccount,
    provisionKelvoKey,
    loadPoints,
  });
  Object.assign(shell.replica, {
    refreshAccountSession,
    // The default is evaluated at each call, so a caller that passes no snapshot reads the current
    // one.
    getQuotaRemaining: (bucket: QuotaBucket, snapshot = shell.pointsSnapshot) => quotaLeft(bucket, snapshot),
  });
}
