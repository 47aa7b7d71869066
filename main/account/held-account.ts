import { accountName } from "../gateway/payer";
import type { AuthService } from "./auth-service";
import { MiraboAuthError } from "./errors";

export const currentAccount = (auth: Pick<AuthService, "_readState">) => accountName(auth._readState().user);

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
