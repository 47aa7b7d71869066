import { listOf } from "../../common/values";
import type { AuthService } from "../account/auth-service";
import { readJson, writeFileAtomic } from "../base/json-files";

export interface UnearnedFeesOptions {
  file: string;
  account: Pick<AuthService, "refundPromptQuota">;
  /** One of these paid what an earlier start has left. */
  keys(): string[];
}

const KEPT = 20;

/** Fees for which nothing has been delivered yet. They are on disk, since the program may be killed meanwhile. */
export function createUnearnedFees({ file, account, keys }: UnearnedFeesOptions) {
  let left = listOf(readJson(file)).map(String);
  /** With the keys that paid them. */
  const fees = new Map<string, string>();

  function store() {
    try {
      writeFileAtomic(file, JSON.stringify([...left, ...fees.keys()].slice(-KEPT)));
    } catch {
      // They are still given back by a program that quits in order.
    }
  }

  function settle(chargeId: string) {
    left = left.filter((one) => one !== chargeId);
    fees.delete(chargeId);
    store();
  }

  async function refund(chargeId: string, [key, ...others]: string[]): Promise<void> {
    if (!key) return;
    const isBack = await account.refundPromptQuota(chargeId, key).then(
      () => true,
      () => false,
    );
    return isBack ? settle(chargeId) : refund(chargeId, others);
  }

  return {
    note(chargeId: string, key: string) {
      fees.set(chargeId, key);
      store();
    },
    settle,
    /** A program that quits delivers nothing more. */
    refundUnfinished: () => Promise.all([...fees].map(([chargeId, key]) => refund(chargeId, [key]))),
    /** What an earlier start was killed over. */
    refundLeft: () => Promise.all(left.map((chargeId) => refund(chargeId, keys()))),
  };
}
