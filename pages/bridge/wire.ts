/** The host's end of the channels in this page; its script runs before ours. */
export interface HostWire {
  call(channel: string, request?: unknown): Promise<unknown>;
  notify(channel: string, payload?: unknown): void;
  listen(channel: string, listener: (payload: unknown) => void): () => void;
  pathForFile(file: File): string;
  scriptsFollow(run: Promise<unknown>): void;
  beforeClose(work: () => unknown): void;
}
