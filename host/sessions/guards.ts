import { AUTO_ATTACH, ignore, type Send } from "./commands";

/** The world in which our scripts run, apart from the page's. */
export const WORLD = "embedder";
const TELL = "tellEmbedder";

/** What the guard in a page reports. */
export type GuardNews = { blocked: string } | { title: string } | { cursor: string };

/** Runs first in every frame. */
function guard(tellName: string) {
  const world = globalThis as unknown as Record<string, unknown>;
  const tell = (news: GuardNews) => (world[tellName] as (text: string) => void)?.(JSON.stringify(news));
  const isTop = window === top;
  const allowed = isTop ? /^(?:https?:|about:blank$)/i : /^(?:https?|about|blob|data):/i;

  // The profile stops a link to an application, too, but with an error in place of the page.
  const refuse = (event: Event, url: string) => {
    event.preventDefault();
    tell({ blocked: url });
  };
  (world.navigation as EventTarget | undefined)?.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event as Event & {
      destination: { url: string };
      downloadRequest: string | null;
    };
    if (downloadRequest === null && !allowed.test(destination.url)) refuse(event, destination.url);
  });
  // A frame that is made for such a link navigates before a script could run in it, and shows that it was stopped.
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      for (const node of [target, ...addedNodes]) {
        if (!(node instanceof HTMLIFrameElement) || !node.src) continue;
        if (/^(?:https?|about|blob|data|javascript):/i.test(node.src)) continue;
        tell({ blocked: node.src });
        node.src = "about:blank";
      }
    }
    if (isTop && document.title !== title) tell({ title: (title = document.title) });
  }).observe(document, { subtree: true, childList: true, attributeFilter: ["src"] });
  let title = "";

  addEventListener(
    "mouseover",
    (event) => {
      const [over] = event.composedPath();
      if (!(over instanceof Element)) return;
      const { cursor } = getComputedStyle(over);
      const isText = cursor === "auto" && over instanceof HTMLElement && over.isContentEditable;
      tell({ cursor: isText ? "text" : cursor });
    },
    { capture: true, passive: true },
  );

  // The system's list of a select is a window of its own, which no frame shows.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync("select, ::picker(select) { appearance: base-select }");
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
}

/** A document's request that waits for our leave, before it is sent or when it has been answered. */
export interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string };
  responseHeaders?: { name: string; value: string }[];
}

export const ANSWERS = { resourceType: "Document", requestStage: "Response" };

/** The application to which an answer sends the page on; the browser would end over one in a frame. */
export function applicationBehind({ responseHeaders = [] }: PausedRequest): string {
  const target = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value ?? "";
  return !URL.canParse(target) || /^(?:https?|about|blob|data):/i.test(target) ? "" : target;
}

/** For a page and for each of its frames that has a process of its own; sent while the target still waits. */
export function guardTarget(send: Send): Promise<unknown> {
  const source = `(${guard})(${JSON.stringify(TELL)})`;
  return Promise.all([
    send("Page.enable"),
    send("Runtime.enable"),
    send("Runtime.addBinding", { name: TELL, executionContextName: WORLD }),
    send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD }),
    send("Page.setInterceptFileChooserDialog", { enabled: true }),
    send("Target.setAutoAttach", AUTO_ATTACH),
    // The browser's own dialog for a passkey would be seen by nobody, and take all input.
    send("WebAuthn.enable", { enableUI: false }),
    send("Fetch.enable", { patterns: [ANSWERS] }),
  ]).catch(ignore);
}
