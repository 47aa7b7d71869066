import { readlinkSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { type Run, run } from "../system/run";
import type { DevtoolsData } from "./devtools";
import type { DrivenBrowser } from "./start";

export interface PassOnOptions {
  browser: DrivenBrowser;
  /** The browser's program file, inside its application. */
  program: string;
  /** Our own pages live at names below it. */
  domain?: string;
  /** Those of ours that it shows. */
  windows(): { show(): void }[];
}

const LINK = /^(https?|file):/;
/** A window without an address; Edge fills its own from the web. */
const EMPTY = /^(chrome|edge):\/\/new-?tab|^https:\/\/ntp\.msn\.com\/edge\/ntp/;
const LIMIT = 15_000;

/** Where a browser's own user has their profile. */
const PROFILES: Record<string, string> = {
  "Google Chrome.app": "Google/Chrome",
  "Microsoft Edge.app": "Microsoft Edge",
  "Chromium.app": "Chromium",
};

const appOf = (program: string) => join(program, "../../..");

/** Starts the user's own browser, or reaches the one that runs; false when macOS cannot. */
export const openUsersBrowser = async (run: Run, program: string, ...args: string[]) =>
  (await run("/usr/bin/open", ["-n", "-a", appOf(program), ...args], { limit: LIMIT })).code === 0;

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

/** macOS opened it in our browser; what a page opens has an opener, or no address yet. */
export const isFromSystem = ({ url, openerId }: { url: string; openerId?: string }) =>
  process.platform === "darwin" && !openerId && (LINK.test(url) || EMPTY.test(url));

/**
 * macOS knows a browser by its program alone: what it has for the user's own, a link from another program or a
 * press on the icon, may reach ours. Here it is passed on, and ours stays no longer than its windows.
 */
export function passOnToUsersBrowser({ browser, program, domain, windows }: PassOnOptions) {
  const { devtools } = browser;
  const open = (...args: string[]) => openUsersBrowser(run, program, ...args);

  async function iconPressed() {
    for (const window of windows()) window.show();
    // Where both run each has an icon, and this was a press on ours.
    if (!usersRuns(appOf(program))) await open();
  }

  /** False when the link stays where it is. */
  async function passOn(address: string, sessionId: string) {
    // One that holds only once must not be used up here. The page itself may answer late, or never.
    devtools.send("Page.stopLoading", {}, sessionId).catch(() => undefined);
    if (await open("--args", address)) return true;
    await devtools.send("Page.navigate", { url: address }, sessionId);
    return false;
  }

  async function appeared({ sessionId, targetInfo }: DevtoolsData) {
    const { type, url, targetId } = targetInfo;
    if (type !== "page" || !isFromSystem(targetInfo)) return;
    if (domain && new URL(url).hostname.endsWith(domain)) return;
    if (EMPTY.test(url)) await iconPressed();
    else if (!(await passOn(url, sessionId))) return;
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
