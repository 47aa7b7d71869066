import { rmSync } from "node:fs";

/** What a killed program had started may still write there for a moment. */
export const removeFolder = (folder: string) =>
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
