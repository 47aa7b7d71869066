// Starts the add-on's service inside Blender, at most once a run, and believes it only after a scene was read.
import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rmdir, unlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { isAbsolute, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { MIB, pathDigest, samePath } from "../../_shared/desktop/system";
import { codeOf, fieldsIn, readJson } from "../../_shared/files";
import { readPairs } from "../../_shared/options";
import { runProcess } from "../../_shared/process";
import { connector, host } from "./blender";
import { besideUs, managedPackage, Refusal, type Reply, replyOf } from "./package";

const defaults = () => ({
  env: process.env,
  platform: process.platform as string,
  prepare: connector.prepareConnector,
  inspect: host.inspectOrLaunch,
  run: runProcess,
  tempRoot: tmpdir(),
  wait: (ms: number): Promise<unknown> => sleep(ms),
  budgetMs: 20_000,
});
type Options = ReturnType<typeof defaults> & { args: string[] };

const mayStart = (probe: Reply) =>
  probe.code === "service_not_connected" && probe.hostControlVerified !== true;

async function helper({ run, env }: Options, name: string, args: string[], timeoutMs: number) {
  const result = await run(process.execPath, [besideUs(name), ...args], { env, timeoutMs, maxBytes: MIB });
  return replyOf(result, "startup_outcome_unknown");
}

async function registeredPackage({ prepare, env }: Options): Promise<string> {
  const { ok, state, packageDir } = await prepare({ args: ["--status"], env });
  if (!ok || state !== "installed" || !packageDir) throw new Refusal("installed_package_required");
  return packageDir;
}

/** Plain ASCII whatever the paths hold, so that no keyboard layout can change it. */
function consoleLine(jobFile: string): string {
  const [bootstrap, job] = [besideUs("blender-service-bootstrap.py"), jobFile].map((path) =>
    JSON.stringify(path),
  );
  const python = `import runpy; runpy.run_path(${bootstrap})['run'](${job})`;
  return `exec(bytes.fromhex('${Buffer.from(python).toString("hex")}').decode('utf-8'))`;
}

async function acknowledgement(folder: string, { wait }: Options) {
  const { expiresAt } = readJson<{ expiresAt: number }>(join(folder, "job.json"));
  for (; Date.now() < expiresAt; await wait(250)) {
    try {
      const ack = fieldsIn(readFileSync(join(folder, "ack.json"), "utf8"));
      if (Object.keys(ack).length > 0) return ack as Reply;
    } catch (error) {
      if (codeOf(error) !== "ENOENT") throw error;
    }
  }
  throw new Refusal("startup_outcome_unknown");
}

async function startLocked(options: Options, app: string, probe: () => Promise<Reply>) {
  // Another run may have started it since we looked.
  const found = await probe();
  if (!mayStart(found)) return found;
  const opened = await options.inspect({ args: ["--launch", "--app", app] });
  if (!opened.ok) return opened;

  const folder = mkdtempSync(join(options.tempRoot, "blender-service-job-"));
  const [permit, jobFile, dispatchFile] = ["permit", "job.json", "dispatch.json"].map((name) =>
    join(folder, name),
  );
  try {
    const nonce = randomUUID();
    const launched = opened.code === "launch_requested";
    const { addonSha256, port } = found;
    writeFileSync(permit, nonce, { flag: "wx" });
    writeFileSync(
      jobFile,
      JSON.stringify({
        nonce,
        permit,
        expiresAt: Date.now() + options.budgetMs,
        launched,
        addonSha256,
        port,
      }),
    );
    writeFileSync(dispatchFile, JSON.stringify({ command: consoleLine(jobFile) }));
    if (launched) await options.wait(2000);
    const sent = await helper(options, "blender-console-windows.mjs", [app, dispatchFile, jobFile], 15_000);
    if (!sent.ok) return sent;
    const ack = await acknowledgement(folder, options);
    if (ack.nonce !== nonce) throw new Refusal("startup_identity_mismatch");
    if (!ack.ok) return { ...ack, hostControlVerified: false };
    return { ...(await probe()), startup: ack.code, sceneReadRequired: true };
  } finally {
    // A line that still waits in Blender now does nothing.
    await unlink(permit).catch(() => {});
  }
}

async function start(options: Options, found: Reply, probe: () => Promise<Reply>, named?: string) {
  if (!/^[0-9a-f]{64}$/.test(String(found.addonSha256)) || !Number.isInteger(found.port))
    throw new Refusal("invalid_package_metadata");
  const {
    ok,
    processes,
    candidates = [],
  } = await options.inspect({ args: ["--status", ...(named ? ["--app", named] : [])] });
  if (!ok || !processes?.known) throw new Refusal("application_state_unknown");
  const [running, another] = processes.matching;
  if (another) throw new Refusal("ambiguous_running_instances");
  if (named && running && !samePath(named, running, "win32"))
    throw new Refusal("different_application_running");
  if (found.hostControlVerified === true) {
    if (!running) throw new Refusal("application_state_unknown");
    return found;
  }
  const app = named ?? running ?? (candidates.length === 1 && candidates[0]);
  if (!app) throw new Refusal("select_application");

  // A lock that was left behind is never taken over.
  const lock = join(options.tempRoot, `blender-service-${pathDigest(app, "win32")}.lock`);
  try {
    mkdirSync(lock);
  } catch (error) {
    throw codeOf(error) === "EEXIST" ? new Refusal("startup_busy") : error;
  }
  return startLocked(options, app, probe).finally(() => rmdir(lock).catch(() => {}));
}

export async function ensureService(
  given: Partial<Options> & { args: string[] },
): Promise<{ ok: boolean; code: string; hostControlVerified?: unknown }> {
  const options = { ...defaults(), ...given };
  try {
    const [action = "--status", ...rest] = options.args;
    const named = readPairs(rest, ["--package", "--app"]);
    if (!named || !["--status", "--start"].includes(action)) throw new Refusal("invalid_arguments");
    if (options.platform !== "win32") throw new Refusal("service_startup_unsupported_platform");
    const packageDir = named["--package"] ?? (await registeredPackage(options));
    if (!isAbsolute(packageDir)) throw new Refusal("invalid_package_path");
    const { root } = managedPackage(packageDir, options.env);
    const probe = () => helper(options, "blender-service-probe.mjs", ["--status", root], 10_000);
    const found = await probe();
    if (action === "--status" || !(mayStart(found) || found.hostControlVerified === true)) return found;
    return await start(options, found, probe, named["--app"]);
  } catch (error) {
    return {
      ok: false,
      code: error instanceof Refusal ? error.message : "service_preparation_failed",
      hostControlVerified: false,
    };
  }
}
