import type { Envelope } from "../../../common/channels";

const opened =
  (fallback: string) =>
  <Data>(reply: Envelope<Data>): Data => {
    if (reply?.ok) return reply.data;
    const { message, hint, code, status, details } = reply?.error ?? {};
    const text = `${message || fallback}${hint ? `：${hint}` : ""}`;
    throw Object.assign(new Error(text), {
      code: code || "ERROR",
      status: status || 0,
      details: details ?? null,
    });
  };

/** The data of an answer of the account service; its refusal as an error in the service's own words. */
export const authResult = opened("登录服务暂不可用");
export const pointsData = opened("额度服务暂不可用");

export const accountBridge = () => window.kelvoDesktop?.account;
export const pointsBridge = () => window.kelvoDesktop?.points;

export const messageOf = (error: unknown, fallback: string): string =>
  String((error as Error | undefined)?.message || fallback);
