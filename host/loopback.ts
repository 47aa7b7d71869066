import type { Server } from "node:http";
import { createServer, type Server as NetServer } from "node:net";

const TRIES = 10;

/** Answers the code of what went wrong; empty when the server listens. */
const attempt = (server: NetServer, port: number, address: string) =>
  new Promise<string>((resolve) => {
    const failed = (error: NodeJS.ErrnoException) => resolve(error.code ?? error.message);
    server.once("error", failed);
    server.listen(port, address, () => {
      server.off("error", failed);
      resolve("");
    });
  });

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
    problem = await attempt(server, port, "127.0.0.1");
    if (problem) continue;
    const address = server.address();
    const taken = typeof address === "object" && address ? address.port : 0;
    // A machine without the newer address has nobody there either.
    if ((await attempt(second, taken, "::1")) !== "EADDRINUSE") return taken;
    problem = "EADDRINUSE";
    await new Promise((resolve) => server.close(resolve));
  }
  throw Object.assign(new Error(`没有可用的端口（${problem}）`), { code: problem });
}
