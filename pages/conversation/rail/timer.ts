/*
 * Measures the active time of runs, with waits taken out, and repaints the timers on the page.
 * Pausing and resuming change the entry's own fields and then repaint, while a single shared
 * interval does the same each second. That interval is started by ensureRailTimerTicker and ends
 * itself when a repaint finds no timer whose run is in progress.
 */
import type { Shell } from "../../shell/shell";
import type { ChatEntry, ThinkingEntry } from "../records";
import {
  formatRailTimerText,
  formatRailTimerTitle,
  isThinkingPaused,
  thinkingActiveElapsedMs,
} from "./clock";

declare module "../../shell/shell" {
  interface Shell {
    /** The run's clock: by its id, else that of the project's run in progress. */
    thinkingForRun(runId: string, projectName?: string): ThinkingEntry | undefined;
    /** The clock and the notes of each run in progress. */
    runThinkingByRunId: Map<string, ThinkingEntry>;
    /** Whose time a timer on the page shows. */
    railTimerNodes: WeakMap<Element, ThinkingEntry>;
    /** Stops the clock until every reason is gone. */
    pauseThinkingTimer(entry: ThinkingEntry | undefined, reason?: string, at?: number): void;
    /** "*" ends all reasons, "question:*" all that begin like this. */
    resumeThinkingTimer(entry: ThinkingEntry | undefined, reason?: string, at?: number): void;
    /** To be called while the entry still runs; answers the run's active time. */
    finalizeThinkingTimer(entry: ThinkingEntry, at?: number): number;
    ensureRailTimerTicker(): void;
  }
}

const TICK = 1000;

/** Keeps the clocks of the runs, and every timer on the page up to date. */
export function installRunTimer(shell: Shell): void {
  // The reasons are held beside the entry, not in it, and vanish with it. A Set makes a repeated
  // pause for the same reason count once.
  const thinkingPauseReasons = new WeakMap<ThinkingEntry, Set<string>>();
  const railTimerNodes = new WeakMap<Element, ThinkingEntry>();
  let railTimerInterval: ReturnType<typeof setInterval> | undefined;

  function thinkingForRun(runId: string, projectName = shell.currentChatProject()) {
    const known = shell.runThinkingByRunId.get(runId);
    if (known) return known;
    const history: ChatEntry[] = shell.state.chatSessions[projectName] ?? [];
    return history.findLast((entry): entry is ThinkingEntry => entry.kind === "thinking" && entry.running);
  }

  function closePause(entry: ThinkingEntry, at: number): void {
    // A start of 0 or none means that no pause is open and adds nothing, so closing twice does no
    // harm. A pause from 25 s to 50 s adds 25,000 ms; an end before the start adds 0.
    const since = (start = 0) => (start ? Math.max(0, at - start) : 0);
    entry.pausedMs = (entry.pausedMs || 0) + since(entry.pauseStartedAt);
    entry.stepPausedMs = (entry.stepPausedMs || 0) + since(entry.stepPauseStartedAt);
    entry.pauseStartedAt = 0;
    entry.stepPauseStartedAt = 0;
  }

  function pauseThinkingTimer(entry: ThinkingEntry | undefined, reason = "wait", at = Date.now()): void {
    if (!entry?.running) return;
    const reasons = thinkingPauseReasons.get(entry) ?? new Set();
    thinkingPauseReasons.set(entry, reasons.add(reason));
    // A further reason keeps the first start, so overlapping waits are counted once and not added
    // up.
    entry.pauseStartedAt ||= at;
    if (entry.stepStartedAt) entry.stepPauseStartedAt ||= at;
    syncRailTimerNodes();
  }

  function resumeThinkingTimer(entry: ThinkingEntry | undefined, reason = "wait", at = Date.now()): void {
    if (!entry) return;
    const reasons = thinkingPauseReasons.get(entry) ?? new Set<string>();
    for (const held of [...reasons]) {
      // "question:*" ends "question:1" but not "confirm:1"; a bare "*" leaves an empty prefix,
      // which fits every reason.
      const ends = reason.endsWith("*") ? held.startsWith(reason.slice(0, -1)) : held === reason;
      if (ends) reasons.delete(held);
    }
    if (reasons.size === 0) closePause(entry, at);
    syncRailTimerNodes();
  }

  function finalizeThinkingTimer(entry: ThinkingEntry, at = Date.now()): number {
    // Reasons still held are discarded, since the run ends whatever it was waiting for.
    thinkingPauseReasons.delete(entry);
    closePause(entry, at);
    entry.elapsedMs = thinkingActiveElapsedMs(entry, at);
    return entry.elapsedMs;
  }

  function syncRailTimerNodes(): void {
    const now = Date.now();
    let running = false;
    for (const timer of document.querySelectorAll<HTMLElement>(".chat-rail-timer[data-rail-timer='1']")) {
      // The entry linked to the node comes first; the run id serves a timer that was drawn before
      // its clock was known.
      const entry = railTimerNodes.get(timer) ?? shell.runThinkingByRunId.get(timer.dataset.railRunId ?? "");
      // A finished run's timer keeps its last text. A paused run still counts as running, so the
      // interval survives a wait.
      if (!entry?.running) continue;
      running = true;
      const paused = isThinkingPaused(entry);
      timer.classList.toggle("is-paused", paused);
      timer.textContent = formatRailTimerText(entry, now);
      timer.title = formatRailTimerTitle(entry, paused, now);
    }
    if (running) return;
    clearInterval(railTimerInterval);
    railTimerInterval = undefined;
  }

  function ensureRailTimerTicker(): void {
    // Repainting first brings the texts up to date at once and may clear an idle interval; `??=`
    // then keeps repeated calls from starting a second one.
    syncRailTimerNodes();
    if (document.querySelector(".chat-rail-timer"))
      railTimerInterval ??= setInterval(syncRailTimerNodes, TICK);
  }

  Object.assign(shell, {
    thinkingForRun,
    railTimerNodes,
    pauseThinkingTimer,
    resumeThinkingTimer,
    finalizeThinkingTimer,
    ensureRailTimerTicker,
  });
}
