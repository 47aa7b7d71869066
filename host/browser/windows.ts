/*
 * Keeps the program's windows in one Chromium-family browser, which the first window starts and
 * later ones join. Each window puts its id in its page's address; the browser's attach event
 * brings that address back, which ties a debugger session to the window, and later events of that
 * session go to it. Commands wait for that tie. When the browser ends, each window is either
 * launched again or counts as closed. When no browser can be started, the open windows and all
 * later ones go to `tabs`.
 */
import type { Channels, Page } from "../channels";
import type { HostServer } from "../server";
import {
  type createHeadlessWindows,
  type PageWindow,
  SETTLE_LIMIT,
  type WindowEvents,
  type WindowOptions,
  type WindowState,
  type Windows,
} from "../windows";
import type { DevtoolsData, DevtoolsEvent } from "./devtools";
import { createLeaving } from "./leaving";
import { passOnToUsersBrowser } from "./mac";
import { type DrivenBrowser, startBrowser } from "./start";

export interface BrowserWindowsOptions {
  program?: string;
  /** Where a user names another program. */
  setting: string;
  profile: string;
  server: HostServer;
  channels: Channels;
  /** What shows the pages when no browser starts. */
  tabs: ReturnType<typeof createHeadlessWindows>;
  /** Opens an https address that a page wanted in a window of its own. */
  openExternal(address: string): void;
  log(line: string): void;
}

/**
 * The part of a window that only this module uses: the browser's events, the page's connection and
 * the browser's end reach the window through these methods.
 */
interface Shown extends PageWindow {
  readonly origin: string;
  readonly aside: boolean;
  /** The page appeared in the browser; its debugger can be reached through the session. */
  attached(session: string, target: string): void;
  /** The page's scripts have begun. */
  connected(): void;
  event(event: DevtoolsEvent): void;
  gone(): void;
  browserEnded(code: number): void;
  becomeTab(): void;
  filePath(token: string): Promise<string>;
}

const CRASHES = 3;
const CRASH_SPAN = 60_000;

