import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { connectDevtools, type Devtools } from "./devtools";

export interface BrowserOptions {
  /** The browser's program file. */
  program: string;
  /** Its own profile; no other browser may use it at the same time. */
  profile: string;
  args?: string[];
  /** Whether the window that it opens has asked for its page. */
  isShown?(): boolean;
  /** Breaks off a start that nobody waits for any more. */
  signal?: AbortSignal;
}

/** A browser that this program started and drives. */
export interface DrivenBrowser {
  readonly devtools: Devtools;
  readonly ended: Promise<number>;
  /** Starts the program once more with the same profile: the running browser opens what the arguments name. */
  again(args: string[]): void;
  /** Lets it write its profile and end; ends it by force when it does not. */
  close(): Promise<void>;
}

const CLOSE_LIMIT = 5000;
/** The exit code of a start that finds its profile held, and cannot hand over. */
const PROFILE_IN_USE = 21;
const HANDED_OVER_TRIES = 20;
const HANDED_OVER_WAIT = 250;
/** A start that ends later, and has shown its window, handed nothing over: its user closed one that stayed white. */
const HANDED_OVER_LIMIT = 3000;
/** Where a company forbids that programs drive a browser, it never answers. A slow computer needs most of this. */
const START_LIMIT = 30_000;

/** On Windows, Edge for a new program and both as administrator would start themselves anew, without our pipe. */
const SAME_PROCESS = ["--edge-skip-compat-layer-relaunch", "--do-not-de-elevate"];

/** Edge would sign its user in with their Windows account, and ask about synchronising. */
const EDGE = ["msImplicitSignin", "msForceBrowserSignIn", "msEdgeStartupBoost"];
const UNWANTED = ["Translate", "MediaRouter", ...EDGE];

const QUIET = [
  "--no-first-run",
  "--no-default-browser-check",
  "--test-type",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--hide-crash-restore-bubble",
  // Our windows need none. Those that Edge brings along with the user's account open pages of their own.
  "--disable-extensions",
  // Only the last such switch counts.
  `--disable-features=${UNWANTED.join()}`,
  // A hidden window keeps working at full speed: voice recording and running tasks go on in it.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];

export async function startBrowser(options: BrowserOptions): Promise<DrivenBrowser> {
  const { program, profile, args = [], isShown, signal } = options;
  const shared = [
    `--user-data-dir=${profile}`,
    ...(process.platform === "linux" ? ["--password-store=basic"] : []),
    ...(process.platform === "linux" && process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...SAME_PROCESS,
  ];

  function start() {
    const child = spawn(program, [...shared, ...QUIET, "--remote-debugging-pipe", ...args], {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // A terminal's Ctrl+C is for this program, which closes its windows when it has finished.
      detached: process.platform !== "win32",
      signal,
      killSignal: "SIGKILL",
    });
    const ended = new Promise<number>((resolve) => {
      child.on("exit", (code) => resolve(code ?? 1));
      child.on("error", () => resolve(1));
    });
    const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    return { child, ended, devtools };
  }

  // After a crash of this program its old browser is still ending. Until then it takes over every new start.
  for (let attempt = 1; ; attempt += 1) {
    const begun = performance.now();
    const { child, ended, devtools } = start();
    const limit = setTimeout(() => child.kill("SIGKILL"), START_LIMIT);
    const code = await Promise.race([
      devtools.send("Browser.getVersion").then(
        () => null,
        () => ended,
      ),
      ended,
    ]);
    clearTimeout(limit);
    if (code === null) {
      const handing = new Set<ChildProcess>();
      // A start that finds the browser gone becomes a browser of its own, which nobody drives.
      void ended.then(() => {
        for (const one of handing) one.kill("SIGKILL");
      });
      return {
        devtools,
        ended,
        again(more) {
          const one = spawn(program, [...shared, ...more], { stdio: "ignore" });
          handing.add(one);
          one.on("error", () => handing.delete(one));
          one.on("exit", () => handing.delete(one));
        },
        async close() {
          const timer = setTimeout(() => child.kill("SIGKILL"), CLOSE_LIMIT);
          devtools.send("Browser.close").catch(() => undefined);
          await ended;
          clearTimeout(timer);
        },
      };
    }
    const isClosed = performance.now() - begun > HANDED_OVER_LIMIT && isShown?.();
    // One that was updated also ends, however slowly: it puts its new program in place, and starts that.
    const isHeld = (code === 0 && !isClosed) || code === PROFILE_IN_USE;
    if (!isHeld || attempt === HANDED_OVER_TRIES) throw new Error(`${program} does not start (${code})`);
    await new Promise((resolve) => setTimeout(resolve, HANDED_OVER_WAIT));
  }
}
