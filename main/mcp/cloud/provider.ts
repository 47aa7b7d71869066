/** What gives this computer a public address: the relay, or the quick tunnel. */

export interface PublicAddressOrder {
  userDataDir: string;
  /** Of the local service. */
  port: number;
  /** Calls off the start. */
  signal: AbortSignal;
  /** An address that was ready has ended by itself. */
  onExit(error: Error): void;
}

export interface PublicAddress {
  url: string;
  /** Where its requests arrive on this computer. */
  localUrl: string;
  /** Only where the other end checks the token too. */
  rotateToken?(next: string): Promise<void>;
  stop(): Promise<void>;
}

export function checkPort(port: number) {
  if (!(Number.isInteger(port) && port >= 1024 && port <= 65_535)) throw new Error("本机 MCP 端口无效。");
}
