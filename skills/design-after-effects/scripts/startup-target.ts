// How the registered package is started: by an entry that it declares, or through the panel of its one older release.
import { readFileSync, realpathSync } from "node:fs";
import { extname, isAbsolute, join, resolve } from "node:path";
import { codeOf, isFile, isInside, readJson } from "../../_shared/files";

/**
 * Carries a status for programs beside the message for people; packageAt reports that status as
 * the package's state.
 */
export class Failure extends Error {
  constructor(
    readonly status: string,
    message: string,
  ) {
    super(message);
  }
}

/**
 * The never return type lets the compiler narrow after a check: past it, declared is known to be a
 * string.
 */
export function fail(status: string, message: string): never {
  throw new Failure(status, message);
}

interface Manifest {
  name?: string;
  version: string;
  designAeStartup?: { protocolVersion?: unknown; entry?: unknown } | null;
}

export interface LegacyTarget {
  root: string;
  panel: string;
  packageVersion: string;
  bridgeVersion: string;
  mode: "installed_panel_compat";
}
/**
 * The mode field tells the two apart: it is set for a panel target and undefined for one with its
 * own entry.
 */
export type StartupTarget =
  LegacyTarget | { root: string; entry: string; packageVersion: string; mode?: undefined };

const PACKAGE = "after-effects-mcp";
const LIFECYCLE = ["initLastProcessedCommand();", "startCommandChecker();", "panel.show();"];

/**
 * A missing panel means an unsupported layout; any other error, such as denied access, is passed
 * on unchanged.
 */
function panelOf(root: string): string {
  try {
    return realpathSync(join(root, "build/scripts/mcp-bridge-auto.jsx"));
  } catch (error) {
    if (codeOf(error) !== "ENOENT") throw error;
    fail("startup_unsupported", "The installed package does not contain the supported bridge panel layout.");
  }
}

export function resolveLegacyPanel(root: string, { name, version }: Manifest): LegacyTarget {
  if (name !== PACKAGE || version !== "1.13.0") {
    fail(
      "startup_unsupported",
      "No declared launcher or supported 1.13.0 panel layout. Update the connector or use its documented manual panel route.",
    );
  }
  const panel = panelOf(root);
  // The panel's real path is tested, so a link that leads out of the package is refused.
  if (!isInside(root, panel) || !isFile(panel))
    fail("invalid_package", "Bridge panel must stay inside the registered MCP package.");
  const source = readFileSync(panel, "utf8");
  const bridgeVersion = source.match(/var BRIDGE_VERSION\s*=\s*"([^"]+)"/)?.[1];
  // The manifest's version is not enough: the panel's text must also name the expected bridge
  // version and contain all three lifecycle calls. They are only searched for, never run.
  if (bridgeVersion !== "1.13.0-mcp-enhanced" || !LIFECYCLE.every((call) => source.includes(call))) {
    fail("startup_unsupported", "Installed panel does not match the supported floating-panel lifecycle.");
  }
  return { root, panel, packageVersion: version, bridgeVersion, mode: "installed_panel_compat" };
}

export function resolveStartup(path?: string): StartupTarget {
  if (!path || !isAbsolute(path))
    fail("invalid_package", "--mcp-root must be the registered absolute MCP package path.");
  const root = realpathSync(path);
  const manifest = readJson<Manifest>(join(root, "package.json"));
  // Only an absent declaration leads to the older panel. A null one counts as declared, falls back
  // to an empty object below and is refused, since its protocol version is not 1.
  if (manifest.designAeStartup === undefined) return resolveLegacyPanel(root, manifest);

  const { protocolVersion, entry: declared } = manifest.designAeStartup ?? {};
  if (manifest.name !== PACKAGE || protocolVersion !== 1 || typeof declared !== "string") {
    fail(
      "startup_unsupported",
      "This installed MCP package does not expose a compatible startup entry. Update the connector package; do not reuse an old bridge launcher.",
    );
  }
  if (isAbsolute(declared)) fail("invalid_package", "Startup entry must be relative to its MCP package.");
  // Links and ".." are resolved before the check, so "../go.mjs" is judged by where it ends. A
  // path that does not exist throws here, without a Failure status.
  const entry = realpathSync(resolve(root, declared));
  if (!isInside(root, entry) || !isFile(entry) || extname(entry) !== ".mjs") {
    fail("invalid_package", "Startup entry must be an existing .mjs file inside its MCP package.");
  }
  return { root, entry, packageVersion: manifest.version };
}
