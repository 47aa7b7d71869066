/*
 * Tests the whole start of the panel, from choosing an application to the lock, the package's own
 * launcher and the environment probe. Panel starts run against an imitated host: the text that
 * would be sent to After Effects is evaluated there, and the host records what was done to it.
 * Launchers and command-line programs run as built files in temporary folders. Lock tests use a
 * simulated clock, so waiting takes no real time.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { expect, test } from "vitest";
import { builtFile, runBuilt, testFolder } from "../../_shared/folder.fixture";
import { acquireStartupLock, releaseStartupLock } from "./ae-startup-lock";
import { afterEffects, type HostState } from "./after-effects.fixture";
import { probeEnvironment } from "./environment";
import { resolveStartup } from "./startup-target";

/**
 * Imported from the built module, so these four are tested as bundled, while the other helpers
 * come from source.
 */
const { runLegacyPanel, chooseApplication, diagnosticInvocation, scriptInvocation } = await import(
  builtFile("design-after-effects/scripts/ae-panel-compat.mjs")
);
const APP = "/Applications/Adobe After Effects 2026.app";
/**
 * The lifecycle calls stand in a comment: resolveLegacyPanel only searches for their text, and
 * evaluating the panel must not call them.
 */
const PANEL =
  'var BRIDGE_VERSION = "1.13.0-mcp-enhanced"; // initLastProcessedCommand(); startCommandChecker(); panel.show();\n';

/**
 * Builds a package, a host and the collaborators of one start. The folder name holds a non-ASCII
 * character, a quote and U+2028, so every case also shows that such a path survives being written
 * into a script.
 */
function legacy(state?: HostState, { panel = "", platform = "darwin", running = [APP] } = {}) {
  const { at, write } = testFolder();
  write('包"\u2028/package.json', { name: "after-effects-mcp", version: "1.13.0" });
  write('包"\u2028/build/scripts/mcp-bridge-auto.jsx', PANEL + panel);
  mkdirSync(at("temp"));
  const host = afterEffects(state);
  const collaborators = {
    platform,
    tempRoot: at("temp"),
    probe: { processInspection: "complete", running, applications: [APP] },
    // The last argument is the script's text, the part that osascript would hand to After Effects.
    diagnoseImpl: async (app: string) => host.evaluate(diagnosticInvocation(app).args.at(-1)),
    async dispatchImpl(_: string, _app: string, file: string) {
      // Read while the start is still under way, since the temporary folder must be empty
      // afterwards. On Windows the value is withheld, as the real command line returns none.
      const value = host.evaluate(readFileSync(file, "utf8"));
      return platform === "darwin" ? value : "";
    },
  };
  const run = (options = {}, more = {}) =>
    runLegacyPanel(
      { ...resolveStartup(at('包"\u2028')), action: "start", timeoutMs: 30_000, ...options },
      { ...collaborators, ...more },
    );
  return { host, run, left: () => readdirSync(at("temp")) };
}

const ALLOW = { enableScriptAccess: true };
// The columns are the host's state, the setting, the options, the expected status and the host's
// actions in order. A Windows cold start with permission off must give "stays", "saved", "loaded".
// Where the host does not keep the change, the list ends at "saved", because the panel may load
// only after the setting has been read back. In the mismatch case the panel did run, so "loaded"
// is there although the start failed.
test.each<[HostState, object, object, string, string[]]>([
  [{ permission: 1 }, {}, {}, "panel_loaded_unverified", ["loaded"]],
  [{ permission: 0 }, {}, {}, "script_permission_required", []],
  [{}, {}, ALLOW, "permission_unverified", []],
  [
    { permission: 0 },
    { platform: "win32", running: [] },
    ALLOW,
    "panel_loaded_unverified",
    ["stays", "saved", "loaded"],
  ],
  [{ permission: 0, keepsChanges: false }, {}, ALLOW, "script_permission_required", ["saved"]],
  [{ permission: 0, rendering: true }, {}, ALLOW, "ae_rendering", []],
  [
    { permission: 1 },
    { platform: "win32", panel: 'throw new Error("a\\n\\"b\\u2028")' },
    {},
    "panel_load_failed",
    [],
  ],
  [{ permission: 1 }, { panel: 'BRIDGE_VERSION = "2"' }, {}, "panel_version_mismatch", ["loaded"]],
  [{ permission: 1 }, {}, { action: "inspect" }, "launch_available", []],
  [{ permission: 1 }, {}, { action: "diagnose" }, "script_access_ready", []],
  [{ permission: 0 }, {}, { action: "diagnose" }, "script_permission_required", []],
  [{ permission: 1 }, { running: [] }, { action: "diagnose" }, "ae_not_running", []],
])("a host with %j and %j, asked %j: %s", async (state, setting, options, status, did) => {
  const { host, run, left } = legacy(state, setting);
  // Derived from the status name: "panel_loaded_unverified" is a success, whereas
  // "permission_unverified" does not match and is not.
  const ok = /loaded_unverified|available|ready/.test(status);
  expect(await run(options)).toMatchObject({ ok, status, hostControlVerified: false });
  // The second list is the temporary folder: no script, acknowledgement or lock may remain,
  // whatever the outcome.
  expect([host.did, left()]).toEqual([did, []]);
});

