// The service's own two hosts, the only places from which the client is taken.
import { demand } from "../../_shared/front";

const HOSTS = {
  DREAMINA_WEB_HOST: "jimeng.jianying.com",
  DREAMINA_CDN_HOST: "lf3-static.bytednsdoc.com",
};

/**
 * An environment variable of the same name takes precedence. It is trimmed and lower-cased because
 * a parsed URL's host is lower case; a blank one falls back to the table.
 */
export const officialHost = (name: keyof typeof HOSTS) =>
  process.env[name]?.trim().toLowerCase() || HOSTS[name];

/**
 * The whole host has to match, so a subdomain or an unlisted port is refused.
 */
export const isOfficial = ({ protocol, host, username, password }: URL, hosts: string[]) =>
  protocol === "https:" && hosts.includes(host) && !username && !password;

export async function getOfficial(address: string, maxBytes: number): Promise<Buffer> {
  const hosts = [officialHost("DREAMINA_WEB_HOST"), officialHost("DREAMINA_CDN_HOST")];
  let url = new URL(address);
  // Redirects are followed by hand so that every hop passes isOfficial before it is fetched. Five
  // requests are the limit; a redirect from the fifth ends in the error below.
  for (let redirects = 0; redirects <= 4; redirects++) {
    demand(isOfficial(url, hosts), "Unexpected installation source.");
    const response = await fetch(url, { redirect: "manual", signal: AbortSignal.timeout(120_000) });
    if (!response.ok) {
      await response.body?.cancel();
      demand(
        [301, 302, 303, 307, 308].includes(response.status),
        `Official download returned HTTP ${response.status}`,
      );
      // Resolves a relative Location against the current address.
      url = new URL(response.headers.get("location") ?? "", url);
      continue;
    }
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
      // Counted before the chunk is kept, so an oversized body stops early.
      size += chunk.length;
      demand(size <= maxBytes, "Official download exceeds the expected size limit.");
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }
  throw new Error("Too many installation redirects.");
}
