// One address for a film's studio: that of the one that runs, or of a new one. `--stop` ends it.
import { spawn } from "node:child_process";
import { closeSync, mkdirSync, openSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { fieldsIn, isFile, replaceFile } from "../../_shared/files";
import { printJson, runAsProgram } from "../../_shared/front";
import { filmFolder } from "../vendor/palvex-motion/cli/lib/composition";

const LOOPBACK = ["127.0.0.1", "localhost", "[::1]"];

/** A record proves nothing: ids are given again after a restart, and a copied folder brings another film's along. */
async function isStudioOf(root: string, { url, pid }: { url?: unknown; pid?: unknown }): Promise<boolean> {
  if (typeof url !== "string" || !Number.isInteger(pid) || Number(pid) <= 0) return false;
  try {
    const address = new URL("api/state", url);
    if (!LOOPBACK.includes(address.hostname)) return false;
    const reply = await fetch(address, { signal: AbortSignal.timeout(3000), redirect: "error" });
    const state = fieldsIn(await reply.text());
    return reply.ok && state.pid === pid && Boolean(state.root) && realpathSync(String(state.root)) === root;
  } catch {
    return false;
  }
}

async function start(root: string, recordFile: string): Promise<number> {
  const log = join(root, ".om/studio.log");
  const output = openSync(log, "w");
  const om = fileURLToPath(new URL("om.mjs", import.meta.url));
  const studio = spawn(process.execPath, [om, "studio", ".", "--no-open"], {
    cwd: root,
    detached: true,
    stdio: ["ignore", output, output],
    windowsHide: true,
  });
  studio.unref();
  closeSync(output);

  let url: string | null = null;
  for (let round = 0; round < 100 && !url; round++) {
    await delay(150);
    url = readFileSync(log, "utf8").match(/studio\s+(https?:\/\/\S+)/)?.[1] ?? null;
    if (studio.exitCode !== null || studio.signalCode) break;
  }
  const record = { url, root, pid: studio.pid, startedAt: new Date().toISOString(), log };
  const verified = await isStudioOf(root, record);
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
  const isRunning = await isStudioOf(root, record);
  if (args.includes("--stop")) {
    if (isRunning) process.kill(Number(record.pid));
    rmSync(recordFile, { force: true });
    return console.log(JSON.stringify({ stopped: "pid" in record, root }));
  }
  return isRunning ? printJson({ ...record, reused: true, verified: true }) : start(root, recordFile);
});
