/*
 * Finds out which After Effects installations exist, which are running and whether the registered
 * package can be started. The probe fills one result step by step: a given path, the usual
 * application folders, the process list, then the package. Paths from the first three pass through
 * one check that resolves and deduplicates them. Most trouble becomes a warning or a state instead
 * of an error, so a partial answer still reaches the caller; relative paths given as options are
 * refused by throwing.
 */
import { existsSync, readdirSync, realpathSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import {
  applicationRoots,
  isDesktop,
  macBundles,
  processListing,
  windowsPaths,
} from "../../_shared/desktop/system";
import { codeOf, isFile } from "../../_shared/files";
import { messageOf } from "../../_shared/front";
import { Failure, resolveStartup } from "./startup-target";

export interface Environment {
  platform: string;
  supported: boolean;
  applications: string[];
  /** One entry a process. */
  running: string[];
  /** "unknown" never means that nothing runs. */
  processInspection: "complete" | "unknown";
  warnings: string[];
  /**
   * The state is "not_located" without a given root, "startup_supported" when resolved, "missing"
   * when the root does not exist, and otherwise the status of the refusal.
   */
  package: { state: string; root?: string; version?: string; message?: string };
  connection: "unverified";
}

interface Options {
  platform?: string;
  mcpRoot?: string;
  aePath?: string;
  applicationRoots?: string[];
  /**
   * Replaceable so that a listing can be supplied without reading real processes.
   */
  processReader?(platform: string): Promise<string>;
}

export const readProcesses = (platform: string) => processListing(platform, "AfterFX.exe", "command");

export function parseRunningApps(platform: string, output: string): string[] {
  // Anchored at the end, so a line that goes on with " -helper" after the executable is not taken
  // for the application.
  const isMain = (line: string) =>
    /\/Adobe After Effects[^/]*\.app\/Contents\/MacOS\/After Effects$/.test(line);
  const running = platform === "darwin" ? macBundles(output, isMain) : windowsPaths(output);
  if (!running) throw new Error("A running AE process has an unreadable executable path.");
  return running;
}

/**
 * On macOS the bundle may lie in the root itself or one folder down. On Windows the path is only
 * composed, and verify drops it if no file is there.
 */
function* candidatesIn(root: string, platform: string) {
  for (const name of readdirSync(root).filter((one) => /^Adobe After Effects(?:\s|$)/.test(one))) {
    const path = join(root, name);
    if (platform === "win32") yield join(path, "Support Files", "AfterFX.exe");
    else if (name.endsWith(".app")) yield path;
    else
      for (const child of readdirSync(path))
        if (/^Adobe After Effects.*\.app$/.test(child)) yield join(path, child);
  }
}

function packageAt(root: string): Environment["package"] {
  // Thrown outside the try, so a relative root rejects the whole probe instead of becoming a
  // package state.
  if (!isAbsolute(root)) throw new Error("--mcp-root must be the registered absolute package path.");
  try {
    const target = resolveStartup(root);
    return { state: "startup_supported", root: target.root, version: target.packageVersion };
  } catch (error) {
    // Errors that are not a Failure, such as an unreadable package.json, carry no status and count
    // as "invalid_package".
    const refusal = error instanceof Failure ? error.status : "invalid_package";
    return { state: existsSync(root) ? refusal : "missing", root, message: messageOf(error) };
  }
}

/** Only looks: nothing is started, and nothing of the package is run. */
export async function probeEnvironment(options: Options = {}): Promise<Environment> {
  const { platform = process.platform, mcpRoot, aePath, processReader = readProcesses } = options;
  const found: Environment = {
    platform,
    supported: isDesktop(platform),
    applications: [],
    running: [],
    processInspection: "unknown",
    warnings: [],
    package: { state: "not_located" },
    connection: "unverified",
  };
  if (!found.supported) return found;
  const executableOf = (app: string) =>
    platform === "win32" ? app : join(app, "Contents/MacOS/After Effects");
  function verify(app: string) {
    // The real path is compared, so an installation reached through a link and directly is listed
    // once.
    const real = isFile(executableOf(app)) && realpathSync(app);
    if (real && !found.applications.includes(real)) found.applications.push(real);
  }

  if (aePath) {
    if (!isAbsolute(aePath)) throw new Error("--ae-path must be an absolute application path.");
    verify(aePath);
  }
  for (const root of options.applicationRoots ?? applicationRoots("Adobe", platform)) {
    try {
      for (const app of candidatesIn(root, platform)) verify(app);
    } catch (error) {
      // A root that does not exist is ordinary. Any other error ends the scan of that root with a
      // warning, while what was found before it stays.
      if (codeOf(error) !== "ENOENT")
        found.warnings.push(`Application scan incomplete: ${root} (${codeOf(error) ?? "read failed"})`);
    }
  }
  if (aePath && !existsSync(executableOf(aePath)))
    found.warnings.push("The supplied AE application path could not be verified.");

  try {
    found.running = parseRunningApps(platform, await processReader(platform));
    for (const app of found.running) {
      if (platform === "win32" && !/AfterFX\.exe$/i.test(app)) throw new Error("Unexpected AE executable");
      // A running copy outside the scanned folders is thereby listed as an application too.
      verify(app);
    }
    // Set last, so an error in reading, parsing or verifying leaves "unknown", even if running has
    // already been filled.
    found.processInspection = "complete";
  } catch (error) {
    found.warnings.push(`Process inspection failed: ${messageOf(error)}`);
  }
  if (mcpRoot) found.package = packageAt(mcpRoot);
  return found;
}
