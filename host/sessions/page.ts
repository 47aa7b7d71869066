import { setTimeout as sleep } from "node:timers/promises";
import { type Attached, ignore, type Listeners, type Send, WINDOW_LIMIT } from "./commands";
import { createFrames } from "./frames";
import { ANSWERS, applicationBehind, type GuardNews, guardTarget, type PausedRequest, WORLD } from "./guards";
import { createInput } from "./input";
import { createNavigation } from "./navigation";
import type { PageEvents, PageNews, PageQuestion, Scripts, Size, WebPage } from "./types";

/** What a page needs of the browser that it lives in. */
export interface PageHome {
  /** Commands for a session, or without one for the browser itself. */
  sender(sessionId?: string): Send;
  /** Until the session ends. */
  listen(sessionId: string, listeners: Listeners): void;
  openTools(targetId: string, events: PageEvents): Promise<WebPage>;
  /** The page is no more. */
  forget(targetId: string): void;
}

interface Evaluated<Value> {
  result: { value: Value; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

/** A page that is changing its document refuses commands for a moment, without having done anything. */
async function betweenDocuments<Result>(
  attempt: () => Promise<Result>,
  refusal = /Not attached to an active page/,
) {
  for (let tries = 1; ; tries += 1) {
    try {
      return await attempt();
    } catch (error) {
      if (tries === 100 || !refusal.test(String(error))) throw error;
      await sleep(50);
    }
  }
}

/** Our scripts lose their world with the document. Each can be run again: none presses or types. */
const WORLD_LOST = /Cannot find context|context was destroyed|target navigated/i;

export type DrivenPage = ReturnType<typeof createPage>;

/** One page of a space's browser. It does nothing before `start`. */
export function createPage(home: PageHome, targetId: string, sessionId: string) {
  const browser = home.sender();
  const direct = home.sender(sessionId);
  let events: PageEvents = {};
  let gone = false;
  let asking: AbortController | undefined;
  let wantedWindow = "";
  let touchedAt = 0;
  let tellWatcher: ((news: PageNews) => void) | undefined;
  let isWatchersPress = false;
  let tellTakesFiles: ((takes: boolean) => void) | undefined;
  /** How much larger the unseen window is than its page. */
  let rim: Size | undefined;
  let sized: Promise<unknown> = Promise.resolve();

  const send: Send = (...command) =>
    betweenDocuments(() => (gone ? Promise.reject(new Error("网页已经关闭")) : direct(...command)));
  const navigation = createNavigation(send, targetId, () => events);
  const input = createInput(send);

  /** The frames that have a process of their own. */
  const apart = new Map<string, Send>();

  function scriptsIn(frameId: string, send: Send): Scripts {
    async function runOnce<Value>(expression: string, returnByValue: boolean) {
      const world = { frameId, worldName: WORLD };
      const made = await send<{ executionContextId: number }>("Page.createIsolatedWorld", world);
      const { result, exceptionDetails: thrown } = await send<Evaluated<Value>>("Runtime.evaluate", {
        expression,
        returnByValue,
        awaitPromise: true,
        contextId: made.executionContextId,
      });
      if (thrown) throw new Error(thrown.exception?.description?.split("\n")[0] ?? thrown.text);
      return result;
    }
    const run = <Value>(expression: string, returnByValue: boolean) =>
      betweenDocuments(() => runOnce<Value>(expression, returnByValue), WORLD_LOST);
    return {
      evaluate: async <Value>(expression: string) => (await run<Value>(expression, true)).value,
      reference: async (expression) => (await run(expression, false)).objectId,
      async within(objectId) {
        const [{ node }, { quads }] = await Promise.all([
          send<{ node: { frameId: string } }>("DOM.describeNode", { objectId }),
          send<{ quads: number[][] }>("DOM.getContentQuads", { objectId }),
        ]);
        await send("Runtime.releaseObject", { objectId });
        const [left = 0, top = 0] = quads[0] ?? [];
        return { ...scriptsIn(node.frameId, apart.get(node.frameId) ?? send), left, top };
      },
    };
  }
  const scripts = scriptsIn(targetId, send);
  const { evaluate } = scripts;
  const innerSize = () => evaluate<Size>("({ width: innerWidth, height: innerHeight })");
  const frames = createFrames(send, innerSize);

  async function resizeWindow({ width, height }: Size) {
    // A pop-up may share its opener's window, where only the page in front follows the window's size.
    await send("Page.bringToFront");
    const place = browser<{ windowId: number; bounds: Size }>("Browser.getWindowForTarget", { targetId });
    const [{ windowId, bounds }, inner] = await Promise.all([place, innerSize()]);
    if (inner.width === width && inner.height === height) return;
    if (inner.height > 0) rim ??= { width: bounds.width - inner.width, height: bounds.height - inner.height };
    const outer = { width: width + (rim?.width ?? 0), height: height + (rim?.height ?? 0) };
    await browser("Browser.setWindowBounds", { windowId, bounds: outer });
    // The page hears of it a moment later; a window has a least size, which it then keeps.
    for (let tries = 0; tries < 10; tries += 1) {
      const now = await innerSize();
      if (now.width !== inner.width || now.height !== inner.height) return;
      await sleep(20);
    }
  }

  function resize(size: Size) {
    const done = sized.then(() => resizeWindow(size));
    sized = done.catch(ignore);
    return done;
  }

  /** What the page and its frames in other processes have in common. */
  const frameListeners = (frame: Send): Listeners => ({
    "Runtime.bindingCalled"({ payload }: { payload: string }) {
      const news: GuardNews = JSON.parse(payload);
      if ("blocked" in news) events.blocked?.(news.blocked);
      else if ("cursor" in news) tellWatcher?.(news);
      else if ("takesFiles" in news) tellTakesFiles?.(news.takesFiles);
      else if ("title" in news) navigation.change({ title: news.title });
      else if (isWatchersPress) tellWatcher?.(news);
    },
    "Fetch.requestPaused"(paused: PausedRequest) {
      const { requestId, frameId, request } = paused;
      const isRefused = frameId === targetId && events.allows?.(request.url) === false;
      const blocked = isRefused ? request.url : applicationBehind(paused);
      if (!blocked) return frame("Fetch.continueRequest", { requestId });
      events.blocked?.(blocked);
      return frame("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    },
    "Page.windowOpen"({ url }: { url: string }) {
      wantedWindow = url;
    },
    async "Page.fileChooserOpened"({ mode, backendNodeId }: { mode: string; backendNodeId?: number }) {
      const files = backendNodeId && (await events.choosesFiles?.(mode === "selectMultiple"));
      if (files && files.length > 0) await frame("DOM.setFileInputFiles", { files, backendNodeId });
    },
    "Target.attachedToTarget"({ sessionId: child, targetInfo }: Attached) {
      const inner = home.sender(child);
      if (targetInfo.type === "iframe") {
        apart.set(targetInfo.targetId, inner);
        home.listen(child, frameListeners(inner));
        void guardTarget(inner);
      }
      return inner("Runtime.runIfWaitingForDebugger");
    },
  });

  function ask(question: Omit<PageQuestion, "signal">) {
    asking?.abort();
    asking = new AbortController();
    return events.asks?.({ ...question, signal: asking.signal });
  }

  /** False when it had ended before. */
  function end(): boolean {
    if (gone) return false;
    gone = true;
    asking?.abort();
    home.forget(targetId);
    return true;
  }

  function close() {
    if (end()) browser("Target.closeTarget", { targetId }).catch(ignore);
  }

  function die(reason: string) {
    if (gone) return;
    close();
    events.died?.(reason);
  }

  home.listen(sessionId, {
    ...frameListeners(send),
    ...navigation.listeners,
    ...frames.listeners,
    async "Page.javascriptDialogOpening"({ type, message, url }: PageQuestion) {
      const answer = await ask({ type, message, url });
      await send("Page.handleJavaScriptDialog", { accept: answer ?? type === "beforeunload" });
    },
    "Page.javascriptDialogClosed": () => asking?.abort(),
    "Inspector.targetCrashed": () => die("crashed"),
  });

  const page: WebPage = {
    state: navigation.state,
    get gone() {
      return gone;
    },
    load: navigation.load,
    go: navigation.go,
    async reload(agreed) {
      const { sentForm, url } = navigation.state;
      const isFree = !sentForm || sentForm === agreed;
      if (!isFree && !(await ask({ type: "resubmit", message: "", url }))) return;
      // It may have gone on while its user was asked.
      if (navigation.state.sentForm === sentForm) await navigation.reload();
    },
    stop: navigation.stop,
    refresh: navigation.refresh,
    send,
    ...scripts,
    resize,
    input(event, byWatcher = false) {
      touchedAt = Date.now();
      if ("action" in event && event.action === "down") isWatchersPress = byWatcher;
      const sent = input(event);
      // Leaving the full screen is the work of the browser's window, which sees no keys here.
      if (event.type === "key" && event.action === "down" && event.key === "Escape")
        sent.then(() => evaluate("document.fullscreenElement && document.exitFullscreen()")).catch(ignore);
      return sent;
    },
    async drop(files, { x, y }) {
      const drag = (type: string) =>
        send("Input.dispatchDragEvent", { type, x, y, data: { items: [], files, dragOperationsMask: 1 } });
      await drag("dragEnter");
      // Some pages lay out their place for files only now.
      for (let tries = 0; tries < 5; tries += 1) {
        const isTaken = new Promise<boolean>(
          (resolve) => (tellTakesFiles = (takes) => takes && resolve(true)),
        );
        await drag("dragOver");
        if (await Promise.race([isTaken, sleep(100, false)])) return drag("drop").then(() => true);
      }
      // The browser would open a file that nobody takes.
      return drag("dragCancel").then(() => false);
    },
    watch(size, listener, hear) {
      tellWatcher = hear;
      return frames.watch(size, listener, resize(size).catch(ignore));
    },
    openTools: (toolEvents) => home.openTools(targetId, toolEvents),
    close,
  };

  return {
    page,
    die,
    events: () => events,
    touchedAt: () => touchedAt,
    closedItself: () => end() && events.closed?.(),
    /** The address for which it last asked for a window. */
    takeWantedWindow() {
      const url = wantedWindow;
      wantedWindow = "";
      return url;
    },
    /** A waiting page answers some of these only when it runs, so all are sent at once. */
    async start(owner: PageEvents) {
      events = owner;
      await Promise.all([
        guardTarget(send),
        send("Network.enable", { maxTotalBufferSize: 1, maxResourceBufferSize: 1 }, WINDOW_LIMIT),
        owner.allows &&
          send("Fetch.enable", { patterns: [{ resourceType: "Document" }, ANSWERS] }, WINDOW_LIMIT),
        send("Emulation.setFocusEmulationEnabled", { enabled: true }, WINDOW_LIMIT),
        send("Runtime.runIfWaitingForDebugger", {}, WINDOW_LIMIT),
      ]);
    },
  };
}
