/*
 * Runs applyUpdate in a process of its own and exits with its answer. The arguments are
 * positional, so their order must match the list that stageArchive builds.
 */
import { spawn } from "node:child_process";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { applyUpdate } from "./apply";

const [resources, newVersion, oldVersion, expected, support, parent] = process.argv.slice(2);

void applyUpdate({
  resources,
  newVersion,
  oldVersion,
  expected: Number(expected) || 0,
  support,
  parent: Number(parent) || 0,
  wait,
  startApplication() {
    const child = spawn(process.execPath, [join(resources, "start.mjs")], {
      cwd: dirname(process.execPath),
      detached: true,
      stdio: "ignore",
    });
    // Without a process id it did not start; the reason comes later, as an event.
    child.on("error", () => undefined);
    // The throw matters: startAgain tries again only when this function throws.
    if (!child.pid) throw new Error(`无法运行 ${process.execPath}`);
    child.unref();
  },
}).then((code) => process.exit(code));
