/** Opens a reply envelope: its data, or its error thrown as a plain record with every field it had. */
export function unwrapIpcResult(result: any, fallbackMessage?: string): any {
  if (result?.ok === false) {
    const error = typeof result.error === "object" && result.error !== null ? result.error : {};
    throw {
      name: "MiraboError",
      ...error,
      message: String(error.message || fallbackMessage || "操作失败"),
    };
  }
  return result?.ok === true && result.data !== undefined ? result.data : result;
}
