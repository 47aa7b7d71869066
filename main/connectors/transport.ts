import type { Rpc } from "./rpc";

/** A way to one server. */
export interface Transport {
  readonly kind: "stdio" | "http";
  readonly rpc: Rpc;
  start(): Promise<unknown>;
  /** Settles when the server has taken what it was told last; what is asked after that meets a server that knows it. */
  heard(): Promise<unknown>;
  /** Settles when nothing of the connection is left; never fails. */
  stop(): Promise<void>;
  readonly closed: boolean;
}

export interface TransportEvents {
  /** Called once. */
  onClose(reason: string): void;
  log(line: string): void;
}

export const STOPPED = "主动停止";
export const FLOODED = "输出过多";
/** The code of a request that the server did not get, or did not want. */
export const UNREACHED = "unreached";
