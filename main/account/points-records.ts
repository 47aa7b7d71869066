/*
 * Turns the site's loosely typed replies about plans, orders and usage into the records that the
 * rest of the program shows. Each reader checks the shape first and then reads field by field, so
 * a missing or odd value becomes null, zero or empty text instead of an exception. Null and zero
 * differ on purpose: a window keeps null for a figure that cannot be read, while days and sums per
 * kind count it as 0.
 */
import type {
  PointsOrder,
  PointsPlan,
  PointsUsage,
  QuotaBucket,
  QuotaUnits,
  UsageDay,
  UsageSpan,
  UsageWindow,
} from "../../common/channels/account";
import { isRecord } from "../../common/values";
import { BUCKETS } from "../gateway/quota";
import { givenText } from "./site";

const SPANS: readonly UsageSpan[] = ["today", "yesterday", "week", "last30d", "month", "all"];

/** Absent or unreadable gives null; the site's own null and empty text mean 0. */
function toNumber(value: unknown): number | null {
  // `"9.9"` gives 9.9 and `null` gives 0, but `undefined`, `"x"` and infinite values give null.
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

const unitsOf = (value: unknown) => (isRecord(value) ? (value as QuotaUnits) : null);

/**
 * A bucket counts only with an amount above zero; absent, unreadable and negative amounts are
 * treated like 0.
 */
export const grants = (pack: unknown, bucket: QuotaBucket) =>
  isRecord(pack) && (toNumber(pack[bucket]) ?? 0) > 0;

/**
 * The id is encoded because a slash in it would otherwise split the path: `o/1` becomes
 * `/api/pay/qr/o%2F1`.
 */
export const orderQrPath = (orderId: string) => `/api/pay/qr/${encodeURIComponent(orderId)}`;

/** Plans of an older kind grant nothing in any bucket and are left out. */
export const readPlans = (plans: unknown): PointsPlan[] =>
  (Array.isArray(plans) ? plans : [])
    .filter((plan) => BUCKETS.some((bucket) => grants(plan?.packQuota, bucket)))
    .map((plan) => ({
      id: givenText(plan.id),
      name: givenText(plan.name),
      price: toNumber(plan.price),
      skuId: givenText(plan.skuId),
      available: plan.available !== false,
      reason: givenText(plan.reason),
      packQuota: plan.packQuota,
    }));

export function readOrder(order: unknown): PointsOrder | null {
  if (!isRecord(order)) return null;
  const id = givenText(order.id) || givenText(order.orderId);
  // The site's own value merely signals that a QR code exists. What callers get is the path built
  // from the order id, in both `qr` and `qrPath`.
  const qr = order.qr || order.qrPath ? orderQrPath(id) : "";
  return {
    id,
    planId: givenText(order.planId),
    planName: givenText(order.planName),
    bucket: givenText(order.bucket),
    packQuota: unitsOf(order.packQuota),
    amount: toNumber(order.amount),
    status: givenText(order.status),
    paid: Boolean(order.paid),
    billingMode: givenText(order.billingMode),
    grantedTo: givenText(order.grantedTo),
    grantedUnits: toNumber(order.grantedUnits),
    deliveredAt: order.deliveredAt ?? null,
    note: givenText(order.note),
    url: givenText(order.url),
    qr,
    qrPath: qr,
    expireAt: givenText(order.expireAt) || givenText(order.expire_at),
    createdAt: givenText(order.createdAt) || givenText(order.created_at),
  };
}

/**
 * A window that is absent is null as a whole, which differs from a window whose figures are all 0.
 */
const readWindow = (window: unknown): UsageWindow | null =>
  isRecord(window)
    ? {
        credits: toNumber(window.credits),
        calls: toNumber(window.calls),
        refunded: toNumber(window.refunded),
        images: toNumber(window.images),
        seconds: toNumber(window.seconds),
        tokens: toNumber(window.tokens),
      }
    : null;

const readDay = (day: Record<string, unknown>): UsageDay => ({
  date: givenText(day.date),
  credits: toNumber(day.credits) ?? 0,
  calls: toNumber(day.calls) ?? 0,
  refunded: toNumber(day.refunded) ?? 0,
  estimated: Boolean(day.estimated),
  quotaUsed: unitsOf(day.quotaUsed),
  refundedQuota: unitsOf(day.refundedQuota),
  byKind: isRecord(day.byKind) ? day.byKind : {},
});

function sumByKind(models: unknown): PointsUsage["byKind"] {
  const sums = new Map<string, PointsUsage["byKind"][string]>();
  for (const model of Array.isArray(models) ? models : []) {
    // Trimming puts `" image "` and `"image"` into one sum; models without a kind are left out of
    // the totals.
    const kind = givenText(model?.kind).trim();
    if (kind === "") continue;
    const sum = sums.get(kind) ?? { credits: 0, calls: 0, images: 0, seconds: 0 };
    for (const field of ["credits", "calls", "images", "seconds"] as const) {
      // Calls of `"2"` and a missing value add up to 2. Without the zero for null, the types would
      // not allow the sum.
      sum[field] += toNumber(model[field]) ?? 0;
    }
    sums.set(kind, sum);
  }
  return Object.fromEntries(sums);
}

/** The usage as the site reports it; `askedKeyId` stands in for an echo that is missing. */
export function readUsage(reply: unknown, askedKeyId: string): PointsUsage | null {
  if (!isRecord(reply)) return null;
  const windows = isRecord(reply.windows) ? reply.windows : {};
  // Every span gets an entry, null when the site sent no window for it, so the cast below holds.
  const spans = Object.fromEntries(SPANS.map((span) => [span, readWindow(windows[span])]));
  const days = Array.isArray(reply.days) ? reply.days : [];
  // `keyId` is filled from the question if the site did not echo it, and `scoped` then stays
  // false: the figures may not be limited to that key.
  return {
    keyId: givenText(reply.keyId) || askedKeyId,
    scoped: givenText(reply.keyId) !== "",
    refundedQuota: unitsOf(reply.refundedQuota),
    ...(spans as Record<UsageSpan, UsageWindow | null>),
    days: days.filter((day) => isRecord(day) && givenText(day.date) !== "").map(readDay),
    detailSince: toNumber(reply.detailSince),
    byKind: sumByKind(reply.models),
  };
}
