import { isFromSystem } from "../browser/mac";
import type { DrivenBrowser } from "../browser/start";
import {
  type Attached,
  AUTO_ATTACH,
  cdpSendWithTimeout,
  ignore,
  type Listeners,
  WINDOW_LIMIT,
} from "./commands";
import { createPage, type DrivenPage, type PageHome } from "./page";
import type { PageEvents, Size, WebPage } from "./types";

export type Targets = Awaited<ReturnType<typeof driveTargets>>;

/** The pages of one running browser: those that we open, and those that they open. */
export async function driveTargets({ devtools, ended }: DrivenBrowser, onEmpty: () => void) {
  const send = cdpSendWithTimeout(devtools);
  const listeners = new Map<string | undefined, Listeners>();
  const pages = new Map<string, DrivenPage>();
  const sessions = new Map<string, string>();
  const ours = new Set<string>();
  const making = new Set<Promise<unknown>>();

  const home: PageHome = {
    sender: (sessionId) => cdpSendWithTimeout(devtools, sessionId),
    listen: (sessionId, heard) => void listeners.set(sessionId, heard),
    async openTools(targetId, events) {
      return started(await make("Target.openDevTools", { targetId }), events);
    },
    forget(targetId) {
      pages.delete(targetId);
      if (pages.size === 0) onEmpty();
    },
  };

  /** Makes a target of our own, and answers it with its session. */
  async function make(method: string, params: object) {
    const made = send<{ targetId: string }>(method, params, WINDOW_LIMIT).then(({ targetId }) => {
      ours.add(targetId);
      return targetId;
    });
    making.add(made);
    const targetId = await made.finally(() => making.delete(made));
    const attach = () =>
      send<{ sessionId: string }>("Target.attachToTarget", { targetId, flatten: true }, WINDOW_LIMIT);
    return { targetId, sessionId: sessions.get(targetId) ?? (await attach()).sessionId };
  }
  const blank = () => make("Target.createTarget", { url: "about:blank", newWindow: true });

  async function started(
    { targetId, sessionId }: { targetId: string; sessionId: string },
    events: PageEvents,
  ) {
    const driven = createPage(home, targetId, sessionId);
    pages.set(targetId, driven);
    await driven.start(events).catch((error) => {
      driven.page.close();
      throw error;
    });
    return driven.page;
  }

  const lastTouched = () => [...pages.values()].sort((a, b) => b.touchedAt() - a.touchedAt())[0];

  async function attached({ sessionId, targetInfo: { targetId, type, url, openerId } }: Attached) {
    const run = () => home.sender(sessionId)("Runtime.runIfWaitingForDebugger");
    if (type !== "page") return run();
    sessions.set(targetId, sessionId);
    // The browser tells of a target before it answers the command that made it.
    await Promise.allSettled(making);
    if (ours.has(targetId) || isFromSystem({ url, openerId })) return;
    // A link that was opened with the middle button names no opener.
    const opener = pages.get(openerId ?? "") ?? lastTouched();
    const driven = createPage(home, targetId, sessionId);
    const events = opener?.events().popup?.(opener.takeWantedWindow() || url, driven.page);
    if (events) {
      pages.set(targetId, driven);
      return driven.start(events).then(driven.page.refresh);
    }
    // Its opener's script waits for it, so it has to run; it must not get anywhere meanwhile.
    await driven.start({ allows: () => false }).finally(driven.page.close);
  }

  listeners.set(undefined, {
    "Target.attachedToTarget": attached,
    "Target.detachedFromTarget"({ targetId }: { targetId: string }) {
      sessions.delete(targetId);
      ours.delete(targetId);
      pages.get(targetId)?.closedItself();
    },
    "Browser.downloadWillBegin"({ frameId }: { frameId: string }) {
      (pages.get(frameId) ?? lastTouched())?.events().downloads?.();
    },
  });
  devtools.onEvent(({ method, params, sessionId }) => {
    if (method === "Target.detachedFromTarget") listeners.delete((params as Attached).sessionId);
    const listener = listeners.get(sessionId)?.[method];
    // What fails here is a command for a page that has just gone.
    if (listener) (async () => listener(params as never))().catch(ignore);
  });
  void ended.then(() => {
    for (const driven of [...pages.values()]) driven.die("浏览器已退出");
  });

  await send("Target.setAutoAttach", AUTO_ATTACH);
  await send("Browser.setDownloadBehavior", { behavior: "deny", eventsEnabled: true });
  // Cookies without a date go with the last page; this one also answers what only a page can be asked.
  const keeper = home.sender((await blank()).sessionId);
  await keeper("Runtime.runIfWaitingForDebugger", {}, WINDOW_LIMIT);

  return {
    send,
    keeper,
    count: () => pages.size,
    async open(size: Size, events: PageEvents): Promise<WebPage> {
      const page = await started(await blank(), events);
      await page.resize(size).catch(ignore);
      return page;
    },
  };
}
