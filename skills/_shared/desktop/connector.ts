// Decides whether a connector's installation may start, and whether it may start once more.
import { binding, type ConnectorResult, failure, parseResult, post } from "./desktop-gateway";
import { runVerdict, usageOf } from "./verdict";

/**
 * Only `ok` together with `repaired: true` leads to another installation; `ok` alone means that
 * nothing was mended.
 */
export interface Recovery {
  ok: boolean;
  code: string;
  repaired?: boolean;
}
type Repair = (options: { packageDir: string; env: NodeJS.ProcessEnv }) => Promise<Recovery>;

export interface ConnectorProfile {
  connectorId: string;
  /** As the application is named in messages. */
  name: string;
  /** What a connection does not prove to respond. */
  control: string;
  closingHelp: string;
  /** Mends the package after a failed add-on installation on Windows. */
  repair?: Repair;
}

export interface PrepareOptions {
  args?: string[];
  env?: NodeJS.ProcessEnv;
  postImpl?: typeof post;
  /**
   * Limit for one installation request, not for the whole run. A status request gets at most 15 s
   * of it.
   */
  timeoutMs?: number;
  platform?: string;
  repairImpl?: Repair;
}

/**
 * `preparationRetried` marks that a second installation was requested, and `recovery` that the
 * repair path was entered, whatever came of it.
 */
export type Preparation = ConnectorResult & { preparationRetried?: true; recovery?: Recovery };

/**
 * Any other status from 400 up, such as 500, is reported as `preparation_result_unavailable`.
 */
const REFUSALS: Record<number, string> = {
  401: "desktop_access_denied",
  403: "desktop_access_denied",
  404: "desktop_update_required",
  409: "workspace_binding_changed",
  428: "workspace_binding_changed",
};

/** Nothing may be installed on top of this. */
const isSettled = ({ ok, state, mcpConnected }: ConnectorResult) =>
  !ok || state === "installing" || (state === "installed" && mcpConnected);

/**
 * The advised time-outs cover the longest path. Two installations of 600,000 ms and two status
 * checks of 15,000 ms make 1,230,000 ms, within the 1,260,000; the path with a repair has a third
 * check and the repair itself to fit in.
 */
const helpOf = (moduleUrl: string, { control, closingHelp, repair }: ConnectorProfile) => [
  usageOf(moduleUrl, "[--status | --install]"),
  "Run it inside the local command environment of the current conversation.",
  "No argument or --status inspects without installing. --install inspects first, then installs or enables only if the connector is not already connected.",
  "Uses the host-provided GATEWAY_URL and WEXO_WORKSPACE_* binding; never scans ports or reads credential or configuration files. A missing binding needs a supported desktop runtime. No endpoint or password arguments are accepted.",
  "An installation can show a system authorization dialog; passwords are handled there.",
  `A command runner that needs a time-out allows at least ${repair ? 1_500_000 : 1_260_000} ms for --install.`,
  ...(repair
    ? [
        "On a Windows add-on failure it inspects the managed Python bundle, and `recovery` says whether its pywin32 dependency is missing. That is repaired, with one retry, only from a pinned wheel verified by its hash, and this version pins none. The global Python and the preferences are unchanged.",
      ]
    : []),
  "After a confirmed package failure it inspects the status again and retries once. An unverified outcome, an authorization failure or an active installation is never retried. Do not run it in a loop; after a time-out or an interruption run --status before deciding to retry.",
  `Installed and MCP-connected does not prove that the application runs or that its ${control} responds.`,
  closingHelp,
];

