import type { HubResource } from "../../common/plugins/records";
import { reasonOf } from "../../common/values";
import type { Hub } from "./hub";
import type { ToolSdk } from "./tool-sdk";

interface Delivery {
  deliver(resource: HubResource): Promise<void>;
  /** What stands before the reason in the notices. */
  pickFailed: string;
  unreadable: string;
}

/** The one picture that a panel works on: the last that is connected, until the user picks another. */
export function followSourcePicture(hub: Hub, sdk: ToolSdk, { deliver, pickFailed, unreadable }: Delivery) {
  /** By address: a node may come to show another picture. */
  let connected: string | undefined;
  const complain = (words: string) => (error: unknown) =>
    sdk.ui.notify(`${words}${reasonOf(error)}`, "error");

  return {
    async inject() {
      const last = (await hub.canvas.getIncomingResources({ type: "image" })).at(-1);
      if (last?.url === connected) return;
      connected = last?.url;
      if (last) await deliver(last).catch(complain(unreadable));
    },
    async pick() {
      const [picked] = (await hub.canvas.pickAsset({ type: "image" }).catch(complain(pickFailed))) ?? [];
      if (picked) await deliver(picked).catch(complain(unreadable));
    },
  };
}
