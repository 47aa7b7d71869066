/*
 * Sends one streamed chat request with one key and sorts out how it can fail before any of the
 * answer is read. The quota is checked first, then the limits start, then the request goes out
 * under the watch's signal. A good response is returned with its body unread; everything else is
 * thrown as an error, after the key's state and the cached quota have been brought up to date.
 */
import { cancelled, isAbortLikeError, isKeyLevelError, MiraboError } from "../gateway/errors";
import type { FriendlyError } from "../gateway/friendly-error";
import { networkReason } from "../gateway/network";
import { parsed } from "../gateway/requests";
import type { GatewayConfig, GatewayRequests } from "../gateway/types";
import { packetOf } from "./reply-fields";
import type { StreamWatch } from "./stream-watch";
import type { ChatTiming } from "./timing";

export interface StreamSenderOptions {
  config: Pick<GatewayConfig, "markKeyOk" | "markKeyFailed">;
  requests: Pick<GatewayRequests, "resilientFetch" | "requireChatQuota" | "invalidateChatQuotaCache">;
  friendlyError: FriendlyError;
}

export interface StreamAttempt {
  baseUrl: string;
  key: string;
  body: { model: string };
  quotaScope?: string;
  watch: StreamWatch;
  timing?: ChatTiming;
}

/** Asks for a stream with one key, and answers once its head has arrived. */
export function createStreamSender({ config, requests, friendlyError }: StreamSenderOptions) {
  async function post({ baseUrl, key, body, quotaScope, watch, timing }: StreamAttempt) {
    // The wait for the quota comes before the start, so it does not count against the limits
    // unless the caller has already started the watch.
    await requests.requireChatQuota(baseUrl, key, watch.signal, quotaScope);
    watch.start();
    timing?.start(body.model);
    const response = await requests.resilientFetch(`${baseUrl}/chat/completions`, {
      method: "POST",
      headers: {
        Authorization: `Bearer ${key}`,
        "Content-Type": "application/json",
        Accept: "text/event-stream",
      },
      body: JSON.stringify(body),
      signal: watch.signal,
    });
    timing?.headers(response);
    // The refusal is read here so that a failure while reading it is handled like a failed
    // request. Undefined means success; an empty refusal is still a refusal.
    return { response, refusal: response.ok ? undefined : await response.text() };
  }

  return async function sendForStream(attempt: StreamAttempt): Promise<Response> {
    const { baseUrl, key, quotaScope, watch, timing } = attempt;
    const forgetQuota = () => requests.invalidateChatQuotaCache(baseUrl, key, quotaScope);

    const { response, refusal } = await post(attempt).catch((error) => {
      // The caller's stop and a struck limit abort the same signal, so the caller has to be asked
      // first, or a stop would be reported as a timeout.
      if (watch.stoppedByCaller()) throw cancelled();
      if (error?.code === "ACCOUNT_QUOTA_REQUIRED") {
        forgetQuota();
        throw error;
      }
      if (isAbortLikeError(error, watch.signal)) throw watch.failure("无首包返回");
      const hint = `检查网络或代理设置${networkReason(error)}`;
      throw new MiraboError(`无法连接 ${baseUrl}`, { code: "NETWORK", hint });
    });
    if (refusal === undefined) {
      // The key is marked as working once the head is good, before it is known whether the stream
      // brings an answer.
      config.markKeyOk(key);
      return response;
    }

    const { status } = response;
    const reply = parsed(refusal);
    timing?.packet({ requestId: packetOf(reply).requestId });
    if (status === 408 || status === 504) timing?.timeout("upstream_http");
    const error = friendlyError(status, reply);
    // These answers may mean that the cached quota no longer holds, so the next request has to ask
    // for it anew.
    if ([401, 402, 403].includes(status) || error.code === "ACCOUNT_QUOTA_REQUIRED") forgetQuota();
    if (isKeyLevelError(error)) config.markKeyFailed(key, status);
    throw error;
  };
}
