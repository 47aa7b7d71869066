import type { ToolResult } from "../types";

/** A failure as the model reads it, with what tells the program whether the same call may be repeated. */
export function failed(error: any, fallback: string): ToolResult & { ok: false; error: string } {
  const { message, hint, code, status } = error ?? {};
  return {
    ok: false,
    error: `${message || fallback}${hint ? `\n提示：${hint}` : ""}`,
    ...(code && { code }),
    ...(status && { status }),
    ...(isUnclear(error ?? {}) && { noRetrySameRequest: true }),
  };
}

/** The request may have been carried out, and charged: only the user can decide to send it again. */
export const isUnclear = ({ code, noRetrySameRequest }: any) =>
  noRetrySameRequest === true || code === "TIMEOUT" || code === "EMPTY_RESULT";

/** What has been bought arrives by itself, so nobody should buy it again. */
export const underWay = (error: string, fields: object = {}): ToolResult => ({
  ok: false,
  error,
  code: "UNDER_WAY",
  noRetrySameRequest: true,
  ...fields,
});
