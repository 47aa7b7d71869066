import { isRecord, reasonOf } from "../../common/values";
import { previousName, readJson, writeJsonKeepingPrevious } from "../base/json-files";

/**
 * The file of a store whose truth is in memory. A write that fails does not fail the user's change; it is tried
 * again with the next operation.
 */
export function createMirrorFile(path: string, onFailure: (message: string) => void) {
  let unwritten: object | undefined;

  function flush() {
    if (!unwritten) return;
    try {
      writeJsonKeepingPrevious(path, unwritten);
      unwritten = undefined;
    } catch (error) {
      onFailure(reasonOf(error));
    }
  }

  return {
    /** The newest readable version. */
    read: () => [path, previousName(path)].map(readJson).find(isRecord),
    save(data: object) {
      unwritten = data;
      flush();
    },
    flush,
  };
}
