/*
 * Sends one chat request, passes text and reasoning to the listeners as they arrive, and returns
 * the whole text with its cost. Two time limits and a heartbeat start before the request and are
 * cleared when reading ends, however it ends. The reply is read as an event stream or in one
 * piece, depending on its status and content type. Both ways then meet for the same last steps:
 * removing thoughts, finding the cost, and refusing upstream error pages and texts that were cut
 * off.
 */
import type { ChatMessage } from "../../common/chat";
import { withoutThoughts } from "../../common/thoughts";
import { at, type Fields, fieldsOf } from "../../common/values";
import { MiraboError, noKey, throwIfUpstreamSoftError } from "../gateway/errors";
import type { FriendlyError } from "../gateway/friendly-error";
import { parsed } from "../gateway/requests";
import type { GatewayModels, GatewayRequests, MiraboConfig } from "../gateway/types";
import type { Clock } from "./clock";
import { brokenStream, readEventStream } from "./event-stream";
import { contentOf, creditsOf, packetOf, pieceOf, reasoningOf } from "./reply-fields";

export type BillingEndpoint = Pick<MiraboConfig, "apiKey" | "apiKeys" | "baseUrl">;

/**
 * These fields go into the request body under these very names, with stream: true added.
 */
export interface OptimizeBody {
  model: string;
  messages: ChatMessage[];
  max_tokens: number;
  reasoning_effort?: string;
}

export interface OptimizeCallHandlers {
  onDelta?(piece: string): void;
  onReasoning?(piece: string): void;
  /** Every few seconds for as long as the model is at work. */
  onWait?(at: number): void;
  /** Who pays, and the fee that covers this call. */
  billing: { endpoint: BillingEndpoint; chargeId: string | null };
}

/** In milliseconds, from the start of the call. */
const FIRST_BYTE = 90_000;
/**
 * Starts together with the first-byte limit, not after it: a model whose first byte comes at 80
 * seconds has 100 left.
 */
const TOTAL = 180_000;
const HEARTBEAT = 4000;

export interface OptimizeCallOptions {
  requests: Pick<GatewayRequests, "resilientFetch">;
  models: Pick<GatewayModels, "cachedModels" | "listModels">;
  friendlyError: FriendlyError;
  clock: Clock;
}

export type StreamOptimize = ReturnType<typeof createOptimizeCall>["streamOptimize"];

