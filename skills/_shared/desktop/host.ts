// Finds an application and opens it, without ever disturbing one that runs.
import { isFile } from "../files";
import { readPairs } from "../options";
import { outputOf, type Runner, startApplication } from "../process";
import { type ApplicationProfile, installationsIn, verifiedApp } from "./installations";
import {
  applicationRoots,
  isDesktop,
  macBundles,
  pathsOf,
  powerShell,
  processListing,
  samePath,
  windowsPaths,
} from "./system";
import { runVerdict, usageOf } from "./verdict";

/**
 * An empty list allows a launch only when known is true; with known false it means that the
 * processes could not be read.
 */
export interface Processes {
  known: boolean;
  /** One application path a process. */
  matching: string[];
}

interface Verdict {
  ok: boolean;
  code: string;
  selectedApplication?: string;
  fileNotOpened?: true;
  requestedFile?: string;
}

export interface HostResult extends Verdict {
  platform: string;
  /**
   * The type allows only false, so no verdict can claim control over the application, not even
   * after a successful launch.
   */
  hostControlVerified: false;
  documentControlVerified: false;
  /**
   * Left out, like processes, when the arguments or the platform are refused, because nothing has
   * been searched by then.
   */
  candidates?: string[];
  processes?: Processes;
}

export interface HostOptions {
  args: string[];
  platform?: string;
  roots?: string[];
  processReader?(platform: string): Promise<Processes>;
  launchImpl?(platform: string, app: string, file?: string): Promise<unknown>;
}

const UNKNOWN: Processes = { known: false, matching: [] };
const refusal = (code: string): Verdict => ({ ok: false, code });

