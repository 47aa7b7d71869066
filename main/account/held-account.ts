import type { AuthService } from "./auth-service";
import { MiraboAuthError } from "./errors";

/** The name under which the signed-in account's keys are kept; empty when nobody is signed in. */
export function currentAccount(auth: Pick<AuthService, "_readState">): string {
  const { user } = auth._readState();
  return (user?.username || user?.phone || "").trim();
}

/** Answers a check that fails once the account is no longer the one of now, or is just changing. */
export function holdAccount(auth: Pick<AuthService, "_readState" | "_accountEpoch">): () => void {
  const epoch = auth._accountEpoch();
  const account = currentAccount(auth);
  return () => {
    if (epoch === null || epoch !== auth._accountEpoch() || account !== currentAccount(auth)) {
      throw new MiraboAuthError("账号已切换，请重新获取额度", { code: "ACCOUNT_CHANGED" });
    }
  };
}
