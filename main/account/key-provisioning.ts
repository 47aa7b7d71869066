/*
 * Gives the signed-in account its own key and files the keys it displaces. `ensureKey` queues
 * calls to `provision`, which prefers the key issued at sign-in, then the site's desktop key, and
 * turns to matching local keys with the account's list when the site answers 404. The
 * configuration is the shared state: the pool serves requests, shelves hold keys by account, and
 * orphans have no known owner. Since the account can change during any request, `assertHeld` has
 * to run after waiting and before the pool is handed over.
 */
import { isDeepStrictEqual } from "node:util";
import type { KeyProvisionResult } from "../../common/channels/account";
import { at, fieldsOf, isRecord, listOf } from "../../common/values";
import type { ConfigPatch, GatewayConfig, MiraboConfig } from "../gateway/types";
import type { AuthService } from "./auth-service";
import { errorRecord, MiraboAuthError, statusOf } from "./errors";
import { currentAccount, holdAccount } from "./held-account";
import type { PointsRequests } from "./points-requests";
import { asNumber, givenText } from "./site";

const DESKTOP_KEY_PATH = "/api/image/keys/desktop";
const KEYS_PATH = "/api/image/keys";
const KEY_NAME = "Kelvo Design";
const READ_TIMEOUT = 15_000;
const ISSUE_TIMEOUT = 25_000;

interface DesktopKeyInfo {
  secret: string;
  keyId: string;
  budget: number | null;
  created: boolean;
  movedCredits: number;
  mergedCount: number;
}

interface AccountKeyRecord {
  id: string;
  prefix: string;
}

export interface KeyProvisioningOptions extends Pick<PointsRequests, "sessionRequest"> {
  auth: Pick<AuthService, "_readState" | "_issuedImageKey" | "_accountEpoch">;
  config: Pick<GatewayConfig, "readConfig" | "writeConfig" | "envKeySet">;
  resolveKeyId: () => Promise<string>;
  useKeyId: (keyId: string) => Promise<string>;
  debug: (...details: unknown[]) => void;
}

/** The site shows a key whole only once; afterwards it is known by its first characters. */
const prefixOf = (key: string) => key.slice(0, 11);
/**
 * The first occurrence decides the position, and empty strings are dropped: `["a", "b"]` and
 * `["b", ""]` give `["a", "b"]`. Order matters because the first key of the pool is the one whose
 * id is reported later.
 */
const merged = (...lists: string[][]) => [...new Set(lists.flat())].filter(Boolean);
/**
 * `Object.hasOwn` keeps an account name such as `constructor` from finding an inherited property
 * instead of a list.
 */
const shelfOf = (keys: Record<string, string[]>, name: string) =>
  Object.hasOwn(keys, name) ? keys[name] : [];

/**
 * Keeps the key pool in the hands of the signed-in account. No key is ever thrown away: what leaves the pool is set
 * aside for its account, or among the orphans when its owner is not known.
 */
