/*
 * Measures the requests of the storyboard step and reports each phase to the caller's `onTiming`.
 * One record is shared by all methods: `start` replaces it, the response and its packets fill it
 * in, and `finish` closes it with a single last report. Other chats, and calls without a listener,
 * get undefined instead of a timing, so its user has to allow for that. Ids, model names and error
 * codes pass through `token` before they enter a report.
 */
import { failureOf } from "../../common/values";
import type { TimingProbe } from "../gateway/types";
import { reasoningEffortField } from "./effort";
import { isStoryboardStep } from "./timeouts";
import type { ChatCall, ChatLimits, TimingRecord } from "./types";

export interface ChatTiming extends Required<TimingProbe> {
  progress(reasoningChars: number, contentChars: number): void;
  finish(error?: unknown): void;
}

/** Upstreams send all kinds of texts as ids: no key and no token may leave through them. */
const token = (value: unknown) =>
  typeof value === "string" && /^(?!sk-|bearer|eyj)[\w.:-]{1,128}$/i.test(value) ? value : undefined;

export function createChatTiming(
  request: ChatCall,
  model: string,
  stream: boolean,
  limits: ChatLimits,
  now: () => number,
): ChatTiming | undefined {
  const { onTiming } = request;
  if (!isStoryboardStep(request) || typeof onTiming !== "function") return undefined;

  const effort = reasoningEffortField(request.reasoningEffort, model).reasoning_effort ?? "auto";
  // Spread into each new record, so the counters start from zero again.
  const fresh = { requestStarted: false, reasoningChars: 0, contentChars: 0 };
  let record: Omit<TimingRecord, keyof ChatLimits | "phase" | "elapsedMs" | "code"> = {
    ...fresh,
    model: token(model),
    stream,
    reasoningEffort: effort,
  };
  let startedAt = now();
  let finished = false;
  const elapsed = () => Math.max(0, Math.round(now() - startedAt));

  function tell(phase: TimingRecord["phase"], code?: string) {
    const all = { ...limits, ...record, phase, elapsedMs: elapsed(), code };
    // Fields not yet known are left out of the report altogether, such as `code` before the end.
    const known = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
    try {
      onTiming!(known as unknown as TimingRecord);
    } catch {
      // Whoever measures cannot disturb the chat.
    }
  }

  return {
    start(next) {
      // The request before this one ended without a result.
      if (record.requestStarted && !finished) tell("error", `HTTP_${record.httpStatus ?? "ERROR"}`);
      // A new object, so status, ids and first-word times of the previous request cannot leak into
      // this one. It must come after the error report above, which still needs the old record and
      // the old `startedAt`.
      record = { ...fresh, model: token(next), stream, reasoningEffort: effort, requestStarted: true };
      startedAt = now();
      finished = false;
      tell("request_start");
    },
    headers({ status, headers }) {
      record.httpStatus = status;
      record.requestId = token(headers.get("x-request-id") ?? headers.get("request-id")) ?? record.requestId;
    },
    packet({ finishReason, requestId }) {
      record.finishReason = token(finishReason) ?? record.finishReason;
      // An id from the headers stays; a packet only fills the gap. For `finishReason` the latest
      // readable value wins instead.
      record.requestId ??= token(requestId);
    },
    progress(reasoningChars, contentChars) {
      // Both numbers are increments since the last call, not running totals.
      record.reasoningChars += reasoningChars;
      record.contentChars += contentChars;
      // The time is stored before the report so that the report contains it, and being set it
      // keeps the phase from being told twice.
      if (reasoningChars > 0 && record.firstReasoningMs === undefined) {
        record.firstReasoningMs = elapsed();
        tell("first_reasoning");
      }
      if (contentChars > 0 && record.firstContentMs === undefined) {
        record.firstContentMs = elapsed();
        tell("first_content");
      }
    },
    timeout(kind) {
      // Nothing is told here; the kind goes out with the next report.
      record.timeoutKind = kind;
    },
    finish(error: unknown) {
      const { requestId, code } = failureOf(error);
      // Only the first call after a `start` counts, so a late error cannot follow an "OK".
      if (finished) return;
      finished = true;
      if (!error) return tell("end", "OK");
      // The id that comes with the error takes precedence over the one noted earlier, if `token`
      // accepts it.
      record.requestId = token(requestId) ?? record.requestId;
      tell("error", token(code) ?? "ERROR");
    },
  };
}
