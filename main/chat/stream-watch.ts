import { MiraboError } from "../gateway/errors";
import type { Clock } from "./clock";
import type { ChatTiming } from "./timing";
import type { ChatLimits } from "./types";

/** The limit that ended a streamed chat. */
export type StruckLimit = "first" | "idle" | "total" | "reasoning_loop";

export interface StreamWatchOptions {
  limits: ChatLimits;
  /** Ends the chat when no answer has begun in time, whatever else arrives. */
  limitsThinking: boolean;
  /** The caller's stop. */
  caller?: AbortSignal;
  timing?: ChatTiming;
  clock: Clock;
}

const seconds = (limit: number) => Math.max(1, Math.round(limit / 1000));

export type StreamWatch = ReturnType<typeof createStreamWatch>;

/** One signal for all that a streamed chat does, and the limits that end it; they span all its attempts. */
export function createStreamWatch({ limits, limitsThinking, caller, timing, clock }: StreamWatchOptions) {
  const controller = new AbortController();
  const running = new Map<string, () => void>();
  let struck: StruckLimit | undefined;
  let started = false;
  let answering = false;

  /** The probe tells apart what is the same to the caller. */
  function strike(limit: StruckLimit, probed: string = limit) {
    if (controller.signal.aborted) return;
    struck = limit;
    timing?.timeout(probed);
    controller.abort();
  }

  function arm(name: string, limit: number, ring: () => void) {
    running.get(name)?.();
    if (limit > 0) running.set(name, clock.after(limit, ring));
  }

  function heard() {
    const limit = answering ? "idle" : "first";
    arm("silence", answering ? limits.streamIdleMs : limits.firstTokenTimeoutMs, () => strike(limit));
  }

  const stopByCaller = () => controller.abort();
  if (caller?.aborted) stopByCaller();
  else caller?.addEventListener("abort", stopByCaller, { once: true });

  return {
    signal: controller.signal,
    stoppedByCaller: () => caller?.aborted === true,
    /** What the limit that struck means to the user; `waiting` says what had not come when it was the first. */
    failure(waiting: string) {
      if (struck === "reasoning_loop") {
        return new MiraboError("在等待期限内未收到正文，已自动重试", {
          code: "EMPTY_CONTENT",
          hint: "重试沿用已选思考档位",
        });
      }
      const messages = {
        first: `流式响应超过 ${seconds(limits.firstTokenTimeoutMs)} 秒${waiting}`,
        idle: `流式响应超过 ${seconds(limits.streamIdleMs)} 秒无新数据返回`,
        total: `单步思考与生成总耗时超过 ${seconds(limits.totalTimeoutMs)} 秒，流式请求超时`,
      };
      return new MiraboError(messages[struck ?? "total"], { code: "TIMEOUT" });
    },
    /** Only the first call counts. */
    start() {
      if (started) return;
      started = true;
      arm("total", limits.totalTimeoutMs, () => strike("total"));
      if (limitsThinking) {
        arm("thinking", limits.noContentTimeoutMs, () => strike("reasoning_loop", "no_content"));
      }
      heard();
    },
    /** Something worth waiting for arrived. */
    heard,
    answerBegan() {
      answering = true;
      running.get("thinking")?.();
    },
    strike,
    end() {
      for (const stop of running.values()) stop();
      caller?.removeEventListener("abort", stopByCaller);
    },
  };
}
