export interface Size {
  width: number;
  height: number;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** It ends with the browser. */
  session: boolean;
  partitionKey?: object;
}

/** What hands do to a page. `modifiers` adds Alt 1, Control 2, Meta 4 and Shift 8. */
export type PageInput =
  | {
      type: "mouse";
      action: "move" | "down" | "up";
      x: number;
      y: number;
      /** Numbered as a page's own events number them. */
      button?: number;
      buttons?: number;
      clicks?: number;
      modifiers?: number;
    }
  | { type: "wheel"; x: number; y: number; deltaX: number; deltaY: number; modifiers?: number }
  | { type: "key"; action: "down" | "up"; key: string; code: string; keyCode: number; modifiers?: number }
  /** A word that an input method has not finished; empty takes it back. */
  | { type: "compose"; text: string }
  | { type: "text"; text: string };

/** A JPEG of the page, and the page's size in its own pixels. */
export interface PageFrame extends Size {
  bytes: Uint8Array;
}

/** What the page has copied: a text, or a picture's data address. `copying`: one of them follows, empty when it failed. */
export type Copied = { copied: string } | { copiedPicture: string } | { copying: true };

/** The style of the pointer by what it has come upon, or what the page has copied at its watcher's press. */
export type PageNews = { cursor: string } | Copied;

export interface PageState {
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Why the last load failed; empty again when the next begins. */
  failure: string;
  /** Names the shown document when a form was sent for it: loading it anew sends that form again. Else empty. */
  sentForm: string;
}

export interface PageQuestion {
  /** `resubmit`: it was to be loaded anew, and would send its form again. */
  type: "alert" | "confirm" | "prompt" | "beforeunload" | "resubmit";
  message: string;
  url: string;
  /** Fires when the page no longer waits. */
  signal: AbortSignal;
}

/** What a page's owner hears and decides. Whatever nobody decides is refused. */
export interface PageEvents {
  /** The only addresses that the page itself may be at; any other is stopped before its host is asked. */
  allows?(url: string): boolean;
  blocked?(url: string): void;
  changed?(): void;
  /** Its process or its browser has ended, and it with them. */
  died?(reason: string): void;
  /** It has closed itself. */
  closed?(): void;
  /** Answering with events takes the new window on as a page. The address is empty when the browser does not tell it. */
  popup?(url: string, page: WebPage): PageEvents | undefined;
  /** True accepts. */
  asks?(question: PageQuestion): Promise<boolean>;
  choosesFiles?(multiple: boolean): Promise<string[]>;
  /** It wanted to download a file, which is never allowed. */
  downloads?(): void;
}

/** A document in which scripts of ours run beside its own, which can neither see them nor change what they call. */
export interface Scripts {
  evaluate<Value>(expression: string): Promise<Value>;
  /** The same for an element; answers the debugger's reference to it, which the caller releases. */
  reference(expression: string): Promise<string | undefined>;
  /** What a frame shows, also another site's, and where its corner lies. Takes the reference to the frame, and releases it. */
  within(frame: string): Promise<Scripts & { left: number; top: number }>;
}

export interface WebPage extends Scripts {
  readonly state: Readonly<PageState>;
  readonly gone: boolean;
  /** Never fails: a failure is told in the state. */
  load(url: string): Promise<void>;
  go(steps: -1 | 1): Promise<void>;
  /** Asks first when that would send a form again, unless it is the one whose `sentForm` was agreed to. */
  reload(agreed?: string): Promise<void>;
  stop(): Promise<void>;
  /** Reads address, title and history back from the browser. */
  refresh(): Promise<void>;
  /** One command of the debugging protocol, with a time limit. */
  send<Result = unknown>(method: string, params?: object, timeoutMs?: number): Promise<Result>;
  resize(size: Size): Promise<void>;
  /** Settles when the page has taken it. `byWatcher`: it comes from whoever looks at the page. */
  input(event: PageInput, byWatcher?: boolean): Promise<void>;
  /** Files of this computer that are let fall there; answers whether the page took them. */
  drop(files: string[], at: { x: number; y: number }): Promise<boolean>;
  /** Sends a frame whenever the page looks different, until the answer is called. One watcher at a time. */
  watch(size: Size, listener: (frame: PageFrame) => void, hear?: (news: PageNews) => void): () => void;
  /** The browser's developer tools for this page, as a page. */
  openTools(events: PageEvents): Promise<WebPage>;
  /** At once, whatever the page has against it. */
  close(): void;
}

/** An identity on the web, with its own cookies, site data and cache. */
export interface Space {
  readonly folder: string;
  readonly running: boolean;
  /** A blank page. */
  open(size: Size, events: PageEvents): Promise<WebPage>;
  /** All, or those that a request to the address would carry. */
  cookies(url?: string): Promise<Cookie[]>;
  removeCookies(cookies: Cookie[]): Promise<void>;
  /** Cookies and stored data of one origin, or of all. */
  clearSiteData(origin?: string): Promise<void>;
  clearCache(): Promise<void>;
  userAgent(): Promise<string>;
  /** Hears the cookies with which its browser ends. */
  onEnding(listener: (cookies: Cookie[]) => void): void;
  /** Ends its browser and deletes all that it stored. */
  remove(): Promise<void>;
}

export interface Sessions {
  /** Fails with what to install when this computer has no browser. */
  check(): void;
  /** Its browser starts at the first use. The name is that of a folder. */
  space(name: string): Space;
  /** The density of the screen, for the spaces that start from now on. */
  setScale(scale: number): void;
  closeAll(): Promise<void>;
}
