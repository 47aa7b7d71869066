import { host } from "./blender";

export const { discoverApps, parseProcesses, launchApp, inspectOrLaunch } = host;

await host.run(import.meta.url);
