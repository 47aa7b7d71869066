/*
 * Builds one embedded browser from the agent stage's services and opens it to two callers: pages
 * through channels, and the agent through the tool group "browser". Both work on the same browser
 * object. It is torn down when the main window closes and again when the program stops.
 */
import { createBrowserHost } from "../browser";
import { registerBrowserChannels } from "../browser/channels";
import { createBrowserAgentTools } from "../browser/tools";
import type { AgentStage } from "./agent";

export type BrowserStage = AgentStage & ReturnType<typeof startBrowser>;

/** The embedded browser with its publisher, and the agent's tools for it. */
export function startBrowser(earlier: AgentStage) {
  const { host, life, mainWindow, settings, userData, log, channels, secrets, preferences } = earlier;
  const { media, requests } = earlier.gateway.core;
  const browser = createBrowserHost({
    host,
    channels,
    preferences,
    secrets,
    settings,
    log,
    places: { mediaDir: media.mediaDir(), userDataDir: userData },
    chat: earlier.chat.chat,
    fetch: requests.resilientFetch,
    // An absent main window falls back to 0 pages, so it gives the same answer as a window without
    // pages.
    hasWindow: () => (mainWindow.get()?.pages().length ?? 0) > 0,
  });
  registerBrowserChannels(channels, browser);
  earlier.agent.registry.setToolGroup("browser", createBrowserAgentTools(browser, earlier.agent, log).tools);
  mainWindow.onClosed(browser.destroyAll);
  life.onStop(browser.destroyAll);
  return { browser };
}