export function createKeyProvisioning(options: KeyProvisioningOptions) {
  const { auth, config, sessionRequest, resolveKeyId, useKeyId, debug } = options;

  /** An unchanged configuration is not written again: every write makes the model list start over. */
  function store(patch: ConfigPatch) {
    const current = config.readConfig();
    // Only the fields named in the patch are compared. Arrays are compared in order, so the same
    // keys in another order count as a change.
    const changed = Object.entries(patch).some(
      ([name, value]) => !isDeepStrictEqual(value, current[name as keyof MiraboConfig]),
    );
    if (changed) config.writeConfig(patch);
  }

  /** Keys of the environment live only as long as the process. */
  function storablePool({ apiKeys, accountKeyOwner }: MiraboConfig): string[] {
    const environment = config.envKeySet();
    // With no owner recorded, a pool of `sk-a` and `sk-env` yields just `sk-a` if the environment
    // supplied `sk-env`. A pool with an owner is taken whole.
    return accountKeyOwner ? apiKeys : apiKeys.filter((key) => !environment.has(key));
  }

  function issuedAtSignIn(): DesktopKeyInfo | null {
    const issued = auth._issuedImageKey();
    // Null passes through when the sign-in brought no key, and `provision` then asks the site. The
    // two literals stand after the spread, so they win over fields of the same name.
    return issued && { ...issued, created: false, mergedCount: 0 };
  }

  async function fetchDesktopKey(): Promise<DesktopKeyInfo> {
    const reply = await sessionRequest(DESKTOP_KEY_PATH, {
      method: "POST",
      body: {},
      timeout: ISSUE_TIMEOUT,
    });
    const { secret: given, created, movedCredits, mergedKeys } = fieldsOf(reply);
    const secret = givenText(given).trim();
    // This error carries no 404, so `provision` reports it and leaves the pool alone instead of
    // going on to the key list.
    if (secret === "") throw new MiraboAuthError("服务端没有返回账号专属 Key", { code: "BAD_RESPONSE" });
    return {
      secret,
      keyId: givenText(at(reply, "key", "id")),
      budget: asNumber(at(reply, "key", "budget")),
      created: Boolean(created),
      movedCredits: asNumber(movedCredits) ?? 0,
      mergedCount: listOf(mergedKeys).length,
    };
  }

  /** Null when the list cannot be read: an unreadable list must never look like an account without keys. */
  async function ownKeys(): Promise<AccountKeyRecord[] | null> {
    try {
      const reply = await sessionRequest(KEYS_PATH, { timeout: READ_TIMEOUT });
      // A reply of plain text, such as an HTML page, is no list at all; null makes the callers
      // stop before they sort or replace keys.
      if (typeof reply !== "object" || reply === null) return null;
      const listed: unknown = Array.isArray(reply) ? reply : fieldsOf(reply).keys;
      return (Array.isArray(listed) ? listed : [])
        .filter(isRecord)
        .map(({ id, prefix }) => ({ id: givenText(id), prefix: givenText(prefix) }))
        .filter(({ id, prefix }) => id !== "" && prefix !== "");
    } catch (error) {
      debug("[ownKeys]", error);
      return null;
    }
  }

  async function adoptDesktopKey(account: string, desktop: DesktopKeyInfo): Promise<KeyProvisionResult> {
    const { secret, keyId, created, budget, movedCredits, mergedCount } = desktop;
    const current = config.readConfig();
    const { accountKeys, accountKeyOwner: owner } = current;
    const pool = storablePool(current);
    // A pool that belongs to another account goes to that account's shelf. Otherwise it is
    // displaced like the rest of this account's keys and ends among the orphans.
    const elsewhere = owner !== "" && owner !== account;
    const displaced = merged(elsewhere ? [] : pool, shelfOf(accountKeys, account));
    // One patch moves everything. If BERT's pool is `b1` and ANNA's shelf holds `a1`, adopting
    // `a2` for ANNA leaves the pool at `a2`, BERT's shelf with `b1`, ANNA's with `a2`, and `a1`
    // among the orphans.
    store({
      apiKey: secret,
      apiKeys: [secret],
      accountKeys: {
        ...accountKeys,
        ...(elsewhere && { [owner]: merged(shelfOf(accountKeys, owner), pool) }),
        [account]: [secret],
      },
      orphanKeys: merged(
        current.orphanKeys,
        displaced.filter((key) => key !== secret),
      ),
      accountKeyOwner: account,
    });
    return {
      ok: true,
      created,
      adopted: true,
      switched: true,
      keyId: await useKeyId(keyId),
      ownsKey: true,
      account,
      budget,
      movedCredits,
      mergedKeys: mergedCount,
    };
  }

  /** What the configuration becomes when only keys that the site still lists may serve the account. */
  function sortKeys(account: string, isListed: (key: string) => boolean) {
    // Nothing is written here; the caller stores the result. The configuration is read anew, so a
    // second call sees a key that was shelved in between.
    const current = config.readConfig();
    const { accountKeys, accountKeyOwner: owner } = current;
    const pool = storablePool(current);
    const shelves = owner
      ? { ...accountKeys, [owner]: merged(shelfOf(accountKeys, owner), pool) }
      : accountKeys;
    const orphans = owner ? current.orphanKeys : merged(current.orphanKeys, pool);
    const shelf = merged(shelfOf(shelves, account));
    const kept = shelf.filter(isListed);
    // Orphans are considered only when the account's own shelf has no listed key. A key claimed
    // from them is removed from the orphans below, while unlisted keys of the shelf are added:
    // shelf `old`, `mine` with `mine` listed gives candidates `mine` and the new orphan `old`.
    const candidates = kept.length ? kept : orphans.filter(isListed);
    return {
      shelves,
      candidates,
      orphans: merged(
        orphans.filter((key) => !candidates.includes(key)),
        shelf.filter((key) => !isListed(key)),
      ),
    };
  }

  async function createKey() {
    const reply = await sessionRequest(KEYS_PATH, {
      method: "POST",
      body: { name: KEY_NAME },
      timeout: ISSUE_TIMEOUT,
    });
    const secret = givenText(fieldsOf(reply).secret).trim();
    if (secret === "") {
      throw new MiraboAuthError("创建专属 Key 失败：服务端没有返回明文", { code: "BAD_RESPONSE" });
    }
    return { secret, id: givenText(at(reply, "key", "id")) };
  }

  /** Sites without a desktop key: local keys are matched with the account's list, and one is made when none fits. */
  async function switchAccountKeys(account: string, assertHeld: () => void): Promise<KeyProvisionResult> {
    const listed = await ownKeys();
    // The list was fetched for the account held at the start. Without this check a switch during
    // the request would sort the keys by somebody else's list, or make a key that nobody asked
    // for.
    assertHeld();
    if (!listed) return { ok: true, created: false, keyId: null, ownsKey: false, unverified: true, account };

    const ids = new Map(listed.map(({ prefix, id }) => [prefix, id]));
    const isListed = (key: string) => ids.has(prefixOf(key));
    let sorted = sortKeys(account, isListed);
    const created = sorted.candidates.length === 0;
    if (created) {
      const { secret, id } = await createKey();
      // The fetched list predates the new key. Without this entry the second `sortKeys` would find
      // it unlisted and put it among the orphans.
      ids.set(prefixOf(secret), id);
      // Read after the request, so that shelves changed while it was under way are not overwritten
      // with older ones.
      const { accountKeys } = config.readConfig();
      // The key is shown only now, so it is kept for its account even when that one has left meanwhile.
      store({ accountKeys: { ...accountKeys, [account]: merged(shelfOf(accountKeys, account), [secret]) } });
      assertHeld();
      sorted = sortKeys(account, isListed);
    }
    const { candidates, shelves, orphans } = sorted;
    store({
      apiKeys: candidates,
      accountKeys: { ...shelves, [account]: candidates },
      orphanKeys: orphans,
      accountKeyOwner: account,
    });
    // `candidates` cannot be empty here: either a listed key was found, or the new one was shelved
    // and entered in `ids`.
    const keyId = await useKeyId(ids.get(prefixOf(candidates[0])) ?? "");
    return { ok: true, created, switched: true, keyId, ownsKey: true, account };
  }

  async function provision(force: boolean): Promise<KeyProvisionResult> {
    // Taken before the first wait, so each later check compares with the account for which this
    // run began.
    const assertHeld = holdAccount(auth);
    const account = currentAccount(auth);
    const { apiKey, accountKeyOwner } = config.readConfig();
    const hasKey = apiKey.trim() !== "";
    const unchanged = { ok: true, created: false, account } as const;
    if (account === "") {
      return { ...unchanged, keyId: await resolveKeyId(), ownsKey: hasKey, unverified: true };
    }
    assertHeld();

    let desktop = force ? null : issuedAtSignIn();
    let failure: unknown;
    try {
      desktop ??= await fetchDesktopKey();
    } catch (error) {
      // The error is kept rather than thrown so that `assertHeld` comes first: after a switch the
      // caller learns of the switch, not of a failure that concerned the former account.
      failure = error;
    }
    assertHeld();
    if (desktop) return adoptDesktopKey(account, desktop);

    const owned = hasKey && accountKeyOwner === account;
    // A 404 means that the site has no desktop keys, and the older way is tried. Any other failure
    // says nothing about the keys, so they stay and the error is returned within a result that is
    // still `ok`.
    if (statusOf(failure) !== 404) {
      const error = errorRecord(failure, "请求失败");
      const keyId = (await resolveKeyId()) || null;
      return { ...unchanged, keyId, ownsKey: owned, unverified: true, error };
    }
    // A pool that already belongs to the account is left untouched if the id of its current key is
    // on the list. With `force`, or with an id that is not listed, the keys are sorted anew.
    if (!force && owned) {
      const listed = await ownKeys();
      const keyId = await resolveKeyId();
      assertHeld();
      if (!listed) return { ...unchanged, keyId, ownsKey: true, unverified: true };
      if (listed.some(({ id }) => id === keyId)) return { ...unchanged, keyId, ownsKey: true };
    }
    return switchAccountKeys(account, assertHeld);
  }

  /** One at a time: the start, the account panel and the gate before paid calls may all ask at once. */
  let last: Promise<unknown> = Promise.resolve();
  function ensureKey({ force = false }: { force?: boolean } = {}): Promise<KeyProvisionResult> {
    const run = last.then(() => provision(force));
    // The rejection is swallowed for the queue alone, so that one failed run does not fail those
    // after it. The caller holds `run` and still sees the error.
    last = run.catch(() => undefined);
    return run;
  }

  return { ensureKey };
}
