/*
 * Gets the user's attention through the main window and through system notices. The agent's runs
 * receive it as a `Desk`; the notice function is also handed out by itself, for callers that want
 * a click to do something more. The window is fetched afresh at each use, since there may be none
 * at the time.
 */
import { join } from "node:path";
import { reasonOf } from "../../common/values";
import type { Host } from "../../host";
import type { MainWindow } from "../shell/main-window";
import type { Desk } from "./run/waits";

export interface DeskOptions {
  host: Pick<Host, "notifications">;
  mainWindow: Pick<MainWindow, "get" | "show">;
  appRoot: string;
  log(line: string): void;
}

/** Reaches a user who looks elsewhere while the agent needs them. */
export function createDesk({ host, mainWindow, appRoot, log }: DeskOptions) {
  const icon = join(appRoot, "pages/assets/kelvo-icon-1024.png");

  function focusMainWindow() {
    mainWindow.show();
    mainWindow.get()?.focus();
  }

  /** A click brings the window to the front, and then does what the notice is about. */
  function showSystemNotification({
    title,
    body,
    onClick,
  }: {
    title: string;
    body: string;
    onClick?(): void;
  }) {
    // Null tells the caller that no notice stands, so there is nothing to close.
    if (!host.notifications.available) return null;
    // One controller for each notice, so closing one leaves the others standing.
    const standing = new AbortController();
    host.notifications
      .show({
        title: title.slice(0, 80) || "Kelvo Design",
        body: body.slice(0, 200),
        icon,
        signal: standing.signal,
        onClick() {
          focusMainWindow();
          onClick?.();
        },
      })
      .catch((error) => log(`[agent] 系统通知发送失败：${reasonOf(error)}`));
    return { close: () => standing.abort() };
  }

  const desk: Desk = {
    // Without a window nobody is watching, which counts as false.
    watched: () => mainWindow.get()?.watched ?? false,
    flash: (on) => mainWindow.get()?.callUser(on),
    notify: showSystemNotification,
  };
  return { desk, showSystemNotification };
}
