import { X509Certificate } from "node:crypto";
import tls from "node:tls";

/** Windows keeps old ones, which would stand before the renewed one that a site sends. */
const isCurrent = (certificate: string) => Date.parse(new X509Certificate(certificate).validTo) > Date.now();

/** Companies and virus scanners sign what they look into with a certificate that only the system knows. */
export function trustSystemCertificates() {
  // Node.js has these since 22.19 and 24.5.
  const { getCACertificates: known, setDefaultCACertificates: trust } = tls as unknown as {
    getCACertificates(kind: "default" | "system"): string[];
    setDefaultCACertificates?(certificates: string[]): void;
  };
  trust?.([...known("default"), ...known("system").filter(isCurrent)]);
}
