/** Whoever has scrolled up further keeps their place while a run streams. */
const PINNED = 140;
/** For rounding: whoever reads a little further up while they write keeps their line. */
export const AT_END = 2;

export const chatList = () => document.getElementById("chatMessages");

export const isChatNearBottom = (target: Element | null, threshold = PINNED): boolean =>
  !!target && target.scrollHeight - target.scrollTop - target.clientHeight <= threshold;

export function scrollChatToBottomIfPinned(target: Element | null, pinned = true): void {
  if (target && pinned) target.scrollTop = target.scrollHeight;
}

/** Changes the list and keeps a reader at its end there. */
export function keepPinned<Result>(target: Element | null, change: () => Result, within = PINNED): Result {
  // To measure has all of the page laid out, which a start need not wait for.
  if (!target?.firstChild) return change();
  const pinned = isChatNearBottom(target, within);
  const result = change();
  scrollChatToBottomIfPinned(target, pinned);
  return result;
}
