// Loads the floating bridge panel of the package's one release that has no launcher. It never claims a connection.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isDesktop } from "../../_shared/desktop/system";
import { fieldsIn } from "../../_shared/files";
import { messageOf } from "../../_shared/front";
import {
  acquireStartupLock,
  inspectStartupLock,
  releaseStartupLock,
  startupLockPath,
} from "./ae-startup-lock";
import { bootstrap } from "./bootstrap";
import { probeEnvironment } from "./environment";
import { chooseApplication, diagnose, dispatch, type Probe, unsupported } from "./reach";
import { Failure, fail, type LegacyTarget } from "./startup-target";
import { ADVICE, MESSAGES } from "./texts";

export { diagnosticScript } from "./bootstrap";
export { diagnosticInvocation, scriptInvocation } from "./reach";
export { resolveLegacyPanel } from "./startup-target";
export { bootstrap, chooseApplication };

export interface Order {
  action: string;
  timeoutMs: number;
  aePath?: string;
  enableScriptAccess: boolean;
}

interface Collaborators {
  platform?: string;
  probe?: Probe;
  dispatchImpl?: typeof dispatch;
  diagnoseImpl?: typeof diagnose;
  tempRoot?: string;
}

/**
 * Turns the host's record into a reply. It is ok only if the panel was loaded, the status says so,
 * and the bridge version is the expected one; a loaded panel of another version becomes
 * panel_version_mismatch.
 */
function response<Evidence extends { bridgeVersion: string }>(
  answer: Record<string, unknown>,
  evidence: Evidence,
) {
  const { loaded, aeVersion, aeLanguage, scriptAccess } = answer;
  // A record without a status is named by its loaded flag alone.
  const status = String(answer.status || (loaded ? "panel_loaded_unverified" : "panel_load_failed"));
  const isOurs = answer.bridgeVersion === evidence.bridgeVersion;
  const ok = loaded === true && status === "panel_loaded_unverified" && isOurs;
  return {
    ok,
    ...evidence,
    status: loaded && !isOurs ? "panel_version_mismatch" : status,
    aeVersion,
    aeLanguage,
    scriptAccess,
    message: MESSAGES[status] ?? answer.error,
    next: ok ? ADVICE.loaded : undefined,
  };
}

/**
 * Looks for the file every 200 ms until the deadline and accepts only a record with this attempt's
 * nonce. Running out of time throws outcome_unknown, because the script may have run without its
 * answer being seen.
 */
async function acknowledgement(file: string, nonce: string, expiresAt: number) {
  for (; Date.now() < expiresAt; await sleep(200)) {
    const answer = existsSync(file) ? fieldsIn(readFileSync(file, "utf8")) : {};
    if (answer.nonce === nonce) return answer;
  }
  fail("outcome_unknown", ADVICE.noAcknowledgement);
}

/**
 * Inspect and diagnose return before the lock is taken. A start takes the lock, writes the permit
 * and the script into its folder, dispatches the script, waits for an answer with its nonce, and
 * releases the lock however that ends.
 */
export async function runLegacyPanel(options: LegacyTarget & Order, collaborators: Collaborators = {}) {
  const {
    platform = process.platform,
    dispatchImpl = dispatch,
    diagnoseImpl = diagnose,
    tempRoot = tmpdir(),
  } = collaborators;
  const { action, timeoutMs, mode, panel, packageVersion, bridgeVersion, enableScriptAccess } = options;
  if (!isDesktop(platform)) unsupported();
  const probe = collaborators.probe ?? (await probeEnvironment({ platform, aePath: options.aePath }));
  const aePath = chooseApplication(probe, options.aePath, platform);
  const isRunning = probe.running.length === 1;
  const evidence = {
    mode,
    aePath,
    panelPath: panel,
    packageVersion,
    bridgeVersion,
    bridgeResponding: false,
    hostControlVerified: false,
  };
  const refusal = (status: string, more = {}) => ({ ok: false, ...evidence, status, ...more });
  const lock = startupLockPath(tempRoot, aePath, platform);

  // Nothing is asked of the application here, so script access is reported as unverified whatever
  // its real setting.
  if (action === "inspect") {
    return {
      ok: true,
      status: "launch_available",
      ...evidence,
      startupLock: inspectStartupLock(lock),
      scriptAccess: "unverified",
    };
  }

  if (action === "diagnose") {
    if (!isRunning) return refusal("ae_not_running");
    if (platform === "win32") return refusal("permission_unverified", { message: ADVICE.noReturnChannel });
    // The wait is at most 15 seconds, even with the default limit of 120. A rejected diagnosis
    // does not escape: it ends as ae_readiness_unavailable on the next line.
    const answer = fieldsIn(await diagnoseImpl(aePath, Math.min(timeoutMs, 15_000)).catch(() => ""));
    if (!answer.status) return refusal("ae_readiness_unavailable", { message: ADVICE.noReadiness });
    // response() expects a loaded panel, which a diagnosis does not produce, so ok is decided anew
    // from the permission alone.
    return {
      ...response(answer, evidence),
      ok: answer.scriptAccess === true && answer.status === "script_access_ready",
    };
  }

  // One deadline covers the wait for the lock, the dispatch and the acknowledgement, and is also
  // written into the script. If the lock takes 20 of 120 seconds, the dispatch has 100 left.
  const expiresAt = Date.now() + timeoutMs;
  const held = await acquireStartupLock(lock, { deadline: expiresAt });
  if (!held.acquired) return refusal(held.status, { next: ADVICE.recheck });
  const { nonce } = held;
  // The files lie in the lock's folder and go away with it. The permit's name must stay as it is,
  // because the lock module builds the same name to delete it first.
  const [permit, script, ack] = [`permit-${nonce}`, `load-${nonce}.jsx`, `ack-${nonce}.json`].map((name) =>
    join(lock, name),
  );
  try {
    // On Windows, when the application is not yet running, the script is told to keep it open
    // after the launch.
    const keepApplicationOpen = platform === "win32" && !isRunning;
    // The permit must exist before the dispatch, since the script does nothing without it.
    writeFileSync(permit, nonce, { mode: 0o600 });
    writeFileSync(
      script,
      bootstrap({ panel, permit, ack, nonce, expiresAt, enableScriptAccess, keepApplicationOpen }),
      { mode: 0o600 },
    );
    // Without the permission no file can be written, so on macOS that answer comes only as the script's value.
    const value = fieldsIn(
      await dispatchImpl(platform, aePath, script, Math.max(1, expiresAt - Date.now()), isRunning),
    );
    // The script's own value is used if it carries this nonce; otherwise the answer has to come
    // through the acknowledgement file.
    return response(value.nonce === nonce ? value : await acknowledgement(ack, nonce, expiresAt), evidence);
  } catch (error) {
    // A Failure already has its status. Any other error is reported as outcome_unknown, because
    // the application may have received the script before it.
    if (error instanceof Failure) throw error;
    fail(
      "outcome_unknown",
      `Panel dispatch did not produce a verified result: ${messageOf(error)}. Inspect AE before retrying.`,
    );
  } finally {
    // This also runs after a timeout, so a script that the application reaches late finds no
    // permit.
    releaseStartupLock(lock, nonce);
  }
}
