/*
 * Signs people in by phone number and hands out the API keys that carry their quota, all in the
 * store's shared state. A session is filed under the digest of its token, while the token itself
 * goes out in the cookie; later calls digest the cookie's token again to find the session. Keys
 * are looked up by their secret text. `addKey` changes the state without saving, so each method
 * that calls it has to save afterwards.
 */
import type { Call } from "./http";
import { Refusal } from "./http";
import { digest, newId, randomText } from "./ids";
import { type Account, BUCKETS, type Key, type Store, type Units } from "./store";

/** What a newcomer gets to try everything with. */
const WELCOME: Units = { images: 300, videoSeconds: 900, tokens: 2000 };
const NOTHING: Units = { images: 0, videoSeconds: 0, tokens: 0 };
const SESSION_SECONDS = 30 * 86_400;
const COOKIE = "kelvo_session";

export type Accounts = ReturnType<typeof createAccounts>;

/** Who is asking: accounts by their session cookie, keys by their bearer text. */
export function createAccounts({ state, save }: Store) {
  const keysOf = (uid: string) => Object.values(state.keys).filter((key) => key.uid === uid);

  function addKey(account: Account, name: string, kind: Key["kind"]): Key {
    // The welcome gift is given once per account, with its first key of either kind. Later keys
    // start at zero.
    const gift = account.welcomed ? NOTHING : WELCOME;
    account.welcomed = true;
    const id = newId("key");
    // `left` and `total` get a copy each. With a shared object, merging quota into one key would
    // change the constants above and count twice in the same key.
    return (state.keys[id] = {
      id,
      uid: account.uid,
      secret: `sk-${randomText(45)}`,
      name,
      kind,
      left: { ...gift },
      total: { ...gift },
      createdAt: Date.now(),
    });
  }

  return {
    keysOf,

    signIn(phone: string) {
      // The phone number identifies the account: a known one keeps its uid, its plan and its keys,
      // and only an unknown one gets a new record.
      const known = Object.values(state.accounts).find((account) => account.phone === phone);
      const uid = known?.uid ?? newId("u");
      state.accounts[uid] ??= { uid, phone, plan: null, welcomed: false, createdAt: Date.now() };
      const token = randomText(43);
      // `expires` is in milliseconds, while the cookie's Max-Age below takes the same 30 days in
      // seconds.
      state.sessions[digest(token)] = { uid, expires: Date.now() + SESSION_SECONDS * 1000 };
      save();
      const cookie = `${COOKIE}=${token}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${SESSION_SECONDS}`;
      return { account: state.accounts[uid], isNew: !known, cookie };
    },

    signOut(call: Call) {
      delete state.sessions[digest(tokenOf(call))];
      save();
      // Max-Age=0 makes the browser drop the cookie. The path must match the one set at sign-in,
      // or the cookie would stay.
      return `${COOKIE}=; Path=/; Max-Age=0`;
    },

    signedIn(call: Call): Account {
      const session = state.sessions[digest(tokenOf(call))];
      if (!session || session.expires < Date.now()) throw new Refusal(401, "LOGIN_REQUIRED", "请先登录");
      return state.accounts[session.uid];
    },

    /** The one key that follows the account from machine to machine; older keys of the program are merged into it. */
    desktopKey(account: Account) {
      const keys = keysOf(account.uid);
      const present = keys.find((key) => key.kind === "desktop");
      const key = present ?? addKey(account, "Kelvo Design", "desktop");
      // Only keys of kind "plain" match, so the desktop key cannot be merged into itself and
      // deleted.
      const older = keys.filter((other) => other.kind === "plain" && other.name === "Kelvo Design");
      for (const other of older) {
        for (const bucket of BUCKETS) {
          key.left[bucket] += other.left[bucket];
          // The total grows by what was left, not by the old total. A key with 100 of 300 images
          // left adds 100 to both numbers, and the 200 already used are not carried over.
          key.total[bucket] += other.left[bucket];
        }
        delete state.keys[other.id];
        // What is given back later goes where the rest of the quota went.
        for (const bill of Object.values(state.bills)) if (bill.keyId === other.id) bill.keyId = key.id;
      }
      // A call that neither made a key nor merged one has changed nothing and writes nothing.
      if (!present || older.length > 0) save();
      return { key, created: !present, merged: older.map((other) => other.id) };
    },

    createKey(account: Account, name: string): Key {
      const key = addKey(account, name, "plain");
      save();
      return key;
    },

    keyOf(call: Call): Key {
      // Without the header the secret is empty and matches no key, since each secret made here
      // starts with `sk-`.
      const secret = call.headers.authorization?.replace(/^Bearer\s+/i, "") ?? "";
      const key = Object.values(state.keys).find((one) => one.secret === secret);
      if (!key) throw new Refusal(401, "invalid_api_key", "API Key 无效或已吊销");
      return key;
    },
  };
}

function tokenOf(call: Call): string {
  const pairs = (call.headers.cookie ?? "").split(";").map((pair) => pair.trim().split("="));
  return pairs.find(([name]) => name === COOKIE)?.[1] ?? "";
}
