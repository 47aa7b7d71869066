/*
 * Drives the auth service over real HTTP against the loopback site, checking both what the caller
 * gets and what the site received. A restart is played by a second service over the same data
 * folder, and site trouble by replacing a route. Races are made repeatable with `hold`: the test
 * waits for `reached`, changes the account, then calls `release`. Errors are matched by code and
 * status, because callers decide by these.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  type AccountSite,
  ANNA,
  BERT,
  sealedSecrets,
  startAccountSite,
  startAuth,
  temporaryFolder,
} from "./account-site.fixture";

const SIGNED_OUT = { user: null, credits: null, offline: false };
const ME = "GET /api/image/me";
const VERIFY = "POST /api/image/auth/sms/verify";
const LOGOUT = "POST /api/image/auth/logout";
const CHARGE = "POST /api/image/prompt/charge-quota";

async function signedIn(site: AccountSite, options?: Parameters<typeof startAuth>[1]) {
  const auth = startAuth(site, options);
  await auth.verifySms(ANNA, "1234");
  return auth;
}

test("a session lasts over a restart and ends with the sign-out", async () => {
  const site = await startAccountSite();
  const dataDir = temporaryFolder();
  const first = startAuth(site, { dataDir });
  // Spaces around the phone and inside the code are forgiven; the next check shows that the site
  // gets both without them.
  expect(await first.verifySms(` ${ANNA} `, "12 34")).toMatchObject({ user: { username: ANNA }, credits: 3 });
  // The sign-in is the last request but one, because the lookup of the account's owner follows it.
  expect(site.seen.at(-2)).toMatchObject({ body: { phone: ANNA, code: "1234" } });

  const second = startAuth(site, { dataDir });
  // The site sends the full number, but the session shows it masked. The 7 credits come from the
  // fresh check, not from the 3 stored at sign-in.
  expect(await second.session()).toMatchObject({
    user: { phone: "138****0001" },
    credits: 7,
    offline: false,
  });
  expect(site.seen.at(-2)?.headers).toMatchObject({
    "x-kelvo-tenant": "kelvo",
    cookie: `sid=${ANNA}; lang=zh`,
  });
  expect(await second.logout()).toEqual(SIGNED_OUT);
  expect(existsSync(second.sessionPath())).toBe(false);
  // A third service over the same folder shows that the sign-out also reached the disk.
  expect(await startAuth(site, { dataDir }).session()).toEqual(SIGNED_OUT);
});

// Dashes in a phone are not forgiven, unlike spaces in a code. Codes of 3 and 9 digits lie just
// outside the accepted 4 to 8.
test.each([
  ["138-0000-0001", "1234", "BAD_PHONE"],
  ["12800000001", "1234", "BAD_PHONE"],
  [ANNA, "123", "BAD_CODE"],
  [ANNA, "123456789", "BAD_CODE"],
])("nothing is sent for phone %s with code %s", async (phone, code, expected) => {
  const site = await startAccountSite();
  await expect(startAuth(site).verifySms(phone, code)).rejects.toMatchObject({ code: expected });
  // Not even a request to close the old session may go out for input that fails the check.
  expect(site.seen).toEqual([]);
});

test("a network that goes away keeps the user signed in and lets paid calls try", async () => {
  const site = await startAccountSite();
  const dataDir = temporaryFolder();
  const auth = await signedIn(site, { dataDir });
  site.goOffline();
  expect(await auth.session()).toMatchObject({
    user: { username: ANNA },
    offline: true,
    offlineReason: { network: true, code: "NETWORK" },
  });
  // The last known user is enough here, because the failure was the network's and not the site's
  // answer.
  expect(await auth.requireSignedIn()).toMatchObject({ unverified: true });
  expect(readFileSync(join(dataDir, "logs", "auth.log"), "utf8")).toMatch(
    /^\[.+Z\] \/api\/image\/me failed network=true status=0 code=NETWORK msg=无法连接 127/,
  );
  // This service has a new, empty folder. With no stored user to fall back on, the error itself
  // comes out.
  await expect(startAuth(site).session()).rejects.toMatchObject({ code: "NETWORK" });

  site.goOnline();
  // This hold is never released, so the first check can only end by its timeout of 1000. It also
  // uses up the hold, so the second check is answered normally.
  site.hold(ME);
  const slow = startAuth(site, { dataDir, timeout: 1000 });
  expect(await slow.session()).toMatchObject({ offlineReason: { network: true, code: "TIMEOUT" } });
  expect(await slow.session()).toMatchObject({ offline: false });
});

test("a site in trouble neither confirms a session nor ends it; a refusal ends it", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const check = site.routes[ME];
  // The site answered, so this is no network fault: the paid call is stopped, and the site's
  // status and words go into the message.
  site.routes[ME] = () => ({ status: 503, json: { error: { message: "维护中" } } });
  await expect(auth.requireSignedIn()).rejects.toMatchObject({
    code: "AUTH_UNVERIFIED",
    status: 503,
    message: "登录校验没通过（HTTP 503）：维护中",
  });
  // Status 200 alone proves nothing; a body that is not a JSON object counts as a failed check.
  site.routes[ME] = () => ({ text: "<html>维护中</html>" });
  await expect(auth.requireSignedIn()).rejects.toMatchObject({ code: "AUTH_UNVERIFIED" });
  // The redirect is reported as it is. Following it would end in a 404 from the site.
  site.routes[ME] = () => ({ status: 302, headers: { location: "/elsewhere" } });
  expect(await auth.session()).toMatchObject({ offlineReason: { network: false, code: "HTTP_302" } });
  // A network's own login page can answer 401 in HTML. That must not sign the user out, so it
  // passes as an unverified session, like a lost network.
  site.routes[ME] = () => ({ status: 401, text: "<html>请先登录本网络</html>" });
  expect(await auth.requireSignedIn()).toMatchObject({ user: { username: ANNA }, unverified: true });
  site.routes[ME] = check;
  expect(await auth.requireSignedIn()).toMatchObject({ user: { username: ANNA }, offline: false });

  // A proper answer that names no user is the site's word that the session is over, so the stored
  // file goes as well.
  site.routes[ME] = () => ({ json: { user: null } });
  await expect(auth.requireSignedIn()).rejects.toMatchObject({ code: "LOGIN_REQUIRED", status: 401 });
  expect(existsSync(auth.sessionPath())).toBe(false);
});

test("without an account, a paid call beside the start's own check hears that it needs one", async () => {
  const site = await startAccountSite();
  const auth = startAuth(site);
  const slow = site.hold(ME);
  const check = auth.session();
  await slow.reached;
  // The hold is used up by the first check, so this one is not held. Ending a session that does
  // not exist must not move the epoch, or one of the two would hear ACCOUNT_CHANGED instead of
  // LOGIN_REQUIRED.
  const paidCall = auth.requireSignedIn();
  slow.release();
  expect(await check).toEqual(SIGNED_OUT);
  await expect(paidCall).rejects.toMatchObject({ code: "LOGIN_REQUIRED" });
});

test("an answer for the account that was left changes nothing", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  // The late answer also renews ANNA's cookie, so taking it over after the sign-out would quietly
  // sign her in again.
  const renewed = { "set-cookie": `sid=${ANNA}; Max-Age=999999` };
  site.routes[ME] = () => ({ headers: renewed, json: { user: { username: ANNA } } });

  const beforeLogout = site.hold(ME);
  const check = auth.session();
  await beforeLogout.reached;
  await auth.logout();
  beforeLogout.release();
  await expect(check).rejects.toMatchObject({ code: "ACCOUNT_CHANGED", status: 401 });
  expect(auth._cookieHeader()).toBe("");
  expect(existsSync(auth.sessionPath())).toBe(false);

  await auth.verifySms(ANNA, "1234");
  // The same race with another account in place of a sign-out: BERT's user and cookie must both
  // survive ANNA's late answer.
  const beforeSwitch = site.hold(ME);
  const lateCheck = auth.session();
  await beforeSwitch.reached;
  await auth.verifySms(BERT, "1234");
  beforeSwitch.release();
  await expect(lateCheck).rejects.toMatchObject({ code: "ACCOUNT_CHANGED" });
  expect(auth._readState().user?.username).toBe(BERT);
  expect(auth._cookieHeader()).toContain(`sid=${BERT}`);
});

test("while an account is changing nobody passes the gate, and the newest change wins", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const first = site.hold(VERIFY);
  const overtaken = auth.verifySms(ANNA, "1234");
  await first.reached;
  // During a switch the session comes from the cache without asking the site, so the credits are
  // still the 3 of the sign-in and not the 7 of a check.
  expect(await auth.session()).toEqual({ user: expect.anything(), credits: 3, offline: true });
  // No check was made, so there is no reason to tell: the message stays bare and the status is 0.
  await expect(auth.requireSignedIn()).rejects.toMatchObject({ message: "登录校验没通过", status: 0 });

  const second = site.hold(VERIFY);
  const winner = auth.verifySms(BERT, "1234");
  await second.reached;
  first.release();
  await expect(overtaken).rejects.toMatchObject({ code: "ACCOUNT_CHANGED" });
  // The overtaken sign-in has finished by now, but its clean-up must not end the switch that the
  // newer one still has open.
  await expect(auth.requireSignedIn()).rejects.toMatchObject({ code: "AUTH_UNVERIFIED" });
  second.release();
  await winner;
  expect(await auth.requireSignedIn()).toMatchObject({ user: { username: BERT } });
});

test("a sign-out without network is local and still reported", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  site.goOffline();
  await expect(auth.logout()).rejects.toMatchObject({ code: "NETWORK" });
  // The caller hears of the failure, yet user and file are gone, so a sign-out works on a machine
  // without network.
  expect(auth._readState().user).toBeNull();
  expect(existsSync(auth.sessionPath())).toBe(false);
});

test("a sign-in without a user leaves no other account's user beside its cookies", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const answer = site.routes[VERIFY];
  // The cookies of the real answer are kept and only the user is dropped, so the jar now holds
  // BERT's cookies.
  site.routes[VERIFY] = (request) => ({ ...answer(request), json: {} });
  await expect(auth.verifySms(BERT, "1234")).rejects.toMatchObject({ code: "BAD_RESPONSE" });
  expect(auth._readState().user).toBeNull();
  // The failed sign-in still left valid cookies, so the next check finds out whose they are.
  expect(await auth.session()).toMatchObject({ user: { username: BERT } });
});

test("the key of the sign-in is held until the session ends", async () => {
  const site = await startAccountSite();
  const answer = site.routes[VERIFY];
  const withKey = { user: { username: ANNA }, imageApiKey: " sk-1 ", imageKeyId: "k1", imageKeyBudget: 4 };
  site.routes[VERIFY] = (request) => ({ ...answer(request), json: withKey });
  const auth = await signedIn(site);
  // The key is trimmed, and a missing count of merged credits becomes 0.
  expect(auth._issuedImageKey()).toEqual({ secret: "sk-1", keyId: "k1", budget: 4, movedCredits: 0 });
  expect(readFileSync(auth.sessionPath(), "utf8")).not.toContain("sk-1");
  site.routes[LOGOUT] = () => ({ status: 500, json: {} });
  await expect(auth.logout()).rejects.toMatchObject({ message: "登录服务请求失败（HTTP 500）" });
  // The site refused the sign-out with a 500, and the key is forgotten all the same.
  expect(auth._issuedImageKey()).toBeNull();
});

test("the avatar is checked before it is sent and kept for offline days", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const png = "data:image/png;base64,AAAA";
  await expect(auth.updateAvatar("data:image/gif;base64,AAAA")).rejects.toMatchObject({ code: "BAD_AVATAR" });
  // Padding with `A` keeps the picture in a valid format, so only its length can be the reason for
  // the refusal.
  await expect(auth.updateAvatar(png.padEnd(716_801, "A"))).rejects.toMatchObject({
    code: "AVATAR_TOO_LARGE",
  });
  site.routes["POST /api/image/profile/avatar"] = ({ body }) => ({
    json: { user: { username: ANNA, ...body } },
  });
  expect((await auth.updateAvatar(png)).avatar).toBe(png);
  site.goOffline();
  // The picture comes from the stored user, since the site cannot be asked.
  expect((await auth.session()).user?.avatar).toBe(png);
});

const receipt = { source: "quota", paid: true, bucket: "tokens", units: 1, chargeId: "c1" };

test.each([
  ["a lost connection", { broken: true }],
  ["a failing site", { status: 502, json: {} }],
])("the fee is asked for once more after %s", async (_, trouble) => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  // Each call takes the next reply: first the trouble, then the receipt. A third attempt would
  // find none.
  const replies = [trouble, { json: receipt }];
  site.routes[CHARGE] = () => replies.shift()!;
  expect(await auth.chargePromptQuota("r1", "提示词优化（图片）", "sk-1")).toEqual(receipt);
  const [first, second] = site.seen.filter(({ route }) => route === CHARGE);
  // The repeat must equal the first attempt, for one that differed could be taken for a second
  // fee.
  expect(second.body).toEqual(first.body);
  expect(second.headers).toMatchObject({ authorization: "Bearer sk-1", cookie: `sid=${ANNA}; lang=zh` });
});

test.each([
  [
    { status: 402, json: { error: "额度不足", code: "NO_QUOTA" } },
    { status: 402, code: "NO_QUOTA" },
  ],
  [
    { status: 404, json: {} },
    { code: "HTTP_404", message: "服务端尚未开放此额度服务，请稍后重试" },
  ],
  [{ json: { ...receipt, paid: false } }, { code: "QUOTA_RECEIPT" }],
  [{ json: { ...receipt, chargeId: undefined } }, { code: "QUOTA_RECEIPT" }],
  [{ text: "ok" }, { code: "QUOTA_RECEIPT" }],
])("a refused or unclear fee is final: %j", async (reply, error) => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  site.routes[CHARGE] = () => reply;
  await expect(auth.chargePromptQuota("r1", "x", "sk-1")).rejects.toMatchObject(error);
  // A repeat might charge twice, so even a 200 without a usable receipt is not tried again.
  expect(site.count(CHARGE)).toBe(1);
});

test("a refusal that repeats the key is told without it", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const key = "team_key.Ab12-cd34";
  sealedSecrets().seal(key);
  // The site repeats the key in two places, inside the message and as a field of its own; both
  // must be cleared.
  site.routes[CHARGE] = ({ headers }) => ({
    status: 403,
    json: { error: `令牌${headers.authorization}无效`, key },
  });
  const failure = await auth.chargePromptQuota("r1", "x", key).catch((error) => error);
  expect(failure).toMatchObject({ message: expect.stringMatching(/^令牌.*无效$/), status: 403 });
  expect(JSON.stringify([failure.message, failure.details])).not.toContain(key);
});

test("a refund counts only when the site says so", async () => {
  const site = await startAccountSite();
  const auth = await signedIn(site);
  const refund = { source: "quota", chargeId: "c1", refundedUnits: 1 };
  // Only the first reply counts as a refund. The second is still pending and the third names
  // another charge, though both have status 200.
  const replies = [refund, { ...refund, status: "pending_review" }, { ...refund, chargeId: "c2" }];
  site.routes[`${CHARGE}/refund`] = () => ({ json: replies.shift() });
  expect(await auth.refundPromptQuota("c1", "sk-1")).toEqual(refund);
  await expect(auth.refundPromptQuota("c1", "sk-1")).rejects.toMatchObject({ code: "QUOTA_RECEIPT" });
  await expect(auth.refundPromptQuota("c1", "sk-1")).rejects.toMatchObject({ code: "QUOTA_RECEIPT" });
});
