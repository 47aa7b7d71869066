import { fieldsOf } from "../../common/values";

/** Opens a reply envelope: its data, or its error thrown as a plain record with every field it had. */
export function unwrapIpcResult(result: unknown, fallbackMessage?: string): unknown {
  const { ok, data, error } = fieldsOf(result);
  if (ok === false) {
    const failure = fieldsOf(error);
    throw {
      name: "MiraboError",
      ...failure,
      message: String(failure.message || fallbackMessage || "操作失败"),
    };
  }
  return ok === true && data !== undefined ? data : result;
}
