import type { DocumentText } from "../../common/records/media";
import { failureOf } from "../../common/values";
import { DocError, extractDocumentText, extractDocumentTextFromBuffer } from ".";

interface Wanted {
  path: string;
  bytes?: Uint8Array;
  name?: string;
}

/** `known`: the failure says what is wrong with the document. */
export type Answer =
  { document: DocumentText } | { failure: { message: string; code?: string; hint?: string; known: boolean } };

/** Reads one document in a process of its own and answers its text, or why there is none. */
async function answer({ path, bytes, name }: Wanted): Promise<Answer> {
  try {
    return { document: bytes ? extractDocumentTextFromBuffer(bytes, name) : await extractDocumentText(path) };
  } catch (error) {
    const { message = "", code, hint } = failureOf(error);
    return { failure: { message, code, hint, known: error instanceof DocError } };
  }
}

process.once("message", async (wanted: Wanted) => {
  process.send!(await answer(wanted), () => process.disconnect());
});
