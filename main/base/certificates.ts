import { X509Certificate } from "node:crypto";
import tls from "node:tls";
import { inheritedEnv } from "./child-env";
import { runProgram } from "./run-program";

/** A Mac with a network filter may take 40 seconds. */
const READ_LIMIT = 90_000;

/** While the system's certificates are being read. */
let reading: Promise<void> | undefined;

/** Windows keeps old ones, which would stand before the renewed one that a site sends. */
const isCurrent = (certificate: string) => Date.parse(new X509Certificate(certificate).validTo) > Date.now();

/** In a process of its own: a thread that reads them would hold up the program's end. */
async function readSystem(): Promise<string[]> {
  const args = ["-e", "process.stdout.write(JSON.stringify(tls.getCACertificates('system')))"];
  const { stdout, stderr, timedOut } = await runProgram(process.execPath, args, {
    env: inheritedEnv(),
    timeout: READ_LIMIT,
    keep: Number.POSITIVE_INFINITY,
    tree: true,
    // The window comes first.
    background: true,
  });
  if (!stdout) throw new Error(timedOut ? "系统没有回答" : stderr);
  return JSON.parse(stdout);
}

const needsThem = (address: unknown) => reading !== undefined && /^https:/i.test(String(address));

/** For a request that is sent only once: without them it may fail. */
export async function untilTrusted(address: unknown, signal?: AbortSignal | null) {
  if (!needsThem(address)) return;
  signal?.throwIfAborted();
  const stopped = new Promise((_, reject) =>
    signal?.addEventListener("abort", () => reject(signal.reason), { once: true }),
  );
  await Promise.race([reading, stopped]);
}

/**
 * Companies and virus scanners sign what they look into with a certificate that only the system knows. The start does
 * not wait for these: until they are known a read that fails is made again, and anything else waits.
 */
export function trustSystemCertificates(log: (line: string) => void) {
  // Node.js has these since 22.19 and 24.5.
  const { getCACertificates: known, setDefaultCACertificates: trust } = tls as unknown as {
    getCACertificates(kind: "default"): string[];
    setDefaultCACertificates?(certificates: string[]): void;
  };
  if (!trust) return;
  reading = readSystem()
    .then((system) => trust([...known("default"), ...system.filter(isCurrent)]))
    .catch((error) => log(`[kelvo] 系统证书无法读取：${error.message}`))
    .finally(() => (reading = undefined));
  const { fetch } = globalThis;
  globalThis.fetch = async (address, init) => {
    if (needsThem(address) && /^(?:GET|HEAD)$/i.test(init?.method ?? "GET")) {
      try {
        return await fetch(address, init);
      } catch {
        init?.signal?.throwIfAborted();
      }
    }
    await untilTrusted(address, init?.signal);
    return fetch(address, init);
  };
}
