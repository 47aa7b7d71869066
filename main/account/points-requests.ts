/*
 * Sends the requests about quota and payment and turns their failures into `MiraboAuthError`.
 * `sessionRequest` needs the account's cookie, `keyRequest` a gateway key, and `imageRequest`
 * sends the cookie if there is one. All three build the address from `origin`, read the body
 * inside the `try`, and check the status after it, so a refusal by the site is kept apart from a
 * failed connection.
 */
import { isRecord } from "../../common/values";
import type { AuthService } from "./auth-service";
import { MiraboAuthError } from "./errors";
import { type Fetch, readBody, siteHost, siteOrigin, unreachable } from "./site";

const REQUEST_TIMEOUT = 20_000;

export interface PointsRequestsOptions {
  auth: Pick<AuthService, "_cookieHeader">;
  baseUrl: () => string;
  defaultBaseUrl: string;
  fetch: Fetch;
  /** Diagnosis of failed requests; silent unless asked for. */
  debug: (...details: unknown[]) => void;
}

export interface SessionRequestOptions {
  method?: string;
  body?: object;
  timeout?: number;
}

function refusal(path: string, status: number, payload: unknown): MiraboAuthError {
  // `error` wins over `message` even when it is not text. An `error` of `{ odd: 1 }` with status
  // 400 therefore leads to the general message, `请求失败（HTTP 400）`.
  const said = isRecord(payload) ? payload.error || payload.message : "";
  const message =
    status === 404 && path.endsWith("-quota")
      ? "服务端尚未开放此额度服务，请稍后重试"
      : typeof said === "string" && said !== ""
        ? said
        : `请求失败（HTTP ${status}）`;
  return new MiraboAuthError(message, { status, code: `HTTP_${status}` });
}

/** The two ways to ask about quota: with the account's session, and with a gateway key. */
export function createPointsRequests({ auth, baseUrl, defaultBaseUrl, fetch, debug }: PointsRequestsOptions) {
  const host = siteHost(defaultBaseUrl);
  // A function rather than a value, so that `baseUrl` is asked for every request and a changed
  // setting counts from the next one.
  const origin = () => siteOrigin(baseUrl() || defaultBaseUrl);

  async function sessionRequest(path: string, options: SessionRequestOptions = {}): Promise<unknown> {
    const cookie = auth._cookieHeader();
    // Signed out, the call fails before anything is sent; the 401 is set here and does not come
    // from the site.
    if (cookie === "") {
      throw new MiraboAuthError("请先使用手机号登录以查看账户额度", { status: 401, code: "LOGIN_REQUIRED" });
    }
    let response: Response;
    let payload: unknown;
    try {
      // Redirects are not followed, so a 3xx answer is not `ok` and ends as a refusal. The content
      // type is sent only along with a body.
      response = await fetch(origin() + path, {
        method: options.method ?? "GET",
        headers: {
          Accept: "application/json",
          Cookie: cookie,
          ...(options.body && { "Content-Type": "application/json" }),
        },
        body: options.body && JSON.stringify(options.body),
        redirect: "manual",
        signal: AbortSignal.timeout(options.timeout ?? REQUEST_TIMEOUT),
      });
      // Reading stays inside the `try` because the connection can still break, or the time run
      // out, after the headers have arrived.
      payload = await readBody(response);
    } catch (error) {
      debug("[sessionRequest] 原始错误:", error);
      throw unreachable(error, host);
    }
    if (!response.ok) throw refusal(path, response.status, payload);
    return payload;
  }

  async function keyRequest(path: string, key: string): Promise<unknown> {
    if (key === "") throw new MiraboAuthError("还没有配置 API Key", { code: "NO_KEY" });
    let response: Response;
    let payload: unknown;
    try {
      response = await fetch(origin() + path, {
        headers: { Accept: "application/json", Authorization: `Bearer ${key}` },
        signal: AbortSignal.timeout(REQUEST_TIMEOUT),
      });
      payload = await readBody(response);
    } catch {
      throw new MiraboAuthError(`无法连接 ${host}`, { code: "NETWORK" });
    }
    // Only `error` is passed on, so a `message` in the payload does not reach the user by this
    // way.
    if (!response.ok) throw refusal(path, response.status, isRecord(payload) && { error: payload.error });
    return payload;
  }

  /** The payment QR, which the site shows only to the session that made the order. */
  async function imageRequest(path: string) {
    // An empty cookie is no error here: the request goes out without the header, and the site's
    // answer decides.
    const cookie = auth._cookieHeader();
    let response: Response;
    let bytes: Buffer;
    try {
      response = await fetch(origin() + path, {
        headers: { Accept: "image/*", ...(cookie && { Cookie: cookie }) },
        signal: AbortSignal.timeout(REQUEST_TIMEOUT),
      });
      bytes = Buffer.from(await response.arrayBuffer());
    } catch (error) {
      throw unreachable(error, host);
    }
    const { ok, status, headers } = response;
    if (!ok) {
      throw new MiraboAuthError(`二维码获取失败（HTTP ${status}）`, { status, code: `HTTP_${status}` });
    }
    return { bytes, type: headers.get("content-type") || "image/png" };
  }

  return { sessionRequest, keyRequest, imageRequest, origin };
}

export type PointsRequests = ReturnType<typeof createPointsRequests>;
