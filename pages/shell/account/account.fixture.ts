/*
 * Supplies the made-up replies, services and orders that account tests hand to a page, and short
 * readers for what the page then shows. The services in desktop answer with replies built by data,
 * signedIn and overview unless a test replaces them. The readers query the document anew at each
 * call, so they can be used inside a waiting assertion.
 */
import { vi } from "vitest";
import type { PointsOrder } from "../../../common/channels/account";

export const data = (value: unknown) => ({ ok: true, data: value });
/**
 * More fields land beside the message inside error, not on the reply itself.
 */
export const refusal = (message: string, more = {}) => ({ ok: false, error: { message, ...more } });

export const anna = {
  username: "13800000001",
  phone: "138****0001",
  role: "user",
  needsPassword: false,
  avatar: "",
};
/**
 * No argument means anna; an explicit null means that nobody is signed in.
 */
export const signedIn = (user: object | null = anna) => data({ user, credits: 0, offline: false });

/**
 * Null leaves the quota itself null. Otherwise all three kinds are present: { images: 30 } gives
 * 30 left for images and 0 for the other two, each with a total of 100.
 */
export const overview = (left: Partial<Record<string, number>> | null) =>
  data({
    keyId: "key",
    account: { plan: null, error: null },
    keyBudget: {
      scopes: null,
      error: null,
      quota:
        left &&
        Object.fromEntries(
          ["images", "videoSeconds", "tokens"].map((key) => [key, { left: left[key] ?? 0, total: 100 }]),
        ),
    },
  });

/** The account services of a desktop; every member can be replaced. */
export const desktop = ({ account = {}, points = {}, ...rest }: Record<string, any> = {}) => ({
  account: {
    session: vi.fn(async () => signedIn()),
    logout: vi.fn(async () => signedIn(null)),
    ...account,
  },
  points: {
    ensureKey: vi.fn(async () => data({ ownsKey: true })),
    overview: vi.fn(async () => overview({ images: 300, videoSeconds: 900, tokens: 2000 })),
    usage: vi.fn(async () => data(null)),
    plans: vi.fn(async () => data({ ready: true, plans: [] })),
    ...points,
  },
  ...rest,
});

/**
 * An unpaid order by default; change is spread last and wins.
 */
export const order = (change: Partial<PointsOrder> = {}): PointsOrder => ({
  id: "o1",
  planId: "p1",
  planName: "图片体验包",
  bucket: "images",
  packQuota: { images: 100 },
  amount: 9.9,
  status: "pending",
  paid: false,
  billingMode: "desktop-quota",
  grantedTo: "",
  grantedUnits: null,
  deliveredAt: null,
  note: "",
  url: "",
  qr: "/api/pay/qr/o1",
  qrPath: "/api/pay/qr/o1",
  expireAt: "",
  createdAt: "",
  ...change,
});
/**
 * Only the fields that differ once an order has gone through, meant as the change for order.
 */
export const delivered = { status: "delivered", paid: true, grantedTo: "quota:images", grantedUnits: 100 };

/**
 * A missing element reads as an empty text, just like an empty one.
 */
export const text = (selector: string) => document.querySelector(selector)?.textContent?.trim() ?? "";
export const toast = () => text("#toastRegion");
export const title = () => text("#modalTitle");
