/*
 * Puts a panel into an iframe and carries messages both ways between it and the host. Calls posted
 * by the frame go to the host and are answered under their own number, while host events are
 * passed down if they concern this panel. The caller places the element itself; until then it has
 * no window and whatever is posted to it is dropped.
 */
import { servedAddress } from "../common/addresses";
import type { BridgeGroup } from "../common/channels/define";
import type { relay } from "../common/channels/plugins";
import {
  HOST_FOUND_AGAIN,
  type HolderMessage,
  type HubEvent,
  type PanelConfig,
} from "../common/plugins/records";
import { asText, fieldsOf, reasonOf } from "../common/values";

export type PluginFrame = ReturnType<typeof createPluginFrame>;

/**
 * A panel in a frame, with its only way out: what it posts to this page goes to the host under the name that this
 * page knows it by.
 */
export function createPluginFrame(host: BridgeGroup<typeof relay>, config: PanelConfig, instance: string) {
  const { id, name } = config;
  const address = new URL(servedAddress(config.src, location.port));
  address.searchParams.set("__instance", instance);
  if ("ownWindow" in document.documentElement.dataset) address.searchParams.set("own", "");
  const element = Object.assign(document.createElement("iframe"), { title: name, className: "plugin-frame" });
  // Without `allow-same-origin` the frame would have an opaque origin, and neither the check on
  // incoming messages nor the target of outgoing ones would match.
  element.sandbox.add("allow-scripts", "allow-same-origin");
  element.src = address.href;
  const post = (message: HolderMessage) => element.contentWindow?.postMessage(message, address.origin);

  function hear({ source, origin, data }: MessageEvent) {
    if (source !== element.contentWindow || origin !== address.origin) return;
    const { call, op, payload } = fieldsOf(data);
    const answer = Number(call);
    host.relayCall({ id, instance, op: asText(op), payload: fieldsOf(payload) }).then(
      (reply) => post({ answer, data: reply }),
      (error) => post({ answer, error: reasonOf(error) }),
    );
  }
  window.addEventListener("message", hear);
  const stopListening = [
    host.onRelayEvent(({ event, data, ...panel }) => {
      // Both must match, since two frames can share an id and differ only in their instance.
      if (panel.id === id && panel.instance === instance) post({ event, data });
    }),
    host.onReconnected(() => post({ event: HOST_FOUND_AGAIN, data: null })),
  ];

  return {
    element,
    tell: (event: HubEvent) => post(event),
    // Replies still under way find no window afterwards and go nowhere.
    remove() {
      window.removeEventListener("message", hear);
      for (const stop of stopListening) stop();
      element.remove();
    },
  };
}