test("two starts at once load the panel once", async () => {
  const { host, run } = legacy();
  // Both runs share one host and one temporary folder, so they compete for the same lock; the one
  // that waits must ask for a recheck instead of loading again.
  const results = await Promise.all([run(), run()]);
  expect(results.map(({ status }) => status)).toEqual([
    "panel_loaded_unverified",
    "startup_finished_recheck",
  ]);
  expect(host.did).toEqual(["loaded"]);
});

test("a bootstrap that runs after its attempt has ended does nothing", async () => {
  const { host, run } = legacy(undefined, { platform: "win32", running: [] });
  let queued = "";
  // Keeps the script's text and then fails, like a command cut off after After Effects had already
  // received the file.
  async function dispatchImpl(_: string, _app: string, file: string) {
    queued = readFileSync(file, "utf8");
    throw new Error("cut off");
  }
  await expect(run({}, { dispatchImpl })).rejects.toMatchObject({ status: "outcome_unknown" });
  // Evaluated late, the script must find its attempt over and leave the host untouched, or a
  // second panel could appear after a retry.
  expect([JSON.parse(host.evaluate(queued)).status, host.did]).toEqual(["startup_expired", []]);
  // Here dispatch succeeds but the script never runs, so only the timeout can end the wait; 1500
  // ms keeps that short.
  await expect(run({ timeoutMs: 1500 }, { dispatchImpl: async () => "" })).rejects.toThrow(
    "No panel acknowledgement",
  );
});

test("the application is never guessed, and its path is never source text", () => {
  // Returns a function, because toThrow has to make the call itself.
  const choose =
    (running: string[], applications: string[], path?: string, processInspection = "complete") =>
    () =>
      chooseApplication({ running, applications, processInspection }, path, "darwin");
  expect(choose([], [APP], undefined, "unknown")).toThrow("Cannot identify");
  expect(choose([APP, APP], [APP])).toThrow("Multiple AE");
  expect(choose([], [APP, "/B"])).toThrow("Specify the AE");
  expect(choose(["/B"], [APP], APP)).toThrow("Another AE version");
  expect(choose([], ["/bin/sh"], "/bin/sh")).toThrow("Expected an Adobe");
  // The file name holds a quote and a dollar sign and must come through unchanged as its own
  // argument, while the handler's text must not mention the application.
  expect(scriptInvocation("darwin", APP, '/"$.jsx').args).toEqual([
    "-e",
    expect.not.stringContaining("Adobe"),
    APP,
    '/"$.jsx',
  ]);
});

const NONCE = "12345678-1234-4234-8234-123456789abc";
// The clock starts at 100, so an expiry of 1 is past and 9999 is still ahead. Only a lock that is
// both expired and ownerless is removed; an expiry that is not a number, or a link in place of the
// folder, leaves ownership unresolved.
test.each([
  ["expired, its owner dead", { expiresAt: 1 }, false, "lock_recovered_recheck"],
  ["expired, its owner alive", { expiresAt: 1 }, true, "startup_busy"],
  ["not expired, its owner dead", { expiresAt: 9999 }, false, "startup_busy"],
  ["without a readable owner", { expiresAt: "1" }, false, "startup_lock_unresolved"],
  ["a link", { expiresAt: 1 }, false, "startup_lock_unresolved"],
])("a lock that is %s", async (kind, owner, isAlive, status) => {
  const { at, write } = testFolder();
  write("lock/owner.json", { schema: 1, pid: 5, nonce: NONCE, ...owner });
  symlinkSync(at("lock"), at("link"));
  // Releasing with a foreign nonce must do nothing; otherwise the acquisition below would meet no
  // lock at all.
  releaseStartupLock(at("lock"), "another");
  let time = 100;
  const hooks = {
    deadline: 1000,
    alive: () => isAlive,
    now: () => time,
    // Sleeping moves the clock on, so waiting for a busy lock reaches the deadline of 1000 at
    // once.
    sleep: async (ms: number) => (time += ms),
  };
  // Even the recovered lock is not acquired: the caller is told to recheck first.
  expect(await acquireStartupLock(at(kind === "a link" ? "link" : "lock"), hooks)).toEqual({
    acquired: false,
    status,
  });
  expect(existsSync(at("lock"))).toBe(status !== "lock_recovered_recheck");
});

