import { readFile } from "node:fs/promises";
import type { Server } from "node:http";
import { createServer, type Socket } from "node:net";
import { tryListen } from "./listen";

const TRIES = 10;
/** In the tables of Linux. */
const ESTABLISHED = "01";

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

/** All connections of this computer. Only Linux has such tables. */
async function connections() {
  const tables = ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "latin1").catch(() => ""));
  const rows = (await Promise.all(tables)).flatMap((table) => table.split("\n").slice(1, -1));
  return rows.map((row) => {
    const [, near, far, state, , , , user] = row.trim().toLowerCase().split(/\s+/);
    return { near, far, state, user };
  });
}

/** Whether the connection still stands and, as far as the system tells, no other user is at its other end. */
export async function isFromUser({ readyState, remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  const all = await connections();
  if (all.length === 0) return readyState === "open";
  const [from, to] = [remotePort, localPort].map((port) => `:${port.toString(16).padStart(4, "0")}`);
  const theirs = all.filter(({ near, far }) => near.endsWith(from) && far.endsWith(to));
  // The system's own user may do everything anyway, and passes on what comes from outside a virtual machine.
  const users = ["0", String(process.getuid?.())];
  if (!theirs.every(({ user }) => users.includes(user))) return false;
  // An end that has been closed is nobody's in these tables, so ours must still be open afterwards.
  const isOurs = ({ near, far }: (typeof all)[number]) => near.endsWith(to) && far.endsWith(from);
  return (await connections()).some((one) => isOurs(one) && one.state === ESTABLISHED);
}
