/*
 * Runs a server as a child process and carries JSON-RPC over its stdin and stdout. start()
 * attaches the readers and resolves once the process has spawned; stderr is kept as a short tail
 * to explain an exit. A flood, an error of the running process, its exit and stop() all end in
 * close(), which rejects the waiting requests and tells the owner once.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { resolve as pathFrom } from "node:path";
import crossSpawn from "cross-spawn";
import { inheritedEnv } from "../base/child-env";
import { killTree, whenEnded } from "../base/process-tree";
import { redactedOutput } from "../base/redact";
import { resolveLocalPlaywrightMcpCommand, resolveWindowsNodeCli } from "./commands";
import { createLineReader } from "./lines";
import { createRpc } from "./rpc";
import { FLOODED, STOPPED, type Transport, type TransportEvents } from "./transport";

/** How long a server may take to end by itself once its input has ended, and how long anybody waits for its end. */
const END_MS = 3000;
const STOP_MS = 5000;
const STDERR_LINES = 40;
const STDERR_CHARS = 800;

interface StdioOptions extends TransportEvents {
  command: string;
  args?: string[];
  env?: Record<string, string>;
  cwd?: string;
}

/** What npm has installed on Windows is one. */
function isBatchFile(command: string, { PATH, Path }: Record<string, string>, cwd = "") {
  // A name that already has the extension is looked up as it is; "notes-mcp" is tried as
  // `notes-mcp.cmd` and `notes-mcp.bat`.
  const files = /\.(?:cmd|bat)$/i.test(command) ? [command] : [`${command}.cmd`, `${command}.bat`];
  // The environment is a plain object here, so unlike `process.env` on Windows it tells `PATH`
  // from `Path`. An empty folder resolves to our own working directory.
  const folders = [cwd, ...(PATH ?? Path ?? "").split(";")];
  return folders.some((folder) => files.some((file) => existsSync(pathFrom(folder, file))));
}

/** A server that is a program on this computer: one message a line, in both directions. */
export function createStdioTransport(options: StdioOptions): Transport {
  const { command, args = [], env: added = {}, cwd, onClose, log } = options;
  if (!command) throw new Error("stdio 传输需要 command");
  let child: ChildProcess | undefined;
  // Already settled, so that stop() has something to wait for even if the start failed before
  // there was a process.
  let ended: Promise<void> = Promise.resolve();
  let closed = false;
  const errors: string[] = [];

  const rpc = createRpc({
    send(text) {
      // The throw reaches the rpc, which rejects that request at once instead of letting it run
      // into its timeout.
      if (!child?.stdin?.writable) throw new Error("stdin 不可写");
      child.stdin.write(text);
    },
    onNotification(method, params) {
      if (method !== "notifications/message" || params?.level !== "error") return;
      const { data = "" } = params;
      log(
        `[mcp:${command}] ${(typeof data === "string" ? data : JSON.stringify(data)).slice(0, STDERR_CHARS)}`,
      );
    },
  });

  function close(reason: string) {
    // The first reason wins. After a flood the killed process also exits, and its exit code must
    // not replace the cause.
    if (closed) return;
    closed = true;
    rpc.close(reason);
    onClose(reason);
  }

  function listen(process: ChildProcess) {
    const onFlood = () => {
      killTree(process.pid);
      close(FLOODED);
    };
    const output = createLineReader({
      onLine: rpc.handleLine,
      onTooLong: () => log(`[mcp:${command}] stdout 行过长，已丢弃`),
      onFlood,
    });
    const complaints = createLineReader({
      onLine(line) {
        // Redacted before it is stored, because these lines can end up in the reason for closing,
        // which is shown and logged.
        errors.push(redactedOutput(line.trim().slice(0, STDERR_CHARS)));
        if (errors.length > STDERR_LINES) errors.shift();
      },
      onFlood,
      longest: 64 * 1024,
    });
    // Decoding on the stream keeps a character whole when its bytes arrive in two chunks. What
    // comes after the close is dropped.
    process.stdout?.setEncoding("utf8").on("data", (text: string) => closed || output(text));
    process.stderr?.setEncoding("utf8").on("data", (text: string) => closed || complaints(text));
    // A server that has gone does not read what was on its way.
    process.stdin?.on("error", () => {});
  }

  function start(): Promise<unknown> {
    // What the settings add overrides what is inherited.
    const env = { ...inheritedEnv(), ...added };
    return new Promise<void>((resolve, reject) => {
      const local = resolveLocalPlaywrightMcpCommand(command, args, env);
      const program = local ?? { ...resolveWindowsNodeCli(command, args, { env }), env };
      let started: ChildProcess;
      try {
        // It starts batch files, too, and no argument becomes a command. But it misses the Python of Windows' store.
        const start = isBatchFile(program.command, program.env, cwd) ? crossSpawn : spawn;
        started = start(program.command, program.args, {
          cwd: cwd || undefined,
          env: program.env,
          detached: process.platform !== "win32",
          windowsHide: true,
          stdio: "pipe",
        });
      } catch (error) {
        return reject(new Error(`启动失败：${(error as Error).message}`));
      }
      child = started;
      listen(started);
      // Tells a program that could not be started, which rejects start(), from one that fails
      // later, which closes the connection.
      let running = false;
      started.once("spawn", () => {
        running = true;
        resolve();
      });
      ended = new Promise((settle) => {
        started.once("error", (error) => {
          if (running) close(`进程错误：${error.message}`);
          else reject(new Error(`无法启动 ${command}：${error.message}`));
          // Without a pid there is no process whose exit could settle this, and stop() would wait
          // its full five seconds.
          if (started.pid === undefined) settle();
        });
        whenEnded(started, (code, signal) => {
          // An exit with code 1 after the complaints "a" and "b" reads `code=1 signal=-：a | b`.
          const last = errors.slice(-3).join(" | ");
          close(`进程退出 code=${code} signal=${signal ?? "-"}${last && `：${last}`}`);
          settle();
        });
      });
    });
  }

  // Ends the input first, so the server can finish by itself. After 3 seconds its process tree is
  // killed, and after 5 the wait is over whether it has ended or not.
  async function stop() {
    if (child) {
      child.stdin?.end();
      const kill = setTimeout(() => killTree(child?.pid), END_MS);
      let giveUp: NodeJS.Timeout | undefined;
      await Promise.race([ended, new Promise((resolve) => (giveUp = setTimeout(resolve, STOP_MS)))]);
      clearTimeout(kill);
      clearTimeout(giveUp);
    }
    // Has an effect only if the exit has not closed the connection already.
    close(STOPPED);
  }

  return {
    kind: "stdio",
    rpc,
    start,
    // One line is read after the other.
    heard: async () => {},
    stop,
    get closed() {
      return closed;
    },
  };
}
