import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { findBrowser } from "../browser/find";
import { passOnToUsersBrowser } from "../browser/mac";
import { startBrowser } from "../browser/start";
import { cdpSendWithTimeout, ignore } from "./commands";
import { settleProfile } from "./profile";
import { createSpace } from "./space";
import type { Sessions } from "./types";

export interface SessionsOptions {
  /** Holds one folder for each space. */
  dir: string;
  /** The browser's program; empty: the one that is found. */
  browser?: string;
  /** The name of the setting in which a user names another browser. */
  browserSetting: string;
  idleLimit?: number;
}

const UNSEEN = ["--headless=new", "--no-startup-window", "--deny-permission-prompts"];

/** Sites turn away a browser that calls itself headless. */
export const buildCleanUserAgent = (agent: string) =>
  agent
    .replace(/HeadlessChrome/g, "Chrome")
    .replace(/\s+/g, " ")
    .trim();

/** Web pages that no window shows, in spaces that share nothing with each other or with the program's own pages. */
export function createSessions({
  dir,
  browser,
  browserSetting,
  idleLimit = 60_000,
}: SessionsOptions): Sessions {
  const spaces = new Map<string, ReturnType<typeof createSpace>>();
  const agentFile = join(dir, "user-agent.txt");
  let scale = 1;

  function program(): string {
    const found = findBrowser(browser);
    if (found) return found;
    throw new Error(
      `没有找到 Chrome、Edge 或 Chromium，内置浏览器无法使用；请安装其中一个，或用 ${browserSetting} 指定`,
    );
  }

  /** Only a running browser tells its user agent, and only a starting one takes another: it is noted for each version. */
  async function start(folder: string) {
    await settleProfile(folder);
    let [product, agent] = (await readFile(agentFile, "utf8").catch(() => "")).split("\n");
    for (;;) {
      const args = [...UNSEEN, `--force-device-scale-factor=${scale}`];
      if (agent) args.push(`--user-agent=${agent}`);
      const started = await startBrowser({ program: program(), profile: folder, args }).catch(
        (error: Error) => {
          throw new Error(`内置浏览器无法启动：${error.message}`);
        },
      );
      if (process.platform === "darwin") {
        passOnToUsersBrowser({ browser: started, program: program(), windows: () => [] });
      }
      const ask = cdpSendWithTimeout(started.devtools);
      const asked = ask<{ product: string; userAgent: string }>("Browser.getVersion");
      const version = await asked.catch(async (error) => {
        // One that was left running would hold the profile against every later start.
        await started.close();
        throw error;
      });
      if (agent && version.product === product) return started;
      [product, agent] = [version.product, agent ? "" : buildCleanUserAgent(version.userAgent)];
      if (agent) await writeFile(agentFile, `${product}\n${agent}`).catch(ignore);
      await started.close();
    }
  }

  return {
    check: () => void program(),
    space(name) {
      if (!/^[\w-]+$/.test(name)) throw new Error(`"${name}" is no name for a space`);
      if (!spaces.has(name)) spaces.set(name, createSpace({ folder: join(dir, name), start, idleLimit }));
      return spaces.get(name)!;
    },
    setScale(density) {
      scale = density > 1.2 ? 2 : 1;
    },
    closeAll: async () => void (await Promise.allSettled([...spaces.values()].map((space) => space.leave()))),
  };
}

export { CommandTimeout } from "./commands";
export type * from "./types";
