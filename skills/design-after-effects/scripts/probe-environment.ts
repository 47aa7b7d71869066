/*
 * Command-line front of the environment probe: reads two optional paths, runs the probe and prints
 * its result as JSON. It also re-exports the probe and its process helpers for importers. An error
 * is printed to standard error as a JSON object with ok false.
 */
import { usageOf } from "../../_shared/desktop/verdict";
import { messageOf, printJson, runAsProgram } from "../../_shared/front";
import { readPairs } from "../../_shared/options";
import { probeEnvironment } from "./environment";

export { parseRunningApps, readProcesses } from "./environment";
export { probeEnvironment };

async function main(args: string[]) {
  // Help is recognized only as the sole argument; next to others it is refused as an unknown
  // option.
  if (args.join() === "--help") {
    console.log(
      usageOf(
        import.meta.url,
        "[--mcp-root <registered absolute package path>] [--ae-path <absolute application path>]",
      ),
    );
    return console.log(
      "Read-only macOS/Windows discovery. Omit unknown package paths; not_located does not mean uninstalled. Never reports a verified AE connection.",
    );
  }
  const given = readPairs(args, ["--mcp-root", "--ae-path"]);
  if (!given) throw new Error("Unknown, missing or duplicated option. Use --help.");
  printJson(await probeEnvironment({ mcpRoot: given["--mcp-root"], aePath: given["--ae-path"] }));
}

await runAsProgram(import.meta.url, main, (error) =>
  console.error(JSON.stringify({ ok: false, message: messageOf(error) })),
);
