/*
 * Brings a panel's page up in a fixed order: wait for the hub, build the tool SDK and the page's
 * adapter, import the bundle, mount it, then subscribe to the host. Changes in what is connected
 * run the adapter's `inject`, and theme or locale changes go to the document and the mounted
 * panel. A failure on the way is logged and written into the boot status while that element
 * exists.
 */
import { reasonOf } from "../../common/values";
import type { Hub } from "./hub";
import type { Mount } from "./mount";
import { type Answers, buildShimSdk, pickLocale, type ToolSdk } from "./tool-sdk";

/** What one panel's page adds to the common frame. */
export type PageAdapter = (
  hub: Hub,
  sdk: ToolSdk,
) => {
  answers: Answers;
  /** Hands the bundle what is connected to the panel. */
  inject(): Promise<unknown>;
};

const BUNDLE = "./scripts/index.js";

/**
 * Only the exact value "dark" sets the class; any other theme takes it off.
 */
const applyTheme = (theme: string) => document.documentElement.classList.toggle("dark", theme === "dark");

function setBoot(text: string) {
  const status = document.getElementById("boot-status");
  if (status) status.textContent = text;
}

async function start(toolId: string, tag: string, adapter: PageAdapter) {
  setBoot("Waiting for canvas host…");
  const { hub } = window;
  if (!hub)
    throw new Error("window.hub not available — make sure this file is opened inside a Hub HTML node");
  await hub.ready;
  applyTheme(hub.app.theme);
  // Created empty because the SDK needs it before the adapter, which itself needs the SDK, can
  // supply the answers. It is later filled in place, so the object must not be replaced.
  const answers: Answers = {};
  const sdk = buildShimSdk({ hub, toolId, tag, answers }, pickLocale(hub.app.locale));
  const page = adapter(hub, sdk);
  // One after another: an older answer must not overtake a newer one.
  let injecting: Promise<unknown> = Promise.resolve();
  const inject = () => {
    // The catch sits inside the chain, so a failed injection is only reported and the next one
    // still runs.
    injecting = injecting.then(page.inject).catch(sdk.warn("auto-inject failed"));
    return injecting;
  };
  // The page's answers come last and can therefore replace the two defaults.
  Object.assign(answers, { "gui:ready": inject, "generate:cancel": () => {} }, page.answers);

  setBoot("Loading bundle…");
  // Resolved against the page's address, because a relative import would start from this module's
  // own place.
  const { mount }: { mount?: Mount } = await import(new URL(BUNDLE, location.href).href);
  if (typeof mount !== "function") throw new Error("scripts/index does not export mount");
  document.getElementById("boot-status")?.remove();
  const handle = mount(document.getElementById("mount") as HTMLElement, sdk);

  const endings = [
    hub.canvas.onIncomingChange(inject),
    hub.app.onChange(({ theme, locale }) => {
      applyTheme(theme);
      // A change of theme alone ends here, without updating the mounted panel.
      if (pickLocale(locale) === sdk.locale) return;
      sdk.locale = pickLocale(locale);
      handle.update(sdk);
    }),
    hub.onRun(() => document.querySelector<HTMLElement>("[data-run-action]")?.click()),
    handle.unmount,
  ];
  window.addEventListener("pagehide", () => {
    for (const end of endings) end();
  });
}

/** Starts a panel's page: theme, tool SDK, bundle, and what it hears of the host. */
export const boot = (toolId: string, tag: string, adapter: PageAdapter) =>
  start(toolId, tag, adapter).catch((error) => {
    console.error(`[${tag}] boot failed`, error);
    setBoot(`Failed to load: ${reasonOf(error)}`);
  });
