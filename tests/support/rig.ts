import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join, resolve } from "node:path";
import puppeteer, { type Browser, type Page } from "puppeteer-core";
import { LEGAL_VERSION } from "../../main/shell/legal/docs";
import { type RemoteControl, remoteControl } from "../../practice/control";
import { removeFolder } from "./folders";
import { PATIENCE, TEST_LIMIT } from "./limits";

/** The program as a user would start it, without a screen, and a browser that shows its main window. */
export interface Program {
  /** Opens the main window's page; a second call opens one more. */
  page(): Promise<Page>;
  /** All that the program printed so far. */
  output(): string;
  waitForOutput(pattern: RegExp): Promise<RegExpMatchArray>;
  /** Ends the process at once, as a power cut would. */
  kill(): Promise<void>;
  /** Ends the process as a quit does. */
  quit(): Promise<void>;
  /** Starts again over the same data. */
  restart(): Promise<void>;
  /** Starts the program once more beside the running one; answers what that start printed when it has ended. */
  secondStart(): Promise<string>;
  /** Settles when the process has ended by itself. */
  ended(): Promise<void>;
  /** Kills everything and deletes the data. */
  dispose(): Promise<void>;
  /** Calls the canvas bridge as an agent in the main process does; for a program started with `canvasCalls`. */
  // biome-ignore lint/suspicious/noExplicitAny: every test reads other fields of the answer
  canvas(tool: string, args?: object, options?: object): Promise<any>;
  readonly userData: string;
  /** The gateway's side: make it fail, read the SMS code, pay an order, count what was paid for. */
  readonly practice: RemoteControl;
}

const PRACTICE_TOKEN = "tests";

/** The project's folder, also for the bundled measurements. */
function projectFolder(folder = import.meta.dirname): string {
  return existsSync(join(folder, "package.json")) ? folder : projectFolder(dirname(folder));
}
const root = projectFolder();

function browserPath(): string {
  const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];
  const folders = (process.env.PATH ?? "").split(delimiter);
  const found = folders
    .flatMap((folder) => names.map((name) => join(folder, name)))
    .find((file) => existsSync(file));
  const path = process.env.KELVO_BROWSER ?? found;
  if (!path) throw new Error("No browser found; set KELVO_BROWSER");
  return path;
}

export const launchBrowser = (): Promise<Browser> =>
  puppeteer.launch({
    executablePath: browserPath(),
    headless: true,
    // A wait in a page is one call of the protocol, which must not end before the wait.
    protocolTimeout: TEST_LIMIT,
    defaultViewport: { width: 1440, height: 960 },
    args: [
      "--disable-gpu",
      "--disable-quic",
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      // A microphone that beeps, and a user who allows it.
      "--use-fake-device-for-media-stream",
      "--use-fake-ui-for-media-stream",
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ],
  });

/** A toast goes away soon; what it said is kept for the test that waits for it. */
function keepToasts() {
  const region = document.querySelector("#toastRegion")!;
  const texts = (nodes: Iterable<Node>) => [...nodes].map(({ textContent }) => textContent ?? "");
  const toasts = texts(region.childNodes);
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) toasts.push(...texts(addedNodes));
  }).observe(region, { childList: true });
  Object.assign(window, { toasts });
}

