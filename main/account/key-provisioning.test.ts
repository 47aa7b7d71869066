/*
 * Runs `ensureKey` against a local test site and a configuration in a temporary folder, then
 * compares where the keys ended up: in the pool, on an account's shelf or among the orphans.
 * `start` joins one site, one sign-in state and one configuration, and `makeOlder` changes the
 * routes so that the desktop key is refused with 404 and the key list has to serve. Tests about
 * account switches hold a route, wait until the request has reached it, change the account and
 * then release it; in another order the switch would not fall inside the request.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createConfiguration } from "../gateway/config";
import type { ConfigPatch } from "../gateway/types";
import {
  type AccountSite,
  ANNA,
  BERT,
  desktopKeyOf,
  sealedSecrets,
  startAccountSite,
  startAuth,
  temporaryFolder,
} from "./account-site.fixture";
import { createPointsService } from "./points-service";

const DESKTOP = "POST /api/image/keys/desktop";
const KEYS = "GET /api/image/keys";
const CREATE = "POST /api/image/keys";

/**
 * The pool is written before the points service exists, so `ensureKey` meets it like a
 * configuration left by an earlier run. Without `pool` nothing is written beforehand.
 */
async function start({ pool, env = {} }: { pool?: ConfigPatch; env?: NodeJS.ProcessEnv } = {}) {
  const site = await startAccountSite();
  const userData = temporaryFolder();
  const secrets = sealedSecrets();
  const defaultBaseUrl = `${site.url}/v1`;
  const config = createConfiguration({
    userData,
    mediaDir: "",
    secrets,
    defaultBaseUrl,
    defaultMossBaseUrl: defaultBaseUrl,
    keyConcurrency: 0,
    keyRank: () => 0,
    env,
  });
  if (pool) config.writeConfig(pool);
  const auth = startAuth(site);
  const points = createPointsService({ auth, config, defaultBaseUrl });
  // Picks the four fields that say who holds which key. It calls `readConfig` anew each time, so a
  // result taken before a step can be compared with one taken after it.
  const keys = () => {
    const { apiKeys, accountKeys, orphanKeys, accountKeyOwner } = config.readConfig();
    return { apiKeys, accountKeys, orphanKeys, accountKeyOwner };
  };
  return {
    site,
    auth,
    points,
    config,
    keys,
    file: () => readFileSync(join(userData, "mirabo.json"), "utf8"),
  };
}

/** A site without desktop keys; it lists those of which it knows the first characters. */
function makeOlder(site: AccountSite, listed: Record<string, string>) {
  // Eleven characters is the length that the provisioning code compares: `sk-mine-0001-x` is
  // listed as `sk-mine-000`. Keys used with this helper must differ within that length, or one
  // would pass for another.
  const keys = Object.entries(listed).map(([id, key]) => ({ id, prefix: key.slice(0, 11) }));
  site.routes[DESKTOP] = () => ({ status: 404, json: {} });
  site.routes[KEYS] = () => ({ json: { keys } });
  // The whole bearer token has to match here, not just its first characters. For an unlisted key
  // `keyId` is undefined, so a revoked key cannot be taken for one of the account's own.
  site.routes["GET /v1/credits"] = ({ headers }) => ({
    json: { keyId: Object.keys(listed).find((id) => headers.authorization === `Bearer ${listed[id]}`) },
  });
  site.routes[CREATE] = ({ phone }) => ({ json: { secret: `sk-new-${phone}`, key: { id: `new-${phone}` } } });
}

test("two accounts on one machine: each finds its own key, and no key is lost", async () => {
  const { auth, points, keys } = await start({ pool: { apiKeys: ["sk-found"] } });
  // Nobody is signed in yet, so no key is requested and the configured one is merely reported,
  // without proof of whose it is.
  expect(await points.ensureKey()).toMatchObject({ account: "", unverified: true, ownsKey: true });
  await auth.verifySms(ANNA, "1234");
  expect(await points.ensureKey()).toEqual({
    ok: true,
    created: true,
    adopted: true,
    switched: true,
    keyId: `id-${ANNA}`,
    ownsKey: true,
    account: ANNA,
    budget: 5,
    movedCredits: 2,
    mergedKeys: 1,
  });
  await auth.verifySms(BERT, "1234");
  await points.ensureKey();
  // `sk-found` had no owner, so it became an orphan when ANNA's key came in. ANNA's key did have
  // one, so the switch to BERT leaves it on ANNA's shelf, and once, although pool and shelf both
  // held it.
  expect(keys()).toEqual({
    apiKeys: [desktopKeyOf(BERT)],
    accountKeys: { [ANNA]: [desktopKeyOf(ANNA)], [BERT]: [desktopKeyOf(BERT)] },
    orphanKeys: ["sk-found"],
    accountKeyOwner: BERT,
  });
});

