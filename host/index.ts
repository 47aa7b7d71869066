/*
 * Puts together what the program uses of the desktop and hands it back as one object. The order
 * follows what each part needs: the channels take the server, the windows take both, and the
 * dialogs, the clipboard and the clean-up take the windows. `headless` decides whether there is a
 * browser, a system chooser, a tray and a system clipboard at all. On Windows one `callWindows` is
 * made first and shared by the services that call the system directly.
 */
import { join } from "node:path";
import { createBrowserClipboard } from "./browser/clipboard";
import { findBrowser } from "./browser/find";
import { createUnseenPage } from "./browser/unseen-page";
import { createBrowserWindows } from "./browser/windows";
import { type Channels, createChannels } from "./channels";
import { type Clipboard, createOwnClipboard } from "./clipboard";
import { createDialogs, type Dialogs } from "./dialogs";
import { takeInstanceLock } from "./instance";
import { createLifecycle, type Lifecycle } from "./lifecycle";
import { createLoginItems, type LoginItems } from "./login-items";
import { createNotifications, type Notifications } from "./notifications";
import { createOpener, type Opener } from "./open";
import { FILE_PATH } from "./page/questions";
import { createPictures, type Pictures } from "./pictures";
import { createPower, type Power } from "./power";
import { type OpeningBox, openSecretBox, systemKeychain } from "./secrets";
import { type HostServer, startServer } from "./server";
import { createSessions, type Sessions } from "./sessions";
import { systemChooser } from "./system/chooser";
import { copiedFiles } from "./system/copied-files";
import { run } from "./system/run";
import { createTabOpener } from "./tabs";
import { createTray, type Tray, type TrayOptions } from "./tray";
import { createUserFolder, type UserFolder } from "./user-folder";
import { createCalls } from "./win32/call";
import { createHeadlessWindows, type WindowOptions, type Windows } from "./windows";

export interface HostOptions {
  /**
   * Names the keychain service, the notifications and the sign-in entry alike. On Windows the
   * sign-in entry is found by this name alone, so a renamed program leaves its old entry in the
   * registry.
   */
  name: string;
  /** A reverse-domain name, by which the system knows the program. */
  id: string;
  /** What starts the program again, at sign-in for example. */
  command: string[];
  /** All pages live at names below `<domain>`, for example "kelvo.localhost". */
  domain: string;
  dataDir: string;
  /** The folder that holds the built `wire.js` and `win32.js`. */
  wireDir: string;
  /** The browser that shows the windows; empty: the one that is found. */
  browser?: string;
  /** The name of the setting in which a user names another browser. */
  browserSetting: string;
  /** No window opens; `announce` hears an address for any browser. */
  headless: boolean;
  /**
   * Gets the keyed address, made of a window's origin and path, where a window would otherwise
   * open.
   */
  announce(address: string): void;
}

/** The desktop as the program sees it. */
export interface Host {
  server: HostServer;
  channels: Channels;
  windows: Windows;
  dialogs: Dialogs;
  clipboard: Clipboard;
  pictures: Pictures;
  sessions: Sessions;
  secrets: OpeningBox;
  open: Opener;
  userFolder: UserFolder;
  notifications: Notifications;
  power: Power;
  loginItems: LoginItems;
  /** Undefined where the system has no tray that a program of its own can reach. */
  createTray(options: TrayOptions): Tray | undefined;
  /**
   * Its end closes windows and sessions, then the server, and only then runs the work given to
   * `onExit`.
   */
  lifecycle: Lifecycle;
  /** Somebody sits at this computer. */
  readonly screen: boolean;
}

