/*
 * Binds the shared desktop host helpers to Photoshop's process names and re-exports them.
 */
import { createHost } from "../../_shared/desktop/host";

const host = createHost({ vendor: "Adobe", exe: "Photoshop.exe", macName: "photoshop" });

export const { discoverApps, parseProcesses, launchApp, inspectOrLaunch } = host;

await host.run(import.meta.url);
