import { randomUUID } from "node:crypto";
import { AUTO_ATTACH, ignore, type Send } from "./commands";
import type { Copied } from "./types";

/** The world in which our scripts run, apart from the page's. */
export const WORLD = "embedder";
const TELL = "tellEmbedder";
/** Under this name the page's own world tells ours what it copies. */
const COPIED = randomUUID();

/** What the guard in a page reports. */
export type GuardNews =
  { blocked: string } | { title: string } | { cursor: string } | { takesFiles: boolean } | Copied;

/** Runs first in every frame. */
function guard(tellName: string, copiedName: string) {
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

  // The browser of an unseen page has a clipboard of its own. Without a press a page copies for nobody.
  const isPressed = () => navigator.userActivation.isActive;
  function hearCopy(event: ClipboardEvent) {
    let copied = "";
    const heard = new AbortController();
    const read = () => {
      const given = event.defaultPrevented && event.clipboardData?.getData("text/plain");
      copied = given || String(getSelection());
    };
    // Any listener of the page may still put other words in, and stop the event.
    for (const place of event.composedPath()) place.addEventListener(event.type, read, heard);
    setTimeout(() => {
      heard.abort();
      if (copied && isPressed()) tell({ copied });
    });
  }
  addEventListener("copy", hearCopy, true);
  addEventListener("cut", hearCopy, true);
  // A large picture is ready long after the press; until then its user may already want to paste it.
  const pressed = new Set<number>();
  addEventListener(copiedName, (event) => {
    const { call, news } = JSON.parse((event as CustomEvent).detail) as { call: number; news?: Copied };
    if (news) {
      if (pressed.delete(call)) tell(news);
    } else if (isPressed()) {
      pressed.add(call);
      tell({ copying: true });
    }
  });

  addEventListener(
    "dragover",
    (event) => {
      const [target] = event.composedPath();
      const isInput = target instanceof HTMLInputElement && target.type === "file" && !target.disabled;
      const { dataTransfer } = event;
      // Many a page stops what falls beside its place for files, and says so.
      const takes = () => event.defaultPrevented && dataTransfer?.dropEffect !== "none";
      setTimeout(() => tell({ takesFiles: takes() || (isInput && !event.defaultPrevented) }));
    },
    true,
  );

  // The browser's own list of a select and its calendar take no clicks from outside. A list is drawn in the page while
  // it is open, and looks as its site has made it otherwise; a date is typed.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    select:is(:active, :focus-visible, :open):not([multiple], [size]:not([size="1"])), ::picker(select) { appearance: base-select !important }
    :where(select:is(:active, :focus-visible, :open):not([multiple], [size]:not([size="1"]))) { min-block-size: 0; min-inline-size: 0 }
    select::picker-icon, input:not([list])::-webkit-calendar-picker-indicator { display: none !important }`);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
}

/** Runs in the page's own world, where its calls can be heard: they send no event. */
function hearClipboard(copiedName: string) {
  const clipboard = globalThis.Clipboard?.prototype as unknown as Record<string, object> | undefined;
  let calls = 0;
  function hear<Given>(name: string, newsOf: (given: Given) => Copied | Promise<Copied>) {
    if (!clipboard) return;
    clipboard[name] = new Proxy(clipboard[name], {
      apply(copy, self, given) {
        const call = (calls += 1);
        const tell = (news?: Copied) =>
          dispatchEvent(new CustomEvent(copiedName, { detail: JSON.stringify({ call, news }) }));
        tell();
        const copied: Promise<void> = Reflect.apply(copy as () => Promise<void>, self, given);
        copied
          .then(() => newsOf(given[0]))
          .catch(() => ({ copied: "" }))
          .then(tell);
        return copied;
      },
    });
  }
  hear("writeText", (text) => ({ copied: String(text) }));
  hear("write", async ([item]: ClipboardItem[]) => {
    if (item.types.includes("text/plain")) return { copied: await (await item.getType("text/plain")).text() };
    const reader = new FileReader();
    reader.readAsDataURL(await item.getType("image/png"));
    await new Promise((resolve) => (reader.onloadend = resolve));
    return { copiedPicture: String(reader.result) };
  });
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
  const source = `(${guard})(${JSON.stringify(TELL)}, ${JSON.stringify(COPIED)})`;
  const outside = `(${hearClipboard})(${JSON.stringify(COPIED)})`;
  return Promise.all([
    send("Page.enable"),
    send("Runtime.enable"),
    send("Runtime.addBinding", { name: TELL, executionContextName: WORLD }),
    send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD }),
    send("Page.addScriptToEvaluateOnNewDocument", { source: outside }),
    send("Page.setInterceptFileChooserDialog", { enabled: true }),
    send("Target.setAutoAttach", AUTO_ATTACH),
    // The browser's own dialog for a passkey would be seen by nobody, and take all input.
    send("WebAuthn.enable", { enableUI: false }),
    send("Fetch.enable", { patterns: [ANSWERS] }),
  ]).catch(ignore);
}
