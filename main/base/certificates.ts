import { X509Certificate } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import tls from "node:tls";
import { inheritedEnv } from "./child-env";
import { runProgram } from "./run-program";

const START_WAITS = 2000;

/** Windows keeps old ones, which would stand before the renewed one that a site sends. */
const isCurrent = (certificate: string) => Date.parse(new X509Certificate(certificate).validTo) > Date.now();

/** In a process of its own: a thread that reads them would hold up the program's end. */
async function readApart(): Promise<string[]> {
  const args = ["-e", "process.stdout.write(JSON.stringify(tls.getCACertificates('system')))"];
  const keep = Number.POSITIVE_INFINITY;
  const { stdout, stderr } = await runProgram(process.execPath, args, {
    env: inheritedEnv(),
    keep,
    tree: true,
  });
  if (!stdout) throw new Error(stderr);
  return JSON.parse(stdout);
}

/** Companies and virus scanners sign what they look into with a certificate that only the system knows. */
export async function trustSystemCertificates(log: (line: string) => void) {
  // Node.js has these since 22.19 and 24.5.
  const { getCACertificates: known, setDefaultCACertificates: trust } = tls as unknown as {
    getCACertificates(kind: "default" | "system"): string[];
    setDefaultCACertificates?(certificates: string[]): void;
  };
  if (!trust) return;
  const add = (system: string[]) => trust([...known("default"), ...system.filter(isCurrent)]);
  if (process.platform !== "darwin") return add(known("system"));
  // Some Macs take 40 seconds to tell them. What needs none of them works meanwhile.
  const reading = readApart()
    .then(add)
    .catch((error) => log(`[kelvo] 系统证书无法读取：${error.message}`));
  await Promise.race([reading, sleep(START_WAITS)]);
}
