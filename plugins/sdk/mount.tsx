import { type ComponentType, useSyncExternalStore } from "react";
import { createRoot } from "react-dom/client";
import type { Methods } from "./methods";
import type { Store } from "./store";
import type { Locale, ToolSdk } from "./tool-sdk";

export type Mount = (element: HTMLElement, sdk: ToolSdk) => { update(sdk: ToolSdk): void; unmount(): void };

interface Studio {
  /** Settles when what was stored has been read. */
  restored?: Promise<unknown>;
  stop(): void;
}

export const useStore = <State,>({ subscribe, get }: Store<State>) => useSyncExternalStore(subscribe, get);

/** Makes a bundle's `mount` of its state, its view and its methods for the agent. */
export const mountFactory =
  <Own extends Studio>(
    createStudio: (sdk: ToolSdk) => Own,
    View: ComponentType<{ studio: Own; locale: Locale }>,
    methodsOf: (studio: Own) => Methods,
  ): Mount =>
  (element, sdk) => {
    const root = createRoot(element);
    const studio = createStudio(sdk);
    const update = ({ locale }: ToolSdk) => root.render(<View studio={studio} locale={locale} />);
    update(sdk);
    // The agent is let in when the panel has its picture and its stored settings.
    void Promise.allSettled([sdk.emit("gui:ready"), studio.restored]).then(() =>
      window.KELVO_AGENT?.register(methodsOf(studio)),
    );
    return {
      update,
      unmount() {
        studio.stop();
        root.unmount();
      },
    };
  };
