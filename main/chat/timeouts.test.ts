/*
 * Checks the computed chat limits against worked rows. A helper builds messages of a wanted size,
 * calls the calculation and returns five limits in seconds, which each row then compares in a
 * fixed order.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "../../common/chat";
import { computeDynamicChatTimeouts } from "./timeouts";
import type { ChatCall } from "./types";

/**
 * The system text has `chars - 1` characters and the user's text one, so the sum is exactly
 * `chars`, which must be at least 1. The limits come back as first token, silence, total, thinking
 * only, not streamed.
 */
const limits = (request: ChatCall, model: string, chars: number, images = 0, maxTokens?: number) => {
  const picture = { type: "image_url" as const, image_url: { url: "https://x.test" } };
  const messages: ChatMessage[] = [
    { role: "system", content: "x".repeat(chars - 1) },
    {
      role: "user",
      content: [{ type: "text", text: "x" }, ...Array.from({ length: images }, () => picture)],
    },
  ];
  const { firstTokenTimeoutMs, streamIdleMs, totalTimeoutMs, noContentTimeoutMs, nonStreamTimeoutMs } =
    computeDynamicChatTimeouts(request, model, messages, maxTokens);
  return [firstTokenTimeoutMs, streamIdleMs, totalTimeoutMs, noContentTimeoutMs, nonStreamTimeoutMs].map(
    (limit) => limit / 1000,
  );
};

const storyboard = { textPhase: "duanju-storyboard", reasoningEffort: "low" };
// The Claude row: 90 + 45 for high effort + 30 for pictures, capped at three, + 40 for 80,000
// characters gives 205 s, and 210 more make the total of 415.
test.each<[string, ChatCall, [number, number?, number?], number[]]>([
  ["deepseek-v4.1-flash-1017", {}, [5000, 1], [100, 75, 300, 180, 300]],
  ["gemini-4-hydrogen", { reasoningEffort: "high" }, [50_000, 3], [170, 75, 350, 260, 350]],
  ["claude-opus-5-5", { reasoningEffort: "high" }, [80_000, 4], [205, 75, 415, 260, 415]],
  ["kimi-k3.1-pro", {}, [10_000], [120, 75, 300, 180, 210]],
  ["grok-4.7-build-fast", { reasoningEffort: "none" }, [1000], [100, 75, 300, 180, 150]],
  ["kimi-k3.1-pro", storyboard, [30_000, 0, 8000], [85, 60, 310, 180, 165]],
  ["deepseek-v4.1-flash-1017", { idleTimeout: 30_000 }, [100], [30, 30, 300, 180, 300]],
  ["deepseek-v4.1-flash-1017", { idleTimeout: 0 }, [100], [0, 0, 300, 0, 300]],
  ["kimi-k3.1-pro", { timeout: 0, firstTokenTimeout: "x" as any }, [100], [120, 75, 0, 180, 0]],
])("%s %j %j may take %j seconds", (model, request, [chars, images, maxTokens], expected) => {
  expect(limits(request, model, chars, images, maxTokens)).toEqual(expected);
});
