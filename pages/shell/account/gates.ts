import type { QuotaBucket } from "../../../common/channels/account";
import { failureOf } from "../../../common/values";
import { escapeHtml, modalTitle } from "../markup";
import type { Shell } from "../shell";
import { formatCredits, QUOTA_ROWS, type QuotaRow, quotaRow } from "./quota";
import { accountBridge, authResult } from "./replies";
import { SIGNED_OUT } from "./session";

/**
 * Whether a failure says that a quota is used up. Some channels carry only the message. A quota that could not be
 * read, or a provider in arrears, is not the user's shortfall.
 */
function tellsShortfall({
  message = "",
  status,
  code,
}: {
  message?: string;
  status?: number;
  code?: string;
}) {
  if (/额度(已用完|已用尽|不足)/.test(message)) return true;
  return status === 402 && code !== "ACCOUNT_QUOTA_REQUIRED" && !message.includes("欠费");
}

/**
 * What stands before every paid call. These gates only lead the user to the right dialog; the main process and the
 * gateway check again and decide.
 */
export function installQuotaGates(shell: Shell): void {
  function requireModelLogin(): boolean | Promise<boolean> {
    // A user known from the cache may go on: a network that is down decides nothing here.
    if (shell.accountSession.user) return true;
    // Just started on a slow network.
    if (shell.accountReading) return shell.accountReading.then(requireModelLogin);
    shell.showToast("请先登录，再使用 AI 模型", "user");
    shell.openLoginModal();
    return false;
  }

  async function requireQuota(bucket: QuotaBucket, minimum = 0): Promise<boolean> {
    if (!(await requireModelLogin())) return false;
    const row = quotaRow(bucket);
    if (!row) return false;
    const left = shell.getQuotaRemaining(bucket, await shell.loadPoints());
    if (left === null) {
      shell.showToast(`暂未读到当前账号的${row.name}额度，请在账号页刷新后重试。`, "alert");
      return false;
    }
    if (left > 0 && left >= minimum) return true;
    shell.openQuotaShortfall(row, left);
    return false;
  }

  function openQuotaShortfall(row: QuotaRow | undefined, left: number | null): void {
    const balance =
      row && left !== null ? `当前可用${row.name}额度为 ${formatCredits(left)} ${row.unit}。` : "";
    shell.openModal(
      `${modalTitle("额度不足", "sparkles")}<p class="modal-lead">${escapeHtml(balance)}补充对应额度后可以继续。</p>
      <div class="modal-actions">
        <button class="button" type="button" data-close-modal>返回</button>
        <button class="button primary" type="button" id="shortfallBuyButton" data-autofocus>购买额度</button>
      </div>`,
    );
    shell.modalRoot
      .querySelector("#shortfallBuyButton")
      ?.addEventListener("click", () => void shell.openPointsShop(row?.key));
  }

  async function handleQuotaShortfall(error: unknown): Promise<boolean> {
    if (!tellsShortfall(error ?? {})) return false;
    const row = QUOTA_ROWS.find(({ label }) => String(failureOf(error).message).includes(label));
    openQuotaShortfall(row, row ? shell.getQuotaRemaining(row.key, await shell.loadPoints()) : null);
    return true;
  }

  async function handleModelAuthError(error: unknown): Promise<boolean> {
    const { code, message = "" } = failureOf(error);
    if (code === "AUTH_UNVERIFIED") {
      // Signing in again does not cure this.
      shell.showToast(message || "登录校验没通过，请稍后重试", "alert");
      return true;
    }
    if (code !== "LOGIN_REQUIRED" && !message.includes("手机号登录后")) return false;
    let session = SIGNED_OUT;
    try {
      session = authResult(await accountBridge()!.session()) ?? SIGNED_OUT;
    } catch {}
    shell.setAccountSession(session);
    shell.showToast("登录状态已失效，请重新登录", "alert");
    shell.openLoginModal();
    return true;
  }

  Object.assign(shell, { openQuotaShortfall });
  Object.assign(shell.replica, {
    requireModelLogin,
    requireQuota,
    handleQuotaShortfall,
    handleModelAuthError,
  });
}
