import { rm } from "node:fs/promises";
import type { DrivenBrowser } from "../browser/start";
import { ignore } from "./commands";
import { driveTargets, type Targets } from "./targets";
import type { Cookie, Space } from "./types";

const STORAGE_TYPES = "cookies,local_storage,indexeddb,websql,service_workers,cache_storage,file_systems";

/** The program's own end waits no longer for cookies that it cannot keep. */
const HURRY = 1500;

export interface SpaceOptions {
  folder: string;
  start(folder: string): Promise<DrivenBrowser>;
  /** How long its browser stays without a page. */
  idleLimit: number;
}

interface Running extends Targets {
  browser: DrivenBrowser;
}

/** A space is a browser of its own, which runs while it is needed. */
export function createSpace({ folder, start, idleLimit }: SpaceOptions): Space & { leave(): Promise<void> } {
  const endingListeners: ((cookies: Cookie[]) => void)[] = [];
  let starting: Promise<Running> | undefined;
  let current: Running | undefined;
  let ending: Promise<unknown> = Promise.resolve();
  let users = 0;
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  /** Sign-ins that last as long as the program, and so longer than an idle browser. */
  let sessionCookies: Cookie[] = [];

  function watchIdle() {
    clearTimeout(idleTimer);
    const isIdle = () => users === 0 && current?.count() === 0;
    if (isIdle()) idleTimer = setTimeout(() => isIdle() && end(), idleLimit).unref();
  }

  async function run(): Promise<Running> {
    await ending;
    const browser = await start(folder);
    try {
      const targets = await driveTargets(browser, watchIdle);
      // One by one: a cookie that the browser refuses takes all others of its command with it.
      const putBack = (cookie: Cookie) =>
        targets.send("Storage.setCookies", { cookies: [{ ...cookie, expires: undefined }] });
      await Promise.all(sessionCookies.splice(0).map((cookie) => putBack(cookie).catch(ignore)));
      return { ...targets, browser };
    } catch (error) {
      await browser.close();
      throw error;
    }
  }

  function running(): Promise<Running> {
    if (starting) return starting;
    const mine = run();
    starting = mine;
    const forget = () => {
      if (starting === mine) starting = current = undefined;
    };
    mine.then((started) => {
      if (starting === mine) current = started;
      void started.browser.ended.then(forget);
    }, forget);
    return mine;
  }

  async function using<Result>(work: (browser: Running) => Promise<Result>): Promise<Result> {
    users += 1;
    try {
      return await work(await running());
    } finally {
      users -= 1;
      watchIdle();
    }
  }

  const allCookies = async ({ send }: Running, limit?: number) =>
    (await send<{ cookies: Cookie[] }>("Storage.getCookies", {}, limit)).cookies;

  /** A browser that is killed loses its newest cookies, so it is asked to close. */
  function end(cookieLimit?: number): Promise<void> {
    const was = starting;
    starting = current = undefined;
    clearTimeout(idleTimer);
    const done = Promise.all([was?.catch(ignore), ending]).then(async ([browser]) => {
      if (!browser) return;
      const cookies = await allCookies(browser, cookieLimit).catch(ignore);
      if (cookies) {
        sessionCookies = cookies.filter((cookie) => cookie.session);
        for (const listener of endingListeners) listener(cookies);
      }
      await browser.browser.close();
    });
    ending = done.catch(ignore);
    return done;
  }

  return {
    folder,
    get running() {
      return current !== undefined;
    },
    open: (size, events) => using(({ open }) => open(size, events)),
    async cookies(url) {
      // Looking at them is no reason to keep a browser.
      if (!url) return current ? allCookies(current) : using(allCookies);
      const asked = using(({ keeper }) =>
        keeper<{ cookies: Cookie[] }>("Network.getCookies", { urls: [url] }),
      );
      return (await asked).cookies;
    },
    removeCookies: (cookies) =>
      using(async ({ keeper }) => {
        for (const { name, domain, path, partitionKey } of cookies) {
          await keeper("Network.deleteCookies", { name, domain, path, partitionKey });
        }
      }),
    clearSiteData: (origin) =>
      using(async ({ keeper, send }) => {
        await keeper("Storage.clearDataForOrigin", { origin: origin ?? "*", storageTypes: STORAGE_TYPES });
        if (!origin) await send("Storage.clearCookies");
      }),
    clearCache: () => using(({ keeper }) => keeper<void>("Network.clearBrowserCache")),
    userAgent: () =>
      using(async ({ send }) => (await send<{ userAgent: string }>("Browser.getVersion")).userAgent),
    onEnding: (listener) => void endingListeners.push(listener),
    leave: () => end(HURRY),
    async remove() {
      const removed = end(HURRY).then(() => {
        sessionCookies = [];
        return rm(folder, { recursive: true, force: true, maxRetries: 10 });
      });
      ending = removed.catch(ignore);
      await removed;
    },
  };
}
