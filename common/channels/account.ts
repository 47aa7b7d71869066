import { call, type Envelope, type ErrorRecord } from "./define";

/** The only form in which the account's user is stored or shown. */
export interface PublicUser {
  /** The account's name; usually the full phone number. */
  username: string;
  /** Masked, as in "138****0000". */
  phone: string;
  role: string;
  needsPassword: boolean;
  /** A PNG, JPEG or WebP data address, or empty. */
  avatar: string;
}

/** Why the site did not confirm a session whose cached user is shown. */
export interface OfflineReason {
  /** The request got no HTTP answer at all. */
  network: boolean;
  status: number;
  code: string;
  message: string;
}

export interface AccountSession {
  user: PublicUser | null;
  credits: number | null;
  /** The user shown is the cached one. */
  offline: boolean;
  offlineReason?: OfflineReason;
}

export interface SmsSent {
  ok: true;
  /** Seconds for which the code holds. */
  validTime: number;
  /** Seconds until another code may be asked for. */
  interval: number;
  /** What else the site wants the user to know. */
  note?: string;
}

export interface LoginResult {
  user: PublicUser;
  credits: number | null;
  /** This sign-in created the account. */
  isNew: boolean;
  needsPassword: boolean;
  imageKeyId: string;
  imageKeyBudget: number | null;
  imageCreditsMerged: number;
}

/** What the bridge's account and points members answer; the page opens the envelope itself. */
export const account = {
  session: call<void, Envelope<AccountSession>>("kelvo:mirabo:auth:session"),
  sendSms: call<{ phone: string }, Envelope<SmsSent>>("kelvo:mirabo:auth:send-sms"),
  verifySms: call<{ phone: string; code: string }, Envelope<LoginResult>>("kelvo:mirabo:auth:verify-sms"),
  logout: call<void, Envelope<AccountSession>>("kelvo:mirabo:auth:logout"),
  /** The empty text removes the picture. */
  setAvatar: call<{ avatar: string }, Envelope<{ user: PublicUser | null; avatar: string }>>(
    "kelvo:mirabo:auth:set-avatar",
  ),
};

/** Pictures, seconds of video, and the text quota that chat, speech and analysis draw on. */
export type QuotaBucket = "images" | "videoSeconds" | "tokens";
export interface QuotaCell {
  left: number;
  total: number;
}
export type QuotaBuckets = Record<QuotaBucket, QuotaCell>;
/** Units in some of the buckets. */
export type QuotaUnits = Partial<Record<QuotaBucket, number>>;

/** The two halves are read apart; each carries its own failure. */
export interface PointsOverview {
  /** The gateway's id of the local key; empty when it is not known. */
  keyId: string;
  account: { plan: unknown; error: ErrorRecord | null };
  keyBudget: { scopes: string[] | null; quota: QuotaBuckets | null; error: ErrorRecord | null };
}

export interface PointsPlan {
  id: string;
  name: string;
  price: number | null;
  skuId: string;
  available: boolean;
  reason: string;
  packQuota: QuotaUnits;
}

export interface PointsPlans {
  /** The site can take payments. */
  ready: boolean;
  status: string;
  productName: string;
  plans: PointsPlan[];
}

export interface PointsOrder {
  id: string;
  planId: string;
  planName: string;
  bucket: string;
  packQuota: QuotaUnits | null;
  amount: number | null;
  /** "delivered" once the quota has been granted. */
  status: string;
  paid: boolean;
  billingMode: string;
  /** "quota:<bucket>" once granted. */
  grantedTo: string;
  grantedUnits: number | null;
  deliveredAt: unknown;
  note: string;
  /** The payment page of an order without a QR code. */
  url: string;
  qr: string;
  qrPath: string;
  expireAt: string;
  createdAt: string;
}

export interface UsageWindow {
  credits: number | null;
  calls: number | null;
  refunded: number | null;
  images: number | null;
  seconds: number | null;
  tokens: number | null;
}

export interface UsageDay {
  date: string;
  credits: number;
  calls: number;
  refunded: number;
  estimated: boolean;
  quotaUsed: QuotaUnits | null;
  refundedQuota: QuotaUnits | null;
  byKind: Record<string, unknown>;
}

export type UsageSpan = "today" | "yesterday" | "week" | "last30d" | "month" | "all";

export interface PointsUsage extends Record<UsageSpan, UsageWindow | null> {
  keyId: string;
  /** The figures are those of the local key alone, not of the whole account. */
  scoped: boolean;
  refundedQuota: QuotaUnits | null;
  days: UsageDay[];
  detailSince: number | null;
  byKind: Record<string, { credits: number; calls: number; images: number; seconds: number }>;
}

export interface KeyProvisionResult {
  ok: true;
  created: boolean;
  adopted?: true;
  switched?: true;
  keyId: string | null;
  /** The pool's key belongs to the signed-in account; signed out: there is a key at all. */
  ownsKey: boolean;
  /** Ownership could not be confirmed, so nothing was changed. */
  unverified?: true;
  account: string;
  budget?: number | null;
  movedCredits?: number;
  mergedKeys?: number;
  error?: ErrorRecord;
}

export const points = {
  overview: call<void, Envelope<PointsOverview>>("kelvo:points:overview"),
  ensureKey: call<{ force?: boolean } | undefined, Envelope<KeyProvisionResult>>("kelvo:points:ensure-key"),
  plans: call<void, Envelope<PointsPlans>>("kelvo:points:plans"),
  createOrder: call<{ planId: string; keyId?: string; bucket: QuotaBucket }, Envelope<PointsOrder>>(
    "kelvo:points:create-order",
  ),
  order: call<{ orderId: string }, Envelope<PointsOrder | null>>("kelvo:points:order"),
  qr: call<{ orderId: string }, Envelope<{ dataUrl: string; bytes: number }>>("kelvo:points:qr"),
  usage: call<void, Envelope<PointsUsage | null>>("kelvo:points:usage"),
};
