/*
 * Tests which account outside agents may work for, through the auth service and a simulated
 * account site. Signing in confirms an owner, and the tests then change the account, spoil an
 * answer or cut the network to see whether the owner key, the tickets and the billing scopes
 * survive. Requests held at the site fix the order of events: reached says that a request has
 * arrived, release lets its answer go.
 */
import { expect, test, vi } from "vitest";
import { ANNA, BERT, startAccountSite, startAuth } from "./account-site.fixture";

const IDENTITY = "GET /api/image/mcp/identity";
const TICKET = "POST /api/image/mcp/session";
const ownerOf = (phone: string) => `kelvo:u${phone}`;

/**
 * Starts with ANNA signed in. The listener is added only afterwards, so left counts just the
 * invalidations that a test causes itself.
 */
async function start() {
  const site = await startAccountSite();
  const auth = startAuth(site);
  await auth.verifySms(ANNA, "1234");
  const left = vi.fn();
  const unsubscribe = auth.onMcpAccountInvalidated(left);
  return { site, auth, left, unsubscribe };
}
const EXPIRES_AT = Date.now() + 60_000;
/**
 * Eleven repeats give 44 characters, cut to the 43 that a valid ticket must have; the pattern
 * includes both the hyphen and the underscore of base64url.
 */
const ticketFor = (phone: string) => ({
  tenant: "kelvo",
  uid: `u${phone}`,
  ticket: "A-_9".repeat(11).slice(0, 43),
  expiresAt: EXPIRES_AT,
});

test("a change of account closes the cloud session that is left and names the new owner", async () => {
  const { site, auth, left, unsubscribe } = await start();
  // The listeners are a Set, so adding the same function again has no effect and one change still
  // calls it once.
  auth.onMcpAccountInvalidated(left);
  expect(auth.getMcpOwnerKey()).toBe(ownerOf(ANNA));
  const verify = site.hold("POST /api/image/auth/sms/verify");
  const change = auth.verifySms(BERT, "1234");
  // From here the switch is in progress and its answer is held back, so the next checks see the
  // state between two accounts.
  await verify.reached;
  // The old session must be closed with ANNA's cookies, before BERT's sign-in can replace them.
  expect(site.seen.find(({ route }) => route.startsWith("DELETE"))?.phone).toBe(ANNA);
  expect(auth.getMcpOwnerKey()).toBeNull();
  await expect(auth.issueMcpSession()).rejects.toThrow("Kelvo Design 账号正在切换");
  verify.release();
  await change;
  expect(auth.getMcpOwnerKey()).toBe(ownerOf(BERT));
  expect(left).toHaveBeenCalledTimes(1);
  // Unsubscribing passes on the result of Set.delete: true while the listener was there, false
  // afterwards.
  expect([unsubscribe(), unsubscribe()]).toEqual([true, false]);
  await auth.logout();
  expect(left).toHaveBeenCalledTimes(1);
});

test("an identity that the site does not confirm is no owner", async () => {
  const { site, auth } = await start();
  const answers = [
    { tenant: "web", uid: "u1" },
    { tenant: "kelvo", uid: "" },
    { tenant: "kelvo", uid: "u".repeat(129) },
  ];
  // The sign-in itself succeeds each time; only the owner stays unknown, because refreshMcpOwner
  // swallows the failure.
  for (const answer of answers) {
    site.routes[IDENTITY] = () => ({ json: answer });
    await auth.verifySms(BERT, "1234");
    expect(auth.getMcpOwnerKey()).toBeNull();
  }
  // 128 characters is the longest uid accepted, one less than in the refused answer above. A
  // session check is enough to find the owner, without a new sign-in.
  site.routes[IDENTITY] = () => ({ json: { tenant: "kelvo", uid: "u".repeat(128) } });
  await auth.session();
  expect(auth.getMcpOwnerKey()).toBe(`kelvo:${"u".repeat(128)}`);
});

