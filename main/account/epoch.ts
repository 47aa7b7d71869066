import { accountChanged } from "./errors";

/**
 * Tells work of one account from work of the next without locks: the epoch moves at every change of the account,
 * and whoever waited for the network compares it before using what came back.
 */
export function createAccountEpoch() {
  let epoch = 0;
  /** The epoch to which a sign-in or sign-out in progress has moved. */
  let switchingTo: number | null = null;
  let ownerKey: string | null = null;
  const listeners = new Set<() => void>();

  function invalidate() {
    ownerKey = null;
    epoch += 1;
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch {
        // A subscriber's trouble never stops the change.
      }
    }
  }

  return {
    current: () => epoch,
    switching: () => switchingTo !== null,
    invalidate,
    /** Fails for work that began for another account. */
    assertUnmoved(since: number) {
      if (epoch !== since) throw accountChanged();
    },
    beginSwitch(): number {
      switchingTo = epoch + 1;
      const own = switchingTo;
      invalidate();
      return own;
    },
    /** A newer switch keeps its own marker. */
    endSwitch(own: number) {
      if (switchingTo === own) switchingTo = null;
    },
    ownerKey: () => ownerKey,
    holdOwner(confirmed: string) {
      if (ownerKey !== null && ownerKey !== confirmed) invalidate();
      ownerKey = confirmed;
    },
    onInvalidated(listener: () => void) {
      if (typeof listener !== "function") throw new TypeError("MCP account callback must be a function");
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export type AccountEpoch = ReturnType<typeof createAccountEpoch>;
