import { Worker } from "node:worker_threads";
import type { DocumentText } from "../../common/records/media";
import { DocError, tooLarge } from "./errors";

export interface ReaderOptions {
  /** The built worker. */
  script: string;
  /** How long a document may take, in milliseconds, and how much memory, in megabytes. */
  timeout?: number;
  memory?: number;
}

/**
 * Reads documents in threads of their own: a large one holds up nobody else, and one that was made to do harm is
 * given up after a while.
 */
export function createDocumentReader({ script, timeout = 15_000, memory = 1024 }: ReaderOptions) {
  const read = (workerData: object) =>
    new Promise<DocumentText>((resolve, reject) => {
      const worker = new Worker(script, { workerData, resourceLimits: { maxOldGenerationSizeMb: memory } });
      const giveUp = () => reject(tooLarge());
      const timer = setTimeout(() => {
        giveUp();
        void worker.terminate();
      }, timeout);
      worker.on("message", ({ document, failure }) => {
        if (document) resolve(document);
        else if (failure.known) reject(new DocError(failure.message, failure.code, failure.hint));
        else reject(Object.assign(new Error(failure.message), { code: failure.code }));
      });
      worker.on("error", (error: NodeJS.ErrnoException) =>
        error.code === "ERR_WORKER_OUT_OF_MEMORY" ? giveUp() : reject(error),
      );
      worker.on("exit", () => {
        clearTimeout(timer);
        giveUp();
      });
    });
  return {
    extractDocumentText: (path: string) => read({ path }),
    /** For documents that have no path here. */
    extractDocumentTextFromBuffer: (bytes: Uint8Array, name = "") => read({ bytes, name }),
  };
}

export type DocumentReader = ReturnType<typeof createDocumentReader>;