// Each fault spoils one field of a good ticket. The expiry in text has the right digits but is
// refused, since Number.isFinite doesn't convert strings.
test.each([
  ["too short", { ticket: "A".repeat(42) }],
  ["no base64url", { ticket: `${"A".repeat(42)}+` }],
  ["dated in text", { expiresAt: String(EXPIRES_AT) }],
  ["over", { expiresAt: EXPIRES_AT - 120_000 }],
])("a ticket that is %s ends the agents' access", async (_, fault) => {
  const { site, auth, left } = await start();
  site.routes[TICKET] = () => ({ json: ticketFor(ANNA) });
  expect(await auth.issueMcpSession()).toEqual(ticketFor(ANNA));
  expect(left).not.toHaveBeenCalled();
  site.routes[TICKET] = () => ({ json: { ...ticketFor(ANNA), ...fault } });
  await expect(auth.issueMcpSession()).rejects.toThrow("Kelvo Design MCP 会话返回无效");
  // An invalid ticket is thrown with status 401 and therefore counts as a refusal, which
  // invalidates the account.
  expect(left).toHaveBeenCalledTimes(1);
  expect(auth.getMcpOwnerKey()).toBeNull();
});

test("a scope pays with its own account's key and dies with any change of account", async () => {
  const { site, auth } = await start();
  expect(() => auth.captureMcpSession(ownerOf(BERT))).toThrow("MCP 账号已退出或切换");
  const scope = auth.captureMcpSession(ownerOf(ANNA));
  expect(await scope.credential()).toEqual({ key: `sk-desktop-${ANNA}`, baseUrl: `${site.url}/v1` });

  const keys = site.hold("POST /api/image/keys/desktop");
  const late = scope.credential();
  // The identity check has passed by now and only the key is outstanding, so the check after the
  // key's arrival is what must catch the switch.
  await keys.reached;
  await auth.verifySms(BERT, "1234");
  keys.release();
  await expect(late).rejects.toMatchObject({ code: "ACCOUNT_CHANGED" });
  // The owner key is ANNA's again, but the epoch has moved on and the old scope stays dead.
  await auth.verifySms(ANNA, "1234");
  expect(() => scope.assertCurrent()).toThrow("Kelvo Design 账号已切换");
  await expect(scope.verify()).rejects.toMatchObject({ code: "ACCOUNT_CHANGED" });
  expect(auth.getMcpOwnerKey()).toBe(ownerOf(ANNA));
});

test("a refusal ends the scope; a network fault does not", async () => {
  const { site, auth, left } = await start();
  const scope = auth.captureMcpSession(ownerOf(ANNA));
  // A network failure has no 401 status, so the owner remains and the same scope can be tried
  // again.
  site.goOffline();
  await expect(scope.verify()).rejects.toMatchObject({ code: "NETWORK" });
  site.goOnline();
  // A secret of blanks is trimmed to nothing and answered with 403, which doesn't end the
  // account's access either.
  site.routes["POST /api/image/keys/desktop"] = () => ({ json: { secret: " " } });
  await expect(scope.credential()).rejects.toMatchObject({ code: "ACCOUNT_QUOTA_REQUIRED", status: 403 });
  expect(left).not.toHaveBeenCalled();
  site.routes[IDENTITY] = () => ({ status: 401, json: { error: "已退出" } });
  await expect(scope.verify()).rejects.toThrow("已退出");
  expect(left).toHaveBeenCalledTimes(1);
  expect(auth.getMcpOwnerKey()).toBeNull();
});

test("another gateway has no owners", async () => {
  const site = await startAccountSite();
  const other = await startAccountSite();
  const auth = startAuth(site, { baseUrl: `${other.url}/v1/` });
  await auth.verifySms(ANNA, "1234");
  expect(auth.getMcpOwnerKey()).toBeNull();
  expect(() => auth.captureMcpSession(ownerOf(ANNA))).toThrow("MCP 账号已退出或切换");
  await expect(auth.issueMcpSession()).rejects.toMatchObject({ code: "MCP_ACCOUNT_UNVERIFIED" });
  // The site that isn't addressed gets no request at all, neither for the sign-in nor for an
  // identity.
  expect(site.seen).toEqual([]);
});
