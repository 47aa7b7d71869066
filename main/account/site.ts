import { MiraboAuthError } from "./errors";

export type Fetch = typeof globalThis.fetch;

export const givenText = (value: unknown) =>
  typeof value === "string" ? value : typeof value === "number" ? String(value) : "";
export const asNumber = (value: unknown) => (Number.isFinite(value) ? (value as number) : null);

/** The account site shares its origin with the gateway, which answers below "/v1". */
export const siteOrigin = (endpoint: string) => endpoint.replace(/\/+$/, "").replace(/\/v1$/i, "");
export const siteHost = (endpoint: string) => siteOrigin(endpoint).replace(/^[a-z]+:\/\//i, "");

/** JSON where it is JSON, else the text itself; null for an empty body. */
export async function readBody(response: Response): Promise<unknown> {
  const text = await response.text();
  if (text === "") return null;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

const isTimeout = (error: unknown) => ["TimeoutError", "AbortError"].includes((error as Error)?.name);

/** What the user is told when the site did not answer. */
export function unreachable(error: unknown, host: string): MiraboAuthError {
  const hint = "检查网络或代理设置后重试";
  return isTimeout(error)
    ? new MiraboAuthError(`连接 ${host} 超时`, { code: "TIMEOUT", hint })
    : new MiraboAuthError(`无法连接 ${host}`, { code: "NETWORK", hint });
}
