import { reasonOf } from "../../common/values";
import { type Host, type PageWindow, serveFolder } from "../../host";
import { MAIN_ORIGIN, type MainChannels, topLevel } from "../channels";
import { describeWork, type Life } from "./life";

export const OWN_MEDIA = "http://*.kelvo-media.kelvo.localhost:* http://*.kelvo-gallery.kelvo.localhost:*";
export const PANEL_FRAMES = "http://*.kelvo-plugin.kelvo.localhost:*";

/** What the main page may load: its own files, our own schemes, pictures and media of named hosts. */
const POLICY = [
  "default-src 'self' data: blob:",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' data: blob: ${OWN_MEDIA} https:`,
  `media-src 'self' data: blob: ${OWN_MEDIA} https:`,
  "font-src 'self' data:",
  `connect-src 'self' ws://main.kelvo.localhost:* blob: data: ${OWN_MEDIA}`,
  `frame-src 'self' http://*.kelvo-app.kelvo.localhost:* ${PANEL_FRAMES}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  // No other page may lay itself over ours and borrow the person's clicks.
  "frame-ancestors 'none'",
].join("; ");

/** The build names these files by their content, so that another content is another address. */
const HASHED = /^\/\w+-[A-Z0-9]{8}\.(?:js|css)$/;

/** The window may open while the services still start: its page comes when there is somebody to answer it. */
export function servePages(
  host: Host,
  folder: string,
  ready: Promise<void>,
  serveOthers: (request: Request) => Promise<Response> | undefined,
) {
  host.server.handleOrigin(MAIN_ORIGIN, async (request) => {
    await ready;
    const response = await (serveOthers(request) ?? serveFolder(folder, request));
    if (response.headers.get("content-type")?.startsWith("text/html")) {
      response.headers.set("content-security-policy", POLICY);
    } else if (response.ok && HASHED.test(new URL(request.url).pathname)) {
      response.headers.set("cache-control", "private, max-age=31536000, immutable");
    }
    return response;
  });
}

export interface MainWindowOptions {
  host: Host;
  life: Life;
  log(line: string): void;
  platform?: string;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

/** The one main window: opened once, and again whenever it was closed and is asked for. */
export function createMainWindow({ host, life, log, platform = process.platform }: MainWindowOptions) {
  const closed: (() => void)[] = [];
  let window: PageWindow | undefined;
  let staysHidden = () => false;
  let hintShown = false;
  let minimises = false;

  /** Who stays for work finds the window minimised: without an icon in the tray nothing else shows the program. */
  function quit() {
    minimises = !life.hasTray();
    host.lifecycle.quit();
  }
  life.onStay((why) => {
    if (minimises && why === "work") window?.hide();
    if (!window && !life.hasTray()) open();
    minimises = false;
  });

  /** Without its page a film that is being made is lost, and without a tray nobody finds what else goes on. */
  function staysForWork(): boolean {
    const isWorking = life.hasTray() ? life.work.films() > 0 : describeWork(life.work) !== "";
    if (life.ending() || !isWorking) return false;
    // A program of this system goes on without a window; of any other it ends with it, and asks first.
    if (platform === "darwin" && life.hasTray()) window?.hide();
    else quit();
    return true;
  }

  /** While work goes on in the background, a closed window is only hidden. */
  function closing(): boolean {
    if (life.leaves() || !staysHidden()) return staysForWork();
    window?.hide();
    if (!hintShown && life.hasTray()) {
      hintShown = true;
      // On a Mac a press on the icon opens its menu.
      const [place, way] =
        platform === "darwin"
          ? ["菜单栏", "点菜单栏里的图标可回到主界面，也可彻底退出。"]
          : ["托盘", "双击托盘图标可回到主界面，右键可彻底退出。"];
      const notice = {
        title: `Kelvo Design 已最小化到${place}`,
        body: `后台定时任务与消息通道将继续运行。${way}`,
        onClick: show,
      };
      host.notifications.show(notice).catch(() => undefined);
    }
    return true;
  }

  function open() {
    window = host.windows.open(
      { origin: MAIN_ORIGIN, title: "Kelvo Design", width: 1440, height: 960 },
      {
        closing,
        reloading: life.keepsPage,
        unsaved: life.keepsEdits,
        closed() {
          window = undefined;
          for (const listener of closed) {
            try {
              listener();
            } catch (error) {
              log(`[kelvo] 关闭窗口时出错：${reasonOf(error)}`);
            }
          }
        },
        loaded: () => log("[kelvo] renderer loaded"),
        failed: (reason) => log(`[kelvo] load failed ${reason}`),
      },
    );
  }

  function show() {
    if (window) window.show();
    else open();
  }

  return {
    show,
    /** The page's own button. Where no tray can end the program, this does. */
    close() {
      if (life.hasTray()) window?.close();
      else quit();
    },
    /** Another start wants the window; false when this program is about to end. */
    claim(): boolean {
      if (life.ending() || window?.leaving) return false;
      show();
      return true;
    },
    /** The window, or undefined while it is closed. */
    get: () => window,
    /** A page of the main window can no longer answer: what waits for it must be given up. */
    onClosed: (listener: () => void) => void closed.push(listener),
    /** Asked when the window closes: true keeps the program and its window in the background. */
    hideWhile: (condition: () => boolean) => void (staysHidden = condition),
  };
}

/** The window buttons that the page draws itself. */
export function answerWindowActions(
  channels: MainChannels,
  host: Pick<Host, "windows">,
  main: Pick<MainWindow, "get" | "close">,
) {
  channels.handle(topLevel.windowAction, async (action, page) => {
    const window = host.windows.of(page);
    if (!window) return null;
    if (action === "minimize") window.minimize();
    else if (action === "toggle-maximize") await window.toggleMaximize();
    else if (action === "close") (window === main.get() ? main : window).close();
    else return null;
    return window.state();
  });
}
