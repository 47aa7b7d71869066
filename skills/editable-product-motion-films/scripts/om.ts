// The one way into the motion engine. It installs nothing.
import { existsSync } from "node:fs";
import { CommandError, runAsProgram } from "../../_shared/front";
import { pathWithTools } from "../tools/search";

const OLDEST_NODE = 20;

await runAsProgram(import.meta.url, async (args) => {
  const { node } = process.versions;
  // parseInt stops at the first dot, so `20.11.1` counts as 20.
  if (Number.parseInt(node, 10) < OLDEST_NODE) {
    throw new CommandError(
      `editable-product-motion-films needs Node.js ${OLDEST_NODE} or later (found ${node}). Use the host's supported runtime.`,
    );
  }
  // Set before the engine is loaded, so that its own lookups and the programs it starts see the
  // linked tools.
  process.env.PATH = pathWithTools(process.env, process.cwd());
  const commandLine = new URL("../vendor/palvex-motion/cli/om.mjs", import.meta.url);
  if (!existsSync(commandLine)) {
    throw new CommandError(
      "Bundled engine missing. Import the complete skill ZIP including vendor/, not SKILL.md alone.",
    );
  }
  // Imported at run time, after the check above; a static import would fail before that message
  // could be shown.
  const engine: typeof import("../vendor/palvex-motion/cli/om") = await import(commandLine.href);
  return engine.main(args);
});
