/*
 * Runs the dialog that signs a user in with a phone number and an SMS code. Input is cleaned while
 * it is typed or pasted and checked again before a request goes out. Sending a code starts a
 * countdown that holds back the next request; a verified code stores the session, closes the
 * dialog and starts fetching the gateway key. The countdown timer is shared by successive dialogs,
 * so opening one stops the timer of the last. Without the account bridge the form is shown with
 * its sending and submitting disabled.
 */
import { catchKeyboard } from "../dialog-parts";
import { escapeHtml, icon, modalTitle } from "../markup";
import type { Shell } from "../shell";
import { accountBridge, authResult, messageOf } from "./replies";
import { SITE_NAME } from "./site-name";

const SEND = "获取验证码";
/**
 * Spaces, dashes and a leading plus go first, so that phoneIn finds the country's number at the
 * very start: "+86 13…" turns into "8613…" and then into "13…".
 */
const digits = (text: string) => text.replace(/\D/g, "");
/** Both are pasted, too: with the country's number, and with the words of the message. */
const phoneIn = (text: string) =>
  digits(text)
    .replace(/^(?:00)?86(?=1)/, "")
    .slice(0, 11);
/**
 * The first run of 4 to 8 digits that is not part of a longer number wins, so "验证码 123456，5 分钟内有效"
 * gives 123456. Without such a run the digits are joined: "12 34 56" gives 123456 as well, and a
 * half-typed "12" stays "12".
 */
const codeIn = (text: string) => /(?<!\d)\d{4,8}(?!\d)/.exec(text)?.[0] ?? digits(text).slice(0, 8);

const markup = () => `${modalTitle("登录", "user")}
  <p class="modal-lead">使用手机号验证码登录。首次登录会自动开通 ${escapeHtml(SITE_NAME)} 账号，后续可继续用同一手机号验证码登录。</p>
  <form class="sign-in" id="loginForm" novalidate>
    <label class="field"><span>手机号</span>
      <input class="input" id="loginPhone" type="tel" inputmode="numeric" autocomplete="tel" placeholder="请输入 11 位手机号" aria-describedby="authMessage" required data-autofocus />
    </label>
    <div class="field"><label for="loginCode">短信验证码</label>
      <div class="sign-in-code">
        <input class="input" id="loginCode" type="text" inputmode="numeric" autocomplete="one-time-code" placeholder="请输入收到的验证码" aria-describedby="authMessage" required />
        <button class="button" type="button" id="loginSend">${SEND}</button>
      </div>
    </div>
    <p class="auth-message" id="authMessage" role="status" aria-live="polite"></p>
    <div class="modal-actions">
      <button class="button quiet modal-aside" type="button" id="localAgentSettingsButton">${icon("plug")}不登录，只接入本机 Agent</button>
      <button class="button" type="button" data-close-modal>取消</button>
      <button class="button primary" type="submit" id="loginSubmit">登录 / 注册</button>
    </div>
  </form>`;

