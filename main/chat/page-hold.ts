import { couldBeUpstreamSoftErrorPrefix, detectUpstreamSoftError } from "../gateway/upstream-soft-error";

const HOLD_MAX = 500;

/** Keeps an answer's beginning back while it may still turn out to be an upstream's error page. */
export function createPageHold(release: (piece: string, whole: string) => void) {
  let held = "";
  let state: "holding" | "open" | "suppressed" = "holding";

  return {
    /** `whole` is all that has come so far, this piece included. */
    add(piece: string, whole: string) {
      if (state === "open") return release(piece, whole);
      if (state === "suppressed") return;
      held += piece;
      if (detectUpstreamSoftError(whole)) {
        state = "suppressed";
        held = "";
      } else if (whole.length >= HOLD_MAX || (whole.trim() && !couldBeUpstreamSoftErrorPrefix(whole))) {
        state = "open";
        release(held, whole);
        held = "";
      }
    },
    /** The answer has ended and is no such page. */
    end(whole: string) {
      if (held) release(held, whole);
    },
  };
}
