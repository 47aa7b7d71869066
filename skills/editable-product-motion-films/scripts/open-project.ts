// One address for a film's studio: that of the one that runs, or of a new one. `--stop` ends it.
import { spawn } from "node:child_process";
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { fieldsIn, isFile, replaceFile } from "../../_shared/files";
import { printJson, runAsProgram } from "../../_shared/front";
import { filmFolder } from "../vendor/palvex-motion/cli/lib/composition";

/**
 * URL.hostname keeps the brackets of an IPv6 address, hence `[::1]`.
 */
const LOOPBACK = ["127.0.0.1", "localhost", "[::1]"];

/**
 * The first two are proven to belong to this film and may be stopped. "silent" means that no
 * answer came in time, so the owner is unknown; "another" covers the rest, an empty or malformed
 * record included.
 */
type Studio = "this film's" | "its, from before it was renamed" | "another" | "silent";

/** A record proves nothing: ids are given again after a restart, and a copied folder brings another film's along. */
async function studioAt(root: string, { url, pid }: { url?: unknown; pid?: unknown }): Promise<Studio> {
  // A pid of zero or below would address a whole process group when `--stop` sends its signal.
  if (typeof url !== "string" || !Number.isInteger(pid) || Number(pid) <= 0) return "another";
  const address = URL.canParse("api/state", url) ? new URL("api/state", url) : null;
  if (!address || !LOOPBACK.includes(address.hostname)) return "another";
  try {
    const reply = await fetch(address, { signal: AbortSignal.timeout(3000), redirect: "error" });
    const state = fieldsIn(await reply.text());
    // The process that answers must report the recorded pid itself, so another server on the same
    // port is not taken for the studio.
    if (!reply.ok || state.pid !== pid || !state.root) return "another";
    const folder = String(state.root);
    // A running studio still reports the folder it was started in; if that path is gone, the film
    // was moved under it.
    if (!existsSync(folder)) return "its, from before it was renamed";
    // Both sides are real paths, as the caller resolves `root` too, so a symbolic link does not
    // make one folder look like two.
    return realpathSync(folder) === root ? "this film's" : "another";
  } catch (error) {
    // Where nobody listens any more, the process is another that was given the id.
    return (error as Error).name === "TimeoutError" ? "silent" : "another";
  }
}

function isAlive(pid: number): boolean {
  try {
    // Signal 0 sends nothing and just tests whether the process exists.
    return process.kill(pid, 0);
  } catch (error) {
    // EPERM means that the process exists but belongs to someone else; other errors count as not
    // alive.
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

/**
 * Starts a detached studio, waits for its address in the log, asks that address who it is, and
 * writes the record only if the answer fits. The exit code is 0 then and 1 otherwise.
 */
async function start(root: string, recordFile: string): Promise<number> {
  const log = join(root, ".om/studio.log");
  // Opening with `w` empties the log, so the loop below cannot pick up the address of an earlier
  // run.
  const output = openSync(log, "w");
  const om = fileURLToPath(new URL("om.mjs", import.meta.url));
  const studio = spawn(process.execPath, [om, "studio", ".", "--no-open"], {
    cwd: root,
    detached: true,
    stdio: ["ignore", output, output],
    windowsHide: true,
  });
  // Lets this program end while the studio runs on; the child has its own copy of the log's
  // descriptor.
  studio.unref();
  closeSync(output);

  let url: string | null = null;
  // Up to 100 rounds of 150 ms, about 15 seconds, cut short when the child ends. The pattern
  // depends on the `studio <address>` line that the studio command prints.
  for (let round = 0; round < 100 && !url; round++) {
    await delay(150);
    url = readFileSync(log, "utf8").match(/studio\s+(https?:\/\/\S+)/)?.[1] ?? null;
    if (studio.exitCode !== null || studio.signalCode) break;
  }
  const record = { url, root, pid: studio.pid, startedAt: new Date().toISOString(), log };
  const verified = (await studioAt(root, record)) === "this film's";
  // An unverified studio is ended, as without a record a later call could not find it.
  if (verified) replaceFile(recordFile, JSON.stringify(record, null, 2));
  else studio.kill();
  printJson({
    ...record,
    reused: false,
    verified,
    ...(!verified && { error: readFileSync(log, "utf8").slice(-800) }),
  });
  return verified ? 0 : 1;
}

await runAsProgram(import.meta.url, async (args) => {
  const root = realpathSync(filmFolder(args.find((word) => !word.startsWith("--"))));
  mkdirSync(join(root, ".om"), { recursive: true });
  const recordFile = join(root, ".om/studio.json");
  const record = fieldsIn(isFile(recordFile) ? readFileSync(recordFile, "utf8") : "");
  const studio = await studioAt(root, record);
  if (args.includes("--stop")) {
    const pid = Number(record.pid);
    // It may only be busy. Without its record no later call would find it.
    const isLost = studio === "silent" && isAlive(pid);
    // Only a studio that identified itself is signalled; a pid known from the record alone may by
    // now belong to an unrelated process.
    if (studio === "this film's" || studio === "its, from before it was renamed") process.kill(pid);
    if (!isLost) rmSync(recordFile, { force: true });
    // `stopped` is also true when the record was stale and merely removed; it is false without a
    // recorded pid or when a silent process still lives.
    return console.log(JSON.stringify({ stopped: "pid" in record && !isLost, root }));
  }
  return studio === "this film's"
    ? printJson({ ...record, reused: true, verified: true })
    : start(root, recordFile);
});