export async function startHost(options: HostOptions): Promise<Host> {
  // What the host itself stores stays in a folder of its own: for a `dataDir` of /data the
  // browser's profile is /data/host/browser and the sessions lie in /data/host/spaces.
  const dataDir = join(options.dataDir, "host");
  const log = (line: string) => console.log(`[host] ${line}`);
  const screen = !options.headless;
  // Undefined on other systems than Windows, so whatever takes it must do without it too.
  const callWindows =
    process.platform === "win32" ? createCalls(join(options.wireDir, "win32.js")) : undefined;
  callWindows?.("passClicks", process.ppid);
  const keychain = systemKeychain({ service: options.name, dataDir, run }, callWindows);
  const secrets = openSecretBox(keychain, log);
  // Without a screen no browser is looked for, and the opener gets undefined in its place.
  const program = screen ? findBrowser(options.browser) : undefined;
  const opener = createOpener(run, callWindows, program);

  const server = await startServer({ domain: options.domain, dataDir, wireDir: options.wireDir });
  const channels = createChannels(server);
  // Opens nothing: it only tells the address. Headless this is the whole way to open a window; the
  // tab opener is given it as well.
  const print = ({ origin, path }: WindowOptions) => options.announce(server.keyedAddress(origin, path));
  const openTab = createTabOpener({ server, channels, openExternal: opener.tab, print });
  // Made with a screen too, because the browser's windows take these tabs as one of their parts.
  // Headless they are the windows themselves.
  const tabs = createHeadlessWindows(channels, screen ? openTab : print);
  const browserWindows = screen
    ? createBrowserWindows({
        program,
        setting: options.browserSetting,
        profile: join(dataDir, "browser"),
        server,
        channels,
        tabs,
        // Nobody waits for this call, so a failure ends here; without the catch it would be an
        // unhandled rejection, which by default ends a Node process.
        openExternal: (address) => void opener.external(address).catch(() => undefined),
        log,
      })
    : undefined;
  // The choice for all that follows: dialogs, clipboard and clean-up work with the same windows
  // that the program gets.
  const windows = browserWindows ?? tabs;
  // What a page sends may hold a value of another type, hence `String`: the number 7 becomes "7",
  // and a token left out becomes "undefined".
  channels.handleAll(FILE_PATH, ({ token }, page) => windows.filePath(page, String(token)));
  const { browser, browserSetting } = options;
  // Gets the browser as the options name it, perhaps undefined, and not the `program` found above.
  // Sessions are therefore made headless as well.
  const sessions = createSessions({ dir: join(dataDir, "spaces"), browser, browserSetting });
  // Windows and sessions close side by side, the server after both, so that it still answers while
  // pages go. If one of the two fails, the server is not closed here; the lifecycle logs the error
  // and still goes on to the end of the process.
  const lifecycle = createLifecycle(async () => {
    await Promise.all([windows.destroyAll(), sessions.closeAll()]);
    await server.close();
  });
  const ownClipboard = createOwnClipboard();
  // Undefined without browser windows. The system's clipboard is then missing too, and the
  // notifications are made without `evaluate`.
  const evaluate = browserWindows && createUnseenPage({ server, running: browserWindows.running });
  const systemClipboard =
    evaluate && createBrowserClipboard({ evaluate, copiedFiles: () => copiedFiles(run, callWindows) });
  // Only a browser that we drive reaches the system's.
  const clipboard = () => (systemClipboard && windows.real ? systemClipboard : ownClipboard);
  return {
    server,
    channels,
    windows,
    dialogs: createDialogs({
      server,
      channels,
      windows,
      chooser: screen ? systemChooser(run, callWindows) : undefined,
    }),
    clipboard: {
      // The clipboard is chosen at each call and not once at the start, so the choice follows
      // `windows.real` as it stands at that moment.
      read: () => clipboard().read(),
      write: (content) => clipboard().write(content),
    },
    pictures: createPictures(),
    sessions,
    secrets,
    open: opener,
    userFolder: createUserFolder(callWindows),
    notifications: createNotifications({
      run,
      name: options.name,
      screen,
      callWindows,
      evaluate,
    }),
    power: createPower(callWindows),
    loginItems: createLoginItems({ run, id: options.id, name: options.name, command: options.command }),
    // Headless the answer is undefined on each system, before a tray is tried.
    createTray: (tray) => (screen ? createTray(tray, callWindows) : undefined),
    lifecycle,
    screen,
  };
}

export type { Page } from "./channels";
export type { Clipboard, ClipboardContent } from "./clipboard";
export type { ChooserOptions, Dialogs, MessageOptions } from "./dialogs";
export type { Notifications } from "./notifications";
export type { Opener } from "./open";
export type { FileFilter } from "./page/questions";
export type { PictureChange, PictureSource, Pictures } from "./pictures";
export type { Power } from "./power";
export type { SecretBox } from "./secrets";
export { type SchemeHandler, serveFolder } from "./server";
export type { Cookie, PageEvents, PageFrame, Scripts, Sessions, Size, Space, WebPage } from "./sessions";
export { CommandTimeout } from "./sessions";
export type { Tray, TrayItem } from "./tray";
export type { UserFolder } from "./user-folder";
export type { PageWindow } from "./windows";
/**
 * Only passed on: `startHost` does not take the lock, so a program that wants a single instance
 * for its folder calls this itself.
 */
export { takeInstanceLock };
