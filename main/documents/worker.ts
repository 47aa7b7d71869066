import { parentPort, workerData } from "node:worker_threads";
import { failureOf } from "../../common/values";
import { DocError, extractDocumentText, extractDocumentTextFromBuffer } from ".";

/** Reads one document in a thread of its own and answers its text, or why there is none. */
const { path, bytes, name } = workerData;
try {
  const document = bytes ? extractDocumentTextFromBuffer(bytes, name) : await extractDocumentText(path);
  parentPort!.postMessage({ document });
} catch (error) {
  const { message, code, hint } = failureOf(error);
  parentPort!.postMessage({ failure: { message, code, hint, known: error instanceof DocError } });
}