test("keys that the user added stay in the file when the desktop key takes their place", async () => {
  const pool = { apiKeys: ["sk-added", desktopKeyOf(ANNA)], accountKeys: { [ANNA]: ["sk-shelf"] } };
  const { auth, points, keys } = await start({ pool: { ...pool, accountKeyOwner: ANNA } });
  await auth.verifySms(ANNA, "1234");
  await points.ensureKey();
  // Pool and shelf are joined to `sk-added`, the desktop key and `sk-shelf`. The desktop key is
  // taken out because it is the new pool, and the other two become orphans in that order.
  expect(keys()).toMatchObject({ apiKeys: [desktopKeyOf(ANNA)], orphanKeys: ["sk-added", "sk-shelf"] });
});

test("keys of the environment are never written", async () => {
  const { auth, points, keys, file } = await start({ env: { KELVO_MIRABO_KEY: "sk-env" } });
  await auth.verifySms(ANNA, "1234");
  await points.ensureKey();
  expect(keys()).toMatchObject({ apiKeys: [desktopKeyOf(ANNA)], orphanKeys: [] });
  // The check above covers two fields; searching the whole text of the file also covers the
  // others.
  expect(file()).not.toContain(sealedSecrets().seal("sk-env"));
});

test("the key of the sign-in is used without asking, unless the user insists", async () => {
  const { site, auth, points, keys } = await start();
  const verify = "POST /api/image/auth/sms/verify";
  const answer = site.routes[verify];
  // Whatever else the usual answer carries is kept for the sign-in; just its JSON is replaced, to
  // hand over a key along with the user.
  site.routes[verify] = (request) => ({
    ...answer(request),
    json: { user: { username: ANNA }, imageApiKey: "sk-issued", imageKeyId: "k1" },
  });
  await auth.verifySms(ANNA, "1234");
  expect(await points.ensureKey()).toMatchObject({ keyId: "k1", created: false, mergedKeys: 0 });
  expect(site.count(DESKTOP)).toBe(0);
  // `force` skips the key of the sign-in, so the site is asked after all and its desktop key takes
  // the place of `sk-issued`.
  await points.ensureKey({ force: true });
  expect(keys().apiKeys).toEqual([desktopKeyOf(ANNA)]);
});

test.each([
  ["no network", (site: AccountSite) => site.goOffline(), "NETWORK"],
  ["a site in trouble", (site: AccountSite) => (site.routes[DESKTOP] = () => ({ status: 503 })), "HTTP_503"],
  [
    "no key in the answer",
    (site: AccountSite) => (site.routes[DESKTOP] = () => ({ json: {} })),
    "BAD_RESPONSE",
  ],
])("with %s the keys stay as they are", async (_, happen, code) => {
  const { site, auth, points, keys } = await start({ pool: { apiKeys: ["sk-1"], accountKeyOwner: ANNA } });
  await auth.verifySms(ANNA, "1234");
  const before = keys();
  happen(site);
  // `sk-1` already belongs to ANNA, so `ownsKey` stays true through the failure. None of these
  // failures is a 404, so the key list is not tried either.
  expect(await points.ensureKey()).toMatchObject({ unverified: true, ownsKey: true, error: { code } });
  expect(keys()).toEqual(before);
});

test.each([DESKTOP, KEYS])("a switch during %s stores nobody's key for somebody else", async (route) => {
  const { site, auth, points, keys } = await start({ pool: { apiKeys: ["sk-1"], accountKeyOwner: "x" } });
  await auth.verifySms(ANNA, "1234");
  // The empty list matters: if the switch went unnoticed, no local key would fit and a new one
  // would be made, which the count of `CREATE` at the end would show.
  if (route === KEYS) makeOlder(site, {});
  const before = keys();
  const wait = site.hold(route);
  const provisioning = points.ensureKey();
  await wait.reached;
  await auth.verifySms(BERT, "1234");
  wait.release();
  await expect(provisioning).rejects.toThrow("账号已切换，请重新获取额度");
  expect(keys()).toEqual(before);
  expect(site.count(CREATE)).toBe(0);
});

