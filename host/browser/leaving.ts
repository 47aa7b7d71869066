import type { WindowEvents } from "../windows";

/** A beforeunload question that follows a navigation's begin within this time belongs to it. */
const NAVIGATION_SPAN = 1000;

export interface LeavingPage {
  readonly isGone: boolean;
  /** Waits for its last saves. */
  settle(): Promise<unknown>;
  /** Answers the browser's question whether the page may go. */
  answer(accept: boolean): Promise<unknown>;
  close(): Promise<unknown>;
  reload(): Promise<unknown>;
}

/** Closes and reloads a window's page, whoever wants it: never before its last saves, and not while something keeps it. */
export function createLeaving(page: LeavingPage, events: WindowEvents) {
  let closing = false;
  let reloading = false;
  let asksToReload = false;
  let asksToLose = false;
  let navigation: { reload: boolean; at: number } | undefined;

  /** Waits for the last saves; false when the user stays because of one that failed. */
  async function mayGo(): Promise<boolean> {
    await page.settle();
    asksToLose = true;
    const keeps = await events.unsaved?.().catch(() => false);
    asksToLose = false;
    return !keeps;
  }

  async function close() {
    if (page.isGone || closing || events.closing?.()) return;
    closing = true;
    if (await mayGo()) await page.close();
    else closing = false;
  }

  /** The page is about to go. It always stays at first, so that its last saves can be waited for. */
  async function asked() {
    const wanted = navigation && Date.now() - navigation.at < NAVIGATION_SPAN ? navigation : undefined;
    navigation = undefined;
    // Whoever presses again has not answered the question.
    await page.answer((reloading || closing) && !asksToLose);
    if (reloading || closing || asksToLose) return;
    if (wanted === undefined) await close();
    else if (wanted.reload && !asksToReload) {
      asksToReload = true;
      const keeps = await events.reloading?.().catch(() => true);
      asksToReload = false;
      if (keeps || closing || !(await mayGo())) return;
      reloading = true;
      await page.reload();
    }
  }

  return {
    get closing() {
      return closing;
    },
    close,
    asked,
    navigates: (reload: boolean) => void (navigation = { reload, at: Date.now() }),
    /** Another page is there, or the same one anew. */
    arrived() {
      navigation = undefined;
      reloading = false;
    },
  };
}
