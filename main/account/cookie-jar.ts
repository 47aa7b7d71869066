import { rmSync } from "node:fs";
import { join } from "node:path";
import type { PublicUser } from "../../common/channels/account";
import { isRecord } from "../../common/values";
import { readJson } from "../base/json-files";
import type { SecretStore } from "../base/secret-store";
import { publicUser } from "./public-user";
import { parseCookie } from "./set-cookie";
import { asNumber } from "./site";

export const SESSION_FILE = "mirabo-session.json";
/** A cookie is renewed on disk only in its last day; the site sends a new expiry with every answer. */
const RENEW_WINDOW = 86_400_000;

export interface SessionCookie {
  value: string;
  expires: number | null;
}

export interface SessionState {
  /** In the order in which the names came. */
  cookies: Map<string, SessionCookie>;
  user: PublicUser | null;
  credits: number | null;
  updatedAt: string;
}

interface JarOptions {
  dataDir: string;
  secrets: SecretStore;
  now: () => number;
}

/** The account's cookies and cached user: in memory the truth, on disk a sealed copy for the next start. */
export function createCookieJar({ dataDir, secrets, now }: JarOptions) {
  const file = join(dataDir, SESSION_FILE);
  const timestamp = () => new Date(now()).toISOString();
  const emptyState = (): SessionState => ({
    cookies: new Map(),
    user: null,
    credits: null,
    updatedAt: timestamp(),
  });
  let state: SessionState | undefined;

  const hasExpired = ({ expires }: SessionCookie) => expires !== null && expires <= now();

  function load(): SessionState {
    const stored = readJson(file);
    if (!isRecord(stored)) return emptyState();
    const loaded = emptyState();
    for (const [name, cookie] of Object.entries(isRecord(stored.cookies) ? stored.cookies : {})) {
      if (name === "" || !isRecord(cookie) || typeof cookie.value !== "string") continue;
      const value = secrets.open(cookie.value);
      const lost = value === "" && cookie.value !== "";
      const expires = asNumber(cookie.expires);
      const kept = { value, expires: expires !== null && expires > 0 ? expires : null };
      if (!lost && !hasExpired(kept)) loaded.cookies.set(name, kept);
    }
    loaded.user = publicUser(stored.user);
    loaded.credits = asNumber(stored.credits);
    if (typeof stored.updatedAt === "string") loaded.updatedAt = stored.updatedAt;
    return loaded;
  }

  function readState(): SessionState {
    state ??= load();
    return state;
  }

  function writeState() {
    const current = readState();
    current.updatedAt = timestamp();
    const cookies = [...current.cookies].map(([name, { value, expires }]) => [
      name,
      { value: secrets.seal(value), expires },
    ]);
    secrets.writeJsonAtomic(file, { ...current, cookies: Object.fromEntries(cookies) });
  }

  /** A failed write costs nothing now: the next one brings the file up to date. */
  function persist() {
    try {
      writeState();
    } catch {
      // Another program may hold the file.
    }
  }

  function cookieHeader(): string {
    const { cookies } = readState();
    const gone = [...cookies].filter(([, cookie]) => hasExpired(cookie));
    for (const [name] of gone) cookies.delete(name);
    if (gone.length > 0) persist();
    return [...cookies].map(([name, { value }]) => `${name}=${value}`).join("; ");
  }

  /** Whether a copy of a stored cookie with the same value is worth keeping for its new expiry. */
  const renews = (stored: SessionCookie, expires: number | null) =>
    expires !== null &&
    (stored.expires === null || (stored.expires - now() < RENEW_WINDOW && expires > stored.expires));

  function absorbCookies(response: Response) {
    const { cookies } = readState();
    let changed = false;
    for (const line of response.headers.getSetCookie()) {
      const cookie = parseCookie(line, now());
      if (!cookie) continue;
      const { name, value, expires, expired } = cookie;
      const stored = cookies.get(name);
      if (expired) {
        changed = cookies.delete(name) || changed;
      } else if (stored?.value !== value || renews(stored, expires)) {
        cookies.set(name, { value, expires });
        changed = true;
      }
    }
    if (changed) persist();
  }

  /** Forgets everything, in memory and on disk. */
  function reset() {
    state = emptyState();
    try {
      rmSync(file, { force: true });
    } catch {
      // The site refuses the old cookies at the next start.
    }
  }

  return { readState, writeState, persist, cookieHeader, absorbCookies, reset, sessionPath: () => file };
}

export type CookieJar = ReturnType<typeof createCookieJar>;

/** Seals the plain cookie values of an older session file. */
export function migrateSessionSecrets(dataDir: string, secrets: SecretStore) {
  return secrets.migrateJson(join(dataDir, SESSION_FILE), (stored) => {
    let changed = 0;
    for (const cookie of Object.values(isRecord(stored.cookies) ? stored.cookies : {})) {
      if (!isRecord(cookie) || typeof cookie.value !== "string" || cookie.value === "") continue;
      if (secrets.isSealed(cookie.value)) continue;
      cookie.value = secrets.seal(cookie.value);
      if (secrets.isSealed(cookie.value)) changed += 1;
    }
    return changed;
  });
}
