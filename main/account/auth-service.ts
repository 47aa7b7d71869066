/*
 * Signs an account in and out at the site, tells who is signed in, and decides whether a paid call
 * may go ahead. User, credits and cookies live in the jar's shared state, while the issued key is
 * held in memory beside it. `session`, `verifySms` and `logout` note the epoch they began with and
 * compare it after waiting, so that a late answer cannot overwrite a newer account.
 * `requireSignedIn` builds on `session` and turns its result into passage or an error.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import type {
  AccountSession,
  LoginResult,
  OfflineReason,
  PublicUser,
  SmsSent,
} from "../../common/channels/account";
import { type Fields, fieldsOf, isRecord } from "../../common/values";
import type { SecretStore } from "../base/secret-store";
import { createCookieJar } from "./cookie-jar";
import { createAccountEpoch } from "./epoch";
import { codeOf, isNetworkFailure, MiraboAuthError, messageOf, statusOf } from "./errors";
import { createAccountIdentity } from "./identity";
import { createPromptQuota } from "./prompt-quota";
import { AVATAR_MAX_CHARS, AVATAR_RE, PHONE_RE, publicUser } from "./public-user";
import { asNumber, type Fetch, givenText } from "./site";
import { createSiteRequests } from "./site-requests";

/** A session that a paid call may use; an unverified one was let through because the site could not be reached. */
export interface SignedInSession extends AccountSession {
  user: PublicUser;
  unverified?: true;
}

/** The account's desktop gateway key as the sign-in handed it out; it never reaches the disk or a page. */
export interface IssuedImageKey {
  secret: string;
  keyId: string;
  /**
   * Null when the site named no number, which differs from a budget of 0.
   */
  budget: number | null;
  movedCredits: number;
}

export interface AuthServiceOptions {
  dataDir: string;
  secrets: SecretStore;
  /** The gateway in use, asked at every request. */
  baseUrl: () => string;
  defaultBaseUrl: string;
  fetch?: Fetch;
  timeout?: number;
  now?: () => number;
}

const signedOut = (): AccountSession => ({ user: null, credits: null, offline: false });

function checkedPhone(phone: unknown): string {
  const trimmed = givenText(phone).trim();
  if (!PHONE_RE.test(trimmed)) throw new MiraboAuthError("请输入正确的 11 位手机号", { code: "BAD_PHONE" });
  return trimmed;
}

