import { fork } from "node:child_process";
import { mkdirSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { failureOf } from "../../common/values";
import { tryListen } from "../../host/listen";
import { readJson } from "../base/json-files";

interface Options {
  /** The built gateway. */
  script: string;
  /** Its accounts, keys, orders and results. */
  dir: string;
  log(line: string): void;
}

const FAILURES = 5;

/** Results are links to the port of the last start; a program that just ended may still hold it for a moment. */
async function listen(server: ReturnType<typeof createServer>, dir: string): Promise<number> {
  const { port: last } = (readJson(join(dir, "state.json")) ?? {}) as { port?: number };
  const host = "127.0.0.1";
  let problem = last ? "EADDRINUSE" : "";
  for (let tries = 0; last && problem === "EADDRINUSE" && tries < 20; tries += 1) {
    if (tries > 0) await sleep(50);
    problem = await tryListen(server, { host, port: last });
  }
  if (!server.listening) problem = await tryListen(server, { host, port: 0 });
  if (problem) throw new Error(problem);
  return (server.address() as AddressInfo).port;
}

/**
 * Answers the address of the practice gateway, which is empty when there can be none. The port is held here; the
 * gateway itself starts with its first caller and is handed every connection. It ends with this process, however that
 * ends, because it watches the channel between them; should it fail by itself, the next caller starts it again.
 */
export async function startPractice({ script, dir, log }: Options): Promise<string> {
  let gateway: ReturnType<typeof start> | undefined;
  let failures = 0;
  const server = createServer({ pauseOnConnect: true }, (socket) => {
    if (!gateway?.child.connected) gateway = start();
    gateway.take(socket);
  });

  function start() {
    const { port } = server.address() as AddressInfo;
    const child = fork(script, [dir, String(port)], {
      stdio: ["ignore", "inherit", "inherit", "ipc"],
      execArgv: [],
    });
    child.on("error", (failure) => log(`[kelvo] 练习网关无法使用：${failure.message}`));
    /** What it has yet to take: should it end before, the callers must hear so. */
    const waiting = new Map<number, Socket>();
    let counter = 0;
    const letGo = (id: number) => {
      waiting.get(id)?.destroy();
      waiting.delete(id);
    };
    child.on("message", letGo);
    child.on("exit", () => {
      for (const id of waiting.keys()) letGo(id);
      failures += 1;
      if (failures < FAILURES) return log("[kelvo] 练习网关意外退出，下次用到时会重新启动");
      server.close();
      log("[kelvo] 练习网关反复退出，不再重启；请重新启动程序");
    });
    return {
      child,
      take(socket: Socket) {
        counter += 1;
        const id = counter;
        waiting.set(id, socket);
        child.send(id, socket, { keepOpen: true }, (failure) => failure && letGo(id));
      },
    };
  }

  try {
    mkdirSync(dir, { recursive: true });
    const origin = `http://127.0.0.1:${await listen(server, dir)}`;
    log(`[practice] 练习网关 ${origin}`);
    return `${origin}/v1`;
  } catch (failure) {
    log(`[kelvo] 练习网关无法使用：${failureOf(failure).message}`);
    return "";
  }
}
