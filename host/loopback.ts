import { readFile } from "node:fs/promises";
import type { Server } from "node:http";
import { createServer, type Socket } from "node:net";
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

/** Whether no other user of this computer is at the other end. Only Linux tells, in its tables of connections. */
export async function isFromUser({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== "linux") return true;
  const [from, to] = [remotePort, localPort].map((port) => `:${port.toString(16).padStart(4, "0")}`);
  const tables = ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "latin1").catch(() => ""));
  const ends = (await Promise.all(tables)).flatMap((table) =>
    table.split("\n").map((line) => line.trim().toLowerCase().split(/\s+/)),
  );
  // The system's own user may do everything anyway, and passes on what comes from outside a virtual machine.
  const users = ["0", String(process.getuid?.())];
  return ends
    .filter(([, local, remote]) => local?.endsWith(from) && remote.endsWith(to))
    .every(([, , , , , , , user]) => users.includes(user));
}
