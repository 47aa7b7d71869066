// One panel is loaded at a time, whichever conversation asks. The lock's folder also holds that attempt's files.
import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathDigest } from "../../_shared/desktop/system";
import { codeOf, readJson } from "../../_shared/files";

/**
 * The content of owner.json: pid and expiresAt decide whether the lock is stale, and the nonce
 * ties the lock to one attempt and its files.
 */
interface Owner {
  schema: 1;
  pid: number;
  nonce: string;
  expiresAt: number;
}

interface Hooks {
  alive?(pid: number): boolean;
  now?(): number;
  sleep?(ms: number): Promise<unknown>;
}

/**
 * Unresolved means that something is at the path but no valid owner can be read. It is also seen
 * briefly while a new owner has made the folder and not yet written its record.
 */
type LockState = { state: "absent" | "unresolved" | "active" | "stale" } & Partial<Omit<Owner, "schema">>;
type Acquisition = ({ acquired: true } & Owner) | { acquired: false; status: string };

/**
 * The name is derived from the application's path, so separate processes that want the same
 * application meet at the same folder.
 */
export const startupLockPath = (root: string, app: string, platform: string) =>
  join(root, `design-ae-panel-${pathDigest(app, platform)}.lock`);

const remove = (path: string) => rmSync(path, { recursive: true, force: true });

function processAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // Signal 0 only tests for the process. An error other than ESRCH, such as a lack of
    // permission, does not show that it is gone, so it counts as alive.
    return codeOf(error) !== "ESRCH";
  }
}

/** Links are never followed. */
function readOwner(lock: string): Owner | undefined {
  try {
    const file = join(lock, "owner.json");
    if (!lstatSync(lock).isDirectory() || !lstatSync(file).isFile()) return undefined;
    const owner = readJson<Owner>(file);
    const { schema, pid, nonce, expiresAt } = owner;
    // The nonce becomes part of a path that is deleted, so it may hold only 36 hex digits and
    // hyphens, the form randomUUID gives, with no room for a path separator.
    const isValid =
      schema === 1 &&
      Number.isInteger(pid) &&
      pid > 0 &&
      typeof nonce === "string" &&
      /^[0-9a-f-]{36}$/.test(nonce) &&
      Number.isFinite(expiresAt);
    return isValid ? owner : undefined;
  } catch {
    return undefined;
  }
}

export function inspectStartupLock(
  lock: string,
  { alive = processAlive, now = Date.now }: Hooks = {},
): LockState {
  try {
    lstatSync(lock);
  } catch (error) {
    return { state: codeOf(error) === "ENOENT" ? "absent" : "unresolved" };
  }
  const owner = readOwner(lock);
  if (!owner) return { state: "unresolved" };
  // Until its deadline a dead owner's bootstrap may still run.
  const { pid, expiresAt, nonce } = owner;
  // Both conditions are needed: an owner that is still alive keeps the lock even after its
  // deadline.
  return { state: expiresAt < now() && !alive(pid) ? "stale" : "active", pid, expiresAt, nonce };
}

/**
 * Clears away a stale lock and tells whether this process did it. Making the guard folder succeeds
 * for one process at a time, so two waiting processes cannot both retire the lock.
 */
function recover(lock: string, { nonce }: LockState, hooks: Hooks): boolean {
  const guard = join(lock, "recovery");
  const retired = `${lock}.retired-${randomUUID()}`;
  try {
    mkdirSync(guard);
  } catch {
    return false;
  }
  let isRetired = false;
  try {
    // The first look was taken before the guard was held, and the lock may have changed hands
    // since, so both state and nonce are checked again.
    const again = inspectStartupLock(lock, hooks);
    if (again.state !== "stale" || again.nonce !== nonce) return false;
    remove(join(lock, `permit-${nonce}`));
    // The rename frees the lock's path in one step, so a half-deleted folder is not left there for
    // others to find.
    renameSync(lock, retired);
    isRetired = true;
    return true;
  } finally {
    // After the rename the guard lies inside the retired folder and goes with it; otherwise only
    // the guard is removed and the lock stays.
    remove(isRetired ? retired : guard);
  }
}

/** Nothing when another process was quicker. */
function take(lock: string, expiresAt: number): Owner | undefined {
  try {
    // Making the folder is what takes the lock: mkdir fails if it exists, so of two processes only
    // one gets past this line.
    mkdirSync(lock, { mode: 0o700 });
  } catch (error) {
    if (codeOf(error) === "EEXIST") return undefined;
    throw error;
  }
  const owner: Owner = { schema: 1, pid: process.pid, nonce: randomUUID(), expiresAt };
  try {
    writeFileSync(join(lock, "owner.json"), JSON.stringify(owner), { flag: "wx", mode: 0o600 });
    return owner;
  } catch (error) {
    // A folder left without its record would look unresolved, and such a lock is not recovered.
    remove(lock);
    throw error;
  }
}

/** Whoever has waited never takes the lock: the panel may be there now, and must be looked for first. */
export async function acquireStartupLock(
  lock: string,
  options: Hooks & { deadline: number; pollMs?: number },
): Promise<Acquisition> {
  const { deadline, pollMs = 250, now = Date.now, sleep = pause } = options;
  const refused = (status: string) => ({ acquired: false as const, status });
  for (let waited = false; ; ) {
    const found = inspectStartupLock(lock, options);
    // This comes before the attempt to take the lock, so a caller that has seen it held is sent
    // back to look again.
    if (found.state === "absent" && waited) return refused("startup_finished_recheck");
    if (found.state === "stale" && recover(lock, found, options)) return refused("lock_recovered_recheck");
    if (now() >= deadline)
      return refused(found.state === "unresolved" ? "startup_lock_unresolved" : "startup_busy");
    if (found.state === "absent") {
      // If another process was quicker, the loop goes round and the next look treats its lock like
      // any other.
      const owner = take(lock, deadline);
      if (owner) return { acquired: true, ...owner };
    } else {
      waited = true;
      // The pause is cut to the time left but is at least 1 ms: with 100 ms to go it lasts 100,
      // not 250.
      await sleep(Math.min(pollMs, Math.max(1, deadline - now())));
    }
  }
}

/** The permit goes first, which disarms a bootstrap that is still queued. */
export function releaseStartupLock(lock: string, nonce: string): void {
  // A lock that has since been recovered and taken again has another nonce and must be left to its
  // new owner.
  if (readOwner(lock)?.nonce !== nonce) return;
  remove(join(lock, `permit-${nonce}`));
  remove(lock);
}
