import { MiraboError } from "./errors";
import type {
  AccountName,
  BillingScope,
  CapturedCredential,
  KeyProvisioning,
  MiraboConfig,
  SignedInAccount,
} from "./types";

export interface PayerOptions {
  readConfig: () => MiraboConfig;
  account: () => SignedInAccount;
  points: () => KeyProvisioning;
  /** Only the maker's own gateway knows the accounts of outside agents. */
  defaultBaseUrl: string;
}

/** The name under which an account's keys are kept; empty for nobody. */
export const accountName = (user: AccountName | null | undefined) =>
  (user?.username || user?.phone || "").trim();

const unconfirmed = () =>
  new MiraboError("尚未核对当前账号的额度，请重新登录后再试", { code: "ACCOUNT_QUOTA_REQUIRED" });

/** Sees to it that whoever asks for a generation is the one who pays for it. */
export function createPayer({ readConfig, account, points, defaultBaseUrl }: PayerOptions) {
  async function requireModelLogin() {
    const session = await account().requireSignedIn();
    const name = accountName(session.user);
    if (name && name !== readConfig().accountKeyOwner) {
      const { ownsKey } = await points().ensureKey();
      if (ownsKey !== true || readConfig().accountKeyOwner !== name) throw unconfirmed();
    }
    return session;
  }

  function refuseForeignKey() {
    const name = accountName(account()._readState().user);
    const { accountKeyOwner } = readConfig();
    if (name && accountKeyOwner && name !== accountKeyOwner) throw unconfirmed();
  }

  async function captureMcpCredential(
    billingScope?: BillingScope | null,
  ): Promise<CapturedCredential | null> {
    if (!billingScope) return null;
    billingScope.assertCurrent();
    const { key, baseUrl } = await billingScope.credential();
    billingScope.assertCurrent();
    if (baseUrl !== defaultBaseUrl || !key || /[\s\p{Cc}]/u.test(key)) {
      throw new MiraboError("无法核对本次外部生成任务的账号额度", { code: "MCP_BILLING_UNVERIFIED" });
    }
    return { key, endpoint: { baseUrl, apiKeys: [key] }, billingScope };
  }

  return { requireModelLogin, refuseForeignKey, captureMcpCredential };
}
