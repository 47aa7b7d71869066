import { fieldsOf, isRecord } from "../../common/values";
import { isWebPage } from "../gateway/errors";
import type { CookieJar } from "./cookie-jar";
import type { AccountEpoch } from "./epoch";
import { MiraboAuthError } from "./errors";
import { type Fetch, readBody, siteHost, siteOrigin, unreachable } from "./site";

/** The pool of accounts in which the site looks up or creates the one that signs in. */
export const KELVO_TENANT = "kelvo";

const QUOTA_ROUTE = /\/charge-quota(\/refund)?$/;

export interface SiteRequestOptions {
  method?: string;
  body?: object;
  headers?: Record<string, string>;
  timeout?: number;
  /** Cookies of an earlier moment, in place of those of the jar. */
  cookie?: string;
  origin?: string;
  /** The answer's cookies stay out of the jar. */
  keepJar?: boolean;
}

interface SiteOptions {
  jar: CookieJar;
  epoch: AccountEpoch;
  baseUrl: () => string;
  defaultBaseUrl: string;
  fetch: Fetch;
  timeout: number;
}

const firstText = (...values: unknown[]) => values.find((value) => typeof value === "string" && value !== "");

function refusal(path: string, status: number, body: unknown, host: string): MiraboAuthError {
  const said = isRecord(body) ? body : {};
  const message =
    status === 404 && QUOTA_ROUTE.test(path)
      ? "服务端尚未开放此额度服务，请稍后重试"
      : String(
          firstText(said.error, fieldsOf(said.error).message, said.message) ??
            `登录服务请求失败（HTTP ${status}）`,
        );
  const smsTrouble = status >= 500 && (message.includes("短信") || /sms|unknown/i.test(message));
  return new MiraboAuthError(message, {
    status,
    code: said.code ? String(said.code) : `HTTP_${status}`,
    hint: smsTrouble ? `${host} 的短信通道当前返回 UNKNOWN，请稍后重试或联系站点管理员检查短信配置` : "",
    details: typeof body === "object" ? body : null,
  });
}

/** Requests to the account site; an answer that was meant for an earlier account is never used. */
export function createSiteRequests({ jar, epoch, baseUrl, defaultBaseUrl, fetch, timeout }: SiteOptions) {
  const host = siteHost(defaultBaseUrl);
  const origin = () => siteOrigin(baseUrl() || defaultBaseUrl);

  async function request(path: string, options: SiteRequestOptions = {}): Promise<unknown> {
    const since = epoch.current();
    const cookie = options.cookie ?? jar.cookieHeader();
    const headers: Record<string, string> = {
      Accept: "application/json",
      "x-kelvo-tenant": KELVO_TENANT,
      ...(cookie && { Cookie: cookie }),
      ...(options.body && { "Content-Type": "application/json" }),
      ...options.headers,
    };
    let response: Response;
    let body: unknown;
    try {
      response = await fetch((options.origin ?? origin()) + path, {
        method: options.method ?? "GET",
        headers,
        body: options.body && JSON.stringify(options.body),
        redirect: "manual",
        signal: AbortSignal.timeout(options.timeout || timeout),
      });
      body = await readBody(response);
    } catch (error) {
      epoch.assertUnmoved(since);
      throw unreachable(error, host);
    }
    epoch.assertUnmoved(since);
    // Whoever stands in front of the site wants a sign-in too, and that must not end the account's.
    if (response.status === 401 && isWebPage(body)) throw unreachable(undefined, host);
    // Cookies and body count together or not at all, so that no cookie of one account stands beside another's user.
    if (!options.keepJar) jar.absorbCookies(response);
    if (!response.ok) throw refusal(path, response.status, body, host);
    return body;
  }

  return { request, origin, defaultOrigin: siteOrigin(defaultBaseUrl), host };
}

export type SiteRequests = ReturnType<typeof createSiteRequests>;
