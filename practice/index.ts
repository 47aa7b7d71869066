import type { Socket } from "node:net";
import { startGateway } from "./server";

/**
 * Stands in for the cloud gateway and its account site on the loopback address, with the same protocol, errors and
 * bills. The program starts it as a child process, holds its port and hands it each connection;
 * `node dist/practice/index.js <folder>` runs it alone.
 */
const [dir, heldPort] = process.argv.slice(2);
if (!dir) {
  console.error("[practice] 用法：node dist/practice/index.js <数据文件夹>");
  process.exit(2);
}

// However the program ends, the channel to it closes. Nothing needs saving: every answer was written first.
process.on("disconnect", () => process.exit(0));
// It may have ended before this line; without a program there was never a channel.
if (process.connected === false) process.exit(0);
// Ctrl+C reaches the whole group; the program still needs the gateway while it quits in order.
for (const signal of ["SIGINT", "SIGHUP"] as const) {
  process.on(signal, () => process.connected || process.exit(0));
}
process.stdout.on("error", () => undefined);

const say = (line: string) => console.log(`[practice] ${line}`);
const { origin, take } = await startGateway({
  dir,
  token: process.env.KELVO_PRACTICE_TOKEN,
  say,
  heldPort: Number(heldPort),
});
if (heldPort) {
  process.on("message", (id, socket) => {
    take(socket as Socket);
    // The program may be gone by now.
    process.send?.(id, undefined, undefined, () => undefined);
  });
} else say(`练习网关 ${origin}`);
