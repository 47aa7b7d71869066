import { type ChildProcess, spawn } from "node:child_process";

/**
 * Ends a process and all that it has started, and tells nobody when it is gone already. Elsewhere than on Windows the
 * process must lead its own group, so it is to be started `detached`.
 */
export function killTree(pid: number | undefined): void {
  if (!Number.isInteger(pid) || pid! <= 0) return;
  if (process.platform === "win32") {
    const args = ["/pid", String(pid), "/T", "/F"];
    spawn("taskkill", args, { windowsHide: true, stdio: "ignore" }).on("error", () => {});
    return;
  }
  for (const target of [-pid!, pid!]) {
    try {
      process.kill(target, "SIGKILL");
      return;
    } catch {
      // No such group; the process itself may still be there.
    }
  }
}

/** Ends what a process has left running after its own end; Windows does not know any more what that was. */
export function killLeftovers(pid: number | undefined): void {
  if (!pid || process.platform === "win32") return;
  try {
    process.kill(-pid, "SIGKILL");
  } catch {
    // Nothing was left.
  }
}

/** After its end, how long the last words of a program may take to arrive. */
const DRAIN_MS = 1000;

/** Calls when a program has ended, with all that it had started, and its last words have come. */
export function whenEnded(child: ChildProcess, call: (code: number | null, signal: string | null) => void) {
  child.once("exit", (code, signal) => {
    killLeftovers(child.pid);
    const finish = () => {
      clearTimeout(drain);
      child.off("close", finish);
      call(code, signal);
    };
    // What has left its group may hold its streams open for ever.
    const drain = setTimeout(finish, DRAIN_MS);
    child.once("close", finish);
  });
}
