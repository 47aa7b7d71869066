/*
 * Works out how long a run and its current step have been active, and words this for the rail's
 * timer and its title. Nothing is counted up: each call derives the time from the timestamps and
 * pause totals in the entry, so a missed tick loses nothing.
 */
import type { ThinkingEntry } from "../records";

/** The clock of a run: it stands while the run waits for the user. All times in milliseconds. */

/** So long a run must have gone on before its step's own time is worth showing. */
const STEP_SHOWN_AFTER = 10_000;

/**
 * `pausedMs` holds the pauses that are over, `pauseStartedAt` the one in progress. Started at 1000
 * with 2000 paused and a new pause from 9000, it gives 6000 at 12000 and still 6000 at 20000.
 */
const active = (now: number, startedAt: number, pausedMs = 0, pauseStartedAt = 0): number =>
  Math.max(0, now - startedAt - pausedMs - (pauseStartedAt ? now - pauseStartedAt : 0));

export function thinkingActiveElapsedMs(entry: ThinkingEntry | undefined, now = Date.now()): number {
  if (!entry) return 0;
  const { running, elapsedMs, startedAt, pausedMs, pauseStartedAt } = entry;
  // A finished run keeps its recorded time; without one, it is reckoned from the timestamps.
  if (!running && elapsedMs !== undefined && elapsedMs >= 0) return elapsedMs;
  return active(now, startedAt || now, pausedMs, pauseStartedAt);
}

const thinkingStepElapsedMs = (entry: ThinkingEntry, now = Date.now()): number =>
  entry.stepStartedAt ? active(now, entry.stepStartedAt, entry.stepPausedMs, entry.stepPauseStartedAt) : 0;

const padded = (value: number) => String(value).padStart(2, "0");

/**
 * Rounded, 400 ms gives "1s"; otherwise "0s". From an hour on the seconds are dropped: 3725 s is
 * "1h 02m".
 */
export function formatRailDuration(ms: number | undefined, { round = false } = {}): string {
  const exact = Math.max(0, ms || 0) / 1000;
  const seconds = round ? Math.max(1, Math.round(exact)) : Math.floor(exact);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60
    ? `${minutes}m ${padded(seconds % 60)}s`
    : `${Math.floor(minutes / 60)}h ${padded(minutes % 60)}m`;
}

export const isThinkingPaused = (entry: ThinkingEntry | undefined): boolean => Boolean(entry?.pauseStartedAt);

export function formatRailTimerText(entry: ThinkingEntry, now = Date.now()): string {
  const elapsed = thinkingActiveElapsedMs(entry, now);
  const total = formatRailDuration(elapsed);
  if (isThinkingPaused(entry)) return `已暂停 · ${total}`;
  const step = thinkingStepElapsedMs(entry, now);
  // The difference is the time before this step: 3 s of 15 s shows "3s / 15s", 3 s of 12 s just
  // "12s".
  const showsStep = entry.running && entry.stepStartedAt && elapsed - step >= STEP_SHOWN_AFTER;
  return showsStep ? `${formatRailDuration(step)} / ${total}` : total;
}

export function formatRailTimerTitle(entry: ThinkingEntry, paused: boolean, now = Date.now()): string {
  if (paused) return "等待你确认或选择中，任务计时已暂停";
  if (!entry.running || !entry.stepStartedAt) return "已累计任务耗时（不含你做选择的时间）";
  const step = formatRailDuration(thinkingStepElapsedMs(entry, now));
  return `当前步 ${step} · 本轮累计 ${formatRailDuration(thinkingActiveElapsedMs(entry, now))}（不含你做选择的时间）`;
}