/** The account's session: signing in and out, the check before paid calls, and what other services ask of it. */
export function createAuthService({
  dataDir,
  secrets,
  baseUrl,
  defaultBaseUrl,
  fetch = globalThis.fetch,
  timeout,
  now = Date.now,
}: AuthServiceOptions) {
  const jar = createCookieJar({ dataDir, secrets, now });
  const epoch = createAccountEpoch();
  // A timeout of 0 counts as unset and becomes 20,000 too.
  const site = createSiteRequests({ jar, epoch, baseUrl, defaultBaseUrl, fetch, timeout: timeout || 20_000 });
  const identity = createAccountIdentity({ jar, epoch, site, now });
  let issuedKey: IssuedImageKey | null = null;

  /** Without an account nothing changes, and another question under way must hear that it needs one. */
  function endSession(): AccountSession {
    const { user, cookies } = jar.readState();
    // Cookies or an owner without a user still count as a session to clear. With none of the three
    // the epoch stays put, since moving it would make other requests fail with ACCOUNT_CHANGED.
    if (user || cookies.size > 0 || epoch.ownerKey() !== null) clear();
    return signedOut();
  }

  function clear() {
    epoch.invalidate();
    issuedKey = null;
    jar.reset();
  }

  function logFailedCheck({ network, status, code, message }: OfflineReason) {
    // Line breaks in the site's message would split the entry, and the log keeps one line for each
    // failure.
    const said = message.replace(/\s+/g, " ");
    const line = `[${new Date(now()).toISOString()}] /api/image/me failed network=${network} status=${status} code=${code} msg=${said}\n`;
    try {
      mkdirSync(join(dataDir, "logs"), { recursive: true });
      appendFileSync(join(dataDir, "logs", "auth.log"), line);
    } catch {
      // The answer does not depend on the log.
    }
  }

  async function readMe(): Promise<Fields> {
    const answer = await site.request("/api/image/me");
    if (isRecord(answer)) return answer;
    // A maintenance page says nothing about the session, so it must not end it.
    throw new MiraboAuthError("登录服务返回了无法识别的内容，请稍后重试", {
      status: 200,
      code: "BAD_RESPONSE",
    });
  }

  async function session(): Promise<AccountSession> {
    // Reads the jar when called, not when the check began, so it shows the state after the wait.
    const cached = () => {
      const { user, credits } = jar.readState();
      return { user, credits, offline: true };
    };
    // The cookies may belong to either account now, so the site is not asked. The result has no
    // `offlineReason`, which makes `requireSignedIn` refuse it.
    if (epoch.switching()) return cached();
    const since = epoch.current();
    try {
      const answer = await readMe();
      const user = publicUser(answer.user);
      if (!user) return endSession();
      const credits = asNumber(answer.credits);
      Object.assign(jar.readState(), { user, credits });
      jar.persist();
      // After a restart the owner may not be known yet, so a good check looks it up.
      if (epoch.ownerKey() === null) await identity.refreshMcpOwner(since);
      epoch.assertUnmoved(since);
      return { user, credits, offline: false };
    } catch (error) {
      // Must come before the 401 test: this error carries status 401 as well, and would otherwise
      // end the session of the account that has just taken over.
      if (codeOf(error) === "ACCOUNT_CHANGED") throw error;
      if (statusOf(error) === 401) return endSession();
      // With no stored user there is nothing to show as offline, so the caller gets the error.
      if (!jar.readState().user) throw error;
      const offlineReason = {
        network: isNetworkFailure(error),
        status: statusOf(error),
        code: codeOf(error),
        message: messageOf(error),
      };
      logFailedCheck(offlineReason);
      return { ...cached(), offlineReason };
    }
  }

  async function requireSignedIn(): Promise<SignedInSession> {
    const current = await session();
    const { user, offline, offlineReason } = current;
    // A first sign-in under way also ends here, because the cached user is still null.
    if (!user) {
      throw new MiraboAuthError("请先使用手机号登录后再使用 AI 模型", {
        status: 401,
        code: "LOGIN_REQUIRED",
      });
    }
    // `user` is put in again because the check above narrows only the variable, not the field of
    // `current`.
    if (!offline) return { ...current, user };
    // The gateway refuses a bad key by itself, so a passing network fault sends nobody back to the sign-in form.
    if (offlineReason?.network) return { ...current, user, unverified: true };
    // A 503 saying 维护中 gives `登录校验没通过（HTTP 503）：维护中`. During a switch there is no reason, so only
    // the first words remain.
    const { status = 0, message = "" } = offlineReason ?? {};
    const text = `登录校验没通过${status ? `（HTTP ${status}）` : ""}${message ? `：${message}` : ""}`;
    throw new MiraboAuthError(text, {
      status,
      code: "AUTH_UNVERIFIED",
      hint: "请稍后重试；仍不行时退出登录，再重新登录一次",
    });
  }

  async function sendSms(phone: string): Promise<SmsSent> {
    const answer = await site.request("/api/image/auth/sms/send", {
      method: "POST",
      body: { phone: checkedPhone(phone) },
    });
    const note = givenText(fieldsOf(answer).note);
    return {
      ok: true,
      validTime: asNumber(fieldsOf(answer).validTime) || 300,
      interval: asNumber(fieldsOf(answer).interval) || 60,
      ...(note && { note }),
    };
  }

  /** Takes over what the sign-in answered, whole: user, balance and key are always those of the new cookies. */
  function settleSignIn(answer: Fields) {
    const user = publicUser(answer.user);
    const credits = asNumber(answer.credits);
    const secret = givenText(answer.imageApiKey).trim();
    // Set to null when no key came, so the former account's key cannot outlive the change.
    issuedKey = secret
      ? {
          secret,
          keyId: givenText(answer.imageKeyId),
          budget: asNumber(answer.imageKeyBudget),
          movedCredits: asNumber(answer.imageCreditsMerged) ?? 0,
        }
      : null;
    // Done before the user is checked: the new cookies are already in the jar, and the former user
    // must not stay beside them.
    Object.assign(jar.readState(), { user, credits });
    if (!user) {
      // The cookies are good even without a user, so they are saved and the next `session` can ask
      // whose they are.
      jar.persist();
      throw new MiraboAuthError("登录成功，但没有返回用户信息", { code: "BAD_RESPONSE" });
    }
    jar.writeState();
    return { user, credits };
  }

  async function verifySms(phone: string, code: string): Promise<LoginResult> {
    // Both inputs are checked before the switch begins, so a typing mistake leaves the current
    // session untouched.
    const checked = checkedPhone(phone);
    const digits = givenText(code).replace(/\s/g, "");
    if (!/^\d{4,8}$/.test(digits)) throw new MiraboAuthError("请输入收到的验证码", { code: "BAD_CODE" });

    const leavesOwner = identity.getMcpOwnerKey() !== null;
    const own = epoch.beginSwitch();
    try {
      // The old MCP session is closed while the old cookies are still in the jar, for the sign-in
      // below replaces them.
      if (leavesOwner) {
        await identity.closeMcpSession();
        // A newer switch may have begun during the wait; stopping here keeps this code from being
        // sent at all.
        epoch.assertUnmoved(own);
      }
      const reply = await site.request("/api/image/auth/sms/verify", {
        method: "POST",
        body: { phone: checked, code: digits },
      });
      const answer = isRecord(reply) ? reply : {};
      const { user, credits } = settleSignIn(answer);
      // User and cookies now belong together, so `session` may ask the site again while the owner
      // is still being looked up.
      epoch.endSwitch(own);
      await identity.refreshMcpOwner(own);
      epoch.assertUnmoved(own);
      return {
        user,
        credits,
        isNew: Boolean(answer.isNew),
        needsPassword: Boolean(answer.needsPassword),
        imageKeyId: givenText(answer.imageKeyId),
        imageKeyBudget: asNumber(answer.imageKeyBudget),
        imageCreditsMerged: asNumber(answer.imageCreditsMerged) ?? 0,
      };
    } finally {
      // Covers the failures, and runs a second time after a success. Passing `own` keeps an
      // overtaken sign-in from ending the newer one's switch.
      epoch.endSwitch(own);
    }
  }

  /** The local session ends whatever the site says; its failure is still reported. */
  async function logout(): Promise<AccountSession> {
    const own = epoch.beginSwitch();
    try {
      await site.request("/api/image/auth/logout", { method: "POST", body: {} });
    } finally {
      // If a sign-in began while the site was being told, the state is already that one's, and
      // clearing would wipe it out.
      if (epoch.current() === own) clear();
      epoch.endSwitch(own);
    }
    return signedOut();
  }

  async function updateAvatar(avatar: string) {
    const picture = givenText(avatar).trim();
    // An empty text passes both checks and is sent as an empty avatar.
    if (picture !== "" && !AVATAR_RE.test(picture)) {
      throw new MiraboAuthError("头像格式不支持，请选 PNG / JPG / WebP 图片", { code: "BAD_AVATAR" });
    }
    if (picture.length > AVATAR_MAX_CHARS) {
      throw new MiraboAuthError("头像太大了，请换一张小一点的图片", { code: "AVATAR_TOO_LARGE" });
    }
    const answer = await site.request("/api/image/profile/avatar", {
      method: "POST",
      body: { avatar: picture },
    });
    const user = publicUser(fieldsOf(answer).user);
    // Without a user in the answer the stored one stays as it is, and the caller gets back the
    // picture that was sent.
    if (user) {
      jar.readState().user = user;
      jar.writeState();
    }
    return { user, avatar: user ? user.avatar : picture };
  }

  return {
    session,
    requireSignedIn,
    sendSms,
    verifySms,
    logout,
    updateAvatar,
    ...createPromptQuota(site),
    clear,
    getMcpOwnerKey: identity.getMcpOwnerKey,
    issueMcpSession: identity.issueMcpSession,
    captureMcpSession: identity.captureMcpSession,
    onMcpAccountInvalidated: epoch.onInvalidated,
    sessionPath: jar.sessionPath,
    _cookieHeader: jar.cookieHeader,
    _readState: jar.readState,
    // A function, because `issuedKey` is replaced later; a plain property would stay at its first
    // null.
    _issuedImageKey: () => issuedKey,
    /** Differs whenever the account may have changed; null while it is changing. */
    _accountEpoch: () => (epoch.switching() ? null : epoch.current()),
  };
}

export type AuthService = ReturnType<typeof createAuthService>;
