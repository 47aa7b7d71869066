import { ignore, type Listeners, type Send } from "./commands";
import type { PageEvents, PageState } from "./types";

/** The numbers under which the usual failures are looked up; the protocol tells only their names. */
const ERROR_CODES: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};

/** Empty for a load that another one replaced. */
function failureOf(errorText: string): string {
  const name = errorText.replace(/^net::/, "");
  if (name === "ERR_ABORTED") return "";
  return name in ERROR_CODES ? `${name} (${ERROR_CODES[name]})` : name || "页面加载失败";
}

/** The browser gives up on a silent host by itself; this only ends our own wait. */
const LOAD_LIMIT = 300_000;

interface History {
  currentIndex: number;
  entries: { id: number; url: string; title: string }[];
}

interface Frame {
  id: string;
  url: string;
  loaderId: string;
  unreachableUrl?: string;
}

interface WithinDocument {
  frameId: string;
  url: string;
  navigationType?: string;
}

/** For a document, `requestId` and `loaderId` are the same. */
interface Request {
  frameId: string;
  type: string;
  requestId: string;
  loaderId: string;
  request: { method: string };
}

/** Where a page is, and how it gets elsewhere. */
export function createNavigation(send: Send, frameId: string, events: () => PageEvents) {
  let asked = 0;
  let frameLoads = false;
  let request = "";
  let shown = "";
  /** The documents for which a form was sent. */
  const sent = new Set<string>();
  const state: PageState = {
    url: "",
    title: "",
    loading: false,
    canGoBack: false,
    canGoForward: false,
    failure: "",
    sentForm: "",
  };

  function change(fields: Partial<PageState> = {}) {
    const before = JSON.stringify(state);
    // A new window's first page is loaded anew even before it has come.
    const document = frameLoads && sent.has(request) ? request : shown;
    const sentForm = sent.has(document) ? document : "";
    Object.assign(state, fields, { loading: asked > 0 || frameLoads, sentForm });
    if (JSON.stringify(state) !== before) events().changed?.();
  }

  async function history() {
    const { currentIndex, entries } = await send<History>("Page.getNavigationHistory");
    // The blank page as which it began is no place to go back to.
    const first = entries[0]?.url === "about:blank" && currentIndex > 0 ? 1 : 0;
    return { entries: entries.slice(first), at: currentIndex - first };
  }

  async function refresh() {
    const { entries, at } = await history().catch(() => ({ entries: [], at: 0 }));
    const entry = entries[at];
    if (!entry || asked > 0) return;
    change({ url: entry.url, title: entry.title, canGoBack: at > 0, canGoForward: at < entries.length - 1 });
  }

  async function navigating(method: string, params: object, fields: Partial<PageState> = {}) {
    asked += 1;
    change({ ...fields, failure: "" });
    const failure = await send<{ errorText?: string }>(method, params, LOAD_LIMIT).then(
      ({ errorText }) => (errorText ? failureOf(errorText) : ""),
      (error: Error) => error.message,
    );
    asked -= 1;
    change(failure ? { failure } : {});
    await refresh();
  }

  const ofThePage =
    <Params extends { frameId?: string }>(listener: (params: Params) => unknown) =>
    (params: Params) =>
      params.frameId === frameId && listener(params);

  const listeners: Listeners = {
    "Page.frameStartedLoading": ofThePage(() => {
      frameLoads = true;
      change();
    }),
    "Page.frameStoppedLoading": ofThePage(() => {
      frameLoads = false;
      change();
      return refresh();
    }),
    "Page.frameNavigated"({ frame }: { frame: Frame }) {
      if (frame.id !== frameId) return;
      shown = frame.loaderId;
      // The browser tries a page that failed again and again by itself: until one comes, the failure stands.
      change(frame.unreachableUrl ? { url: frame.unreachableUrl } : { url: frame.url, failure: "" });
      return refresh();
    },
    "Page.navigatedWithinDocument": ofThePage(({ url, navigationType }: WithinDocument) => {
      // A page that gives itself another address forgets its form, as sites do on purpose.
      if (navigationType === "historyApi") sent.delete(shown);
      change({ url });
      return refresh();
    }),
    "Network.requestWillBeSent": ofThePage(({ type, requestId, loaderId, request: { method } }: Request) => {
      if (type !== "Document") return;
      request = requestId;
      // Told again for each place to which the site leads on.
      if (method === "POST") sent.add(loaderId);
      else sent.delete(loaderId);
      change();
    }),
    "Network.loadingFailed"({ requestId, errorText }: { requestId: string; errorText: string }) {
      if (requestId === request && failureOf(errorText)) change({ failure: failureOf(errorText) });
    },
  };

  return {
    state,
    listeners,
    change,
    refresh,
    load: (url: string) => navigating("Page.navigate", { url }, { url }),
    reload: () => navigating("Page.reload", {}),
    async go(steps: number) {
      const { entries, at } = await history();
      const entry = entries[at + steps];
      if (entry) await navigating("Page.navigateToHistoryEntry", { entryId: entry.id });
    },
    async stop() {
      await send("Page.stopLoading").catch(ignore);
      frameLoads = false;
      change();
    },
  };
}
