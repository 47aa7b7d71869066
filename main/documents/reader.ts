import { spawn } from "node:child_process";
import { stat } from "node:fs/promises";
import type { DocumentText } from "../../common/records/media";
import { inheritedEnv } from "../base/child-env";
import { DocError, tooLarge } from "./errors";
import type { Answer } from "./worker";

export interface ReaderOptions {
  /** The built worker. */
  script: string;
  /** How long a document of up to 5 MB may take, in milliseconds, and how much memory any, in megabytes. */
  timeout?: number;
  memory?: number;
}

const USUAL_SIZE = 5 * 1024 ** 2;

/**
 * Reads documents in processes of their own: a large one holds up nobody else, and one that was made to do harm is
 * given up after a while. A thread that runs out of memory can take the whole program with it.
 */
export function createDocumentReader({ script, timeout = 15_000, memory = 1024 }: ReaderOptions) {
  const read = (wanted: object, size: number) =>
    new Promise<DocumentText>((resolve, reject) => {
      const child = spawn(process.execPath, [`--max-old-space-size=${memory}`, script], {
        env: inheritedEnv(),
        stdio: ["ignore", "ignore", "ignore", "ipc"],
        serialization: "advanced",
        timeout: Math.ceil(timeout * Math.max(1, size / USUAL_SIZE)),
        killSignal: "SIGKILL",
        windowsHide: true,
      });
      child.on("message", (message) => {
        const answer = message as Answer;
        if ("document" in answer) return resolve(answer.document);
        const { known, message: reason, code, hint } = answer.failure;
        reject(known ? new DocError(reason, code, hint) : Object.assign(new Error(reason), { code }));
      });
      child.on("error", reject);
      // Without an answer it was ended for its time or its memory.
      child.on("close", () => reject(tooLarge()));
      // It may end before it has taken everything.
      child.send(wanted, () => undefined);
    });
  return {
    extractDocumentText: async (path: string) =>
      read({ path }, (await stat(path).catch(() => undefined))?.size ?? 0),
    /** For documents that have no path here. */
    extractDocumentTextFromBuffer: (bytes: Uint8Array, name = "") => read({ bytes, name }, bytes.length),
  };
}

export type DocumentReader = ReturnType<typeof createDocumentReader>;
