import { spawn } from "node:child_process";

export interface Lifecycle {
  /** A listener may hold a quit up by answering true; it then asks again itself when it is done. */
  onBeforeQuit(listener: () => boolean): void;
  /** The system is going down, or somebody insists: nothing may be asked any more. */
  onSystemShutdown(listener: () => void): void;
  /** Waited for when all windows are gone: what their pages saved last may still be on its way to the disk. */
  onExit(work: () => Promise<unknown>): void;
  quit(): void;
  /** Ends without asking and starts the program again; the pages still finish their last saves. */
  relaunch(): void;
}

/** A disk that answers no more must not keep the program for ever. */
const EXIT_LIMIT = 10_000;

/** `cleanUp` closes the windows and must end by itself. */
export function createLifecycle(cleanUp: () => Promise<void>): Lifecycle {
  const beforeQuit: (() => boolean)[] = [];
  const shutdown: (() => void)[] = [];
  const exits: (() => Promise<unknown>)[] = [];
  let leaving = false;
  let interrupted = false;

  function leave(last: () => void) {
    if (leaving) return;
    leaving = true;
    void cleanUp()
      .catch((error) => console.error("[host]", error))
      .then(() =>
        Promise.race([
          Promise.allSettled(exits.map((work) => work())),
          new Promise((resolve) => setTimeout(resolve, EXIT_LIMIT)),
        ]),
      )
      .finally(() => {
        last();
        process.exit(0);
      });
  }

  function quit() {
    if (leaving || beforeQuit.some((listener) => listener())) return;
    leave(() => undefined);
  }

  function shutDown() {
    for (const listener of shutdown) listener();
    quit();
  }

  // A terminal's Ctrl+C is the user's wish to quit, a second one insists. TERM and HUP come from a system that
  // is going down.
  process.on("SIGINT", () => {
    if (interrupted) shutDown();
    else quit();
    interrupted = true;
  });
  process.on("SIGTERM", shutDown);
  process.on("SIGHUP", shutDown);

  return {
    onBeforeQuit: (listener) => void beforeQuit.push(listener),
    onSystemShutdown: (listener) => void shutdown.push(listener),
    onExit: (work) => void exits.push(work),
    quit,
    relaunch: () =>
      leave(() =>
        spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: "inherit" }).unref(),
      ),
  };
}
