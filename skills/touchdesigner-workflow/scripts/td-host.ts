/*
 * Configures the shared desktop host for TouchDesigner, exports its functions, then awaits its
 * `run`.
 */
import { createHost } from "../../_shared/desktop/host";

const host = createHost({
  vendor: "Derivative",
  exe: "TouchDesigner.exe",
  macName: "touchdesigner",
  files: [".toe", ".tox"],
});

export const { discoverApps, parseProcesses, launchApp, inspectOrLaunch } = host;

await host.run(import.meta.url);
