/*
 * Binds a WeChat account by a QR code. `start` fetches a code and settles, while `signIn` goes on
 * in the background: it follows the code's status, takes a new code when one is used up, and hands
 * the credentials to `onBound`. `show` updates the shared state and reports it to `onChanged`;
 * `cancel` resets it without a report. Each attempt has its own abort signal, and an aborted one
 * can no longer change the state.
 */
import type { WeixinLogin } from "../../../common/records/chat-bots";
import { asText, type Fields, failureOf } from "../../../common/values";
import { BotRefusal, pause, troubleOf } from "../client";
import { callWeixin, followed, POLL_MS, type WeixinService } from "./api";

export interface WeixinBinding {
  token: string;
  botId: string;
  /** Who has scanned the code. */
  userId: string;
  baseUrl: string;
}

interface LoginOptions {
  service: WeixinService;
  onBound(binding: WeixinBinding): Promise<void>;
  onChanged(): void;
}

const IDLE: WeixinLogin = { status: "idle", qrImage: "", error: "" };
const MAX_CODES = 3;
const MAX_FAILURES = 5;
const BETWEEN_POLLS = 500;

async function pictureOf(content: string) {
  const svg = await (await import("qrcode")).default.toString(content, { type: "svg", margin: 2 });
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString("base64")}`;
}

/** The sign-in by QR code; a new one ends the one before it. */
export function createWeixinLogin({ service, onBound, onChanged }: LoginOptions) {
  let state = IDLE;
  let current: AbortController | undefined;
  let takeCode: ((code: string) => void) | undefined;

  // Throws for an attempt that was cancelled, so it cannot overwrite the state of the one that
  // replaced it.
  function show(stop: AbortSignal, change: Partial<WeixinLogin>) {
    stop.throwIfAborted();
    state = { ...state, ...change };
    onChanged();
  }

  async function newCode(stop: AbortSignal): Promise<string> {
    const made = await callWeixin(service, "get_bot_qrcode?bot_type=3", {
      body: { local_token_list: [] },
      stop,
    });
    if (!made.qrcode || !made.qrcode_img_content) throw new Error("微信没有给出二维码，请稍后重试");
    show(stop, { status: "waiting", qrImage: await pictureOf(asText(made.qrcode_img_content)), error: "" });
    return asText(made.qrcode);
  }

  async function statusOf(
    baseUrl: string,
    query: Record<string, string>,
    stop: AbortSignal,
  ): Promise<Fields> {
    const path = `get_qrcode_status?${new URLSearchParams(query)}`;
    // Counted for this one question: four failures are each followed by a second's pause, the
    // fifth is thrown. A refusal is thrown at once, and a timeout merely means no news.
    for (let failures = 1; ; failures += 1) {
      try {
        return await callWeixin({ ...service, baseUrl }, path, { ms: POLL_MS, stop });
      } catch (error) {
        if (failureOf(error).name === "TimeoutError") return { status: "wait" };
        if (stop.aborted || error instanceof BotRefusal || failures === MAX_FAILURES) throw error;
        await pause(1000, stop);
      }
    }
  }

  /** Follows one code; nothing when it is used up. */
  async function follow(qrcode: string, stop: AbortSignal): Promise<WeixinBinding | undefined> {
    // A redirect holds for this code; the next one starts at the configured address again.
    let { baseUrl } = service;
    let verify_code = "";
    for (;;) {
      const answer = await statusOf(baseUrl, { qrcode, ...(verify_code && { verify_code }) }, stop);
      const status = asText(answer.status);
      if (status === "expired" || status === "verify_code_blocked") return undefined;
      if (status === "binded_redirect") throw new Error("这个微信已经绑定过 Bot，没有得到新的登录凭据");
      if (status === "confirmed") {
        const [token, botId] = [asText(answer.bot_token), asText(answer.ilink_bot_id)];
        if (!token || !botId) throw new Error("微信没有返回登录凭据，请重新扫码");
        return {
          token,
          botId,
          userId: asText(answer.ilink_user_id),
          baseUrl: followed(service, answer.baseurl || baseUrl),
        };
      }
      if (status.includes("need_verifycode")) {
        // The first time, `verify_code` is still empty, and so is the error; when asked again, the
        // digits were wrong.
        show(stop, { status: "need-code", error: verify_code && "数字不对，请再输入一次" });
        // Waits without the abort signal. `cancel` releases it with an empty code, and the `show`
        // after it then throws.
        verify_code = await new Promise<string>((resolve) => (takeCode = resolve));
        show(stop, { status: "scanned", error: "" });
        continue;
      }
      // Later questions about this code go to the new host.
      if (status === "scaned_but_redirect") baseUrl = followed(service, answer.redirect_host);
      if (status.startsWith("scaned")) show(stop, { status: "scanned" });
      await pause(BETWEEN_POLLS, stop);
    }
  }

  async function signIn(first: string, stop: AbortSignal) {
    let binding = await follow(first, stop);
    // The first code counts: with `MAX_CODES` at 3, up to two more are fetched before giving up.
    for (let codes = 1; !binding && codes < MAX_CODES; codes += 1)
      binding = await follow(await newCode(stop), stop);
    if (!binding) throw new Error("二维码已过期，请重新获取");
    // A cancel after the last answer must still keep the account from being bound.
    stop.throwIfAborted();
    await onBound(binding);
    show(stop, IDLE);
  }

  function cancel() {
    current?.abort(new Error("已取消扫码"));
    takeCode?.("");
    state = IDLE;
  }

  return {
    state: () => state,
    cancel,
    /** Settles when there is a code to scan. */
    async start() {
      cancel();
      current = new AbortController();
      const { signal } = current;
      const fail = (error: unknown) => {
        if (!signal.aborted) show(signal, { status: "failed", qrImage: "", error: troubleOf(error) });
      };
      const code = newCode(signal);
      // Not awaited, as `start` waits just for the code. When that cannot be had, the error is
      // shown and `start` rejects too.
      code.then((first) => signIn(first, signal)).catch(fail);
      await code;
    },
    /** The digits that the phone shows. */
    verify(code: string) {
      if (state.status !== "need-code") throw new Error("现在不需要验证码");
      if (!code) throw new Error("请输入手机上显示的数字");
      // Merely wakes `follow`; whether the digits were right shows in `state` later.
      takeCode?.(code);
    },
  };
}
