import { rmSync } from "node:fs";

const PATIENCE_MS = 30_000;
const pause = () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);

/** What a killed program had started may still write there for a moment. */
export function removeFolder(folder: string) {
  for (const end = Date.now() + PATIENCE_MS; ; pause()) {
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (Date.now() > end) throw error;
    }
  }
}
