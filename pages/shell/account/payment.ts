/*
 * Takes a chosen plan through its payment: it places the order, shows a QR code or link, and asks
 * for the order's state until the quota is proved to have arrived. createPointsOrder opens the
 * dialog and checks the order, which then serves as the reference for every later answer. Polling
 * repaints the same dialog from each accepted answer. Two things decide whether work still counts:
 * the status line must be in the document, and the timer must be the current pointsOrderTimer.
 * After each wait they are checked again, because the dialog may have closed or another order may
 * have begun.
 */
import type { PointsOrder, QuotaBucket } from "../../../common/channels/account";
import { steadyNow } from "../../../common/steady-time";
import { escapeHtml, icon, modalTitle } from "../markup";
import { element } from "../screens/selection";
import type { Shell } from "../shell";
import { formatCredits, quotaAmount, quotaRow } from "./quota";
import { messageOf, pointsBridge, pointsData } from "./replies";

const POLL_MS = 3000;
/**
 * Eight minutes, which at one query every three seconds is about 160 queries.
 */
const GIVE_UP_MS = 480_000;

/** What an order must keep to until the end: the one that was made for the chosen plan. */
type Expected = Pick<PointsOrder, "id" | "bucket" | "packQuota">;

/**
 * A missing or unreadable pack counts as 0, which createPointsOrder refuses and deliveredQuotaText
 * can never match.
 */
const packOf = ({ bucket, packQuota }: Expected): number => Number(packQuota?.[bucket as QuotaBucket]) || 0;

/** The credited quota in words; empty unless every field of the order proves that this purchase was credited. */
export function deliveredQuotaText(order: PointsOrder, expected: Expected): string {
  const row = quotaRow(expected.bucket);
  const units = Number(order.grantedUnits);
  // The units are compared with the pack of the expected order, not with the pack in the answer,
  // so an answer cannot vouch for itself. With 100 expected, a grant of 50 stays unproved even
  // when the status is "delivered".
  const proved =
    row !== undefined &&
    order.status === "delivered" &&
    order.billingMode === "desktop-quota" &&
    order.id === expected.id &&
    order.bucket === row.key &&
    order.grantedTo === `quota:${row.key}` &&
    units > 0 &&
    Number.isFinite(units) &&
    units === packOf(expected);
  return proved ? `${row.label} ${formatCredits(units)} ${row.unit}` : "";
}

/**
 * Money received, which is less than quota credited: a paid order may still be waiting for
 * delivery.
 */
const orderPaymentConfirmed = ({ paid, status }: PointsOrder) =>
  paid || ["paid", "delivering", "delivered"].includes(status);

