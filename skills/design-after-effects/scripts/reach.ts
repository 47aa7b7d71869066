// Which After Effects is meant, and how a script gets to it. Paths and texts travel as arguments, never as source.
import { MIB, pathsOf, samePath } from "../../_shared/desktop/system";
import { outputOf, startApplication } from "../../_shared/process";
import { diagnosticScript } from "./bootstrap";
import type { Environment } from "./environment";
import { fail } from "./startup-target";

/**
 * The part of the environment that the choice needs, so a test can pass these three fields alone.
 */
export type Probe = Pick<Environment, "processInspection" | "running" | "applications">;

export const unsupported = () =>
  fail("unsupported_platform", "AE panel startup supports macOS and Windows only.");

/**
 * Checks run from the least certain knowledge up: an incomplete process list or several instances
 * end the choice before any path is considered.
 */
export function chooseApplication(
  { processInspection, running, applications }: Probe,
  aePath: string | undefined,
  platform: string,
): string {
  if (processInspection !== "complete")
    fail("inspection_failed", "Cannot identify running AE instances; no startup was sent.");
  if (running.length > 1)
    fail(
      "ambiguous_ae",
      "Multiple AE instances are running; choose one instance before loading a shared bridge.",
    );
  if (!aePath) {
    // One running instance decides by itself. With none running there must be exactly one
    // installation: two, or zero, are refused rather than guessed.
    if (running.length === 0 && applications.length !== 1) {
      fail(
        "ambiguous_ae",
        "Specify the AE application path when no unique installed or running application is available.",
      );
    }
    return running[0] ?? applications[0];
  }
  const name = platform === "win32" ? /[\\/]AfterFX\.exe$/i : /\/Adobe After Effects[^/]*\.app$/;
  if (!pathsOf(platform).isAbsolute(aePath) || !name.test(aePath))
    fail("invalid_ae_path", "Expected an Adobe After Effects .app or AfterFX.exe path.");
  // Compared by the platform's path rules, not as plain strings.
  const isChosen = (path: string) => samePath(path, aePath, platform);
  if (!applications.some(isChosen))
    fail("invalid_ae_path", "The selected AE executable could not be verified.");
  // With nothing running this holds trivially, so a verified path may be started; a different
  // running copy is refused.
  if (!running.every(isChosen))
    fail("different_ae_running", "Another AE version is running; no second instance was started.");
  return aePath;
}

/** An Apple event waits two minutes unless told otherwise; our own limit is the one that counts. */
function appleEvent(event: string, value: string, app: string, given: string) {
  // The application is known only at run time, so the handler uses raw event codes, which need
  // none of its vocabulary. Application and payload arrive through argv and need no quoting.
  const handler = [
    "on run argv",
    `set payload to ${value}`,
    "with timeout of 200 seconds",
    `tell application (item 1 of argv) to return «event ${event}» payload`,
    "end timeout",
    "end run",
  ];
  return { command: "/usr/bin/osascript", args: ["-e", handler.join("\n"), app, given] };
}

export function scriptInvocation(platform: string, app: string, file: string) {
  if (platform === "darwin") return appleEvent("miscfile", "POSIX file (item 2 of argv)", app, file);
  return platform === "win32" ? { command: app, args: ["-r", file] } : unsupported();
}

/**
 * The script's text is itself the payload, so unlike scriptInvocation this needs no file.
 */
export const diagnosticInvocation = (app: string) =>
  appleEvent("miscdosc", "item 2 of argv", app, diagnosticScript());

export function diagnose(app: string, timeoutMs: number): Promise<string> {
  const { command, args } = diagnosticInvocation(app);
  return outputOf(command, args, { timeoutMs, maxBytes: MIB });
}

/** Answers the script's value on macOS; Windows gives nothing back. */
export async function dispatch(
  platform: string,
  app: string,
  file: string,
  timeoutMs: number,
  isRunning: boolean,
): Promise<string> {
  // Built first, so an unsupported platform fails before anything is launched.
  const { command, args } = scriptInvocation(platform, app, file);
  // The empty string means no answer, not success; the caller has to learn the outcome in another
  // way.
  if (platform === "win32") return startApplication(command, args, !isRunning).then(() => "");
  // Opening gets its own shorter limit: 10 seconds of a 30-second timeout, or all 5 of a 5-second
  // one. The script then gets the full timeout.
  if (!isRunning) await outputOf("/usr/bin/open", ["-a", app], { timeoutMs: Math.min(10_000, timeoutMs) });
  return outputOf(command, args, { timeoutMs, maxBytes: MIB });
}