export async function startProgram(
  env: Record<string, string> = {},
  /** `consented`: as somebody who agreed to the terms earlier; else the first page asks. */
  { canvasCalls = false, consented = true, script = "", userData = "", started = /\[kelvo\] open \S+/ } = {},
): Promise<Program> {
  script ||= canvasCalls ? "tests/support/canvas-calls.mjs" : "dist/main/index.js";
  userData ||= mkdtempSync(join(tmpdir(), "kelvo-"));
  mkdirSync(userData, { recursive: true });
  if (consented) {
    writeFileSync(join(userData, "preferences.json"), JSON.stringify({ legal: { version: LEGAL_VERSION } }));
  }
  const browser = await launchBrowser();
  let child: ChildProcess;
  let printed = "";

  async function waitForOutput(pattern: RegExp): Promise<RegExpMatchArray> {
    const end = Date.now() + PATIENCE;
    for (;;) {
      const match = printed.match(pattern);
      if (match) return match;
      if (Date.now() > end) throw new Error(`The program never printed ${pattern}:\n${printed}`);
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
  }

  function launch(hear: (chunk: Buffer) => void): ChildProcess {
    const one = spawn(process.execPath, [resolve(root, script)], {
      env: {
        ...process.env,
        KELVO_HEADLESS: "1",
        KELVO_USER_DATA: userData,
        KELVO_PRACTICE_TOKEN: PRACTICE_TOKEN,
        KELVO_PRACTICE_SMALL_FILMS: "1",
        KELVO_GENERATION_INTERVAL_MS: "0",
        ...env,
      },
      stdio: ["ignore", "pipe", "pipe", ...(canvasCalls ? ["ipc" as const] : [])],
    });
    one.stdout?.on("data", hear);
    one.stderr?.on("data", hear);
    return one;
  }

  async function start() {
    printed = "";
    child = launch((chunk) => void (printed += chunk));
    await waitForOutput(started);
  }

  const ended = (one = child) =>
    new Promise<void>((resolve) => {
      if (one.exitCode !== null || one.signalCode !== null) resolve();
      else one.once("exit", () => resolve());
    });
  async function end(signal: NodeJS.Signals) {
    child.kill(signal);
    await ended();
  }

  await start();
  const pages: Page[] = [];
  let calls = 0;
  return {
    userData,
    canvas(tool, args = {}, options = {}) {
      const call = [tool, args, { timeoutMs: PATIENCE, ...options }];
      calls += 1;
      const id = calls;
      return new Promise((resolve) => {
        const hear = (message: { id: number; answer: unknown }) => {
          if (message.id !== id) return;
          child.off("message", hear);
          resolve(message.answer);
        };
        child.on("message", hear);
        child.send({ id, call });
      });
    },
    practice: remoteControl(
      async () => (await waitForOutput(/\[practice\] 练习网关 (\S+)/))[1],
      PRACTICE_TOKEN,
    ),
    output: () => printed,
    waitForOutput,
    async page() {
      const page = await browser.newPage();
      pages.push(page);
      page.setDefaultTimeout(PATIENCE);
      const [, address] = printed.match(/\[kelvo\] open (\S+)/) ?? [];
      async function whole() {
        // The canvas's script runs after the first screen.
        await page.waitForFunction("window.canvasDemo");
        await page.evaluate(keepToasts);
      }
      const reload = page.reload.bind(page);
      page.reload = async (options) => {
        const response = await reload(options);
        await whole();
        return response;
      };
      // Work that is not saved yet asks whoever leaves to stay for a moment.
      page.on("dialog", async (dialog) => {
        await dialog.dismiss();
        await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
        await page.evaluate(() => location.reload()).catch(() => undefined);
      });
      await page.goto(address, { waitUntil: "load" });
      await whole();
      // A finger rests on a button for some frames, and what it presses must live that long.
      const click = page.click.bind(page);
      page.click = (selector, options) =>
        click(selector, { delay: 80, ...options }).catch((error) => {
          // Drawn anew between the look for it and the press.
          if (!/detached/.test(error.message)) throw error;
          return page.click(selector, options);
        });
      return page;
    },
    kill: () => end("SIGKILL"),
    quit: () => end("SIGINT"),
    ended: () => ended(),
    async secondStart() {
      let told = "";
      await ended(launch((chunk) => void (told += chunk)));
      return told;
    },
    async restart() {
      await end("SIGKILL");
      // Its windows end with the program; an old page would connect again and work beside the new one.
      await Promise.all(pages.splice(0).map((page) => page.close().catch(() => undefined)));
      await start();
    },
    async dispose() {
      await browser.close();
      await end("SIGKILL");
      removeFolder(userData);
    },
  };
}