/** The payment of one order: its QR code, and what the site says of it until the quota has arrived. */
export function installPayment(shell: Shell): void {
  let pointsOrderTimer: ReturnType<typeof setInterval> | undefined;
  const stopPointsPolling = () => {
    clearInterval(pointsOrderTimer);
    // Clearing the variable also makes an answer that is still under way fail its timer check, so
    // it paints nothing.
    pointsOrderTimer = undefined;
  };

  async function createPointsOrder(planId: string, bucket: QuotaBucket): Promise<void> {
    const bridge = pointsBridge();
    if (!bridge) return;
    shell.openModal(
      `${modalTitle("支付宝付款", "sparkles")}
      <p class="pay-status" id="payStatus" role="status" aria-live="polite">正在向支付宝下单…</p>
      <div class="pay-code" id="payCode"><p>${icon("loader", "spinner")}生成中…</p></div>
      <div class="modal-actions"><button class="button" type="button" id="payCancel" data-close-modal data-autofocus>取消</button></div>`,
      { variant: "payment" },
    );
    // This element stands for this one dialog. A later dialog has its own line, so isConnected
    // tells whether the user still sees the payment that was started here.
    const line = element("payStatus");
    if (!line) return;
    try {
      const keyId = shell.pointsSnapshot?.keyId ?? "";
      const order = pointsData(await bridge.createOrder({ planId, keyId, bucket }));
      if (!line.isConnected) return;
      // Checked before anything payable is shown: the order needs an id, the chosen bucket and a
      // pack above 0.
      if (!order?.id || order.bucket !== bucket || packOf(order) <= 0) {
        fail(line, "下单失败，服务端未确认所选额度套餐。");
        return;
      }
      // Having matched the choice, the order is its own reference from here on.
      paintPointsOrder(order, order);
      if (deliveredQuotaText(order, order)) await shell.loadPoints();
      else startPointsPolling(order, line);
    } catch (error) {
      if (line.isConnected) fail(line, `下单失败：${messageOf(error, "额度服务暂不可用")}`);
    }
  }

  function fail(line: HTMLElement, text: string): void {
    line.textContent = text;
    line.dataset.tone = "error";
    // The code goes too, so that nobody pays for an order that was refused.
    element("payCode")?.replaceChildren();
  }

  function paintPointsOrder(order: PointsOrder, expected: Expected): void {
    const [line, code, button] = ["payStatus", "payCode", "payCancel"].map((id) => element(id));
    if (!line || !code) return;
    const credited = deliveredQuotaText(order, expected);
    if (credited || orderPaymentConfirmed(order)) {
      line.textContent = credited
        ? `已补充${credited}（订单号 ${order.id}）`
        : `已付款，额度到账处理中（订单号 ${order.id}）`;
      line.dataset.tone = credited ? "success" : "";
      if (button) button.textContent = "关闭";
      code.replaceChildren();
      return;
    }
    const row = quotaRow(order.bucket);
    // Parts that are unknown become empty and are filtered out below. An amount of 9.9 and 100
    // images read "¥9.9 · 图片额度 100 张", followed by the plan name.
    const details = [
      order.amount === null ? "" : `¥${formatCredits(order.amount)}`,
      row && packOf(order) > 0 ? `${row.label} ${quotaAmount(row, packOf(order))}` : "",
      order.planName.includes("积分") ? "" : order.planName,
    ];
    line.textContent = ["正在等待支付宝确认…", ...details].filter(Boolean).join(" · ");
    line.dataset.tone = "";
    paintPaymentCode(order, code);
  }

  function paintPaymentCode(order: PointsOrder, code: HTMLElement): void {
    // Each unpaid answer comes through here again; an image that is already there is kept instead
    // of being fetched anew.
    if (code.querySelector("img")) return;
    // Anything else could run in the page.
    const page = /^https?:\/\//i.test(order.url) ? order.url : "";
    const link = page
      ? `<a class="button" href="${escapeHtml(page)}" target="_blank" rel="noreferrer">${icon("arrow-up-right")}在支付宝中打开</a>`
      : "";
    const number = `<small>订单号 ${escapeHtml(order.id)}</small>`;
    if (order.qr || order.qrPath) {
      code.innerHTML = `<div class="pay-image" id="payImage">正在取二维码…</div>${number}${link}`;
      // The box must be in the page before this call, because loadPointsQr looks it up by its id.
      void loadPointsQr(order.id);
    } else {
      code.innerHTML = link
        ? `${link}${number}`
        : "<p>二维码没生成出来，请到站上 api.html 用支付宝付款。</p>";
    }
  }

  /** The site shows the code only to the signed-in session, which the page does not have. */
  async function loadPointsQr(orderId: string): Promise<void> {
    const box = element("payImage");
    if (!box) return;
    try {
      const { dataUrl } = pointsData(await pointsBridge()!.qr({ orderId }));
      if (!dataUrl) throw new Error("二维码为空");
      box.innerHTML = `<img src="${escapeHtml(dataUrl)}" alt="支付宝付款二维码" />`;
    } catch (error) {
      // Without an image in the box the next query tries again.
      const reason = messageOf(error, "请稍候");
      // A reason that already begins with these words is shown as it is, so they do not appear
      // twice.
      box.textContent = reason.startsWith("二维码获取失败") ? reason : `二维码获取失败：${reason}`;
    }
  }

  function startPointsPolling(expected: PointsOrder, line: HTMLElement): void {
    stopPointsPolling();
    const { id } = expected;
    const started = steadyNow();
    // Goes from false to true and never back, since ask() drops unpaid answers once it is true.
    let confirmed = orderPaymentConfirmed(expected);
    let asking = false;

    async function ask(): Promise<void> {
      const order = pointsData(await pointsBridge()!.order({ orderId: id }));
      // The wait may have outlived this polling or its dialog, and an answer about another order
      // must not be painted.
      if (timer !== pointsOrderTimer || !line.isConnected || order?.id !== id) return;
      // A stale answer must not show a paid user the code again.
      if (confirmed && !orderPaymentConfirmed(order)) return;
      confirmed = orderPaymentConfirmed(order);
      paintPointsOrder(order, expected);
      if (!deliveredQuotaText(order, expected)) return;
      // Stopped before the reload, so no tick asks again meanwhile. If the reload fails, the catch
      // below sees a foreign timer and leaves the credited text in place.
      stopPointsPolling();
      await shell.loadPoints();
      if (line.isConnected) shell.showToast("额度已补充");
    }

    const timer = setInterval(async () => {
      // A query slower than the interval makes ticks pass unused instead of piling up requests.
      if (asking || timer !== pointsOrderTimer) return;
      if (!line.isConnected || steadyNow() - started > GIVE_UP_MS) {
        stopPointsPolling();
        line.textContent = confirmed
          ? `已付款，额度到账处理中。请稍后在账号页刷新额度（订单号 ${id}）。`
          : `查询超时，请保留订单号 ${id} 核对支付状态。`;
        return;
      }
      asking = true;
      try {
        await ask();
      } catch {
        if (timer !== pointsOrderTimer || !line.isConnected) return;
        line.textContent = confirmed
          ? `已付款，额度到账处理中，稍后自动重查（订单号 ${id}）。`
          : `暂时查不到支付状态，稍后自动重查（订单号 ${id}）。`;
      } finally {
        asking = false;
      }
    }, POLL_MS);
    // Assigned in the same turn as the timer is made, so the first tick already finds itself
    // current.
    pointsOrderTimer = timer;
  }

  Object.assign(shell, { createPointsOrder, stopPointsPolling });
}