/**
 * A launcher that reports its own arguments as the status, which shows exactly what was forwarded
 * to it.
 */
const ECHO = "console.log(JSON.stringify({ status: process.argv.slice(2).join('|') }))";
// A launcher that prints a status keeps its own exit code, here 7. One that ends without output
// gives "outcome_unknown" for start and "inspection_failed" for inspect, both with exit code 1. A
// timeout of 4999 is refused where 5000 passes.
test.each([
  ['start --timeout 5000 --ae-path a"$b', ECHO, {}, 'start|--timeout|5000|--ae-path|a"$b', 0],
  ["start", 'console.log(\'{"ok":false,"status":"busy"}\'); process.exitCode = 7', {}, "busy", 7],
  ["start", "process.exitCode = 7", {}, "outcome_unknown", 1],
  ["inspect", "process.kill(process.pid)", {}, "inspection_failed", 1],
  ["diagnose", ECHO, {}, "startup_unsupported", 1],
  ["start", ECHO, { protocolVersion: 2 }, "startup_unsupported", 1],
  ["start", ECHO, { entry: "link.mjs" }, "invalid_package", 1],
  ["start --timeout 4999", ECHO, {}, "invalid_arguments", 1],
  ["inspect --enable-script-access", ECHO, {}, "invalid_arguments", 1],
])("a declared entry, asked %s, case %#", async (line, entry, declared, status, exitCode) => {
  const { at, write } = testFolder();
  write("mcp/package.json", {
    name: "after-effects-mcp",
    designAeStartup: { protocolVersion: 1, entry: "go.mjs", ...declared },
  });
  write("mcp/go.mjs", entry);
  // The link lies inside the package but leads outside it, so its target has to be judged, not its
  // name.
  symlinkSync(write("outside.mjs", entry), at("mcp/link.mjs"));
  const { code, stdout, stderr } = await runBuilt("design-after-effects/scripts/ae-host.mjs", [
    ...line.split(" "),
    "--mcp-root",
    at("mcp"),
  ]);
  // Exit code 1 marks the program's own refusals, which go to standard error; a launcher's answer
  // is on standard output.
  expect([JSON.parse(exitCode === 1 ? stderr : stdout).status, code]).toEqual([status, exitCode]);
});

test("the probe finds installations and instances, and says what it could not read", async () => {
  const { root, at, write } = testFolder();
  const app = at("Adobe After Effects 2026/Adobe After Effects 2026.app");
  const executable = write(
    "Adobe After Effects 2026/Adobe After Effects 2026.app/Contents/MacOS/After Effects",
  );
  // A bundle without an executable, which the scan meets and must leave out.
  write("Adobe After Effects 2023.app/empty");
  const probe = (platform: string, listing: string) =>
    probeEnvironment({
      platform,
      applicationRoots: [root],
      processReader: async () => listing,
      mcpRoot: at("gone"),
    });
  // Of the three lines only the first is the application: the helper has a trailing argument and
  // the shell is another program.
  expect(await probe("darwin", `${executable}\n${executable} -helper\n/bin/sh`)).toMatchObject({
    applications: [app],
    running: [app],
    processInspection: "complete",
    package: { state: "missing" },
  });
  const elsewhere = write("else/AfterFX.exe");
  // Two processes of one executable are two running entries but one application, found through the
  // process list alone.
  expect(await probe("win32", JSON.stringify([elsewhere, elsewhere]))).toMatchObject({
    applications: [elsewhere],
    running: [elsewhere, elsewhere],
  });
  expect(await probe("win32", "[null]")).toMatchObject({
    processInspection: "unknown",
    warnings: [expect.stringContaining("unreadable")],
  });
  // Runs against the real machine, so it checks only the one field that does not depend on what is
  // installed.
  const { stdout } = await runBuilt("design-after-effects/scripts/probe-environment.mjs", []);
  expect(JSON.parse(stdout).connection).toBe("unverified");
});
