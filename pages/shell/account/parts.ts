import type {
  AccountSession,
  KeyProvisionResult,
  PointsUsage,
  PublicUser,
  QuotaBucket,
} from "../../../common/channels/account";
import type { LegalStatus } from "../../../common/channels/shell";
import type { Pricing } from "../../../common/models/types";
import type { PointsSnapshot, QuotaRow } from "./quota";

/** What the account screens share with each other and with the rest of the shell. */
export interface AccountParts {
  accountSession: AccountSession;
  /** Until it settles, nobody can say that the user is signed out. */
  accountReading: Promise<AccountSession> | null;
  /** Belongs to the account in `accountSession`; null until it was read. */
  pointsSnapshot: PointsSnapshot | null;
  usageSnapshot: PointsUsage | null;
  /** The gateway key of this machine is another account's, so what is bought now would be booked there. */
  keyMismatch: boolean;
  /** Empty when signed out. An answer that was asked for under another id is another account's. */
  accountId(): string;
  /** The only way in which the account changes. */
  setAccountSession(session: AccountSession): void;
  setAccountUser(user: PublicUser): void;
  renderAccount(): void;
  provisionKelvoKey(options?: { force?: boolean }): Promise<KeyProvisionResult | null>;
  loadPoints(): Promise<PointsSnapshot>;
  openQuotaShortfall(row: QuotaRow | undefined, left: number | null): void;

  loadUsage(): Promise<PointsUsage | null>;
  paintPoints(): void;
  paintTrend(): void;
  bindTrendEvents(): void;
  bindPointsBuyButton(): void;
  createPointsOrder(planId: string, bucket: QuotaBucket): Promise<void>;
  stopPointsPolling(): void;

  /** What the gateway charges for each chat model; empty until its list was read. */
  chatPricingById: Map<string, Pricing>;
  paintAccountHead(): void;
  bindAccountAvatar(): void;
  bindAboutActions(): void;
  /** Null until the consent status was read. */
  legalState: LegalStatus | null;
  bindAccountAgentPane(): void;
}
