import { fork } from "node:child_process";
import { mkdirSync } from "node:fs";

interface Options {
  /** The built gateway. */
  script: string;
  /** Its accounts, keys, orders and results. */
  dir: string;
  log(line: string): void;
}

const RESTARTS = 5;

/**
 * Starts the practice gateway and answers its address, which is empty when it cannot run. It ends with this process, however that ends, because it
 * watches the channel between them; should it fail by itself, it is started again over the same data and port.
 */
export async function startPractice({ script, dir, log }: Options): Promise<string> {
  let restarts = 0;

  const start = () =>
    new Promise<string>((resolve, reject) => {
      const child = fork(script, [dir], { stdio: ["ignore", "inherit", "inherit", "ipc"], execArgv: [] });
      let running = false;
      child.on("message", (message: { origin: string }) => {
        running = true;
        resolve(message.origin);
      });
      child.on("error", reject);
      child.on("exit", (code) => {
        if (!running) return reject(new Error(`练习网关没有启动（${code}）`));
        if (restarts === RESTARTS) return log("[kelvo] 练习网关反复退出，不再重启；请重新启动程序");
        restarts += 1;
        log("[kelvo] 练习网关意外退出，正在重启");
        setTimeout(() => start().catch((failure) => log(`[kelvo] ${failure.message}`)), 300);
      });
    });

  try {
    mkdirSync(dir, { recursive: true });
    return `${await start()}/v1`;
  } catch (failure) {
    log(`[kelvo] 练习网关无法使用：${(failure as Error).message}`);
    return "";
  }
}
