import { settings } from "../../settings";
import { CLOUD_PATH } from "./frames";

const LOCAL = /\.(?:localhost|local|localdomain|internal|lan|test|invalid|onion|home\.arpa)$/;

const isPublicName = (host: string) =>
  host.length <= 253 &&
  /^(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/.test(host) &&
  /[a-z][^.]*$/.test(host) &&
  !LOCAL.test(host);

/** The user's own address as it is kept; empty for none. Only a name that the cloud can find will do. */
export function normalizeCloudUrl(address: unknown): string {
  const refusal = new Error("请输入使用公网域名且路径为 /mcp/cloud 的 HTTPS 地址");
  if (typeof address !== "string") throw refusal;
  const text = address.trim();
  if (!text) return "";
  if (!/^https:\/\/[^\s\\/?#@]+\/mcp\/cloud$/i.test(text) || !URL.canParse(text)) throw refusal;
  const url = new URL(text);
  if (url.pathname !== CLOUD_PATH || !isPublicName(url.hostname)) throw refusal;
  return url.href;
}

/** An automatic address without an account: the relay's fixed one, or a quick tunnel's. */
export function deviceAddress(given: string, relayUrl: string): string {
  const url = normalizeCloudUrl(given);
  const [, domain] = /^https:\/\/[a-z\d-]+\.([^/]+)/.exec(url) ?? [];
  const isRelay = URL.canParse(relayUrl) && url === new URL(CLOUD_PATH, relayUrl).href;
  if (!isRelay && domain !== settings.tunnel.domain) throw new Error("云端中转没有返回有效的 HTTPS 地址");
  return url;
}
