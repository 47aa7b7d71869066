import { spawn } from "node:child_process";

export interface Lifecycle {
  /** Every listener may hold a quit up by answering true; it then asks again itself when it is done. */
  onBeforeQuit(listener: () => boolean): void;
  onActivate(listener: () => void): void;
  onSystemShutdown(listener: () => void): void;
  quit(): void;
  /** Starts the program again once this process has ended. */
  relaunchAfterExit(): void;
  exit(code: number): void;
}

export function createLifecycle(cleanUp: () => Promise<void>): Lifecycle {
  const beforeQuit: (() => boolean)[] = [];
  const shutdown: (() => void)[] = [];
  let relaunch = false;
  let leaving = false;

  function exit(code: number) {
    if (relaunch) {
      spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: "inherit" }).unref();
    }
    process.exit(code);
  }

  function quit() {
    if (leaving || beforeQuit.some((listener) => listener())) return;
    leaving = true;
    void cleanUp().finally(() => exit(0));
  }

  // A terminal's Ctrl+C is the user's wish to quit; TERM and HUP come from a system that is going down.
  process.on("SIGINT", quit);
  for (const signal of ["SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      for (const listener of shutdown) listener();
      quit();
    });
  }

  return {
    onBeforeQuit: (listener) => void beforeQuit.push(listener),
    onActivate: () => undefined,
    onSystemShutdown: (listener) => void shutdown.push(listener),
    quit,
    relaunchAfterExit: () => void (relaunch = true),
    exit,
  };
}