/** Real windows: application windows of a Chromium-family browser that this program drives. */
export function createBrowserWindows(
  options: BrowserWindowsOptions,
): Windows & { running(): Promise<DrivenBrowser> | undefined } {
  const { program, server, channels, tabs, log } = options;
  const windows = new Map<string, Shown>();
  const sessions = new Map<string, Shown>();
  const allClosed: (() => void)[] = [];
  // Set as soon as a start begins, not when it succeeds, so a window opened meanwhile joins that
  // start instead of beginning a second one with the same profile.
  let browser: Promise<DrivenBrowser> | undefined;
  let counter = 0;
  let real = true;
  let leavingAll = false;
  const lateStart = new AbortController();
  let admit: () => void;
  let admitted = new Promise<void>((resolve) => (admit = resolve));

  // A window's first request comes before the browser has been given the key; it waits instead of being refused.
  const strangers = new Set<string>();
  // The id is deleted with the first request, so only that one gets the promise to wait for; a
  // later request under the same id gets undefined.
  server.onStranger((window) => (strangers.delete(window) ? admitted : undefined));

  async function start(args: string[]): Promise<DrivenBrowser> {
    if (!program) throw new Error("没有找到");
    const started = await startBrowser({
      program,
      // An id leaves `strangers` with its window's first request, so an empty set means that each
      // launched window has asked for its page. `startBrowser` needs this to tell a window that
      // its user closed from a start that was handed over.
      isShown: () => strangers.size === 0,
      signal: lateStart.signal,
      profile: options.profile,
      args: [`--host-resolver-rules=MAP *.${server.domain} 127.0.0.1:${server.port}`, ...args],
    });
    const { devtools } = started;
    devtools.onEvent(receive);
    if (process.platform === "darwin") {
      passOnToUsersBrowser({
        browser: started,
        program,
        domain: server.domain,
        windows: () => [...windows.values()],
      });
    }
    // Both variables are reset before the windows hear of the end, because `browserEnded` may
    // launch at once: it must find no browser, so that it starts one, and its first request must
    // wait until the new browser has its cookie.
    void started.ended.then((code) => {
      browser = undefined;
      admitted = new Promise<void>((resolve) => (admit = resolve));
      sessions.clear();
      for (const window of [...windows.values()]) window.browserEnded(code);
    });
    // The cookie must be in place before `admit()`, which lets the waiting requests go on.
    await devtools.send("Storage.setCookies", { cookies: [server.cookie()] });
    admit();
    // The microphone for voice; naming one permission refuses all others.
    await devtools.send("Browser.grantPermissions", { permissions: ["audioCapture"] });
    // This attaches to pages that are already open as well as to later ones, so the window that
    // came up with the browser is reported too. With `flatten`, events carry the `sessionId` by
    // which `receive` finds their window.
    await devtools.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "page" }],
    });
    return started;
  }

  function receive(event: DevtoolsEvent) {
    const { method, params, sessionId } = event;
    if (method === "Target.attachedToTarget") {
      const { url, targetId } = params.targetInfo;
      // Pages without a known window id, such as the blank one made for the unseen page, are left
      // alone.
      const id = URL.canParse(url) ? new URL(url).searchParams.get("window") : null;
      const window = id === null ? undefined : windows.get(id);
      if (!window) return;
      sessions.set(params.sessionId, window);
      window.attached(params.sessionId, targetId);
    } else if (method === "Target.detachedFromTarget") {
      sessions.get(params.sessionId)?.gone();
      sessions.delete(params.sessionId);
    } else if (sessionId) sessions.get(sessionId)?.event(event);
  }

  /** From now on the pages are tabs. */
  function giveUp(reason: string) {
    browser = undefined;
    real = false;
    // While everything closes, a start that was broken off also ends here; no tabs may open then.
    if (leavingAll) return;
    log(
      `浏览器无法启动（${reason}），窗口改为系统浏览器的标签页；请重新安装 Chrome 或 Edge，或用 ${options.setting} 指定另一个`,
    );
    for (const window of [...windows.values()]) window.becomeTab();
  }

  function open(window: WindowOptions, events: WindowEvents = {}): PageWindow {
    if (!real) return tabs.open(window, events);
    counter += 1;
    const id = `window-${counter}`;
    const url = new URL(window.path ?? "/", `http://${window.origin}.${server.domain}`);
    url.searchParams.set("window", id);

    let closed = false;
    let hidden = false;
    let crashes: number[] = [];
    let session = "";
    let target = "";
    let attach: () => void;
    let ready: Promise<void>;

    /** Commands wait for the window and are lost with it. */
    async function command(method: string, params: object = {}, inPage = true): Promise<DevtoolsData> {
      await ready;
      const running = await browser;
      // `gone` also resolves `ready`, so commands still waiting for a window that closed come
      // through here and answer undefined. Callers must expect that answer, since a failed command
      // gives it too.
      if (closed || !running) return undefined;
      return running.devtools.send(method, params, inPage ? session : undefined).catch(() => undefined);
    }

    async function bounds(change: { windowState?: string; width?: number; height?: number }) {
      const found = await command("Browser.getWindowForTarget", { targetId: target }, false);
      if (!found) return;
      await command("Browser.setWindowBounds", { windowId: found.windowId, bounds: change }, false);
      // The window manager takes a moment; whoever asks for the state next should hear the new one.
      for (let tries = 0; change.windowState && tries < 10; tries += 1) {
        const now = await command("Browser.getWindowForTarget", { targetId: target }, false);
        if (!now || now.bounds.windowState === change.windowState) return;
        // Ten tries with 30 ms between them: after about 300 ms plus the time of the queries it
        // stops waiting, without an error.
        await new Promise((resolve) => setTimeout(resolve, 30));
      }
    }

    async function state(): Promise<WindowState> {
      const found = await command("Browser.getWindowForTarget", { targetId: target }, false);
      const now = found?.bounds.windowState;
      return { maximized: now === "maximized", minimized: now === "minimized" };
    }

    async function restore() {
      // Only a minimized window is set to "normal"; doing it regardless would shrink a maximized
      // one.
      if ((await state()).minimized) await bounds({ windowState: "normal" });
      await command("Page.bringToFront");
    }

    const leaving = createLeaving(
      {
        get isGone() {
          return closed;
        },
        settle: () => Promise.all(shown.pages().map((page) => page.settle(SETTLE_LIMIT))),
        answer: (accept) => command("Page.handleJavaScriptDialog", { accept }),
        close: () => command("Target.closeTarget", { targetId: target }, false),
        reload: () => command("Page.reload"),
      },
      events,
    );

    /** Whether the page may be opened again; one that falls over and over may not. */
    function mayRestart(): boolean {
      const now = Date.now();
      // Page crashes and browser restarts count together. After crashes at 0, 10 and 20 seconds, a
      // fourth at 30 makes four, more than `CRASHES`, and is refused. A fourth at 65 is allowed,
      // because the one at 0 has dropped out and three remain.
      crashes = [...crashes.filter((at) => now - at < CRASH_SPAN), now];
      if (crashes.length <= CRASHES) return true;
      log("页面反复崩溃，不再自动恢复；请关闭占用内存的程序后重新启动");
      return false;
    }

    function launch() {
      // An empty session marks a window that the present browser has not taken yet; `browserEnded`
      // relies on it.
      session = "";
      target = "";
      ready = new Promise((resolve) => (attach = resolve));
      strangers.add(id);
      const address = `--app=${url.href}`;
      // A running or starting browser is handed the address by a second call of its program.
      // Otherwise this window starts the browser, and its size goes along as a switch.
      if (browser) {
        void browser.then((running) => running.again([address])).catch(() => undefined);
        return;
      }
      const starting = start([`--window-size=${window.width},${window.height}`, address]);
      browser = starting;
      starting.catch((error) => {
        // Another may have taken the place of one that ended at once.
        if (browser === starting) giveUp(error.message);
      });
    }

    const handlers: Record<string, (params: DevtoolsData) => void> = {
      "Page.frameStartedNavigating": ({ frameId, navigationType }) => {
        // The main frame has the same id as its target, so navigations of embedded frames are
        // ignored here and below. The pattern takes in both "reload" and "reloadBypassingCache".
        if (frameId === target) leaving.navigates(/^reload/.test(navigationType));
      },
      "Page.frameRequestedNavigation": ({ frameId, reason, disposition }) => {
        if (frameId === target && disposition === "currentTab") leaving.navigates(reason === "reload");
      },
      "Page.frameNavigated": ({ frame }) => {
        if (frame.id !== target) return;
        leaving.arrived();
        // Set when the browser shows its own error page in place of the address.
        if (frame.unreachableUrl) events.failed?.(frame.unreachableUrl);
      },
      "Page.loadEventFired": () => events.loaded?.(),
      "Page.javascriptDialogOpening": ({ type }) => {
        if (type === "beforeunload") void leaving.asked();
      },
      "Page.windowOpen": ({ url: wanted }) => {
        if (/^https:/i.test(wanted)) options.openExternal(wanted);
      },
      "Inspector.targetCrashed": () => {
        log("页面崩溃，正在重新打开");
        if (mayRestart()) void command("Page.reload");
      },
    };

    const shown: Shown = {
      id,
      origin: window.origin,
      aside: window.aside === true,
      get closed() {
        return closed;
      },
      get leaving() {
        return leaving.closing;
      },
      get visible() {
        // `hidden` follows `show` and `hide` alone; a window that was merely minimized, by its
        // user or by `minimize`, still counts as visible.
        return !closed && !hidden;
      },
      get watched() {
        return shown.pages().some((page) => page.watched);
      },
      callUser(on) {
        for (const page of shown.pages()) page.callUser(on);
      },
      show() {
        hidden = false;
        void restore();
      },
      hide() {
        hidden = true;
        void bounds({ windowState: "minimized" });
      },
      // `command` swallows failures, so `focused` is called even when bringing the page to the
      // front failed.
      focus: () => void command("Page.bringToFront").then(() => events.focused?.()),
      minimize: () => void bounds({ windowState: "minimized" }),
      restore: () => void restore(),
      async toggleMaximize() {
        await bounds({ windowState: (await state()).maximized ? "normal" : "maximized" });
      },
      state,
      close: () => void leaving.close(),
      pages: () => channels.pages(window.origin).filter((page) => page.window === id),
      send(channel, payload) {
        for (const page of shown.pages()) page.send(channel, payload);
      },
      attached(newSession, newTarget) {
        session = newSession;
        target = newTarget;
        attach();
        void command("Page.enable");
        // The size switch reached only the window that started the browser, so each one is given
        // its size here.
        void bounds({ width: window.width, height: window.height });
      },
      // Browsers ask a page before it goes only when someone has used it. Without this the first click on the
      // window's close button would close it unasked.
      connected: () => void command("Runtime.evaluate", { expression: "1", userGesture: true }),
      event: ({ method, params }) => handlers[method]?.(params),
      gone() {
        // The detach event and the browser's end may both report the same window; `closed` and the
        // listeners must fire once.
        if (closed) return;
        closed = true;
        attach();
        windows.delete(id);
        events.closed?.();
        // Windows set aside, such as a question's own box, do not keep the program's windows
        // counted as open.
        if (!window.aside && ![...windows.values()].some((other) => !other.aside)) {
          for (const listener of allClosed) listener();
        }
      },
      browserEnded(code) {
        // It ended before it took this window, or it crashed under it.
        const lost = session === "" || code !== 0;
        // With code 0 and an attached session the browser ended in the ordinary way, so the window
        // counts as closed. If several windows are lost, the first to launch starts the browser
        // and the others join it.
        if (lost && !leaving.closing && !leavingAll && mayRestart()) launch();
        else shown.gone();
      },
      becomeTab() {
        attach();
        // A window set aside does not move to a tab. It counts as closed, so a question shown in
        // its own box is settled as cancelled.
        if (window.aside) return shown.gone();
        windows.delete(id);
        tabs.open(window, events, shown);
      },
      async filePath(token) {
        const expression = `hostWire.pickedFile(${JSON.stringify(token)})`;
        // Without `returnByValue` the answer is a reference to the file object, whose `objectId`
        // the path query needs.
        const found = await command("Runtime.evaluate", { expression });
        const objectId = found?.result.objectId;
        return objectId ? ((await command("DOM.getFileInfo", { objectId }))?.path ?? "") : "";
      },
    };
    // Registered before the launch, because the attach event looks the id up here.
    windows.set(id, shown);

    launch();
    return shown;
  }

  const of = (page: Page) => {
    const window = windows.get(page.window);
    // The id comes with the page, so its origin must match the window's as well.
    return window?.origin === page.origin ? window : undefined;
  };
  channels.onPage((page) => of(page)?.connected());

  return {
    get real() {
      return real;
    },
    running: () => browser,
    open,
    of: (page) => of(page) ?? tabs.of(page),
    all: () => [...windows.values(), ...tabs.all()],
    onAllClosed(listener) {
      allClosed.push(listener);
      tabs.onAllClosed(listener);
    },
    filePath: async (page, token) => (await of(page)?.filePath(token)) ?? "",
    async destroyAll() {
      // Set first, so that a browser ending from here on is not launched again.
      leavingAll = true;
      const pages = [...windows.values()].flatMap((window) => window.pages());
      await Promise.all(pages.map((page) => page.settle(SETTLE_LIMIT)));
      // One that has not answered by now shows nothing yet.
      const limit = setTimeout(() => lateStart.abort(), SETTLE_LIMIT);
      const running = await browser?.catch(() => undefined);
      // The signal stays tied to the browser's process after the start, so an abort during
      // `close()` would kill it before it has written its profile.
      clearTimeout(limit);
      await Promise.all([running?.close(), tabs.destroyAll()]);
    },
  };
}
