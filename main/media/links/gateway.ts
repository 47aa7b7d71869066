/*
 * Has the gateway resolve the address of a work into its title, author and film or picture
 * addresses, and checks that the account can be used. Answers are kept by address for a while,
 * with the promise itself as the shared state, so that requests at the same time cost one call.
 * Replies are read leniently, since a field may come under several names. Failures of resolving
 * are turned into a small set of codes that callers can tell apart.
 */
import type { LinkServiceCheck } from "../../../common/records/media";
import { steadyNow } from "../../../common/steady-time";
import { at, failureOf, fieldsOf, listOf } from "../../../common/values";
import { missingId } from "../../gateway/errors";
import type { GatewayConfig, GatewayRequests } from "../../gateway/types";
import { MediaError } from "../errors";
import type { PageWork } from "./pages";

export interface GatewayLinksOptions {
  config: Pick<GatewayConfig, "readConfig">;
  requests: Pick<GatewayRequests, "apiRequest" | "refuseForeignKey" | "checkFirst">;
}

export interface GatewayWork extends PageWork {
  platform: string;
  referer: string;
}

const EXTRACT_MS = 60_000;
const CHECK_MS = 15_000;
/** The links in an answer are signed, and soon expire. */
const KEEP_MS = 10 * 60_000;

/**
 * Takes the first value that is a string and not blank, trimmed, or else an empty string. Numbers
 * are passed over: from 5, " " and " a " comes "a".
 */
const text = (...values: unknown[]) =>
  String(values.find((value) => typeof value === "string" && value.trim()) ?? "").trim();

/** The gateway's own link service, which the account's text quota pays for. */
export function createGatewayLinks({ config, requests }: GatewayLinksOptions) {
  // Reads the configuration on each call, so a change of account counts without building this
  // anew. It does not ask the gateway.
  const isReady = () => {
    const { baseUrl, apiKey } = config.readConfig();
    return Boolean(baseUrl && apiKey);
  };

  // The order of the tests matters. A missing quota keeps its own code whatever the status, and a
  // work without a film is told apart before the status is looked at.
  function inOwnWords(error: unknown): MediaError {
    const { status, code = "", message = "", hint = "" } = failureOf(error);
    const reason = message || (status ? `网关返回 HTTP ${status}` : "未知原因");
    if (code === "ACCOUNT_QUOTA_REQUIRED") return new MediaError(reason, code, hint);
    if (/no_?video/i.test(code))
      return new MediaError("这是图文作品，没有视频轨道", "GATEWAY_NO_VIDEO", hint);
    if (status === 401 || status === 403 || code === "NO_KEY")
      return new MediaError(reason, "GATEWAY_AUTH", hint);
    if (status === 402 || status === 429) return new MediaError(reason, "GATEWAY_QUOTA", hint);
    if (code === "NETWORK" || code === "TIMEOUT") {
      return new MediaError(`链接解析网关连不上：${reason}`, "GATEWAY_NETWORK", hint);
    }
    return new MediaError(reason, "GATEWAY_FAILED", hint);
  }

  /** What is being paid for, or was lately: whoever asks again, or tries a failed download again, shares it. */
  const answers = new Map<string, { work: Promise<GatewayWork>; at: number }>();

  // Old answers are cleared before the lookup. The time runs from the asking: a request 9 minutes
  // later shares the answer, one 11 minutes later asks again.
  function extract(address: string): Promise<GatewayWork> {
    for (const [old, { at }] of answers) if (steadyNow() - at > KEEP_MS) answers.delete(old);
    const known = answers.get(address);
    if (known) return known.work;
    const work = ask(address);
    // Stored before anything is awaited, so that a second caller finds the request while it is
    // still under way.
    answers.set(address, { work, at: steadyNow() });
    // A failure is not kept, so the next call may ask again. Callers still see it, as they hold
    // the promise itself and not the one made here.
    work.catch(() => answers.delete(address));
    return work;
  }

  /** Sent once: an answer that was lost may have been paid for. */
  async function ask(address: string): Promise<GatewayWork> {
    let reply: unknown;
    try {
      // Stands inside the try so that a refusal, too, is put into the codes above.
      requests.refuseForeignKey();
      reply = await requests.apiRequest("/v1/extract/video", {
        method: "POST",
        body: { url: address },
        timeout: EXTRACT_MS,
      });
    } catch (error) {
      throw inOwnWords(error);
    }
    // The work may lie under "data" or be the reply itself. No fields at all means that the result
    // is incomplete.
    const work = fieldsOf(at(reply, "data") ?? reply);
    if (Object.keys(work).length === 0) {
      throw inOwnWords(missingId(reply, requests.checkFirst, "链接解析结果不完整"));
    }
    // Missing or unreadable lengths become NaN, which is not above 0, and so end as null; "12.5"
    // gives 12.5.
    const seconds = Number(work.duration_sec ?? work.durationSec ?? work.duration);
    const found = {
      platform: text(work.platform),
      title: text(work.title, work.desc),
      author: text(at(work.author, "nickname"), work.author),
      durationSec: seconds > 0 ? seconds : null,
      directUrl: text(work.video_url, work.videoUrl, work.direct_url, work.directUrl),
      referer: text(work.referer),
      images: listOf(work.images).map((image) => text(at(image, "url"), image)),
      coverUrl: text(work.cover_url, work.coverUrl, work.cover),
    };
    // Pictures alone are a valid result. Without either there is nothing to fetch, and the caller
    // may try another way.
    if (!found.directUrl && found.images.length === 0) {
      throw new MediaError("这是图文作品，没有视频轨道", "GATEWAY_NO_VIDEO");
    }
    return found;
  }

  async function check(): Promise<LinkServiceCheck> {
    if (!isReady()) throw new MediaError("请先连接账户额度", "GATEWAY_AUTH");
    try {
      const { apiKey } = config.readConfig();
      // Uses the key just read and a shorter limit than resolving does, as somebody is waiting for
      // the answer.
      const credits = await requests.apiRequest("/v1/credits", { key: apiKey, timeout: CHECK_MS });
      const scopes = listOf(at(credits, "scopes"));
      const plan = `scopes: ${scopes.join("/")}`;
      return {
        ok: true,
        via: "gateway",
        email: "",
        quota: fieldsOf(credits).quota ?? null,
        balance: null,
        plan,
      };
    } catch (error) {
      // Being unreachable says nothing about the key, so it gets a code of its own.
      if (failureOf(error).code === "NETWORK" || failureOf(error).code === "TIMEOUT") {
        throw new MediaError(
          `网关连不上：${failureOf(error).message}`,
          "GATEWAY_NETWORK",
          failureOf(error).hint,
        );
      }
      const message = failureOf(error).message || `网关返回 HTTP ${failureOf(error).status}`;
      throw new MediaError(message, "GATEWAY_AUTH", failureOf(error).hint);
    }
  }

  return { isReady, extract, check, address: () => config.readConfig().baseUrl };
}

export type GatewayLinks = ReturnType<typeof createGatewayLinks>;
