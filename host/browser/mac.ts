import { readlinkSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { run } from "../system/run";
import type { DevtoolsData } from "./devtools";
import type { DrivenBrowser } from "./start";

export interface PassOnOptions {
  browser: DrivenBrowser;
  /** The browser's program file, inside its application. */
  program: string;
  /** Our own pages live at names below it. */
  domain: string;
  /** The program's open windows. */
  windows(): { show(): void }[];
}

/** A window without an address; Edge fills its own from the web. */
const EMPTY = /^(chrome|edge):\/\/new-?tab|^https:\/\/ntp\.msn\.com\/edge\/ntp/;
const LIMIT = 15_000;

/** Where a browser's own user has their profile. */
const PROFILES: Record<string, string> = {
  "Google Chrome.app": "Google/Chrome",
  "Microsoft Edge.app": "Microsoft Edge",
  "Chromium.app": "Chromium",
};

/** Whether its user's own browser runs, too. Of one that we don't know it is taken for granted. */
function usersRuns(app: string): boolean {
  const profile = PROFILES[basename(app)];
  if (!profile) return true;
  try {
    // The lock names the computer and the process, and outlives a crash.
    const lock = readlinkSync(join(homedir(), "Library/Application Support", profile, "SingletonLock"));
    return process.kill(Number(lock.split("-").pop()), 0);
  } catch {
    return false;
  }
}

/**
 * macOS knows a browser by its program alone: what it has for the user's own, a link from another program or a
 * press on the icon, may reach ours. Here it is passed on, and ours stays no longer than its windows.
 */
export function passOnToUsersBrowser({ browser, program, domain, windows }: PassOnOptions) {
  const { devtools } = browser;
  const app = join(program, "../../..");
  const open = async (...args: string[]) =>
    (await run("/usr/bin/open", ["-n", "-a", app, ...args], { limit: LIMIT })).code === 0;

  async function iconPressed() {
    const ours = windows();
    for (const window of ours) window.show();
    // Where both run each has an icon, and this was a press on ours.
    if (ours.length === 0 || !usersRuns(app)) await open();
  }

  /** False when the link stays where it is. */
  async function passOn(address: string, sessionId: string) {
    // One that holds only once must not be used up here.
    await devtools.send("Page.stopLoading", {}, sessionId);
    if (await open("--args", address)) return true;
    await devtools.send("Page.navigate", { url: address }, sessionId);
    return false;
  }

  async function appeared({ sessionId, targetInfo: { type, url, openerId, targetId } }: DevtoolsData) {
    // What a page of ours opens has an opener, or no address yet.
    if (type !== "page" || openerId) return;
    const isLink = /^(https?|file):/.test(url) && !new URL(url).hostname.endsWith(domain);
    if (EMPTY.test(url)) await iconPressed();
    else if (!isLink || !(await passOn(url, sessionId))) return;
    await devtools.send("Target.closeTarget", { targetId });
  }

  /** Elsewhere a browser ends with its last window by itself. */
  async function disappeared() {
    const { targetInfos } = await devtools.send("Target.getTargets");
    const isEmpty = !targetInfos.some(({ type }: DevtoolsData) => type === "page");
    if (isEmpty && windows().length === 0) await browser.close();
  }

  // What fails here is a command for a page or a browser that has just gone.
  devtools.onEvent(({ method, params }) => {
    if (method === "Target.attachedToTarget") appeared(params).catch(() => undefined);
    if (method === "Target.detachedFromTarget") disappeared().catch(() => undefined);
  });
}
