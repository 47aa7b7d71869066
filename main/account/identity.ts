/*
 * Finds out which account of the site is signed in and lets outside agents act for it, with
 * session tickets or with billing scopes. The confirmed owner key lives in the epoch object, whose
 * counter moves at every change of account. Each operation notes the counter and the cookies at
 * its start, waits for the site and compares the counter before using the answer. A 401 for the
 * account still current invalidates it, and with it all scopes bound to that epoch.
 */
import { fieldsOf, isRecord } from "../../common/values";
import type { BillingScope } from "../gateway/types";
import type { CookieJar } from "./cookie-jar";
import type { AccountEpoch } from "./epoch";
import { accountChanged, MiraboAuthError, statusOf } from "./errors";
import { givenText } from "./site";
import { KELVO_TENANT, type SiteRequestOptions, type SiteRequests } from "./site-requests";

const IDENTITY_PATH = "/api/image/mcp/identity";
const SESSION_PATH = "/api/image/mcp/session";
const DESKTOP_KEY_PATH = "/api/image/keys/desktop";
const IDENTITY_TIMEOUT = 7000;
const DESKTOP_KEY_TIMEOUT = 25_000;
const CLOSE_TIMEOUT = 2500;

/**
 * Built only from an answer that issueMcpSession has checked; expiresAt is a time in milliseconds,
 * comparable with now().
 */
export interface McpSessionTicket {
  ticket: string;
  tenant: typeof KELVO_TENANT;
  uid: string;
  expiresAt: number;
}

export interface McpBillingScope extends BillingScope {
  ownerKey: string;
}

const unverified = (message: string) =>
  new MiraboAuthError(message, { status: 401, code: "MCP_ACCOUNT_UNVERIFIED" });
const ownerGone = () => accountChanged("MCP 账号已退出或切换");

/**
 * Turns an answer with the expected tenant and uid u1 into kelvo:u1. Another tenant leaves the uid
 * empty, which fails the pattern just as a malformed uid does, so both end in the same 401.
 */
function ownerOf(answer: unknown): string {
  const uid = isRecord(answer) && answer.tenant === KELVO_TENANT ? givenText(answer.uid) : "";
  if (!/^[\w-]{1,128}$/.test(uid)) throw unverified("Kelvo Design MCP 登录状态无效，请重新登录");
  return `kelvo:${uid}`;
}

/**
 * Whose account outside agents work for. Every request carries the cookies of the moment in which its operation
 * began, and leaves the jar alone.
 */