/** Signing in by phone number and SMS code; an unknown number gets an account. */
export function installSignIn(shell: Shell): void {
  let smsCountdownTimer: ReturnType<typeof setInterval> | undefined;
  const stopSmsCountdown = () => clearInterval(smsCountdownTimer);

  function startSmsCountdown(button: HTMLButtonElement, seconds: number): void {
    stopSmsCountdown();
    // Zero or something that is no number falls back to 60 seconds, and a negative value is raised
    // to 1.
    let remaining = Math.max(1, Number(seconds) || 60);
    const paint = () => {
      button.disabled = remaining > 0;
      button.textContent = remaining > 0 ? `${remaining} 秒后重发` : SEND;
    };
    paint();
    smsCountdownTimer = setInterval(() => {
      remaining -= 1;
      // The timer is stopped before the last paint, which enables the button and restores its
      // caption.
      if (remaining <= 0) stopSmsCountdown();
      paint();
    }, 1000);
  }

  function openLoginModal(): void {
    // A countdown left from an earlier dialog would go on painting a button that is no longer
    // shown.
    stopSmsCountdown();
    shell.openModal(markup(), { variant: "sign-in-dialog" });
    // The assertion is for the type only; the query can still answer null, which is why the form
    // is checked next.
    const part = <E extends HTMLElement>(id: string) => shell.modalRoot.querySelector<E>(`#${id}`)!;
    const form = part<HTMLFormElement>("loginForm");
    // The consent gate lets no other dialog in.
    if (!form) return;
    const [phone, code] = [part<HTMLInputElement>("loginPhone"), part<HTMLInputElement>("loginCode")];
    const [send, submit] = [part<HTMLButtonElement>("loginSend"), part<HTMLButtonElement>("loginSubmit")];
    const message = part("authMessage");

    function setAuthMessage(text: string, tone: "error" | "success" | "" = ""): void {
      message.textContent = text;
      message.dataset.tone = tone;
    }
    // Bound ahead of the bridge check, so that the way to the local agent also works where SMS
    // sign-in does not.
    part("localAgentSettingsButton").addEventListener("click", () => void shell.openAccount("agent"));

    const bridge = accountBridge();
    if (!bridge) {
      setAuthMessage("短信登录仅在 Kelvo Design 桌面版可用。", "error");
      send.disabled = submit.disabled = true;
      return;
    }

    // Answers undefined so that a check can return it in place of a value, as phoneNumber does.
    function refuse(field: HTMLInputElement, text: string): undefined {
      setAuthMessage(text, "error");
      field.setAttribute("aria-invalid", "true");
      field.focus();
    }
    for (const [field, read] of [
      [phone, phoneIn],
      [code, codeIn],
    ] as const) {
      field.addEventListener("input", () => {
        const clean = read(field.value);
        // Assigned only on a difference, because writing to the field can move the caret to its
        // end.
        if (clean !== field.value) field.value = clean;
        field.removeAttribute("aria-invalid");
        setAuthMessage("");
      });
    }
    // Eleven digits are needed: a 1, then 3 to 9, then nine more. The input listener removes
    // foreign characters but does not check this.
    const phoneNumber = () =>
      /^1[3-9]\d{9}$/.test(phone.value) ? phone.value : refuse(phone, "请输入正确的 11 位手机号。");

    send.addEventListener("click", async () => {
      const number = phoneNumber();
      if (!number) return;
      send.disabled = true;
      send.textContent = "发送中…";
      setAuthMessage(`正在向 ${SITE_NAME} 请求验证码…`);
      try {
        const { validTime, interval, note = "" } = authResult(await bridge.sendSms({ phone: number }));
        // With the form gone, a countdown started here would stop the one that a newer dialog may
        // be running.
        if (!form.isConnected) return;
        // Seconds become whole minutes, at least one: 90 / 60 is 1.5 and reads 2, while 20 seconds
        // read 1. A missing or zero value counts as 300, which is 5 minutes.
        const minutes = Math.max(1, Math.round((validTime || 300) / 60));
        setAuthMessage(`验证码已发送，${minutes} 分钟内有效。${note}`, "success");
        // The button is still disabled from the request; on success it is the countdown that
        // enables it again.
        startSmsCountdown(send, interval);
        code.focus();
      } catch (error) {
        send.disabled = false;
        send.textContent = SEND;
        catchKeyboard(send);
        setAuthMessage(messageOf(error, "验证码发送失败"), "error");
      }
    });

    form.addEventListener("submit", async (event) => {
      event.preventDefault();
      if (submit.disabled) return;
      const number = phoneNumber();
      if (!number) return;
      // The whole field must be 4 to 8 digits, since the input listener also lets shorter pieces
      // stand while typing.
      if (!/^\d{4,8}$/.test(code.value)) return refuse(code, "请输入收到的验证码。");
      const caption = submit.textContent;
      submit.disabled = true;
      submit.textContent = "验证中…";
      setAuthMessage("正在验证手机号…");
      try {
        const { user, credits, isNew } = authResult(
          await bridge.verifySms({ phone: number, code: code.value }),
        );
        // The session is stored whether or not the dialog is still open, because the service has
        // already accepted the code.
        shell.setAccountSession({ user, credits, offline: false });
        // The dialog may have been closed or replaced while the answer was on its way.
        if (form.isConnected) shell.closeModal();
        shell.showToast(isNew ? "账号已开通并登录" : "登录成功");
        // The account's gateway key has to be here before the first generation.
        void shell.provisionKelvoKey();
      } catch (error) {
        // Only a failure makes the form usable again; what was typed stays for another try.
        submit.disabled = false;
        submit.textContent = caption;
        catchKeyboard(code);
        setAuthMessage(messageOf(error, "验证码验证失败"), "error");
      }
    });
  }

  Object.assign(shell.replica, { openLoginModal });
}
