import type { Server } from "node:http";
import { createServer } from "node:net";
import { tryListen } from "./listen";

const TRIES = 10;

/**
 * Listens on this machine alone, at the first free of the wanted ports. Takes both loopback addresses: browsers ask
 * the newer one first, and another program that stood there would be handed the key.
 */
export async function listenOnLoopback(server: Server, wanted: number[]): Promise<number> {
  const second = createServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
    server.emit("connection", socket),
  );
  server.on("close", () => second.close());
  let problem = "";
  for (const port of [...wanted, ...Array(TRIES).fill(0)]) {
    problem = await tryListen(server, { port, host: "127.0.0.1" });
    if (problem) continue;
    const address = server.address();
    const taken = typeof address === "object" && address ? address.port : 0;
    // A machine without the newer address has nobody there either.
    if ((await tryListen(second, { port: taken, host: "::1" })) !== "EADDRINUSE") return taken;
    problem = "EADDRINUSE";
    await new Promise((resolve) => server.close(resolve));
  }
  throw Object.assign(new Error(`没有可用的端口（${problem}）`), { code: problem });
}
