export interface ParsedCookie {
  name: string;
  value: string;
  /** Milliseconds since 1970, or null for a cookie without expiry. */
  expires: number | null;
  /** The site asks to remove the cookie. */
  expired: boolean;
}

/** The three forms of HTTP dates; all of them are in GMT, whether they say so or not. */
function httpDate(text: string): number {
  if (!/[a-z]{3}/i.test(text) || !/\d\d:\d\d:\d\d/.test(text)) return Number.NaN;
  return Date.parse(/(GMT|UTC)$/i.test(text) ? text : `${text} GMT`);
}

/** One Set-Cookie line; Max-Age beats Expires wherever it stands, and the last valid one of each counts. */
export function parseCookie(line: unknown, now = Date.now()): ParsedCookie | undefined {
  if (typeof line !== "string") return undefined;
  const [pair = "", ...attributes] = line.split(";");
  const split = pair.indexOf("=");
  const name = pair.slice(0, Math.max(split, 0)).trim();
  const value = pair.slice(split + 1).trim();
  if (name === "" || /[\r\n]/.test(name + value)) return undefined;

  let byAge: number | null = null;
  let byDate: number | null = null;
  for (const attribute of attributes) {
    const [key = "", ...rest] = attribute.split("=");
    const text = rest.join("=").trim();
    const kind = key.trim().toLowerCase();
    if (kind === "max-age" && /^-?\d+$/.test(text)) byAge = now + Number(text) * 1000;
    if (kind === "expires" && !Number.isNaN(httpDate(text))) byDate = httpDate(text);
  }
  const expires = byAge ?? byDate;
  const expired = expires !== null && expires <= now;
  return { name, value, expires: expired ? null : expires, expired };
}
