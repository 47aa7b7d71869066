/*
 * Offers inspect, diagnose and start for the After Effects panel on the command line. parseArgs
 * checks the arguments and resolves the startup target, then delegate takes one of two routes: a
 * target with a mode is handled in this process by runLegacyPanel, and any other is run as a child
 * process from its own entry. Both routes give an exit code and texts for main to print. Failures
 * are thrown and end up on stderr as one line of JSON.
 */
import { MIB } from "../../_shared/desktop/system";
import { fieldsIn } from "../../_shared/files";
import { messageOf, runAsProgram } from "../../_shared/front";
import { runProcess } from "../../_shared/process";
import { runLegacyPanel } from "./ae-panel-compat";
import { Failure, fail, resolveStartup } from "./startup-target";
import { USAGE } from "./texts";

export { resolveStartup };

const invalid = (message: string) => fail("invalid_arguments", message);

export function parseArgs([action, ...rest]: string[]) {
  if (!["inspect", "diagnose", "start"].includes(action)) invalid("Expected inspect, diagnose or start.");
  const given = new Map<string, string>();
  let enableScriptAccess = false;
  for (let name = rest.shift(); name !== undefined; name = rest.shift()) {
    if (name === "--enable-script-access") {
      if (enableScriptAccess || action !== "start")
        invalid("Permission changes are only accepted with start.");
      enableScriptAccess = true;
      continue;
    }
    // A name without a value gets an empty one, which the next check refuses together with unknown
    // and repeated names.
    const value = rest.shift() ?? "";
    if (!["--mcp-root", "--ae-path", "--timeout"].includes(name) || !value || given.has(name)) {
      invalid(`Unknown, missing or duplicated option: ${name}`);
    }
    given.set(name, value);
  }
  const timeoutMs = Number(given.get("--timeout") ?? 120_000);
  // Text that is not a number becomes NaN and fails the integer test; 5000 and 180000 are
  // themselves accepted.
  if (!Number.isInteger(timeoutMs) || timeoutMs < 5000 || timeoutMs > 180_000)
    invalid("--timeout must be 5000–180000 ms.");

  const target = resolveStartup(given.get("--mcp-root"));
  // A target without a mode has its own launcher, and the permission flag is not among the
  // forwarded arguments, so the request is refused here instead of being dropped.
  if (!target.mode && (action === "diagnose" || enableScriptAccess)) {
    fail(
      "startup_unsupported",
      "This declared package launcher has no advertised diagnostic/permission contract. Use its supported interface or inspect the active AE settings through UI.",
    );
  }
  const aePath = given.get("--ae-path");
  const forwarded = [action, "--timeout", String(timeoutMs), ...(aePath ? ["--ae-path", aePath] : [])];
  return { ...target, forwarded, timeoutMs, action, aePath, enableScriptAccess };
}

export async function delegate(args: string[]) {
  const options = parseArgs(args);
  if (options.mode) {
    const result = await runLegacyPanel(options);
    return { exitCode: result.ok ? 0 : 1, stdout: `${JSON.stringify(result, null, 2)}\n`, stderr: "" };
  }
  const { entry, forwarded, root, timeoutMs, action } = options;
  // The child gets ten seconds more than the limit it is told, so it can report its own timeout
  // first: the default 120000 ms is enforced at 130000.
  const limits = { cwd: root, timeoutMs: timeoutMs + 10_000, maxBytes: MIB };
  const { code, error, timedOut, overflowed, stdout, stderr } = await runProcess(
    process.execPath,
    [entry, ...forwarded],
    limits,
  );
  if (error) throw error;
  if (code === null || timedOut || overflowed) {
    // An interrupted start may already have acted on the application, so it is not reported as a
    // plain failure.
    const status = action === "start" ? "outcome_unknown" : "inspection_failed";
    fail(
      status,
      "The package startup entry was interrupted or exceeded its time budget. Inspect actual state before retrying.",
    );
  }
  // On Windows a process that was ended reports a plain code; only a stated failure shows that a retry is safe.
  const { ok, status } = fieldsIn(stdout);
  // A failed start that prints ok false and a status is passed on with its own exit code; the same
  // exit code with any other output is thrown as outcome_unknown.
  if (code !== 0 && action === "start" && !(ok === false && typeof status === "string")) {
    fail(
      "outcome_unknown",
      "Startup exited without a verified failure result. Inspect the running application and connection before retrying.",
    );
  }
  return { exitCode: code, stdout, stderr };
}

async function main(args: string[]) {
  if (args.join() === "--help") return console.log(USAGE);
  const { exitCode, stdout, stderr } = await delegate(args);
  process.stdout.write(stdout);
  process.stderr.write(stderr);
  return exitCode;
}

await runAsProgram(import.meta.url, main, (error) => {
  const status = error instanceof Failure ? error.status : "environment_error";
  console.error(JSON.stringify({ ok: false, status, message: messageOf(error) }));
});
