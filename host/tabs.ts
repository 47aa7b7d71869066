import type { Channels } from "./channels";
import type { HostServer } from "./server";
import type { WindowOptions } from "./windows";

export interface TabsOptions {
  server: Pick<HostServer, "addressForOnce">;
  channels: Pick<Channels, "onPage">;
  openExternal(address: string): Promise<void>;
  /** Tells the address where no browser can be opened. */
  print(window: WindowOptions): void;
}

/** How long a tab may be on its way. */
const COMING = 10_000;

/** Shows pages as tabs of the system's own browser; whoever presses again meanwhile gets no second one. */
export function createTabOpener({ server, channels, openExternal, print }: TabsOptions) {
  let since = Number.NEGATIVE_INFINITY;
  channels.onPage(() => (since = Number.NEGATIVE_INFINITY));
  return (window: WindowOptions) => {
    if (performance.now() - since < COMING) return;
    since = performance.now();
    openExternal(server.addressForOnce(window.origin, window.path)).catch(() => print(window));
  };
}
