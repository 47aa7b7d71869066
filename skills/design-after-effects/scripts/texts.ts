/** By the status that After Effects reported. */
export const MESSAGES: Partial<Record<string, string>> = {
  script_permission_required:
    "The running AE has Allow Scripts to Write Files and Access Network OFF. A language/version switch can select different preferences. With authorization for this setting, use start --enable-script-access; otherwise request that one permission change. Do not reinstall the connector.",
  permission_unverified:
    "AE script permission could not be verified. Inspect Scripting & Expressions in the active AE preferences; do not infer permission from an old language/version preference file.",
  ae_rendering: "AE is rendering. Wait for completion; do not reload its panel.",
};

/**
 * Next steps by situation, for outcomes that a status from After Effects does not explain. They
 * share one rule: no text suggests loading the panel again straight away, because a start that
 * gave no answer may still have taken effect, and a second load could open a second panel. The
 * text on the missing return channel belongs to Windows, where dispatch answers only an empty
 * string. The one on a missing acknowledgement is matched by its opening words in start.test.ts,
 * so rewording its beginning breaks that test.
 */
export const ADVICE = {
  loaded:
    "Keep the panel open. Check the current conversation AE MCP connection and read its project before editing.",
  recheck:
    "Check the current conversation AE MCP connection and project first. If still disconnected, run diagnose and resolve its specific blocker. A recovered lock is not proof that the previous panel failed. Do not create a second panel blindly.",
  noAcknowledgement:
    "No panel acknowledgement before timeout. Check the existing AE MCP connection, then run diagnose. On Windows check the active Scripting & Expressions permission through available UI; its command-line entry cannot return a permission error without file access. Do not immediately reload or reinstall.",
  noReturnChannel:
    "The Windows command-line entry has no synchronous scripting return channel. Inspect the running AE Scripting & Expressions setting using available UI capability. Do not treat a saved preference file as live evidence.",
  noReadiness:
    "AE did not return readiness. Check startup progress, system automation authorization and modal windows; no panel was reloaded.",
};

/**
 * This text repeats facts that live in code and has to change with them. The default timeout of
 * 120000 ms plus the margin of 30000 gives the 150000 advised for the outer runner, so a new
 * default alters two of these numbers. The recheck, busy and unresolved statuses are the exact
 * strings that the lock returns and that callers compare. The refusal of several instances is the
 * one in chooseApplication, and the two ways of loading are those in scriptInvocation.
 */
export const USAGE = `Usage: node ae-host.mjs inspect|diagnose|start --mcp-root <registered absolute package path> [--ae-path <application path>] [--timeout 120000] [--enable-script-access]
inspect is local and read-only; it reports package compatibility and the startup lock. startupSupported false from the connector installer only means that the package declares no launcher: run inspect all the same.
For the supported 1.13.0 layout (its 1.13.0+fix.1 build included), diagnose reads the running AE's script permission, version and language through the macOS DoScript event. It loads no panel, needs no file-write permission and never launches AE. Windows has no synchronous scripting return channel: where diagnosis stays unverified, inspect the active Scripting & Expressions setting through the user interface.
start loads the package's panel through DoScriptFile on macOS or AfterFX.exe -r on Windows. The bootstrap verifies live script permission and rendering first. On macOS permission errors come back directly, with no acknowledgement file; on Windows a missing acknowledgement can also mean blocked file permission, so inspect the user interface before a retry.
A Windows cold start keeps the new AE process open after the script and detaches it from this console; existing instances and macOS keep their lifecycle. None of this enables script access or repairs missing system environment variables.
Use --enable-script-access with start only when the user has authorized "Allow Scripts to Write Files and Access Network". It enables only that setting in the active AE preferences, saves it and reads it back before loading. Without the flag no preference is changed. Never infer current permission from an old language or version preferences file.
Concurrent starts wait within --timeout. startup_finished_recheck and lock_recovered_recheck mean: check the current conversation's MCP connection and project, then diagnose if needed; they do not mean reload. Only expired locks with a recorded dead owner are reclaimed; old locks of no recognizable owner are left in place. startup_busy means still occupied, startup_lock_unresolved that ownership is not established; neither calls for reinstalling.
Let the outer command runner allow at least --timeout plus 30000 ms (150000 ms by default). A command cut off by its outer time-out has an unsettled result: inspect or diagnose first, and never force-remove locks.
Reuse the instance that the user means; several running instances are refused as ambiguous. Keep the floating panel open. A panel acknowledgement, permission readiness and a recovered lock are not verified MCP connections: check the bridge of the current conversation's AE MCP connection and read its project before any edit. This script never installs or registers a connector and never edits a project; diagnose and the permission flag are not forwarded to package launchers that do not advertise them.`;
