import type { ErrorRecord } from "../../common/channels/define";
import { failureOf } from "../../common/values";

/** A failure of the media services: a message for the user, a code for programs, a hint what to do. */
export class MediaError extends Error {
  override readonly name = "MediaError";
  constructor(
    message: string,
    readonly code = "MEDIA_FAILED",
    readonly hint = "",
  ) {
    super(message);
  }
}

export const toPlainError = (error: unknown): ErrorRecord => ({
  code:
    typeof failureOf(error).code === "string" && failureOf(error).code
      ? failureOf(error).code
      : "MEDIA_FAILED",
  message: failureOf(error).message || "媒体操作失败",
  hint: typeof failureOf(error).hint === "string" ? failureOf(error).hint : "",
});
