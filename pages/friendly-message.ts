/** The words for the user: without the wrapper of a remote call and the name of an error type. */
export const plainMessage = (text: string): string =>
  text
    .replace(/^Error invoking remote method '[^']*':\s*/, "")
    .replace(/^[A-Za-z]*Error:\s*/, "")
    .trim();

/** What a toast or a failed node says about an error: its message, and its hint where that tells more. */
export function friendlyMessage(error: unknown): string {
  const { message, hint } = (error ?? {}) as { message?: unknown; hint?: unknown };
  const text = plainMessage(String(message || "调用失败"));
  return hint && !text.includes(String(hint)) ? `${text}（${hint}）` : text;
}