test("a sign-in under way is nobody's moment to take a key", async () => {
  const { site, auth, points } = await start();
  await auth.verifySms(ANNA, "1234");
  const wait = site.hold("POST /api/image/auth/sms/verify");
  const change = auth.verifySms(BERT, "1234");
  await wait.reached;
  await expect(points.ensureKey()).rejects.toThrow("账号已切换");
  wait.release();
  await change;
  // The rejected call before this one must not block the queue: a later call runs as usual once
  // the sign-in is complete.
  expect(await points.ensureKey()).toMatchObject({ account: BERT });
});

test("calls at the same moment run one after the other", async () => {
  const { site, auth, points } = await start();
  await auth.verifySms(ANNA, "1234");
  const wait = site.hold(DESKTOP);
  const calls = [points.ensureKey(), points.ensureKey({ force: true })];
  await wait.reached;
  // The first call is still held at the site, so a count of one shows that the second has not
  // started its request.
  expect(site.count(DESKTOP)).toBe(1);
  wait.release();
  expect(await Promise.all(calls)).toMatchObject([{ adopted: true }, { adopted: true }]);
  expect(site.count(DESKTOP)).toBe(2);
});

const [mine, spare, revoked] = ["sk-mine-0001-x", "sk-spare-002-x", "sk-gone-0003-x"];

// The columns are the starting pool, the expected pool and the expected orphans. `mine` and
// `spare` are on the site's list and `revoked` is not, so in each case `revoked` ends among the
// orphans if it was there at all.
test.each([
  ["keeps a key that is still listed", { apiKeys: [mine, spare], accountKeyOwner: ANNA }, [mine, spare], []],
  ["drops a revoked one", { apiKeys: [revoked, mine], accountKeyOwner: ANNA }, [mine], [revoked]],
  ["claims an orphan", { orphanKeys: [spare, revoked] }, [spare], [revoked]],
  [
    "finds the set-aside key",
    { apiKeys: ["sk-b"], accountKeyOwner: BERT, accountKeys: { [ANNA]: [mine] } },
    [mine],
    [],
  ],
  ["makes a key when none fits", { apiKeys: [revoked] }, [`sk-new-${ANNA}`], [revoked]],
])("an older site %s", async (_, pool, apiKeys, orphanKeys) => {
  const { site, auth, points, keys } = await start({ pool });
  makeOlder(site, { k1: mine, k2: spare });
  await auth.verifySms(ANNA, "1234");
  expect(await points.ensureKey()).toMatchObject({ ownsKey: true, account: ANNA });
  expect(keys()).toMatchObject({ apiKeys, orphanKeys, accountKeyOwner: ANNA });
});

test.each([{ status: 500 }, { text: "<html>维护中</html>" }])(
  "an older site whose list is unreadable changes nothing: %j",
  async (reply) => {
    const { site, auth, points, keys } = await start({ pool: { apiKeys: [mine] } });
    makeOlder(site, {});
    site.routes[KEYS] = () => reply;
    await auth.verifySms(ANNA, "1234");
    const before = keys();
    // `mine` has no recorded owner, and without a list nothing proves that it is ANNA's, hence
    // `ownsKey: false`. Neither reply may be taken for an empty list, which would set the key
    // aside and make a new one.
    expect(await points.ensureKey()).toMatchObject({ unverified: true, ownsKey: false, keyId: null });
    expect(keys()).toEqual(before);
  },
);

test("a key made for an account that just left is kept for its return", async () => {
  const { site, auth, points, keys } = await start();
  makeOlder(site, {});
  await auth.verifySms(ANNA, "1234");
  const wait = site.hold(CREATE);
  const provisioning = points.ensureKey();
  await wait.reached;
  await auth.verifySms(BERT, "1234");
  wait.release();
  await expect(provisioning).rejects.toThrow("账号已切换");
  // The call fails because ANNA has left, yet the new key is on ANNA's shelf. The pool stays
  // empty, so BERT does not get to use it.
  expect(keys()).toMatchObject({ apiKeys: [], accountKeys: { [ANNA]: [`sk-new-${ANNA}`] } });
});
