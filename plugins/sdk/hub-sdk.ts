// The first script of every panel page. Outside a frame it installs nothing, by which a page can tell.
import { type Bridge, createBridge } from "./bridge";
import { createHub, type Hub } from "./hub";
import { createMethodRegistry } from "./methods";

declare global {
  interface Window {
    readonly hub?: Hub;
    readonly kelvoPlugin?: ReturnType<typeof createMethodRegistry>;
    readonly __kelvoHub?: Bridge;
  }
}

const holder = location.ancestorOrigins[0];
if (holder && !window.hub) {
  const bridge = createBridge(holder);
  const { pluginId, instance, nodeId } = bridge.meta;
  Object.defineProperties(window, {
    __kelvoHub: { value: bridge },
    __kelvoHubInfo: { value: Object.freeze({ pluginId, instance, nodeId, host: "kelvo" }) },
    hub: { value: createHub(bridge) },
    kelvoPlugin: { value: createMethodRegistry(bridge) },
  });
}
