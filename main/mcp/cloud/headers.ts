/** The only headers that travel between an agent in the cloud and the service. */
export const REQUEST_HEADERS = [
  "accept",
  "authorization",
  "content-type",
  "origin",
  "mcp-protocol-version",
  "mcp-method",
  "mcp-name",
  "mcp-session-id",
];
/**
 * What is not listed is dropped, such as a `set-cookie` from the service.
 */
export const RESPONSE_HEADERS = [
  "allow",
  "content-type",
  "mcp-protocol-version",
  "mcp-session-id",
  "www-authenticate",
];

/**
 * Line breaks are outside the pattern, so a value cannot smuggle in a second header.
 */
const isHeaderValue = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 8192 && /^[\t\x20-\x7e\x80-\xff]*$/.test(value);

/**
 * Names are matched exactly, in lower case; an unfit value drops its header without an error.
 */
export function pickHeaders(names: string[], headers: Record<string, unknown>): Record<string, string> {
  const has = (name: string) => Object.hasOwn(headers, name) && isHeaderValue(headers[name]);
  return Object.fromEntries(names.filter(has).map((name) => [name, headers[name] as string]));
}
