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

/** Whatever needs ffmpeg tells in the same words what to do; the film is not to blame. */
export const noFfmpeg = (problem = "找不到内置 ffmpeg") =>
  new MediaError(`${problem}。请在这台电脑上安装 ffmpeg，再重新打开应用`, "NO_FFMPEG");