export function createAccountIdentity({
  jar,
  epoch,
  site,
  now,
}: {
  jar: CookieJar;
  epoch: AccountEpoch;
  site: SiteRequests;
  now: () => number;
}) {
  /** Owners exist only on the default gateway. */
  const onDefaultSite = () => site.origin() === site.defaultOrigin;
  // Null means that no owner can be named now: a switch is running, the gateway is another one, or
  // the site has confirmed nobody yet.
  const getMcpOwnerKey = () => (epoch.switching() || !onDefaultSite() ? null : epoch.ownerKey());

  // Reads the cookies when it is called, so callers take the options before their first wait;
  // taken later, they could belong to the next account.
  function requestOptions(): SiteRequestOptions {
    if (!onDefaultSite()) throw unverified(`云端 MCP 仅支持 ${site.host} 账号`);
    return {
      cookie: jar.cookieHeader(),
      origin: site.defaultOrigin,
      keepJar: true,
      timeout: IDENTITY_TIMEOUT,
    };
  }

  /** A refusal for the account of that epoch ends what outside agents may do. */
  function refused(error: unknown, since: number) {
    // The epoch is compared first, so that a late 401 for the previous account can't sign out the
    // one that followed it.
    if (epoch.current() === since && statusOf(error) === 401) epoch.invalidate();
  }

  /** Never fails: without an owner the next session check tries again. */
  async function refreshMcpOwner(since = epoch.current()) {
    // During a switch the jar may hold cookies of either account, so no owner is looked up.
    if (epoch.switching() || !onDefaultSite()) return;
    try {
      const answer = await site.request(IDENTITY_PATH, requestOptions());
      // Must come before holdOwner, or an answer for the old account would name the owner of the
      // new one.
      epoch.assertUnmoved(since);
      epoch.holdOwner(ownerOf(answer));
    } catch (error) {
      // Without a confirmed owner there is nothing to withdraw, and moving the epoch would only
      // fail other work in progress.
      if (epoch.ownerKey() !== null) refused(error, since);
    }
  }

  async function issueMcpSession(): Promise<McpSessionTicket> {
    if (epoch.switching()) throw accountChanged("Kelvo Design 账号正在切换");
    const since = epoch.current();
    // Stands outside the try block: the 401 thrown for another gateway is no refusal by the site
    // and must not invalidate the account.
    const options = requestOptions();
    try {
      const answer = await site.request(SESSION_PATH, { ...options, method: "POST", body: {} });
      epoch.assertUnmoved(since);
      const owner = ownerOf(answer);
      const { ticket, expiresAt, uid } = fieldsOf(answer);
      // The ticket needs exactly 43 base64url characters and an expiry that is a real number later
      // than now; a number in text fails.
      const valid =
        /^[\w-]{43}$/.test(givenText(ticket)) && Number.isFinite(expiresAt) && Number(expiresAt) > now();
      if (!valid) throw unverified("Kelvo Design MCP 会话返回无效");
      // The owner is held only after the ticket has passed. If it differs from the one held
      // before, holdOwner moves the epoch and older scopes end.
      epoch.holdOwner(owner);
      return {
        ticket: givenText(ticket),
        tenant: KELVO_TENANT,
        uid: String(uid),
        expiresAt: Number(expiresAt),
      };
    } catch (error) {
      if (epoch.ownerKey() !== null) refused(error, since);
      throw error;
    }
  }

  /** Ends the cloud session of the account that is being left. */
  async function closeMcpSession() {
    try {
      // Has to be called while the jar still holds the cookies of the account that is left. On
      // another gateway requestOptions throws inside the try block and nothing is sent.
      await site.request(SESSION_PATH, { ...requestOptions(), method: "DELETE", timeout: CLOSE_TIMEOUT });
    } catch {
      // It runs out by itself.
    }
  }

  /** Binds one outside agent's job to the current account; any change of the account ends the scope for good. */
  function captureMcpSession(ownerKey: string): McpBillingScope {
    const since = epoch.current();
    // The epoch catches a switch away and back, where the owner key would be equal again; the key
    // comparison catches an empty or foreign owner and a changed gateway.
    function assertCurrent() {
      epoch.assertUnmoved(since);
      if (!ownerKey || ownerKey !== getMcpOwnerKey()) throw ownerGone();
    }
    assertCurrent();
    // The scope keeps these cookies for all its requests, so a later sign-in can't make it pay
    // from another account.
    const options = requestOptions();

    async function verify() {
      try {
        assertCurrent();
        const answer = await site.request(IDENTITY_PATH, options);
        // The account may have changed during the request, so the first check alone isn't enough.
        assertCurrent();
        if (ownerOf(answer) !== ownerKey) throw ownerGone();
        return true;
      } catch (error) {
        // A 401 from the site or an answer naming another owner ends the access. A network failure
        // has status 0 and leaves the scope usable.
        refused(error, since);
        throw error;
      }
    }

    async function credential() {
      // Confirms the owner with the site before each key request, so a key isn't fetched for a
      // session that has ended.
      await verify();
      const answer = await site.request(DESKTOP_KEY_PATH, {
        ...options,
        method: "POST",
        body: {},
        timeout: DESKTOP_KEY_TIMEOUT,
      });
      // Withholds a key that arrives after a change of account.
      assertCurrent();
      // A missing, blank or non-text secret becomes an empty key and gives the quota error. Its
      // status 403 doesn't invalidate the account.
      const key = isRecord(answer) ? givenText(answer.secret).trim() : "";
      if (key === "") {
        throw new MiraboAuthError("未取得当前 Kelvo Design 账号的额度凭据", {
          status: 403,
          code: "ACCOUNT_QUOTA_REQUIRED",
        });
      }
      return { key, baseUrl: `${site.defaultOrigin}/v1` };
    }

    return { ownerKey, assertCurrent, verify, credential };
  }

  return { getMcpOwnerKey, refreshMcpOwner, issueMcpSession, closeMcpSession, captureMcpSession };
}