export function createConnector(profile: ConnectorProfile) {
  const { connectorId } = profile;

  async function prepareConnector(options: PrepareOptions = {}): Promise<Preparation> {
    const {
      args = [],
      env = process.env,
      postImpl = post,
      timeoutMs = 600_000,
      platform = process.platform,
    } = options;
    const [wish = "--status"] = args;
    if (args.length > 1 || !["--status", "--install"].includes(wish)) {
      return failure("invalid_arguments", "Use --help. Only --status or --install is accepted.");
    }
    // Looked up after the arguments are checked, so a wrong argument is reported as such even
    // without a desktop.
    const bound = binding(env);
    if (!bound) {
      return failure(
        "desktop_context_unavailable",
        "Run this script from the current conversation. A compatible desktop workspace binding is required; do not guess ports or copy credentials.",
      );
    }

    // Gives a result even when the request fails. A time-out or a dropped connection becomes an
    // empty body, which does not parse, and so does a redirect, whose body is not read. Both end
    // as a failure without a `state`, which the steps below take as unverified.
    async function request(action: "status" | "install"): Promise<ConnectorResult> {
      const limit = action === "install" ? timeoutMs : Math.min(timeoutMs, 15_000);
      const reply = await postImpl(bound!, JSON.stringify({ connectorId, action }), limit).catch(
        () => undefined,
      );
      if (reply && reply.status >= 400) {
        return failure(
          REFUSALS[reply.status] ?? "preparation_result_unavailable",
          "Installation was not verified. Check --status before retrying; use the connector page if the desktop does not support this entry.",
        );
      }
      return (
        parseResult(reply?.body ?? "", connectorId) ??
        failure(
          "preparation_result_unavailable",
          `No verified result. Installation may still be running: check --status before retrying. No ${profile.name} control has been verified.`,
        )
      );
    }
    const installAgain = async () => ({ ...(await request("install")), preparationRetried: true as const });

    // `failed` is the first installation's result; the package path comes from the status asked
    // for after it, and without a path no repair is tried.
    async function repairAndInstall(
      failed: ConnectorResult,
      { packageDir }: ConnectorResult,
      repair: Repair,
    ) {
      const recovery: Recovery = packageDir
        ? await repair({ packageDir, env })
        : { ok: false, code: "package_path_unavailable" };
      // With nothing mended, a second installation would meet the same package, so the first
      // failure is returned with the recovery beside it.
      if (!recovery.ok || recovery.repaired !== true) return { ...failed, recovery };
      const after = await request("status");
      // The repair took time, so the state is asked for again: by now an installation may be
      // running or finished elsewhere.
      if (isSettled(after)) return { ...after, recovery };
      // The mended package must still be the one in place. If the path went from `/p` to `/q`, the
      // repair was done on a package that is no longer used.
      if (after.packageDir === packageDir) return { ...(await installAgain()), recovery };
      const changed =
        "The staged package changed during repair. Check current status before another installation.";
      return { ...failure("package_changed", changed), recovery };
    }

    // Asked for even with `--install`, so that a connector that is already connected or being
    // installed is left alone.
    const found = await request("status");
    if (wish !== "--install" || isSettled(found)) return found;
    const installed = await request("install");
    // A retry needs a failure that the desktop itself reported. After a time-out there is no
    // `state`, and the installation may still be running, so that result is final.
    if (installed.ok || installed.state !== "failed") return installed;
    const isRepairable = profile.repair && platform === "win32" && installed.code === "addon_install_failed";
    // Two failures allow a second try: a package download on any platform, and a failed add-on on
    // Windows if the profile has a repair.
    if (!isRepairable && installed.code !== "package_download_failed") return installed;

    // Another conversation may have begun on the same connector meanwhile.
    const now = await request("status");
    if (isSettled(now)) return now;
    if (isRepairable) return repairAndInstall(installed, now, options.repairImpl ?? profile.repair!);
    // A failed download is retried only if the connector is still absent; in any other state the
    // first failure stands.
    return now.state === "not_installed" ? installAgain() : installed;
  }

  return {
    prepareConnector,
    // The same `prepareConnector` serves the command line and callers in code.
    run: (moduleUrl: string) => runVerdict(moduleUrl, helpOf(moduleUrl, profile), prepareConnector),
  };
}
