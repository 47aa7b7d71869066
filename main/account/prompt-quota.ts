/*
 * Books and refunds text quota through one helper that sends a request and repeats it once when
 * the outcome is unclear. An answer counts only after its fields prove the booking; otherwise the
 * caller gets a QUOTA_RECEIPT error. The chargeId of a confirmed charge is what a later refund
 * needs.
 */
import { isRecord } from "../../common/values";
import { isNetworkFailure, MiraboAuthError, statusOf } from "./errors";
import type { SiteRequests } from "./site-requests";

const CHARGE_PATH = "/api/image/prompt/charge-quota";

export interface QuotaChargeReceipt {
  source: "quota";
  paid: true;
  bucket: "tokens";
  units: number;
  chargeId?: string;
  [field: string]: unknown;
}

export interface QuotaRefundReceipt {
  source: "quota";
  chargeId: string;
  refundedUnits: number;
  [field: string]: unknown;
}

const unconfirmed = (message: string) => new MiraboAuthError(message, { code: "QUOTA_RECEIPT" });

/** The prompt optimiser's fee, booked on the quota of the given key. */
export function createPromptQuota({ request }: Pick<SiteRequests, "request">) {
  async function book(path: string, body: object, key: string) {
    if (!key) throw new MiraboAuthError("请先连接账户额度", { code: "NO_KEY" });
    const send = () => request(path, { method: "POST", body, headers: { Authorization: `Bearer ${key}` } });
    try {
      return await send();
    } catch (error) {
      // A refusal such as 402 is final and goes straight to the caller. After a network failure or
      // a 503 the booking may or may not exist, so the same body goes out again; a second failure
      // is passed on.
      if (!isNetworkFailure(error) && statusOf(error) < 500) throw error;
      // The same id addresses the same receipt, so a repeat never books twice.
      return send();
    }
  }

  return {
    async chargePromptQuota(requestId: string, reason: string, key: string): Promise<QuotaChargeReceipt> {
      const receipt = await book(CHARGE_PATH, { requestId, reason }, key);
      // Zero units need no chargeId, as there is nothing to refund; 3 units without one are
      // refused, and so is the text "3".
      const confirmed =
        isRecord(receipt) &&
        receipt.source === "quota" &&
        receipt.paid === true &&
        receipt.bucket === "tokens" &&
        Number.isFinite(receipt.units) &&
        (receipt.units === 0 || (Number(receipt.units) > 0 && Boolean(receipt.chargeId)));
      if (!confirmed) throw unconfirmed(`服务端未确认文本额度扣费，请核对用量（请求 ${requestId}）`);
      return receipt as QuotaChargeReceipt;
    },
    async refundPromptQuota(chargeId: string, key: string): Promise<QuotaRefundReceipt> {
      const receipt = await book(`${CHARGE_PATH}/refund`, { chargeId }, key);
      // A missing refundedUnits becomes NaN, which fails the comparison just as 0 does.
      const confirmed =
        isRecord(receipt) &&
        receipt.status !== "pending_review" &&
        receipt.source === "quota" &&
        receipt.chargeId === chargeId &&
        Number(receipt.refundedUnits) > 0;
      if (!confirmed) throw unconfirmed(`服务端未确认额度退回（单号 ${chargeId}）`);
      return receipt as QuotaRefundReceipt;
    },
  };
}
