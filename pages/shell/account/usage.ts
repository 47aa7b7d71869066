/*
 * Loads the account's usage and paints the balances, sums and daily list of the account dialog.
 * loadUsage puts the reply into shell.usageSnapshot; the paint functions read that and
 * shell.pointsSnapshot and do not fetch, so loading comes first. paintPoints repaints all of it,
 * while a click on a range changes trendRange and repaints just the list. Elements that are not on
 * the page are mostly skipped, so painting without an open dialog does nothing.
 */
import type { PointsUsage, QuotaUnits, UsageDay } from "../../../common/channels/account";
import { escapeHtml } from "../markup";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { isAmount, QUOTA_ROWS, quotaAmount, quotaMoved, quotaSummary, SPEND_IDS } from "./quota";
import { pointsBridge, pointsData } from "./replies";

/** The calendar day in the user's own time, `back` days ago, as the site writes dates. */
function dayText(back: number): string {
  // setDate rolls over month ends: 5 days back from the 3rd lands in the month before. The padding
  // to two digits makes the texts compare in calendar order.
  const date = new Date();
  date.setDate(date.getDate() - back);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/**
 * What was used over some days. A quota that any of them leaves open has no total, because a sum with a hole in it
 * would promise too little.
 */
export function quotaUsedFor(days: Pick<UsageDay, "quotaUsed">[]): QuotaUnits | null {
  // No days, or a day without any figures, means unknown, which is not the same as a use of 0.
  if (days.length === 0 || days.some((day) => !day.quotaUsed)) return null;
  const totals = QUOTA_ROWS.flatMap(({ key }) => {
    const amounts = days.map((day) => day.quotaUsed![key]);
    // A quota gives one pair if each day has a proper amount for it, and otherwise none: 2 and 1
    // give 3, but 5 and a gap give nothing.
    return amounts.every(isAmount) ? [[key, amounts.reduce((sum, amount) => sum + amount, 0)]] : [];
  });
  return totals.length > 0 ? Object.fromEntries(totals) : null;
}

/** The balances and the use that the account dialog shows. */
export function installUsage(shell: Shell): void {
  // Kept outside the dialog, so the chosen range is still set when the dialog is painted again.
  let trendRange = 30;

  async function loadUsage(): Promise<PointsUsage | null> {
    const asked = shell.accountId();
    let usage: PointsUsage | null = null;
    try {
      // A missing bridge throws inside the try and ends as null, just like a failed request.
      usage = pointsData(await pointsBridge()!.usage());
    } catch {}
    // A failed read also replaces the old snapshot with null, as long as the account is the same.
    if (asked === shell.accountId()) shell.usageSnapshot = usage;
    return usage;
  }

  // Today counts as one of the days, hence the minus one: 7 days on July 20 begin on July 14.
  const quotaUsageDays = (count: number) =>
    (shell.usageSnapshot?.days ?? []).filter((day) => day.date >= dayText(count - 1));

  function paintQuota(): void {
    const list = element("quotaList");
    if (!list) return;
    const quota = shell.pointsSnapshot?.keyBudget?.quota;
    if (!quota) {
      list.innerHTML = `<p class="quota-unread">暂未读到额度，请刷新账号状态。</p>`;
      return;
    }
    list.innerHTML = QUOTA_ROWS.map((row) => {
      const { total } = quota[row.key] ?? {};
      const remaining = shell.getQuotaRemaining(row.key);
      // An unknown or infinite rest becomes null and reads as unread, while an overdrawn one such
      // as -3 is shown as 0.
      const left = remaining !== null && Number.isFinite(remaining) ? Math.max(0, remaining) : null;
      // A total of 0 is treated as none, which keeps it out of the division below.
      const whole = isAmount(total) && total > 0 ? total : null;
      // Capped because the rest can exceed the total: 250 of 200 would be 125% and overrun the
      // bar.
      const share = whole && left !== null ? Math.min(100, (left / whole) * 100) : 0;
      return `<div class="quota-row" style="--quota: ${row.color}">
        <span class="quota-name"><i aria-hidden="true"></i>${escapeHtml(row.name)}</span>
        <strong>${left === null ? "暂未读到" : quotaAmount(row, left)}</strong>
        <span class="quota-total">${whole ? `共 ${quotaAmount(row, whole)}` : ""}</span>
        <span class="quota-share">${whole && left !== null ? `${share.toFixed(1)}%` : "—"}</span>
        <span class="progress" aria-hidden="true"><i style="width: ${share.toFixed(1)}%"></i></span>
      </div>`;
    }).join("");
  }

  function paintPoints(): void {
    paintQuota();
    // The sums cover 30 days whatever range is chosen for the list.
    const totals = quotaUsedFor(quotaUsageDays(30));
    const write = (id: string, text: string) => {
      const target = element(id);
      if (target) target.textContent = text;
    };
    for (const row of QUOTA_ROWS) {
      const total = totals?.[row.key];
      // Undefined is a quota without a reliable total and gets a dash; a true 0 is written as an
      // amount.
      write(SPEND_IDS[row.key], total === undefined ? "—" : quotaAmount(row, total));
    }
    write("pointsBreakdown", quotaSummary(totals) || "暂无额度明细");
    write("pointsRefunded", quotaSummary(quotaMoved(shell.usageSnapshot?.refundedQuota)) || "暂无额度明细");
    paintTrend();
  }

  function paintTrend(): void {
    for (const button of element("ptsRange")?.querySelectorAll<HTMLElement>("[data-range]") ?? []) {
      button.setAttribute("aria-pressed", String(Number(button.dataset.range) === trendRange));
    }
    const list = element("ptsChart");
    if (!list) return;
    const scope = element("ptsTrendScope")!;
    scope.hidden = !shell.usageSnapshot;
    scope.textContent = shell.usageSnapshot?.scoped ? "本机密钥" : "整个账号";
    // Days with nothing to report are left out. The snapshot's days are expected oldest first, and
    // reversing the filtered copy leaves the snapshot's own order alone.
    const days = quotaUsageDays(trendRange)
      .map((day) => ({ date: day.date, used: quotaSummary(quotaMoved(day.quotaUsed)) }))
      .filter((day) => day.date && day.used)
      .reverse();
    list.innerHTML =
      days
        .map(({ date, used }) => `<li><time>${escapeHtml(date)}</time><span>${escapeHtml(used)}</span></li>`)
        .join("") || `<li class="quota-unread">服务端暂无该时段的额度明细。</li>`;
  }

  function bindTrendEvents(): void {
    // Listens on the group that exists at the time of the call, so a newly drawn dialog has to be
    // bound again.
    element("ptsRange")?.addEventListener("click", (event) => {
      const range = (event.target as Element).closest<HTMLElement>("[data-range]")?.dataset.range;
      if (!range) return;
      trendRange = Number(range);
      paintTrend();
    });
  }

  Object.assign(shell, { loadUsage, paintPoints, paintTrend, bindTrendEvents });
}