export function createHost(profile: ApplicationProfile) {
  const rootsFor = (platform: string, env = process.env) => applicationRoots(profile.vendor, platform, env);

  const discoverApps = ({
    platform = process.platform,
    roots = rootsFor(platform),
  }: Omit<HostOptions, "args"> = {}) => installationsIn(profile, roots, platform);

  function parseProcesses(platform: string, listing: string): Processes {
    // Helpers inside the bundle have other names.
    const isMain = (line: string) =>
      line.includes(".app/Contents/MacOS/") &&
      line.split("/").at(-1)!.toLowerCase().includes(profile.macName);
    const matching = platform === "darwin" ? macBundles(listing, isMain) : windowsPaths(listing);
    // An empty list is truthy and stays known. windowsPaths gives null as soon as one entry is no
    // path, so a listing of one good path and one null is unknown, not a single match.
    return matching ? { known: true, matching } : UNKNOWN;
  }

  // The catch comes last so that it covers a failed command as well as a listing that is no JSON.
  const readProcesses = (platform: string) =>
    processListing(platform, profile.exe, "comm")
      .then((listing) => parseProcesses(platform, listing))
      .catch(() => UNKNOWN);

  async function launchApp(platform: string, app: string, file?: string, run?: Runner): Promise<unknown> {
    const files = file ? [file] : [];
    const timeoutMs = 15_000;
    if (platform === "darwin") return outputOf("/usr/bin/open", ["-a", app, ...files], { timeoutMs }, run);
    const { launchVariable } = profile;
    if (!launchVariable) return startApplication(app, files);
    // The script text holds only the variable's name; the path itself goes through the
    // environment, so quotes or $ in it are not read as PowerShell.
    const args = powerShell(`Start-Process -FilePath $env:${launchVariable} -WindowStyle Normal`);
    return outputOf(
      "powershell.exe",
      args,
      { timeoutMs, env: { ...process.env, [launchVariable]: app } },
      run,
    );
  }

  async function inspectOrLaunch(options: HostOptions): Promise<HostResult> {
    const {
      platform = process.platform,
      roots,
      processReader = readProcesses,
      launchImpl = launchApp,
    } = options;
    const unproven = { platform, hostControlVerified: false, documentControlVerified: false } as const;
    const [action = "--status", ...rest] = options.args;
    // --file counts only for a launch of an application that has project files, so --status --file
    // P is refused here.
    const given = readPairs(rest, profile.files && action === "--launch" ? ["--app", "--file"] : ["--app"]);
    if (!given || !["--status", "--launch"].includes(action))
      return { ...unproven, ...refusal("invalid_arguments") };
    if (!isDesktop(platform)) return { ...unproven, ...refusal("unsupported_platform") };

    const { "--app": app, "--file": file } = given;
    const candidates = discoverApps({ platform, roots });
    const candidate = (path: string) => candidates.find((one) => samePath(one, path, platform));
    const processes = await processReader(platform).catch(() => UNKNOWN);
    // Applications outside the roots join the candidates if they run or were named, and if
    // verifiedApp accepts them. This must happen before decide: a running copy found elsewhere can
    // then be reused, while a running path that is no installation stays out and ends in
    // running_application_unverified.
    for (const path of [...processes.matching, ...(app ? [app] : [])]) {
      const real = verifiedApp(profile, path, platform);
      if (real && !candidate(real)) candidates.push(real);
    }

    function reuse(running: string): Verdict {
      if (app && !samePath(app, running, platform)) return refusal("different_application_running");
      if (!candidate(running)) return refusal("running_application_unverified");
      // A running instance is never handed the file, and fileNotOpened tells the caller so.
      // Without a file the spread adds no key.
      return {
        ok: true,
        code: "already_running",
        selectedApplication: running,
        ...(file && { fileNotOpened: true }),
      };
    }

    async function launch(): Promise<Verdict> {
      if (candidates.length === 0) return refusal("application_not_found");
      if (!app && candidates.length > 1) return refusal("select_application");
      // decide has already refused an app without a candidate, so the lookup cannot fail; it
      // yields the listed path in place of the typed one.
      const selectedApplication = app ? candidate(app)! : candidates[0];
      const { isAbsolute, extname } = pathsOf(platform);
      // The ending is compared in lower case, so /x/a.TOE passes for .toe; a relative path is
      // refused even if the file exists.
      if (
        file &&
        !(isAbsolute(file) && profile.files?.includes(extname(file).toLowerCase()) && isFile(file))
      ) {
        return refusal("invalid_project_file");
      }
      return launchImpl(platform, selectedApplication, file).then(
        () => ({
          ok: true,
          code: "launch_requested",
          selectedApplication,
          ...(file && { requestedFile: file }),
        }),
        () => ({ ...refusal("launch_failed"), selectedApplication }),
      );
    }

    function decide() {
      if (app && !candidate(app)) return refusal("application_not_discovered");
      // Status is answered before the process checks, so it succeeds even when the list could not
      // be read. Without candidates it is still ok, whereas launch refuses with the same code: a
      // script then ends with 0 for the one and 2 for the other.
      if (action === "--status")
        return { ok: true, code: candidates.length > 0 ? "inspected" : "application_not_found" };
      if (!processes.known) return refusal("process_inspection_unavailable");
      if (processes.matching.length > 1) return refusal("ambiguous_running_instances");
      return processes.matching.length === 1 ? reuse(processes.matching[0]) : launch();
    }
    return { ...unproven, candidates, processes, ...(await decide()) };
  }

  const helpOf = (moduleUrl: string) => [
    usageOf(
      moduleUrl,
      `[--status | --launch] [--app ABSOLUTE_APP_PATH]${profile.files ? " [--file ABSOLUTE_TOE_OR_TOX_PATH]" : ""}`,
    ),
    "Read-only status discovers standard/custom installations and running instances on macOS/Windows.",
    "Launch reuses a running instance; unknown or multiple processes block a new launch. No application download, process killing, plugin injection or preference changes.",
    ...(profile.files
      ? [
          "--file opens an existing trusted .toe/.tox only when no instance is running. Keep all companion resources together. In a running application, use its existing import controls; this helper does not switch projects.",
        ]
      : []),
    "Launch acceptance is not host control. Read the actual project through the current conversation before editing.",
  ];

  return {
    discoverApps,
    parseProcesses,
    launchApp,
    inspectOrLaunch,
    // runVerdict hands over nothing but args, so the platform, the roots, the process reader and
    // the start take their defaults.
    run: (moduleUrl: string) => runVerdict(moduleUrl, helpOf(moduleUrl), inspectOrLaunch),
  };
}