/** One model call of the prompt optimiser: one key, one model, its text handed on as it is written. */
export function createOptimizeCall(options: OptimizeCallOptions) {
  const { requests, models, friendlyError, clock } = options;

  /** What a call cost by the price list; null when the list does not say. */
  async function creditsFromUsage(model: string, usage: Fields): Promise<number | null> {
    // The cached list is preferred. If there is none and fetching it fails, all prices count as 0
    // and the result is null, not an error.
    const catalogue = models.cachedModels() ?? (await models.listModels().catch(() => undefined));
    const pricing: Record<string, unknown> = catalogue?.chat.find(({ id }) => id === model)?.pricing ?? {};
    const price = (name: string) => Number(pricing[name]) || 0;
    const perCall = price("credits_per_call");
    // A fixed price per call goes before token counts and applies even without usage, so it must
    // be looked at before the usage check.
    if (perCall > 0) return perCall;
    if (!usage) return null;
    const input = (Number(usage.prompt_tokens) || 0) * price("credits_per_million_input");
    const output = (Number(usage.completion_tokens) || 0) * price("credits_per_million_output");
    const cost = (input + output) / 1_000_000;
    // 1078 input tokens at 100 and 128 output tokens at 200 per million come to 0.1334, returned
    // as 0.13. A sum of 0 means that no price was found, hence null and not a free call.
    return cost > 0 ? Math.round(cost * 100) / 100 : null;
  }

  async function streamOptimize(body: OptimizeBody, handlers: OptimizeCallHandlers) {
    const { endpoint, chargeId } = handlers.billing;
    // Checked before a timer is set, so leaving here leaves nothing to clean up.
    if (!endpoint.apiKey) throw noKey();

    const controller = new AbortController();
    // Remembers which limit struck, since an aborted request does not say so itself. ??= keeps the
    // first one.
    let late: "first" | "total" | undefined;
    const strike = (limit: "first" | "total") => () => {
      late ??= limit;
      controller.abort();
    };
    const stopTotal = clock.after(TOTAL, strike("total"));
    const stopFirstByte = clock.after(FIRST_BYTE, strike("first"));
    // Replaced at each beat, so it has to be called through the variable; a copy taken earlier
    // would cancel a beat that is already over.
    let stopHeartbeat = () => {};
    // Each beat sets up the next one, so there is one pending timer at a time and stopping that
    // ends the chain.
    const beat = () => {
      stopHeartbeat = clock.after(HEARTBEAT, () => {
        quietly(() => handlers.onWait?.(Date.now()));
        beat();
      });
    };
    beat();

    // A function, because late is known only once something has failed. With no limit struck, it
    // gives the general timeout.
    const lateFailure = () =>
      late === "first"
        ? new MiraboError(`模型 ${FIRST_BYTE / 1000} 秒还没开始返回`, {
            status: 408,
            code: "TIMEOUT",
            hint: "已自动换下一个模型",
          })
        : new MiraboError("请求超时，服务端没有在预期时间内返回", {
            status: 408,
            code: "TIMEOUT",
            hint: "检查网络或代理设置",
          });

    async function send(): Promise<Response> {
      try {
        // The charge header is sent only when there is a fee, as spreading null adds nothing.
        return await requests.resilientFetch(`${endpoint.baseUrl}/chat/completions`, {
          method: "POST",
          headers: {
            Authorization: `Bearer ${endpoint.apiKey}`,
            "Content-Type": "application/json",
            Accept: "text/event-stream",
            ...(chargeId && { "X-Kelvo-Optimize-Charge": chargeId }),
          },
          body: JSON.stringify({ ...body, stream: true }),
          signal: controller.signal,
        });
      } catch {
        // Any failure to get a response, a refused connection included, becomes a 408 with the
        // code TIMEOUT.
        throw lateFailure();
      }
    }

    /** A reply that came whole: a refusal, or the answer of a gateway that does not stream. */
    async function readWhole(response: Response) {
      // The response has begun, so the first-byte limit no longer applies; the total limit still
      // guards the reading of the body.
      stopFirstByte();
      stopHeartbeat();
      const reply = parsed(await response.text());
      if (!response.ok) throw friendlyError(response.status, reply);
      return { content: contentOf(reply), credits: creditsOf(reply), finish: packetOf(reply).finishReason };
    }

    async function readStream({ body: events }: Response) {
      let content = "";
      let credits: number | null = null;
      let usage: unknown;
      let finish: string | undefined;
      if (events) {
        // Any bytes at all end the wait for the first one, even a comment line without text. From
        // then on only the total limit counts.
        await readEventStream(events, {
          onBytes: stopFirstByte,
          onEvent(event) {
            // Cost, usage and finish reason may come in different events, so an event without one
            // of them keeps the value found before.
            credits = creditsOf(event) ?? credits;
            usage = event.usage ?? usage;
            finish = packetOf(event).finishReason ?? finish;
            const [thought, piece] = [reasoningOf(at(event.choices, 0, "delta")), pieceOf(event)];
            // Reasoning goes to its own listener and never into the content.
            if (thought) quietly(() => handlers.onReasoning?.(thought));
            content += piece;
            if (piece) quietly(() => handlers.onDelta?.(piece));
          },
        });
      }
      return { content, credits, usage, finish };
    }

    let answer: { content: string; credits: number | null; usage?: unknown; finish?: string };
    try {
      const response = await send();
      // A refusal is read whole even if it calls itself a stream, because its body is needed in
      // one piece for the error.
      const streams = response.ok && /event-stream/i.test(response.headers.get("content-type") ?? "");
      answer = await (streams ? readStream(response) : readWhole(response));
    } catch (error) {
      // late is asked first: when a limit aborts the call, the error caught here is only a
      // consequence of it.
      throw late ? lateFailure() : brokenStream(error);
    } finally {
      // Needed on every path, as a timer left running would go on telling the listener about a
      // finished call.
      stopTotal();
      stopFirstByte();
      stopHeartbeat();
    }
    const { usage, finish } = answer;
    // The listeners have had the pieces as they came, so what they collected can differ from this
    // final text.
    const content = withoutThoughts(answer.content);
    // A cost stated in the reply wins, even if it is 0. If looking up the price fails, the cost is
    // null and the finished text is still returned.
    const credits =
      answer.credits ??
      (usage ? await creditsFromUsage(body.model, fieldsOf(usage)).catch(() => null) : null);
    throwIfUpstreamSoftError(content);
    // Whoever lacks the end has nothing to pay for.
    if (finish === "length" && content.trim()) {
      throw new MiraboError("模型没有写完提示词", { code: "CUT_OFF", hint: "优化费已退回，请再试一次" });
    }
    return { content, credits };
  }

  return { streamOptimize, creditsFromUsage };
}

/** A listener that fails must not end the call that somebody pays for. */
function quietly(tell: () => void) {
  try {
    tell();
  } catch {
    // It hears the next news all the same.
  }
}
