import type { Channels, Page } from "./channels";

export interface WindowOptions {
  /** The origin whose page the window shows. */
  origin: string;
  path?: string;
  title: string;
  width: number;
  height: number;
  /** A window beside the program's own: the program does not live on for it. */
  aside?: boolean;
}

export interface WindowEvents {
  /** The user, the page or the system wants the window closed; answering true keeps it. */
  closing?: () => boolean;
  /** The user wants the page anew; answering true keeps it as it is. */
  reloading?: () => Promise<boolean>;
  /** The page is about to go and has finished its last saves; answering true keeps it, for one of them failed. */
  unsaved?: () => Promise<boolean>;
  closed?: () => void;
  focused?: () => void;
  loaded?: () => void;
  failed?: (reason: string) => void;
}

export interface WindowState {
  maximized: boolean;
  minimized: boolean;
}

export interface PageWindow {
  readonly id: string;
  readonly closed: boolean;
  /** It goes for good, and its page only finishes its last saves. */
  readonly leaving: boolean;
  /** False while it is closed or hidden. */
  readonly visible: boolean;
  /** The user looks at it. */
  readonly watched: boolean;
  /** Marks the window for a user who looks elsewhere. */
  callUser(on: boolean): void;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  toggleMaximize(): Promise<void>;
  state(): Promise<WindowState>;
  /** Asks first; the page may finish its last saves. */
  close(): void;
  /** The connected pages that this window shows. */
  pages(): Page[];
  send(channel: string, payload: unknown): void;
}

export interface Windows {
  /** Each page has a window of its own; else all are tabs of a browser that the host does not drive. */
  readonly real: boolean;
  open(options: WindowOptions, events?: WindowEvents): PageWindow;
  /** The window whose page sent a request. */
  of(page: Page): PageWindow | undefined;
  all(): PageWindow[];
  /** The local path of a file that the user gave to a page; empty when it cannot be known. */
  filePath(page: Page, token: string): Promise<string>;
  onAllClosed(listener: () => void): void;
  /** Closes every window without asking. */
  destroyAll(): Promise<void>;
}

/** How long a closing page may take for its last saves. */
export const SETTLE_LIMIT = 5000;

/**
 * Windows where no browser can be driven: each is an address that any browser can open. Closing and state work as
 * with real ones, so that the program behaves the same. `open` can go on with a real one that was lost: whoever
 * holds it notices nothing.
 */
export function createHeadlessWindows(
  channels: Channels,
  announce: (options: WindowOptions) => void,
): Windows & { open(options: WindowOptions, events?: WindowEvents, lost?: PageWindow): PageWindow } {
  const windows = new Map<string, PageWindow & { origin: string; aside: boolean }>();
  const allClosed: (() => void)[] = [];
  let counter = 0;

  function open(options: WindowOptions, events: WindowEvents = {}, lost?: PageWindow): PageWindow {
    counter += 1;
    const id = `page-${counter}`;
    const state = { maximized: false, minimized: false };
    // What stands beside the program's windows is seen by whoever has one of its pages open.
    const pages = () =>
      channels.pages(options.aside ? undefined : options.origin).filter((page) => !page.window);
    let closed = false;
    const own = {
      id,
      origin: options.origin,
      aside: options.aside === true,
      get closed() {
        return closed;
      },
      get leaving() {
        return closed;
      },
      // Nobody sees where the address was opened, so a hidden window can still be asked.
      get visible() {
        return !closed;
      },
      get watched() {
        return pages().some((page) => page.watched);
      },
      callUser(on: boolean) {
        for (const page of pages()) page.callUser(on);
      },
      show() {
        state.minimized = false;
        if (pages().length === 0) announce(options);
        // Nobody can bring a tab to the front.
        else own.callUser(true);
      },
      hide: () => undefined,
      focus: () => events.focused?.(),
      minimize: () => void (state.minimized = true),
      restore: () => void (state.minimized = false),
      toggleMaximize: async () => void (state.maximized = !state.maximized),
      state: async () => ({ ...state }),
      close() {
        if (closed || events.closing?.()) return;
        closed = true;
        const settled = options.aside ? [] : pages().map((page) => page.settle(SETTLE_LIMIT));
        void Promise.all(settled).then(async () => {
          if (await events.unsaved?.()) {
            closed = false;
            return;
          }
          windows.delete(id);
          events.closed?.();
          if (!options.aside && ![...windows.values()].some((other) => !other.aside)) {
            for (const listener of allClosed) listener();
          }
        });
      },
      pages,
      send(channel: string, payload: unknown) {
        for (const page of pages()) page.send(channel, payload);
      },
    };
    const window = lost
      ? Object.defineProperties(lost as typeof own, Object.getOwnPropertyDescriptors(own))
      : own;
    windows.set(id, window);
    if (!options.aside || pages().length === 0) announce(options);
    queueMicrotask(() => events.loaded?.());
    return window;
  }

  return {
    real: false,
    open,
    of: (page) => [...windows.values()].find((window) => window.origin === page.origin),
    all: () => [...windows.values()],
    filePath: async () => "",
    onAllClosed: (listener) => void allClosed.push(listener),
    async destroyAll() {
      const pages = [...windows.values()].flatMap((window) => channels.pages(window.origin));
      await Promise.all(pages.map((page) => page.settle(SETTLE_LIMIT)));
      windows.clear();
    },
  };
}
