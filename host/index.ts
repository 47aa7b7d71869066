import { join } from "node:path";
import { type Channels, createChannels } from "./channels";
import { takeInstanceLock } from "./instance";
import { createLifecycle, type Lifecycle } from "./lifecycle";
import { type HostServer, startServer } from "./server";
import { createHeadlessWindows, type Windows } from "./windows";

export interface HostOptions {
  name: string;
  /** All pages live at names below `<domain>`, for example "kelvo.localhost". */
  domain: string;
  dataDir: string;
  /** The folder that holds the built `wire.js`. */
  wireDir: string;
  headless: boolean;
}

/** The desktop as the program sees it. */
export interface Host {
  server: HostServer;
  channels: Channels;
  windows: Windows;
  lifecycle: Lifecycle;
}

export async function startHost(options: HostOptions): Promise<Host> {
  const server = await startServer({
    domain: options.domain,
    dataDir: join(options.dataDir, "host"),
    wireDir: options.wireDir,
  });
  const channels = createChannels(server);
  const windows = createHeadlessWindows(channels, (window) =>
    console.log(`[kelvo] open ${server.keyedAddress(window.origin, window.path)}`),
  );
  const lifecycle = createLifecycle(async () => {
    await windows.destroyAll();
    await server.close();
  });
  return { server, channels, windows, lifecycle };
}

export type { Page } from "./channels";
export { type SchemeHandler, serveFolder } from "./server";
export type { PageWindow } from "./windows";
export { takeInstanceLock };
