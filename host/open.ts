import { setTimeout as sleep } from "node:timers/promises";
import { openUsersBrowser } from "./browser/mac";
import { findProgram, type Run } from "./system/run";
import type { CallWindows } from "./win32/call";

export interface Opener {
  /** Opens a web or mail address with the user's own program; fails when there is none. */
  external(address: string): Promise<void>;
  /** Opens a page of our own as a tab. */
  tab(address: string): Promise<void>;
  /** Opens a file or folder; answers what went wrong, or the empty text. */
  path(path: string): Promise<string>;
}

const ADDRESSES = /^(https?|mailto):/i;
const LIMIT = 15_000;
const STAYS = 3000;
const NOT_POSSIBLE = "系统没有可以打开它的程序";

export function createOpener(run: Run, callWindows?: CallWindows, browser?: string): Opener {
  async function open(target: string): Promise<string> {
    if (callWindows) {
      const opened = callWindows("open", target, { limit: LIMIT }).answer;
      return opened.then(
        () => "",
        ({ message }) => message,
      );
    }
    const program = process.platform === "darwin" ? "/usr/bin/open" : findProgram("xdg-open");
    if (!program) return NOT_POSSIBLE;
    // Some of these programs stay as long as the window that they opened, and it outlives us.
    const ended = await Promise.race([run(program, [target], { detached: true }), sleep(STAYS, null)]);
    return !ended || ended.code === 0 ? "" : ended.stderr || NOT_POSSIBLE;
  }

  async function external(address: string) {
    const { href } = new URL(address);
    if (!ADDRESSES.test(href)) throw new Error(`不能打开这个地址：${address}`);
    const problem = await open(href);
    if (problem) throw new Error(problem);
  }

  return {
    external,
    async tab(address) {
      // A Mac's own browser finds no names below `localhost`.
      const isMac = process.platform === "darwin" && browser;
      if (!isMac || !(await openUsersBrowser(run, browser, "--args", address))) await external(address);
    },
    path: open,
  };
}
